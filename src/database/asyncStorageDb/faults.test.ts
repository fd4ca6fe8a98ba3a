import '../../../simulator/testing/buildSettings';
import { cpSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { keyValue } from '#platform/keyValue';
import { phone } from '../../../simulator/testing/phone';
import { phoneProcesses } from '../../../simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder, phonePath } from '../../platform/node/phoneFolder';
import type { StorageFault } from '../../platform/simulated/storageFault.types';
import { assertSound, fillTables, startDatabase, WRITES, type WriteName, whileTimePasses } from './testing';

// Samples are kept in a table, too, where the ledger does not hold them.
process.env.EXPO_PUBLIC_SAMPLE_DB_ROOT = 'async';
process.env.EXPO_PUBLIC_SAMPLE_SHADOW_ENABLED = 'on';

const scenario = phoneProcesses<typeof import('./faults.scenario')>(require.resolve('./faults.scenario'));
const NAMES = Object.keys(WRITES) as WriteName[];
const AT_ONCE = 8;

jest.setTimeout(180_000);

beforeEach(async () => {
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  await keyValue.multiRemove(await keyValue.getAllKeys());
});

afterEach(() => phone.storage.setFaults([]));

const onKeyValue = (fault: Partial<StorageFault>): StorageFault => ({
  store: 'keyValue',
  operation: 'write',
  effect: 'fail',
  ...fault,
});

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
    await keyValue.multiRemove(await keyValue.getAllKeys());
    await fillTables();
    const db = await startDatabase();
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
    await db.queueSyncOperation('create', 'time_entries', 'later', {});
    const afterMore = await startDatabase();
    expect(afterMore.timeEntriesCache.map(({ id }) => id)).toContain('later');

    for (const next of [afterRestart, afterMore]) {
      assertSound(next);
      if (isAccepted) expect([name, WRITES[name].isIn(next)]).toEqual([name, true]);
    }
  }
});

test('a process killed at any write loses nothing that was accepted', async () => {
  const prepared = newTemporaryPhoneFolder();
  await scenario.run(prepared, 'prepare');
  let hasSurvived = false;
  for (let first = 0; !hasSurvived; first += AT_ONCE) {
    const killed = await Promise.all(
      Array.from({ length: AT_ONCE }, async (_, index) => {
        const folder = newTemporaryPhoneFolder();
        cpSync(prepared, folder, { recursive: true });
        const running = await scenario.start(folder, 'writeAll', [first + index]);
        const survived = await running.answer.then(
          () => true,
          () => false,
        );
        await running.kill();
        const accepted: WriteName[] = [];
        for (const name of NAMES)
          await running.reached(name).then(
            () => accepted.push(name),
            () => undefined,
          );
        return { folder, survived, accepted };
      }),
    );
    for (const { folder, survived, accepted } of killed) {
      rmSync(phonePath('keyValue'), { recursive: true });
      cpSync(join(folder, 'keyValue'), phonePath('keyValue'), { recursive: true });
      const db = await startDatabase();
      assertSound(db);
      for (const name of accepted) expect([name, WRITES[name].isIn(db)]).toEqual([name, true]);
      hasSurvived ||= survived;
    }
  }
});
