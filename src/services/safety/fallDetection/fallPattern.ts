/*
 * Watches a stream of acceleration readings for a fall. A reading above the impact threshold opens
 * a pending impact, and the readings after it decide whether the phone then lay still. Two stores
 * grow side by side: a rolling buffer of whole readings, from which peak and direction are taken,
 * and the magnitudes since the blow, from which stillness is judged. A pending impact ends as a
 * reported fall, as movement, by running out of time or by a reset.
 */
import { haptics } from '#platform/haptics';
import type { Vector } from '#platform/motion';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';
import type { AccidentDetectionConfig } from './config';

export interface ImpactData {
  timestamp: number;
  /** In g. */
  magnitude: number;
  direction: 'vertical' | 'horizontal' | 'diagonal';
  priorActivity: string;
}

type Reading = Vector & { magnitude: number };

interface PendingImpact {
  at: number;
  /** Without the blow itself: it would count as movement, and the hardest falls would raise no alarm. */
  magnitudesAfter: number[];
  expiry: TimerHandle;
}

const BUFFER_SIZE = 100;
const PEAK_READINGS = 50;
const DIRECTION_READINGS = 10;
const IMPACT_LIFE_MS = 10_000;
/** Twenty with the blow. */
const FEWEST_AFTER_IMPACT = 19;
const MOST_AFTER_IMPACT = 200;

const meanOf = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;

function varianceOf(values: readonly number[]): number {
  const mean = meanOf(values);
  return meanOf(values.map((value) => (value - mean) ** 2));
}

function directionOf(readings: readonly Reading[]): ImpactData['direction'] {
  if (readings.length < DIRECTION_READINGS) return 'diagonal';
  const last = readings.slice(-DIRECTION_READINGS);
  const vertical = Math.max(...last.map(({ z }) => Math.abs(z)));
  const horizontal = Math.max(...last.map(({ x, y }) => Math.hypot(x, y)));
  // One axis has to lead by half as much again. With 3 g vertical, 1.8 g horizontal gives
  // 'vertical' (3 > 2.7), while 2.2 g gives 'diagonal' (3 < 3.3).
  if (vertical > 1.5 * horizontal) return 'vertical';
  return horizontal > 1.5 * vertical ? 'horizontal' : 'diagonal';
}

/** A fall is a hard blow, and stillness after it. */
export class FallPattern {
  private readings: Reading[] = [];
  private impact: PendingImpact | null = null;

  /** Answers the impact when this reading completes a fall. */
  take({ x, y, z }: Vector, activity: string, config: AccidentDetectionConfig): ImpactData | null {
    const magnitude = Math.sqrt(x * x + y * y + z * z);
    // A single NaN or infinite value would turn the variance into NaN, which is never at or above
    // the threshold, so movement would pass for stillness.
    if (!Number.isFinite(magnitude)) return null;
    const now = phoneTime.now();
    append(this.readings, { x, y, z, magnitude }, BUFFER_SIZE);

    const { impact } = this;
    if (!impact) {
      if (magnitude > config.impactThresholdG && activity !== 'vehicle') this.beginImpact(now);
      return null;
    }
    // Checked here as well as by the timer, since a timer may fire late.
    if (now - impact.at >= IMPACT_LIFE_MS) return this.clearImpact();
    const after = impact.magnitudesAfter;
    append(after, magnitude, MOST_AFTER_IMPACT);
    // Both must be met, the time and the count: a slow sensor could otherwise be judged on a
    // handful of readings.
    if (now - impact.at < config.stillnessThresholdMs || after.length < FEWEST_AFTER_IMPACT) return null;

    // Cleared before the verdict, so that movement also ends this impact and the next blow can
    // open a new one.
    this.clearImpact();
    if (varianceOf(after) >= config.stillnessVarianceThreshold) return null;
    const peak = Math.max(...this.readings.slice(-PEAK_READINGS).map((reading) => reading.magnitude));
    return { timestamp: impact.at, magnitude: peak, direction: directionOf(this.readings), priorActivity: activity };
  }

  reset(): void {
    this.readings = [];
    this.clearImpact();
  }

  private beginImpact(at: number): void {
    this.impact = { at, magnitudesAfter: [], expiry: timers.setTimeout(() => this.clearImpact(), IMPACT_LIFE_MS) };
    haptics.notification('warning');
  }

  private clearImpact(): null {
    timers.clearTimeout(this.impact?.expiry);
    this.impact = null;
    return null;
  }
}

function append<Item>(items: Item[], item: Item, most: number): void {
  if (items.push(item) > most) items.shift();
}
