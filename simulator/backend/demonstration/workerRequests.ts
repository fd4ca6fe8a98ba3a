/*
 * Seeds leave entitlements for all the workers, plus an approved absence and a settled dispute of
 * Ion's, both well in the past.
 */
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

const { company: companyId, sites, workers } = DEMONSTRATION;

export function seedWorkerRequests(db: Writer, now: number): void {
  const today = toRomaniaDateKey(now);
  // Noon UTC falls in the early afternoon in Romania, so the timestamp stays on the intended
  // calendar day in both zones, in summer and winter time.
  const noon = (daysAgo: number) => Date.parse(`${addDaysToKey(today, -daysAgo)}T12:00:00Z`);
  const thisYear = Number(today.slice(0, 4));
  for (const workerId of Object.values(workers)) {
    // Next year is covered as well, giving two rows per worker and ten in all.
    for (const year of [thisYear, thisYear + 1]) {
      db.insert('leaveEntitlements', { companyId, workerId, year, daysEntitled: 21, isInConflict: false });
    }
  }
  const ofIon = { companyId, workerId: workers.ion };
  // Both ends count: from 72 to 70 days ago is three days, which `days` must match.
  db.insert('absences', {
    ...ofIon,
    type: 'CO',
    startDate: noon(72),
    endDate: noon(70),
    days: 3,
    status: 'approved',
    revision: 1,
    requestSource: 'worker_app',
  });
  // The dates follow the course of events: the disputed day 46 days ago, the complaint a day later
  // and the answer a day after that.
  db.insert('disputes', {
    ...ofIon,
    submissionOperationId: `dispute-${noon(45)}-1`,
    projectId: sites.aviatiei,
    type: 'missing_hours',
    date: noon(46),
    recordedHours: 6,
    claimedHours: 8,
    message: 'Mi s-a descărcat telefonul la 14:00, dar am lucrat până la 16:00.',
    status: 'approved',
    createdAt: noon(45),
    resolvedAt: noon(44),
    resolvedByName: 'Elena Stanciu',
    resolution: 'Șeful de șantier a confirmat. Am corectat pontajul.',
  });
}
