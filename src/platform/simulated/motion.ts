/*
 * Makes sensor readings on real timers from the movement held in the link's state, so that no
 * single reading has to cross the link. Each started sensor has its own timer and its own ear for
 * jolts; a tick builds one Moment, from which the sensor's read function takes its part.
 * Subscribers share sensors through shareSensors, while each watchSteps starts a pedometer for
 * itself.
 */
import { createLongTimers } from '../clock/longTimers';
import type { MotionPort, MotionSensor, Vector } from '../motion/motion.types';
import { type StartSensor, shareSensors } from '../motion/sharedSensors';
import { GAITS, progressAt, STAGGERING, swingAt } from './gaits';
import type { PhoneLink } from './phoneLink';

const GROUND_PRESSURE_HPA = 1004;
/**
 * At an altitude of 83 m the barometer thus reads 1004 - 83 / 8.3 = 994 hPa.
 */
const METRES_A_HPA = 8.3;
const IMPACT: Vector = { x: 3, y: 0, z: 3 };
const STAGGERING_MS = 11_000;
const STEP_REPORT_MS = 1_000;

/** Readings come in real time: moving the simulated time sends no burst of them. */
const timers = createLongTimers({ keepProcessAlive: false });

interface Moment {
  /** Without gravity. */
  acceleration: Vector;
  rotationRate: Vector;
  steps: number;
  altitude: number;
}

/** Makes its readings in the application's own process, from what the phone tells of the worker's movement. */
export function simulatedMotion(link: () => PhoneLink): MotionPort {
  const has = (sensor: MotionSensor) => !link().state.motion.missingSensors.includes(sensor);
  // The movement's since is in this time too; plain Date.now() would miscount steps and altitude
  // whenever the phone's time is ahead.
  const trueTime = () => Date.now() + link().state.time.aheadMs;

  function sensor<Reading>(name: MotionSensor, read: (moment: Moment) => Reading): StartSensor<Reading> {
    return (intervalMs, listener) => {
      let isHit = false;
      let staggersUntil = 0;
      const stopJolts = link().on('jolt', (jolt) => {
        // A blow that falls while the application is not active is not kept for later.
        isHit = link().state.appState === 'active';
        // A jolt other than a stumble also ends a staggering under way.
        staggersUntil = jolt === 'stumble' ? trueTime() + STAGGERING_MS : 0;
      });
      const measure = () => {
        const { appState, motion } = link().state;
        // The timer runs on in silence, so readings resume by themselves once the application is
        // active again.
        if (appState !== 'active' || !has(name)) return;
        const now = trueTime();
        const { hertz, shake, turn } = now < staggersUntil ? STAGGERING : GAITS[motion.gait];
        const acceleration = isHit ? IMPACT : swingAt(shake, hertz, now);
        // A blow lasts for one reading of each sensor; the next one swings again.
        isHit = false;
        listener(read({ acceleration, rotationRate: swingAt(turn, hertz, now), ...progressAt(motion, now) }));
      };
      let timer = timers.setInterval(measure, intervalMs);
      return {
        setInterval(next) {
          timers.clearInterval(timer);
          timer = timers.setInterval(measure, next);
        },
        remove() {
          timers.clearInterval(timer);
          stopJolts();
        },
      };
    };
  }

  return {
    isAvailable: async (name) => has(name),
    subscribe: shareSensors({
      accelerometer: sensor('accelerometer', ({ acceleration }) => ({ ...acceleration, z: acceleration.z + 1 })),
      gyroscope: sensor('gyroscope', ({ rotationRate }) => rotationRate),
      deviceMotion: sensor('deviceMotion', ({ acceleration, rotationRate }) => ({ acceleration, rotationRate })),
      barometer: sensor('barometer', ({ altitude }) => ({ pressure: GROUND_PRESSURE_HPA - altitude / METRES_A_HPA })),
    }),
    watchSteps(listener) {
      // The listener hears steps since the watch began: with 40 at the start and 43 now, it is
      // told 3.
      const first = progressAt(link().state.motion, trueTime()).steps;
      let told = first;
      return sensor('pedometer', ({ steps }) => steps)(STEP_REPORT_MS, (steps) => {
        if (steps === told || !link().state.motion.mayCountSteps) return;
        told = steps;
        listener(steps - first);
      }).remove;
    },
    stepsBetween: () => Promise.reject(new Error('Getting step count for date range is not supported on Android yet')),
  };
}
