/*
 * Runs a phone server and talks to it over real WebSockets, as an application, a page or the panel
 * would. Each test gets its own server, and the tests reach the phone either through a link or
 * directly through `server.phone.control`. They cover the handover from one application to the
 * next, what survives when one dies, who may connect, and starts without a screen.
 */
import { createServer } from 'node:http';
import { Duplex } from 'node:stream';
import { WebSocket } from 'ws';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { openPhoneLink } from '@/platform/simulated/socketLink';
import { until } from '../testing/until';
import { createPhoneServer, type PhoneServer } from './server';

let server: PhoneServer;
beforeEach(async () => {
  server = await createPhoneServer({
    folder: newTemporaryPhoneFolder(),
    headlessApplication: './simulator/phone/headless.scenario',
  });
});
// Ends the sockets that a test left open, so the tests needn't close their own.
afterEach(() => server.close());

const connect = async () => {
  const socket = new WebSocket(server.applicationAddress);
  // Listens before the link is awaited, so that a close during the handshake isn't missed.
  const closed = new Promise<void>((done) => socket.once('close', () => done()));
  return { link: await openPhoneLink(socket as unknown as globalThis.WebSocket), closed, socket };
};

test('a second application ends the first, whose open transaction is undone before the second one starts', async () => {
  const first = await connect();
  const before = await first.link.services.databases.open('wages.db');
  await first.link.services.databases.exec(before.connection, 'CREATE TABLE hours (day TEXT)');
  // The table was created outside the transaction and stays; the row belongs to an open
  // transaction, which also holds the write lock on the database.
  await first.link.services.databases.exec(before.connection, 'BEGIN IMMEDIATE; INSERT INTO hours VALUES (1)');
  await first.link.services.startupTrail.append('first run');

  const second = await connect();
  await first.closed;
  expect(second.link.state.startupTrail).toEqual([['first run']]);
  const after = await second.link.services.databases.open('wages.db');
  // With no busy timeout, `BEGIN IMMEDIATE` fails at once if the first application's transaction
  // still holds the lock, instead of waiting until it is released.
  await second.link.services.databases.exec(after.connection, 'PRAGMA busy_timeout = 0; BEGIN IMMEDIATE');
  // An empty result rather than an error: the table is there, the uncommitted row is not.
  expect(await second.link.services.databases.all(after.connection, 'SELECT * FROM hours')).toEqual([]);
});

test('the phone lives on when its application dies: notices arrive, and the one that is tapped starts the next', async () => {
  server.phone.control.permissions.set('notifications', 'granted');
  const first = await connect();
  const { notifications } = first.link.services;
  await notifications.post({
    identifier: 'shift',
    content: { title: 'Pauză', body: '' },
    trigger: { type: 'interval', seconds: 60, repeats: false },
  });
  server.phone.control.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'die' }]);
  // Not awaited, because the application dies in the middle of this write; `first.closed` is the
  // sign that it has.
  void first.link.services.keyValue.setItem('a', 'b');
  await first.closed;

  // Moves the phone's clock by the 60 seconds of the trigger, while no application is connected.
  await server.phone.control.time.advance(60_000);
  await until(() => expect(server.phone.control.notifications.state().shown).toHaveLength(1));
  server.phone.control.notifications.tap('shift');
  const second = await connect();
  expect(await second.link.services.notifications.launchTap()).toMatchObject({
    notification: { identifier: 'shift' },
    actionIdentifier: 'default',
  });
  // The write that killed the application must have left no value behind.
  expect(await second.link.services.keyValue.getItem('a')).toBeNull();
});

test('a link opens the application once: not again after a kill, and a new one also after that', async () => {
  // Every call connects anew and so counts as another start of the application; the kills in
  // between keep one start from running into the next.
  const openedWith = async () => (await connect()).link.services.links.initialUrl();
  const { application } = server.phone.control;
  application.openLink('kestrane://login?token=first');
  expect(await openedWith()).toBe('kestrane://login?token=first');
  await application.kill();
  // The first start used the link up, so a start without a new link finds null.
  expect(await openedWith()).toBeNull();
  await application.kill();
  application.openLink('kestrane://login?token=second');
  expect(await openedWith()).toBe('kestrane://login?token=second');
  await application.kill();
  expect(await openedWith()).toBeNull();
});

// Origin and host must agree, and the host must be a name of this machine. The second case agrees
// with itself but has a foreign host; the third passes with port 1, since the origin is compared
// with the host header and not with the port that is listened on. Without an origin, the caller
// counts as a program.
test.each([
  ['a page of another origin', { origin: 'http://evil.example' }, false],
  ['another page that gave itself our address', { origin: 'http://evil.example', host: 'evil.example' }, false],
  ['our own page', { origin: 'http://localhost:1', host: 'localhost:1' }, true],
  ['a program of this machine', {}, true],
])('%s may drive the phone: %s', async (_, headers, isWelcome) => {
  // Both addresses go through the same check, so each case must end alike for the application and
  // the panel.
  for (const address of [server.applicationAddress, server.panelAddress]) {
    const socket = new WebSocket(address, { headers });
    const answer = new Promise((done) => {
      socket.once('open', () => done(true));
      socket.once('error', () => done(false));
    });
    expect(await answer).toBe(isWelcome);
    socket.close();
  }
});

test('a page that is gone before it is refused does not end the phone', async () => {
  const pages = createServer();
  const phone = await createPhoneServer({ folder: newTemporaryPhoneFolder(), server: pages });
  // Stands for a connection that has broken: writing the refusal to it fails, and without a
  // listener for that error Node would throw it and end the process.
  const gone = new Duplex({ read: () => undefined, write: (_text, _encoding, done) => done(new Error('ECONNRESET')) });
  const closed = new Promise((done) => gone.once('close', done));
  // Emitted by hand, as `pages` never listens. The path must be one of the phone's: on a server
  // passed in, other paths are left alone, and `closed` would never settle.
  pages.emit('upgrade', { url: '/phone', headers: { host: 'evil.example' } }, gone, Buffer.alloc(0));
  await closed;
  await phone.close();
});

test('the panel works the controls from outside', async () => {
  const socket = new WebSocket(server.panelAddress);
  await new Promise((open) => socket.once('open', open));
  // Takes the next message as the answer and gives every request the id 1, so one question must be
  // answered before the next is asked.
  const ask = (part: string, operation: string, ...args: unknown[]) =>
    new Promise((done) => {
      socket.once('message', (text) => done(JSON.parse(String(text))));
      socket.send(JSON.stringify({ id: 1, part, operation, args }));
    });
  await ask('network', 'disconnect');
  expect(await ask('network', 'state')).toEqual({
    id: 1,
    value: { isConnected: false, isInternetReachable: false, type: 'none', isExpensive: false },
  });
  // Objects inherit `constructor`, but it is no operation of the control; asking for it has to
  // bring an error message.
  expect(await ask('network', 'constructor')).toMatchObject({ error: { message: expect.any(String) } });
  socket.close();
});

test('work for a closed application starts it without a screen, once, and the worker’s own start ends it', async () => {
  const { wake } = server.phone.control.application;
  // Both calls are made before a process has started, and they must share the one that does.
  const [first, second] = (await Promise.all([wake('Count', { by: 1 }), wake('Count', { by: 2 })])) as {
    count: string;
    process: number;
  }[];
  expect(first).toMatchObject({ state: 'background' });
  // The counts add up in one process: 1 from the first call and 2 from the second make 3.
  expect(second).toMatchObject({ count: '3', process: first!.process });
  const { link } = await connect();
  // Signal 0 only asks whether the process exists. The server greets the new application after the
  // running one has been ended, so the process is already gone here.
  expect(() => process.kill(first!.process, 0)).toThrow('ESRCH');
  expect(link.state.appState).toBe('active');
  expect(await link.services.keyValue.getItem('count')).toBe('3');
});

test('a start without a screen that the worker’s own has overtaken leaves its work to that one', async () => {
  const { wake } = server.phone.control.application;
  // Left pending on purpose: the worker's own application connects while the process without a
  // screen is still starting.
  const work = wake('Count', { by: 1 });
  const { link, socket } = await connect();
  link.answer('runTask', ({ name }) => `${name}, on the screen`);
  expect(await work).toBe('Count, on the screen');
  // It is the late process that has to go; the worker's connection must stay open.
  expect(socket.readyState).toBe(socket.OPEN);
});
