/*
 * Turns accelerometer readings into fall alerts while the worker may be sensed. A start checks who
 * is signed in and the allowed hours, then subscribes to the sensor; readings go through the
 * pattern, and a recognised fall goes to the alarm, which reports and escalates it. A timer pauses
 * the sensor when the hours end, and a privacy change can resume it. Two counters let work that
 * was waiting see that it is outdated: one for the monitored worker and site, one for the sensor.
 * Pausing leaves a raised alert alone, stopping ends it.
 */
import { haptics } from '#platform/haptics';
import { motion, type SensorSubscription, type Vector } from '#platform/motion';
import {
  getAttendancePrivacyNow,
  getAttendanceSensingEligibility,
  subscribeAttendanceSensingPrivacy,
} from '@/services/attendanceCore/sensingPrivacy';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { type TimerHandle, timers } from '@/utils/time';
import { Alarm, type AlertListener, type Reporter, type ReportIncident, type SafetyAlert } from './alarm';
import { type AccidentDetectionConfig, DetectionSettings } from './config';
import { FallPattern, type ImpactData } from './fallPattern';

const READING_INTERVAL_MS = 50;

/** Watches the accelerometer for one worker on one site, and only in the hours in which he may be sensed. */
export class AccidentDetectionService {
  private readonly settings = new DetectionSettings();
  private readonly pattern = new FallPattern();
  private readonly alarm = new Alarm();
  /**
   * While this is null, an SOS can still be raised, but it has no reporter and its notices say
   * that it is not saved.
   */
  private monitored: (Reporter & { companyId: string }) | null = null;
  /** Rises with each new worker or site, and at each stop. */
  private lifecycleGeneration = 0;
  /** Rises with each start of the sensor, pause and stop. */
  private sensingEpoch = 0;
  /**
   * Set while a start waits for the sensor. Other starts wait for it, so that two never subscribe
   * side by side.
   */
  private startPromise: Promise<void> | null = null;
  private subscription: SensorSubscription | null = null;
  /**
   * Tells a pause for the hours from a missing sensor. Only the pause is resumed by a privacy
   * change.
   */
  private isPausedForPrivacy = false;
  private privacyTimer: TimerHandle | null = null;
  private leavePrivacy: (() => void) | null = null;
  private currentActivity = 'unknown';
  private currentLocation: SafetyAlert['location'];

  initialize(): Promise<void> {
    return this.settings.load();
  }

  saveConfig(changes: Partial<AccidentDetectionConfig>): Promise<void> {
    return this.settings.save(changes);
  }

  /** May be repeated: for the same worker and site only the callback is replaced. */
  async startMonitoring(workerId: string, projectId: string, reportToBackend: ReportIncident): Promise<void> {
    // Remembered before the wait: a stop or a change of site in the meantime makes this call
    // outdated, and it must not bring monitoring back. It loops because another waiting call may
    // have begun the next start first.
    const generation = this.lifecycleGeneration;
    while (this.startPromise) {
      await this.startPromise;
      if (generation !== this.lifecycleGeneration) return;
    }
    const { companyId, workerId: signedIn } = getAttendanceSensingEligibility({ workerId, projectId });
    // Another worker is signed in, or none: the sensor stops, but whoever was monitored stays in
    // place.
    if (!companyId || signedIn !== workerId) return this.pauseHardwareForPrivacy();

    const held = this.monitored;
    const isSame = held?.companyId === companyId && held.workerId === workerId && held.projectId === projectId;
    // Must come before the new worker is set, since the stop clears monitored. It also ends the
    // old site's alert and removes its listeners.
    if (held && !isSame) this.stopMonitoring();
    if (!this.isEnabled()) return;
    this.monitored = { companyId, workerId, projectId, reportToBackend };
    // A repeated call leaves the counter alone, so that it does not outdate others that wait for
    // the same worker and site.
    if (!isSame) this.lifecycleGeneration += 1;
    this.leavePrivacy ??= subscribeAttendanceSensingPrivacy(() => this.refreshSensingPrivacy(true));

    // Comes after monitored is set and the privacy subscription made; both are needed to resume by
    // itself when hours begin.
    if (!this.canSense()) return this.pauseHardwareForPrivacy();
    if (this.subscription) return this.refreshSensingPrivacy(false);
    await this.startSensor();
  }

  stopMonitoring(): void {
    // Raised first, so that a start still waiting gives up when it returns.
    this.lifecycleGeneration += 1;
    this.stopSensor();
    timers.clearTimeout(this.privacyTimer);
    this.leavePrivacy?.();
    this.leavePrivacy = null;
    this.isPausedForPrivacy = false;
    this.monitored = null;
    this.currentActivity = 'unknown';
    this.currentLocation = undefined;
    this.alarm.stop();
  }

  triggerManualSOS(): Promise<void> {
    haptics.notification('error');
    return this.triggerAlert('manual_sos');
  }

  acknowledgeAlert(): Promise<boolean> {
    return this.alarm.acknowledge();
  }

  updateLocation(lat: number, lng: number): void {
    this.currentLocation = { lat, lng };
  }

  /** In a "vehicle" no blow counts. */
  updateCurrentActivity(activity: string): void {
    this.currentActivity = activity;
  }

  /** Answers its stop. Stopping the detector ends it too. */
  onAlert(listener: AlertListener): () => void {
    return this.alarm.listen(listener);
  }

  getCurrentAlert(): SafetyAlert | null {
    return this.alarm.current;
  }

  isEnabled(): boolean {
    return this.settings.isEnabled();
  }

  getConfig(): AccidentDetectionConfig {
    return this.settings.current();
  }

  /** How much longer the worker may be sensed; 0 when he may not. */
  private allowedMs(): number {
    if (!this.monitored) return 0;
    const { allowed, cutoffAt } = getAttendanceSensingEligibility(this.monitored);
    // With a cutoff at 10,000 and the time at 6,000, 4,000 ms are left. At the cutoff itself, or
    // when the cutoff is missing or not finite, the answer is 0 and nothing is sensed.
    const left = allowed && typeof cutoffAt === 'number' ? cutoffAt - getAttendancePrivacyNow() : 0;
    return Number.isFinite(left) && left > 0 ? left : 0;
  }

  private canSense(): boolean {
    return this.allowedMs() > 0;
  }

  private async startSensor(): Promise<void> {
    const generation = this.lifecycleGeneration;
    // The number belongs to this start. A pause, a stop or a newer start changes it, after which
    // neither the subscription nor a late reading of this start is wanted.
    const epoch = ++this.sensingEpoch;
    const isWanted = () => epoch === this.sensingEpoch;
    this.isPausedForPrivacy = false;
    // A blow in the first second would otherwise settle the thresholds at their defaults.
    const known = Promise.all([motion.isAvailable('accelerometer'), mobileConfigService.ready()]);
    this.startPromise = known.then(([isAvailable]) => {
      // Everything is checked again, because the hours may have ended or a stop may have come
      // during the wait.
      if (!isAvailable || !isWanted() || !this.canSense()) return;
      this.subscription = motion.subscribe('accelerometer', READING_INTERVAL_MS, (reading) => {
        if (isWanted()) this.onAccelerometerData(reading);
      });
    });
    try {
      await this.startPromise;
    } finally {
      // Cleared before the refresh, which resumes nothing while a start is running. Hours that
      // ended and began again during the wait are picked up there. A missing sensor does not loop,
      // as it leaves isPausedForPrivacy false.
      this.startPromise = null;
      if (generation === this.lifecycleGeneration) this.refreshSensingPrivacy(true);
    }
  }

  private stopSensor(): void {
    this.sensingEpoch += 1;
    this.subscription?.remove();
    this.subscription = null;
    // Otherwise a blow before a pause could be joined with stillness after it.
    this.pattern.reset();
  }

  /** An alert that has been raised goes on. */
  private pauseHardwareForPrivacy(): void {
    this.stopSensor();
    this.isPausedForPrivacy = true;
  }

  private refreshSensingPrivacy(mayResume: boolean): void {
    timers.clearTimeout(this.privacyTimer);
    if (!this.monitored) return;
    const allowedMs = this.allowedMs();
    if (allowedMs === 0) {
      this.pauseHardwareForPrivacy();
      return;
    }
    // At the cutoff the time left is computed anew: hours that were extended meanwhile set the
    // timer again, and otherwise the sensor pauses.
    this.privacyTimer = timers.setTimeout(() => this.refreshSensingPrivacy(false), allowedMs);
    if (!mayResume || !this.isPausedForPrivacy || this.startPromise) return;

    const { workerId, projectId, reportToBackend } = this.monitored;
    const resuming = this.startMonitoring(workerId, projectId, reportToBackend);
    // Read after the call, which runs up to its first wait at once and has already raised the
    // number. If it rises from 7 to 8 and the start fails while it is still 8, the pause is marked
    // again, so that the next privacy change can try once more.
    const epoch = this.sensingEpoch;
    resuming.catch(() => epoch === this.sensingEpoch && this.pauseHardwareForPrivacy());
  }

  private onAccelerometerData(reading: Vector): void {
    // The timer can be late, so each reading checks the hours itself and is dropped once they are
    // over.
    if (!this.canSense()) {
      this.pauseHardwareForPrivacy();
      return;
    }
    // The first reading settles the server's thresholds for the life of the detector, which is why
    // the start waits for mobileConfigService.
    const fall = this.pattern.take(reading, this.currentActivity, this.getConfig());
    if (fall) void this.triggerAlert('fall_detected', fall);
  }

  private triggerAlert(type: SafetyAlert['type'], impactData?: ImpactData): Promise<void> {
    const cause = { type, impactData, location: this.currentLocation };
    return this.alarm.raise(cause, this.monitored, this.getConfig().responseTimeoutMs);
  }
}

export const accidentDetectionService = new AccidentDetectionService();
