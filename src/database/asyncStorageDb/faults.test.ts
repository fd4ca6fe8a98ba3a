/*
 * Runs the operations of WRITES against a failing store, restarts the database and checks that
 * what was accepted is still there. Accepted means that the operation's promise resolved; a
 * refused one may have left its row or not. The first test injects faults through the simulated
 * phone, the second takes a picture of the disk before each change and starts from every picture
 * in turn.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { FolderOfTexts } from '@/platform/node/folderOfTexts';
import { phonePath } from '@/platform/node/phoneFolder';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { assertSound, fillTables, startDatabase, WRITES, type WriteName, whileTimePasses } from './testing';

// Samples are kept in a table, too, where the ledger does not hold them.
process.env.EXPO_PUBLIC_SAMPLE_DB_ROOT = 'async';
process.env.EXPO_PUBLIC_SAMPLE_SHADOW_ENABLED = 'on';

const NAMES = Object.keys(WRITES) as WriteName[];

beforeEach(async () => {
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  await keyValue.multiRemove(await keyValue.getAllKeys());
});

// Also runs after a failed test, so that the next clearing of the store meets no leftover fault.
afterEach(() => phone.storage.setFaults([]));

const onKeyValue = (fault: Partial<StorageFault>): StorageFault => ({
  store: 'keyValue',
  operation: 'write',
  effect: 'fail',
  ...fault,
});

/**
 * `after` counts the writes that pass first: 0 makes write 1 fail, 7 makes write 8 fail. With
 * `times: 1` the later writes succeed again.
 */
const FAULTS: [string, StorageFault][] = [
  ...[0, 1, 2, 3, 4, 5, 6, 7].map((after): [string, StorageFault] => [
    `write ${after + 1} fails`,
    onKeyValue({ after, times: 1 }),
  ]),
  ['every write fails', onKeyValue({})],
  ['the disk is full', onKeyValue({ effect: 'full' })],
  ['the disk fills up on the way', onKeyValue({ effect: 'full', after: 2 })],
  ['a read hangs', onKeyValue({ operation: 'read', times: 1, effect: 'hang' })],
  ['a read fails', onKeyValue({ operation: 'read', times: 1 })],
  ['a write hangs', onKeyValue({ after: 2, times: 1, effect: 'hang' })],
];

test.each(FAULTS)('what was accepted is there, once, when %s', async (_, fault) => {
  for (const name of NAMES) {
    // beforeEach runs once for each fault, but every operation needs a fresh store.
    await keyValue.multiRemove(await keyValue.getAllKeys());
    await fillTables();
    const db = await startDatabase();
    // Set only after the start, so that the fault meets the operation and not the loading of the
    // tables.
    phone.storage.setFaults([fault]);
    const isAccepted = await whileTimePasses(
      WRITES[name].run(db).then(
        () => true,
        () => false,
      ),
    );
    phone.storage.setFaults([]);
    const afterRestart = await startDatabase();

    // The table that the fault struck goes on working, with all that it held.
    await db.insertTimeEntry({ ...db.timeEntriesCache[0], id: 'later' });
    // This is still the instance that met the fault, not the restarted one.
    await db.queueSyncOperation('create', 'time_entries', 'later', {});
    const afterMore = await startDatabase();
    expect(afterMore.timeEntriesCache.map(({ id }) => id)).toContain('later');

    for (const next of [afterRestart, afterMore]) {
      assertSound(next);
      // The name stands in the pair so that a failure tells which operation was lost.
      if (isAccepted) expect([name, WRITES[name].isIn(next)]).toEqual([name, true]);
    }
  }
});

test('a process killed at any write loses nothing that was accepted', async () => {
  await fillTables();
  const db = await startDatabase();
  const disk = new FolderOfTexts(() => phonePath('keyValue'));
  const accepted: WriteName[] = [];
  const deaths: { texts: [key: string, text: string][]; accepted: WriteName[] }[] = [];
  // A process that dies leaves what stood on the disk before its next write.
  const remember = () => {
    // `accepted` is copied because it goes on growing; the operation under way is not in it yet.
    deaths.push({ texts: disk.keys().map((key) => [key, disk.read(key)!]), accepted: [...accepted] });
  };
  const { write, remove } = FolderOfTexts.prototype;
  const writing = jest.spyOn(FolderOfTexts.prototype, 'write').mockImplementation(function (
    this: typeof disk,
    ...args
  ) {
    remember();
    write.apply(this, args);
  });
  const removing = jest.spyOn(FolderOfTexts.prototype, 'remove').mockImplementation(function (this: typeof disk, key) {
    remember();
    remove.call(this, key);
  });
  for (const name of NAMES) {
    await WRITES[name].run(db);
    accepted.push(name);
  }
  remember();
  // The replay below writes and removes through the same class. With the spies in place it would
  // add to `deaths` while looping over it.
  writing.mockRestore();
  removing.mockRestore();

  // Guards against spies that saw nothing: ten operations would need more than 40 pictures.
  expect(deaths.length).toBeGreaterThan(NAMES.length * 4);
  for (const death of deaths) {
    // Keys written after the picture was taken have to go too, or the restart would see a disk
    // that never existed.
    for (const key of disk.keys()) disk.remove(key);
    for (const [key, text] of death.texts) disk.write(key, text);
    const next = await startDatabase();
    assertSound(next);
    for (const name of death.accepted) expect([name, WRITES[name].isIn(next)]).toEqual([name, true]);
  }
});
