/*
 * Subscribes to the motion sensors and the battery and keeps bounded buffers of recent readings.
 * Device motion fills both the acceleration and rotation buffers; the separate accelerometer and
 * gyroscope serve only when it is not available. Permission is asked again after each wait and for
 * each reading, so a stop or a privacy change during start leaves nothing subscribed later. A
 * change of battery mode alters the pace of running subscriptions without renewing them.
 */
import { battery } from '#platform/battery';
import { motion, type SensorName, type SensorReadings, type SensorSubscription, type Vector } from '#platform/motion';
import { TRACKING_CONFIG } from '@/config/trackingConfig';
import { getAttendancePrivacyNow } from '@/services/attendanceCore/sensingPrivacy';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { attempt } from '@/utils/attempt';
import { finiteOrNull } from '@/utils/plainData';
import { WINDOW_STEPS } from '../mlActivityClassifier';
import { pushBounded } from '../signal';
import { noReadings, type TimedVector } from './metrics';

const INTERVAL_MS = { shortest: 20, longest: 1000, onLowBattery: 100, barometer: 1000 };
/**
 * A fraction, so 0.2 is 20 percent; exactly 0.2 does not yet count as low.
 */
const LOW_BATTERY_LEVEL = 0.2;
/**
 * At one reading a second this covers the last minute.
 */
const BARO_BUFFER_SIZE = 60;
const AT_REST: Vector = { x: 0, y: 0, z: 0 };

/**
 * 50 Hz gives 20 ms and 30 Hz gives 33 ms. 200 Hz is held at 20 ms, 0.5 Hz at 1000 ms, and a
 * missing or non-positive rate takes the shortest interval. Low battery lengthens anything below
 * 100 ms to 100 ms.
 */
export function samplingIntervalMs(configuredHertz: unknown, isLowBatteryMode: boolean): number {
  const { shortest, longest, onLowBattery } = INTERVAL_MS;
  const hertz = finiteOrNull(configuredHertz) ?? 0;
  const configured = hertz > 0 ? Math.min(longest, Math.max(shortest, Math.round(1000 / hertz))) : shortest;
  return isLowBatteryMode ? Math.max(configured, onLowBattery) : configured;
}

function store(buffer: TimedVector[], { x, y, z }: Vector, timestamp: number): void {
  // One bad axis drops the whole reading, so NaN cannot spread into later sums.
  if ([x, y, z].every(Number.isFinite)) pushBounded(buffer, { x, y, z, timestamp }, WINDOW_STEPS);
}

/** The sensors of one start, and their latest readings. Nothing is subscribed or kept once it may not sense. */
export class SensorCapture {
  readonly readings = noReadings();
  batteryLevel: number | null = null;
  private readonly subscriptions = new Map<SensorName, SensorSubscription>();
  private stopBattery: (() => void) | null = null;

  constructor(private readonly canSense: () => boolean) {}

  get isLowBatteryMode(): boolean {
    return this.batteryLevel !== null && this.batteryLevel < LOW_BATTERY_LEVEL;
  }

  /** Only a failing accelerometer rejects: the others are done without. */
  async start(): Promise<void> {
    // The arrays are filled in place, so they have to remain the same objects for whoever holds
    // readings.
    const { accelReadings, gyroReadings, baroReadings, activeSensors } = this.readings;
    // Comes first so that the sensors are subscribed at the pace the battery calls for. Without a
    // battery level the mode counts as normal.
    await this.followBattery().catch(() => undefined);
    const hasDeviceMotion = await this.listen('deviceMotion', ({ acceleration, rotationRate }, at) => {
      const moved = acceleration ?? AT_REST;
      // Gravity is put back, so that a phone at rest reads 1 g here as it does on the accelerometer.
      store(accelReadings, { ...moved, z: moved.z + 1 }, at);
      // A missing rotation is stored as zero, which keeps a gyroscope entry beside each
      // acceleration.
      store(gyroReadings, rotationRate ?? AT_REST, at);
    }).catch(() => false);
    activeSensors.accelerometer =
      hasDeviceMotion || (await this.listen('accelerometer', (reading, at) => store(accelReadings, reading, at)));
    activeSensors.gyroscope =
      hasDeviceMotion ||
      (TRACKING_CONFIG.collectGyroscope &&
        (await this.listen('gyroscope', (reading, at) => store(gyroReadings, reading, at)).catch(() => false)));
    activeSensors.barometer = await this.listen('barometer', ({ pressure }, timestamp) =>
      pushBounded(baroReadings, { pressure, timestamp }, BARO_BUFFER_SIZE),
    ).catch(() => false);
  }

  stop(): void {
    // Each removal is attempted on its own, so one failure does not leave the others running.
    for (const subscription of this.subscriptions.values()) attempt(() => subscription.remove());
    this.subscriptions.clear();
    attempt(() => this.stopBattery?.());
  }

  private async followBattery(): Promise<void> {
    const level = await battery.level();
    // The capture may have been stopped during the wait; a listener added now would never be
    // removed.
    if (!this.canSense()) return;
    this.batteryLevel = level;
    this.stopBattery = battery.onLevel((next) => {
      if (!this.canSense()) return;
      const wasLow = this.isLowBatteryMode;
      this.batteryLevel = next;
      // Only crossing the limit matters; a drop from 0.8 to 0.7 leaves the intervals alone.
      if (wasLow === this.isLowBatteryMode) return;
      for (const [sensor, subscription] of this.subscriptions) subscription.setInterval(this.intervalOf(sensor));
    });
  }

  private async listen<Name extends SensorName>(
    sensor: Name,
    take: (reading: SensorReadings[Name], at: number) => void,
  ) {
    // No wait lies between this check and the subscription, so permission cannot lapse unnoticed
    // in between.
    if (!(await motion.isAvailable(sensor)) || !this.canSense()) return false;
    const subscription = motion.subscribe(sensor, this.intervalOf(sensor), (reading) => {
      // Stamped with the privacy clock, the same one used to judge whether readings are stale.
      if (this.canSense()) take(reading, getAttendancePrivacyNow());
    });
    this.subscriptions.set(sensor, subscription);
    return true;
  }

  private intervalOf(sensor: SensorName): number {
    if (sensor === 'barometer') return INTERVAL_MS.barometer;
    return samplingIntervalMs(
      attempt(() => mobileConfigService.getConfigValue('sensorSampleRateHz')),
      this.isLowBatteryMode,
    );
  }
}
