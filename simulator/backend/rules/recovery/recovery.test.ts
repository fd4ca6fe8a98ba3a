/*
 * Sends packs, recovery points and attendance operations to the backend rules over one store in a
 * temporary folder, with the clock fixed at NOW. The store is seeded once and shared by the tests,
 * so packs, sessions and receipts of an earlier test are still there in a later one. The first
 * test grows pack chains through upload and then names their heads in a point. The other two sign
 * a phone in, hand over operations with its token and look at the receipt, the identity hint or
 * the booked time.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { barrierRecord, buildPack, type RecoveryPackV1 } from '@/services/recovery/formats';
import { DEMONSTRATION, seedDemonstration } from '../../demonstration';
import { createStorage } from '../../storage';
import { Objects } from '../../storage/objects';
import { Store } from '../../store';
import { receiveOperation, resolveReview } from '../receipts';
import { requireSession, startSession } from '../sessions';
import { identityHintOf } from './identityHints';
import { storePack } from './packs';
import { verifyPoint } from './points';

const NOW = Date.UTC(2026, 5, 15, 9);
const owner = { companyId: DEMONSTRATION.company, workerId: DEMONSTRATION.workers.ion };
const projectId = DEMONSTRATION.sites.titan;
const stream = { ...owner, projectId, installKeyId: 'key', source: 'native', epoch: 'e' } as const;

const folder = join(newTemporaryPhoneFolder(), 'backend');
const store = new Store(folder, () => NOW);
const storage = createStorage(
  new Objects(join(folder, 'objects')),
  () => NOW,
  () => '',
);
store.transact((db) => seedDemonstration(db, NOW, storage));
/**
 * Test two signs in with this same deviceId, 'old', and so speaks as the phone that the worker's
 * attendance has left.
 */
const install = store.transact((db) =>
  db.insert('recoveryInstalls', { ...owner, keyId: 'key', publicKeySpki: '', deviceId: 'old', isRetired: true }),
);
afterAll(() => store.close());

/**
 * The changes are laid over the finished pack, and text may then alter the serialized form. The id
 * is hashed from exactly what is sent unless one is given, so an altered pack still matches its id
 * and is refused for the reason under test.
 */
function upload(changes: Partial<RecoveryPackV1>, { text = (pack: string) => pack, id = '' } = {}): string {
  const page = { fromSequence: 1, toSequence: 1, baselineCompleteSequence: 1, records: [barrierRecord(stream, 1)] };
  const sent = text(JSON.stringify({ ...buildPack(stream, page, null), ...changes }));
  const packId = id || createHash('sha256').update(sent).digest('hex');
  store.transact((db) => storePack(db, install, packId, sent));
  return packId;
}

test('a pack is kept only when it is sound, its sender’s own and the next of its chain', () => {
  const nativeHead = upload({});
  // Equal text gives an equal id, so this shows that sending a pack again is accepted without an
  // error.
  expect(upload({})).toBe(nativeHead);
  expect(() => upload({}, { id: 'a'.repeat(64) })).toThrow('recovery_pack_id_mismatch');
  // A trailing space leaves the JSON content as it was but changes the hash. It therefore counts
  // as a different pack for a place in the chain that is already taken.
  expect(() => upload({}, { text: (pack) => `${pack} ` })).toThrow('recovery_pack_out_of_order');
  expect(() => upload({ installKeyId: 'another' })).toThrow('recovery_pack_scope');
  expect(() => upload({ epoch: 'f', baselineCompleteSequence: null })).toThrow('recovery_baseline_unproven');

  // Each call uses the request id 'r', which is what makes the last two calls below a repeated
  // request.
  const point = (offlineHead: string) =>
    store.transact((db) => verifyPoint(db, install, 'r', [{ projectId, nativeHead, offlineHead }], NOW));
  expect(() => point('b'.repeat(64))).toThrow('recovery_point_pack_missing');
  // This pack exists, but it comes from the native source and stands where the offline head
  // belongs.
  expect(() => point(nativeHead)).toThrow('recovery_point_scope');
  // Another source has a chain of its own, so a pack that starts at sequence 1 fits although the
  // native chain already has a head.
  const offlineHead = upload({ source: 'offline_v2' });
  // Asking again with the same request and heads answers revision 1 both times, not 1 and then 2.
  expect([point(offlineHead).revision, point(offlineHead).revision]).toEqual([1, 1]);
});

test('what a replaced phone still sends waits for a person, and the new phone is told how to build it again', () => {
  const identity = {
    ...owner,
    projectId,
    operationId: 'op',
    idempotencyKey: 'key',
    sessionGeneration: 1,
    eventType: 'checkin_create',
  };
  // The hint should later name candidateId as a context field.
  const payload = { check_in: NOW - 60_000, candidateId: 'c' };
  const operation = {
    ...identity,
    mobileSessionId: 's',
    mobileSegmentId: 'e',
    transitionSeq: 1,
    payloadHash: 'h',
    payload,
  };
  const wanted = { includeMaterializationHints: true, includeNativeCheckInContextHints: true };
  // The question carries the identity alone. The session and segment ids can only come back from
  // an operation that was received.
  const hint = (changes = {}, workerId: string = owner.workerId) =>
    store.read((db) => identityHintOf(db, workerId, { ...identity, ...changes }, wanted)).value;
  expect(hint().status).toBe('not_found');

  const receipt = store.transact((db) => {
    // The store keeps only the token's hash, so the plain token has to be taken from here.
    const { token } = startSession(db, db.get('workers', owner.workerId)!, 'old', NOW);
    return receiveOperation(db, requireSession({ db, now: NOW }, token), operation, NOW);
  });
  expect(receipt).toMatchObject({ status: 'needs_review', errorCode: 'attendance_authority_moved' });
  // Only the name of the context field comes back, not its value 'c'.
  expect(hint()).toEqual({
    ...identity,
    ...{ status: 'identity_available', mobileSessionId: 's', mobileSegmentId: 'e' },
    materialization: { version: 1, nativeCheckInContextFieldsV1: ['candidateId'] },
  });
  // The same operation under another project is a conflict to review, while another worker learns
  // only that nothing was found.
  expect([hint({ projectId: 'other' }).status, hint({}, DEMONSTRATION.workers.andrei).status]).toEqual([
    'needs_review',
    'not_found',
  ]);
});

test('a visit that two phones tell under different ids is booked once, although the office adopts both', () => {
  const workerId = DEMONSTRATION.workers.andrei;
  // From two hours before NOW to one hour before it, hence the single hour worked that is expected
  // at the end.
  const times = { check_in: NOW - 7_200_000, check_out: NOW - 3_600_000 };
  const tell = (phone: string, eventType: string) =>
    store.transact((db) => {
      const { token } = startSession(db, db.get('workers', workerId)!, phone, NOW);
      // Both phones use the event type as operation id and key. Their session id, segment id and
      // payload hash are what differ.
      const ids = { operationId: eventType, idempotencyKey: eventType, mobileSessionId: phone, mobileSegmentId: phone };
      const visit = { ...owner, workerId, projectId, sessionGeneration: 1, transitionSeq: 1, payload: times };
      const operation = { ...visit, ...ids, eventType, payloadHash: phone };
      const { status } = receiveOperation(db, requireSession({ db, now: NOW }, token), operation, NOW);
      // The newest receipt belongs to the operation just received, because both happen in one
      // transaction.
      const receipt = db.all('attendanceReceipts').at(-1)!;
      // Adoption comes after the status was taken, so tell still answers 'needs_review' for an
      // adopted operation.
      if (status === 'needs_review') resolveReview(db, receipt, 'adopt_phone', { actorId: 'office', reason: '' }, NOW);
      return status;
    });
  // The new phone tells its check-in and checkout first, so the visit is already booked when the
  // old phone tells it again.
  const told = ['new', 'old'].map((phone) => ['checkin_create', 'checkout_update'].map((type) => tell(phone, type)));
  expect(told).toEqual([Array(2).fill('applied'), Array(2).fill('needs_review')]);
  // The match below also compares the array's length, so a second entry with this check-in would
  // fail it.
  const booked = store.read((db) => db.all('timeEntries', (entry) => entry.checkIn === times.check_in)).value;
  expect(booked).toMatchObject([{ workerId, checkOut: times.check_out, hoursWorked: 1 }]);
});
