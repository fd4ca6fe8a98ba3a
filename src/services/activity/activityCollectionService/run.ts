/*
 * Takes the samples of one visit: each joins the latest native fix with the step count, is counted
 * in memory and handed to activity recognition, and is then stored if it was asked for or the
 * storing rules want it. `beginSampling` starts the timers, which come back through
 * `collectSample`; `halt` ends them and leaves room for one last 'shutdown' sample. The phase and
 * the sensing permission gate this path and are checked again after waits, as both can change
 * meanwhile. The class itself only ever sets 'stopping', and the timers do nothing until the phase
 * is 'collecting'.
 */
import { getRawRetentionClock } from '@/database/offlineV2/rawEvidenceRetention';
import { activityRecognitionCoreService } from '@/services/activityRecognitionCore/activityRecognitionCoreService';
import {
  getAttendanceLocalCaptureEligibility,
  getAttendancePrivacyNow,
  getAttendanceSensingEligibility,
} from '@/services/attendanceCore/sensingPrivacy';
import { normalizeActivitySourceLane } from '@/utils/activityVocabulary';
import { captureRawRetention, copyRawRetention } from '@/utils/rawRetention';
import { distanceBetween } from '../geometry';
import { sensorFusionService } from '../sensorFusionService';
import { FloorCounter, type SensorHost, StepCounter } from './bodySensors';
import { SampleHistory } from './history';
import { Positions } from './positions';
import { type TakenSample, toLocationContext, toLocationSample } from './records';
import {
  chooseSource,
  classifyActivity,
  FRESH_FOR_MS,
  isStationary,
  resolveSampleIntervalSeconds,
  shouldPersistSample,
} from './rules';
import type { SampleWriter } from './sampleWriter';
import { SampleSchedule } from './schedule';
import { readNativeFix } from './sources';
import type {
  ActivitySample,
  Classified,
  CollectionContext,
  CollectionFix,
  DailyActivitySummary,
  SampleReason,
} from './types';

/** What outlives a run. */
interface Surroundings {
  writer: SampleWriter;
  mayTellPosition(): boolean;
  onStored(): void;
}

/**
 * One object serves as the first value of each run, so replace a run's `classified` instead of
 * changing its fields.
 */
export const UNCLASSIFIED: Classified = { activity: 'stationary', confidence: 0, intensity: 'low' };

/** The sampling of one visit. All that it counts is its own, so its late steps cannot touch the next visit's. */
export class CollectionRun implements SensorHost {
  phase: 'starting' | 'collecting' | 'stopping' | 'over' = 'starting';
  readonly startedAt = getAttendancePrivacyNow();
  readonly localEntryId: string | null;
  readonly history = new SampleHistory();
  readonly positions = new Positions();
  /**
   * Both counters receive the run while later fields such as `steps` are still unset, so their
   * constructors cannot rely on those.
   */
  readonly stepCounter = new StepCounter(this);
  readonly floorCounter = new FloorCounter(this);
  classified = UNCLASSIFIED;
  /**
   * Counts recorded samples, including those that the storing rules then pass over.
   */
  steps = 0;
  distance = 0;
  /** What the segments have been told so far. */
  told = { steps: 0, distance: 0, floors: 0 };
  backgroundSamples = 0;
  /** A sample has begun, and nothing of it is kept yet. */
  isTaking = false;
  /**
   * `at` begins at the run's start, so an age can be measured before there is a sample. It reads
   * `startedAt`, which must stay declared above.
   */
  lastStored: { sample: ActivitySample | null; at: number; pressure?: number } = { sample: null, at: this.startedAt };
  private readonly schedule = new SampleSchedule(this);

  constructor(
    public context: CollectionContext,
    private readonly around: Surroundings,
  ) {
    this.localEntryId = context.timeEntryId;
  }

  /**
   * Also true while starting, unlike `isActive`, which the timers ask.
   */
  isAuthorised(): boolean {
    return (this.phase === 'starting' || this.phase === 'collecting') && this.permittedSince() !== null;
  }

  isActive(): boolean {
    return this.phase === 'collecting' && this.permittedSince() !== null;
  }

  /**
   * Start of the permitted interval, or null without permission. Compare with null, since a start
   * of 0 would still be a permission.
   */
  permittedSince(): number | null {
    const { allowed, interval } = getAttendanceSensingEligibility(this.context);
    return allowed && interval ? interval.startTsUtc : null;
  }

  /**
   * Moves the reference time to now, so that the time spent starting does not count as a gap
   * between samples.
   */
  beginSampling(): void {
    this.lastStored.at = getAttendancePrivacyNow();
    this.schedule.start();
  }

  /** Ends timers and sensors at once. Only the last sample can still be taken. */
  halt(): void {
    // From here an ordinary sample under way fails its next check, while one with the reason
    // 'shutdown' passes.
    this.phase = 'stopping';
    this.schedule.stop();
    this.stepCounter.stop();
    this.floorCounter.stop();
  }

  /**
   * Judged at the time of capture, not now: a fix from outside the permitted time is refused even
   * if sensing is allowed at present.
   */
  mayKeep({ timestamp }: CollectionFix): boolean {
    return getAttendanceLocalCaptureEligibility({ ...this.context, at: timestamp }).allowed;
  }

  /** Never rejects: a sample that fails is followed by the next. */
  async collectSample(reason: SampleReason): Promise<void> {
    // Holds back the gap watchdog while this sample waits. As the failure is swallowed below, the
    // flag is lowered in that case too.
    this.isTaking = true;
    await this.takeSample(reason).catch(() => undefined);
    this.isTaking = false;
  }

  generateDailySummary(): DailyActivitySummary | null {
    // If the clock gives 0, the last stored moment serves as now.
    const now = getAttendancePrivacyNow() || this.lastStored.at;
    return this.history.generateDailySummary(this.context, {
      startedAt: this.startedAt,
      floorsClimbed: this.floorCounter.floors,
      now,
    });
  }

  private async takeSample(reason: SampleReason): Promise<void> {
    const isLast = reason === 'shutdown';
    // Reads phase and permission anew at each call, so the same test can follow each wait.
    const isValid = () => this.phase === (isLast ? 'stopping' : 'collecting') && this.permittedSince() !== null;
    const { context, schedule, around } = this;
    if (!isValid()) return;
    // The last sample uses the position already held, as `refreshFix` takes in nothing once the
    // phase has left 'collecting'. A failed read likewise leaves the sample to go on with what is
    // held.
    if (!isLast) await this.refreshFix().catch(() => undefined);
    if (!isValid()) return;
    const fix = this.positions.use(getAttendancePrivacyNow());
    const stepReading = await this.stepCounter.read();
    // Having no fix does not stop a sample, but a fix that may not be kept drops it whole. This
    // must precede `record`, which changes the totals and the history.
    if (!isValid() || (fix && !this.mayKeep(fix))) return;

    const now = getAttendancePrivacyNow();
    const sample = this.record(fix, stepReading, now);
    const pace = { speed: sample.speedMps, stepsSinceLast: sample.stepsSinceLast };
    if (!isLast) schedule.adapt(resolveSampleIntervalSeconds(sample.activityType, pace));
    const heading = fix?.coords.heading ?? null;
    const taken: TakenSample = {
      sample,
      context,
      classified: this.classified,
      heading,
      reason,
      mayTellPosition: around.mayTellPosition(),
    };
    // Not awaited, and placed before the storing decision: recognition also gets samples that are
    // not stored, and its failure does not hold up storage.
    activityRecognitionCoreService.ingestLocationContext(toLocationContext(taken)).catch(() => undefined);

    const { sample: stored, at, pressure } = this.lastStored;
    // Only clock samples face the storing rules. One that has just made `adapt` set the interval
    // to 0 is exempt too, because the sampling timer is then gone and may bring no successor.
    const isAskedFor = reason !== 'interval' || schedule.intervalSeconds !== 0;
    if (!isAskedFor && !shouldPersistSample(sample, { sample: stored, ageMs: now - at, pressure }, context.geofence))
      return;
    // Set before the writes below, so that a sample beginning during them is compared with this
    // one. A missing pressure keeps the previous value for later comparison.
    this.lastStored = { sample, at: now, pressure: sample.pressureHpa ?? pressure };
    this.isTaking = false;
    // Earlier refused rows go first. If the phase or permission changes during that wait, the new
    // row is not stored.
    await around.writer.retry();
    if (!isValid()) return;
    await around.writer.store(toLocationSample(taken, now));
    // Also reached when the row was only queued, because `store` catches a refused insert.
    if (!isLast) around.onStored();
  }

  private async refreshFix(): Promise<void> {
    // Time limits also run out while Android holds the application still: asked again, the core answers at once.
    const fix = await readNativeFix().catch(readNativeFix);
    // The read may outlast the run's permission, so both are checked before the fix touches any
    // shared state.
    if (!fix || !this.isActive() || !this.mayKeep(fix)) return;
    this.positions.accept(fix);
    sensorFusionService.updateGpsData(fix.coords.speed ?? 0, fix.coords.latitude, fix.coords.longitude);
  }

  /** Builds the sample and counts it. */
  private record(fix: CollectionFix | null, stepReading: number, now: number): ActivitySample {
    const place = this.positions.place(fix);
    const timestamp = fix?.timestamp ?? now;
    const speed = fix?.coords.speed ?? 0;
    // The reading is compared with the total so far: with 120 counted, a reading of 150 adds 30.
    // If the reading then falls to 10, the difference is held at 0 and the total stays 150.
    const stepsSinceLast = Math.max(0, stepReading - this.steps);
    // Measured from the preceding sample, so it must be worked out before this one is appended
    // below.
    const distanceMeters = distanceBetween(this.history.samples.at(-1) ?? {}, place);
    const classifiedMsAgo = now - sensorFusionService.getLastClassificationTime();
    const isFresh = classifiedMsAgo < FRESH_FOR_MS;
    const classificationSource = chooseSource(this.classified, isFresh);
    const isFused = classificationSource === 'sensor_fusion';
    const isFixFresh = fix !== null && now - timestamp < FRESH_FOR_MS;
    // A fused classification is taken as it is; otherwise the rules decide from speed and new
    // steps, and are told whether the fix is recent enough to count.
    const activityType = isFused ? this.classified.activity : classifyActivity({ speed, stepsSinceLast }, isFixFresh);
    const { latest: pressure, floors } = this.floorCounter;
    this.steps += stepsSinceLast;
    this.distance += distanceMeters;
    this.positions.health.samplesCollected += 1;
    // A fix with a version 1 retention envelope passes it on, so the sample keeps the retention
    // data of the capture. Otherwise an envelope is made for the sample's timestamp.
    const sample: ActivitySample = {
      ...(fix?.rawRetentionVersion === 1
        ? copyRawRetention(fix)
        : captureRawRetention(getRawRetentionClock(), timestamp)),
      timestamp,
      workerId: this.context.workerId,
      projectId: this.context.projectId,
      ...place,
      altitude: fix?.coords.altitude ?? undefined,
      stepsSinceLast,
      cumulativeSteps: this.steps,
      distanceMeters,
      speedMps: speed,
      isStationary: isStationary(activityType, speed),
      activityType,
      floorsClimbed: floors,
      pressureHpa: pressure?.pressureHpa,
      barometer: pressure ? { available: true, ...pressure } : undefined,
      provider: fix ? 'native' : 'unknown',
      classificationSource,
      sourceLane: normalizeActivitySourceLane(classificationSource) ?? undefined,
      decisionMode: isFused ? (sensorFusionService.getCurrentDecisionMode() ?? undefined) : 'rules',
      sensorFreshMs: isFresh ? Math.max(0, Math.round(classifiedMsAgo)) : undefined,
      isMocked: fix?.mocked === true,
    };
    this.history.append(sample);
    return sample;
  }
}
