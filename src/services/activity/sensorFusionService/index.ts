/*
 * Runs the life cycle of sensing around the capture, the arbiter and the listeners. A start needs
 * permission and an open visit of the same worker; it then watches privacy, subscribes the sensors
 * and begins ticking. Each tick fuses the readings, lets the arbiter decide, stores the result and
 * passes it on. In the background the ticks pause and a separate classifier is armed instead.
 * Since start waits several times, each step afterwards checks that its own capture is still the
 * current one. Every way out goes through stop, which resets the state of the run.
 */
import { type AppStateName, appState } from '#platform/appState';
import { TRACKING_CONFIG } from '@/config/trackingConfig';
import { findOfflineV2Store } from '@/database/findLedger';
import { activityRecognitionCoreModule } from '@/services/activityRecognitionCore/module';
import {
  type AttendancePrivacyScope,
  getAttendancePrivacyNow,
  getAttendanceSensingEligibility,
  hasModelTrainingAuthorization,
} from '@/services/attendanceCore/sensingPrivacy';
import { type ActivityDecisionMode, normalizeActivityDecisionMode } from '@/utils/activityVocabulary';
import { attempt } from '@/utils/attempt';
import { type TimerHandle, timers } from '@/utils/time';
import { type MLActivityClassifier, mlActivityClassifier } from '../mlActivityClassifier';
import { PrivacyWatch } from '../privacyWatch';
import { Arbiter } from './arbiter';
import { SensorCapture } from './capture';
import type { ActivityClassification } from './classification';
import {
  type ActiveSensors,
  buildMLSensorWindow,
  calculateFusedData,
  type FusedSensorData,
  noReadings,
} from './metrics';
import { type ShadowModeStats, ShadowRecord } from './shadowRecord';
import { TravelInputs } from './travel';

export type { ActivityClassification, FusedSensorData };

type Listener = (classification: ActivityClassification) => void;

const TICK_MS = 1000;
/**
 * Used both for the last answer and for the newest accelerometer reading on return to the
 * foreground.
 */
const STALE_AFTER_MS = 30_000;
const RESTART_AFTER_MS = 500;

function armBackgroundClassifier(isArmed: boolean): void {
  activityRecognitionCoreModule.setBackgroundClassifier(isArmed).catch(() => undefined);
}

/** Names the worker's motion once a second, during an open visit and as long as the privacy rules allow it. */
export class SensorFusionService {
  /** Stands for the start that runs or is under way: whatever an earlier one still does finds another here. */
  private capture: SensorCapture | null = null;
  /**
   * Null until the open visit is found; canSense is false until then.
   */
  private privacyScope: AttendancePrivacyScope | null = null;
  private travel = new TravelInputs();
  private arbiter: Arbiter;
  private last: { classification: ActivityClassification; at: number } | null = null;
  private listeners: Listener[] = [];
  private tickTimer: TimerHandle | null = null;
  private restartTimer: TimerHandle | null = null;
  private stopAppState: (() => void) | null = null;
  private readonly privacyWatch = new PrivacyWatch();
  /**
   * Handed to each new arbiter, which is how the comparisons outlive a stop.
   */
  private readonly shadow = new ShadowRecord();

  constructor(private readonly model: MLActivityClassifier = mlActivityClassifier) {
    this.arbiter = new Arbiter(model, this.shadow);
  }

  /**
   * True once classifying has begun, also while ticks are paused in the background.
   */
  get isRunning(): boolean {
    return this.stopAppState !== null;
  }

  /** Ends quietly where there is nothing to sense. Rejects, stopped, when the ledger or the accelerometer fails. */
  async start(): Promise<void> {
    // A second call during a start returns at once and does not wait for the first.
    if (this.capture) return;
    const { allowed, companyId, workerId } = getAttendanceSensingEligibility();
    if (!allowed || !companyId || !workerId) return;
    // Ties permission to this very capture, so an earlier start cannot go on under the permission
    // of a later one.
    const canSense = () => this.capture === capture && this.canSense();
    const capture: SensorCapture = new SensorCapture(canSense);
    // Set before the first wait, so that a concurrent start finds it.
    this.capture = capture;
    try {
      const visit = await findOfflineV2Store()?.getOpenCanonicalSessionForWorker(companyId, workerId);
      // Covers a stop during the wait, no ledger or no open visit, and a visit that belongs to
      // someone else.
      if (this.capture !== capture || visit?.companyId !== companyId || visit.workerId !== workerId) return;
      this.privacyScope = { companyId, workerId, projectId: visit.projectId };
      // The watch looks at once and may stop the service right here, hence the check on the next
      // line.
      this.watchPrivacy(this.privacyScope);
      if (canSense()) await capture.start();
      if (canSense()) this.beginClassifying();
    } finally {
      // Cleans up a start that did not reach classifying. If another capture has taken its place,
      // the state belongs to that one and is left alone.
      if (this.capture === capture && !this.isRunning) this.stop();
    }
  }

  /** Listeners and the comparisons of the model survive it. */
  stop(): void {
    this.capture?.stop();
    this.privacyWatch.stop();
    this.stopAppState?.();
    this.pauseTicks();
    timers.clearTimeout(this.restartTimer);
    [this.capture, this.privacyScope, this.stopAppState, this.last] = [null, null, null, null];
    this.travel = new TravelInputs();
    // A new arbiter drops tuning, overrides and smoothing history, so nothing of the last visit
    // sways the next.
    this.arbiter = new Arbiter(this.model, this.shadow);
    this.model.dispose();
    armBackgroundClassifier(false);
  }

  onClassification(listener: Listener): () => void {
    // The list is replaced, not changed, so a listener that unsubscribes during a tick does not
    // disturb the loop over it.
    this.listeners = [...this.listeners, listener];
    return () => {
      this.listeners = this.listeners.filter((other) => other !== listener);
    };
  }

  /**
   * Not a pure query: a credible model answer enters the arbiter's smoothing history, so a call
   * between ticks adds a vote.
   */
  classifySensorData(): ActivityClassification {
    const now = getAttendancePrivacyNow();
    const situation = { readings: this.readings, fused: this.getFusedData(), travel: this.travel.at(now) };
    return this.arbiter.decide(situation, { now, ...this.getPowerState() });
  }

  getCurrentClassification(): Pick<ActivityClassification, 'activity' | 'confidence'> | null {
    const fresh = this.freshClassification();
    return fresh && { activity: fresh.activity, confidence: fresh.confidence };
  }

  getCurrentDecisionMode(): ActivityDecisionMode | null {
    return normalizeActivityDecisionMode(this.freshClassification()?.classificationSource);
  }

  /**
   * 0 before the first tick and after a stop. Unlike the classification itself, it does not
   * expire.
   */
  getLastClassificationTime(): number {
    return this.last?.at ?? 0;
  }

  getActiveSensors(): ActiveSensors {
    return { ...this.readings.activeSensors };
  }

  getPowerState(): { batteryLevel: number | null; isLowBatteryMode: boolean } {
    // Without a capture the level is unknown and the battery counts as not low.
    const { batteryLevel = null, isLowBatteryMode = false } = this.capture ?? {};
    return { batteryLevel, isLowBatteryMode };
  }

  getFusedData(): FusedSensorData {
    return calculateFusedData(this.readings);
  }

  getSensorWindowForCalibration(): Float32Array | null {
    // Needs the authorization for training in addition to the permission to sense.
    return hasModelTrainingAuthorization() && this.canSense() ? buildMLSensorWindow(this.readings) : null;
  }

  updateGpsData(speedMps: number, latitude: number, longitude: number): void {
    if (this.canSense()) this.travel.addFix(speedMps, latitude, longitude, getAttendancePrivacyNow());
  }

  updateStepRate(stepsPerSecond: number): void {
    if (this.canSense()) this.travel.setStepRate(stepsPerSecond);
  }

  /** Both hold until the next stop. */
  setClassifierTuning: Arbiter['tune'] = (tuning) => this.arbiter.tune(tuning);
  /**
   * Reads the arbiter at the time of the call; a reference taken earlier would tune one that stop
   * has discarded.
   */
  setThresholdOverrides: Arbiter['override'] = (overrides) => this.arbiter.override(overrides);

  getShadowModeStats(): ShadowModeStats {
    return this.shadow.stats(this.model.getMetadata());
  }

  resetShadowModeStats(): void {
    this.shadow.reset();
  }

  private get readings() {
    // Outside a run this is a new empty set each time, so anything written to it is lost.
    return this.capture?.readings ?? noReadings();
  }

  private canSense(): boolean {
    return this.privacyScope !== null && getAttendanceSensingEligibility(this.privacyScope).allowed;
  }

  private freshClassification(): ActivityClassification | null {
    const { last } = this;
    // An answer exactly 30 seconds old still counts as fresh.
    return last && getAttendancePrivacyNow() - last.at <= STALE_AFTER_MS ? last.classification : null;
  }

  private watchPrivacy(scope: AttendancePrivacyScope): void {
    this.privacyWatch.start(() => {
      const { allowed, cutoffAt } = getAttendanceSensingEligibility(scope);
      // The returned time makes the watch look again when it is reached. Permission without an end
      // is treated like none and stops the service.
      if (allowed && cutoffAt !== null) return cutoffAt;
      this.stop();
      return null;
    });
  }

  private beginClassifying(): void {
    // Not waited for; the arbiter keeps to the rules until the model is ready.
    if (TRACKING_CONFIG.enableMLClassification) void this.model.initialize();
    this.stopAppState = appState.subscribe((state) => this.followAppState(state));
    // A visit may begin in a pocket, where the sensors are silent and every tick would say "unknown".
    if (appState.current() === 'background') armBackgroundClassifier(true);
    else this.startTicks();
  }

  /**
   * States other than background and active change nothing as long as sensing is permitted.
   */
  private followAppState(state: AppStateName): void {
    if (!this.canSense()) {
      this.stop();
    } else if (state === 'background') {
      armBackgroundClassifier(true);
      this.pauseTicks();
    } else if (state === 'active') {
      armBackgroundClassifier(false);
      // A running timer is kept, as a second one would double the ticks and could no longer be
      // cleared.
      if (!this.tickTimer) this.resume();
    }
  }

  private resume(): void {
    const newest = this.readings.accelReadings.at(-1);
    // With the newest reading 45 seconds old the subscriptions are taken for dead and everything
    // starts anew; at 10 seconds the ticks just go on. With no reading yet there is nothing to
    // judge, so ticking starts too.
    if (newest && getAttendancePrivacyNow() - newest.timestamp > STALE_AFTER_MS) {
      // Has to come before the timer is set, because stop clears the restart timer.
      this.stop();
      this.restartTimer = timers.setTimeout(() => this.start().catch(() => undefined), RESTART_AFTER_MS);
    } else {
      this.startTicks();
    }
  }

  private startTicks(): void {
    this.tickTimer = timers.setInterval(() => (this.canSense() ? this.tick() : this.stop()), TICK_MS);
  }

  private pauseTicks(): void {
    timers.clearInterval(this.tickTimer);
    // The null tells followAppState that ticks have to be resumed.
    this.tickTimer = null;
  }

  private tick(): void {
    const classification = this.classifySensorData();
    // Stored before the listeners run, so one that asks for the current classification gets this
    // one.
    this.last = { classification, at: getAttendancePrivacyNow() };
    // Each listener is attempted separately, so one that throws does not keep the rest from being
    // told.
    for (const listener of this.listeners) attempt(() => listener(classification));
  }
}

export const sensorFusionService = new SensorFusionService();
