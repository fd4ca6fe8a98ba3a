/*
 * Runs the conversation bridge against a simulated backend and phone: reading and paging threads,
 * opening media, and sending to a team. A test signs a worker in, changes the office or the
 * network through the simulator, and checks what the bridge returns. Where the server's answer
 * itself matters, `answering` replaces the wire for that one call. The simulated phone is shared
 * by the tests, so the network is connected again and mocks are restored between them.
 */
import { officeTime } from '@/utils/time';
import '@/services/offlineSync/testing/backendAddress';
import { DEMONSTRATION } from '@simulator/backend';
import { addMessage, threadFor } from '@simulator/backend/rules/agent/threads';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { files } from '#platform/files';
import { http } from '#platform/http';
import { clearPlainCopies } from '@/platform/plainCopies';
import { convex } from '@/services/foundation/convex';
import { withSyncEngine } from '@/services/offlineSync/testing';
import { useAuthStore } from '@/store/authStore';
import * as bridge from '../bridge';
import { conversationHistoryRequest, mergeConversationHistory } from './history';
import { queueConversationText } from './sending';

const { company: companyId, team: teamId } = DEMONSTRATION;
const { ion, andrei, mihai } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;
const { backend } = withSyncEngine();
const office = () => backend().controls;
const read = bridge.getMobileAgentRelease1Conversation;
const wake = bridge.handleMobileAgentRelease1Wake;
/**
 * Answers queries and actions alike with one function, so a test need not know which of the two a
 * call uses. The other parts of the production wire stay as they are.
 */
const answering = (answer: (args: object) => unknown): bridge.MobileAgentWire => ({
  ...bridge.productionWire,
  query: async (_, args) => answer(args),
  action: async (_, args) => answer(args),
});
const shown = ({ messages }: bridge.ConversationThreadView) => messages.map(({ body, syncState }) => [body, syncState]);

/**
 * The wake comes last, so that the phone has synchronised as this worker before the test goes on.
 * Signing in a second worker takes over from the first, which the tests on changed sessions rely
 * on.
 */
async function signIn(workerId: string): Promise<void> {
  await useAuthStore.getState().loginWithToken(office().createSignInLink({ workerId }), { takesOver: true });
  await bridge.ensureMobileAgentRelease1Configured().publishCapabilities();
  await wake();
}

/**
 * Each call makes a new client message id. A test that means to send the same message twice has to
 * keep the object and pass it again.
 */
const submission = (threadId: string) => ({
  clientMessageId: bridge.createWorkerReplyClientMessageId(),
  threadId,
  replyToMessageId: null,
  occurredAt: officeTime.now(),
  subject: null,
});

beforeAll(() => phone.application.setState('background'));
// A test that disconnects the phone leaves it so; without this the next one would start offline.
beforeEach(() => phone.network.connect());
afterEach(() => jest.restoreAllMocks());

describe('the view', () => {
  test('a text about a site shows at once offline, and once when the server has a thread for it', async () => {
    await signIn(mihai);
    const subject = { subjectType: 'site', subjectId: aviatiei } as const;
    phone.network.disconnect();
    const sent = { ...submission('office:primary'), subject };
    // Both rounds pass the same client message id, so the second must not add a message. The text
    // is also trimmed on the way: ' Ciment ' is read back as 'Ciment'.
    for (const _ of ['sent', 'sent again'])
      await queueConversationText({ companyId, workerId: mihai }, ' Ciment ', sent);
    // The submission names the office thread, yet the text is found by its subject. As no server
    // thread for the site is known, the view gets the phone's own id for it.
    const offline = await read({ ...subject, localOnly: true });
    expect(offline).toMatchObject({ threadId: `local:site:${aviatiei}`, readStatus: 'unavailable', title: null });
    expect(offline.messages).toMatchObject([{ body: 'Ciment', direction: 'from_worker' }]);

    phone.network.connect();
    await until(async () => {
      await bridge.retryMobileAgentRelease1FieldAction(sent.clientMessageId);
      await phone.time.advance(60_000);
      await wake();
      // The arrays are matched with their length, so this also proves that the two calls to queue
      // the text made one thread with one message.
      expect(office().listThreads({ workerId: mihai })).toMatchObject([{ messages: [{ body: 'Ciment' }] }]);
    });
    const threadId = office().listThreads({ workerId: mihai })[0]!._id;
    office().markThreadSeen({ threadId });
    const messageId = office().answerWorker({ workerId: mihai, threadId, kind: 'proof_request', body: 'O poză?' });
    await wake();
    // Asking by message id finds the thread around the message and makes that message the one to
    // reply to. The worker's own text now has the state 'done' and the time at which the office
    // saw it.
    expect(await read({ messageId })).toMatchObject({
      threadId,
      subject,
      replyToMessageId: messageId,
      replyToIntent: 'proof_request',
      messages: [{ syncState: 'done', officeSeenAt: expect.any(Number) }, { body: 'O poză?' }],
    });
    expect((await read({ view: 'office' })).messages).toMatchObject([{ context: subject }, { context: subject }]);

    // The same thread id asked for by another worker yields a refusal and no messages, and nothing
    // of the first worker is left in the office view.
    await signIn(andrei);
    expect(await read({ threadId })).toMatchObject({ readStatus: 'forbidden', messages: [] });
    expect((await read({ view: 'office' })).messages).toEqual([]);
  });

  test('pages lead through a long conversation without a gap, and a refresh keeps them', async () => {
    await signIn(andrei);
    const threadId = backend().change((db) => {
      const thread = threadFor(db, db.get('workers', andrei)!, { destination: 'office' });
      const said = { direction: 'outbound', authorKind: 'supervisor', intent: 'message', mediaKind: 'text' } as const;
      // The bodies count up together with the times, so the expected order after paging is simply
      // 1 to 230, and a gap or a repeated message shows at once.
      for (let at = 1; at <= 230; at += 1)
        addMessage(db, thread, { ...said, status: 'seen', body: `${at}`, createdAt: at });
      return thread._id;
    });
    for (const request of [{ threadId }, { view: 'office' as const }]) {
      let view = await read(request);
      // The loop ends when the merged view has no older page to ask for. Each page is merged as an
      // older one, which the third argument says.
      for (let page = conversationHistoryRequest(view); page; page = conversationHistoryRequest(view)) {
        view = mergeConversationHistory(view, await read({ ...request, ...page }), true);
      }
      expect(view.messages.map(({ body }) => Number(body))).toEqual(Array.from({ length: 230 }, (_, at) => at + 1));
      // A refresh fetches the newest page again. The single thread keeps all 230 messages and
      // stays at its beginning, while the office view falls back to the newest 100 and offers
      // older pages again.
      const refreshed = mergeConversationHistory(view, await read(request));
      expect([refreshed.messages.length, refreshed.hasMore]).toEqual(request.view ? [100, true] : [230, false]);
    }
  });

  test('a thread shows the newest of very many replies', async () => {
    await signIn(DEMONSTRATION.workers.vasile);
    phone.network.disconnect();
    // The first reply goes to 'old' and the other 201 to 'new', which is one more than the 200
    // that a thread shows. The message left out must be the oldest of them, so the last one shown
    // is still '202'.
    for (let number = 1; number <= 202; number += 1) {
      const threadId = number === 1 ? 'old' : 'new';
      const reply = {
        ...submission(threadId),
        body: `${number}`,
        occurredAt: officeTime.told(Date.now() - 1000 + number),
      };
      await bridge.recordMobileAgentRelease1WorkerReply(reply);
    }
    // The request names no thread, so the view opens the one with the newest reply.
    const { threadId, messages } = await read({ localOnly: true });
    expect([threadId, messages.length, messages.at(-1)?.body]).toEqual(['new', 200, '202']);
  });

  test('the server’s refusals and faults become the read status', async () => {
    await signIn(ion);
    // This one text on the phone makes the counts below telling: 1 means that the phone's own
    // messages are still shown, 0 that they are withheld.
    await queueConversationText({ companyId, workerId: ion }, 'Salut', submission('thread'));
    const refusing = (data: object) => answering(() => Promise.reject(Object.assign(new Error('No'), { data })));
    // An expired session empties the office view but leaves the thread readable from the phone,
    // whereas an inactive worker sees neither. An overloaded server hides nothing. The last row is
    // an answer that arrives but has no list of messages, and it counts as no answer.
    for (const [wire, readStatus, inOffice, inThread] of [
      [refusing({ code: 'invalid_session', sessionCode: 'session_expired' }), 'session_required', 0, 1],
      [refusing({ code: 'worker_inactive' }), 'forbidden', 0, 0],
      [refusing({ code: 'overloaded' }), 'unavailable', 1, 1],
      [answering(() => ({ enabled: true, messages: 'none' })), 'unavailable', 1, 1],
    ] as const) {
      const views = [await read({ view: 'office', wire }), await read({ threadId: 'thread', wire })];
      expect(views.map((view) => [view.readStatus, view.messages.length])).toEqual([
        [readStatus, inOffice],
        [readStatus, inThread],
      ]);
    }
  });

  test('a page is taken only as far as it is sound', async () => {
    await signIn(ion);
    const sound = { _id: 'm', threadId: 't', direction: 'outbound', authorKind: 'supervisor', status: 'seen' };
    const message = { ...sound, body: 'Bun', intent: 'message', createdAt: 5 };
    // Of the three items only the first is taken: the second has an unknown status and the third
    // is no object. The faulty ones do not spoil the rest of the page.
    const page = { messages: [message, { ...message, _id: 'n', status: 'lost' }, null], hasMore: true };
    // The next cursor equals the one that was asked with, and so does the next time in the request
    // with `before: 9`. Either would fetch the same page for ever, so the view gives null instead.
    const paged = { ...page, thread: { _id: 't' }, paginationVersion: 2, nextCursor: 'same', nextBefore: 9 };
    const view = await read({ threadId: 't', cursor: 'same', wire: answering(() => paged) });
    expect([shown(view), view.hasMore, view.nextCursor]).toEqual([[['Bun', 'received']], true, null]);
    expect((await read({ threadId: 't', before: 9, wire: answering(() => paged) })).nextBefore).toBeNull();
    // The answer is about thread 't' while 'other' was asked for, so its messages must not be
    // shown under the wrong thread.
    expect((await read({ threadId: 'other', wire: answering(() => paged) })).readStatus).toBe('forbidden');

    // In turn: a thread that exists only on the phone has no pages at the server, a cursor and a
    // time exclude each other, a time may not be negative, 201 characters are too long for a
    // thread id, and the office view does not page by time.
    for (const request of [
      { threadId: 'local:task:1', cursor: 'c' },
      { threadId: 't', cursor: 'c', before: 1 },
      { threadId: 't', before: -1 },
      { threadId: 't'.repeat(201), before: 1 },
      { view: 'office', before: 1 },
    ] as const) {
      await expect(read(request)).rejects.toThrow('conversation_cursor_invalid');
    }
  });

  test('a text that is written while the server is being asked is in that very answer', async () => {
    await signIn(ion);
    // The text is queued during the call, and the call then fails. It can be in the result only if
    // the phone's messages are read after the server has been waited for, not before.
    const wire = answering(async () => {
      await queueConversationText({ companyId, workerId: ion }, 'Între timp', submission('office:primary'));
      throw new Error('mobile_agent_call_timeout');
    });
    expect((await read({ view: 'office', wire })).messages.map(({ body }) => body)).toContain('Între timp');
  });

  test.each([{ view: 'office' as const }, { threadId: 't' }])(
    '%j is not answered to the next worker',
    async (request) => {
      await signIn(ion);
      // The other worker signs in before the answer returns, so the read begins as one worker and
      // ends as another. It has to fail, even though the phone could still show something.
      const wire = answering(() => signIn(andrei));
      await expect(read({ ...request, wire })).rejects.toThrow('conversation_session_changed');
    },
  );
});

describe('opening media', () => {
  const folder = () => `${files.cacheDirectory()}mobile-agent-view-v1/`;
  const plainCopies = async () => ((await files.exists(folder())) ? files.list(folder()) : []);
  // Each call has the office send a new photo, so no test finds media that an earlier one has
  // already downloaded.
  const photo = () =>
    ({
      messageId: office().answerWorker({ workerId: ion, kind: 'photo', body: 'Planul' }),
      mediaKind: 'photo',
    }) as const;
  // The folder is emptied because the tests count the plain copies in it.
  beforeEach(async () => {
    await signIn(ion);
    await clearPlainCopies();
  });

  test('it is downloaded once, opens again offline, and its plain copies can be removed', async () => {
    const wanted = photo();
    const first = await bridge.openMobileAgentRelease1ConversationMedia(wanted);
    phone.network.disconnect();
    const second = await bridge.openMobileAgentRelease1ConversationMedia(wanted);
    // The second opening succeeds without a network, so its bytes must come from what the first
    // one stored.
    expect([first.source, second.source, second.uri.endsWith('.jpg')]).toEqual(['download', 'cache', true]);
    expect(await files.readBytes(second.uri)).toEqual(await files.readBytes(first.uri));

    const foreign = `${files.cacheDirectory()}foreign.jpg`;
    await files.copy(first.uri, foreign);
    // Each opening made its own plain copy, so removing the first leaves one. The foreign file
    // lies outside the folder of plain copies and must survive the same call.
    for (const uri of [first.uri, foreign]) await bridge.removeMobileAgentRelease1TemporaryMedia(uri);
    expect([(await plainCopies()).length, await files.exists(foreign)]).toEqual([1, true]);
    await clearPlainCopies();
    expect(await plainCopies()).toEqual([]);
  });

  test('a worker who signs in during the download finds no copy and gets no grant', async () => {
    const wanted = photo();
    // The real function is kept so that the download still happens. The change of worker then
    // falls between the arrival of the bytes and their use.
    const download = http.requestBytes;
    jest.spyOn(http, 'requestBytes').mockImplementationOnce(async (request) => {
      const answer = await download(request);
      await signIn(andrei);
      return answer;
    });
    const open = () => bridge.openMobileAgentRelease1ConversationMedia(wanted);
    await expect(open()).rejects.toThrow('conversation_session_changed');
    await expect(open()).rejects.toThrow('media_not_found');
    expect(await plainCopies()).toEqual([]);
    // Back with the first worker the source is 'download' and not 'cache', so the interrupted
    // attempt has left nothing behind that counts as stored.
    await signIn(ion);
    expect((await open()).source).toBe('download');
  });

  test.each([{ expiresAt: 1 }, { byteLength: 1.5 }, { url: 'http://plain' }, { mediaKind: 'voice' }])(
    'a grant with %j is refused',
    async (fault) => {
      const wanted = photo();
      // A real grant is fetched first and one field of it is spoiled, so that field alone can be
      // the reason for the refusal.
      const grant = await bridge.getMobileAgentRelease1MediaPlaybackGrant(wanted);
      const wire = answering(() => ({ ...grant, ...fault }));
      await expect(bridge.getMobileAgentRelease1MediaPlaybackGrant({ ...wanted, wire })).rejects.toThrow(
        'media_playback_grant_invalid',
      );
    },
  );
});

test('a team takes a member’s message once, and none that was written for other members', async () => {
  // The session token is read at each call, so after another sign-in the same helper speaks for
  // the new worker.
  const call = (kind: 'query' | 'mutation', name: string, args: object) =>
    convex[kind]<{ membershipRevision: string; page: unknown[] }>(`teamConversations:${name}ForSession`, {
      sessionToken: useAuthStore.getState().sessionToken,
      ...args,
    });
  const paginationOpts = { cursor: null, numItems: 20 };
  await signIn(ion);
  expect((await call('query', 'listChannels', { paginationOpts })).page).toMatchObject([{ unreadCount: 2 }]);
  await call('mutation', 'markTeamRead', { teamId });
  // The revision is taken once, before the membership changes, and every later send repeats it.
  const { membershipRevision } = await call('query', 'listMessages', { teamId, paginationOpts });
  const send = (clientMessageId: string, body = 'Vin') =>
    call('mutation', 'sendMessage', { teamId, body, clientMessageId, expectedMembershipRevision: membershipRevision });

  const first = await send('one');
  office().setTeamMember({ teamId, workerId: andrei, isMember: false });
  // The repeated id returns the first result although the membership has changed since. The same
  // id with another text is a collision, and a new id with the old revision is refused.
  expect(await send('one')).toEqual(first);
  await expect(send('one', 'Nu vin')).rejects.toThrow('team_message_idempotency_collision');
  await expect(send('two')).rejects.toThrow('team_membership_changed');
  expect((await call('query', 'listChannels', { paginationOpts })).page).toMatchObject([{ unreadCount: 0 }]);

  await signIn(andrei);
  await expect(send('three')).rejects.toThrow('team_conversation_forbidden');
  await expect(call('query', 'listMessages', { teamId, paginationOpts })).rejects.toThrow(
    'team_conversation_forbidden',
  );
});
