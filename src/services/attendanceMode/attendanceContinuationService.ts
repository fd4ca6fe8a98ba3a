import type {
  AttendancePrivacyPolicy,
  DutyContinuationAnswer,
  DutyContinuationConfirmation,
  DutyContinuationGrant,
  DutyContinuationState,
  NativeManualFallbackAnswer,
  PendingDutyContinuation,
} from '#platform/attendanceCore';
import { crypto } from '#platform/crypto';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { normalizeAttendancePrivacyPolicy } from '@/services/attendanceCore/privacyPolicy';
import { acceptAttendanceSensingPermission } from '@/services/attendanceCore/sensingPrivacy';
import { callAs } from '@/services/foundation/callAs';
import { readCallFailure } from '@/services/foundation/callFailure';
import { SESSION_SIGN_OUT_ERROR_CODES } from '@/store/auth/sessionErrors';
import { type CompleteSessionOwner, isCompleteOwner, isSameOwner } from '@/store/authStore';
import { type CapturedSession, captureSession, isSignedIn, readSignedInWorker } from '@/store/signedIn';
import { singleFlight } from '@/utils/async';
import { isRecord, recordsOf, trimmedOrNull } from '@/utils/plainData';
import { MUTATION_TIMEOUT_MS } from '@/utils/syncConstants';
import { answerWithin, withTimeLimit } from '@/utils/timeLimit';
import { pontajModeService } from './pontajModeService';

export type { DutyContinuationState };

const OPERATION_ID = /^[A-Za-z0-9_.:-]{1,160}$/;
const MAX_PENDING = 32;
/** The new configuration counts at once, whether the phone's storage answers or not. */
const STORAGE_LIMIT_MS = 3000;

const idempotencyKeyOf = (operationId: string) => `duty-continuation:${operationId}`;

function acceptPermission(permission: unknown): void {
  if (isRecord(permission)) acceptAttendanceSensingPermission(permission);
}

function isInHistory(owner: CompleteSessionOwner, confirmation: DutyContinuationConfirmation): boolean {
  const { operationId, dutyId, projectId, baseEndTsUtc, confirmedAt, maxEndTsUtc } = confirmation;
  return pontajModeService
    .getConfig()
    .privacyPolicyHistory.some(
      (policy) =>
        policy.companyId === owner.companyId &&
        policy.workerId === owner.workerId &&
        policy.intervals.some(
          (interval) =>
            interval.continuationOperationId === operationId &&
            interval.dutyId === dutyId &&
            interval.projectId === projectId &&
            interval.startTsUtc === Math.max(baseEndTsUtc, confirmedAt) &&
            interval.endTsUtc === maxEndTsUtc,
        ),
    );
}

/** Whether the worker can say now that the duty goes on past its scheduled end. */
export async function getAttendanceContinuationState(): Promise<DutyContinuationState> {
  const owner = readSignedInWorker();
  if (!owner) return { eligible: false, reason: 'owner_unavailable' };
  const state = await attendanceCoreModule.getAttendanceContinuationState();
  const isOwned = state.companyId === owner.companyId && state.workerId === owner.workerId;
  if (!isOwned || !isSignedIn(owner)) return { eligible: false, reason: 'owner_mismatch' };

  const { confirmation, rule } = state;
  if (confirmation && rule && !isInHistory(owner, confirmation)) {
    await pontajModeService.retainNativeContinuationCapture(confirmation, rule);
    if (!isSignedIn(owner)) return { eligible: false, reason: 'owner_mismatch' };
  }
  acceptPermission(state.privacySensingPermission);
  return state;
}

/** The worker's word that the offered duty goes on. Said twice for one episode, it is the same operation. */
export async function confirmAttendanceContinuation(
  ruleReceiptId: string,
  dutyId: string,
): Promise<DutyContinuationAnswer> {
  const owner = readSignedInWorker();
  const state = await getAttendanceContinuationState();
  const { rule, projectId, episodeId } = state;
  const isOffered =
    state.eligible === true &&
    rule?.ruleReceiptId === ruleReceiptId &&
    rule.dutyId === dutyId &&
    trimmedOrNull(episodeId) !== null;
  if (!owner || !isSignedIn(owner) || !isOffered) {
    return { accepted: false, reason: state.reason || 'continuation_not_eligible' };
  }

  const { companyId, workerId } = owner;
  const { ruleRevision, baseIntervalId } = rule;
  const episode = [companyId, workerId, projectId, ruleReceiptId, ruleRevision, dutyId, baseIntervalId, episodeId];
  const operationId = `duty-continue:${await crypto.sha256(JSON.stringify(episode))}`;
  if (!isSignedIn(owner)) return { accepted: false, reason: 'owner_mismatch' };

  const answer = await attendanceCoreModule.confirmAttendanceContinuation({
    companyId,
    workerId,
    projectId: projectId!,
    episodeId: episodeId!,
    ruleReceiptId,
    ruleRevision,
    dutyId,
    operationId,
    idempotencyKey: idempotencyKeyOf(operationId),
  });
  if (!isSignedIn(owner)) return { accepted: false, reason: 'owner_mismatch' };
  if (answer.accepted === true) {
    acceptPermission(answer.privacySensingPermission ?? answer.state?.privacySensingPermission);
    if (answer.confirmation) await pontajModeService.retainNativeContinuationCapture(answer.confirmation, rule);
    // The next evidence pass delivers it too, and reports what goes wrong.
    syncAttendanceContinuationsBeforeEvidence().catch(() => undefined);
  }
  return answer;
}

/** For a worker who ended the duty by hand and goes on working in the session that is still open. */
export async function resumeAttendanceSensing(): Promise<NativeManualFallbackAnswer> {
  const owner = readSignedInWorker();
  if (!owner) return { accepted: false, reason: 'owner_unavailable' };
  const { companyId, workerId } = owner;
  const session = (await attendanceCoreModule.getUiProjection()).activeSession;
  const projectId = trimmedOrNull(session?.projectId || session?.siteId);
  const sessionId = trimmedOrNull(session?.offlineV2SessionId || session?.sessionId || session?.localEntryId);
  const isOwned = session?.companyId === companyId && session.workerId === workerId && isSignedIn(owner);
  if (!isOwned || !projectId || !sessionId || !Number.isFinite(session.checkInTs)) {
    return { accepted: false, reason: 'resume_not_eligible' };
  }

  const answer = await attendanceCoreModule.submitManualFallback({
    action: 'resume_sensing',
    reasonCode: 'manual_resume_sensing',
    companyId,
    workerId,
    projectId,
    expectedSessionId: sessionId,
    expectedCheckInTs: session.checkInTs,
  });
  if (answer.accepted === true && isSignedIn(owner)) {
    await answerWithin(Promise.allSettled([pontajModeService.setConfig({ privacyDutyStop: null })]), STORAGE_LIMIT_MS);
    if (isSignedIn(owner)) acceptPermission(answer.projection?.privacySensingPermission);
  }
  return answer;
}

function isGrantOf(continuation: PendingDutyContinuation, grant: unknown): grant is DutyContinuationGrant {
  return (
    isRecord(grant) &&
    grant.continuationOperationId === continuation.operationId &&
    grant.dutyId === continuation.dutyId &&
    grant.projectId === continuation.projectId &&
    grant.endTsUtc === continuation.maxEndTsUtc &&
    Number.isFinite(grant.startTsUtc)
  );
}

/** Takes one confirmation to the server and the server's grant back to the core; false when either disagrees. */
async function deliver(continuation: PendingDutyContinuation, session: CapturedSession): Promise<boolean> {
  const { operationId, idempotencyKey } = continuation;
  if (!OPERATION_ID.test(operationId) || idempotencyKey !== idempotencyKeyOf(operationId)) return false;
  const confirming = callAs(session, 'workers:confirmDutyContinuation', {
    companyId: continuation.companyId,
    workerId: continuation.workerId,
    projectId: continuation.projectId,
    ruleReceiptId: continuation.ruleReceiptId,
    ruleRevision: continuation.ruleRevision,
    dutyId: continuation.dutyId,
    baseIntervalId: continuation.baseIntervalId,
    confirmedAt: continuation.confirmedAt,
    operationId,
    idempotencyKey,
    maxEndTsUtc: continuation.maxEndTsUtc,
  });
  // All evidence waits for this one call: an answer that is lost must not hold it until the next start.
  const answer = await withTimeLimit(confirming, MUTATION_TIMEOUT_MS, 'duty_continuation_timeout');
  if (!session.isCurrent() || !isRecord(answer) || answer.operationId !== operationId) return false;
  const { receiptId, status, grant } = answer;
  if (status !== 'accepted' && status !== 'duplicate') return false;
  if (typeof receiptId !== 'string' || !receiptId.trim() || !isGrantOf(continuation, grant)) return false;
  const { acked } = await attendanceCoreModule.ackAttendanceContinuation({
    companyId: continuation.companyId,
    workerId: continuation.workerId,
    operationId,
    receiptId,
    grant,
  });
  return acked === true && session.isCurrent();
}

/** What the office no longer allows: the hours may have changed before the phone was online. Until the next start. */
const refusedOperations = new Set<string>();

/** They say nothing of the extension itself. */
const PASSING_REFUSALS = [...SESSION_SIGN_OUT_ERROR_CODES, 'session', 'rate_limit'];

/** Evidence of other hours does not wait for an extension that the server will never take. */
function passOver({ operationId }: PendingDutyContinuation, error: unknown): true {
  const { code } = readCallFailure(error);
  if (!code || PASSING_REFUSALS.some((word) => code.toLowerCase().includes(word))) throw error;
  refusedOperations.add(operationId);
  return true;
}

/** The server has granted an extension that the phone's configuration does not show yet. */
let isRefreshOwed = false;

/**
 * The server must know of an extension before it receives evidence of it. False means that evidence has to wait;
 * a failure of the backend or the core rejects, and evidence waits as well.
 */
export const syncAttendanceContinuationsBeforeEvidence = singleFlight(async (): Promise<boolean> => {
  const session = captureSession();
  if (!isCompleteOwner(session)) return true;
  const pending = recordsOf(await attendanceCoreModule.listPendingAttendanceContinuations(MAX_PENDING));
  if (!session.isCurrent() || (pending.length > 0 && session.token() === null)) return false;
  for (const continuation of pending) {
    if (!isSameOwner(continuation, session) || refusedOperations.has(continuation.operationId)) continue;
    const delivering = deliver(continuation, session);
    if (!(await delivering.catch((error) => passOver(continuation, error)))) return false;
    isRefreshOwed = true;
  }
  if (isRefreshOwed) {
    await pontajModeService.refreshConfig();
    if (!session.isCurrent()) return false;
    isRefreshOwed = false;
  }
  return true;
});

/** The signed-in worker's own policy, as the company published it. */
export function getPublishedAttendancePolicy(): AttendancePrivacyPolicy | null {
  const owner = readSignedInWorker();
  const policy = normalizeAttendancePrivacyPolicy(pontajModeService.getConfig().privacyPolicy);
  return owner && policy?.companyId === owner.companyId && policy.workerId === owner.workerId ? policy : null;
}
