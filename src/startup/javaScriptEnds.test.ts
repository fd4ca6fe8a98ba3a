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
  await phone.application.kill();
});
afterEach(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

test.each([
  ['a push that started it', () => phone.notifications.push({ data: { type: 'mobile_command_available' } })],
  ['a restart', () => phone.application.wake('RestartWhileWriting').catch(() => undefined)],
])('the JavaScript ends after %s, its process does not, and the ledger is not left locked', async (_, begin) => {
  phone.network.disconnect();
  const work = begin();
  await phone.time.advance(3_000);
  phone.network.connect();
  await work;
  await phone.time.advance(3_000);
  await until(() => expect(phone.application.isRunning()).toBe(false));

  await phone.application.wake('Write');
  expect(await phone.application.wake('Written')).toHaveLength(1);
});
