/*
 * Gives the office's side of attendance: it lists workers, sites, visits and waiting reviews, and
 * opens, corrects or withdraws visits. Readers take a snapshot's value and shape it outside the
 * store. Writers look up and check their rows first, then hand them to the attendance rules within
 * the same transaction, so a failed check throws before a rule has run.
 */
import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import { openEntryOf, withdrawEntry } from '../rules/entries';
import { isAwaitingDecision, resolveReview } from '../rules/receipts';
import { shiftsOfDay } from '../rules/schedule';
import { correctHours, openEntry, settle } from '../rules/toldVisits';
import type { ReviewDecision } from '../schema';
import type { Document } from '../store';
import type { ControlParts } from './parts';

export function attendanceControls({ store, now }: ControlParts) {
  return {
    listWorkers: () => store.read((db) => db.all('workers')).value,
    listProjects: () => store.read((db) => db.all('projects')).value,
    /** When the worker's next shift begins; null when none is planned in the coming week. */
    nextShift: ({ workerId }: { workerId: string }) => {
      const today = toRomaniaDateKey(now());
      // Eight days, today included, so that the same weekday next week is covered. On a Monday at
      // 10:00, a shift held only on Mondays at 08:00 has begun today, and its next start is on the
      // eighth day.
      const week = Array.from({ length: 8 }, (_, days) => addDaysToKey(today, days));
      const shifts = store.read((db) => week.flatMap((day) => shiftsOfDay(db, workerId, day))).value;
      // Takes the first later start in list order, so the days must stay in ascending order. A
      // shift that starts exactly now does not count as next.
      return shifts.find(({ startsAt }) => startsAt > now())?.startsAt ?? null;
    },
    /** Newest check-in first. */
    listEntries: ({ workerId }: { workerId?: string } = {}) =>
      store
        .read((db) => db.all('timeEntries', (entry) => !workerId || entry.workerId === workerId))
        .value.sort((a, b) => b.checkIn - a.checkIn),
    /** Attendance operations that wait for a person. */
    listReviews: () => store.read((db) => db.all('attendanceReceipts', isAwaitingDecision)).value,
    resolveReview: (review: { receiptId: string; decision: ReviewDecision; reason?: string }) =>
      store.transact((db) => {
        const receipt = db.get('attendanceReceipts', review.receiptId);
        // The optional chaining lets one test refuse both an unknown receipt and one that no
        // longer needs review.
        if (receipt?.status !== 'needs_review') throw new Error(`There is no review ${review.receiptId}`);
        // `||` rather than `??`, so a reason of only spaces, trimmed to an empty text, also gets
        // the default.
        const reviewer = { actorId: 'office', reason: review.reason?.trim() || 'Decided in the panel' };
        return resolveReview(db, receipt, review.decision, reviewer, now());
      }),
    /** The office checks a worker in. */
    openEntry: ({ workerId, projectId, checkIn }: { workerId: string; projectId: string; checkIn?: number }) =>
      store.transact((db) => {
        const [worker, project] = [db.get('workers', workerId), db.get('projects', projectId)];
        if (!worker || !project) throw new Error('There is no such worker or site');
        // Checked in the same transaction as the opening, which keeps a worker from getting a
        // second open visit through this control.
        if (openEntryOf(db, workerId)) throw new Error('The worker is checked in already');
        const at = checkIn ?? now();
        // The id is built from worker and check-in time, so the same pair gives the same operation
        // id again.
        return openEntry(db, { worker, project, at, source: 'manual', operationId: `office_${workerId}_${at}` });
      }),
    /** The office corrects the times of a visit. */
    correctEntry: ({ entryId, checkIn, checkOut }: { entryId: string; checkIn?: number; checkOut?: number }) =>
      store.transact((db) => {
        return correctHours(db, entryWith(db.get('timeEntries', entryId)), { checkIn, checkOut }, now());
      }),
    /** The office takes a visit back, perhaps in favour of another. */
    withdrawEntry: ({ entryId, replacementEntryId = null }: { entryId: string; replacementEntryId?: string | null }) =>
      store.transact((db) => {
        const entry = entryWith(db.get('timeEntries', entryId));
        // Only the withdrawn entry must exist. The replacement skips `entryWith`, because a visit
        // can be withdrawn without one.
        withdrawEntry(db, entry, db.get('timeEntries', replacementEntryId));
        // Comes after the withdrawal, so that settling works on the worker's entries as the
        // withdrawal left them.
        settle(db, entry.workerId);
      }),
  };
}

function entryWith(entry: Document<'timeEntries'> | null): Document<'timeEntries'> {
  if (!entry) throw new Error('There is no such entry');
  return entry;
}
