import { crypto } from '#platform/crypto';
import { redactSecretsInString } from '@/config/redaction';
import { countDatabaseWrites } from '@/database/atomicTransaction';
import type { SafetyIncidentOutboxRepository, SafetyIncidentOutboxRow } from '@/database/offlineV2';
import { resolveOutboundProjectId } from '@/services/foundation/outboundIdentity';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { officeTime, phoneTime, type TimerHandle, timers } from '@/utils/time';
import { withTimeLimit } from '@/utils/timeLimit';
import type { DetectedSafetyIncident, ReportIncident } from '../fallDetection/alarm';
import { backOffMs, classifySafetyIncidentSendError, failureText } from './sendErrors';

export interface SafetyRuntimeContext {
  companyId: string;
  workerId: string;
  sessionToken: string;
  sessionGeneration: number | null;
  allowForegroundDetection: boolean;
}

type Context = SafetyRuntimeContext;
type Outbox = SafetyIncidentOutboxRepository;
type Visit = { companyId: string; workerId: string; projectId: string };

export interface SafetyRuntimeDependencies {
  getOutbox(): Promise<Outbox>;
  getOpenSession(companyId: string, workerId: string): Promise<Visit | null>;
  detector: {
    startMonitoring(workerId: string, projectId: string, onDetected: ReportIncident): Promise<void>;
    stopMonitoring(): void;
  };
  sendReport(args: PlainRecord): Promise<unknown>;
}

const SEND_LIMIT_MS = 20_000;
const ROWS_A_PASS = 10;
const LONGEST_MESSAGE = 500;
const SOONEST_WAKE_MS = 1_000;
const WAKE_WHEN_UNREADABLE_MS = 30_000;

/** Holds the session token: never to be written or logged. */
const contextKey = ({ companyId, workerId, sessionGeneration, sessionToken }: Context) =>
  [companyId, workerId, sessionGeneration ?? 'unknown', sessionToken].join(':');

/** The same alert of the same worker always gets the same ones. */
async function identitiesOf({ companyId, workerId }: Context, localAlertId: string) {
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
  private context: Context | null = null;
  private releasedAuthKey: string | null = null;
  private pass: { key: string; done: Promise<void> } | null = null;
  private wake: { at: number; timer: TimerHandle } | null = null;
  /** Whose rows the wake timer is set for, as of which write. */
  private settled: { key: string; writes: number } | null = null;

  constructor(private readonly dependencies: SafetyRuntimeDependencies) {}

  stopMonitoring(): void {
    this.generation += 1;
    this.stops += 1;
    this.dependencies.detector.stopMonitoring();
  }

  clearAuthenticatedContext(): void {
    this.context = null;
    this.releasedAuthKey = null;
    this.settled = null;
    this.cancelWakeTimer();
    this.stopMonitoring();
  }

  async reconcile(given: Context | null): Promise<void> {
    const generation = ++this.generation;
    if (!given) return this.clearAuthenticatedContext();
    const { detector, getOpenSession } = this.dependencies;
    const { stops } = this;
    const context = { ...given };
    const { companyId, workerId } = context;
    this.context = context;
    if (!this.isSettled(context)) this.startDrain(context);
    if (!context.allowForegroundDetection) return detector.stopMonitoring();

    const visit = await getOpenSession(companyId, workerId);
    if (generation !== this.generation) return;
    if (visit?.companyId !== companyId || visit.workerId !== workerId) return detector.stopMonitoring();
    const projectId = resolveOutboundProjectId(visit)?.projectId ?? visit.projectId;
    await detector.startMonitoring(workerId, projectId, async (incident) => {
      await this.recordDetectedIncident(context, incident, stops);
    });
    if (generation !== this.generation) detector.stopMonitoring();
  }

  async recordDetectedIncident(context: Context, { phase, ...incident }: DetectedSafetyIncident, stops = this.stops) {
    if (phase !== 'detected' || incident.workerId !== context.workerId) {
      throw new Error('safety_incident_context_mismatch');
    }
    if (!this.isCurrent(context) || stops !== this.stops) throw new Error('safety_incident_context_stale');
    const identities = await identitiesOf(context, incident.localAlertId);
    const outbox = await this.dependencies.getOutbox();
    const projectId = resolveOutboundProjectId(incident)?.projectId;
    // A fall in the future is refused for good, and nobody comes.
    const occurredAt = officeTime.at(incident.occurredAt);
    const owned = { companyId: context.companyId, projectId, occurredAt };
    const stored = await outbox.enqueueReport({ ...incident, ...identities, ...owned });
    this.startDrain(context);
    return stored;
  }

  /** One pass at a time; callers of the same context share it. */
  async drain(context: Context): Promise<void> {
    if (!this.isCurrent(context)) return;
    const key = contextKey(context);
    const running = this.pass;
    if (running) {
      await running.done;
      return running.key === key ? undefined : this.drain(context);
    }
    const done = this.runDrain(context).finally(() => {
      this.pass = null;
      return this.scheduleNextWake(context);
    });
    this.pass = { key, done };
    return done;
  }

  private startDrain(context: Context): void {
    // What a failed pass leaves stays in the outbox, and the wake timer comes back for it.
    this.drain(context).catch(() => undefined);
  }

  private async runDrain(context: Context): Promise<void> {
    const { companyId, workerId } = context;
    const outbox = await this.dependencies.getOutbox();
    if (this.releasedAuthKey !== contextKey(context)) {
      await outbox.releaseBlockedAuth(companyId, workerId);
      this.releasedAuthKey = contextKey(context);
    }
    for (let handled = 0; handled < ROWS_A_PASS && this.isCurrent(context); handled += 1) {
      const row = await outbox.claimNextDue(companyId, workerId, this.claimOwner);
      if (!row || !(await this.deliver(outbox, row, context))) return;
    }
  }

  /** Answers whether the next row is worth trying. */
  private async deliver(outbox: Outbox, row: SafetyIncidentOutboxRow, context: Context): Promise<boolean> {
    const { sessionToken } = context;
    const held = [row.outboxId, this.claimOwner] as const;
    try {
      const payload: unknown = JSON.parse(row.payloadJson);
      if (!isRecord(payload)) throw new Error('safety_incident_payload_invalid');
      const { projectId, ...report } = payload;
      const site = row.projectId !== null && projectId !== undefined && { projectId };
      const answer = this.dependencies.sendReport({ sessionToken, ...report, ...site });
      await outbox.markAccepted(...held, await withTimeLimit(answer, SEND_LIMIT_MS, 'safety_incident_send_timeout'));
      return true;
    } catch (error) {
      const { kind, code } = classifySafetyIncidentSendError(error);
      if (code === 'project_unavailable' && row.projectId !== null) {
        // The worker has been moved since. Somebody has to hear of his fall all the same.
        await outbox.leaveOutProject(...held);
        return this.deliver(outbox, { ...row, projectId: null }, context);
      }
      // A refusal may repeat what it was asked with, the token included.
      const message = redactSecretsInString(failureText(error)).slice(0, LONGEST_MESSAGE);
      if (kind === 'blocked_auth') await outbox.markBlockedAuth(...held, message);
      else if (kind === 'review') await outbox.markNeedsReview(...held, code, message);
      else await outbox.markRetrying(...held, code, message, phoneTime.now() + backOffMs(row.retryCount));
      return kind === 'review';
    }
  }

  private isCurrent(context: Context): boolean {
    return this.context !== null && contextKey(this.context) === contextKey(context);
  }

  private isSettled(context: Context): boolean {
    const key = contextKey(context);
    // Reports that wait for a session have no wake timer: only a pass that could free them settles anything.
    if (this.releasedAuthKey !== key || this.settled?.key !== key) return false;
    // The timer stands still while the phone sleeps, and knows nothing of a clock that was put forward.
    if (this.wake && this.wake.at <= phoneTime.now()) return false;
    return this.settled.writes === countDatabaseWrites();
  }

  private cancelWakeTimer(): void {
    timers.clearTimeout(this.wake?.timer);
    this.wake = null;
  }

  private async scheduleNextWake(context: Context): Promise<void> {
    if (!this.isCurrent(context)) return;
    const settled = { key: contextKey(context), writes: countDatabaseWrites() };
    const at = await this.dependencies
      .getOutbox()
      .then((outbox) => outbox.getNextWakeAt(context.companyId, context.workerId))
      .catch(() => phoneTime.now() + WAKE_WHEN_UNREADABLE_MS);
    if (!this.isCurrent(context)) return;
    this.settled = settled;
    this.cancelWakeTimer();
    if (at === null) return;
    const wakeUp = () => {
      this.wake = null;
      this.startDrain(context);
    };
    this.wake = { at, timer: timers.setTimeout(wakeUp, Math.max(SOONEST_WAKE_MS, at - phoneTime.now())) };
  }
}
