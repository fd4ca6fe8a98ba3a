/*
 * Checks the three layers of the local recovery agreement: the failure codes, the answer after a
 * configuration, and the readiness class on a real ledger client with a faked native side. The
 * selection module is mocked, so the configuration tests choose the native port through
 * mockNative, while the ledger tests hand their fake to the class directly. The ledger tests share
 * one database client and one owner variable, which are put back before each test.
 */
import { crypto } from '#platform/crypto';
import { OfflineV2SqliteClient } from '@/database/offlineV2/client';
import { NATIVE_LOCAL_RECOVERY_KEY, RECOVERY_DATABASE_EPOCH_KEY } from '@/database/offlineV2/controlRecords';
import { OFFLINE_V2_SCHEMA_VERSION } from '@/database/offlineV2/schema';
import { readSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { qualifyIOSLocalRecoveryAfterConfiguration } from '.';
import { localRecoveryFailureCode } from './failureCode';
import { IOSLocalRecoveryReadiness } from './readiness';
import type { IOSLocalRecoveryNativePort } from './selection';

/**
 * Read only when the mocked function is called, so each test can set its own port after the
 * modules have loaded.
 */
let mockNative: IOSLocalRecoveryNativePort | undefined;
jest.mock('./selection', () => ({
  getIOSLocalRecoveryNativePort: () => mockNative,
  getIOSLocalRecoveryLifecycle: () => undefined,
}));

const CHALLENGE = 'ab'.repeat(16);
/**
 * The revision has the exact form that the receipt check wants: 'sha256:' and 64 lower-case hex
 * digits, here '0f' 32 times.
 */
const RECEIPT = { version: 1, state: 'ready', alreadyCommitted: false, revision: `sha256:${'0f'.repeat(32)}` };

// A fifth part, or a detail from another family, spoils a native code that is otherwise well
// formed. The last row shows that a free message does not reach the report.
it.each<[unknown, string]>([
  [undefined, 'not_attempted'],
  [new Error('existing_connection_restore_held'), 'existing_connection_restore_held'],
  [{ message: 'x', code: 'key_invalid' }, 'key_invalid'],
  [{ code: 'ERR_IOS_LOCAL_RECOVERY_UNCONFIRMED' }, 'native_rejected'],
  [{ code: 'ERR_IOS_LOCAL_RECOVERY:open:storage:busy' }, 'native/open/storage/busy'],
  [{ code: 'ERR_IOS_LOCAL_RECOVERY:open:storage:busy:5' }, 'unclassified'],
  [{ code: 'ERR_IOS_LOCAL_RECOVERY:open:keychain:busy' }, 'unclassified'],
  [new Error('/private/path of a worker'), 'unclassified'],
])('reports %j by a code', (failure, code) => {
  expect(localRecoveryFailureCode(failure)).toBe(code);
});

describe('after a configuration', () => {
  const reported = jest.spyOn(releaseRuntimeEvidenceService, 'append').mockResolvedValue();
  const selected = { localRecoveryIntegrationSelected: true, localRecoveryRequiresCanonicalInvalidation: false };

  beforeEach(() => {
    mockNative = undefined;
    reported.mockClear();
  });

  it('passes the answer on where the core takes no part', async () => {
    const answer = { configured: true, localRecoveryState: 'odd' };
    // toBe asks for the very same object, so even the odd recovery state must come through
    // untouched.
    expect(await qualifyIOSLocalRecoveryAfterConfiguration(answer)).toBe(answer);
  });

  // Each row stops one step later. The first lacks the selection flag and fails before a readiness
  // object exists. The second is not configured, so it goes to the invalidation, where the port
  // below does not confirm. The third needs no invalidation and fails at the check of the owner.
  it.each<[string, object, string, string, string]>([
    ['not selected', { configured: true }, 'qualification_unavailable', 'configuration_contract', 'not_attempted'],
    [
      'latched in vain',
      selected,
      'qualification_unavailable',
      'native_invalidation',
      'native_local_recovery_latch_unavailable',
    ],
    [
      'nobody signed in',
      { ...selected, configured: true },
      'qualification_unavailable',
      'owner_validation',
      'native_local_recovery_owner_changed',
    ],
  ])('holds: %s', async (_case, answer, reason, stage, failureCode) => {
    // An empty answer lacks held: true, which is what makes the latch count as unavailable.
    mockNative = { willChange: async () => ({}) } as unknown as IOSLocalRecoveryNativePort;
    expect(await qualifyIOSLocalRecoveryAfterConfiguration({ ...answer })).toEqual({
      ...answer,
      localRecoveryState: 'held',
      localRecoveryReason: reason,
    });
    expect(reported).toHaveBeenCalledWith(expect.objectContaining({ stage, reason, failureCode }));
  });
});

describe('on a ledger', () => {
  const client = new OfflineV2SqliteClient({ requireExistingDatabaseForStoredKey: true });
  // Replaced, not mutated, when a test changes the session, since readiness compares the owner it
  // captured at the start with a later one.
  let owner = { companyId: 'firma-1', workerId: 'ana', sessionGeneration: 1 };
  // A missing record reads as null, because the text 'null' is parsed in its place.
  const record = async () =>
    JSON.parse((await readSchemaMeta(await client.getDb(), NATIVE_LOCAL_RECOVERY_KEY)) ?? 'null');

  /** The native side, as it answers when all is well. */
  const native = {
    begin: jest.fn(async (signedIn: object) => ({
      version: 1,
      lineageId: 'cd'.repeat(16),
      generation: 1,
      nativeDatabaseEpoch: '00000000-0000-4000-8000-000000000000',
      sessionGeneration: 3,
      nativeContextRevision: 1,
      ledgerEpoch: await readSchemaMeta(await client.getDb(), RECOVERY_DATABASE_EPOCH_KEY),
      ledgerFileIdentity: 'file-1',
      schemaVersion: OFFLINE_V2_SCHEMA_VERSION,
      ...signedIn,
      challenge: CHALLENGE,
      expectedPriorRecordHash: `sha256:${await crypto.sha256('ios_native_local_recovery_absent_v1')}`,
    })),
    complete: jest.fn(async () => RECEIPT as object),
    cancel: jest.fn(async () => undefined),
    willChange: jest.fn(async () => ({ held: true })),
  };
  const readiness = () => new IOSLocalRecoveryReadiness(native, client, () => owner);

  beforeEach(async () => {
    owner = { companyId: 'firma-1', workerId: 'ana', sessionGeneration: 1 };
    // The fake begin states the hash for an absent prior record, so a record left by an earlier
    // test would contradict it.
    await (await client.getDb()).run('DELETE FROM schema_meta WHERE key = ?', [NATIVE_LOCAL_RECOVERY_KEY]);
    jest.clearAllMocks();
  });
  afterAll(() => client.destroy());

  it('agrees with the native side, and takes it back', async () => {
    expect(await readiness().qualifyExistingLedger()).toEqual(RECEIPT);
    expect(await record()).toMatchObject({ state: 'ready', proofNonce: CHALLENGE, workerId: 'ana' });
    await readiness().invalidateExistingLedger('owner_change');
    // Generation 2 is one above the generation 1 that the fake begin handed out.
    expect(await record()).toMatchObject({ state: 'held', reason: 'owner_change', generation: 2 });
  });

  // Upper case breaks the pattern of the revision, so the first receipt fails at validation. In
  // the second row the receipt is good, but the session changes while the native side completes,
  // which only the check after that call can notice.
  it.each<[string, () => void, string]>([
    [
      'a damaged receipt',
      () => native.complete.mockResolvedValueOnce({ ...RECEIPT, revision: RECEIPT.revision.toUpperCase() }),
      'native_local_recovery_receipt_invalid',
    ],
    [
      'another session',
      () =>
        native.complete.mockImplementationOnce(async () => {
          owner = { ...owner, sessionGeneration: 2 };
          return RECEIPT;
        }),
      'native_local_recovery_owner_changed',
    ],
  ])('agrees to nothing with %s', async (_case, arrange, message) => {
    arrange();
    await expect(readiness().qualifyExistingLedger()).rejects.toThrow(message);
    // By then the challenge was issued, so it has to be given back although complete was already
    // called.
    expect(native.cancel).toHaveBeenCalledWith({ challenge: CHALLENGE });
  });

  it('drops what still waits when the ledger changes', async () => {
    const first = readiness().qualifyExistingLedger();
    const second = readiness().qualifyExistingLedger();
    // The epoch changes synchronously inside this call, before its first await, so both
    // qualifications started above belong to the old one.
    await readiness().willChange('logout');
    const outcomes = await Promise.allSettled([first, second]);
    const invalidated = expect.objectContaining({ message: 'native_local_recovery_qualification_invalidated' });
    expect(outcomes).toEqual([
      { status: 'rejected', reason: invalidated },
      { status: 'rejected', reason: invalidated },
    ]);
    // The second qualification is refused when its turn comes and does not reach begin. The first
    // may have called it or not, depending on when the change caught it.
    expect(native.begin.mock.calls.length).toBeLessThan(2);
    // willChange alone writes nothing to the ledger, and neither qualification got as far as
    // publishing a ready record.
    expect(await record()).toBeNull();
  });
});
