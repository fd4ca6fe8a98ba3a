/*
 * Turns the latest transition of the native core into a review item when its materialization has
 * failed, and gives null otherwise. One function reads the core's projection and lets an error
 * reach its caller. The other wraps it and answers null for that error too, so its caller cannot
 * tell an unreadable core from one with nothing to report.
 */
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { trimmedOrNull } from '@/utils/plainData';
import type { AttendanceReviewItem } from './index';

const FAILED_STATES: readonly unknown[] = ['failed_terminal', 'failed'];

/** The native core's last transition, when it could not be brought into the ledger. Fails when the core cannot tell. */
export async function readFailedNativeTransition(workerId?: string | null): Promise<AttendanceReviewItem | null> {
  if (!isAttendanceCoreNativeAvailable()) return null;
  const { recentTransition, nativeMaterializationState } = await attendanceCoreModule.getUiProjection();
  // The transition's own state goes first; the projection's state counts only where the transition
  // is absent or has none. Without a transition, 'failed' there still gives an item, with the id
  // `native:unknown`, unless a worker was asked for.
  if (!FAILED_STATES.includes(recentTransition?.materializationState ?? nativeMaterializationState)) return null;
  const worker = trimmedOrNull(workerId);
  // A blank workerId filters nothing. With one given, a transition that names no worker is left
  // out as well.
  if (worker && trimmedOrNull(recentTransition?.workerId) !== worker) return null;

  const transitionId = recentTransition?.nativeTransitionId || 'unknown';
  return {
    id: `native:${transitionId}`,
    source: 'native',
    movedAt: recentTransition?.checkOutTs ?? null,
    operation: recentTransition?.transitionSemantics || 'unknown',
    recordId: transitionId,
    projectId: recentTransition?.projectId ?? null,
    projectName: recentTransition?.projectName ?? null,
    eventAt: null,
    reasonCode: 'native_materialization_failed_terminal',
    reasonMessage: 'Native attendance transition failed to materialize into the local ledger (terminal).',
    retryCount: 0,
    requeueSafe: false,
  };
}

export function getNativeFailedTerminalReviewItem(workerId?: string | null): Promise<AttendanceReviewItem | null> {
  return readFailedNativeTransition(workerId).catch(() => null);
}
