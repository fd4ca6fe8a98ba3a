import { Accelerometer, Barometer, DeviceMotion, Gyroscope, Pedometer } from 'expo-sensors';
import type { MotionPort, Vector } from './motion.types';
import { type StartSensor, shareSensors } from './sharedSensors';

export type * from './motion.types';

const STANDARD_GRAVITY = 9.80665;
const RADIANS_A_DEGREE = Math.PI / 180;

const SENSORS = {
  accelerometer: Accelerometer,
  gyroscope: Gyroscope,
  deviceMotion: DeviceMotion,
  barometer: Barometer,
  pedometer: Pedometer,
};

interface LibrarySensor<Measurement> {
  setUpdateInterval(intervalMs: number): void;
  addListener(listener: (measurement: Measurement) => void): { remove(): void };
}

function reading<Measurement, Reading>(
  sensor: LibrarySensor<Measurement>,
  convert: (measurement: Measurement) => Reading,
): StartSensor<Reading> {
  return (intervalMs, listener) => {
    sensor.setUpdateInterval(intervalMs);
    const subscription = sensor.addListener((measurement) => listener(convert(measurement)));
    return { setInterval: (next) => sensor.setUpdateInterval(next), remove: () => subscription.remove() };
  };
}

const scaled = ({ x, y, z }: Vector, factor = 1): Vector => ({ x: x * factor, y: y * factor, z: z * factor });

export const motion: MotionPort = {
  isAvailable: (sensor) => SENSORS[sensor].isAvailableAsync(),
  subscribe: shareSensors({
    accelerometer: reading(Accelerometer, (measured) => scaled(measured)),
    gyroscope: reading(Gyroscope, (measured) => scaled(measured)),
    barometer: reading(Barometer, ({ pressure }) => ({ pressure })),
    // On Android the library names the rates about x, y and z alpha, beta and gamma, and gives m/s² and degrees.
    deviceMotion: reading(DeviceMotion, ({ acceleration, rotationRate: rate }) => ({
      acceleration: acceleration ? scaled(acceleration, 1 / STANDARD_GRAVITY) : null,
      rotationRate: rate ? scaled({ x: rate.alpha, y: rate.beta, z: rate.gamma }, RADIANS_A_DEGREE) : null,
    })),
  }),
  watchSteps(listener) {
    const subscription = Pedometer.watchStepCount(({ steps }) => listener(steps));
    return () => subscription.remove();
  },
  stepsBetween: async (from, to) => (await Pedometer.getStepCountAsync(new Date(from), new Date(to))).steps,
};
