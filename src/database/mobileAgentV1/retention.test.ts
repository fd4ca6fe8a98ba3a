/*
 * Checks what retention blanks, what it deletes and what it must leave, with every time counted
 * from a fixed NOW. Each story receives commands, sends some of what they produced, and then runs
 * retention with a later time. Claims and marks use one owner, since a row is marked by the owner
 * that leased it.
 */
import { runMobileAgentV1Retention } from './retention';
import {
  COLLEAGUE,
  command,
  DAY,
  fieldAction,
  fieldReceipt,
  ME,
  NOW,
  openTestStore,
  page,
  reply,
  tombstone,
} from './testing';
import type { MobileAgentScope, WorkerInboxKind } from './types';

const owner = 'sender';
const lease = (scope = ME) => ({ scope, owner, now: NOW });

async function openStory() {
  const opened = await openTestStore();
  const { store } = opened;
  /** A command that ran and whose item the worker opened. */
  async function receive(id: string, { scope = ME, kind = 'message' as WorkerInboxKind, messageId = id } = {}) {
    // Each page must start from the cursor the last one left, so it is read from the store and a
    // story can receive several commands in a row.
    const fromCursor = await store.getPullCursor(scope);
    await store.persistPulledPage(page({ scope, commands: [command(id, {}, scope)], fromCursor, nextCursor: id }));
    const leased = (await store.claimNextCommand(lease(scope)))!;
    // The message id can differ from the command id, so two workers can each hold an item named
    // "shared".
    await store.upsertInboxFromCommand({
      command: leased,
      kind,
      messageId,
      threadId: id,
      body: 'Text',
      title: 'Title',
    });
    // Success leaves a result receipt, and the opening below leaves an event; both wait to be
    // sent.
    await store.markCommandSucceeded(id, owner, {}, NOW);
    await store.recordNotificationOpened({ scope, messageId, openedAt: NOW });
  }
  // Claims first and marks after, as a sender would. Without this the command's traces stay unsent
  // and protect its text.
  async function sendAllOf(scope: MobileAgentScope) {
    for (const { receiptId } of await store.claimReceipts(lease(scope)))
      await store.markReceiptDone(receiptId, owner, NOW);
    for (const { eventId } of await store.claimNotificationOpenedEvents(lease(scope))) {
      await store.markNotificationOpenedEventDone(eventId, owner, NOW);
    }
  }
  return { ...opened, receive, sendAllOf };
}

test('after thirty days what the server has is blanked, and not a day before', async () => {
  const { store, db, receive, sendAllOf, rowsOf } = await openStory();
  await receive('a');
  // Command "a" moved the cursor to "a", so this page goes on from there.
  await store.persistPulledPage(page({ fromCursor: 'a', cancellations: [tombstone('other')] }));
  await sendAllOf(ME);
  await store.enqueueWorkerReply(reply('sent', { threadId: 'a' }));
  await store.claimWorkerReplies(lease());
  await store.markWorkerReplyDone('sent', owner, NOW);
  await store.recordTaskWorkerEvent({ scope: ME, taskId: 'task', eventType: 'seen', eventId: 'seen' });
  await store.claimTaskEvents(lease());
  await store.markTaskEventDone('seen', owner, NOW);
  const sentRows = async () =>
    (
      await Promise.all([
        store.listReceipts(),
        store.listNotificationOpenedEvents(),
        store.listTaskEvents(),
        store.listWorkerReplies(ME),
      ])
    ).flat();

  await runMobileAgentV1Retention(db, NOW + 29 * DAY);
  expect((await store.getInboxItem(ME, 'a'))?.body).toBe('Text');
  // Two receipts of the command, one opened event, one task event and one reply.
  expect(await sentRows()).toHaveLength(5);

  // The run before was two days earlier, so the limit of one run a day does not hold this one
  // back.
  await runMobileAgentV1Retention(db, NOW + 31 * DAY);
  // The item itself stays in the inbox; only its content goes. The command, cancellation and
  // journal rows below are treated alike, while sent rows are deleted.
  expect(await store.getInboxItem(ME, 'a')).toMatchObject({
    body: '[șters conform politicii de retenție]',
    title: null,
    payloadJson: '{}',
  });
  expect((await store.getCommand('a'))?.payload).toEqual({});
  expect((await store.getCancellation('other'))?.reason).toBeNull();
  expect((await rowsOf('mobile_agent_command_journal_v1')).filter((row) => row.metadata_json !== null)).toEqual([]);
  expect(await sentRows()).toEqual([]);
});

test('nothing is touched that is unsent, or that something unsent belongs to', async () => {
  const { store, db, receive, sendAllOf } = await openStory();
  await receive('task', { kind: 'task' });
  await receive('answered');
  await receive('mine', { messageId: 'shared' });
  await sendAllOf(ME);
  await receive('his', { scope: COLLEAGUE, messageId: 'shared' });
  // One of the colleague's two receipts is sent and the other stays, which is enough to protect
  // his command and his item.
  const [received] = await store.claimReceipts({ ...lease(COLLEAGUE), limit: 1 });
  await store.markReceiptDone(received!.receiptId, owner, NOW);
  await store.enqueueWorkerReply(reply('refused', { threadId: 'answered' }));
  await store.claimWorkerReplies(lease());
  // A reply refused for good has still not reached the server, so it stays, and so does the text
  // of the thread it answers.
  await store.markWorkerReplyFailed({
    clientMessageId: 'refused',
    owner,
    retryable: false,
    errorCode: '',
    errorMessage: '',
  });
  await store.enqueueFieldAction(fieldAction('action'));
  await store.claimFieldActions(lease());
  // The receipt is applied, yet the action must still be listed after retention.
  await store.applyFieldActionReceipt({ operationId: 'action', owner, receipt: fieldReceipt('action'), now: NOW });

  await runMobileAgentV1Retention(db, NOW + 31 * DAY);
  const readable = async (scope: MobileAgentScope) =>
    (await store.listInbox(scope)).flatMap((item) => (item.body === 'Text' ? [item.messageId] : [])).sort();
  // My "shared" is blanked, as all of it was sent, while the colleague's item of the same id stays
  // readable: protection goes by worker and not by message id alone.
  expect([await readable(ME), await readable(COLLEAGUE)]).toEqual([['answered', 'task'], ['shared']]);
  expect((await store.getCommand('his'))?.payload).toEqual(command('his').payload);
  // The receipt that was sent is gone, and the unsent one remains.
  expect(await store.listReceipts()).toMatchObject([{ receiptId: 'command_result:his:1' }]);
  expect(await store.listWorkerReplies(ME)).toHaveLength(1);
  expect(await store.listFieldActions(ME)).toHaveLength(1);
});

// Retention runs at most once a day. A last run in the future or one that is no number counts as
// none; otherwise a clock once set ahead would hold retention back until that time came.
test.each([
  ['23 hours ago', NOW - DAY + 3_600_000, false],
  ['25 hours ago', NOW - DAY - 3_600_000, true],
  ['in the future', NOW + 1, true],
  ['unreadable', 'soon', true],
])('with a last run %s', async (_, lastRunAt, ran) => {
  const { store, db } = await openTestStore();
  await store.setMeta('content_retention_last_run_at', String(lastRunAt));
  expect(await runMobileAgentV1Retention(db, NOW)).toEqual({ ran, cutoff: NOW - 30 * DAY });
  // A skipped run leaves the mark alone. Were it moved, a phone that starts several times a day
  // would keep putting retention off.
  expect(await store.getMeta('content_retention_last_run_at')).toBe(String(ran ? NOW : lastRunAt));
});
