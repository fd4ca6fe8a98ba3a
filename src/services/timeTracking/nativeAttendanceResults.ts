/*
 * Translates the native core's answer to a manual check-in or check-out into the result that the
 * rest of the app works with. Both directions meet in resolveResult; a check-out brings along the
 * hours worked if its session is known. An answer that says how far the core's own ledger entry
 * has come is handed to resolveLocalResult, and the others are judged by unknown progress first
 * and by acceptance second. An unknown outcome is reported as a success that carries a mark of it,
 * not as a rejection.
 */
import type { AttendanceCoreUiProjection, NativeManualFallbackAnswer } from '#platform/attendanceCore';
import { cameAtOf } from '@/services/attendanceCore/activeSessionPointer';
import { finiteOrNull, isRecord } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import type { ActiveSession, CheckInResult, CheckOutResult } from './timeTrackingService/types';

const HOUR_MS = 3_600_000;

/** What the native core, or whoever stopped waiting for it, says of a manual check-in or check-out. */
export type NativeCommandAnswer = Partial<NativeManualFallbackAnswer> & Pick<CheckInResult, 'errorCode'>;

type Action = 'checkin' | 'checkout';

const REJECTED: Record<Action, string> = {
  checkin: 'Native manual check-in rejected',
  checkout: 'Native manual check-out rejected',
};

/**
 * Hours as a fraction, not rounded: 90 minutes give 1.5. An end before the start gives 0 instead
 * of a negative number.
 */
export function hoursBetween(from: number, to: number): number {
  return Math.max(0, (to - from) / HOUR_MS);
}

export function resolveNativeCheckInResult(answer: NativeCommandAnswer): CheckInResult {
  return resolveResult('checkin', answer, {});
}

/** The session is the one that was shown when the check-out was asked for; now is when the answer came. */
export function resolveNativeCheckOutResult(
  answer: NativeCommandAnswer,
  session: Pick<ActiveSession, 'checkInTime' | 'clockOffsetMs'> | null,
  now: number,
): CheckOutResult {
  const leftAt = leftAtOf(answer);
  // Without a session there is no start to count from, so the result gets neither hours nor
  // leftAt, even if the core saw him leave.
  if (!session) return resolveResult('checkout', answer, {});
  // The two ends have different starts: leftAt is paired with the plain checkInTime, now with what
  // cameAtOf makes of the session. Keep the pairs together.
  const hoursWorked =
    leftAt === null ? hoursBetween(cameAtOf(session), now) : hoursBetween(session.checkInTime, leftAt);
  return resolveResult('checkout', answer, { hoursWorked, ...(leftAt !== null && { leftAt }) });
}

/** Whom the core has seen leave before he said so had left then. */
function leftAtOf({ operationId, projection }: NativeCommandAnswer): number | null {
  const { recentTransition } = projection ?? {};
  // The latest transition may belong to another command, so its time counts only if the ids match.
  // An answer without an operation id gives null.
  return operationId && recentTransition?.operationId === operationId
    ? finiteOrNull(recentTransition.checkOutTs)
    : null;
}

/** The core has given up writing the transition into the ledger. */
export function isNativeMaterializationFailedTerminal(
  projection: AttendanceCoreUiProjection | null | undefined,
): boolean {
  // While the projection shows an active session, a failed state beside it is not taken as final.
  if (!isRecord(projection) || projection.activeSession) return false;
  const { nativeMaterializationState, recentTransition } = projection;
  return (
    nativeMaterializationState === 'failed_terminal' ||
    (isRecord(recentTransition) && recentTransition.materializationState === 'failed_terminal')
  );
}

function resolveResult(
  action: Action,
  answer: NativeCommandAnswer,
  worked: Pick<CheckOutResult, 'hoursWorked' | 'leftAt'>,
): CheckOutResult {
  // An object to spread, so that an id that is missing or not text leaves no key behind.
  const operationId = typeof answer.operationId === 'string' ? { operationId: answer.operationId } : {};
  const { accepted, reason, errorCode, progressState, localMaterializationState: materialization } = answer;
  // Has to come first: an answer with one of these states is not judged by progressState. The
  // hours in worked are not used on this path; they come from the canonical entry.
  if (materialization === 'pending' || materialization === 'progress_unknown' || materialization === 'done') {
    return { ...operationId, ...resolveLocalResult(answer, materialization) };
  }
  // Stands before the check of accepted, because an answer that timed out may lack it and would
  // read as a rejection. Without a reason, a check-in gives
  // 'progress_unknown:native_manual_checkin_timeout'.
  if (progressState === 'progress_unknown') {
    return {
      success: true,
      ...operationId,
      ...worked,
      replicationStatus: 'queued_for_sync',
      fallbackReason: `progress_unknown:${reason || `native_manual_${action}_timeout`}`,
    };
  }
  // Anything but true is a rejection, so an empty answer fails too, with the text from REJECTED.
  if (accepted !== true) {
    return { success: false, error: reason || REJECTED[action], ...(errorCode && { errorCode }), ...operationId };
  }
  const isFailed = isNativeMaterializationFailedTerminal(answer.projection);
  return {
    success: true,
    ...operationId,
    ...worked,
    replicationStatus: isFailed ? 'local_saved_not_replicated' : 'queued_for_sync',
  };
}

/** For a core that writes the ledger itself. */
function resolveLocalResult(
  { accepted, reason, canonicalEntry }: NativeCommandAnswer,
  localMaterializationState: 'pending' | 'progress_unknown' | 'done',
): CheckOutResult {
  // Returns before accepted is looked at, so an answer without it is still a success here.
  if (localMaterializationState === 'progress_unknown') return { success: true, localMaterializationState };
  if (accepted !== true) return { success: false, error: reason || 'Pontaj neconfirmat' };

  const { entryId, sessionId, workerId, projectId, projectName, checkInTs, checkOutTs } = canonicalEntry ?? {};
  const from = finiteOrNull(checkInTs);
  // An entry needs four non-empty ids and a finite check-in time. If one is missing, even 'done'
  // is reported as 'pending' without an entry. The non-null assertions below rest on this check.
  const isWhole =
    [entryId, sessionId, workerId, projectId].every((id) => typeof id === 'string' && id !== '') && from !== null;
  if (localMaterializationState !== 'done' || !isWhole) return { success: true, localMaterializationState: 'pending' };

  const to = finiteOrNull(checkOutTs);
  // For an open visit the entry gets 0 hours, while the result itself leaves hoursWorked out.
  const hoursWorked = to === null ? 0 : hoursBetween(from, to);
  return {
    success: true,
    localMaterializationState,
    replicationStatus: 'queued_for_sync',
    needsReview: true,
    ...(to !== null && { hoursWorked }),
    entry: {
      id: entryId!,
      workerId: workerId!,
      projectId: projectId!,
      ...(typeof projectName === 'string' && { projectName }),
      date: toRomaniaDateKey(from),
      checkIn: new Date(from).toISOString(),
      ...(to !== null && { checkOut: new Date(to).toISOString() }),
      hoursWorked,
      status: 'pending',
      isDirty: true,
    },
  };
}
