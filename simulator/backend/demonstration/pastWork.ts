import { monthOfDay } from '@/utils/calendarMonth';
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { shiftsOfDay } from '../rules/schedule';
import { closeEntry, openEntry } from '../rules/toldVisits';
import { enterLeaveDay } from '../rules/workedHours';
import type { Document, Writer } from '../store';
import { DEMONSTRATION } from './ids';

const LEAST_PAST_DAYS = 14;
const DAYS_OF_LAST_MONTH = 7;

/**
 * Finished visits from the end of last month on, each a few minutes beside the schedule: last month's paid, this month's
 * approved. Ion's latest day still waits for approval, and a few days before it he was on leave.
 */
export function seedPastWork(db: Writer, now: number): void {
  const today = toRomaniaDateKey(now);
  const length = Math.max(LEAST_PAST_DAYS, Number(today.slice(8)) - 1 + DAYS_OF_LAST_MONTH);
  const pastDays = Array.from({ length }, (_, index) => addDaysToKey(today, index - length));
  const { ion } = DEMONSTRATION.workers;
  const ionsDays = pastDays.filter((day) => shiftsOfDay(db, ion, day).length > 0);
  const [leaveDay, unapprovedDay] = [ionsDays.at(-7)!, ionsDays.at(-1)!];
  enterLeaveDay(db, { companyId: DEMONSTRATION.company, workerId: ion }, leaveDay);

  for (const [index, day] of pastDays.entries()) {
    // The manager's hours are new: she shows what a worker without a history sees.
    for (const worker of db.all('workers', ({ role }) => role !== 'manager')) {
      if (worker._id === ion && day === leaveDay) continue;
      const minutesLate = ((length - index) * 7 + worker.name.length) % 11;
      for (const { _id, checkOut } of workDay(db, worker, day, minutesLate)) {
        if (worker._id === ion && day === unapprovedDay) continue;
        const payrollStatus = monthOfDay(day) === monthOfDay(today) ? 'approved' : 'locked_paid';
        db.patch('timeEntries', _id, { payrollStatus, isDecided: true, approvedAt: checkOut });
      }
    }
  }
}

function workDay(db: Writer, worker: Document<'workers'>, day: string, minutesLate: number) {
  return shiftsOfDay(db, worker._id, day).map(({ assignment, startsAt, endsAt }) => {
    const project = db.get('projects', assignment.projectId)!;
    const operationId = `past:${assignment._id}:${startsAt}`;
    const at = startsAt + (minutesLate - 6) * 60_000;
    const entry = openEntry(db, { worker, project, at, source: 'auto', operationId });
    return closeEntry(db, entry, {
      at: endsAt + (((minutesLate * 5) % 17) - 4) * 60_000,
      operationId: `${operationId}:end`,
    });
  });
}
