/*
 * Applies workers' reports about tasks and records the problems they find on site. Task steps come
 * in two ways, as a field action or as a task event, and both end in `takeQueuedStep`, which
 * checks them and passes them to the step rules as queued. Ticked steps take a separate path to
 * `takeTicks`. An issue is tied to a task only if the task is the worker's own on that site, and
 * is otherwise reported without one.
 */
import { v } from 'convex/values';
import { refusal } from '../define';
import { ownerOf } from '../rules/agent/access';
import { reportIssue } from '../rules/issues';
import { takeTicks, takeWorkerStep } from '../rules/tasks/workerSteps';
import type { FieldContext, FieldFeature } from './feature';
import { checked } from './payload';

const text = v.optional(v.string());
const amount = v.optional(v.number());
/**
 * Builds a union of literals from a list of words. The words are typed as plain strings, so the
 * compiler does not know the exact values and the step below needs a cast.
 */
const oneOf = (...words: string[]) => v.union(...words.map((word) => v.literal(word)));

const STEP = {
  eventType: oneOf('accepted', 'started', 'in_progress', 'paused', 'blocked', 'completion_submitted'),
  note: text,
  actualHours: amount,
  workMinutes: amount,
  evidenceRefs: v.optional(v.array(v.string())),
  taskBaseRevision: amount,
};
const TICKS = {
  eventType: v.string(),
  binding: v.any(),
  checkedItemIds: v.array(v.string()),
  stepsSnapshot: v.any(),
  taskBaseRevision: amount,
};
const ISSUE = {
  title: v.string(),
  description: v.string(),
  category: oneOf('safety', 'quality', 'material', 'equipment', 'weather', 'delay', 'other'),
  severity: oneOf('low', 'medium', 'high', 'critical'),
  location: text,
  blocksWork: v.optional(v.boolean()),
  relatedTaskId: text,
};

function takeQueuedStep(context: FieldContext, taskId: string, payload: unknown, occurredAt: number): void {
  // Evidence references are renamed to ids and default to an empty list, so the step rules get an
  // array even when the phone sent none.
  const { eventType, evidenceRefs: evidenceIds = [], ...told } = checked(STEP, payload, 'task_event_invalid');
  // A field action calls a start "started", a task event "in_progress".
  const step = (eventType === 'in_progress' ? 'started' : eventType) as Parameters<typeof takeWorkerStep>[1]['step'];
  // The task id and time come after the reported fields, so they are the ones from the action or
  // event.
  takeWorkerStep(context, { ...told, taskId, step, evidenceIds, occurredAt }, 'queued');
}

export const taskWork: FieldFeature = {
  actions: {
    task_event(context, { subject: { subjectType, subjectId }, payload, occurredAt }) {
      if (subjectType !== 'task') throw refusal('task_event_invalid', 'Not a task');
      // This event type has to be caught first, as STEP does not list it and would refuse it.
      if (payload.eventType === 'steps_submitted_v1') {
        // All of TICKS is checked, but only the binding and the ticked ids go on; the steps
        // snapshot and the base revision have no effect here.
        const { binding, checkedItemIds } = checked(TICKS, payload, 'task_steps_invalid');
        takeTicks(context, subjectId, binding, checkedItemIds);
      } else takeQueuedStep(context, subjectId, payload, occurredAt);
      return subjectId;
    },

    issue_report(context, { subject: { subjectType, subjectId: projectId }, payload }) {
      const report = checked(ISSUE, payload, 'issue_invalid');
      // Title and description each need three characters after trimming: "ab " counts as two and
      // refuses the whole report.
      if (subjectType !== 'site' || [report.title, report.description].some((words) => words.trim().length < 3)) {
        throw refusal('issue_invalid', 'A problem needs a site, a title and a description');
      }
      const task = context.db.get('tasks', report.relatedTaskId);
      const isOwnTask = task?.projectId === projectId && task.workerId === context.worker._id;
      // The task may have gone to somebody else while the report waited; the problem is there all the same.
      const relatedTaskId = isOwnTask ? task._id : undefined;
      // The checked `relatedTaskId` must stay after the report's fields, or the id sent by the
      // phone would overrule it.
      return reportIssue(context, { ...report, ...ownerOf(context.worker), projectId, relatedTaskId })._id;
    },
  },

  onTaskEvent(context, { taskId, eventType, occurredAt, details }) {
    const { note, actualHours, workMinutes, evidenceRefs, source } = details;
    // These events change nothing here. "seen" has to be dropped before the check, because STEP
    // does not know it and the event would be refused.
    if (eventType === 'seen' || source === 'canonical_confirmed') return;
    // The payload is rebuilt from named fields, so other details never reach the field check and
    // the task id comes from the event, not from its details.
    takeQueuedStep(context, taskId, { eventType, note, actualHours, workMinutes, evidenceRefs }, occurredAt);
  },
};
