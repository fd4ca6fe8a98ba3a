/*
 * Runs the command store and the inbox against a test store, with time given as offsets from a
 * fixed NOW. Pages of commands are persisted first, since claiming, completing and the inbox all
 * work on stored commands. The results are read back through receipts, journal and lists, so the
 * tests also fix what the server is told and in which order.
 */
import { officeTime } from '@/utils/time';
import { COLLEAGUE, command, ME, NOW, openTestStore, page } from '../testing';
import type { MobileAgentScope } from '../types';

const owner = 'executor';
const lease = { scope: ME, owner, now: NOW };

test("commands are leased in the server's order; one that must wait is held back unless it has expired", async () => {
  const { store } = await openTestStore();
  // 'later' has the lowest number but may not start before NOW + 1. 'expired' has the same bar,
  // yet its expiry at NOW lets it through, so that it can be closed.
  const commands = [
    command('unnumbered', { createdAt: NOW - 9 }),
    command('second', { serverSequence: 2 }),
    command('later', { serverSequence: 0, notBefore: NOW + 1 }),
    command('expired', { serverSequence: 1, notBefore: NOW + 1, expiresAt: NOW }),
  ];
  await store.persistPulledPage(page({ commands }));
  expect(await store.claimNextCommand({ ...lease, scope: COLLEAGUE })).toBeNull();
  // The four claims are started together, and still no command may come out twice; the fourth
  // finds nothing.
  const leased = await Promise.all(commands.map(() => store.claimNextCommand(lease)));
  expect(leased.map((one) => one?.commandId)).toEqual(['expired', 'second', 'unnumbered', undefined]);
  // One millisecond later not_before equals now, which is enough.
  expect(await store.claimNextCommand({ ...lease, now: officeTime.told(NOW + 1) })).toMatchObject({
    commandId: 'later',
  });
});

test('a command whose executor died is leased again, and completed once', async () => {
  const { store, journal } = await openTestStore();
  await store.persistPulledPage(page({ commands: [command('a')] }));
  await store.claimNextCommand({ ...lease, owner: 'dead' });
  // A minute after the first claim its lease has run out, so the same command goes to the second
  // owner and the attempt count becomes 2.
  await store.claimNextCommand({ ...lease, now: officeTime.told(NOW + 60_000) });
  await expect(store.markCommandSucceeded('a', 'dead')).rejects.toThrow(
    'MobileAgentV1 transaction failed [complete_command]: command a is not leased by dead',
  );
  // The reason code is a number on purpose: the receipt lifts it to the top level just when it is
  // a string, so below it appears inside `result` alone.
  const details = { tombstoneId: 't', cancelledAt: 5, reasonCode: 7 };
  await store.markCommandIgnored('a', owner, 'ignored_cancelled', details, NOW + 60_001);

  // The refused completion by the dead owner has left no entry.
  expect(await journal()).toEqual(['persisted', 'claimed', 'stale_lease_reclaimed', 'ignored_cancelled']);
  expect((await store.listReceipts())[1]?.payload).toEqual({
    commandId: 'a',
    commandType: 'present_message_v1',
    state: 'ignored_cancelled',
    tombstoneId: 't',
    cancelledAt: 5,
    attemptCount: 2,
    completedAt: NOW + 60_001,
    result: details,
  });
});

test('the server hears of a failure only when the attempts are used up', async () => {
  const { store } = await openTestStore();
  await store.persistPulledPage(page({ commands: [command('a', { maxAttempts: 2 })] }));
  const failure = { commandId: 'a', owner, retryable: true, errorCode: 'busy', errorMessage: 'Busy', now: NOW };
  await store.claimNextCommand(lease);
  expect(await store.markCommandFailed(failure)).toBe('retry_waiting');
  // This one receipt comes from persisting the page; the failed attempt has added none.
  expect(await store.listReceipts()).toHaveLength(1);
  // The retry is due 15 seconds after the failure, so 14,999 ms is too early and 15,000 ms is just
  // enough.
  expect(await store.claimNextCommand({ ...lease, now: officeTime.told(NOW + 14_999) })).toBeNull();

  await store.claimNextCommand({ ...lease, now: officeTime.told(NOW + 15_000) });
  // The second claim made the count 2, equal to maxAttempts, so the same failure is now final.
  expect(await store.markCommandFailed(failure)).toBe('dead_letter');
  expect((await store.listReceipts())[1]).toMatchObject({
    receiptId: 'command_result:a:1',
    payload: { state: 'dead_letter', result: { errorCode: 'busy', errorMessage: 'Busy' } },
  });
});

describe('the inbox', () => {
  async function openInbox() {
    const { store } = await openTestStore();
    // Each page has to start at the cursor where the scope's previous page ended, hence the read
    // before persisting. The message id is the same for every call, so a second call for one
    // worker updates the item, while one for another worker creates a new one.
    async function present(scope: MobileAgentScope, commandId: string, receivedAt = NOW) {
      const fromCursor = await store.getPullCursor(scope);
      const commands = [command(commandId, {}, scope)];
      await store.persistPulledPage(page({ scope, commands, fromCursor, nextCursor: commandId }));
      const item = { kind: 'task', taskId: 'wall', messageId: 'task:wall', threadId: 'thread', receivedAt } as const;
      return store.upsertInboxFromCommand({ ...item, command: (await store.getCommand(commandId))!, body: commandId });
    }
    return { store, present };
  }

  test('keeps apart two workers of one phone who are given the same task', async () => {
    const { store, present } = await openInbox();
    await present(ME, 'for me');
    await present(COLLEAGUE, 'for him', officeTime.told(NOW + 1));
    await store.recordNotificationOpened({ scope: COLLEAGUE, messageId: 'task:wall', openedAt: NOW });
    // No command is passed here; the event below has 'for me' because the store takes it from the
    // worker's own inbox item.
    await store.recordTaskWorkerEvent({ scope: ME, taskId: 'wall', eventType: 'seen' });

    expect(await store.listInbox(ME)).toMatchObject([{ body: 'for me', seenAt: null }]);
    expect(await store.getInboxItem(COLLEAGUE, 'task:wall')).toMatchObject({ body: 'for him', seenAt: NOW });
    expect(await store.listTaskEvents()).toMatchObject([{ commandId: 'for me' }]);
    expect(await store.listNotificationOpenedEvents()).toMatchObject([{ commandId: 'for him', threadId: 'thread' }]);
  });

  test('takes new words for an item, and keeps when it was first seen and last received', async () => {
    const { store, present } = await openInbox();
    await present(ME, 'first');
    // The second opening changes nothing: seenAt and the single event both keep NOW + 1.
    for (const openedAt of [NOW + 1, NOW + 2]) {
      await store.recordNotificationOpened({
        scope: ME,
        messageId: 'task:wall',
        commandId: 'unknown',
        openedAt: officeTime.told(openedAt),
      });
    }
    // The second command claims to have arrived five milliseconds before the first, and receivedAt
    // does not go back for it.
    expect(await present(ME, 'second', officeTime.told(NOW - 5))).toMatchObject({
      body: 'second',
      commandId: 'second',
      payload: command('second').payload,
      createdAt: NOW,
      receivedAt: NOW,
      seenAt: NOW + 1,
    });
    // The event names the command that the item had when it was opened, neither the 'unknown' one
    // passed in nor the later 'second'.
    expect(await store.listNotificationOpenedEvents()).toMatchObject([{ commandId: 'first', openedAt: NOW + 1 }]);
  });
});
