/*
 * Gathers a task's plan, safety needs, steps and hours into one answer, worked out afresh at each
 * call and written nowhere. For the hours, the worker's present shifts decide which shift day now
 * belongs to. His entries on the site and his other tasks' reports are narrowed to that day, and
 * the difference is proposed.
 */
import { shiftDayOf } from '@/utils/shifts';
import { runningHours, workedHours } from '@/utils/workedHours';
import type { Reader } from '../../store';
import { countedEntriesOf, isEndUnknown, presentShiftsOf } from '../workedHours';
import { stepsOf, type Task } from './task';

const sum = (amounts: number[]) => amounts.reduce((total, amount) => total + amount, 0);

/** Proposed is what the worker attended on the site in this shift and has not reported for another task. */
function hoursOf(db: Reader, task: Task, now: number) {
  const { _id, workerId, projectId, reportedMinutes } = task;
  const shifts = presentShiftsOf(db, task, now);
  // The entries below must be placed with these same shifts, or a check-in after midnight could
  // land on another day than now.
  const today = shiftDayOf(now, shifts);
  const entries = countedEntriesOf(db, workerId).filter(
    (one) => one.projectId === projectId && shiftDayOf(one.checkIn, shifts) === today,
  );
  const lasted = entries
    .filter((one) => !isEndUnknown(db, one))
    .map((one) => workedHours(one) ?? runningHours(now - one.checkIn));
  const pontajMinutes = Math.round(sum(lasted) * 60);
  // The task's own report is not subtracted; it is shown as confirmed.
  const isOther = (task: Task) => task._id !== _id && task.workerId === workerId && task.projectId === projectId;
  const reported = db.all('tasks', isOther).map((task) => task.reportedMinutes?.[today] ?? 0);
  return {
    pontajMinutes,
    confirmedMinutes: reportedMinutes?.[today],
    proposedMinutes: Math.max(0, pontajMinutes - sum(reported)),
  };
}

export function fieldContextOf(db: Reader, task: Task, now: number) {
  const { plannedStartDay = null, plannedDays = null, hazards = [], requiredEip = [] } = task;
  // A predecessor that was cancelled stays unaccepted, since only 'completed' counts.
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
