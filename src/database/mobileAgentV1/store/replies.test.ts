/*
 * Checks the outbox of worker replies through a store opened anew in each test: storing and
 * repeating, refusals, limits, pruning and listing. Large tables are made by enqueueing one reply
 * and copying its row with SQL expressions, in which n is the number of the copy.
 */
import { officeTime } from '@/utils/time';
import { COLLEAGUE, copyFirstRow, DAY, ME, ME_AGAIN, NOW, openTestStore, reply } from '../testing';
import type { NewWorkerReply } from '../types';

const TABLE = 'worker_reply_outbox_v1';

test('a reply is stored once, and moves to the sign-in that repeats it', async () => {
  const { store } = await openTestStore();
  // 4002 characters are typed, but the blanks at both ends are trimmed first, which leaves exactly
  // the 4000 allowed. The 99 attempts asked for come back as 20.
  const first = reply('a', { body: ` ${'x'.repeat(4000)} `, context: { replyToMessageId: 'm' }, maxAttempts: 99 });
  expect(await store.enqueueWorkerReply(first)).toMatchObject({ created: true, deduplicated: false });
  expect(await store.enqueueWorkerReply({ ...first, scope: ME_AGAIN })).toMatchObject({
    created: false,
    deduplicated: true,
    reply: {
      body: 'x'.repeat(4000),
      context: first.context,
      maxAttempts: 20,
      originSessionGeneration: 1,
      sessionGeneration: 2,
    },
  });
  expect(await store.getWorkerReply(COLLEAGUE, 'a')).toBeNull();
});

// Each case changes a reply that is already stored as "a". The first seven are refused by the
// checks that precede the transaction, the last three because the id is taken. Contexts with the
// same entries in another order count as different, and an id taken by one worker is taken for a
// colleague too.
test.each<[string, Partial<NewWorkerReply>]>([
  ['deviceId is required', { scope: { ...ME, deviceId: ' ' } }],
  ['sessionGeneration must be a non-negative integer', { scope: { ...ME, sessionGeneration: 1.5 } }],
  ['worker reply identifier exceeds the safety limit', { threadId: 'x'.repeat(201) }],
  ['worker reply body is required', { body: '  ' }],
  ['worker reply body exceeds 4000 characters', { body: 'x'.repeat(4001) }],
  ['worker reply context is not serializable', { context: { size: 1n as never } }],
  ['worker reply timestamp is invalid', { createdAt: officeTime.told(0) }],
  ['worker reply id collision: a', { body: 'Other words' }],
  ['worker reply id collision: a', { context: { two: 2, one: 1 } }],
  ['worker reply id collision: a', { scope: COLLEAGUE }],
])('refuses with "%s"', async (message, changes) => {
  const { store } = await openTestStore();
  const first = reply('a', { context: { one: 1, two: 2 } });
  await store.enqueueWorkerReply(first);
  await expect(store.enqueueWorkerReply({ ...first, ...changes })).rejects.toThrow(message);
});

// The copies join the reply "a", which makes 1600 active rows in the first case and 2000 rows in
// the second. There only "a" is active, so it is the total that refuses.
test.each([
  ['pending', 1599, 'active limit reached'],
  ['dead_letter', 1999, 'total limit reached; dead letters require review'],
])('too many in "%s" refuse a new reply, but neither a repeat nor a colleague', async (state, copies, message) => {
  const { store, db } = await openTestStore();
  await store.enqueueWorkerReply(reply('a'));
  await copyFirstRow(db, TABLE, copies, { client_message_id: 'n', state: `'${state}'` });
  await expect(store.enqueueWorkerReply(reply('b'))).rejects.toThrow(message);
  expect((await store.enqueueWorkerReply(reply('a'))).deduplicated).toBe(true);
  expect((await store.enqueueWorkerReply(reply('b', { scope: COLLEAGUE }))).created).toBe(true);
});

test('a new reply makes room among the delivered ones only', async () => {
  const { store, db, rowsOf } = await openTestStore();
  await store.enqueueWorkerReply(reply('unsent'));
  await copyFirstRow(db, TABLE, 1002, { client_message_id: 'n', state: "'done'", updated_at: `${NOW} + n` });
  const ids = async () => (await rowsOf(TABLE)).map((row) => row.client_message_id);

  // This is 1002 delivered rows against the 1000 that are kept, so the two oldest, "1" and "2",
  // go. "unsent" stays because it was never delivered.
  await store.enqueueWorkerReply(reply('soon'));
  expect((await ids()).slice(0, 3)).toEqual(['unsent', '3', '4']);
  // A reply dated 31 days later puts every delivered row beyond the retention time. "unsent" and
  // "soon" are about as old, but age removes only what is done.
  await store.enqueueWorkerReply(reply('late', { createdAt: officeTime.told(NOW + 31 * DAY) }));
  expect(await ids()).toEqual(['unsent', 'soon', 'late']);
});

test('lists a thread from either end', async () => {
  const { store } = await openTestStore();
  const others = [reply('elsewhere', { threadId: 'other' }), reply('his', { scope: COLLEAGUE })];
  // "b" goes in before "a" at the same creation time, so the order of these two shows that the id
  // breaks the tie. "c" goes in after them but is a millisecond older, and so comes first.
  for (const one of [reply('b'), reply('a'), reply('c', { createdAt: officeTime.told(NOW - 1) }), ...others])
    await store.enqueueWorkerReply(one);
  const idsOf = async (options: Parameters<typeof store.listWorkerReplies>[1]) =>
    (await store.listWorkerReplies(ME, options)).map(({ clientMessageId }) => clientMessageId);
  // An empty thread id means every thread of this worker, hence "elsewhere"; the colleague's reply
  // is still left out.
  expect(await idsOf({ threadId: '' })).toEqual(['c', 'a', 'b', 'elsewhere']);
  expect(await idsOf({ threadId: 'thread', newestFirst: true, limit: 2 })).toEqual(['b', 'a']);
});
