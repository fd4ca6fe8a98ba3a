import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { closeEntry, openEntry } from '../rules/entries';
import { shiftsOfDay } from '../rules/schedule';
import type { Writer } from '../store';

const PAST_DAYS = 14;

/** Two weeks of finished, approved visits, each a few minutes beside the schedule. */
export function seedPastWork(db: Writer, now: number): void {
  const today = toRomaniaDateKey(now);
  for (let daysAgo = PAST_DAYS; daysAgo > 0; daysAgo -= 1) {
    for (const worker of db.all('workers')) {
      for (const { assignment, startsAt, endsAt } of shiftsOfDay(db, worker._id, addDaysToKey(today, -daysAgo))) {
        const project = db.get('projects', assignment.projectId)!;
        const operationId = `past:${assignment._id}:${startsAt}`;
        const minutesLate = (daysAgo * 7 + worker.name.length) % 11;
        const entry = openEntry(db, {
          worker,
          project,
          at: startsAt + (minutesLate - 6) * 60_000,
          source: 'auto',
          operationId,
        });
        closeEntry(db, entry, { at: endsAt + minutesLate * 60_000, operationId: `${operationId}:end` });
        db.patch('timeEntries', entry._id, { payrollStatus: 'approved', approvedAt: endsAt });
      }
    }
  }
}
