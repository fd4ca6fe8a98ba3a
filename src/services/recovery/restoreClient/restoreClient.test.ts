/*
 * Runs the restore client against a test backend with copies made by an old phone. The tests share
 * one map of drafts that is never cleared and build on it in order, so a draft left by one test
 * can be what the next one finds. They cover who may ask and sign, how one request gives way to
 * another, a transfer whose answer is lost, and a restore that is already on the phone. The
 * helpers decide on a request at the backend and download a copy while recomputing its hashes.
 */
import '../testing/deployment';
import { generateKeyPairSync, sign } from 'node:crypto';
import { crypto } from '#platform/crypto';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { convex } from '@/services/foundation/convex';
import { ANDREI, ION } from '@/services/offlineSync/testing';
import { attendanceRecoveryService } from '../attendanceRecoveryService';
import {
  checkedRestoreManifest,
  type RestoreDraft,
  type RestoreReceipt,
  restorePreparedCandidateHash,
  verifyRestorePack,
} from '../formats';
import { oldPhones, signIn, withRecovery } from '../testing';
import { createAttendanceRestoreClient, type RestoreClientDependencies, signRestoreMessage } from '.';

const world = withRecovery();
const oldPhone = oldPhones();
const digest = (text: string) => crypto.sha256(text);
const hashOf = (...parts: unknown[]) => digest(JSON.stringify(parts));
const drafts = new Map<string, RestoreDraft>();

const dependencies: RestoreClientDependencies = {
  authority: (options) => attendanceRecoveryService.getRestoreAuthority(options),
  randomId: () => crypto.randomUuid(),
  digest,
  isActivated: async () => false,
  storage: {
    read: async (key) => drafts.get(key) ?? null,
    // Compares by reference, which works because read hands out the very object in the map.
    // Map.set returns the map, so a successful change gives true.
    compareAndSet: async (key, expected, next) =>
      (drafts.get(key) ?? null) === expected && Boolean(drafts.set(key, next)),
  },
  remote: {
    query: (name, args) => convex.query(`attendanceRecoveryRestores:${name}`, args),
    mutation: (name, args) => convex.mutation(`attendanceRecoveryRestores:${name}`, args),
  },
};
const client = createAttendanceRestoreClient(dependencies);

beforeAll(async () => {
  const folder = newTemporaryPhoneFolder();
  const session = world.newSession();
  await oldPhone.run(folder, 'workAndCopy', session, 2);
  await oldPhone.run(folder, 'workAndCopy', session, 1);
});
beforeEach(() => signIn(world.newSession()));

/**
 * The decision is made at the backend; the read then fetches the new receipt and, on a rejection,
 * also marks the stored draft.
 */
async function decide({ restoreId }: RestoreReceipt, outcome: 'approved' | 'rejected'): Promise<RestoreReceipt> {
  world.backend().controls.decideRestore({ restoreId, outcome });
  return (await client.read()).receipt!;
}

async function readCopy(name: string, tag: string, { restoreId, revision }: RestoreReceipt, terms: object) {
  const authority = await dependencies.authority();
  const request = { grantId: authority.grantId, restoreId, expectedRevision: revision, ...terms };
  // The signed array follows the insertion order of request: grantId, restoreId, expectedRevision,
  // then the terms as the caller wrote them. Reordering them changes the signed message.
  const signature = await signRestoreMessage(authority, [tag, ...Object.values(request)]);
  return convex.action(`attendanceRecoveryRestoreStorage:${name}`, { request: { ...request, signature } });
}

async function readManifest(receipt: RestoreReceipt) {
  const page = await readCopy('readRestoreManifestPage', 'attendance_recovery_restore_manifest_v1', receipt, {
    afterOrdinal: 0,
  });
  return checkedRestoreManifest(page, await dependencies.authority(), receipt);
}

/** Downloads every pack as a restore does, and works both hash chains out from what arrives. */
async function download(receipt: RestoreReceipt) {
  const { scope, items, transfer } = await readManifest(receipt);
  // The inventory chain starts from the source point and takes in the items one after another, so
  // their order is part of the result.
  let inventory = await hashOf('RecoveryInstallPointV1', scope.sourcePointId);
  for (const item of items) {
    let dependency = await hashOf('RecoveryPointV1', item.pointId);
    // Order counts here too: the native chain is hashed before the offline_v2 one, each from its
    // head back to the pack with no predecessor.
    for (const [source, head] of Object.entries({ native: item.nativeHead, offline_v2: item.offlineHead })) {
      for (let packId: string | null = head; packId; ) {
        const terms = { ordinal: item.ordinal, source, packId };
        const answer = await readCopy('readRestorePack', 'attendance_recovery_restore_pack_v1', receipt, terms);
        const { response } = await verifyRestorePack(answer, scope, item, digest, transfer);
        // One added space leaves the meaning of the JSON the same but not its text, and that must
        // be enough to have the pack refused.
        const changed = { ...response, plaintext: response.plaintext.replace('"version":1', '"version":1 ') };
        await expect(verifyRestorePack(changed, scope, item, digest, transfer)).rejects.toThrow(
          'recovery_restore_pack_invalid',
        );
        const pack = response.metadata;
        const range = [pack.fromSequence, pack.toSequence, pack.previousPackId, pack.baselineCompleteSequence];
        const seal = [pack.objectSha256, pack.keyVersion, scope.keys[0]!.fingerprint];
        dependency = await hashOf(dependency, source, packId, ...seal, ...range);
        packId = pack.previousPackId;
      }
    }
    const point = [item.ordinal, item.projectId, item.pointId, item.pointRevision];
    inventory = await hashOf(inventory, ...point, item.nativeHead, item.offlineHead, dependency, item.verifiedAt);
  }
  // The count guards against an empty manifest, for which no pack would have been checked.
  expect([items.length > 0, inventory]).toEqual([true, scope.sourceHash]);
  return restorePreparedCandidateHash(scope, digest);
}

test('a colleague is offered nothing of the copy and cannot ask for it, and no other key can sign for this phone', async () => {
  const [candidate] = (await client.list()).candidates;
  const { privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  const authority = await dependencies.authority();
  // Signs with a P-256 key of its own, while keyId is whatever the test claims.
  const forger = (keyId: string) =>
    createAttendanceRestoreClient({
      ...dependencies,
      authority: async () => ({
        ...authority,
        sign: async (text) => ({ keyId, signature: sign('sha256', Buffer.from(text), privateKey).toString('base64') }),
      }),
    });
  // A matching keyId passes signRestoreMessage, so here it is the signature itself that is
  // refused; the wrong keyId in the next case is stopped before anything is sent.
  await expect(forger(authority.installKeyId).list()).rejects.toThrow('recovery_signature_invalid');
  await expect(forger('another').list()).rejects.toThrow('recovery_install_key_changed');

  await attendanceRecoveryService.clearForLogout();
  signIn(world.newSession(ANDREI));
  expect(await client.list()).toEqual({ candidates: [], isDone: true, nextCursor: null });
  await expect(client.request(candidate!)).rejects.toThrow('recovery_restore_source_invalid');
});

test('a request is repeated under its id, and gives way to another only when it was rejected or cancelled', async () => {
  const [newest, older] = (await client.list()).candidates;
  const first = await client.request(newest!);
  // Both calls send the stored draft with its requestId, so they get the first receipt again.
  expect([await client.request(newest!), await client.resume()]).toEqual([first, first]);
  await expect(client.request(older!)).rejects.toThrow('recovery_restore_active');
  await expect(readManifest(first)).rejects.toThrow('recovery_restore_not_approved');
  await expect(client.transfer(first, 'a'.repeat(64))).rejects.toThrow('recovery_restore_not_approved');
  await decide(first, 'rejected');
  // The read inside decide has already stored the mark, so this one finds it.
  expect((await client.read()).draft).toMatchObject({ requestId: first.requestId, isRejected: true });

  const second = await client.request(older!);
  const approved = await decide(second, 'approved');
  // This receipt predates the approval, so its revision is out of date. The next cancel carries
  // another revision and thus replaces the stored cancellation with a new operation.
  await expect(client.cancel(second)).rejects.toThrow('recovery_restore_revision');
  const cancelled = await client.cancel(approved);
  expect([cancelled.status, await client.resume()]).toEqual(['cancelled', cancelled]);
  await expect(readManifest(cancelled)).rejects.toThrow('recovery_restore_not_approved');
});

test('an approved copy is served whole before and after its transfer, which happens once although its answer is lost', async () => {
  const approved = await decide(await client.request((await client.list()).candidates[0]!), 'approved');
  const hash = await download(approved);
  const lossy = createAttendanceRestoreClient({
    ...dependencies,
    remote: {
      ...dependencies.remote,
      // The mutation is carried out before its answer is thrown away, and by then the draft with
      // the transfer is already in the shared map.
      mutation: (...call) => dependencies.remote.mutation(...call).then(() => Promise.reject(new Error('lost'))),
    },
  });
  await expect(lossy.transfer(approved, hash)).rejects.toThrow('lost');

  const moved = await client.resume();
  expect(moved).toMatchObject({ revision: approved.revision + 1, transfer: { generation: 1, candidateHash: hash } });
  // The receipt from before the transfer still yields the stored terms, so the transfer is
  // repeated rather than refused.
  expect([await client.transfer(approved, hash), await download(moved)]).toEqual([moved, hash]);
  await expect(client.transfer(approved, 'b'.repeat(64))).rejects.toThrow('recovery_restore_transfer_conflict');
  await expect(client.cancel(moved)).rejects.toThrow('recovery_restore_transfer_pending');
  expect(world.backend().controls.listRecoveryCopies({ workerId: ION })).toMatchObject([
    { isRetired: false },
    { isRetired: true },
  ]);
});

test('a restore that is on the phone already stands in no other’s way, whatever the server says of it', async () => {
  const [candidate] = (await client.list()).candidates;
  const activated = createAttendanceRestoreClient({
    ...dependencies,
    // The query answer below would fail checkedReceipt, so the request can only succeed if the
    // status is not asked for.
    isActivated: async () => true,
    remote: { ...dependencies.remote, query: async () => ({ status: 'forgotten' }) },
  });
  // Depends on the transfer draft left by the test before; without it isActivated would not be
  // consulted.
  expect((await client.read()).draft?.transfer).toBeDefined();
  expect(await activated.request(candidate!)).toMatchObject({ status: 'requested' });
});
