import { isDeepStrictEqual } from 'node:util';
import { shiftDayOf } from '@/utils/shifts';
import { refusal } from '../../define';
import type { FieldContext } from '../../fieldWork/feature';
import type { Tables } from '../../schema';
import { findSubject } from '../agent/subjects';
import { presentShiftsOf } from '../workedHours';
import { type CompletionReport, changeTask, isClosed, NOT_BLOCKED, requireOwnTask, stepsOf, type Task } from './task';

type Report = CompletionReport & { occurredAt?: number };

export type WorkerStep = { taskId: string; note?: string; taskBaseRevision?: number } & (
  | { step: 'accepted' | 'started' | 'paused' | 'blocked' }
  | ({ step: 'completion_submitted' } & Report)
);

const waitsForCause = (task: Task) => task.blockedByIssueSettled === false || task.blockedByMaterialArrived === false;

/** A start that was on its way while the office stopped the work must not lift that stop. */
function isStoppedUnseen({ db }: FieldContext, task: Task, { taskBaseRevision }: WorkerStep): boolean {
  if (task.status !== 'blocked' || task.blockedByIssueSettled || task.blockedByMaterialArrived) return false;
  return taskBaseRevision !== findSubject(db, task.workerId, { subjectType: 'task', subjectId: task._id })?.revision;
}

function checkedReport({ db }: FieldContext, task: Task, report: CompletionReport): CompletionReport {
  const { note, actualHours, workMinutes, evidenceIds } = report;
  const hasBadMinutes =
    workMinutes !== undefined && !(Number.isInteger(workMinutes) && workMinutes >= 0 && workMinutes <= 1440);
  const hasBadHours =
    actualHours !== undefined && (workMinutes !== undefined || !(actualHours >= 0 && actualHours <= 10_000));
  if (hasBadMinutes || hasBadHours) throw refusal('task_hours_invalid', 'The hours cannot be');
  const isAttached = (id: string) => {
    const evidence = db.get('taskEvidence', id);
    return evidence?.taskId === task._id && evidence.storageId !== undefined;
  };
  if (!evidenceIds.every(isAttached)) throw refusal('task_evidence_invalid', 'That is no photo of this task');
  if (task.requiresPhoto && evidenceIds.length === 0) throw refusal('task_photo_required', 'The report needs a photo');
  return { note, actualHours, workMinutes, evidenceIds };
}

/** Whenever it comes, a report is about the shift in which its worker began it. */
function minutesOf({ db, now }: FieldContext, task: Task, { occurredAt = now, workMinutes }: Report) {
  const day = shiftDayOf(occurredAt, presentShiftsOf(db, task, now));
  return workMinutes === undefined ? {} : { [day]: workMinutes };
}

/** Null where the step does not fit the task as it stands. */
function changesOf(context: FieldContext, task: Task, step: WorkerStep): Partial<Tables['tasks']> | null {
  if (isClosed(task) || task.completionState === 'submitted') return null;
  const isAtWork = task.status === 'in_progress' && task.workerState !== 'paused' && !task.completionState;
  switch (step.step) {
    case 'accepted':
      return task.status === 'pending' && task.workerState !== 'accepted' ? { workerState: 'accepted' } : null;
    case 'started':
      if (isAtWork || waitsForCause(task) || isStoppedUnseen(context, task, step)) return null;
      return { ...NOT_BLOCKED, status: 'in_progress', workerState: 'in_progress', completionState: undefined };
    case 'paused':
      return isAtWork ? { workerState: 'paused' } : null;
    case 'blocked':
      return isAtWork ? { status: 'blocked', workerState: 'blocked', blockReason: step.note } : null;
    case 'completion_submitted': {
      // Work that was done stays done, also when the task was stopped while its report waited on the phone.
      if (task.status === 'pending' || task.completionState) return null;
      const report = { ...checkedReport(context, task, step), submittedAt: context.now };
      return {
        ...NOT_BLOCKED,
        status: 'in_progress',
        workerState: 'completion_submitted',
        completionState: 'submitted',
        report,
        reportedMinutes: { ...task.reportedMinutes, ...minutesOf(context, task, step) },
      };
    }
  }
}

/** A start or a report may come twice: online, and from the phone's queue. */
function isRepeat(task: Task, step: WorkerStep): boolean {
  if (step.step !== 'completion_submitted')
    return task.workerState === (step.step === 'started' ? 'in_progress' : step.step);
  const contentOf = (report?: CompletionReport) => [
    report?.note,
    report?.actualHours,
    report?.workMinutes,
    report?.evidenceIds,
  ];
  return task.workerState === step.step && isDeepStrictEqual(contentOf(task.report), contentOf(step));
}

/** The rules of the online calls, the field actions and the task events alike. */
export function takeWorkerStep(context: FieldContext, step: WorkerStep, road: 'online' | 'queued'): void {
  const { db, worker } = context;
  const task = requireOwnTask(db, worker._id, step.taskId);
  const changes = changesOf(context, task, step);
  const writeDown = (name: string) =>
    db.insert('taskHistory', { taskId: task._id, step: name, byWorkerId: worker._id, note: step.note });
  if (changes) writeDown(step.step);
  else if (!isRepeat(task, step) || (road === 'online' && task.status === 'blocked')) {
    // A refusal keeps the task locked on the phone for good. A queued step that the office has overtaken carries no
    // hours, so it is only written down, and the phone is shown how the task stands.
    const isOvertaken = road === 'queued' && !isClosed(task) && step.step !== 'completion_submitted';
    if (!isOvertaken) throw refusal('task_state_conflict', 'The task is not in a state for that');
    writeDown(`${step.step}_too_late`);
  }
  changeTask(context, task, changes ?? {});
}

export function takeTicks(
  context: FieldContext,
  taskId: string,
  binding: unknown,
  checkedItemIds: readonly string[],
): void {
  const { db, worker } = context;
  const task = requireOwnTask(db, worker._id, taskId);
  const { checklist } = task;
  if (isClosed(task)) throw refusal('task_state_conflict', 'The task is closed');
  if (!checklist || !isDeepStrictEqual(binding, stepsOf(task)?.binding)) {
    throw refusal('task_steps_binding_stale', 'The steps have changed');
  }
  const items = checklist.items.map((item) => ({ ...item, checked: checkedItemIds.includes(item.id) }));
  if (items.filter(({ checked }) => checked).length !== checkedItemIds.length) {
    throw refusal('task_steps_invalid', 'The list has no such step');
  }
  const note = `${checkedItemIds.length} of ${items.length}`;
  const submissionId = db.insert('taskHistory', { taskId, step: 'steps_submitted', byWorkerId: worker._id, note })._id;
  changeTask(context, task, { checklist: { ...checklist, items, submissionId } });
}
