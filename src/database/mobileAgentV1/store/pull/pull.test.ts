/*
 * Tests the storing of pulled pages through the store's own methods, with a store opened afresh in
 * each test. They cover the cursors and replays, the refusal of a page as a whole, the takeover of
 * commands by a new sign-in, and cancellations that come before, with or after their command.
 * Several tests first store a page that ends at cursor A and then send one from A to B, or the
 * same commands under another sign-in.
 */
import { officeTime } from '@/utils/time';
import { runMobileAgentV1Retention } from '../../retention';
import {
  COLLEAGUE,
  command,
  DAY,
  ME,
  ME_AGAIN,
  NOW,
  openTestStore,
  page,
  subjectPage,
  taskSnapshot,
  tombstone,
} from '../../testing';
import type { PulledPageInput } from '../../types';

const lease = { scope: ME, owner: 'executor', now: NOW };
/**
 * Fits a phone that stands at A. Sent once more it is accepted as a replay, because the phone then
 * stands at B, where this page ends.
 */
const second = (changes: Partial<PulledPageInput>) => page({ fromCursor: 'A', nextCursor: 'B', ...changes });

test('a page is stored with its cursors, which belong to one sign-in', async () => {
  const { store } = await openTestStore();
  const first = page({ commands: [command('a')], subjectSync: subjectPage(null, 'S', taskSnapshot(1)) });
  const stateOf = (scope = ME) =>
    Promise.all([
      store.getPullCursor(scope),
      store.getFieldSubjectPullCursor(scope),
      store.getRuntimeEnabledState(scope),
      store.getNegotiationState(scope).then(({ status }) => status),
    ]);

  expect(await store.persistPulledPage(first)).toMatchObject({
    insertedCommands: 1,
    appliedSubjectSnapshots: 1,
    replayedPage: false,
    nextSubjectCursor: 'S',
  });
  expect(await stateOf()).toEqual(['A', 'S', true, 'ready']);
  // The later sign-in has no state of its own yet, so its first page has to start from a null
  // cursor again.
  expect(await stateOf(ME_AGAIN)).toEqual([null, null, null, 'manifest_required']);
  expect(await store.getMeta('scope:firm:ion:1:phone:pull_cursor')).toBe('A');
  expect(await store.getCommand('a')).toMatchObject({ ...command('a'), state: 'pending', maxAttempts: 5 });

  // The stored cursor A equals the end of this page, which makes it a replay. Its command counts
  // as a duplicate and the cursors stay, but the changed runtime flag is still stored.
  expect(await store.persistPulledPage({ ...first, runtimeEnabled: false })).toMatchObject({
    insertedCommands: 0,
    duplicateCommands: 1,
    replayedPage: true,
  });
  expect(await stateOf()).toEqual(['A', 'S', false, 'ready']);
  // The receipt id is made of the command id and the generation, so the repeat leaves a single
  // receipt.
  expect(await store.listReceipts()).toMatchObject([
    { receiptId: 'command_received:a:1', payload: { commandId: 'a', receivedAt: NOW, deviceId: 'phone' } },
  ]);
});

test('a null cursor is stored as null, while the answer names the subject cursor from before', async () => {
  const { store } = await openTestStore();
  await store.persistPulledPage(page({ subjectSync: subjectPage(null, 'S', taskSnapshot(2)) }));
  // Snapshot 1 comes after snapshot 2 was stored, so it counts as stale. The null cursor is stored
  // all the same.
  const last = second({ nextCursor: null, subjectSync: subjectPage('S', null, taskSnapshot(1)) });
  expect(await store.persistPulledPage(last)).toMatchObject({ nextSubjectCursor: 'S', staleSubjectSnapshots: 1 });
  expect([await store.getPullCursor(ME), await store.getFieldSubjectPullCursor(ME)]).toEqual([null, null]);
});

test('the phone knows that the server has more of a worker’s subjects until the last page, though it is switched off meanwhile', async () => {
  const { store } = await openTestStore();
  // Each call starts from the stored cursors, so the page fits. From the second call on, the
  // command side goes from A to A and is a replay, while the subject side still moves on.
  const after = async (nextCursor: string, hasMore: boolean, runtimeEnabled = true) => {
    const subjectSync = { ...subjectPage(await store.getFieldSubjectPullCursor(ME), nextCursor), hasMore };
    await store.persistPulledPage(page({ fromCursor: await store.getPullCursor(ME), subjectSync, runtimeEnabled }));
    return store.hasFieldSubjectsLeft(ME);
  };
  expect(await store.hasFieldSubjectsLeft(ME)).toBe(false);
  // The second page says that nothing is left, but comes with the runtime switched off, so the
  // true from the first page stands.
  expect([await after('S', true), await after('S', false, false)]).toEqual([true, true]);
  expect([await after('T', false), await after('U', true)]).toEqual([false, true]);
  // A page that leads nowhere is the last, whatever it says: the phone would ask for it for ever.
  expect(await after('U', true)).toBe(false);
});

/**
 * Puts a good, unseen command before the faulty one, so that something has already been written
 * when the page is refused.
 */
const withNew = (...commands: PulledPageInput['commands']) => ({ commands: [command('new'), ...commands] });

// Each row holds a part of the expected message and the changes laid over a page from A to B that
// brings the command "new". Changing nextCursor to A turns that page into a replay, in which an
// unseen entry is refused. The payload body alone has 262,144 characters, so the JSON around it
// takes the text over the limit.
test.each<[string, Partial<PulledPageInput>]>([
  ['unsupported mobile agent pull protocol 1', { protocolVersion: 1 }],
  ['negotiation payload is invalid', { negotiation: { status: 'ready' } as never }],
  ['pull page exceeds 200 commands', { commands: Array(201).fill(command('new')) }],
  ['pull cursor exceeds the local safety limit', { nextCursor: 'x'.repeat(4097) }],
  ['first pull page must start from a null cursor', { scope: ME_AGAIN }],
  ['stale pull page: local cursor=A, page starts=null', { fromCursor: null }],
  ['stale field subject page: local cursor=S, page starts=R', { subjectSync: subjectPage('R', 'T') }],
  ['replayed pull page introduced unseen command new', { nextCursor: 'A' }],
  ['introduced unseen cancellation a', { nextCursor: 'A', commands: [], cancellations: [tombstone('a')] }],
  ['command b is outside the authenticated worker scope', withNew(command('b', {}, COLLEAGUE))],
  ['unsupported command type: wipe', withNew(command('b', { commandType: 'wipe' as never }))],
  ['command b has an invalid schema version', withNew(command('b', { schemaVersion: 0 }))],
  ['payload exceeds the local safety limit', withNew(command('b', { payload: { body: 'x'.repeat(262_144) } }))],
  ['command id collision detected for a', withNew(command('a', { payload: { body: 'Another' } }))],
  ['command id collision detected for his', withNew(command('his'))],
  ['cancellation scope collision detected for his', { cancellations: [tombstone('his')] }],
  ['cancellation scope collision detected for gone', withNew(command('gone'))],
  ['cancellation id collision detected for old', { cancellations: [tombstone('old', { reasonCode: 'other' })] }],
  ['cancellation.commandKey is required', { cancellations: [tombstone('a', { commandKey: ' ' })] }],
  ['reason exceeds the safety limit', { cancellations: [tombstone('a', { reason: 'x'.repeat(501) })] }],
  ['field subject revision collision', { subjectSync: subjectPage('S', 'T', { ...taskSnapshot(1), payload: {} }) }],
])('nothing of a page stays after "%s"', async (message, changes) => {
  const { store, everything } = await openTestStore();
  const subjectSync = subjectPage(null, 'S', taskSnapshot(1));
  // The store starts with a command, a tombstone and a snapshot of one worker, and below with a
  // command and a tombstone of a colleague. That lets the rows run into collisions within one
  // worker's data as well as across two workers.
  await store.persistPulledPage(page({ commands: [command('a')], cancellations: [tombstone('old')], subjectSync }));
  // This tombstone has no command. The row with the command "gone" checks that a command of one
  // worker is not cancelled by a waiting tombstone of another.
  const cancellations = [tombstone('gone', { workerId: COLLEAGUE.workerId })];
  await store.persistPulledPage(page({ scope: COLLEAGUE, commands: [command('his', {}, COLLEAGUE)], cancellations }));
  const before = await everything();

  await expect(store.persistPulledPage(second({ ...withNew(), ...changes }))).rejects.toThrow(message);
  expect(await everything()).toEqual(before);
});

test('a waiting command that comes again takes the new times and keeps those that the page leaves out', async () => {
  const { store } = await openTestStore();
  await store.persistPulledPage(page({ commands: [command('a', { notBefore: NOW + 1, expiresAt: NOW + 2 })] }));
  // Only expiresAt is named here, so it moves from NOW + 2 to NOW + 3 while notBefore stays at NOW
  // + 1.
  await store.persistPulledPage(second({ commands: [command('a', { expiresAt: NOW + 3 })] }));
  expect(await store.getCommand('a')).toMatchObject({ notBefore: NOW + 1, expiresAt: NOW + 3 });
});

test('a new sign-in takes over what has not run, and leaves alone what has', async () => {
  const { store } = await openTestStore();
  const ids = ['done', 'deferred', 'waiting'];
  await store.persistPulledPage(page({ commands: ids.map((id) => command(id, { expiresAt: NOW + DAY })) }));
  // The claims take the commands in the order of the page: first "done", then "deferred". The
  // third is left unclaimed, so the new sign-in meets three different states.
  await store.claimNextCommand(lease);
  await store.markCommandSucceeded('done', 'executor', {});
  await store.claimNextCommand(lease);
  await store.markCommandIgnored('deferred', 'executor', 'ignored_wrong_session', {});

  await store.persistPulledPage(page({ scope: ME_AGAIN, commands: ids.map((id) => command(id, {}, ME_AGAIN)) }));
  // The first page set expiresAt and the second leaves it out. It ends as null because a takeover
  // uses the times of the new page alone, unlike a repeat within one sign-in.
  const rebound = { state: 'pending', sessionGeneration: 2, attemptCount: 0, completedAt: null, expiresAt: null };
  expect(await Promise.all(ids.map((id) => store.getCommand(id)))).toMatchObject([
    { state: 'succeeded', sessionGeneration: 1 },
    rebound,
    rebound,
  ]);
  // All three get a receipt for generation 2, even the one that had succeeded and was not taken
  // over.
  const receipts = (await store.listReceipts()).filter(({ sessionGeneration }) => sessionGeneration === 2);
  expect(receipts.map(({ receiptId }) => receiptId)).toEqual(ids.map((id) => `command_received:${id}:2`));
});

test('a new sign-in takes over a command that was running, and may run it once its lease is over', async () => {
  const { store } = await openTestStore();
  await store.persistPulledPage(page({ commands: [command('a')] }));
  await store.claimNextCommand(lease);
  await store.persistPulledPage(page({ scope: ME_AGAIN, commands: [command('a', {}, ME_AGAIN)] }));

  const claimAt = (now: number) =>
    store.claimNextCommand({ scope: ME_AGAIN, owner: 'next process', now: officeTime.told(now) });
  // The lease taken at NOW outlives the takeover. At NOW + 59,999 the command is still held, and
  // at NOW + 60,000 the new owner gets it under generation 2.
  expect(await claimAt(NOW + 59_999)).toBeNull();
  expect(await claimAt(NOW + 60_000)).toMatchObject({ commandId: 'a', sessionGeneration: 2 });
});

test('commands whose payload was blanked do not stop the pages of a new sign-in', async () => {
  const { store, db } = await openTestStore();
  await store.persistPulledPage(page({ commands: [command('done'), command('deferred')] }));
  await store.claimNextCommand(lease);
  await store.markCommandSucceeded('done', 'executor', {}, NOW);
  await store.claimNextCommand(lease);
  await store.markCommandIgnored('deferred', 'executor', 'ignored_wrong_session', {}, NOW);
  for (const { receiptId } of await store.claimReceipts(lease)) await store.markReceiptDone(receiptId, 'executor', NOW);
  // Retention runs 31 days on and leaves an empty payload, which no longer matches the text that
  // the server sends.
  await runMobileAgentV1Retention(db, NOW + 31 * DAY);
  expect((await store.getCommand('deferred'))?.payload).toEqual({});

  // A blanked payload excuses a difference in the payload only: another command type under the
  // same id is still a collision.
  const retyped = command('done', { commandType: 'present_task_v1' }, ME_AGAIN);
  await expect(store.persistPulledPage(page({ scope: ME_AGAIN, commands: [retyped] }))).rejects.toThrow('collision');
  const commands = ['done', 'deferred', 'new'].map((id) => command(id, {}, ME_AGAIN));
  // Only "new" counts as inserted. "done" has succeeded and keeps its blank payload, while
  // "deferred" is taken over and gets its payload back from the page.
  expect(await store.persistPulledPage(page({ scope: ME_AGAIN, commands }))).toMatchObject({ insertedCommands: 1 });
  expect((await store.getCommand('done'))?.payload).toEqual({});
  expect(await store.getCommand('deferred')).toMatchObject({ state: 'pending', payload: command('deferred').payload });
});

describe('a cancellation', () => {
  test('that comes before its command closes it on arrival, once', async () => {
    const { store, journal } = await openTestStore();
    // The fraction of the time and the spaces around the reason are dropped on storing. The later
    // repeat still carries both and must match the stored row nevertheless.
    const early = tombstone('a', { cancelledAt: NOW + 0.5, reason: ' Too late ' });
    await store.persistPulledPage(page({ cancellations: [early] }));
    expect(await journal()).toEqual([]);

    // The command goes in first and meets the waiting tombstone, which gives the first two journal
    // entries. The tombstone of this page is then applied as a repeat and gives the third, without
    // a second result receipt.
    const result = await store.persistPulledPage(second({ commands: [command('a')], cancellations: [early] }));
    expect(result).toMatchObject({ insertedCommands: 1, duplicateCancellations: 1 });
    expect(await journal()).toEqual(['persisted', 'cancelled_before_execution', 'deduplicated']);
    expect(await store.claimNextCommand(lease)).toBeNull();
    expect(await store.getCancellation('a')).toMatchObject({ cancelledAt: NOW, reason: 'Too late' });
    expect(await store.listReceipts()).toMatchObject([
      { receiptId: 'command_received:a:1' },
      {
        receiptId: 'command_cancelled:tombstone-a',
        receiptKind: 'command_result',
        payload: { state: 'ignored_cancelled', tombstoneId: 'tombstone-a', result: { source: 'server_tombstone' } },
      },
    ]);
  });

  test('may be a flag on the command itself', async () => {
    const { store } = await openTestStore();
    await store.persistPulledPage(page({ commands: [command('a', { cancelledAt: 7 })] }));
    expect(await store.getCommand('a')).toMatchObject({ state: 'ignored_cancelled', cancelledAt: 7 });
    // No tombstone was sent, so the id is made from the command id and the time 7. The receipt for
    // the arrival comes before it.
    expect((await store.listReceipts())[1]?.receiptId).toBe('command_cancelled:legacy:a:7');
  });

  test('only marks a command that runs, and never undoes a success', async () => {
    const { store, journal } = await openTestStore();
    await store.persistPulledPage(page({ commands: [command('a')] }));
    await store.claimNextCommand(lease);
    await store.persistPulledPage(second({ cancellations: [tombstone('a')] }));
    // The cancellation leaves its time on the running command, but the state stays with the
    // process that holds it.
    expect(await store.getCommand('a')).toMatchObject({ state: 'processing', cancelledAt: NOW });

    await store.markCommandSucceeded('a', 'executor', {});
    // This is the same page again, now a replay. Its tombstone is known and therefore allowed, and
    // is applied once more, this time to a command that has succeeded.
    await store.persistPulledPage(second({ cancellations: [tombstone('a')] }));
    expect((await store.getCommand('a'))?.state).toBe('succeeded');
    // The two entries cut off are from before the cancellation.
    expect((await journal()).slice(2)).toEqual(['execution_boundary_pending', 'succeeded', 'ignored_after_success']);
  });
});
