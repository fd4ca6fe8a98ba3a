/*
 * Kills a phone's process in the middle of its work, then opens the same folder as the next start
 * would and looks at what survived. The scenario runs in a child process; the checks run here,
 * through a new client for each look.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { clock } from '#platform/clock';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { storageOf } from '@/platform/node/storageOf';
import { MobileAgentV1EncryptedDatabaseOpener } from '../encryptedDatabaseOpener';
import { MobileAgentV1SqliteClient, MobileAgentV1Store } from '.';
import { command, DAY, ME, ME_AGAIN, page, subjectPage, taskSnapshot, tombstone } from './testing/samples';

/**
 * The import is only a type here; the child gets the module by its path.
 */
const scenario = phoneProcesses<typeof import('./kill.scenario')>(require.resolve('./kill.scenario'));

/**
 * The client is closed even when the look fails, so the next process finds the file free.
 */
async function atNextStart<T>(folder: string, look: (store: MobileAgentV1Store) => Promise<T>): Promise<T> {
  const client = new MobileAgentV1SqliteClient(new MobileAgentV1EncryptedDatabaseOpener(() => storageOf(folder)));
  return look(new MobileAgentV1Store(client)).finally(() => client.destroy());
}

afterEach(() => jest.restoreAllMocks());

test('killed at any statement of a page, the phone has none of it, and all of it once it is pulled again', async () => {
  const folder = newTemporaryPhoneFolder();
  const subjectSync = subjectPage(null, 'S', taskSnapshot(1));
  const pulled = page({ commands: [command('a')], cancellations: [tombstone('b')], subjectSync });
  const traces = () =>
    atNextStart(folder, async (store) => {
      const found = [
        await store.getPullCursor(ME),
        await store.getFieldSubjectPullCursor(ME),
        await store.getRuntimeEnabledState(ME),
        await store.getCommand('a'),
        await store.getCancellation('b'),
        ...(await store.listReceipts()),
        ...(await store.listFieldSubjectSnapshots(ME)),
      ];
      return found.filter((trace) => trace !== null);
    });
  // Only a death by SIGKILL counts as a kill. Another error is thrown on, or a broken scenario
  // would pass for one.
  const isKilledAfter = (writes: number) =>
    scenario.run(folder, 'storePage', pulled, writes).then(
      () => false,
      (error: Error) => error.message.includes('SIGKILL') || Promise.reject(error),
    );

  let writes = 0;
  // With 0 the process dies before its first write, and each round lets one more through. The
  // first run that survives ends the loop and has stored the page, which still fits because no
  // killed run moved the cursor.
  for (; await isKilledAfter(writes); writes += 1) expect(await traces()).toEqual([]);
  // Guards against a loop that ends early because the fault never struck.
  expect(writes).toBeGreaterThanOrEqual(10);
  // The five single reads, the command's receipt and one subject snapshot.
  expect(await traces()).toHaveLength(7);
});

test('saved work outlives kills, forty days and a new sign-in, is stored once, and is not readable in the file', async () => {
  const folder = newTemporaryPhoneFolder();
  await expect(scenario.run(folder, 'saveWorkAndDie')).rejects.toThrow('SIGKILL');
  // The second run saves the same ids again, which must not make second rows.
  await expect(scenario.run(folder, 'saveWorkAndDie')).rejects.toThrow('SIGKILL');
  const databases = join(folder, 'databases');
  // Latin1 turns each byte into one character, so text can be sought in binary data. Every file in
  // the folder is read, as a write may still be in the log beside the database. "SQLite format"
  // begins the header of an unencrypted file.
  const onDisk = readdirSync(databases).map((name) => readFileSync(join(databases, name), 'latin1'));
  expect(onDisk.join()).not.toMatch(/Betonul|SQLite format/);

  // Forty days is past the thirty of retention, which runs when the client opens.
  jest.spyOn(clock, 'now').mockReturnValue(Date.now() + 40 * DAY);
  const claim = { scope: ME_AGAIN, owner: 'sender' };
  const found = await atNextStart(folder, (store) =>
    Promise.all([
      store.claimWorkerReplies(claim),
      store.claimFieldActions(claim),
      store.claimTaskEvents(claim),
      store.claimMediaManifests(claim),
      store.getDocumentConfirmation(ME_AGAIN),
    ]),
  );
  // Arrays must match in length too, so a duplicate would fail here.
  expect(found).toMatchObject([
    [{ body: 'Betonul vine la ora opt' }],
    [{ operationId: 'action' }],
    [{ eventId: 'event' }],
    [{ mediaId: 'photo' }],
    { payload: { signatureData: 'strokes' }, receipt: null },
  ]);
});
