/*
 * Carries one alert from its raising to its end. It is stored through the reporter first, because
 * the texts shown and posted afterwards say whether that worked; then come the sound and the
 * countdown to the escalation. Listeners, the worker's answer or a stop can change the alert
 * during any wait, so each step checks that it still concerns the current one. Each change of
 * status cancels the timers of the status before.
 */
import { crypto } from '#platform/crypto';
import { haptics } from '#platform/haptics';
import type { SafetyIncidentFacts } from '@/database/offlineV2';
import { Listeners } from '@/utils/listeners';
import { phoneTime, type TimerHandle, timers } from '@/utils/time';
import type { ImpactData } from './fallPattern';
import { postAcknowledgement, postAlert, postEscalation, showAlert } from './notices';

export interface SafetyAlert extends Pick<SafetyIncidentFacts, 'type' | 'location'> {
  id: string;
  timestamp: number;
  impactData?: ImpactData;
  status: 'active' | 'acknowledged' | 'escalated';
  responseDeadline: number;
}

export type DetectedSafetyIncident = SafetyIncidentFacts & { phase: 'detected' };
/** Resolves when the incident is stored for sending. */
export type ReportIncident = (incident: DetectedSafetyIncident) => Promise<void>;
export type AlertListener = (alert: SafetyAlert) => void;

export interface Reporter {
  workerId: string;
  projectId: string;
  reportToBackend: ReportIncident;
}

const VIBRATION = [0, 500, 200, 500, 200, 500];
const FOLLOW_UPS_MS = [500, 1_000, 1_500];
const ACKNOWLEDGED_KEPT_MS = 5_000;

async function report(alert: SafetyAlert, { workerId, projectId, reportToBackend }: Reporter): Promise<boolean> {
  const { id: localAlertId, timestamp: occurredAt, type, location, impactData: impact } = alert;
  // A manual SOS has no impact, and the field stays undefined.
  const accelerometerData = impact && {
    impactMagnitude: impact.magnitude,
    priorActivity: impact.priorActivity,
    pattern: impact.direction,
  };
  const incident = { localAlertId, occurredAt, workerId, projectId, type, location, accelerometerData };
  try {
    await reportToBackend({ ...incident, phase: 'detected' });
    return true;
  } catch {
    // A failure becomes an answer instead of an error, so that the alarm goes on and can say that
    // nothing was saved.
    return false;
  }
}

/** One alert at a time: it is reported, then sounded, and escalated when nobody answers. */
export class Alarm {
  current: SafetyAlert | null = null;
  private readonly listeners = new Listeners<Parameters<AlertListener>>();
  private timers: TimerHandle[] = [];

  listen(listener: AlertListener): () => void {
    return this.listeners.add(listener);
  }

  async raise(
    cause: Pick<SafetyAlert, 'type' | 'location' | 'impactData'>,
    reporter: Reporter | null,
    responseTimeoutMs: number,
  ): Promise<void> {
    // Only an active alert blocks a new one. An escalated or acknowledged alert is replaced.
    if (this.current?.status === 'active') return;
    const timestamp = phoneTime.now();
    const alert: SafetyAlert = {
      ...cause,
      id: `alert_${timestamp}_${crypto.randomUuid()}`,
      timestamp,
      status: 'active',
      responseDeadline: timestamp + responseTimeoutMs,
    };
    // Compares the object as well as the status, since another alert may have taken its place.
    const isLive = () => this.current === alert && alert.status === 'active';
    // Set before the listeners are told, so that one of them can already acknowledge or stop it.
    this.current = alert;
    this.moveTo(alert, 'active');
    if (!isLive()) return;
    const isSaved = reporter !== null && (await report(alert, reporter));
    if (!isLive()) return;
    // Not awaited, because the worker may answer much later or not at all. An answer after the
    // escalation has no effect.
    void showAlert(alert.type, isSaved).then(() => isLive() && this.acknowledge());
    await postAlert(alert.type, isSaved);
    if (!isLive()) return;

    // The time counts from here, after storing and posting. If these took 400 ms, a timeout of
    // 30,000 escalates about 30,400 ms after the timestamp.
    this.after(responseTimeoutMs, () => {
      this.moveTo(alert, 'escalated');
      // A listener may have stopped the alarm while it was told of the escalation.
      if (this.current === alert) void postEscalation(isSaved);
    });
    haptics.notification('error');
    // Last, since a vibration replaces the one before it.
    haptics.vibrate(VIBRATION);
    for (const delay of FOLLOW_UPS_MS) this.after(delay, () => haptics.impact('heavy'));
  }

  async acknowledge(): Promise<boolean> {
    const alert = this.current;
    // A second acknowledgement answers false, and so does one after the escalation.
    if (alert?.status !== 'active') return false;
    this.moveTo(alert, 'acknowledged');
    if (this.current !== alert) return true;
    haptics.notification('success');
    await postAcknowledgement();
    // A new alert may have been raised during the wait, and the timer below would then erase it.
    // One raised later cancels that timer through moveTo.
    if (this.current !== alert) return true;
    this.after(ACKNOWLEDGED_KEPT_MS, () => {
      this.current = null;
    });
    return true;
  }

  stop(): void {
    this.cancelTimers();
    this.current = null;
    // Whoever still wants to hear of alerts must register again after a stop.
    this.listeners.clear();
  }

  /** Timers belong to one status of one alert. */
  private moveTo(alert: SafetyAlert, status: SafetyAlert['status']): void {
    // Cancelled before the listeners are told: a listener that raises or stops something must not
    // have its own timers swept away afterwards.
    this.cancelTimers();
    alert.status = status;
    this.listeners.tell(alert);
  }

  private after(delayMs: number, run: () => void): void {
    this.timers.push(timers.setTimeout(run, delayMs));
  }

  private cancelTimers(): void {
    for (const timer of this.timers) timers.clearTimeout(timer);
    this.timers = [];
  }
}
