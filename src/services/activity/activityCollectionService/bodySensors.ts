/*
 * Counts the steps and floors of one run and tells sensor fusion the step rate. Both counters ask
 * their host for authorisation before they subscribe, and drop readings while the run is not
 * active. Steps come from the phone's history and from a live watch, floors from the fall in air
 * pressure. Stopping ends the subscriptions and timers but leaves the counts readable.
 */
import { motion } from '#platform/motion';
import { getAttendancePrivacyNow } from '@/services/attendanceCore/sensingPrivacy';
import { hapticFeedbackService } from '@/services/feedback';
import { finiteOrNull, toCount } from '@/utils/plainData';
import { type TimerHandle, timers } from '@/utils/time';
import { sensorFusionService } from '../sensorFusionService';

/** What a sensor asks of the run that it serves. */
export interface SensorHost {
  isAuthorised(): boolean;
  isActive(): boolean;
  /** Since when sensing is permitted; null when it is not. */
  permittedSince(): number | null;
}

const STEP_SECONDS = { first: 5, least: 1, most: 30 };
const AT_REST_AFTER_MS = 30_000;
const MILESTONE_STEPS = 5000;
const PRESSURE_EVERY_MS = 1000;
const REBASE_EVERY_MS = 900_000;
const PASCALS_A_FLOOR = 36;

const has = (sensor: 'pedometer' | 'barometer') => motion.isAvailable(sensor).catch(() => false);

/** The steps of one run: from the phone's history where it keeps one, and counted along in any case. */
export class StepCounter {
  private baseline: number | null = null;
  private watched = 0;
  private last: { reading: number; at: number } | null = null;
  private restTimer: TimerHandle | null = null;
  private stopWatch: (() => void) | null = null;

  constructor(private readonly run: SensorHost) {}

  async start(): Promise<void> {
    if (!(await has('pedometer'))) return;
    // Read before the watch begins, so that steps already in the history are not counted for this
    // run. Null leaves the watched steps as the only source.
    this.baseline = await this.readHistory();
    // Asked after the waiting, since the permission may have gone in the meantime.
    if (this.run.isAuthorised()) this.stopWatch = motion.watchSteps((steps) => this.take(steps));
  }

  stop(): void {
    timers.clearTimeout(this.restTimer);
    this.stopWatch?.();
    this.stopWatch = null;
  }

  async read(): Promise<number> {
    if (this.baseline === null) return this.watched;
    // A history that cannot be read now counts as 0, and the watched count then stands in for it.
    return Math.max(((await this.readHistory()) ?? 0) - this.baseline, this.watched);
  }

  private async readHistory(): Promise<number | null> {
    const since = this.run.permittedSince();
    return since === null ? null : motion.stepsBetween(since, getAttendancePrivacyNow()).then(finiteOrNull, () => null);
  }

  private take(steps: number): void {
    if (!this.run.isActive()) return;
    const { last } = this;
    const reading = toCount(steps);
    const at = getAttendancePrivacyNow();
    const { first, least, most } = STEP_SECONDS;
    // 12 steps in 6 s give a rate of 2. A gap of 0.2 s is taken as 1 s, so that readings in quick
    // succession do not look like a sprint. The first reading has nothing to compare with and
    // gives a rate of 0.
    const seconds = last ? Math.min(most, Math.max(least, (at - last.at) / 1000)) : first;
    this.last = { reading, at };
    // A pedometer that starts again from a lower number does not reduce the count.
    this.watched = Math.max(this.watched, reading);
    sensorFusionService.updateStepRate(Math.max(0, reading - (last?.reading ?? reading)) / seconds);
    // A pedometer does not tell that the steps have ended.
    timers.clearTimeout(this.restTimer);
    this.restTimer = timers.setTimeout(() => sensorFusionService.updateStepRate(0), AT_REST_AFTER_MS);
    if (((this.baseline ?? 0) + reading) % MILESTONE_STEPS === 0) void hapticFeedbackService.milestoneReached();
  }
}

/** Floors above a baseline that follows the weather; the count holds its last positive value. */
export class FloorCounter {
  floors = 0;
  latest: { pressureHpa: number; capturedAt: number } | null = null;
  private basePressure: number | undefined;
  private rebaseTimer: TimerHandle | null = null;
  private subscription: { remove(): void } | null = null;

  constructor(private readonly run: SensorHost) {}

  async start(): Promise<void> {
    if (!(await has('barometer')) || !this.run.isAuthorised()) return;
    this.subscription = motion.subscribe('barometer', PRESSURE_EVERY_MS, ({ pressure }) => this.take(pressure));
    this.rebaseTimer = timers.setInterval(() => {
      // A slow change of the weather is thus not taken for a climb. Without any reading yet the
      // base stays undefined, and the next valid one sets it.
      this.basePressure = this.latest?.pressureHpa;
    }, REBASE_EVERY_MS);
  }

  stop(): void {
    timers.clearInterval(this.rebaseTimer);
    this.subscription?.remove();
    this.subscription = null;
  }

  private take(pressureHpa: number): void {
    if (!this.run.isActive() || !Number.isFinite(pressureHpa) || pressureHpa <= 0) return;
    this.basePressure ??= pressureHpa;
    this.latest = { pressureHpa, capturedAt: getAttendancePrivacyNow() };
    // The factor of 100 turns hectopascals into pascals: a fall from 1013 to 1012 hPa is 100 Pa,
    // and 100 / 36 rounds down to 2 floors.
    const floors = Math.floor(((this.basePressure - pressureHpa) * 100) / PASCALS_A_FLOOR);
    // Going below the base leaves the count alone. It is a height above the base and not a sum of
    // climbs, so coming down from 3 to 2 sets it to 2.
    if (floors <= 0 || floors === this.floors) return;
    this.floors = floors;
    void hapticFeedbackService.floorChange();
  }
}
