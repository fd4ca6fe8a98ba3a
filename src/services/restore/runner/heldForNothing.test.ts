import '@/services/recovery/testing/deployment';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { withRestores } from '../testing';

const world = withRestores();
const newPhone = phoneProcesses<typeof import('./newPhone.scenario')>(require.resolve('./newPhone.scenario'));

test('the next start frees a phone that a restore holds for nothing, and another can begin', async () => {
  const { decideRestore } = world.backend().controls;
  await world.liveOnOldPhone([{ by: 'application', hoursAgo: 20, hours: 8.12 }]);
  const folder = newTemporaryPhoneFolder();
  let session = world.newSession();
  const ask = async () =>
    decideRestore({ restoreId: await newPhone.run(folder, 'request', session), outcome: 'approved' });
  const dieAt = (matching: string) => {
    const fault = { store: 'databases', operation: 'write', effect: 'die', matching } as const;
    return expect(newPhone.run(folder, 'restore', session, [fault])).rejects.toThrow('SIGKILL');
  };
  const open = () => newPhone.run(folder, 'openOffline', session);

  await ask();
  // The move is about to be written down, and asked for.
  await dieAt('INSERT OR REPLACE INTO schema_meta');
  expect(await open()).toEqual([true, false]);

  // From here on the worker can go on, as long as the phone has its key and its ledger.
  await dieAt('INTO restore_candidate_receipts_v1');
  expect(await open()).toEqual([true, true]);
  rmSync(join(folder, 'attendanceCore', 'device.key'));
  expect(await open()).toEqual([true, false]);

  // The server takes the phone for another one, on which he has to sign in.
  session = world.newSession();
  await ask();
  await dieAt('INTO restore_candidate_receipts_v1');
  await newPhone.run(folder, 'damageLedger');
  expect(await open()).toEqual([true, false]);

  expect(await newPhone.run(folder, 'goOnWorking', session)).toBe(true);
}, 240_000);
