/*
 * Runs the quantities store against an encrypted SQLite file in a temporary folder, through the
 * same opener and client classes that the code under test uses. One client and one store serve all
 * the tests, so they share a connection, and the outbox table is emptied before each test. Where
 * order or waiting matters, the tests pass their own small times instead of reading the clock.
 * What one test changes outside the outbox it has to put back itself.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { MobileAgentV1EncryptedDatabaseOpener } from '@/database/encryptedDatabaseOpener';
import {
  WORKSITE_QUANTITIES_ENCRYPTION_PROFILE,
  WORKSITE_QUANTITIES_V1_DB_NAME,
  WorksiteQuantitiesV1SqliteClient,
} from '@/database/worksiteQuantities/client';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { storageOf } from '@/platform/node/storageOf';
import { MAX_PENDING_QUANTITIES, type QuantityInput, WorksiteQuantitiesStore } from './worksiteQuantitiesStore';

/**
 * Both chiefs belong to one company, so a test that tells them apart shows that the worker's id
 * counts too.
 */
const VASILE = { companyId: 'firma', workerId: 'vasile' };
const DANA = { companyId: 'firma', workerId: 'dana' };
/**
 * The note of two blanks is deliberate: it has to come back as null.
 */
const CONCRETE: QuantityInput = {
  projectId: 'bloc',
  projectName: 'Bloc',
  lineCode: '01.06',
  lineLabel: '01.06 · Beton',
  unitLabel: 'mc',
  unitMultiplier: 1,
  dayKey: '2026-06-15',
  quantityDeltaMilli: 12_500,
  note: '  ',
  photoUris: [],
};

const folder = newTemporaryPhoneFolder();
const opener = new MobileAgentV1EncryptedDatabaseOpener(
  () => storageOf(folder),
  WORKSITE_QUANTITIES_ENCRYPTION_PROFILE,
);
/**
 * The spy still lets the real opening happen and only counts the calls.
 */
const open = jest.spyOn(opener, 'open');
const client = new WorksiteQuantitiesV1SqliteClient(opener);
const store = new WorksiteQuantitiesStore(client);
const keysOf = (rows: { operationKey: string }[]) => rows.map(({ operationKey }) => operationKey);

// The version in the meta table is not reset here, nor are cached lines.
beforeEach(async () => (await client.getDb()).exec('DELETE FROM quantity_outbox_v1'));
afterAll(async () => (await client.getDb()).close());

test('callers share one opening of a file that nobody reads without its key', async () => {
  await store.enqueue(VASILE, 'operation-1', CONCRETE);
  expect(await client.getDb()).toBe(await client.getDb());
  // The count covers the whole life of the shared client so far. It is one although the saving and
  // both calls above each asked for a connection.
  expect(open).toHaveBeenCalledTimes(1);
  const file = join(folder, 'databases', WORKSITE_QUANTITIES_V1_DB_NAME);
  // Fresh pages may stand in the write-ahead file alone, so both files are searched. Reading as
  // latin1 turns each byte into one character, which lets a pattern search binary data.
  const bytes = [file, `${file}-wal`].map((path) => readFileSync(path, 'latin1')).join('');
  // An unencrypted SQLite file begins with the first of these texts; the other two are the table's
  // name and the line code that was just saved.
  expect(bytes).not.toMatch(/SQLite format 3|quantity_outbox|01\.06/);
});

test.each([
  ['2', 'newer than this app; OTA downgrade blocked'],
  ['abc', null],
])('a file of version "%s" opens unless it is a later one', async (version, failure) => {
  const db = await client.getDb();
  const setVersion = (value: string) => db.run('UPDATE worksite_quantities_meta_v1 SET value = ?', [value]);
  await setVersion(version);
  // The shared client already holds its connection, so only a new client goes through the version
  // check again.
  const another = new WorksiteQuantitiesV1SqliteClient(opener).getDb();
  if (failure) await expect(another).rejects.toThrow(failure);
  else await (await another).close();
  // A refused file keeps its "2", while the unreadable "abc" has been rewritten to "1".
  expect(await db.first('SELECT value FROM worksite_quantities_meta_v1')).toEqual({ value: failure ? version : '1' });
  // The meta row outlives this test, and later openings would meet whatever was left in it.
  await setVersion('1');
});

test('a repeated key changes nothing, and is no other chief’s', async () => {
  // The multiplier 2.5 is rounded to 3, and two photos give two empty places for storage ids.
  const first = await store.enqueue(VASILE, 'operation-1', { ...CONCRETE, unitMultiplier: 2.5, photoUris: ['a', 'b'] });
  expect(first).toMatchObject({
    created: true,
    row: { note: null, unitMultiplier: 3, photoStorageIds: [null, null], state: 'pending', attemptCount: 0 },
  });
  await store.markSent('operation-1', { entryId: 'e1', recordedAt: 7 });
  // This input has no photos and another multiplier, yet the answer is the first row as it stands
  // by now, already sent.
  const repeated = await store.enqueue(VASILE, 'operation-1', CONCRETE);
  expect(repeated).toMatchObject({ created: false, row: { state: 'sent', serverEntryId: 'e1', serverRecordedAt: 7 } });
  // Keys are looked up without regard to the owner, so Dana's saving meets Vasile's row and fails
  // instead of making a second one.
  await expect(store.enqueue(DANA, 'operation-1', CONCRETE)).rejects.toThrow(/^quantity_key_collision$/);
});

// Each case lies just outside a limit: six photos where five may be, a key of seven characters
// where eight are needed, and a quantity that is zero or not whole.
test.each<[string, Partial<QuantityInput>, string?]>([
  ['quantity_invalid', { quantityDeltaMilli: 0 }],
  ['quantity_invalid', { quantityDeltaMilli: 0.5 }],
  ['quantity_too_many_photos', { photoUris: ['', '', '', '', '', ''] }],
  ['quantity_key_invalid', {}, 'seven77'],
])('"%s": %j is refused', async (code, changes, key = 'operation-1') => {
  await expect(store.enqueue(VASILE, key, { ...CONCRETE, ...changes })).rejects.toThrow(code);
});

test('only waiting quantities fill the queue, also when many are saved at once', async () => {
  // None of the 501 savings is awaited before the next starts. If counting and inserting were not
  // one queued write, several could see the same free place and pass the limit.
  const saved = Array.from({ length: MAX_PENDING_QUANTITIES + 1 }, (_, n) =>
    store.enqueue(VASILE, `operation-${n}`, CONCRETE),
  );
  const outcomes = await Promise.allSettled(saved);
  expect(outcomes.filter(({ status }) => status === 'rejected')).toEqual([
    { status: 'rejected', reason: new Error('quantity_queue_full') },
  ]);
  // A refusal frees a place: 500 waiting become 499, and the next saving fits again.
  await store.markRejected('operation-0', 'code', 'x'.repeat(400));
  expect(await store.countPending(VASILE)).toBe(MAX_PENDING_QUANTITIES - 1);
  await store.enqueue(VASILE, 'one-more', CONCRETE);
});

test('a quantity that failed is ready when its time has come, oldest first', async () => {
  // The index serves as the time of saving, so the three rows are created at 0, 1 and 2.
  for (const [at, key] of ['operation-1', 'operation-2', 'operation-3'].entries()) {
    await store.enqueue(VASILE, key, CONCRETE, at);
  }
  // Saved at 0 like the oldest of Vasile's, this row would show up in his lists if the owner were
  // not checked.
  await store.enqueue(DANA, 'operation-4', CONCRETE, 0);
  await store.markRetry('operation-1', 'network', 100, 10);
  // The first row waits until 100, so at 99 it is left out although it is the oldest.
  expect(keysOf(await store.listReady(VASILE, 99))).toEqual(['operation-2', 'operation-3']);
  // A limit of 0 is raised to 1, which leaves just the oldest row.
  expect(keysOf(await store.listReady(VASILE, Number.MAX_SAFE_INTEGER, 0))).toEqual(['operation-1']);
  expect(keysOf(await store.listForProject(VASILE, 'bloc'))).toEqual(['operation-3', 'operation-2', 'operation-1']);
  await store.markSent('operation-1', { entryId: 'e1', recordedAt: 7 }, 20);
  // A failure reported after the success matches no pending row. The one attempt counted below
  // comes from the first retry, as `markSent` adds none.
  await store.markRetry('operation-1', 'network', 100);
  expect((await store.listForProject(VASILE, 'bloc')).at(-1)).toMatchObject({ state: 'sent', attemptCount: 1 });
});

test('what waits or was refused on a site is listed however much was sent after it', async () => {
  await store.enqueue(VASILE, 'refused-1', CONCRETE, 0);
  await store.markRejected('refused-1', 'code', 'message');
  await store.enqueue(VASILE, 'waiting-1', CONCRETE, 1);
  for (const [at, key] of ['sent-old', 'sent-new'].entries()) {
    await store.enqueue(VASILE, key, CONCRETE, at + 2);
    await store.markSent(key, { entryId: key, recordedAt: 7 });
  }
  // The limit of 1 drops "sent-old" only; the waiting and the refused row are older still and
  // stay.
  expect(keysOf(await store.listForProject(VASILE, 'bloc', 1))).toEqual(['sent-new', 'waiting-1', 'refused-1']);
});

test('a correction is refused once the refused quantity is gone: its double may have left long ago', async () => {
  await store.enqueue(VASILE, 'refused-1', CONCRETE);
  await store.markRejected('refused-1', 'code', 'message');
  await store.replaceRejected(VASILE, 'refused-1', 'corrected-1', CONCRETE);
  // The second correction is inserted before the missing refused row is noticed. The list below
  // shows that the failed transaction took it back.
  const again = store.replaceRejected(VASILE, 'refused-1', 'corrected-2', CONCRETE);
  await expect(again).rejects.toThrow('quantity_not_refused');
  expect(keysOf(await store.listForProject(VASILE, 'bloc'))).toEqual(['corrected-1']);
});

test('only refused quantities are taken away, and only old sent ones forgotten', async () => {
  for (const key of ['refused-1', 'waiting-1', 'sent-new', 'sent-old']) {
    await store.enqueue(VASILE, key, { ...CONCRETE, photoUris: [key] }, 0);
  }
  await store.markRejected('refused-1', 'code', 'message', 0);
  // Pruning at 100 removes what last changed before that moment: 99 goes, 100 stays.
  await store.markSent('sent-old', { entryId: 'e1', recordedAt: 7 }, 99);
  await store.markSent('sent-new', { entryId: 'e2', recordedAt: 7 }, 100);
  await store.pruneSent(VASILE, 100);
  // Another chief gets the same empty answer as for a row that does not exist, and the refused row
  // survives for its owner below.
  expect(await store.removeRejected(DANA, 'refused-1')).toEqual([]);
  expect(await store.removeRejected(VASILE, 'waiting-1')).toEqual([]);
  expect(await store.removeRejected(VASILE, 'refused-1')).toEqual(['refused-1']);
  expect(keysOf(await store.listForProject(VASILE, 'bloc')).sort()).toEqual(['sent-new', 'waiting-1']);
  // The row has a single photo, so 1 is already past the end.
  await expect(store.setPhotoUploaded('waiting-1', 1, 'id')).rejects.toThrow('quantity_photo_index_invalid');
  await expect(store.setPhotoUploaded('refused-1', 0, 'id')).rejects.toThrow('quantity_not_found');
});
