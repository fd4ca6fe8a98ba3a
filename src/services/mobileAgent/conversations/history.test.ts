/*
 * Checks how a held conversation view is merged with a newer or an older page, and which page is
 * asked for next. The views are built by hand, `local` for what the phone knows alone and `served`
 * for a server's answer. In each merge the held view is the first argument, and a third argument
 * of true marks the second as an older page.
 */
import type { ConversationMessage } from '../conversationMessages';
import { conversationHistoryRequest, mergeConversationHistory as merge } from './history';
import { WITHOUT_SERVER } from './serverPage';
import type { ConversationThreadView as View } from './types';

/**
 * The cast allows a message with only the fields that matter here; all share the time 1 unless a
 * test sets another.
 */
const message = (key: string, fields: Partial<ConversationMessage> = {}) =>
  ({ key, messageId: null, clientMessageId: null, threadId: 't', createdAt: 1, ...fields }) as ConversationMessage;
const local = (fields: Partial<View>): View => ({
  ...WITHOUT_SERVER,
  threadId: 't',
  title: null,
  messages: [],
  ...fields,
});
const served = (fields: Partial<View>) => local({ readStatus: 'ready', remoteAvailable: true, ...fields });

// With version 2 the cursor is decisive: without one there is no request, even though a time is
// given. Otherwise the time is used, and 0 is a valid time and not a missing one.
test.each<[Partial<View>, object | null]>([
  [{ hasMore: true, paginationVersion: 2, nextCursor: 'c', nextBefore: 4 }, { cursor: 'c' }],
  [{ hasMore: true, paginationVersion: 2, nextBefore: 4 }, null],
  [{ hasMore: true, nextBefore: 0 }, { before: 0 }],
  [{ hasMore: false, nextBefore: 4 }, null],
])('after %j the older page is %j', (fields, request) => {
  expect(conversationHistoryRequest(served(fields))).toEqual(request);
});

test('a message that has arrived is never shown as on its way again, nor changed by an older page', () => {
  const done = message('a', { messageId: 'm', syncState: 'done' });
  const held = served({ messages: [done], replyToMessageId: 'newest' });
  // The phone's copy is still 'processing' and has no message id, so it must not displace the one
  // that has arrived.
  expect(merge(held, local({ messages: [message('a', { syncState: 'processing' })] })).messages).toEqual([done]);
  const older = served({
    messages: [message('b', { createdAt: 0 }), { ...done, body: 'Alt' }],
    replyToMessageId: 'old',
  });
  // The older page adds 'b' in front, but its other text for the known message and its reply
  // target are both ignored.
  expect(merge(held, older, true)).toMatchObject({ messages: [{ key: 'b' }, done], replyToMessageId: 'newest' });
});

test.each(['office', undefined] as const)(
  'what the server tells of a message that the phone has forgotten stays (%s)',
  (view) => {
    // The body is the notice left after the text was deleted under the retention rules. Unlike an
    // ordinary held text it gives way to an older page, and later refreshes that bring the notice
    // again must not undo that.
    const forgotten = message('a', { messageId: 'm', body: '[șters conform politicii de retenție]' });
    const told = { ...forgotten, body: 'Mâine la 7' };
    const newest = message('b', { createdAt: 2, body: 'Da' });
    const held = served({ view, messages: [forgotten, newest] });
    const withOlder = merge(held, served({ view, messages: [told] }), true);
    expect(withOlder.messages).toEqual([told, newest]);
    expect(merge(withOlder, served({ view, messages: [forgotten, newest] })).messages).toEqual([told, newest]);
    expect(merge(withOlder, local({ view, messages: [forgotten] })).messages).toEqual([told, newest]);
  },
);

test('a refresh without the server keeps what only the server knows, its refusal too', () => {
  const known = { title: 'Zid', incidentId: 'i', hasMore: true, paginationVersion: 2, nextCursor: 'c' } as const;
  const offline = local({ messages: [message('a')] });
  expect(merge(served(known), offline)).toMatchObject({ ...known, readStatus: 'unavailable' });
  // After a refusal the phone's messages stay hidden, whereas a missing session, checked next,
  // still lets them show.
  expect(merge(local({ readStatus: 'forbidden' }), offline)).toMatchObject({ readStatus: 'forbidden', messages: [] });
  expect(merge(local({ readStatus: 'session_required' }), offline)).toEqual({
    ...offline,
    readStatus: 'session_required',
  });
});

// The message id matches across threads. The client message id matches only within the same
// thread, for which 'office:primary' counts here because 't' is the thread that the office view
// writes to; in 'other' it makes a second message.
test.each<[Partial<ConversationMessage>, number]>([
  [{ messageId: 'm', threadId: 'other' }, 1],
  [{ clientMessageId: 'c', threadId: 'office:primary' }, 1],
  [{ clientMessageId: 'c', threadId: 'other' }, 2],
])('in the office’s view %j under a new key makes %i', (fields, count) => {
  const messages = [message('old', { messageId: 'm', clientMessageId: 'c' })];
  const held = served({ view: 'office', composeThreadId: 't', messages });
  expect(merge(held, local({ view: 'office', messages: [message('new', fields)] })).messages).toHaveLength(count);
});
