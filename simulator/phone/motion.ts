import type { MotionSensor } from '@/platform/motion/motion.types';
import { GAITS, type GaitName, type Movement, progressAt } from '@/platform/simulated/gaits';
import type { PhoneState } from '@/platform/simulated/protocol';
import type { ApplicationHost } from './applicationHost';
import type { Keep } from './parts';
import type { Permissions } from './permissions';
import type { SimulatedTime } from './time';

const FASTEST_WALK = 2.5;
const FASTEST_RUN = 6;

/** How the worker moves, and which sensors the phone has to feel it. */
export function createMotion(keep: Keep, time: SimulatedTime, permissions: Permissions, host: ApplicationHost) {
  const movement = keep<Movement>('movement', { gait: 'still', since: 0, steps: 0, altitude: 0 });
  const missingSensors = keep<MotionSensor[]>('missingSensors', []);

  const state = (): PhoneState['motion'] => ({
    ...movement.value,
    missingSensors: missingSensors.value,
    mayCountSteps: permissions.read('activityRecognition').status === 'granted',
  });
  const tell = () => host.push({ motion: state() });
  const set = (gait: GaitName) => {
    if (gait === movement.value.gait) return;
    const now = time.now();
    movement.set({ gait, since: now, ...progressAt(movement.value, now) });
    tell();
  };
  permissions.onChange(tell);

  return {
    state,
    /** Over the ground, in metres a second. */
    speed: (): number => GAITS[movement.value.gait].speed,
    /** Takes the gait in which one gets on at this speed. */
    travelAt(speed: number) {
      if (speed === 0) set('still');
      else if (speed <= FASTEST_WALK) set('walking');
      else set(speed <= FASTEST_RUN ? 'running' : 'driving');
    },
    control: {
      state,
      set,
      /** A blow of 5 g, after which the worker lies still. */
      fall() {
        set('still');
        host.emit('jolt', 'fall');
      },
      /** The same blow, after which he staggers on. */
      stumble: () => host.emit('jolt', 'stumble'),
      setSensor(sensor: MotionSensor, isThere: boolean) {
        const others = missingSensors.value.filter((missing) => missing !== sensor);
        missingSensors.set(isThere ? others : [...others, sensor]);
        tell();
      },
    },
  };
}

export type MotionPart = ReturnType<typeof createMotion>;
