/*
 * Exercises the client over a real connection to a simulated backend whose small functions answer,
 * refuse or fail on demand. One backend, one client and the variable `note` serve nearly all the
 * tests, so their order matters: the first expects that nothing has connected yet, and the watched
 * query starts from the text which that test has stored. The last test uses the module's own
 * `convex` instead, to see what happens without an address.
 */
import { type Backend, createBackend } from '@simulator/backend';
import { action, mutation, query, refusal } from '@simulator/backend/define';
import type { ConvexClient } from 'convex/browser';
import { v } from 'convex/values';
import { clock } from '#platform/clock';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { readCallFailure } from './callFailure';
import { type BackendClient, connectToBackend, convex, createBackendClient } from './convex';

let backend: Backend;
let connection: ConvexClient;
let client: BackendClient;
let note = 'first';
/**
 * Counts how often the client connects, and keeps the connection so that it can be closed at the
 * end. The address can be read only once the backend has been created.
 */
const connect = jest.fn(() => {
  connection = connectToBackend(backend.address);
  return connection;
});

const printed = jest.spyOn(console, 'error').mockImplementation();

function refuse(): never {
  throw refusal('session_revoked', 'Gone', { retryable: false });
}

beforeAll(async () => {
  backend = await createBackend({
    folder: newTemporaryPhoneFolder(),
    clock,
    functions: {
      'notes:get': query({
        args: { name: v.string(), since: v.optional(v.number()) },
        run: (_, { name }) => (note === 'refuse' ? refuse() : `${name} ${note}`),
      }),
      'notes:set': mutation({
        args: { text: v.string() },
        run(_, { text }) {
          // Refuses before `note` is changed, so the refused empty text leaves 'second' in place
          // for the watched query.
          if (!text) refuse();
          note = text;
          return text;
        },
      }),
      'notes:send': action({ args: {}, run: async () => refuse() }),
      'notes:misread': action({
        args: {},
        async run() {
          throw refusal('invalid', 'Object: {sessionToken: "s3cr3t"}');
        },
      }),
    },
  });
  client = createBackendClient(connect);
});

afterAll(async () => {
  await connection.close();
  await backend.close();
});

test('calls share one connection, and a refusal keeps its data', async () => {
  expect(connect).not.toHaveBeenCalled();
  // An optional argument given as undefined must pass like one that was left out.
  expect(await client.query('notes:get', { name: 'a', since: undefined })).toBe('a first');
  expect(await client.mutation('notes:set', { text: 'second' })).toBe('second');
  const data = { code: 'session_revoked', message: 'Gone', retryable: false };
  await expect(client.mutation('notes:set', { text: '' })).rejects.toMatchObject({ data });
  await expect(client.action('notes:send')).rejects.toMatchObject({ data });
  expect(connect).toHaveBeenCalledTimes(1);
});

test('a watched query tells of every answer, and of its failure', async () => {
  const watch = client.watchQuery<string>('notes:get', { name: 'b' });
  expect(watch.localQueryResult()).toBeUndefined();
  let changed = () => {};
  const nextChange = () => new Promise<void>((done) => (changed = done));

  let change = nextChange();
  // The arrow looks up `changed` at each update, so the one listener serves every promise that
  // `nextChange` makes. Each promise is made before the mutation is sent, or its update could be
  // missed.
  const stop = watch.onUpdate(() => changed());
  await change;
  expect(watch.localQueryResult()).toBe('b second');

  for (const text of ['third', 'refuse']) {
    change = nextChange();
    await client.mutation('notes:set', { text });
    backend.timeMoved();
    await change;
    // A failure reaches the same listener as an answer does; only reading the result tells them
    // apart, as it throws the refusal with its data.
    if (text === 'third') expect(watch.localQueryResult()).toBe('b third');
    else expect(() => watch.localQueryResult()).toThrow(expect.objectContaining({ data: expect.anything() }));
  }
  stop();
});

test('a failed call is read without the name of its function', async () => {
  const failureOf = (name: string) => client.action(name).then(() => null, readCallFailure);
  // With both codes present the exact one wins: 'session_expired' is read, not 'invalid_session'.
  const data = { code: 'invalid_session', sessionCode: 'session_expired' };
  expect(await failureOf('notes:send')).toMatchObject({ code: 'session_revoked' });
  backend.controls.addFault({ target: 'notes:send', fault: { do: 'fail', data }, times: 1 });
  expect(await failureOf('notes:send')).toMatchObject({ code: 'session_expired' });
  backend.controls.addFault({ target: 'notes:send', fault: { do: 'fail', message: 'Busy' }, times: 1 });
  expect(await failureOf('notes:send')).toEqual({ code: null, message: 'Busy' });
});

test('the client tells when it loses its connection and when it has it again', async () => {
  // This only makes sure that the client is connected. After the watched query's test `note` is
  // still 'refuse', so the query is refused, which does as well as an answer.
  await client.query('notes:get', { name: 'c' }).catch(() => undefined);
  const until = (isConnected: boolean) =>
    new Promise<void>((reached) => {
      const stop = client.onConnectionChange(() => {
        // The listener may also hear of changes that leave the connection as it was, so it waits
        // on for the state it wants.
        if (client.isConnected() !== isConnected) return;
        stop();
        reached();
      });
    });
  expect(client.isConnected()).toBe(true);
  // Listening starts before the cut, so that the loss cannot pass unnoticed; only after it does
  // the wait for the return begin.
  const cut = until(false).then(() => until(true));
  backend.controls.disconnect();
  await cut;
  expect(client.isConnected()).toBe(true);
});

test('what the client prints repeats no secret', async () => {
  await expect(client.action('notes:misread')).rejects.toThrow();
  const text = printed.mock.calls.join('\n');
  // Shows that the failure was printed at all. Without this, the check for the secret would also
  // pass on empty output.
  expect(text).toContain('notes:misread');
  expect(text).not.toContain('s3cr3t');
});

test('without a configured address calls fail, loading the client does not', async () => {
  process.env.EXPO_PUBLIC_CONVEX_URL = '';
  // The address is resolved inside the first call, so its absence appears as a rejection, and
  // importing the module has already succeeded.
  await expect(convex.query('notes:get')).rejects.toThrow('[ConvexRuntime] Missing Convex URL.');
});
