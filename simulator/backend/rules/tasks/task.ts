import { refusal } from '../../define';
import type { Tables } from '../../schema';
import type { Document, Reader, Writer } from '../../store';
import { publishSubject } from '../agent/subjects';

export interface Checklist {
  name: string;
  /** Grows when the office changes the steps. */
  version: number;
  items: { id: string; text: string; required: boolean; checked: boolean }[];
  /** The ticks that were accepted last. */
  submissionId: string | null;
}

export interface CompletionReport {
  note?: string;
  actualHours?: number;
  workMinutes?: number;
  evidenceIds: string[];
}

declare module '../../schema' {
  interface Tables {
    tasks: OfWorker & {
      projectId: string;
      title: string;
      status: 'pending' | 'in_progress' | 'blocked' | 'completed' | 'cancelled';
      /** Grows with every change. */
      revision: number;
      /** When the status was last decided. A worker state that is older does not count. */
      updatedAt: number;
      description?: string;
      location?: string;
      category?: string;
      priority?: 'urgent' | 'high' | 'medium' | 'low';
      dueDate?: number;
      estimatedHours?: number;
      plannedStartDay?: number;
      plannedDays?: number;
      requiresPhoto?: boolean;
      hazards?: string[];
      requiredEip?: string[];
      waitsForTaskId?: string;
      checklist?: Checklist;
      workerState?: 'accepted' | 'in_progress' | 'paused' | 'blocked' | 'completion_submitted';
      workerStateUpdatedAt?: number;
      blockReason?: string;
      blockedByIssueId?: string;
      blockedByIssueSettled?: boolean;
      blockedByMaterialRequestId?: string;
      blockedByMaterialArrived?: boolean;
      report?: CompletionReport & { submittedAt: number };
      /** By the day of the shift: sent back, a task is reported once more, for the work of another day. */
      reportedMinutes?: Record<string, number>;
      completionState?: 'submitted' | 'rework_requested' | 'approved';
      completionReviewNote?: string;
      completionReviewedAt?: number;
      completionReviewedByName?: string;
    };
    /** What was done with a task, and by whom; each step once. */
    taskHistory: { taskId: string; step: string; byWorkerId?: string; note?: string };
    /** A place for one photo of a task. It counts once a stored file is attached to it. */
    taskEvidence: { taskId: string; workerId: string; storageId?: string };
  }
}

export type Task = Document<'tasks'>;
export type NewTask = Omit<Tables['tasks'], 'status' | 'revision' | 'updatedAt'>;
export interface Changing {
  db: Writer;
  now: number;
}

export const NOT_BLOCKED = {
  blockReason: undefined,
  blockedByIssueId: undefined,
  blockedByIssueSettled: undefined,
  blockedByMaterialRequestId: undefined,
  blockedByMaterialArrived: undefined,
};

export const isClosed = ({ status }: Task) => status === 'completed' || status === 'cancelled';
export const mutationTokenOf = ({ _id, revision }: { _id: string; revision: number }) => `${_id}:${revision}`;

export function requireOwnTask(db: Reader, workerId: string, taskId: string): Task {
  const task = db.get('tasks', taskId);
  if (task?.workerId !== workerId) throw refusal('task_not_found', 'The worker has no such task');
  return task;
}

export function checklistOf(
  name: string,
  steps: readonly { text: string; required: boolean }[],
  version = 1,
): Checklist {
  const items = steps.map((step, at) => ({ id: `step_${at + 1}`, ...step, checked: false }));
  return { name, version, items, submissionId: null };
}

/** As a phone is given them. Starting or pausing leaves the binding alone: ticks made before that still fit. */
export function stepsOf({ _id, _creationTime, checklist }: Task) {
  if (!checklist) return null;
  const binding = {
    version: 1,
    templateId: `steps_${_id}`,
    templateVersion: String(checklist.version),
    taskRevision: String(_creationTime),
    baseSubmissionId: checklist.submissionId,
  };
  return { name: checklist.name, items: checklist.items, binding };
}

/** A task as its worker's lists and snapshots have it. */
export function asTaskRecord(db: Reader, task: Task) {
  const { checklist: _, report: __, reportedMinutes: ___, _creationTime, ...record } = task;
  return {
    ...record,
    projectName: db.get('projects', task.projectId)?.name,
    assigneeName: db.get('workers', task.workerId)?.name,
    taskSteps: stepsOf(task),
  };
}

function publishTask({ db, now }: Changing, task: Task): Task {
  const subject = { subjectType: 'task' as const, subjectId: task._id, projectId: task.projectId };
  publishSubject(db, subject, { [task.workerId]: asTaskRecord(db, task) }, now);
  return task;
}

export function createTask(context: Changing, task: NewTask, id?: string): Task {
  return publishTask(
    context,
    context.db.insert(
      'tasks',
      { priority: 'medium', ...task, status: 'pending', revision: 1, updatedAt: context.now },
      id,
    ),
  );
}

/** The one way in which a task changes: the phone holds a task back until a newer snapshot of it comes. */
export function changeTask(context: Changing, task: Task, changes: Partial<Tables['tasks']>): Task {
  // Two decisions in one millisecond must still have an order.
  const decidedAt = Math.max(context.now, task.updatedAt + 1);
  const stamps = {
    ...(changes.status && { updatedAt: decidedAt }),
    ...(changes.workerState && { updatedAt: decidedAt, workerStateUpdatedAt: decidedAt }),
  };
  return publishTask(
    context,
    context.db.patch('tasks', task._id, { ...changes, ...stamps, revision: task.revision + 1 }),
  );
}
