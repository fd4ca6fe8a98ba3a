/*
 * Gives the office its say over worked time: verdicts on finished visits, deducted breaks, leave
 * days, and marks on days whose figures are being worked out anew. Verdicts and breaks first pass
 * `finishedEntry`, and the change itself is then left to the rules. The marks alone are written
 * here directly.
 */
import { changeEntry, decideEntry } from '../rules/entries';
import { correctHours } from '../rules/toldVisits';
import { enterLeaveDay } from '../rules/workedHours';
import type { TimeEntry } from '../schema';
import type { Document, Reader } from '../store';
import type { ControlParts } from './parts';

export type EntryVerdict = 'approved' | 'rejected' | 'blocked_review' | 'locked_paid' | 'shadowed_by_canonical';

interface DayOfWorker {
  workerId: string;
  dayKey: string;
}

/**
 * Refuses a missing, withdrawn or still running visit. The end is compared with undefined, so an
 * end of 0 would count as an end.
 */
function finishedEntry(db: Reader, entryId: string) {
  const entry = db.get('timeEntries', entryId);
  if (!entry || entry.withdrawn) throw new Error('There is no such entry');
  if (entry.checkOut === undefined) throw new Error('The visit has not ended yet');
  // The check above proves that `checkOut` is set; the cast carries this to the callers, so they
  // need not test it again.
  return entry as Document<'timeEntries'> & { checkOut: number };
}

/**
 * Callers know only the worker, while a leave day is entered under the company too.
 */
function companyOf(db: Reader, workerId: string): string {
  const worker = db.get('workers', workerId);
  if (!worker) throw new Error('There is no such worker');
  return worker.companyId;
}

export function payrollControls({ store, now }: ControlParts) {
  return {
    /** The office decides whether a finished visit is paid. */
    judgeEntry: ({ entryId, verdict }: { entryId: string; verdict: EntryVerdict }) =>
      store.transact((db) => {
        const entry = finishedEntry(db, entryId);
        // A visit never seen gets 0, which is not after its start, so its rejection goes the
        // ordinary way. One begun at 8:00, held for review and last seen at 11:30 ends at 11:30
        // when rejected, and stays a visit.
        const { checkIn, payrollStatus, lastSeenAt = 0 } = entry;
        // What is refused is what nothing proves: until then he was seen at work.
        if (verdict === 'rejected' && payrollStatus === 'blocked_review' && lastSeenAt > checkIn)
          return correctHours(db, entry, { checkOut: lastSeenAt }, now());
        // A worker's phone takes it for the time at which the end was told. Ended anew, a visit is eligible again.
        const approvedAt = payrollStatus === 'eligible' ? now() : (entry.approvedAt ?? now());
        // Each verdict here names the opposite date as undefined, so that a reversed decision does
        // not hand on both. The two verdicts without an entry spread undefined, which adds
        // nothing, and no date is passed for them.
        const dates: Partial<Record<EntryVerdict, Partial<TimeEntry>>> = {
          approved: { approvedAt, rejectedAt: undefined },
          locked_paid: { approvedAt, rejectedAt: undefined },
          rejected: { approvedAt: undefined, rejectedAt: now() },
        };
        return decideEntry(db, entry, { payrollStatus: verdict, ...dates[verdict] });
      }),
    deductBreak: ({ entryId, minutes }: { entryId: string; minutes: number }) =>
      store.transact((db) => changeEntry(db, finishedEntry(db, entryId), { breakMinutes: minutes })),
    giveLeaveDay: ({ workerId, dayKey }: DayOfWorker) =>
      store.transact((db) => enterLeaveDay(db, { companyId: companyOf(db, workerId), workerId }, dayKey)),
    /** While payroll works a day out anew, its figures are not to be shown. */
    setPayrollDayUpdating: ({ workerId, dayKey, isUpdating }: DayOfWorker & { isUpdating: boolean }) =>
      store.transact((db) => {
        // Old marks go first, so repeated calls leave at most one mark for a day, and `isUpdating`
        // false simply clears it.
        const marks = db.all('updatingPayrollDays', (day) => day.workerId === workerId && day.dayKey === dayKey);
        for (const { _id } of marks) db.remove('updatingPayrollDays', _id);
        if (isUpdating) db.insert('updatingPayrollDays', { workerId, dayKey });
      }),
    listUpdatingPayrollDays: ({ workerId }: { workerId: string }) =>
      store
        .read((db) => db.all('updatingPayrollDays', (day) => day.workerId === workerId))
        .value.map(({ dayKey }) => dayKey),
  };
}
