/*
 * Runs the shared cases on the web ports, linked over a WebSocket to a phone server that is
 * started here on a temporary folder. One server and one link serve all the tests, so what a case
 * changes on the phone is there for the next.
 */
import { SYNC_TASK } from '@simulator/phone/attendanceCore';
import { createPhoneServer, type PhoneServer } from '@simulator/phone/server';
import { WebSocket as NodeWebSocket } from 'ws';
import { newTemporaryPhoneFolder } from './node/phoneFolder';
import { portCases } from './ports.cases';
import { portsOf } from './testing';
import { linkToPhone } from './web/phoneLink';

let server: PhoneServer;

beforeAll(async () => {
  // Must come before the link is made, which uses the global; an engine that has its own WebSocket
  // keeps it.
  globalThis.WebSocket ??= NodeWebSocket as unknown as typeof WebSocket;
  server = await createPhoneServer({ folder: newTemporaryPhoneFolder() });
  await linkToPhone(new WebSocket(server.applicationAddress));
  portsOf('web').backgroundTasks.register(SYNC_TASK, async () => null);
});
afterAll(() => server.close());

test.each(Object.entries(portCases))('%s', (_, run) => run(portsOf('web'), server.phone.control));

test('time that is skipped uses up the time limit of no question to the phone', async () => {
  const { attendanceCore, clock } = portsOf('web');
  const { control } = server.phone;
  const late = new Promise((answer) => setTimeout(() => answer('late'), 50));
  control.attendanceCore.misbehave('getUiProjection', { answers: late });
  // The limit is 10 000 ms on the port's clock, and the answer takes 50 ms of real time. Skipping
  // 60 000 ms must not end the limit first, or the race would give 'too late'.
  const limit = new Promise((end) => clock.setTimeout(() => end('too late'), 10_000));
  const answer = Promise.race([attendanceCore.module()!.getUiProjection(), limit]);
  await control.time.advance(60_000);
  control.attendanceCore.misbehave('getUiProjection', null);
  expect(await answer).toBe('late');
});
