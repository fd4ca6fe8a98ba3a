/*
 * Measures the sync service on ledgers put in place of the application's own: a pass with nothing
 * to do, and the sending of waiting operations with its time and memory. In drain the engine
 * empties one ledger while a local function answers for the backend; after each pass the same
 * batches and recorded statements are repeated on a second ledger without the engine. The ledger
 * client and convex are shared by the whole process, so two of these measures must not run at
 * once.
 */
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { clock } from '#platform/clock';
import type { SqliteConnection } from '#platform/sqlite';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { convex } from '@/services/foundation/convex';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import type { AttendanceReceiptOperation } from '@/services/offlineSync/receiptWire';
import { SIGNED_IN } from './application';
import { compare, type Measure, timeOf } from './compare';
import { openLedgerWith } from './ledger';
import { record, replay } from './replay';

/** The application has one ledger; another one takes its place. */
export function putInPlace(ledger: SqliteConnection): void {
  // This stays in force until the next call, so once the ledger is closed another has to be put in
  // place before the service is used again.
  Object.assign(offlineV2SqliteClient, { getDb: async () => ledger });
}

export const passOn = (ledger: SqliteConnection) => ({
  // Both sides of a comparison go through the one client, so each has to bring its own ledger
  // before it runs.
  prepare: () => putInPlace(ledger),
  async run() {
    const { success, errors } = await offlineSyncService.sync();
    // sync tells of a failure in its result. Unchecked, a pass that gave up early would count as a
    // fast one.
    if (!success) throw new Error(`A pass failed: ${errors.join(', ')}`);
  },
});

export async function measureIdlePass(): Promise<Measure[]> {
  const [full, empty] = [await openLedgerWith(50_000, { owner: SIGNED_IN }), await openLedgerWith(0)];
  const times = await compare(passOn(full), passOn(empty), 100);
  await Promise.all([full.close(), empty.close()]);
  const name = 'A sync pass with nothing to do on a ledger of 50,000 entries';
  return [{ name, referenceName: 'on an empty one', ...times, unit: 'ms', goal: 1.5 }];
}

/** As the backend does it, but at once: none of its time hides the phone's. */
async function acceptBatch({ operations }: { operations: AttendanceReceiptOperation[] }) {
  return {
    results: operations.map((operation) => ({
      ...operation,
      status: 'applied',
      receiptId: `receipt_${operation.operationId}`,
      acceptedAt: clock.now(),
      serverEntryId: `of_${operation.mobileSegmentId}`,
    })),
  };
}

// V8 puts gc only into contexts made after the flag is set, so it is fetched from a new one.
setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

/**
 * Collects first, so that garbage is not counted. Array buffers lie outside the V8 heap and are
 * added to it.
 */
export function megabytesInUse(): number {
  collectGarbage();
  const { heapUsed, arrayBuffers } = process.memoryUsage();
  return (heapUsed + arrayBuffers) / 2 ** 20;
}

interface DrainCost {
  engineMs: number;
  bareMs: number;
  /** The most that was in use while a batch was on its way. */
  megabytes: number;
}

/** The engine empties one ledger; after each of its passes, a bare loop does the same on a second one. */
async function drain(operations: number): Promise<DrainCost> {
  // Each visit brings two operations, so 1000 operations take 500 visits. Both ledgers get the
  // same ids, which lets the statements of one be replayed on the other.
  const waiting = { owner: SIGNED_IN, areSent: false };
  const [ledger, other] = [
    await openLedgerWith(operations / 2, waiting),
    await openLedgerWith(operations / 2, waiting),
  ];
  const { connection, statements } = record(ledger);
  putInPlace(connection);
  // Noting costs both the same.
  const bare = record(other);

  const sendAsBefore = convex.mutation;
  const cost: DrainCost = { engineMs: 0, bareMs: 0, megabytes: 0 };
  const batches: Parameters<typeof acceptBatch>[0][] = [];
  let sent = 0;
  let measuringMs = 0;
  Object.assign(convex, {
    async mutation(_: string, batch: Parameters<typeof acceptBatch>[0]) {
      // sent grows only when a pass has ended, so a pass that starts at a multiple of 250 is
      // measured at each of its batches. The time of the forced collection is kept in measuringMs
      // and taken off the engine's.
      if (sent % 250 === 0) {
        measuringMs += await timeOf(async () => {
          cost.megabytes = Math.max(cost.megabytes, megabytesInUse());
        });
      }
      batches.push(batch);
      return acceptBatch(batch);
    },
  });
  while (sent < operations) {
    measuringMs = 0;
    const passMs = await timeOf(async () => {
      const { pushed, errors } = await offlineSyncService.pushOfflineV2Outbox();
      // A pass without progress would leave sent as it is, and the loop would never end.
      if (pushed === 0) throw new Error(`Nothing could be sent: ${errors.join(', ')}`);
      sent += pushed;
    });
    cost.engineMs += passMs - measuringMs;
    cost.bareMs += await timeOf(async () => {
      for (const batch of batches.splice(0)) await acceptBatch(batch);
      // Emptying the lists leaves the next pass with its own batches and statements alone, and
      // keeps those already sent out of the memory that is measured.
      await replay(bare.connection, statements.splice(0));
      bare.statements.splice(0);
    });
  }
  Object.assign(convex, { mutation: sendAsBefore });
  // The two times compare only if both did the same work; a row that is not done shows that the
  // replay has missed it.
  if (await other.first("SELECT 1 FROM outbox_v2 WHERE state <> 'done'")) throw new Error('The bare loop did less');
  await Promise.all([ledger.close(), other.close()]);
  return cost;
}

export async function measureDrain(): Promise<Measure[]> {
  // Two lengths are needed for the memory, to show whether it grows with the number of waiting
  // operations. The times come from the long run alone, turned from milliseconds into seconds.
  const short = await drain(1000);
  const long = await drain(5000);
  return [
    {
      name: 'Sending 5,000 waiting operations through the engine',
      referenceName: 'the same batches and statements, bare',
      measured: long.engineMs / 1000,
      reference: long.bareMs / 1000,
      unit: 's',
      goal: 1.25,
    },
    {
      name: 'Memory in use while 5,000 operations are sent',
      referenceName: 'while 1,000 are sent',
      measured: long.megabytes,
      reference: short.megabytes,
      unit: 'MB',
      goal: 1.1,
    },
  ];
}
