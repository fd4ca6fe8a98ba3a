/*
 * Times the attendance store against references: recording a visit against the same SQL without
 * the store, and two kinds of read on a large ledger against a small one. recordVisit writes a
 * visit through the store and also serves to capture the statements that are replayed.
 * compareReads takes over the two ledgers it is given and closes them.
 */
import { randomBytes } from 'node:crypto';
import type { SqliteConnection } from '#platform/sqlite';
import { OfflineV2Store, runOfflineV2Retention } from '@/database/offlineV2';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { type Comparison, compare, type Measure } from './compare';
import { HOUR, OWNER, openLedgerWith } from './ledger';
import { record, replay, withOtherIds } from './replay';

export async function recordVisit(store: OfflineV2Store, hoursAgo = 1): Promise<void> {
  const checkInTs = Date.now() - hoursAgo * HOUR;
  const identity = (kind: string) => {
    // Twelve random bytes give 24 hex digits, which withOtherIds looks for. With fewer, the
    // replayed statements would keep their ids and meet rows that already exist.
    const operationId = `${kind}_${randomBytes(12).toString('hex')}`;
    return { ...OWNER, operationId, idempotencyKey: operationId, sessionGeneration: 1 };
  };
  const payload = { company_id: OWNER.companyId, worker_id: OWNER.workerId, check_in: checkInTs, source: 'mobile' };
  const dateKey = toRomaniaDateKey(checkInTs);
  const visit = await store.commitCheckIn({ ...identity('in'), projectName: 'Site', checkInTs, dateKey, payload });
  const end = { checkOutTs: checkInTs + HOUR, hoursWorked: 1, payload: { ...payload, check_out: checkInTs + HOUR } };
  await store.commitCheckOut({ ...identity('out'), ...visit, ...end });
}

export async function measureVisit(): Promise<Measure[]> {
  const ledger = await openLedgerWith(500);
  const store = new OfflineV2Store({ getDb: async () => ledger, retention: { run: runOfflineV2Retention } });
  const { connection, statements } = record(ledger);
  // Captured through a store that is not given the retention of the measured one, so the reference
  // holds what the visit itself asks of the ledger.
  await recordVisit(new OfflineV2Store({ getDb: async () => connection }));

  let ofNextVisit = statements;
  const bare = {
    prepare(round: number) {
      // Each round starts again from the captured statements and takes its number as the end of
      // the ids: round 200 ends them in 000000c8.
      ofNextVisit = withOtherIds(statements, round);
    },
    run: () => replay(ledger, ofNextVisit),
  };
  const times = await compare({ run: () => recordVisit(store) }, bare, 200);
  await ledger.close();
  const name = 'A check-in and its check-out through the store';
  return [{ name, referenceName: 'the same statements, bare', ...times, unit: 'ms', goal: 1.2 }];
}

/** One read ends too soon to be timed alone. */
const READS = 20;

async function compareReads(
  [large, small]: [SqliteConnection, SqliteConnection],
  read: (store: OfflineV2Store) => Promise<unknown>,
): Promise<Comparison> {
  const readOf = (ledger: SqliteConnection) => {
    const store = new OfflineV2Store({ getDb: async () => ledger });
    return {
      async run() {
        for (let time = 0; time < READS; time += 1) await read(store);
      },
    };
  };
  const { measured, reference } = await compare(readOf(large), readOf(small), 200);
  await Promise.all([large.close(), small.close()]);
  // Back to the time of one read: a run of 10 ms counts as 0.5 ms.
  return { measured: measured / READS, reference: reference / READS };
}

export async function measureReadyOutbox(): Promise<Measure[]> {
  // Each of the 50,000 visits has two operations, both done, which makes the 100,000 rows.
  const times = await compareReads([await openLedgerWith(50_000), await openLedgerWith(0)], (store) =>
    store.listReadyOutboxForWorker(OWNER.companyId, OWNER.workerId),
  );
  const name = 'Listing the ready outbox among 100,000 finished rows';
  return [{ name, referenceName: 'in an empty outbox', ...times, unit: 'ms', goal: 1.5 }];
}

export async function measureHistoryPage(): Promise<Measure[]> {
  const today = Date.now();
  // At four visits a day, 500 entries reach 125 days back. Both ledgers therefore hold the whole
  // month and differ in what lies outside it.
  const month = { fromDateKey: toRomaniaDateKey(today - 30 * 24 * HOUR), throughDateKey: toRomaniaDateKey(today) };
  const times = await compareReads([await openLedgerWith(50_000), await openLedgerWith(500)], (store) =>
    store.listAttendanceHistory({ ...OWNER, ...month }),
  );
  return [
    { name: 'A page of history out of 50,000 entries', referenceName: 'out of 500', ...times, unit: 'ms', goal: 1.5 },
  ];
}
