/*
 * Tests the intent store against a fresh ledger for each test: who wins when two writers meet,
 * which stored texts count as the same intent, and which intents and keys are refused. Some tests
 * write raw text past the store, to see how it treats what it would not have written itself.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { readSchemaMeta, writeSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { openFreshLedger } from '@/database/offlineV2/testing/freshLedger';
import type { RestoreDraft } from '@/services/recovery/formats';
import { createRecoveryRestoreIntentStore } from './intentStore';

const KEY = 'recovery_restore_intent_v1:["company","worker","install"]';
const HASH = 'ab'.repeat(32);
const candidate = { pointId: HASH, revision: 1, inventoryHash: HASH, projectCount: 2, capturedAt: 5, verifiedAt: 6 };
const asked: RestoreDraft = { requestId: 'request-0001', candidate };
const cancelled: RestoreDraft = {
  ...asked,
  cancellation: { operationId: 'cancel-00001', restoreId: 'restore', expectedRevision: 1 },
};
const moved: RestoreDraft = {
  ...asked,
  transfer: {
    operationId: 'transfer-001',
    restoreId: 'restore',
    expectedRevision: 2,
    expectedGeneration: 0,
    candidateHash: HASH,
  },
};

let ledger: SqliteConnection;
let store: ReturnType<typeof createRecoveryRestoreIntentStore>;

beforeEach(async () => {
  ledger = await openFreshLedger();
  store = createRecoveryRestoreIntentStore(ledger);
});
afterEach(() => ledger.close());

test('of two writers that start from the same intent, one wins', async () => {
  expect(await store.read(KEY)).toBeNull();
  // Both writers expect an empty record. The one that comes second finds the first one's intent in
  // its transaction, returns false and writes nothing.
  expect(await Promise.all([store.compareAndSet(KEY, null, asked), store.compareAndSet(KEY, null, moved)])).toEqual([
    true,
    false,
  ]);
  expect(await Promise.all([cancelled, moved].map((next) => store.compareAndSet(KEY, asked, next)))).toEqual([
    true,
    false,
  ]);
  expect(await store.read(KEY)).toEqual(cancelled);
});

test('an intent is the same in whatever order its members were written, and keeps no others', async () => {
  const { requestId, transfer } = moved;
  // The members stand in another order than the store writes them, and the note is unknown to it.
  // The compareAndSet below still succeeds, because both sides are brought to one form before they
  // are compared.
  await writeSchemaMeta(ledger, KEY, JSON.stringify({ transfer, note: 'old', candidate, requestId }));
  expect(await store.read(KEY)).toEqual(moved);
  expect(await store.compareAndSet(KEY, moved, asked)).toBe(true);
});

test('what is no sound intent is neither written nor overwritten', async () => {
  const both = { ...cancelled, ...moved };
  await expect(store.compareAndSet(KEY, null, both)).rejects.toThrow('recovery_restore_local_invalid');
  // Three kinds of damage: text that is no JSON, an intent with both a cancellation and a
  // transfer, and a sound intent padded with spaces to 8193 characters. The padding would still
  // parse, so only the limit of 8192 refuses it.
  for (const stored of ['{', JSON.stringify(both), JSON.stringify(asked).padEnd(8193)]) {
    await writeSchemaMeta(ledger, KEY, stored);
    await expect(store.read(KEY)).rejects.toThrow('recovery_restore_local_invalid');
    await expect(store.compareAndSet(KEY, null, asked)).rejects.toThrow('recovery_restore_local_invalid');
    // The refused write must leave the damaged text exactly as it was.
    expect(await readSchemaMeta(ledger, KEY)).toBe(stored);
  }
});

// The key with a space still parses to the same three ids, so it is refused for its spelling
// alone. The key with the endless id stays well under the 2048 characters of a whole key, so there
// it is the id that is refused.
test.each([
  ['of another record', KEY.replace('recovery', 'other')],
  ['with a space', KEY.replace(',', ', ')],
  ['of four ids', KEY.replace(']', ',"fourth"]')],
  ['with an empty id', KEY.replace('worker', '')],
  ['with an endless id', KEY.replace('worker', 'w'.repeat(257))],
])('a key %s is refused', async (_, key) => {
  await expect(store.read(key)).rejects.toThrow('recovery_restore_local_key');
  await expect(store.compareAndSet(key, null, asked)).rejects.toThrow('recovery_restore_local_key');
});
