/*
 * Builds the answers that the native core gets about its rows, and delivers them. A row that the
 * ledger holds is answered with the visit it became, a row that failed with its error and what is
 * to happen next. Delivery counts a refusal as success only when the core's own list of unresolved
 * rows shows that the row is gone; otherwise it throws, and the caller must treat the row as not
 * acknowledged.
 */
import type { NativeAttendanceOutboxRow, NativeOutboxAck, NativeOutboxAckAnswer } from '#platform/attendanceCore';
import type { ResolvedAttendanceEntry } from '@/database/offlineV2';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import type { NativeAttendancePayload } from '@/services/attendanceCore/payloads';
import { errorText } from '@/utils/errorText';
import { trimmedOrNull } from '@/utils/plainData';
import { logRuntimeEvent } from '../reporting';
import type { NativeAckDisposition } from './ackDisposition';

/** The local visit that a native row stands for. */
export type AcknowledgedEntry = Pick<
  ResolvedAttendanceEntry,
  'entryId' | 'sessionId' | 'workerId' | 'projectId' | 'checkInTs' | 'checkOutTs'
>;

const MAX_UNRESOLVED_ROWS = 100;
/** Refusals of a core that has nothing left to settle, as far as their words go. */
const SETTLED_REASONS = ['native_ack_not_applied', 'native_outbox_missing', 'outbox_already_absent'];

/** Tells the core that the ledger holds the row, and as which visit. */
export function buildNativeAttendanceAckResult(
  row: NativeAttendanceOutboxRow,
  payload: NativeAttendancePayload,
  entry: AcknowledgedEntry,
  changes: Partial<NativeOutboxAck> = {},
): NativeOutboxAck {
  // The changes are spread last, so a caller can replace any field, the status included. The
  // check-out time of the payload goes before that of the visit, which serves when the payload has
  // none.
  return {
    outboxId: row.outboxId,
    operationId: row.operationId,
    ackKind: 'local_materialization',
    companyId: payload.companyId ?? row.companyId ?? null,
    status: 'done',
    claimToken: trimmedOrNull(row.claimToken),
    errorCode: null,
    errorMessage: null,
    nativeTransitionId: payload.nativeTransitionId,
    transitionSemantics: payload.transitionSemantics,
    candidateId: payload.candidateId,
    runtimeCandidateKey: payload.runtimeCandidateKey,
    candidateRole: payload.candidateRole,
    automationLifecycleKind: payload.automationLifecycleKind,
    boundaryPhase: payload.boundaryPhase,
    materializationState: 'done',
    workerId: entry.workerId,
    projectId: entry.projectId,
    checkInTs: entry.checkInTs,
    checkOutTs: payload.checkOutTs ?? entry.checkOutTs,
    localEntryId: entry.entryId,
    offlineV2EntryId: entry.entryId,
    offlineV2SessionId: entry.sessionId,
    ...changes,
  };
}

/**
 * The disposition supplies status, state and time of the next try together, so that a row marked
 * as failed cannot carry a retry time by mistake.
 */
export function buildFailureAck(
  row: NativeAttendanceOutboxRow,
  payload: NativeAttendancePayload,
  failure: { errorCode: string; errorMessage: string },
  disposition: NativeAckDisposition,
): NativeOutboxAck {
  return {
    outboxId: row.outboxId,
    claimToken: row.claimToken ?? null,
    ...failure,
    ...disposition,
    nativeTransitionId: payload.nativeTransitionId,
    transitionSemantics: payload.transitionSemantics,
  };
}

/** Fails when the core refuses, unless it refuses because the row is settled already. */
export async function ackNativeAttendanceOutboxResult(ack: NativeOutboxAck): Promise<NativeOutboxAckAnswer> {
  // Without a native core there is nobody to tell, and the caller may go on as if the row were
  // acknowledged.
  if (!isAttendanceCoreNativeAvailable()) return { acked: true, skipped: true };
  const { outboxId, status, transitionSemantics = null } = ack;
  const note = (event: string, details: object) =>
    logRuntimeEvent({ event, outboxId, status, transitionSemantics, ...details });
  try {
    // A core that answers nothing is taken to have refused. "native_ack_unknown" is not among the
    // settled reasons, so this ends in an error and not in a silent success.
    const answer: NativeOutboxAckAnswer = (await attendanceCoreModule.ackAttendanceOutboxResult(ack)) ?? {
      acked: false,
      reason: 'native_ack_unknown',
    };
    // Only an explicit false is a refusal; an answer that leaves the field out passes.
    if (answer.acked !== false) return answer;

    const reason = answer.reason || answer.errorCode || 'native_ack_not_applied';
    if (await isNativeAttendanceAckAlreadySettled(ack, reason)) {
      await note('native_materialization_ack_already_settled', { reason });
      return { ...answer, acked: true, alreadySettled: true, reason };
    }
    await note('native_materialization_ack_not_applied', { reason });
    // Thrown inside the try, so the catch below notes it once more as a failed acknowledgement
    // before it reaches the caller. One refusal therefore leaves two events.
    throw new Error(`native_ack_not_applied:${reason}`);
  } catch (error) {
    await note('native_materialization_ack_failed', { errorMessage: errorText(error) });
    throw error;
  }
}

/** Only the core's own list proves that a refused row is settled. */
export async function isNativeAttendanceAckAlreadySettled(ack: NativeOutboxAck, reason: string): Promise<boolean> {
  const outboxId = trimmedOrNull(ack.outboxId);
  // A row that is to be retried or given up cannot be settled by its absence: only "done" claims
  // that the ledger holds it. A refusal for another reason, such as a changed owner, is not looked
  // up at all.
  if (ack.status !== 'done' || outboxId === null || !SETTLED_REASONS.includes(reason.toLowerCase())) return false;
  if (!isAttendanceCoreNativeAvailable()) return false;
  try {
    const workerId = trimmedOrNull(ack.workerId);
    const unresolved: unknown = await attendanceCoreModule.listUnresolvedAttendanceOutbox(
      MAX_UNRESOLVED_ROWS,
      workerId,
    );
    // An answer that is no list proves nothing, and so the row counts as unsettled.
    return Array.isArray(unresolved) && !unresolved.some((row) => row?.outboxId === outboxId);
  } catch {
    // When in doubt the refusal stands: the caller then gets the error instead of a success that
    // nobody has confirmed.
    return false;
  }
}
