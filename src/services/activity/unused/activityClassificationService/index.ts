import { motion, type SensorSubscription, type Vector } from '#platform/motion';
import { Listeners } from '@/utils/listeners';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';
import { ACTIVITY_LABELS, type ActivityType, isActivityType } from '../../activityTypes';
import { type CircularBuffer, createCircularBuffer } from './circularBuffer';
import {
  type AccelerometerClassification,
  type AccelerometerMetrics,
  calculateMetrics,
  classifyReadings,
  SAMPLE_RATE_MS,
} from './classify';

export { ACTIVITY_LABELS as ACCELEROMETER_ACTIVITY_LABELS, createCircularBuffer };

export type AccelerometerReading = Vector & { timestamp: number };

const BUFFER_SIZE = 100;
const CLASSIFICATION_INTERVAL_MS = 1000;

const labelsOf = (key: string) => ACTIVITY_LABELS[isActivityType(key) ? key : 'unknown'];
export const getActivityLabel = (key: string) => labelsOf(key).label;
export const getActivityEmoji = (key: string) => labelsOf(key).emoji;

/** Names an activity from the accelerometer's last ten seconds alone. Shifts are classified by sensor fusion. */
export class ActivityClassificationService {
  currentActivity: ActivityType = 'unknown';
  readonly readings: CircularBuffer<AccelerometerReading> = createCircularBuffer(BUFFER_SIZE);
  /** There from the beginning of a start, so that a stop can overtake it. */
  private run: { subscription?: SensorSubscription; timer?: TimerHandle } | null = null;
  private readonly listeners = new Listeners<[AccelerometerClassification]>();

  async start(): Promise<void> {
    if (this.run) return;
    const run = {};
    this.run = run;
    const isAvailable = await motion.isAvailable('accelerometer').catch(() => false);
    if (this.run !== run) return;
    if (!isAvailable) return this.stop();
    this.run = {
      subscription: motion.subscribe('accelerometer', SAMPLE_RATE_MS, (reading) =>
        this.readings.push({ ...reading, timestamp: phoneTime.now() }),
      ),
      timer: timers.setInterval(() => this.tick(), CLASSIFICATION_INTERVAL_MS),
    };
  }

  stop(): void {
    this.run?.subscription?.remove();
    timers.clearInterval(this.run?.timer);
    this.run = null;
    this.readings.clear();
    this.currentActivity = 'unknown';
  }

  /** Hears every classification, changed or not. */
  onActivityChange(listener: (classification: AccelerometerClassification) => void): () => void {
    return this.listeners.add(listener);
  }

  classify(): AccelerometerClassification {
    return classifyReadings(this.readings.toArray());
  }

  calculateMetrics(): AccelerometerMetrics {
    return calculateMetrics(this.readings.toArray());
  }

  private tick(): void {
    const classification = this.classify();
    this.currentActivity = classification.activity;
    this.listeners.tell(classification);
  }
}

export const activityClassificationService = new ActivityClassificationService();
