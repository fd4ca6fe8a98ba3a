/*
 * Kills the process of a new phone at six writes of one restore, then lets a last process finish
 * it. The processes share a folder, so each has to go on from what is on disk there. Afterwards
 * the phone sends what waits, and the office's entries are compared with the rows of the phone, to
 * show that no visit was lost or doubled.
 */
import '@/services/recovery/testing/deployment';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { ANDREI, ION } from '@/services/offlineSync/testing';
import { withRestores } from '../testing';

const world = withRestores();
const newPhone = phoneProcesses<typeof import('./newPhone.scenario')>(require.resolve('./newPhone.scenario'));

/**
 * The visits do not overlap: the first began 48 hours ago and lasted 7.31, so it ended 40.69 hours
 * ago, before the next began at 40. The last has no length and is still open, which makes it the
 * one interruption counted below.
 */
const VISITS = [
  { by: 'application', hoursAgo: 48, hours: 7.31, next: 'send' },
  { by: 'core', hoursAgo: 40, hours: 5.3, next: 'send' },
  { by: 'application', hoursAgo: 30, hours: 8.12027777777778 },
  { by: 'core', hoursAgo: 20, hours: 5.3, next: 'take' },
  { by: 'core', hoursAgo: 9, hours: 4.71 },
  { by: 'core', hoursAgo: 2 },
] as const;

/** The ledger is about to be filled. */
const FILLING = { matching: 'DELETE FROM schema_meta WHERE key = ? AND value = ?' };

/** In the order of a restore; each process goes on where the one before died. */
const DEATHS: Partial<StorageFault>[] = [
  { matching: 'INTO restore_packs_v1', after: 2 },
  { matching: 'INTO time_entries_v2', after: 1 },
  // The move is about to be written down, and asked for.
  { matching: 'INSERT OR REPLACE INTO schema_meta' },
  { matching: 'INTO restore_candidate_receipts_v1' },
  FILLING,
  // It is filled, and still held.
  { matching: 'DELETE FROM schema_meta WHERE key = ?', after: 1 },
];

/** Attendance has moved by then: without its staging file, no phone could record. */
function spoilStaging(folder: string): void {
  const name = readdirSync(folder, { recursive: true }).find((one) => String(one).endsWith('staging_v1.db'));
  const path = join(folder, String(name));
  // Overwrites 8,192 bytes in the middle and leaves the start and the length of the file as they
  // were, so the damage lies in its content.
  writeFileSync(path, readFileSync(path).fill(7, 8192, 16_384));
}

test('a restore that dies at every turn moves attendance once, and brings every hour to the office once', async () => {
  const { listEntries, decideRestore, listRestoreRequests } = world.backend().controls;
  // Taken before the old phone records anything, so that the entries it sent itself are also
  // counted as new further down.
  const known = new Set(listEntries({ workerId: ION }).map(({ _id }) => _id));
  await world.liveOnOldPhone([...VISITS]);
  const folder = newTemporaryPhoneFolder();
  const session = world.newSession();
  decideRestore({ restoreId: await newPhone.run(folder, 'request', session), outcome: 'approved' });

  for (const death of DEATHS) {
    // Compared by identity, which is why this death has a name: the file is spoiled just before
    // the process that is about to fill the ledger.
    if (death === FILLING) spoilStaging(folder);
    const fault = { store: 'databases', operation: 'write', effect: 'die', ...death } as const;
    const end = await newPhone.run(folder, 'restore', session, [fault]).catch((error: Error) => error.message);
    // A process that survives yields its result instead of a message, so a fault that never struck
    // fails here too. The death stands beside it to show which one it was.
    expect([death, end]).toEqual([death, expect.stringContaining('SIGKILL')]);
  }
  const colleague = { workerId: ANDREI, sessionToken: 'unasked' };
  // The last death left the phone filled but held. The pair says that it was held at this start,
  // and no longer after releaseEnded, though a colleague opened it offline.
  expect(await newPhone.run(folder, 'openOffline', colleague)).toEqual([true, false]);
  const { end, capturePaused, rows } = await newPhone.run(folder, 'restore', session);
  expect([end, capturePaused]).toEqual([
    { stage: 'complete', receipt: expect.objectContaining({ entries: VISITS.length, historicalInterruptions: 1 }) },
    false,
  ]);
  expect(listRestoreRequests({ workerId: ION }).map(({ status }) => status)).toEqual(['transferred']);

  expect(await newPhone.run(folder, 'goOnWorking', session)).toBe(true);
  const sent = listEntries({ workerId: ION }).filter(({ _id }) => !known.has(_id));
  const visits = Object.entries(rows).flatMap(([key, row]) => (key.startsWith('time_entries_v2/') ? [row] : []));
  // The newest visit comes first on both sides. The open one has no checkOut at the office and
  // null in its row, hence the default. The visit begun by goOnWorking is on neither side: the
  // rows were read earlier, and it starts after the last sending.
  expect(sent.map(({ checkIn, checkOut = null }) => [checkIn, checkOut])).toEqual(
    visits.map((row) => [row.check_in_ts, row.check_out_ts]).sort(([a], [b]) => Number(b) - Number(a)),
  );
  expect(sent).toHaveLength(VISITS.length);
  expect(sent[0]).toMatchObject({ operationalState: 'interrupted', interruptionReason: 'recovered_on_new_device' });
}, 240_000);
