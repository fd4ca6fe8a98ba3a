import { toRomaniaDateKey } from '@/utils/romaniaDay';
import type { Reader } from '../../store';
import { countedEntriesOf, dayOf } from '../workedHours';
import { stepsOf, type Task } from './task';

const sum = (amounts: number[]) => amounts.reduce((total, amount) => total + amount, 0);

/** Proposed is what the worker attended on the site today and has not reported for another task. */
function hoursOf(db: Reader, task: Task, now: number) {
  const today = toRomaniaDateKey(now);
  const entries = countedEntriesOf(db, task.workerId).filter(
    (one) => one.projectId === task.projectId && dayOf(one) === today,
  );
  const pontajMinutes = Math.round(
    sum(
      entries.map(({ hoursWorked, checkIn, interruptedAt = now }) =>
        hoursWorked === undefined ? Math.max(0, interruptedAt - checkIn) / 60_000 : hoursWorked * 60,
      ),
    ),
  );
  const reportedToday = db
    .all(
      'tasks',
      ({ _id, workerId, projectId }) => _id !== task._id && workerId === task.workerId && projectId === task.projectId,
    )
    .map(({ report }) => (report && toRomaniaDateKey(report.submittedAt) === today ? (report.workMinutes ?? 0) : 0));
  return {
    pontajMinutes,
    confirmedMinutes: task.report?.workMinutes,
    proposedMinutes: Math.max(0, pontajMinutes - sum(reportedToday)),
  };
}

export function fieldContextOf(db: Reader, task: Task, now: number) {
  const { plannedStartDay = null, plannedDays = null, hazards = [], requiredEip = [] } = task;
  const before = db.get('tasks', task.waitsForTaskId);
  return {
    plannedStartDay,
    plannedDays,
    waitsFor: before && { title: before.title, accepted: before.status === 'completed' },
    ssm: hazards.length + requiredEip.length > 0 ? { hazards, requiredEip } : null,
    steps: stepsOf(task),
    hours: hoursOf(db, task, now),
  };
}
