/*
 * Exercises the control records in the ledger's meta table: the restore capture hold, the native
 * local-recovery record and the database epoch. Each test gets a fresh ledger and works through
 * the public functions, with plain SQL to see whether the tables accept writes. The records depend
 * on one another, which several tests rely on: a native record can be published only once the
 * epoch exists, and taking the hold withdraws it.
 */
import { crypto } from '#platform/crypto';
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '../../atomicTransaction';
import { readSchemaMeta, writeSchemaMeta } from '../schemaMeta';
import { openFreshLedger } from '../testing/freshLedger';
import {
  acquireRestoreCaptureHold,
  getOrCreateOfflineV2DatabaseEpoch,
  invalidateNativeLocalRecoveryTx,
  type LocalRecoveryChallenge,
  NATIVE_LOCAL_RECOVERY_KEY,
  openRestoreCaptureForActivationTx,
  parseLocalRecoveryChallenge,
  parseLocalRecoveryControl,
  publishNativeLocalRecoveryReadyTx,
  RESTORE_CAPTURE_HOLD_KEY,
  readRestoreCaptureHold,
  releaseRestoreCaptureHold,
  restoreCaptureScopeJson,
} from './index';

/**
 * The hash is 64 lower-case hex digits; the same digits in upper case are refused further down.
 */
const SCOPE = {
  companyId: 'company',
  workerId: 'worker',
  installKeyId: 'install',
  restoreId: 'restore',
  candidateHash: 'ab'.repeat(32),
};
/**
 * One differing member is enough to count as another holder.
 */
const OTHER_SCOPE = { ...SCOPE, restoreId: 'another' };
/**
 * Stands in for the caller's check that it is still current, and never objects.
 */
const accept = () => undefined;

let ledger: SqliteConnection;

beforeEach(async () => {
  ledger = await openFreshLedger();
  // Holds and challenges are accepted at this version only; the refusals below use '30'.
  await writeSchemaMeta(ledger, 'schema_version', '31');
});

afterEach(async () => {
  await ledger.close();
});

/**
 * Goes straight to the connection and past the module's functions, so it shows whether the tables
 * themselves refuse a write.
 */
const addSession = () =>
  ledger.run(`INSERT INTO sessions (session_id, company_id, worker_id, project_id, project_name, check_in_ts, status,
    created_at, updated_at) VALUES ('s', 'company', 'worker', 'p', 'P', 1, 'active_local', 1, 1)`);

describe('the restore capture hold', () => {
  test('freezes the ledger until the restore that took it lets go', async () => {
    await acquireRestoreCaptureHold(ledger, SCOPE, accept);
    // Taking the hold again with the same scope changes nothing and raises no error, so an
    // interrupted restore can simply repeat the call.
    await acquireRestoreCaptureHold(ledger, SCOPE, accept);
    expect(await readRestoreCaptureHold(ledger)).toEqual(SCOPE);
    await expect(addSession()).rejects.toThrow('attendance_restore_held');
    await expect(acquireRestoreCaptureHold(ledger, OTHER_SCOPE, accept)).rejects.toThrow('restore_hold_scope_changed');
    await expect(releaseRestoreCaptureHold(ledger, OTHER_SCOPE, accept)).rejects.toThrow('restore_hold_scope_changed');

    await releaseRestoreCaptureHold(ledger, SCOPE, accept);
    // Letting go twice is allowed as well.
    await releaseRestoreCaptureHold(ledger, SCOPE, accept);
    await addSession();
    // The session added a line earlier makes the ledger unfit as a restore target, although the
    // same scope held it before.
    await expect(acquireRestoreCaptureHold(ledger, SCOPE, accept)).rejects.toThrow('recovery_restore_target_not_empty');
    expect(await readRestoreCaptureHold(ledger)).toBeNull();
  });

  test('opens for the activation alone, and stands again after it', async () => {
    await acquireRestoreCaptureHold(ledger, SCOPE, accept);
    // `end` runs after the hold is closed again but still inside the transaction, so a rejection
    // there must undo both the session and the opening.
    const activate = (end: () => Promise<unknown>) =>
      runAtomicTransaction(ledger, 'activation', async () => {
        const close = await openRestoreCaptureForActivationTx(ledger, SCOPE);
        await addSession();
        await close();
        await end();
      });
    await expect(activate(() => Promise.reject(new Error('killed')))).rejects.toThrow('killed');
    expect(await ledger.all('SELECT * FROM sessions')).toEqual([]);
    expect(await readRestoreCaptureHold(ledger)).toEqual(SCOPE);

    await activate(async () => undefined);
    expect(await ledger.all('SELECT * FROM sessions')).toHaveLength(1);
    // After a successful activation the hold is back in force, and it covers deletes as well as
    // inserts.
    await expect(ledger.run('DELETE FROM sessions')).rejects.toThrow('attendance_restore_held');
  });

  // The expected code, what to do to the ledger beforehand, and which members of the scope to
  // change. Codes repeat, so the test title adds the index of the case.
  const refusals: [code: string, prepare: () => Promise<unknown>, scope?: object][] = [
    ['restore_hold_scope_invalid', async () => undefined, { workerId: ' ' }],
    ['restore_hold_scope_invalid', async () => undefined, { candidateHash: 'AB'.repeat(32) }],
    ['recovery_restore_target_invalid', () => writeSchemaMeta(ledger, 'schema_version', '30')],
    ['recovery_restore_target_invalid', () => ledger.exec('CREATE TABLE restore_jobs_v1 (id)')],
    [
      'recovery_restore_target_not_empty',
      () => writeSchemaMeta(ledger, 'offline_v2_quarantine_recovery_required', '1'),
    ],
    [
      'recovery_restore_target_not_empty',
      () =>
        ledger.exec(`INSERT INTO operation_journal_v2 (operation_id, aggregate_type, aggregate_id, stage, outcome,
          created_at) VALUES ('o', 'outbox', 'x', 's', 'info', 1)`),
    ],
  ];

  test.each(refusals)('is refused with "%s": %#', async (code, prepare, scope = {}) => {
    await prepare();
    await expect(acquireRestoreCaptureHold(ledger, { ...SCOPE, ...scope }, accept)).rejects.toThrow(code);
    // A refusal must leave no trace of a hold behind.
    expect(await readSchemaMeta(ledger, RESTORE_CAPTURE_HOLD_KEY)).toBeNull();
  });

  test('is undone when its caller is no longer current at the end', async () => {
    // The check passes at first and fails when asked again, so whatever was written in between has
    // to be rolled back.
    const check = jest.fn().mockReturnValueOnce(undefined).mockRejectedValueOnce(new Error('owner changed'));
    await expect(acquireRestoreCaptureHold(ledger, SCOPE, check)).rejects.toThrow('owner changed');
    expect(await readRestoreCaptureHold(ledger)).toBeNull();
  });

  // The stored text must match exactly, not just in meaning: the first case has the right members
  // with `version` last instead of in its place, and the blanks of the last case would still parse
  // as JSON.
  test.each([
    ['another order', JSON.stringify({ ...SCOPE, version: 1 })],
    ['one member more', restoreCaptureScopeJson(SCOPE).replace('}', ',"more":1}')],
    ['no JSON', '{'],
    ['too many bytes', `${restoreCaptureScopeJson(SCOPE)}${' '.repeat(4096)}`],
  ])('that was stored with %s is corrupt', async (_, text) => {
    await writeSchemaMeta(ledger, RESTORE_CAPTURE_HOLD_KEY, text);
    await expect(readRestoreCaptureHold(ledger)).rejects.toThrow('restore_hold_corrupt');
  });
});

describe('the native local-recovery record', () => {
  // A complete challenge for generation 1. The native epoch mixes upper and lower case on purpose,
  // since both are accepted there.
  const FIRST: LocalRecoveryChallenge = {
    version: 1,
    lineageId: '1a'.repeat(16),
    generation: 1,
    nativeDatabaseEpoch: '0A1b2c3d-0000-4000-8000-00000000000f',
    companyId: 'company',
    workerId: 'worker',
    sessionGeneration: 0,
    nativeContextRevision: 1,
    ledgerEpoch: 'epoch',
    ledgerFileIdentity: 'file',
    schemaVersion: 31,
    challenge: 'c0'.repeat(16),
    expectedPriorRecordHash: '',
  };

  const stored = () => readSchemaMeta(ledger, NATIVE_LOCAL_RECOVERY_KEY);
  // Names the record it means to replace by the hash of its text, or of a fixed text when none is
  // stored. `changes` is spread last, so a test can override any member, that hash included.
  const publish = async (changes: Partial<LocalRecoveryChallenge> = {}) => {
    const prior = (await stored()) ?? 'ios_native_local_recovery_absent_v1';
    const expectedPriorRecordHash = `sha256:${await crypto.sha256(prior)}`;
    await publishNativeLocalRecoveryReadyTx(ledger, { ...FIRST, expectedPriorRecordHash, ...changes }, accept);
    return parseLocalRecoveryControl((await stored()) as string);
  };

  test('vouches for the ledger, generation by generation', async () => {
    // Refused because the ledger has no epoch yet; the next line creates the one that FIRST names.
    await expect(publish()).rejects.toThrow('native_local_recovery_invalid');
    await getOrCreateOfflineV2DatabaseEpoch(ledger, { randomId: () => 'epoch' });
    // The first record has to be generation 1.
    await expect(publish({ generation: 2 })).rejects.toThrow('native_local_recovery_invalid');
    expect(await publish()).toMatchObject({ state: 'ready', generation: 1, proofNonce: FIRST.challenge });
    // A new challenge for an unchanged binding keeps its generation, whereas a changed
    // `sessionGeneration` is taken only together with generation 2.
    expect(await publish({ challenge: 'd1'.repeat(16) })).toMatchObject({ generation: 1 });
    await expect(publish({ sessionGeneration: 5 })).rejects.toThrow('native_local_recovery_invalid');
    expect(await publish({ sessionGeneration: 5, generation: 2 })).toMatchObject({ generation: 2 });
    // The generation would be the right successor of 2, but the lineage may not change.
    await expect(publish({ lineageId: '2b'.repeat(16), generation: 3 })).rejects.toThrow(
      'native_local_recovery_invalid',
    );

    await invalidateNativeLocalRecoveryTx(ledger, 'logout');
    // Withdrawing counts as a generation of its own, so 2 becomes 3. A second withdrawal leaves
    // the text as it is, with the first reason, and the next publication must therefore be 4.
    const held = (await stored()) as string;
    expect(JSON.parse(held)).toMatchObject({ state: 'held', generation: 3 });
    expect(held).toMatch(/"reason":"logout"}$/);
    await invalidateNativeLocalRecoveryTx(ledger, 'startup');
    expect(await stored()).toBe(held);
    expect(await publish({ sessionGeneration: 5, generation: 4 })).toMatchObject({ state: 'ready', generation: 4 });
  });

  test('is withdrawn when a restore takes the ledger, and not when that fails', async () => {
    await getOrCreateOfflineV2DatabaseEpoch(ledger, { randomId: () => 'epoch' });
    await publish();
    // The failing second check undoes the withdrawal together with the hold, so the record is
    // still ready.
    const check = jest.fn().mockReturnValueOnce(undefined).mockRejectedValueOnce(new Error('owner changed'));
    await expect(acquireRestoreCaptureHold(ledger, SCOPE, check)).rejects.toThrow('owner changed');
    expect(await stored()).toContain('"state":"ready"');
    await acquireRestoreCaptureHold(ledger, SCOPE, accept);
    expect(await stored()).toContain('"reason":"restore"');
    // Withdrawing generation 1 made it 2, so 3 would be next; it is the standing hold that forbids
    // publishing.
    await expect(publish({ generation: 3 })).rejects.toThrow('native_local_recovery_invalid');
  });

  // Each case breaks one rule. 'é' takes two bytes, so 257 of them make 514, over the limit of
  // 512, and 129 letters are one more than an epoch may have. A `workerId` of undefined still
  // exists as a key, so the rule for its value has to refuse it.
  test.each([
    ['a member too many', { more: 1 }],
    ['an epoch too long', { ledgerEpoch: 'e'.repeat(129) }],
    ['another schema', { schemaVersion: 30 }],
    ['a line feed in a name', { companyId: 'a\nb' }],
    ['a name of too many bytes', { companyId: 'é'.repeat(257) }],
    ['half a character', { workerId: '\ud83d' }],
    ['a fraction', { generation: 1.5 }],
    ['a missing member', { workerId: undefined }],
  ])('takes no challenge with %s', (_, changes) => {
    // Must pass unchanged first; otherwise a refusal would not prove that the change caused it.
    const sound = { ...FIRST, expectedPriorRecordHash: `sha256:${'0'.repeat(64)}` };
    expect(parseLocalRecoveryChallenge(sound)).toEqual(sound);
    expect(() => parseLocalRecoveryChallenge({ ...sound, ...changes })).toThrow('native_local_recovery_invalid');
  });

  test('has at most 8192 bytes', () => {
    // Both members belong to a challenge alone and would be too many in a control record.
    const { challenge, expectedPriorRecordHash, ...binding } = FIRST;
    const text = JSON.stringify({ ...binding, state: 'held', reason: 'quarantine' });
    // JSON ignores trailing blanks, so the two texts differ only in length: 8192 bytes pass and
    // 8193 do not.
    expect(parseLocalRecoveryControl(text.padEnd(8192))).toMatchObject({ reason: 'quarantine' });
    expect(() => parseLocalRecoveryControl(text.padEnd(8193))).toThrow('native_local_recovery_invalid');
  });
});

// The blank in 'not sound' makes it invalid, and since 'first' is accepted afterwards, the failed
// attempt stored nothing. From then on the offered id is ignored.
test('a file keeps its epoch for life', async () => {
  await expect(getOrCreateOfflineV2DatabaseEpoch(ledger, { randomId: () => 'not sound' })).rejects.toThrow(
    'recovery_epoch_invalid',
  );
  expect(await getOrCreateOfflineV2DatabaseEpoch(ledger, { randomId: () => 'first' })).toBe('first');
  expect(await getOrCreateOfflineV2DatabaseEpoch(ledger, { randomId: () => 'second' })).toBe('first');
});
