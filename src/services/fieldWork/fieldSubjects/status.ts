/*
 * Derives the status of a field subject from its loosely typed payload, and from that status
 * whether something is left to do. Tasks weigh the office's fields against the worker's own
 * report, while other subjects use their status or custody state as it stands. The cause of a
 * block and the showing of a rework note are decided separately, from values that the caller
 * passes in.
 */
import type { FieldSubjectSnapshot } from '@/database/mobileAgentV1';
import { trimmedOrNull } from '@/utils/plainData';
import { officeTime } from '@/utils/time';

/** As much of a snapshot as is shown and decided on. */
export type ShownSubject = Pick<FieldSubjectSnapshot, 'subject' | 'payload'>;

interface TaskProgress {
  workerState?: unknown;
  workerStateUpdatedAt?: unknown;
}

/** A task snapshot's payload, or a task as the backend's queries answer it. Any field may hold anything. */
export interface FieldTaskPayload extends TaskProgress {
  [field: string]: unknown;
}

export type TaskBlockCause = 'waiting_material' | 'waiting_problem' | 'material_arrived' | 'problem_settled' | 'none';

const NO_STATUS = 'actualizat';
/**
 * What a worker's report may set. "completed" is absent: it comes only from the office's fields.
 */
const WORKER_STATES = ['accepted', 'in_progress', 'paused', 'blocked', 'completion_submitted', 'declined'];
const OPEN_TASK = ['pending', 'assigned', 'accepted', 'in_progress', 'paused', 'blocked', 'rework_requested'];
const BEING_REDONE = ['rework_requested', 'in_progress', 'paused', 'blocked'];
const UNSIGNED = ['pending', 'pending_signatures', 'submitted', 'partially_signed'];

/**
 * Objects become NaN, which fails every comparison, and never reach Number, which can throw on
 * them. A missing time counts as 0.
 */
const timeOf = (value: unknown) => (typeof value === 'object' && value !== null ? Number.NaN : Number(value ?? 0));

/** What the office decided comes first, then what the worker said after the office's last change. */
export function workerTaskStatus(task: FieldTaskPayload, progress?: TaskProgress | null): string {
  const { status, completionState } = task;
  // Given progress replaces both fields, even when they are null; the two sources are not mixed.
  const { workerState, workerStateUpdatedAt } = progress ?? task;
  if (status === 'completed' || completionState === 'approved') return 'completed';
  if (status === 'cancelled') return 'cancelled';
  if (completionState === 'submitted') return 'completion_submitted';
  if (completionState === 'rework_requested') return 'rework_requested';
  // Stands before the comparison of times, so an acceptance survives a later change by the office
  // as long as the status is still pending or assigned.
  if ((status === 'pending' || status === 'assigned') && workerState === 'accepted') return 'accepted';
  // Equal times count as newer. If both are missing, 0 >= 0 holds and the worker's state is used.
  const isNewer = timeOf(workerStateUpdatedAt) >= timeOf(task.updatedAt);
  if (isNewer && typeof workerState === 'string' && WORKER_STATES.includes(workerState)) return workerState;
  return trimmedOrNull(status) ?? NO_STATUS;
}

export function fieldSubjectStatus({ subject, payload }: ShownSubject): string {
  if (subject.subjectType === 'task') return workerTaskStatus(payload);
  return trimmedOrNull(payload.status) ?? trimmedOrNull(payload.custodyState) ?? NO_STATUS;
}

export function fieldSubjectNeedsAction(snapshot: ShownSubject): boolean {
  // The default replaces only undefined, so null and undefined both mean no event, while 0 is an
  // event.
  const { expiresAt, pendingCustodyEvent = null, defectState } = snapshot.payload;
  const status = fieldSubjectStatus(snapshot);
  switch (snapshot.subject.subjectType) {
    case 'task':
      return OPEN_TASK.includes(status);
    case 'document':
      // Without a numeric expiry the document asks for nothing, even if it is unsigned.
      return UNSIGNED.includes(status) && typeof expiresAt === 'number' && expiresAt > officeTime.now();
    case 'equipment':
      return pendingCustodyEvent !== null || defectState === 'reported';
    case 'material_request':
      return status === 'ready' || status === 'delivered';
    case 'issue':
      // Open by exclusion: an issue with an unknown or missing status still needs action.
      return status !== 'resolved' && status !== 'closed';
    default:
      return false;
  }
}

/** A cause that still waits comes before one that has cleared. */
export function taskBlockCause(task: FieldTaskPayload): TaskBlockCause {
  if (task.status !== 'blocked') return 'none';
  // The flag counts only when the task is linked to a request. Null matches neither true nor false
  // below, so an unlinked cause is passed over, and so is a flag that is undefined.
  const hasArrived = typeof task.blockedByMaterialRequestId === 'string' ? task.blockedByMaterialArrived : null;
  const isSettled = typeof task.blockedByIssueId === 'string' ? task.blockedByIssueSettled : null;
  if (hasArrived === false) return 'waiting_material';
  if (isSettled === false) return 'waiting_problem';
  if (hasArrived === true) return 'material_arrived';
  return isSettled === true ? 'problem_settled' : 'none';
}

export function showsReworkNote(status: string, note: unknown): boolean {
  // "in_progress", "paused" and "blocked" are included so that the note stays visible once the
  // worker has resumed the task.
  return trimmedOrNull(note) !== null && BEING_REDONE.includes(status);
}

export const isClosedTaskStatus = (status: string) => status === 'completed' || status === 'cancelled';
