/*
 * Tests the storing of native location proofs through the whole store on a real client database. A
 * fixed retention clock and a constant proof make each delivery repeatable. The tests cover
 * repeated delivery, a change of the signed-in owner at successive points, and proofs whose
 * identity is invalid.
 */
import { OfflineV2SqliteClient } from '../../client';
import type { NativeLocationProofRow } from '../../nativeLocationProof';
import { capturedAt, setRetentionClock } from '../../testing/retentionClock';
import { OfflineV2Store } from '../index';
import { NINE } from '../testing';

/**
 * The padded id, the negative accuracy and the empty session are deliberate: the first test
 * expects the id 'p1' and an accuracy of 0 in their place.
 */
const PROOF: NativeLocationProofRow = {
  ...capturedAt(NINE),
  sampleId: ' p1 ',
  companyId: 'company',
  workerId: 'worker',
  projectId: 'site',
  recordedAt: NINE,
  latitude: 44.4268,
  longitude: 26.1025,
  accuracy: -1,
  sessionId: '',
};

/**
 * A guard that lets everything pass, for tests in which the owner does not change.
 */
const signedIn = { assertCurrent: () => undefined };

let client: OfflineV2SqliteClient;
let store: OfflineV2Store;

beforeEach(async () => {
  // Set to the same moment at which PROOF was captured, before the client and the store are built.
  setRetentionClock({ trustedNowUtc: NINE });
  client = new OfflineV2SqliteClient({ migratePlaintext: true, requireExistingDatabaseForStoredKey: true });
  store = new OfflineV2Store({
    getDb: () => client.getDb(),
    withIsolatedExistingLedgerTransaction: (options) => client.withIsolatedExistingLedgerTransaction(options),
  });
  await client.initialize();
});

afterEach(async () => {
  await store.clearAllData();
  await client.destroy();
});

test('a proof is stored once, and each delivery gets the same receipt', async () => {
  const receipt = await store.persistNativeLocationProofSample(PROOF, signedIn);
  expect(receipt).toEqual({
    version: 1,
    sampleId: 'p1',
    sampleKey: 'attendance_core_proof:p1',
    companyId: 'company',
    workerId: 'worker',
    captureFingerprint: expect.stringMatching(/^sha256:[0-9a-f]{64}$/),
  });
  // Marking the sample as synced makes a later overwrite visible: the flag must still be 1 after
  // the proof has been delivered again.
  await store.markLocationSamplesSynced('company', ['p1']);
  // Without its raw capture times the proof is refused, although the same capture is already
  // stored.
  const again = { ...PROOF, serverEntryId: 'learned later', rawCapturedAtUtc: null, rawExpiresAtUtc: null };
  await expect(store.persistNativeLocationProofSample(again, signedIn)).rejects.toThrow('raw_unreadable');
  // A server entry id learned afterwards is not part of the capture, so the receipt is unchanged
  // and the stored timeEntryId stays null.
  expect(await store.persistNativeLocationProofSample({ ...PROOF, serverEntryId: 'learned later' }, signedIn)).toEqual(
    receipt,
  );
  expect(await store.getLatestSampleForWorker('company', 'worker')).toMatchObject({
    ...{ accuracy: 0, origin: 'attendance_core_proof', mockState: 'not_mocked', timeEntryId: null, syncedLocation: 1 },
  });
  await expect(store.persistNativeLocationProofSample({ ...PROOF, latitude: 44 }, signedIn)).rejects.toThrow(
    'native_location_proof_identity_conflict',
  );
});

test('nothing is stored for a worker who has signed out meanwhile', async () => {
  // Each round lets that many checks pass and fails the next one, so the owner changes at the
  // first check, then at the second, up to the twelfth. This relies on at least twelve checks
  // being made, with none of those twelve falling after the commit.
  for (let checks = 0; checks < 12; checks += 1) {
    const assertCurrent = jest.fn();
    for (let index = 0; index < checks; index += 1) assertCurrent.mockReturnValueOnce(undefined);
    assertCurrent.mockImplementation(() => {
      throw new Error('owner changed');
    });
    await expect(store.persistNativeLocationProofSample(PROOF, { assertCurrent })).rejects.toThrow('owner changed');
  }
  // This count includes samples that are no longer readable, so it shows that no round left a row
  // behind.
  expect(await store.getSampleStoreHealth()).toMatchObject({ totalSamples: 0 });
});

test.each([
  ['two companies', { company_id: 'other' }],
  ['no project', { projectId: ' ' }],
  ['a place outside the world', { latitude: 90.1 }],
  ['no time', { recordedAt: 0 }],
  ['an id too long', { sampleId: 'x'.repeat(257) }],
])('a proof with %s is refused', async (_, changes) => {
  await expect(store.persistNativeLocationProofSample({ ...PROOF, ...changes }, signedIn)).rejects.toThrow(
    'native_location_proof_identity_invalid',
  );
});
