/*
 * Runs both ways of keeping proofs against a simulated core and checks where each proof ends up:
 * in the sample store, still in the core, or in both. The common rule is that a proof leaves the
 * core only after it was stored. The failure cases therefore count what is left in the core,
 * besides looking at the error.
 */
import '@simulator/testing/coreOnBoard';
import '@/services/offlineSync/testing/backendAddress';
import type { NativeQueueCursorArguments } from '#platform/attendanceCore';
import { offlineDb } from '@/database/asyncStorageDb';
import { offlineV2SqliteClient, offlineV2Store } from '@/database/offlineV2';
import { onBoard, signOut } from '@/services/attendanceCore/testing';
import { COMPANY, HOUR, ION, times, withEvidence } from '../testing';
import { materializeIosNativeLocationProofSamples, materializeLegacyNativeLocationProofSamples } from './index';

const world = withEvidence();
const materialize = () => world.engine.materializeNativeLocationProofSamples();
const inCore = () => world.core.proofs.countOf(ION);
const stored = () => offlineV2Store.listGpsArchiveCandidateSamples(COMPANY, ION);

// Only an iPhone gives a transaction a connection of its own.
beforeEach(() => {
  // The work runs on the shared connection here, so the ledger path can be tested without an
  // isolated one.
  jest
    .spyOn(offlineV2SqliteClient, 'withIsolatedExistingLedgerTransaction')
    .mockImplementation(async ({ work }) => work(await offlineV2SqliteClient.getDb()));
});

describe.each([
  ['through the older store', materializeLegacyNativeLocationProofSamples],
  ['into the ledger alone', materializeIosNativeLocationProofSamples],
])('%s', (_, path) => {
  test.each([0, 1, 2])('in cursor form %i a proof becomes a sample, and only then leaves the core', async (form) => {
    Object.assign(onBoard.replaced, { locationProofCursorVersion: form });
    world.addProof('good', world.shiftStart, { sessionId: 's', speed: -1, isMocked: true });
    // Three hours before the shift the capture is not eligible. It is neither stored nor reported
    // as an error, and it is the one proof still in the core at the end.
    world.addProof('before the hours', world.shiftStart - 3 * HOUR);
    expect(await path(world.engine)).toEqual({ synced: 1 });
    // The speed of -1 is stored as 0, and the flag as the number 1.
    expect(await stored()).toMatchObject([
      { sampleKey: 'attendance_core_proof:good', sessionId: 's', speed: 0, isMocked: 1, syncedActivity: 1 },
    ]);
    expect(inCore()).toBe(1);
  });
});

test.each([1, 2])('in cursor form %i a page of invalid proofs does not hide those behind it', async (form) => {
  Object.assign(onBoard.replaced, { locationProofCursorVersion: form });
  // Exactly one full page of rows without a latitude, so the good proof can only be reached if the
  // cursor moves past a page from which nothing was stored.
  times(500, (n) => world.addProof(`bad-${n}`, world.shiftStart + n, { latitude: null }));
  world.addProof('good', world.shiftStart + HOUR);
  expect(await materialize()).toEqual({ synced: 1, error: 'Native GPS proof row failed local validation' });
  // The invalid rows were passed over but not acknowledged, so the core still has them all.
  expect(inCore()).toBe(500);
});

test.each([
  ['read_only_mode', () => jest.replaceProperty(offlineDb, 'readOnlyMode', true)],
  [
    'sqlite_write_failed',
    () => jest.spyOn(offlineV2Store, 'insertOrMergeLocationActivitySample').mockRejectedValueOnce(new Error('full')),
  ],
])('the core keeps its page while a proof would only be in memory: %s', async (reason, breakStorage) => {
  times(2, (n) => world.addProof(`proof-${n}`, world.shiftStart + n));
  breakStorage();
  expect((await materialize()).error).toBe(`location_sample_not_stored:${reason}`);
  // In cursor form 2 an incomplete page is not acknowledged at all, so one failed write is enough
  // to keep both proofs in the core. The empty buffer shows that no sample was left in memory
  // only.
  expect([inCore(), offlineDb.memoryBuffer.size]).toEqual([2, 0]);

  offlineDb.readOnlyMode = false;
  // The cursor did not move, so the same page is read again. It ends in two samples, without
  // duplicates.
  await materialize();
  expect([inCore(), (await stored()).length]).toEqual([0, 2]);
});

// Each case changes one thing in an honest page. Most fail before the core is told anything; with
// the wrong revision the acknowledgement is sent, but the core does not commit it. Signing out
// returns nothing to merge, so there the page itself stays sound and only its owner is gone.
test.each<[string, (page: Record<string, object>) => object | undefined]>([
  ['page_invalid', () => ({ hasMore: true })],
  ['page_invalid', () => ({ nextCursor: null })],
  ['checkpoint_invalid', (page) => ({ scanCheckpoint: { ...page.scanCheckpoint, afterCursor: page.nextCursor } })],
  ['checkpoint_not_committed', (page) => ({ scanCheckpoint: { ...page.scanCheckpoint, revision: 7 } })],
  ['row_scope_changed', () => ({ rows: [{ companyId: COMPANY, workerId: 'another' }] })],
  ['auth_scope_changed', () => void signOut()],
])('nothing is acknowledged after %s', async (code, spoil) => {
  world.addProof('proof', world.shiftStart);
  // The replacement stays in place for the whole test, and the page is spoiled after the core has
  // built it.
  onBoard.replaced.listPendingLocationProofSamples = async (limit: number, cursor: NativeQueueCursorArguments) => {
    const page = world.core.proofs.list(limit, cursor);
    return { ...page, ...spoil(page as never) };
  };
  await expect(materialize()).rejects.toThrow(`native_location_proof_${code}`);
  expect(inCore()).toBe(1);
});
