/*
 * Lists the submitted reports of a chief's sites and records the decision on them. Listing and
 * deciding share the same two checks, and a decision is also tied to the revision that the chief
 * saw. The checks come before the first write, and changeTask then raises the revision, so the
 * same token cannot decide twice.
 */
import { refusal } from '../../define';
import type { Document, Reader } from '../../store';
import { leadsSite } from '../access';
import { type Changing, changeTask, isClosed, mutationTokenOf, type Task } from './task';

type Worker = Document<'workers'>;

export interface Decision {
  taskId: string;
  decision: 'approved' | 'rework_requested';
  reviewNote: string;
  expectedTaskMutationToken: string;
}

const isChiefOf = (db: Reader, worker: Worker, task: Task) => leadsSite(db, worker, task.projectId);
/**
 * A task cancelled after its report was submitted no longer waits.
 */
const waitsForReview = (task: Task) => task.completionState === 'submitted' && !isClosed(task);

/** Newest first. */
export function reportsFor(db: Reader, chief: Worker): Task[] {
  // The sort relies on a submitted task having its report.
  return db
    .all('tasks', (task) => waitsForReview(task) && task.workerId !== chief._id && isChiefOf(db, chief, task))
    .sort((one, other) => other.report!.submittedAt - one.report!.submittedAt);
}

/**
 * Evidence that is gone or has no stored file yet yields no key.
 */
export const photoKeysOf = (db: Reader, task: Task) =>
  (task.report?.evidenceIds ?? []).flatMap((id) => db.get('taskEvidence', id)?.storageId ?? []);

export function reviewReport(context: Changing, chief: Worker, { taskId, decision, ...review }: Decision): void {
  const { db, now } = context;
  const task = db.get('tasks', taskId);
  if (!task || !isChiefOf(db, chief, task)) throw refusal('task_review_forbidden', 'Only a chief of the site reviews');
  if (task.workerId === chief._id) throw refusal('task_review_own_work', 'Nobody reviews their own work');
  // A token for revision 4 fails once the task is at 5, even if it still waits for review.
  if (review.expectedTaskMutationToken !== mutationTokenOf(task) || !waitsForReview(task)) {
    throw refusal('task_mutation_token_mismatch', 'The task has changed');
  }
  // A note of spaces alone counts as empty.
  const note = review.reviewNote.trim();
  if (!note) throw refusal('task_review_note_required', 'A decision needs a note');
  db.insert('taskHistory', { taskId, step: decision, byWorkerId: chief._id, note });
  // Rework reopens the task as in progress, and either decision takes it off the list.
  changeTask(context, task, {
    status: decision === 'approved' ? 'completed' : 'in_progress',
    completionState: decision,
    completionReviewNote: note,
    completionReviewedAt: now,
    completionReviewedByName: chief.name,
  });
}
