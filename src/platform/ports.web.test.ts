import { SYNC_TASK } from '@simulator/phone/attendanceCore';
import { createPhoneServer, type PhoneServer } from '@simulator/phone/server';
import { WebSocket as NodeWebSocket } from 'ws';
import { newTemporaryPhoneFolder } from './node/phoneFolder';
import { portCases } from './ports.cases';
import { portsOf } from './testing';
import { linkToPhone } from './web/phoneLink';

let server: PhoneServer;

beforeAll(async () => {
  globalThis.WebSocket ??= NodeWebSocket as unknown as typeof WebSocket;
  server = await createPhoneServer({ folder: newTemporaryPhoneFolder() });
  await linkToPhone(new WebSocket(server.applicationAddress));
  portsOf('web').backgroundTasks.register(SYNC_TASK, async () => null);
});
afterAll(() => server.close());

test.each(Object.entries(portCases))('%s', (_, run) => run(portsOf('web'), server.phone.control));
