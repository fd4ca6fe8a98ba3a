import { addDaysToKey, toRomaniaDateKey } from '@/utils/romaniaDay';
import type { FaultRule, Faults } from './faults';
import type { Journal } from './journal';
import { createSignInLink, resetOfficePassword } from './rules/accounts';
import { changeEntry, hoursBetween } from './rules/entries';
import { resolveReview } from './rules/receipts';
import { shiftsOfDay } from './rules/schedule';
import type { ReviewDecision, VersionGate } from './schema';
import type { Document, Store } from './store';
import type { SyncServer } from './sync';

/** A message as the push service would hand it to a phone. */
export interface Push {
  token: string;
  title?: string;
  body?: string;
  data: Record<string, unknown>;
}

interface Parts {
  store: Store;
  faults: Faults;
  journal: Journal;
  sync: SyncServer;
  deliverPush(push: Push): void;
  now(): number;
}

const LINK_LIFE = 24 * 3_600_000;

/** What tests and the panel can do to the backend. Each takes one record, so that it can also be sent as JSON. */
export function createControls({ store, faults, journal, sync, deliverPush, now }: Parts) {
  const changeSession = (workerId: string, changes: Partial<Document<'sessions'>>) =>
    store.transact((db) => {
      const session = db.all('sessions', (one) => one.workerId === workerId).at(-1);
      if (!session) throw new Error(`${workerId} has no session`);
      db.patch('sessions', session._id, changes);
    });

  return {
    addFault: (rule: FaultRule) => faults.add(rule),
    /** Ends one fault, or all, and sends the answers it held. */
    liftFault: ({ id }: { id?: number } = {}) => faults.lift(id),
    listFaults: () => faults.list(),
    /** Breaks the connection of every client; they come back by themselves. */
    disconnect: () => sync.disconnect(),

    createSignInLink: ({ workerId, livesMs = LINK_LIFE }: { workerId: string; livesMs?: number }) =>
      store.transact((db) => {
        if (!db.get('workers', workerId)) throw new Error(`There is no worker ${workerId}`);
        return createSignInLink(db, workerId, now() + livesMs);
      }),
    /** Answers the new password. */
    resetOfficePassword: ({ workerId, email }: { workerId: string; email: string }) =>
      store.transact((db) => resetOfficePassword(db, workerId, email.toLowerCase())),

    expireSession: ({ workerId }: { workerId: string }) => changeSession(workerId, { expiresAt: now() }),
    revokeSession: ({ workerId }: { workerId: string }) => changeSession(workerId, { state: 'revoked' }),
    supersedeSession: ({ workerId }: { workerId: string }) => changeSession(workerId, { state: 'superseded' }),
    /** The next refresh answers a new token. */
    rotateToken: ({ workerId }: { workerId: string }) => changeSession(workerId, { tokenIssuedAt: 0 }),
    setWorkerActive: ({ workerId, isActive }: { workerId: string; isActive: boolean }) =>
      store.transact((db) => void db.patch('workers', workerId, { isActive })),
    setVersionGate: ({ companyId, gate }: { companyId: string; gate: VersionGate | null }) =>
      store.transact((db) => void db.patch('companies', companyId, { versionGate: gate })),

    listWorkers: () => store.read((db) => db.all('workers')).value,
    listProjects: () => store.read((db) => db.all('projects')).value,
    /** When the worker's next shift begins; null when none is planned in the coming week. */
    nextShift: ({ workerId }: { workerId: string }) => {
      const today = toRomaniaDateKey(now());
      const week = Array.from({ length: 8 }, (_, days) => addDaysToKey(today, days));
      const shifts = store.read((db) => week.flatMap((day) => shiftsOfDay(db, workerId, day))).value;
      return shifts.find(({ startsAt }) => startsAt > now())?.startsAt ?? null;
    },
    /** Newest check-in first. */
    listEntries: ({ workerId }: { workerId?: string } = {}) =>
      store
        .read((db) => db.all('timeEntries', (entry) => !workerId || entry.workerId === workerId))
        .value.sort((a, b) => b.checkIn - a.checkIn),
    /** Attendance operations that wait for a person. */
    listReviews: () =>
      store.read((db) =>
        db.all('attendanceReceipts', (receipt) => receipt.status === 'needs_review' && !receipt.reviewResolution),
      ).value,
    resolveReview: (review: { receiptId: string; decision: ReviewDecision; reason?: string }) =>
      store.transact((db) => {
        const receipt = db.get('attendanceReceipts', review.receiptId);
        if (receipt?.status !== 'needs_review') throw new Error(`There is no review ${review.receiptId}`);
        const reviewer = { actorId: 'office', reason: review.reason ?? 'Decided in the panel' };
        return resolveReview(db, receipt, review.decision, reviewer, now());
      }),
    /** The office corrects the times of a visit. */
    correctEntry: ({ entryId, checkIn, checkOut }: { entryId: string; checkIn?: number; checkOut?: number }) =>
      store.transact((db) => {
        const entry = entryWith(db.get('timeEntries', entryId));
        const times = { checkIn: checkIn ?? entry.checkIn, checkOut: checkOut ?? entry.checkOut };
        return changeEntry(db, entry, {
          ...times,
          ...(times.checkOut !== undefined && {
            hoursWorked: hoursBetween(times.checkIn, times.checkOut),
            operationalState: 'closed',
            status: 'completed',
          }),
          sourceCorrectionRevision: (entry.sourceCorrectionRevision ?? 0) + 1,
          approvedAt: now(),
          payrollStatus: 'approved',
        });
      }),
    /** The office takes a visit back, perhaps in favour of another. */
    withdrawEntry: ({ entryId, replacementEntryId = null }: { entryId: string; replacementEntryId?: string | null }) =>
      store.transact((db) =>
        changeEntry(db, entryWith(db.get('timeEntries', entryId)), {
          operationalState: 'closed',
          withdrawn: { replacementEntryId },
        }),
      ),

    /** Answers how many phones it went to. */
    sendPush: ({ workerId, ...message }: { workerId: string } & Omit<Push, 'token'>) => {
      const phones = store.read((db) => db.all('pushTokens', (one) => one.workerId === workerId)).value;
      for (const { token } of phones) deliverPush({ ...message, token });
      return phones.length;
    },
    /** What was asked of the backend, oldest first, without secrets. */
    readJournal: () => journal.list(),
  };
}

export type Controls = ReturnType<typeof createControls>;

function entryWith(entry: Document<'timeEntries'> | null): Document<'timeEntries'> {
  if (!entry) throw new Error('There is no such entry');
  return entry;
}
