/*
 * Checks how one table and its two companion keys survive interrupted writes, corrupt values, a
 * full disk and concurrent changes. Most cases follow one path: put raw copies into the simulated
 * store, start a database on them, then compare both the rows in memory and the keys left in
 * storage. Starting a second database on the same store stands for a restart of the app. The store
 * is shared by the tests, so it is emptied before each one and its faults are lifted after each
 * one.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { startDatabase } from './testing';

const KEY = '@offline_workers';
const [TEMP, BACKUP] = [`${KEY}_temp`, `${KEY}_backup`];
const ROWS = [{ id: 'a' }];
const OTHERS = [{ id: 'b' }];

beforeEach(async () => {
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  await keyValue.multiRemove(await keyValue.getAllKeys());
});

afterEach(() => phone.storage.setFaults([]));

type Copies = Record<string, unknown>;

/**
 * Strings go in as they are and everything else as JSON, so 'x' ends up as a value that cannot be
 * parsed.
 */
const write = async (copies: Copies) => {
  for (const [key, value] of Object.entries(copies)) {
    await keyValue.setItem(key, typeof value === 'string' ? value : JSON.stringify(value));
  }
};
/**
 * Keys that hold nothing are left out, so an expected `{}` means that the value and both
 * companions are gone. Text that does not look like JSON is returned raw, which lets corrupt
 * values be compared too.
 */
const readAll = async () => {
  const copies: Copies = {};
  for (const key of [KEY, TEMP, BACKUP]) {
    const text = await keyValue.getItem(key);
    if (text !== null) copies[key] = text.startsWith('[') || text.startsWith('{') ? JSON.parse(text) : text;
  }
  return copies;
};

// The copies mirror the steps of a write: temp, backup, main value, then removal of the
// companions. Main ROWS with temp OTHERS and no backup is a write that stopped after its first
// step, so ROWS count; main and temp both ROWS beside an older backup is one that lacked only the
// removal.
test.each<[string, Copies, found: unknown[], left: Copies]>([
  ['an unfinished first write', { [TEMP]: ROWS }, ROWS, { [KEY]: ROWS }],
  ['an unfinished write that is no table', { [TEMP]: [7] }, [], { [TEMP]: [7] }],
  ['such a write beside a backup', { [TEMP]: [7], [BACKUP]: ROWS }, [], {}],
  ['a write that had only begun', { [KEY]: ROWS, [TEMP]: OTHERS }, ROWS, { [KEY]: ROWS, [TEMP]: OTHERS }],
  ['a write that lacked its end', { [KEY]: ROWS, [TEMP]: ROWS, [BACKUP]: OTHERS }, ROWS, { [KEY]: ROWS }],
  ['a corrupt value with a backup', { [KEY]: 'x', [BACKUP]: ROWS }, ROWS, { [KEY]: ROWS }],
  ['a corrupt value with a corrupt backup', { [KEY]: 'x', [BACKUP]: 'y' }, [], { [KEY]: 'x' }],
  ['a value of another kind', { [KEY]: { id: 'a' } }, [], { [KEY]: { id: 'a' } }],
])('a start that finds %s', async (_, copies, found, left) => {
  await write(copies);
  const db = await startDatabase();
  expect(db.workersCache).toEqual(found);
  expect(await readAll()).toEqual(left);
});

test('the last good copy survives a full disk at the start and at the next write', async () => {
  await write({ [KEY]: 'x', [BACKUP]: ROWS });
  // The fault outlasts both starts and the insert, so the repair cannot succeed either and the
  // backup has to remain the last good copy.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full' }]);
  const db = await startDatabase();
  expect(db.workersCache).toEqual(ROWS);
  await expect(db.insertWorker({ convex_id: 'b', company_id: 'c', name: 'B' })).rejects.toThrow('full');
  expect((await startDatabase()).workersCache).toEqual(ROWS);
});

test.each<[string, Copies]>([
  ['a corrupt value', { [KEY]: 'x', [BACKUP]: ROWS }],
  ['a missing value', { [TEMP]: ROWS }],
])('a disk that has room for nothing but can delete keeps the last good copy beside %s', async (_, copies) => {
  await write(copies);
  // Only `setItem` is refused while removal still works. Taking the failed write back would thus
  // delete the companion that holds ROWS, and the last start would find nothing.
  const full = jest.spyOn(keyValue, 'setItem').mockRejectedValue(new Error('disk is full'));
  const db = await startDatabase();
  await expect(db.insertWorker({ convex_id: 'b', company_id: 'c', name: 'B' })).rejects.toThrow('full');
  full.mockRestore();
  expect((await startDatabase()).workersCache).toEqual(ROWS);
});

test('writes of one table land in the order in which they were asked for', async () => {
  const db = await startDatabase();
  // The middle call may fail, and its turn must still pass to the third. The final value is ROWS
  // with no companions left over.
  await Promise.all([
    db.saveToStorage(KEY, OTHERS),
    db.saveToStorage(KEY, undefined as never).catch(() => undefined),
    db.saveToStorage(KEY, ROWS),
  ]);
  expect(await readAll()).toEqual({ [KEY]: ROWS });
});

test.each([
  [{ a: 1 }, { a: 1 }],
  [[1], { empty: true }],
  [null, { empty: true }],
])('a stored record %j is read as %j', async (stored, found) => {
  await keyValue.setItem('record', JSON.stringify(stored));
  const db = await startDatabase();
  expect(await db.loadFromStorage('record', { empty: true })).toEqual(found);
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', effect: 'fail' }]);
  expect(await db.loadFromStorage('record', { empty: true })).toEqual({ empty: true });
});

test('a reload keeps what changed while it was reading', async () => {
  const db = await startDatabase();
  await db.queueSyncOperation('create', 'time_entries', 'first', {});
  await write({ '@offline_sync_queue': [{ id: 1, record_id: 'of another process' }] });
  // The reload is started but not awaited, so 'second' is queued while it is under way. 'first'
  // was in memory before the reload and is no longer stored, so it goes; 'second' is newer than
  // the reload and stays.
  const reloading = db.invalidateCache('sync_queue');
  await db.queueSyncOperation('create', 'time_entries', 'second', {});
  await reloading;
  expect(db.syncQueueCache.map(({ record_id }) => record_id)).toEqual(['of another process', 'second']);
  // A reload that cannot read must leave the two rows in memory as they are.
  phone.storage.setFaults([{ store: 'keyValue', operation: 'read', effect: 'fail' }]);
  await db.invalidateCache('sync_queue');
  expect(db.syncQueueCache).toHaveLength(2);
});
