import { attendanceCoreModule } from '@/services/attendanceCore';
import { isRecord, trimmedOrNull } from '@/utils/plainData';

export interface CriticalAttendanceEvidenceResult {
  /** What is unfinished on this phone is another worker's, or nobody can say whose. */
  criticalAttendanceScopeMismatch: boolean;
  /** This worker has a visit that must be ended or checked, permissions or not. */
  criticalAttendanceEvidence: boolean;
  activeSession: boolean;
  nativeMaterializationState: string;
}

const SETTLED_STATES = ['clean', 'unknown'];

/** Rejects when the native core cannot be read. */
export async function resolveCriticalAttendanceEvidence(
  workerId: string | null,
  companyId: string | null,
): Promise<CriticalAttendanceEvidenceResult> {
  const answer: unknown = await attendanceCoreModule.getUiProjection();
  const projection = isRecord(answer) ? answer : {};
  const session = isRecord(projection.activeSession) ? projection.activeSession : null;
  const transition = isRecord(projection.recentTransition) ? projection.recentTransition : null;
  const { nativeMaterializationState: stored, pendingOperationCount, pendingOperationIds } = projection;
  const state = typeof stored === 'string' ? stored : 'clean';

  const firstText = (field: string) =>
    [projection, session, transition].map((record) => record?.[field]).find((value) => typeof value === 'string');
  const owners = [
    [workerId, firstText('workerId')],
    [companyId, firstText('companyId')],
  ] as const;
  const isOwnerKnown = owners.some(([, found]) => found !== undefined);
  const isOthers = owners.some(([own, found]) => own !== null && (found === undefined ? !isOwnerKnown : found !== own));

  const hasPending =
    (Number.isFinite(pendingOperationCount) && (pendingOperationCount as number) > 0) ||
    (Array.isArray(pendingOperationIds) && pendingOperationIds.some((id) => trimmedOrNull(id) !== null));
  // A core with nothing left to write down may call itself clean, and only the last visit done.
  const isDone = state === 'done' || (SETTLED_STATES.includes(state) && transition?.materializationState === 'done');
  const hasSomething = transition !== null || hasPending || !SETTLED_STATES.includes(state);
  // The core goes on naming the last visit once the ledger holds all of it: that one waits for nobody.
  const isUnfinished = session !== null || (hasSomething && !isDone);
  return {
    criticalAttendanceScopeMismatch: isUnfinished && isOthers,
    criticalAttendanceEvidence: isUnfinished && !isOthers,
    activeSession: session !== null,
    nativeMaterializationState: isDone ? 'done' : state,
  };
}
