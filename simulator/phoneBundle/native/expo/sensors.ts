/*
 * Makes Expo's sensor modules out of the motion readings of the simulated phone. A working sensor
 * starts with its first listener, emits each reading as an event and stops with its last listener.
 * `reading` builds such a module on a subscription with an interval; the pedometer brings its own
 * start, because it watches steps instead.
 */
import type {
  MotionSensor,
  SensorName,
  SensorReadings,
  SensorSubscription,
  Vector,
} from '@/platform/motion/motion.types';
import { simulatedMotion } from '@/platform/simulated/motion';
import type { Members, Modules, Process } from '../parts';

const STANDARD_GRAVITY = 9.80665;
const DEGREES_A_RADIAN = 180 / Math.PI;
const FIRST_INTERVAL_MS = 100;

/**
 * `setInterval` is optional in what a start returns: the pedometer gives only `remove`.
 */
type Start = (
  everyMs: number,
  emit: (data: unknown) => void,
) => Pick<SensorSubscription, 'remove'> & Partial<SensorSubscription>;

const scaled = ({ x, y, z }: Vector, factor: number): Vector => ({ x: x * factor, y: y * factor, z: z * factor });

/** Android names the rates about x, y and z alpha, beta and gamma, and gives m/s² and degrees. */
function asAndroidTells({ acceleration, rotationRate }: SensorReadings['deviceMotion']) {
  // Turning at 0.5 radians a second becomes about 28.6 degrees, and an acceleration of 1 becomes
  // 9.80665. A part that was not measured is passed on as it came.
  const rate = rotationRate && scaled(rotationRate, DEGREES_A_RADIAN);
  return {
    acceleration: acceleration && scaled(acceleration, STANDARD_GRAVITY),
    rotationRate: rate && { alpha: rate.x, beta: rate.y, gamma: rate.z },
  };
}

export function sensorModules({ link }: Process): Modules {
  const motion = simulatedMotion(() => link);

  /** A sensor runs while somebody listens to it. */
  const module = (name: MotionSensor, event: string, start: Start): Members => {
    // Outlives stopping, so a sensor that starts again uses the interval set last.
    let everyMs = FIRST_INTERVAL_MS;
    let running: ReturnType<Start> | null = null;
    return {
      isAvailableAsync: () => motion.isAvailable(name),
      startObserving(this: { emit(event: string, data: unknown): void }) {
        running = start(everyMs, (data) => this.emit(event, data));
      },
      stopObserving() {
        running?.remove();
        running = null;
      },
      async setUpdateInterval(nextMs: number) {
        everyMs = nextMs;
        // A running sensor changes its pace at once; one that is stopped takes the new interval at
        // its next start.
        running?.setInterval?.(nextMs);
      },
    };
  };
  // Without `tell`, readings go out just as they were measured.
  const reading = <Name extends SensorName>(
    name: Name,
    event: string,
    tell: (reading: SensorReadings[Name]) => unknown = (measured) => measured,
  ) => module(name, event, (everyMs, emit) => motion.subscribe(name, everyMs, (measured) => emit(tell(measured))));

  return {
    ExponentAccelerometer: reading('accelerometer', 'accelerometerDidUpdate'),
    ExponentGyroscope: reading('gyroscope', 'gyroscopeDidUpdate'),
    ExpoBarometer: reading('barometer', 'barometerDidUpdate'),
    ExponentDeviceMotion: {
      ...reading('deviceMotion', 'deviceMotionDidUpdate', asAndroidTells),
      Gravity: STANDARD_GRAVITY,
    },
    ExponentPedometer: {
      ...module('pedometer', 'Exponent.pedometerUpdate', (_, emit) => ({
        remove: motion.watchSteps((steps) => emit({ steps })),
      })),
      getStepCountAsync: motion.stepsBetween,
    },
    ExpoLightSensor: {},
    ExponentMagnetometer: {},
    ExponentMagnetometerUncalibrated: {},
  };
}
