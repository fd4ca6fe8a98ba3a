/** Along, or about, the phone's axes: x to the right, y to its top, z out of its screen. */
export interface Vector {
  x: number;
  y: number;
  z: number;
}

export interface SensorReadings {
  /** In g, gravity included: about 1 at rest. */
  accelerometer: Vector;
  /** In rad/s. */
  gyroscope: Vector;
  /** In g without gravity, and in rad/s. Each is null until its sensor has answered. */
  deviceMotion: { acceleration: Vector | null; rotationRate: Vector | null };
  /** In hPa. */
  barometer: { pressure: number };
}

export type SensorName = keyof SensorReadings;
export type MotionSensor = SensorName | 'pedometer';

export interface SensorSubscription {
  setInterval(intervalMs: number): void;
  remove(): void;
}

/** Android stops every sensor while the application is in the background. */
export interface MotionPort {
  isAvailable(sensor: MotionSensor): Promise<boolean>;
  /** Each subscriber is served at its own interval, as nearly as the sensor can, and its end leaves the others alone. */
  subscribe<Name extends SensorName>(
    sensor: Name,
    intervalMs: number,
    listener: (reading: SensorReadings[Name]) => void,
  ): SensorSubscription;
  /** Answers its stop. Tells the steps since it began; is silent at rest, and without the activity permission. */
  watchSteps(listener: (steps: number) => void): () => void;
  /** Rejects on Android, which keeps no history. */
  stepsBetween(from: number, to: number): Promise<number>;
}
