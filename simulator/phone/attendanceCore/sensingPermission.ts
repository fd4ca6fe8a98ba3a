import type {
  AttendanceContinuationRule,
  AttendancePrivacyInterval,
  AttendancePrivacyPolicy,
  DutyContinuationConfirmation,
  NativeRuntimeConfig,
  PrivacySensingPermission,
} from '@/platform/attendanceCore/attendanceCore.types';
import type { Owner } from './configuration';

/** A stretch of time in which the company's policy lets the phone look where the worker is. */
export interface SensingWindow {
  intervalId: string;
  dutyId: string | null;
  projectId: string;
  startTsUtc: number;
  endTsUtc: number;
  source: AttendancePrivacyInterval['source'];
  confirmation: DutyContinuationConfirmation | null;
}

export interface SensingQuestion {
  owner: Owner | null;
  policy: AttendancePrivacyPolicy | null;
  dutyStop: NativeRuntimeConfig['privacyDutyStop'];
  confirmations: DutyContinuationConfirmation[];
  /** Null while no time can be trusted: then nothing is sensed. */
  now: number | null;
}

/** The policy as it binds this worker, or null: then nothing is sensed. */
export function policyFor({
  owner,
  policy,
}: Pick<SensingQuestion, 'owner' | 'policy'>): AttendancePrivacyPolicy | null {
  const binds =
    policy?.version === 1 &&
    !policy.localOnly &&
    policy.companyId === owner?.companyId &&
    policy.workerId === owner.workerId;
  return binds ? policy : null;
}

/** All windows that the policy and the worker's confirmed continuations grant, also past and coming ones. */
export function sensingWindows(question: SensingQuestion): SensingWindow[] {
  const policy = policyFor(question);
  if (!policy) return [];
  const published = policy.intervals
    .filter((interval) => !interval.continuationOperationId)
    .map(
      (interval): SensingWindow => ({
        intervalId: interval.id,
        dutyId: interval.dutyId ?? null,
        projectId: interval.projectId,
        startTsUtc: interval.startTsUtc,
        endTsUtc: Math.min(interval.endTsUtc, policy.validUntil),
        source: interval.source,
        confirmation: null,
      }),
    );
  const continued = question.confirmations
    .filter(({ companyId, workerId }) => companyId === policy.companyId && workerId === policy.workerId)
    .filter((confirmation) => policy.continuationRules?.some((rule) => isSameRule(rule, confirmation)))
    .map(
      (confirmation): SensingWindow => ({
        intervalId:
          policy.intervals.find((interval) => interval.continuationOperationId === confirmation.operationId)?.id ??
          `continuation:${confirmation.operationId}`,
        dutyId: confirmation.dutyId,
        projectId: confirmation.projectId,
        startTsUtc: Math.max(confirmation.baseEndTsUtc, confirmation.confirmedAt),
        endTsUtc: Math.min(confirmation.endedAt ?? confirmation.maxEndTsUtc, policy.validUntil),
        source: 'authorized_extension',
        confirmation,
      }),
    );
  return [...published, ...continued];
}

export function isSameRule(rule: AttendanceContinuationRule, confirmed: AttendanceContinuationRule): boolean {
  return (
    rule.ruleReceiptId === confirmed.ruleReceiptId &&
    rule.ruleRevision === confirmed.ruleRevision &&
    rule.dutyId === confirmed.dutyId &&
    rule.projectId === confirmed.projectId
  );
}

/** An unreadable stop stops everything; one that names a duty spares the windows of other duties. */
function isStopped(window: SensingWindow, { dutyStop, owner }: SensingQuestion): boolean {
  if (!dutyStop) return false;
  if (!('stoppedAt' in dutyStop)) return true;
  if (dutyStop.companyId !== owner?.companyId || dutyStop.workerId !== owner.workerId) return false;
  return !(dutyStop.dutyId && window.dutyId && dutyStop.dutyId !== window.dutyId);
}

function openWindows(question: SensingQuestion): SensingWindow[] {
  const { now } = question;
  if (now === null) return [];
  return sensingWindows(question).filter(({ startTsUtc, endTsUtc }) => startTsUtc <= now && now < endTsUtc);
}

/** None of his hours runs. While no time can be trusted nobody knows. */
export const areHoursOver = (question: SensingQuestion) => question.now !== null && openWindows(question).length === 0;

/** Where the core may look now. */
export function windowsToSenseIn(question: SensingQuestion): SensingWindow[] {
  return openWindows(question).filter((window) => !isStopped(window, question));
}

/**
 * Where a session may begin now. The hours of the next duty begin before those of the last one have ended: whoever has
 * finished that, and stays on the site for lunch, has not come to work again.
 */
export function dutiesToBegin(question: SensingQuestion): SensingWindow[] {
  const finished = openWindows(question).filter((window) => isStopped(window, question));
  return windowsToSenseIn(question).filter(({ projectId }) => !finished.some((one) => one.projectId === projectId));
}

/** What the application may sense: only for a session that is open, and only in its project's window. */
export function sensingPermission(
  question: SensingQuestion,
  session: { projectId: string } | null,
  evaluation: { elapsedMs: number; workerContextEpoch: number },
): PrivacySensingPermission | null {
  const { owner, now } = question;
  if (!owner) return null;
  const evaluated: PrivacySensingPermission = {
    companyId: owner.companyId,
    workerId: owner.workerId,
    policyRevision: policyFor(question)?.revision ?? null,
    generation: [
      owner.companyId,
      owner.workerId,
      owner.sessionGeneration ?? '',
      `epoch-${evaluation.workerContextEpoch}`,
    ].join('|'),
    evaluatedAt: now,
    evaluatedElapsedMs: evaluation.elapsedMs,
  };
  const denied = (reason: string, projectId?: string): PrivacySensingPermission => ({
    ...evaluated,
    allowed: false,
    reason,
    ...(projectId ? { projectId } : {}),
  });

  if (now === null) return denied('trusted_time_unavailable');
  if (!session) return denied('no_active_session');
  const windows = openWindows(question).filter(({ projectId }) => projectId === session.projectId);
  const window = windows.find((candidate) => !isStopped(candidate, question));
  if (!window) return denied(windows.length > 0 ? 'duty_stopped' : 'outside_authorized_window', session.projectId);
  const { confirmation } = window;
  return {
    ...evaluated,
    allowed: true,
    projectId: window.projectId,
    intervalId: window.intervalId,
    dutyId: window.dutyId,
    startTsUtc: window.startTsUtc,
    endTsUtc: window.endTsUtc,
    cutoffAt: window.endTsUtc,
    source: window.source,
    ...(confirmation
      ? {
          continuationOperationId: confirmation.operationId,
          ruleReceiptId: confirmation.ruleReceiptId,
          ruleRevision: confirmation.ruleRevision,
        }
      : {}),
  };
}
