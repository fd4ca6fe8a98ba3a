/*
 * Checks that local rows and their server copies become one entry per message, first in a single
 * thread and then in the office view, and which media targets and subjects are accepted. The
 * builders make partial rows, cast to the full types. Each source has its own time (inbox 1, reply
 * 2, text 3, medium 4, server 100) and the bodies are 'Local' or 'Server', so an expected value
 * shows which copy it was taken from.
 */
import type { FieldAction, MediaManifest, WorkerInboxItem, WorkerReply } from '@/database/mobileAgentV1';
import {
  conversationMediaTarget,
  mergeOfficeConversationMessages,
  mergeWorkerConversationMessages,
  type OfficeConversationSources,
  type RemoteConversationMessage,
  readConversationMediaSubject,
} from '.';

const TASK = { subjectType: 'task', subjectId: 'wall' } as const;
const WAITING = { state: 'pending', failureDisposition: null, lastErrorMessage: null };
const NOTHING = { inbox: [], replies: [], fieldActions: [], mediaManifests: [], remote: [], composeThreadId: null };

const inboxItem = (messageId: string, changes = {}) =>
  ({
    messageId,
    threadId: 't',
    kind: 'message',
    body: 'Local',
    payload: {},
    receivedAt: 1,
    ...changes,
  }) as WorkerInboxItem;

const reply = (clientMessageId: string, threadId = 't') =>
  ({ ...WAITING, clientMessageId, threadId, body: 'Local', context: {}, createdAt: 2 }) as WorkerReply;

const text = (operationId: string, changes = {}) =>
  ({
    ...WAITING,
    operationId,
    actionType: 'conversation_text',
    subject: TASK,
    payload: { body: 'Local' } as object,
    canonicalEntityId: null,
    occurredAt: 3,
    ...changes,
  }) as FieldAction;

const medium = (clientMessageId: string, changes = {}) =>
  ({
    ...WAITING,
    clientMessageId,
    threadId: 't',
    serverMessageId: null,
    mediaKind: 'photo',
    replyToMessageId: null,
    metadata: {},
    occurredAt: 4,
    ...changes,
  }) as MediaManifest;

/**
 * By default a delivered copy of the worker's own message. The message id is 'server-' plus the
 * given id, so `onServer('m')` matches an inbox item called 'server-m', and `onServer('r')`
 * matches the reply 'r' by its client id.
 */
function onServer(id: string, changes: Partial<RemoteConversationMessage> = {}): RemoteConversationMessage {
  return {
    messageId: `server-${id}`,
    clientMessageId: id,
    threadId: 't',
    direction: 'inbound',
    authorKind: 'worker',
    body: 'Server',
    intent: null,
    mediaKind: 'text',
    status: 'delivered',
    replyToMessageId: null,
    createdAt: 100,
    ...changes,
  };
}

describe('one thread', () => {
  const merge = (sources: Partial<OfficeConversationSources>) =>
    mergeWorkerConversationMessages({ ...NOTHING, threadId: 't', subject: TASK, ...sources });

  test('shows its own messages of every source in the order of time', () => {
    // Left out are the task item, the text without words, the action that is no conversation text,
    // and whatever belongs to another thread or subject.
    const messages = merge({
      inbox: [inboxItem('m'), inboxItem('task', { kind: 'task' }), inboxItem('far', { threadId: 'other' })],
      replies: [reply('r2'), reply('r1'), reply('far', 'other')],
      fieldActions: [
        text('x'),
        text('empty', { payload: { body: '' } }),
        text('event', { actionType: 'task_event' }),
        text('far', { subject: { ...TASK, subjectId: 'roof' } }),
      ],
      mediaManifests: [medium('p'), medium('q', { replyToMessageId: 'm' }), medium('v', { mediaKind: 'voice' })],
    });
    // r2 is passed in before r1 with the same time, so the key decides and r1 comes first. Of the
    // two photos only q answers a message, which makes it a proof.
    expect(messages.map(({ key, intent }) => `${key} ${intent}`)).toEqual([
      'server:m message',
      'client:r1 worker_reply',
      'client:r2 worker_reply',
      'client:x worker_reply',
      'client:p worker_photo_message',
      'client:q worker_photo_proof',
      'client:v worker_voice_note',
    ]);
  });

  test.each([
    ['queued', { syncState: 'pending', body: 'Local', messageId: null }],
    ['failed', { syncState: 'pending', body: 'Local', messageId: null }],
    ['seen', { syncState: 'done', body: 'Server', messageId: 'server-r' }],
  ] as const)('a reply whose copy is %s keeps its key and its time', (status, shown) => {
    // An unconfirmed copy, even a failed one, leaves the local row as it was. A confirmed one
    // brings the server's body and id, but the time stays 2 and does not become 100, so the entry
    // keeps its place in the list.
    expect(merge({ replies: [reply('r')], remote: [onServer('r', { status })] })).toMatchObject([
      { ...shown, key: 'client:r', createdAt: 2 },
    ]);
  });

  test("shows the office's messages once, and only when they are delivered", () => {
    // 'm' is also in the inbox and both share one key, with the server's body and time winning.
    // 'draft' is not delivered and stays hidden. 'lost' is the worker's own message without a
    // local row, so its failure is shown.
    const remote = [
      onServer('m', { direction: 'outbound', officeSeenAt: 5 }),
      onServer('draft', { direction: 'outbound', status: 'queued' }),
      onServer('lost', { status: 'failed', createdAt: 101 }),
    ];
    expect(merge({ inbox: [inboxItem('server-m')], remote })).toMatchObject([
      { key: 'server:server-m', body: 'Server', createdAt: 100, syncState: 'received', officeSeenAt: null },
      { key: 'client:lost', syncState: 'dead_letter', failureDisposition: 'review_required' },
    ]);
  });
});

test('in the office view no key changes when the server names the threads and has the messages', () => {
  // Holds one row for each way of filing: the office thread, a subject's thread by action or by
  // photo, and a team thread, whose reply must not turn up in the results. The photo is filed by
  // subject because its thread id fits the subject in its metadata.
  const local = {
    ...NOTHING,
    replies: [reply('r', 'office:primary'), reply('team', 'team:masons')],
    fieldActions: [text('x')],
    mediaManifests: [
      medium('o', { threadId: 'office:primary' }),
      medium('p', { threadId: 'local:task:wall', metadata: { conversationSubject: { ...TASK, title: 'Wall' } } }),
    ],
  };
  // The server's title differs from the local 'Wall', so threads can match only by the subject's
  // type and id.
  const aboutTask = { threadId: 'wall thread', context: { ...TASK, title: 'The wall' } };
  const merge = (remote: RemoteConversationMessage[], composeThreadId: string | null) =>
    mergeOfficeConversationMessages({ ...local, remote, composeThreadId });

  const offline = merge([], null);
  // The text x has no title of its own: 'Wall' comes from photo p, which is filed before the
  // texts.
  expect(offline).toMatchObject([
    { key: 'office:primary:client:r', retryKind: 'reply', context: null },
    { key: 'subject:task:wall:client:x', retryKind: 'field', threadId: 'local:task:wall', context: { title: 'Wall' } },
    { key: 'office:primary:client:o' },
    { key: 'subject:task:wall:client:p', retryKind: 'reply' },
  ]);
  const halfway = merge([onServer('x', aboutTask)], 't');
  const delivered = merge([onServer('r'), onServer('o'), onServer('x', aboutTask), onServer('p', aboutTask)], 't');
  // In the halfway stage only x has arrived, yet p already moves to 'wall thread', because the
  // context of x tells which thread is about the wall.
  for (const later of [halfway, delivered]) {
    expect(later.map(({ key }) => key)).toEqual(offline.map(({ key }) => key));
    expect(later.map(({ threadId }) => threadId)).toEqual(['t', 'wall thread', 't', 'wall thread']);
  }
  expect(halfway.map(({ syncState }) => syncState)).toEqual(['pending', 'done', 'pending', 'pending']);
});

// A missing subject counts like null. Only a local thread is addressed by what it is about, and
// the title is left out of that target.
test.each([
  ['office:primary', null, { destination: 'office' }],
  ['t', undefined, { threadId: 't' }],
  ['local:task:wall', { ...TASK, title: 'Wall' }, TASK],
])('media of "%s" have a target', (threadId, subject, target) => {
  expect(conversationMediaTarget(threadId, subject)).toEqual(target);
});

// Each row breaks one rule: a team thread, a blank id, a subject on a thread that is not local, a
// local thread without its subject, a subject other than the thread's, and a padded id that would
// otherwise fit.
test.each([
  ['team:masons', null],
  [' ', null],
  ['t', TASK],
  ['local:task:wall', null],
  ['local:task:roof', TASK],
  ['local:task:wall ', { ...TASK, subjectId: 'wall ' }],
])('media of "%s" about %j have none', (threadId, subject) => {
  expect(() => conversationMediaTarget(threadId, subject)).toThrow('conversation_media_destination_invalid');
});

test("a subject's title is cut, its id never", () => {
  // A project id that is no text is dropped without refusing the whole subject.
  expect(readConversationMediaSubject({ ...TASK, projectId: 7, title: 'x'.repeat(300) })).toEqual({
    ...TASK,
    title: 'x'.repeat(200),
  });
  // One character over the limit of 180.
  expect(readConversationMediaSubject({ ...TASK, subjectId: 'x'.repeat(181) })).toBeNull();
});
