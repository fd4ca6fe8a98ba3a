/*
 * Exercises the host from recording and waking down to the test store, with a fake transport and a
 * clock that is moved by hand. The tests check which commands run, what leaves the outboxes and in
 * which order, and when a failed send spends an attempt. Each setUp opens its own store, while the
 * clock, the network and the server time offset are shared and have to be put back. Several tests
 * replace methods of the transport between wakes to make the server fail or recover.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import type { FieldAction, FieldActionReceipt, MobileAgentPullPage } from '@/database/mobileAgentV1';
import { COLLEAGUE, command, NOW, openTestStore, page } from '@/database/mobileAgentV1/testing';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { SESSION, withStoppedClock } from '../testing';
import { createMobileAgentRelease1Transport } from '../wire/controlPlane';
import { createMobileAgentRelease1WorkerReplyDrain } from '../wire/replyDelivery';
import { MobileAgentV1Host } from './host';
import type { MobileAgentV1HostOptions } from './hostTypes';
import type { MobileAgentTransport } from './transport';

const time = withStoppedClock();
// The simulated network is shared, and one test ends with it disconnected.
afterEach(() => phone.network.connect());

const LOG = { actionType: 'daily_log_create', subject: { subjectType: 'site', subjectId: 's' }, payload: {} } as const;
const REPLY = { clientMessageId: 'reply', threadId: 'office:primary', body: 'Da' };

/**
 * Copies the key and the hash from the action, because the store refuses a receipt whose
 * payloadHash differs from that of the action.
 */
function accepting({ operationId, idempotencyKey, payloadHash }: FieldAction): FieldActionReceipt {
  return {
    receiptId: 'r',
    operationId,
    idempotencyKey,
    payloadHash,
    status: 'accepted',
    canonicalEntityId: 'e',
    acceptedAt: 1,
  };
}

/**
 * Builds a host whose server accepts everything. pulled alters the page that each pull returns,
 * changes replaces transport methods, and options goes to the host last, so it can override even
 * the transport or the session.
 */
async function setUp(
  pulled: Partial<MobileAgentPullPage> = {},
  changes: Partial<MobileAgentTransport> = {},
  options: Partial<MobileAgentV1HostOptions> = {},
) {
  const { store, everything } = await openTestStore();
  const acceptEvents = async ({ events }: { events: { eventId: string }[] }) => ({
    acceptedEventIds: events.map(({ eventId }) => eventId),
    rejected: [],
  });
  // Tests assign new methods to this object after the host has been built, and rely on the host
  // calling whatever it holds at that time.
  const transport: MobileAgentTransport = {
    pullCommands: async () => page(pulled),
    sendCommandReceipts: async ({ receipts }) => ({
      acceptedReceiptIds: receipts.map(({ receiptId }) => receiptId),
      rejected: [],
    }),
    sendTaskEvents: acceptEvents,
    sendNotificationOpenedEvents: acceptEvents,
    sendFieldActions: async ({ actions }) => ({ receipts: actions.map(accepting) }),
    ...changes,
  };
  const host = new MobileAgentV1Host(
    {
      transport,
      getSession: () => SESSION,
      workerReplyDrain: async ({ replies }) => ({
        acceptedClientMessageIds: replies.map((one) => one.clientMessageId),
        rejected: [],
      }),
      ...options,
    },
    store,
  );
  return {
    host,
    store,
    everything,
    transport,
    // Throws unless the wake completed, so a test reads the details without checking the status
    // first.
    async wake() {
      const result = await host.handleWake();
      if (result.status !== 'completed') throw new Error(result.status);
      return result.details;
    },
    // Puts one row into each of the four outboxes that the phone fills itself. Command receipts
    // are not among them: they come from pulled commands.
    async recordOneOfEach() {
      await host.recordTaskEvent({ taskId: 'task', eventType: 'started' });
      await host.recordNotificationOpened({ messageId: 'm' });
      await host.recordFieldAction(LOG);
      await host.recordWorkerReply(REPLY);
    },
  };
}

const ONE_SENT = { status: 'ok', sent: 1 };

test('a phone whose clock is days ahead still runs what the office has just sent', async () => {
  // By the phone's clock this command expired a millisecond ago. With the server's time set one
  // day back it has almost a day left, so it must run.
  const { wake } = await setUp({ commands: [command('c', { expiresAt: NOW - 1 })] });
  serverTimeOffsetService.setServerTime(NOW - 86_400_000);
  // The offset is shared with the other tests, so it is reset even when the wake fails.
  const { execution } = await wake().finally(() => serverTimeOffsetService.reset());
  expect(execution).toMatchObject({ claimed: 1, ignored: 0 });
});

test('a day of wakes without a network spends no attempt, and the first one with it sends everything', async () => {
  const { wake, recordOneOfEach, everything } = await setUp();
  // This wake has a network and stores a ready state, so the offline wakes are not held back by an
  // unknown runtime.
  await wake();
  phone.network.disconnect();
  await recordOneOfEach();
  const stored = await everything();
  for (let hour = 0; hour < 24; hour += 1) {
    time.now += 3_600_000;
    expect((await wake()).pull.status).toBe('error');
  }
  // Comparing the whole store shows that 24 offline wakes changed no row, attempt counts included.
  expect(await everything()).toEqual(stored);
  phone.network.connect();
  expect(await wake()).toMatchObject({
    fieldActions: ONE_SENT,
    taskEvents: ONE_SENT,
    notificationEvents: ONE_SENT,
    workerReplies: { sent: 1 },
  });
});

// Each case gives the pulled state, the reason reported for the commands and the reason reported
// for the events. The last two differ when the negotiation is at fault, because skipped drains do
// not name its exact status.
test.each<[Partial<MobileAgentPullPage>, string, string]>([
  [{ runtimeEnabled: false }, 'runtime_disabled', 'runtime_disabled'],
  [
    { negotiation: { status: 'manifest_required', supportedCommandTypes: [], blockedCommand: null } },
    'manifest_required',
    'negotiation_not_ready',
  ],
])('with %j commands and events wait, while the rest goes out', async (pulled, blockedByNegotiation, reason) => {
  const { wake, recordOneOfEach } = await setUp({ ...pulled, commands: [command('c')] });
  await recordOneOfEach();
  // The receipt sent here belongs to the pulled command, which has not run: claimed is 0.
  expect(await wake()).toMatchObject({
    execution: { claimed: 0, blockedByNegotiation },
    taskEvents: { status: 'skipped', reason },
    notificationEvents: { status: 'skipped', reason },
    commandReceipts: ONE_SENT,
    fieldActions: ONE_SENT,
    workerReplies: { sent: 1 },
  });
});

test('once the server is known to listen, an item goes out without a wake; once it has paused, no reply is taken', async () => {
  const { host, store, wake, transport } = await setUp();
  await wake();
  const action = { ...LOG, operationId: 'op', occurredAt: NOW };
  // Recording the same operationId twice gives the same id both times, and the list below holds a
  // single row.
  expect([await host.recordFieldAction(action), await host.recordFieldAction(action)]).toMatchObject([
    { id: 'op' },
    { id: 'op' },
  ]);
  // The sending is not awaited by recordFieldAction, so the test polls until the row is done.
  await until(async () =>
    expect(await store.listFieldActions(SESSION)).toMatchObject([{ state: 'done', idempotencyKey: 'op' }]),
  );
  transport.pullCommands = async () => page({ runtimeEnabled: false });
  await wake();
  // The answer alone would not show that the reply was dropped, so the list of stored replies is
  // checked as well.
  expect([await host.recordWorkerReply(REPLY), await store.listWorkerReplies(SESSION)]).toEqual([
    { status: 'disabled' },
    [],
  ]);
});

test('nothing is stored for another owner, for a team without its members, or in a build without the agent', async () => {
  const { host, everything } = await setUp();
  const stored = await everything();
  const expectedOwner = COLLEAGUE;
  await expect(host.recordFieldAction({ ...LOG, expectedOwner })).rejects.toThrow('field_action_owner_changed');
  await expect(host.recordWorkerReply({ ...REPLY, expectedOwner })).rejects.toThrow('worker_reply_owner_changed');
  await expect(host.recordTaskEvent({ taskId: 't', eventType: 'seen', expectedOwner })).rejects.toThrow(
    'task_event_owner_changed',
  );
  // The same session with a null generation is another owner too; null does not stand for any
  // generation.
  await expect(
    host.recordNotificationOpened({ messageId: 'm', expectedOwner: { ...SESSION, sessionGeneration: null } }),
  ).rejects.toThrow('notification_open_owner_changed');
  await expect(
    host.recordWorkerReply({ ...REPLY, threadId: 'team:a', team: { id: 'a', membershipRevision: 'A'.repeat(64) } }),
  ).rejects.toThrow('team_reply_binding_invalid');
  // One comparison after all five refusals shows that none of them left a row behind.
  expect(await everything()).toEqual(stored);
  expect(await (await setUp({}, {}, { enabled: false })).host.recordFieldAction(LOG)).toEqual({ status: 'disabled' });
  expect(await (await setUp({}, {}, { getSession: () => null })).host.handleWake()).toEqual({ status: 'no_session' });
});

test('a command runs unless it has expired or is meant for another phone or sign-in, and a failing one stops no other', async () => {
  // One command for each way a run can end. The first expires exactly at NOW, which tests that the
  // moment of expiry counts as expired.
  const commands = [
    command('expired', { expiresAt: NOW }),
    command('elsewhere', { targetDeviceId: 'other' }),
    command('earlier', { sessionGeneration: 0 }),
    command('malformed', { payload: {} }),
    command('failing', { commandType: 'refresh_context_v1' }),
    command('sound'),
  ];
  const { wake, store } = await setUp(
    { commands },
    {},
    { adapters: { refreshContext: () => Promise.reject(new Error('no')) } },
  );
  // 1 succeeded, 3 ignored, 1 retrying and 1 dead letter make up the 6 claimed, so the failing
  // commands did not end the run.
  expect((await wake()).execution).toMatchObject({ claimed: 6, succeeded: 1, ignored: 3, retrying: 1, deadLetter: 1 });
  // An invalid payload is given up at once. The adapter's plain Error is retryable instead, and
  // waits 15 s after its first attempt.
  expect(await Promise.all(commands.map(({ commandId }) => store.getCommand(commandId)))).toMatchObject([
    { state: 'ignored_expired' },
    { state: 'ignored_wrong_device' },
    { state: 'ignored_wrong_session' },
    { state: 'dead_letter', lastErrorCode: 'invalid_payload' },
    { state: 'retry_waiting', lastErrorCode: 'adapter_failure', nextAttemptAt: NOW + 15_000 },
    { state: 'succeeded' },
  ]);
});

// All 60 commands are stored by the first pull, and the limit of one run leaves 10. The second
// pull fails offline, so those run on the stored runtime and negotiation state.
test('what one wake leaves of 60 commands runs in the next, also offline', async () => {
  const { wake } = await setUp({ commands: Array.from({ length: 60 }, (_, number) => command(`c${number}`)) });
  expect((await wake()).execution.succeeded).toBe(50);
  phone.network.disconnect();
  expect((await wake()).execution.succeeded).toBe(10);
});

test('what one wake leaves of 60 entries goes out with the next', async () => {
  const { host, wake } = await setUp();
  // Recorded offline, so that no entry can leave before the first wake.
  phone.network.disconnect();
  for (let number = 0; number < 60; number += 1) await host.recordFieldAction(LOG);
  phone.network.connect();
  // The first batch is full, so no second one follows in that wake. The next wake claims the
  // remaining 10.
  expect([await wake(), await wake()]).toMatchObject([{ fieldActions: { sent: 50 } }, { fieldActions: { sent: 10 } }]);
});

test('a page that the store refuses changes nothing', async () => {
  const { wake, transport, everything } = await setUp();
  await wake();
  const stored = await everything();
  transport.pullCommands = async () => page({ runtimeEnabled: false, commands: [command('unseen')] });
  // The refused page says that the runtime is off. That blockedByNegotiation is null shows that
  // the cycle went by the stored state and not by that page.
  expect(await wake()).toMatchObject({ pull: { status: 'error' }, execution: { blockedByNegotiation: null } });
  expect(await everything()).toEqual(stored);
});

const [WAITS, DONE] = ['retry_waiting', 'done'];

// Each case gives the server's answer to actions a and b, the states they end in and the error of
// the drain. With the first receipt missing, b waits as well although its own receipt is there.
// With a stranger both are done, yet the drain still reports an error. A refusal is a valid
// answer: no error, one sent and one dead letter.
test.each<
  [string, (a: FieldActionReceipt, b: FieldActionReceipt) => FieldActionReceipt[], string[], string | undefined]
>([
  ['a receipt twice', (a, b) => [a, b, b], [WAITS, WAITS], 'duplicate field receipt for b'],
  ['the first missing', (_, b) => [b], [WAITS, WAITS], 'Server omitted the exact receipt for a'],
  [
    'another hash',
    (a, b) => [a, { ...b, payloadHash: 'f'.repeat(64) }],
    [DONE, WAITS],
    'MobileAgentV1 transaction failed',
  ],
  [
    'a stranger',
    (a, b) => [a, b, { ...a, operationId: 'c' }],
    [DONE, DONE],
    'Server returned an unknown field receipt: c',
  ],
  ['a refusal', (a, b) => [{ ...a, status: 'rejected' }, b], ['dead_letter', DONE], undefined],
])('an answer to two field actions with %s', async (_, answer, states, error) => {
  const { host, store, wake } = await setUp(
    {},
    { sendFieldActions: async ({ actions: [a, b] }) => ({ receipts: answer(accepting(a!), accepting(b!)) }) },
  );
  for (const operationId of ['a', 'b']) {
    await host.recordFieldAction({ ...LOG, operationId });
    // Gives the two actions different times, so that a comes before b both in the batch and in the
    // list of states.
    time.now += 1;
  }
  expect((await wake()).fieldActions).toMatchObject(
    error ? { error: expect.stringContaining(error) } : { sent: 1, deadLettered: 1 },
  );
  expect((await store.listFieldActions(SESSION)).map(({ state }) => state)).toEqual(states);
});

// The two errors differ in shape, one with a code on the error itself and one with a code in its
// data. Neither may count as an attempt.
test.each([
  ['a silent server', Object.assign(new Error('mobile_agent_call_timeout'), { code: 'ETIMEDOUT' })],
  ['an ended session', Object.assign(new Error('Uncaught ConvexError'), { data: { code: 'invalid_session' } })],
])('an evening of tries that met %s uses none up, and the next good answer takes what waits', async (_, error) => {
  const unheard = (): Promise<never> => Promise.reject(error);
  const wire = { query: unheard, mutation: unheard, action: unheard };
  const workerReplyDrain = createMobileAgentRelease1WorkerReplyDrain(wire);
  const { transport, wake, recordOneOfEach } = await setUp({}, {}, { workerReplyDrain });
  await wake();
  // A copy of the accepting methods, taken before two of them are replaced, so that they can be
  // put back later.
  const answering = { ...transport };
  const { sendFieldActions, sendNotificationOpenedEvents } = createMobileAgentRelease1Transport(wire);
  // Pulling still works, so the runtime stays enabled and the events are really tried instead of
  // skipped.
  Object.assign(transport, { sendFieldActions, sendNotificationOpenedEvents });
  await recordOneOfEach();
  // 30 tries ten minutes apart cover five hours. If each counted, a reply would be given up, as
  // that happens after its tenth attempt.
  for (let tries = 0; tries < 30; tries += 1) {
    time.now += 600_000;
    await wake();
  }
  Object.assign(transport, answering);
  // The replies go through wire and not through the transport, so they need their own change to an
  // answer that succeeds.
  wire.mutation = () => Promise.resolve({ messageId: 'm' }) as Promise<never>;
  expect(await wake()).toMatchObject({
    fieldActions: ONE_SENT,
    notificationEvents: ONE_SENT,
    workerReplies: { sent: 1 },
  });
});

// Tells an outage from a bad row. A server error without a verdict spends an attempt only if
// another row of the same batch got through. While the server is away nothing does, so 12 hours
// cost nothing; once it is back, the spoilt row keeps failing beside rows that succeed and is at
// last given up.
test('after an outage all goes out in its order, and only what the server fails on beside others is given up', async () => {
  let isAway = true;
  const arrived: string[] = [];
  async function mutation(name: string, args: Record<string, unknown>) {
    const text = JSON.stringify(args);
    // Anything spoilt fails at all times. During the outage the rest fails too, except a call that
    // carries the first item.
    if (text.includes('spoilt') || (isAway && !text.includes('first')))
      throw new Error(`[CONVEX M(${name})] Server Error`);
    const rows = ['receipts', 'events', 'actions'].flatMap((member) => (args[member] ?? []) as FieldAction[]);
    // Picks out the quoted strings that begin with one of the three prefixes, in the order in
    // which the calls succeed.
    arrived.push(...(text.match(/(?<=")(opened|written|said)_\w+/g) ?? []));
    // One answer that suits every call made here: a message id for a reply, a count for events and
    // receipts for field actions.
    return { messageId: 'm', accepted: rows.length, receipts: rows.map(accepting) };
  }
  const wire = { query: mutation, mutation, action: mutation } as never;
  const workerReplyDrain = createMobileAgentRelease1WorkerReplyDrain(wire);
  const { host, store, transport, wake } = await setUp({}, {}, { workerReplyDrain });
  // The pull keeps its fake, so the outage hits only what is sent.
  Object.assign(transport, { ...createMobileAgentRelease1Transport(wire), pullCommands: transport.pullCommands });
  const record = async (id: string) => {
    // Each item gets a later time than the one before, which fixes the order that is checked
    // below.
    time.now += 1;
    await host.recordNotificationOpened({ messageId: `opened_${id}` });
    await host.recordFieldAction({ ...LOG, operationId: `written_${id}` });
    await host.recordWorkerReply({ ...REPLY, clientMessageId: id, body: `said_${id}` });
  };
  const passHours = async (hours: number, beforeWake?: (count: number) => Promise<void>) => {
    // Six wakes an hour, ten minutes apart.
    for (let count = 0; count < hours * 6; count += 1) {
      time.now += 600_000;
      await beforeWake?.(count);
      await wake();
    }
  };

  // The server goes down just after it has taken the first.
  for (const id of ['first', 'a', 'spoilt', 'c']) await record(id);
  await passHours(12);
  isAway = false;
  // A single wake must bring out everything that waited, apart from the spoilt rows.
  await wake();
  const inOrder = (ids: string[]) => ['written', 'opened', 'said'].flatMap((kind) => ids.map((id) => `${kind}_${id}`));
  // Within a cycle field actions go first, then opened notifications, then replies. The Set drops
  // repeats, because one id can stand more than once in the arguments of a call.
  expect([...new Set(arrived)]).toEqual([...inOrder(['first']), ...inOrder(['a', 'c'])]);
  expect(await store.getHealth()).toMatchObject({ deadLetterFieldActions: 0, deadLetterWorkerReplies: 0 });

  // Adds a fresh item before each of 30 wakes, so that the spoilt rows have others beside them
  // that succeed, and their failures begin to count.
  await passHours(5, (count) => record(`later_${count}`));
  expect(await store.getHealth()).toMatchObject({
    ...{ deadLetterFieldActions: 1, retryingFieldActions: 0 },
    ...{ deadLetterNotificationEvents: 1, pendingNotificationEvents: 0 },
    ...{ deadLetterWorkerReplies: 1, retryingWorkerReplies: 0 },
  });
});

test('a network that is lost after the first of several tells nothing against the others', async () => {
  const workerReplyDrain = createMobileAgentRelease1WorkerReplyDrain({
    async mutation(_name: string, args: object) {
      // A timeout, unlike a server error, leaves open whether the server heard the call at all.
      if (JSON.stringify(args).includes('said_b')) throw Object.assign(new Error('lost'), { code: 'ETIMEDOUT' });
      return { messageId: 'm' };
    },
  } as never);
  const { host, store, wake } = await setUp({}, {}, { workerReplyDrain });
  for (const id of ['a', 'b']) {
    time.now += 1;
    await host.recordWorkerReply({ ...REPLY, clientMessageId: id, body: `said_${id}` });
  }
  await wake();
  expect((await store.getWorkerReply(SESSION, 'a'))!.state).toBe('done');
  const { attemptCount, lastErrorCode } = (await store.getWorkerReply(SESSION, 'b'))!;
  // The attempt for b is not counted although a got through in the same wake, but the error code
  // is still kept on the row.
  expect([attemptCount, lastErrorCode]).toEqual([0, 'worker_reply_transport_failure']);
});

test('a reply that ten attempts did not deliver waits for the worker, who can send it again', async () => {
  // The answer neither accepts nor rejects the reply, which counts as a protocol error and spends
  // an attempt each time.
  const workerReplyDrain = jest.fn().mockResolvedValue({ acceptedClientMessageIds: [], rejected: [] });
  const { host, store, wake } = await setUp({}, {}, { workerReplyDrain });
  const stored = async () => (await store.getWorkerReply(SESSION, 'reply'))!;
  await host.recordWorkerReply(REPLY);
  const waits = [];
  for (let attempt = 1; attempt < 10; attempt += 1) {
    await wake();
    const { nextAttemptAt, lastErrorCode } = await stored();
    expect(lastErrorCode).toBe('worker_reply_protocol_error');
    waits.push((nextAttemptAt! - time.now) / 1000);
    // Moves to the exact moment at which the reply is due again, so each wake makes one attempt.
    time.now = nextAttemptAt!;
  }
  // The wait doubles from 30 s. The seventh would be 1920 s and is cut to the limit of 1800 s.
  expect(waits).toEqual([30, 60, 120, 240, 480, 960, 1800, 1800, 1800]);
  // The loop made nine attempts; this wake makes the tenth, after which the reply is no longer
  // retried by itself.
  expect((await wake()).workerReplies).toMatchObject({ deadLetter: 1 });

  // Set before the retry, because retryWorkerReply leads to a send without another wake.
  workerReplyDrain.mockResolvedValue({ acceptedClientMessageIds: ['reply'], rejected: [] });
  expect(await host.retryWorkerReply('reply')).toEqual({ status: 'completed', details: { requeued: true } });
  await until(async () => expect((await stored()).state).toBe('done'));
});
