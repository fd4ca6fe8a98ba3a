import { crypto } from '#platform/crypto';
import { redactSecretsInString } from '@/config/redaction';
import { countDatabaseWrites } from '@/database/atomicTransaction';
import type { SafetyIncidentOutboxRepository, SafetyIncidentOutboxRow } from '@/database/offlineV2';
import { resolveOutboundProjectId } from '@/services/foundation/outboundIdentity';
import { type CompleteSession, isSameSignIn } from '@/store/signedIn';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { officeTime, phoneTime, type TimerHandle, timers } from '@/utils/time';
import { withTimeLimit } from '@/utils/timeLimit';
import type { DetectedSafetyIncident, ReportIncident } from '../fallDetection/alarm';
import { backOffMs, classifySafetyIncidentSendError, failureText } from './sendErrors';

type Outbox = SafetyIncidentOutboxRepository;
type Visit = { companyId: string; workerId: string; projectId: string };

export interface SafetyRuntimeDependencies {
  getOutbox(): Promise<Outbox>;
  getOpenSession(companyId: string, workerId: string): Promise<Visit | null>;
  detector: {
    startMonitoring(workerId: string, projectId: string, onDetected: ReportIncident): Promise<void>;
    stopMonitoring(): void;
  };
  sendReport(worker: CompleteSession, report: PlainRecord): Promise<unknown>;
}

const SEND_LIMIT_MS = 20_000;
const ROWS_A_PASS = 10;
const LONGEST_MESSAGE = 500;
const SOONEST_WAKE_MS = 1_000;
const WAKE_WHEN_UNREADABLE_MS = 30_000;

/** The same alert of the same worker always gets the same ones. */
async function identitiesOf({ companyId, workerId }: CompleteSession, localAlertId: string) {
  const digest = (await crypto.sha256(`${companyId}:${workerId}:${localAlertId}`)).slice(0, 48);
  return {
    outboxId: `safety-report-row:${digest}`,
    operationId: `safety-report-op:${digest}`,
    idempotencyKey: `safety-report-idem:${digest}`,
  };
}

/** Keeps the detector running for the worker who is checked in, and brings what it finds to the backend once. */
export class SafetyIncidentRuntime {
  /** New in every process, so that a dead one's claim is never taken for ours. */
  private readonly claimOwner = `safety-runtime-${phoneTime.now()}-${crypto.randomUuid().replaceAll('-', '')}`;
  /** Orders the steps of `reconcile`. */
  private generation = 0;
  /** Ends the detector's callbacks. The generation must not: it moves every few seconds, and a fall does not wait. */
  private stops = 0;
  private worker: CompleteSession | null = null;
  /** For whom this process has looked for reports that earlier versions had given up. */
  private revived: CompleteSession | null = null;
  private pass: { worker: CompleteSession; done: Promise<void> } | null = null;
  private wake: { at: number; timer: TimerHandle } | null = null;
  /** Whose rows the wake timer is set for, as of which write. */
  private settled: { worker: CompleteSession; writes: number } | null = null;

  constructor(private readonly dependencies: SafetyRuntimeDependencies) {}

  stopMonitoring(): void {
    this.generation += 1;
    this.stops += 1;
    this.dependencies.detector.stopMonitoring();
  }

  clearAuthenticatedContext(): void {
    this.worker = null;
    this.revived = null;
    this.settled = null;
    this.cancelWakeTimer();
    this.stopMonitoring();
  }

  async reconcile(worker: CompleteSession | null, mayDetect = false): Promise<void> {
    if (!worker) return this.clearAuthenticatedContext();
    const generation = ++this.generation;
    const { detector, getOpenSession } = this.dependencies;
    const { stops } = this;
    const { companyId, workerId } = worker;
    this.worker = worker;
    if (!this.isSettled(worker)) this.startDrain(worker);
    if (!mayDetect) return detector.stopMonitoring();

    const visit = await getOpenSession(companyId, workerId);
    if (generation !== this.generation) return;
    if (visit?.companyId !== companyId || visit.workerId !== workerId) return detector.stopMonitoring();
    const projectId = resolveOutboundProjectId(visit)?.projectId ?? visit.projectId;
    await detector.startMonitoring(workerId, projectId, async (incident) => {
      await this.recordDetectedIncident(worker, incident, stops);
    });
    if (generation !== this.generation) detector.stopMonitoring();
  }

  async recordDetectedIncident(
    worker: CompleteSession,
    { phase, ...incident }: DetectedSafetyIncident,
    stops = this.stops,
  ) {
    if (phase !== 'detected' || incident.workerId !== worker.workerId) {
      throw new Error('safety_incident_context_mismatch');
    }
    if (!this.isCurrent(worker) || stops !== this.stops) throw new Error('safety_incident_context_stale');
    const identities = await identitiesOf(worker, incident.localAlertId);
    const outbox = await this.dependencies.getOutbox();
    const projectId = resolveOutboundProjectId(incident)?.projectId;
    // A fall in the future is refused for good, and nobody comes.
    const occurredAt = officeTime.at(incident.occurredAt);
    const owned = { companyId: worker.companyId, projectId, occurredAt };
    const stored = await outbox.enqueueReport({ ...incident, ...identities, ...owned });
    this.startDrain(worker);
    return stored;
  }

  /** One pass at a time; callers for the same worker share it. */
  async drain(worker: CompleteSession): Promise<void> {
    if (!this.isCurrent(worker)) return;
    const running = this.pass;
    if (running) {
      await running.done;
      return isSameSignIn(running.worker, worker) ? undefined : this.drain(worker);
    }
    const done = this.runDrain(worker).finally(() => {
      this.pass = null;
      return this.scheduleNextWake(worker);
    });
    this.pass = { worker, done };
    return done;
  }

  private startDrain(worker: CompleteSession): void {
    // What a failed pass leaves stays in the outbox, and the wake timer comes back for it.
    this.drain(worker).catch(() => undefined);
  }

  private async runDrain(worker: CompleteSession): Promise<void> {
    const { companyId, workerId } = worker;
    const outbox = await this.dependencies.getOutbox();
    if (!isSameSignIn(this.revived, worker)) {
      await outbox.releaseBlockedAuth(companyId, workerId);
      this.revived = worker;
    }
    for (let handled = 0; handled < ROWS_A_PASS && this.isCurrent(worker); handled += 1) {
      const row = await outbox.claimNextDue(companyId, workerId, this.claimOwner);
      if (!row || !(await this.deliver(outbox, row, worker))) return;
    }
  }

  /** Answers whether the next row is worth trying. */
  private async deliver(outbox: Outbox, row: SafetyIncidentOutboxRow, worker: CompleteSession): Promise<boolean> {
    const held = [row.outboxId, this.claimOwner] as const;
    try {
      const payload: unknown = JSON.parse(row.payloadJson);
      if (!isRecord(payload)) throw new Error('safety_incident_payload_invalid');
      const { projectId, ...report } = payload;
      const site = row.projectId !== null && projectId !== undefined && { projectId };
      const answer = this.dependencies.sendReport(worker, { ...report, ...site });
      await outbox.markAccepted(...held, await withTimeLimit(answer, SEND_LIMIT_MS, 'safety_incident_send_timeout'));
      return true;
    } catch (error) {
      const { kind, code } = classifySafetyIncidentSendError(error);
      if (code === 'project_unavailable' && row.projectId !== null) {
        // The worker has been moved since. Somebody has to hear of his fall all the same.
        await outbox.leaveOutProject(...held);
        return this.deliver(outbox, { ...row, projectId: null }, worker);
      }
      // A refusal may repeat what it was asked with, the token included.
      const message = redactSecretsInString(failureText(error)).slice(0, LONGEST_MESSAGE);
      if (kind === 'review') await outbox.markNeedsReview(...held, code, message);
      // An ended session is renewed without a new sign-in, which nothing here would hear of.
      else await outbox.markRetrying(...held, code, message, phoneTime.now() + backOffMs(row.retryCount));
      return kind === 'review';
    }
  }

  private isCurrent(worker: CompleteSession): boolean {
    return isSameSignIn(this.worker, worker);
  }

  private isSettled(worker: CompleteSession): boolean {
    // What an earlier version gave up has no wake timer: only a pass that could revive it settles anything.
    if (!isSameSignIn(this.revived, worker) || !isSameSignIn(this.settled?.worker, worker)) return false;
    // The timer stands still while the phone sleeps, and knows nothing of a clock that was put forward.
    if (this.wake && this.wake.at <= phoneTime.now()) return false;
    return this.settled?.writes === countDatabaseWrites();
  }

  private cancelWakeTimer(): void {
    timers.clearTimeout(this.wake?.timer);
    this.wake = null;
  }

  private async scheduleNextWake(worker: CompleteSession): Promise<void> {
    if (!this.isCurrent(worker)) return;
    const settled = { worker, writes: countDatabaseWrites() };
    const at = await this.dependencies
      .getOutbox()
      .then((outbox) => outbox.getNextWakeAt(worker.companyId, worker.workerId))
      .catch(() => phoneTime.now() + WAKE_WHEN_UNREADABLE_MS);
    if (!this.isCurrent(worker)) return;
    this.settled = settled;
    this.cancelWakeTimer();
    if (at === null) return;
    const wakeUp = () => {
      this.wake = null;
      this.startDrain(worker);
    };
    this.wake = { at, timer: timers.setTimeout(wakeUp, Math.max(SOONEST_WAKE_MS, at - phoneTime.now())) };
  }
}
