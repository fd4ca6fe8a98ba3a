/*
 * Checks that the JavaScript ends only after an open transaction has finished, whether a push or a
 * restart ends it. Both tests open the transaction offline, reconnect to let it finish, and then
 * write to the ledger from a new start.
 */
import { rmSync } from 'node:fs';
import type { PhoneControl } from '@simulator/phone';
import { createPhoneServer, type PhoneServer } from '@simulator/phone/server';
import { until } from '@simulator/testing/until';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';

let folder: string;
let server: PhoneServer;
let phone: PhoneControl;

beforeEach(async () => {
  folder = newTemporaryPhoneFolder();
  server = await createPhoneServer({ folder, headlessApplication: './src/startup/javaScriptEnds.scenario' });
  phone = server.phone.control;
  // The first start registers for pushes.
  await phone.application.wake('Write');
  // Killed, so that what the tests do next has to start the JavaScript itself.
  await phone.application.kill();
});
afterEach(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

async function expectLedgerToBeFree(): Promise<void> {
  await until(() => expect(phone.application.isRunning()).toBe(false));
  await phone.application.wake('Write');
  // The one row is the slow insert: it was committed, not cut off.
  expect(await phone.application.wake('Written')).toHaveLength(1);
}

test('a push that has started the JavaScript ends it alone, and not before the transaction that is open', async () => {
  phone.network.disconnect();
  const push = phone.notifications.push({ data: { type: 'mobile_command_available' }, priority: 'high' });
  // Three seconds with the transaction open, in which ending too early would lose the row.
  await phone.time.advance(3_000);
  phone.network.connect();
  await push;
  await phone.time.advance(3_000);
  await expectLedgerToBeFree();
});

test('so does a restart', async () => {
  phone.network.disconnect();
  // The restart may end the process before the wake is answered.
  await phone.application.wake('RestartWhileWriting').catch(() => undefined);
  phone.network.connect();
  await expectLedgerToBeFree();
});
