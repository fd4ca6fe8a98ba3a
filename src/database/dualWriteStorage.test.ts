/*
 * Checks DualWriteStorage on a simulated phone whose stores can be told to fail. Tests compare
 * what the storage answers with what each place holds, read directly. One key is critical and has
 * a backup file as well, the other lives in two places only. The stores outlast a single test, so
 * both keys are removed before each one and faults are cleared after it.
 */
import { phone } from '@simulator/testing/phone';
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { DualWriteStorage, simpleHash } from './dualWriteStorage';
import { mmkvStorage } from './mmkvStorage';

const CRITICAL = '@time_tracking_active_session';
const OTHER = 'other';

/**
 * Must build the same path as the storage does, since tests plant and read backup files behind its
 * back.
 */
const fileOf = (key: string) => `${files.documentsDirectory()}critical_backup/${encodeURIComponent(key)}.json`;
const readFile = async (key: string) => ((await files.exists(fileOf(key))) ? files.readText(fileOf(key)) : null);
/** What adapter, key-value store and file hold. */
const copiesOf = (key: string) => Promise.all([mmkvStorage.getItem(key), keyValue.getItem(key), readFile(key)]);

const ADAPTER: StorageFault = { store: 'keyValue', operation: 'write', matching: '@mmkv', effect: 'fail' };
const KEY_VALUE: StorageFault = { store: 'keyValue', operation: 'write', effect: 'fail' };
const FILE: StorageFault = { store: 'files', operation: 'write', effect: 'full' };

let storage: DualWriteStorage;

beforeEach(async () => {
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  storage = new DualWriteStorage();
  await storage.initialize();
  await storage.removeItem(CRITICAL);
  await storage.removeItem(OTHER);
});

afterEach(() => phone.storage.setFaults([]));

// The longest text overflows 32 bits on the way and ends up negative, which shows as a leading
// minus.
test.each([
  ['', '0'],
  ['abc', '22ci'],
  ['abcdefg', '-jy70d8'],
])('the hash of "%s" is %s', (text, hash) => {
  expect(simpleHash(text)).toBe(hash);
});

test('a value is found in the last place that has it, and then in all before it', async () => {
  await files.writeText(fileOf(CRITICAL), 'from the file');
  expect(await storage.getItem(CRITICAL)).toBe('from the file');
  expect(await copiesOf(CRITICAL)).toEqual(['from the file', 'from the file', 'from the file']);
  // An empty text is a value and not a gap, so it is found and copied as well. The file stays
  // missing, since copies go only to places asked before the one that answered.
  await keyValue.setItem(OTHER, '');
  expect(await storage.getItem(OTHER)).toBe('');
  expect(await copiesOf(OTHER)).toEqual(['', '', null]);
  expect(await storage.getItem('unknown')).toBeNull();
});

// One place that takes the new value is enough for acceptance. If none does, the write rejects and
// the old value stays readable.
test.each<[string, string, StorageFault[], boolean]>([
  ['the adapter', CRITICAL, [ADAPTER], true],
  ['everything but the file', CRITICAL, [KEY_VALUE], true],
  ['every place', CRITICAL, [KEY_VALUE, FILE], false],
  ['both places of another key', OTHER, [KEY_VALUE], false],
])('when %s fails, the last accepted value is the answer', async (_, key, faults, isAccepted) => {
  await storage.setItem(key, 'old');
  phone.storage.setFaults(faults);
  const writing = storage.setItem(key, 'new');
  if (isAccepted) await writing;
  else await expect(writing).rejects.toThrow(`All storage writes failed for ${key}`);
  expect(await storage.getItem(key)).toBe(isAccepted ? 'new' : 'old');
  phone.storage.setFaults([]);
  // Asked again once the stores work, because a place that still holds "old" could now answer
  // first.
  expect(await storage.getItem(key)).toBe(isAccepted ? 'new' : 'old');
});

test('a removed value does not come back from a place that would not let go of it', async () => {
  await storage.setItem(CRITICAL, 'closed session');
  phone.storage.setFaults([ADAPTER]);
  await storage.removeItem(CRITICAL);
  expect(await storage.getItem(CRITICAL)).toBeNull();
  phone.storage.setFaults([]);
  // The adapter can be read and written again, yet its leftover text is still passed over.
  expect(await storage.getItem(CRITICAL)).toBeNull();
  // A successful write makes the adapter count again, and all three places agree.
  await storage.setItem(CRITICAL, 'next session');
  expect(await copiesOf(CRITICAL)).toEqual(['next session', 'next session', 'next session']);
});

test('a value is whole when it fits its hash, or has none', async () => {
  await storage.setItem(OTHER, 'text');
  expect(await storage.verifyIntegrity(OTHER)).toBe(true);
  await storage.storeIntegrityHash(OTHER, 'text');
  expect(await storage.verifyIntegrity(OTHER)).toBe(true);
  // Only the adapter's copy changes. It is asked first, so its text no longer fits the stored
  // hash.
  await mmkvStorage.setItem(OTHER, 'changed');
  expect(await storage.verifyIntegrity(OTHER)).toBe(false);
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', matching: 'hash', effect: 'fail' }]);
  expect(await storage.verifyIntegrity(OTHER)).toBe(false);
});
