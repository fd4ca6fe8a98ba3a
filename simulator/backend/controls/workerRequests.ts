/*
 * Lists and decides leave requests, sets how many days of annual leave a worker has, and answers
 * disputes. Decisions patch the stored row after its checks, while a year's entitlement is
 * replaced as a whole. The balance itself is worked out by the rules and is only read here.
 */
import { annualBalance, entitlementOf } from '../rules/leave';
import type { ControlParts } from './parts';

type Decision = 'approved' | 'rejected';

/** The office's side of leave and disputes. */
export function workerRequestControls({ store, now }: ControlParts) {
  return {
    /** Newest first. */
    listLeave: ({ workerId }: { workerId: string }) =>
      store.read((db) => db.all('absences', (one) => one.workerId === workerId)).value.reverse(),
    decideLeave: ({ absenceId, status, reason = '' }: { absenceId: string; status: Decision; reason?: string }) =>
      store.transact((db) => {
        const absence = db.get('absences', absenceId);
        if (!absence) throw new Error('There is no such request');
        // Of the statuses only a withdrawn one stops the decision, so an approved request can
        // still be rejected, and the other way round.
        if (absence.status === 'withdrawn') throw new Error('The worker has withdrawn this request');
        // A reason of blanks counts as none, and an approval needs none.
        if (status === 'rejected' && !reason.trim()) throw new Error('Say why the request is rejected');
        // An approval writes undefined, so that the reason of an earlier rejection does not stay
        // with it.
        const rejectionReason = status === 'rejected' ? reason.trim() : undefined;
        return db.patch('absences', absenceId, { status, rejectionReason, revision: absence.revision + 1 });
      }),

    readLeaveBalance: ({ workerId, year }: { workerId: string; year: number }) =>
      store.read((db) => annualBalance(db, workerId, year)).value,
    /** The days of annual leave in a year; "conflict" for records that disagree, null for none. */
    setLeaveBalance: ({ workerId, year, days }: { workerId: string; year: number; days: number | 'conflict' | null }) =>
      store.transact((db) => {
        // Read for its company as well, which the new row needs.
        const worker = db.get('workers', workerId);
        if (!worker) throw new Error('There is no such worker');
        // 'conflict' and null pass by the type test. Of the numbers, 0 is allowed, while 20.5, -1
        // and NaN are refused.
        if (typeof days === 'number' && !(Number.isInteger(days) && days >= 0)) throw new Error('Give whole days');
        // The earlier row goes first, so that a year does not end up with two. With null the work
        // ends there and the year has none.
        const earlier = entitlementOf(db, workerId, year);
        if (earlier) db.remove('leaveEntitlements', earlier._id);
        if (days === null) return;
        const isInConflict = days === 'conflict';
        // A conflict is stored as 0 days with the flag set, so 0 alone does not tell it from a
        // true entitlement of 0: `isInConflict` must be read too.
        const daysEntitled = isInConflict ? 0 : days;
        db.insert('leaveEntitlements', { companyId: worker.companyId, workerId, year, daysEntitled, isInConflict });
      }),

    /** Newest first. */
    listDisputes: ({ workerId }: { workerId: string }) =>
      store.read((db) => db.all('disputes', (one) => one.workerId === workerId)).value.reverse(),
    /** Only answers: hours are corrected at their entry. */
    answerDispute: (answer: { disputeId: string; status: Decision; name: string; text: string }) =>
      store.transact((db) => {
        // Only its existence is checked, so a dispute already answered can be answered again, and
        // the new answer takes the place of the old.
        if (!db.get('disputes', answer.disputeId)) throw new Error('There is no such dispute');
        return db.patch('disputes', answer.disputeId, {
          status: answer.status,
          resolvedAt: now(),
          resolvedByName: answer.name.trim() || undefined,
          resolution: answer.text.trim() || undefined,
        });
      }),
  };
}
