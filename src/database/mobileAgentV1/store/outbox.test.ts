/*
 * Runs one set of tests over six outboxes to show that they share the same rules for claiming,
 * leasing, retrying and giving up. Each entry in CASES wraps a store in a Face, which hides the
 * differing method names and ids, and states where its outbox departs from the rest. The tests add
 * a row "a", claim it and settle it through that face, with the time passed in wherever a deadline
 * matters. Two tests at the end cover receipts leaving the dead letters and the health report of a
 * single owner.
 */
import { type OfficeTime, officeTime } from '@/utils/time';
import {
  COLLEAGUE,
  command,
  fieldAction,
  fieldReceipt,
  ME,
  ME_AGAIN,
  NOW,
  openTestStore,
  page,
  photo,
  reply,
  SEALED_PHOTO,
} from '../testing';
import type {
  ClaimRequest,
  FailureReport,
  MobileAgentOutboxRow,
  MobileAgentScope,
  MobileAgentStoreHealth,
} from '../types';
import type { MobileAgentV1Store } from '.';

/**
 * maxAttempts is left out so that an item type without it still fits the face.
 */
type Row = Omit<MobileAgentOutboxRow, 'maxAttempts'> & MobileAgentScope;

/** The six outboxes behind one face. */
interface Face {
  add(name: string, at: OfficeTime): Promise<unknown>;
  claim(request: ClaimRequest): Promise<Row[]>;
  /** These settle the row that was added as "a". */
  done(owner: string): Promise<void>;
  fail(report: FailureReport): Promise<string>;
  /**
   * Absent where the outbox offers no way back for an owner's dead letter, or where its method
   * takes other arguments; the tests then skip that part.
   */
  requeue?(scope: MobileAgentScope): Promise<boolean>;
}

interface Case {
  name: string;
  faceOf(store: MobileAgentV1Store): Face;
  givesUp: boolean;
  takesOverGeneration: boolean;
  leaseMs?: number;
  /**
   * Names the two health figures that must move: the one for a row waiting to be retried and the
   * one for a dead letter.
   */
  counted: [waiting: keyof MobileAgentStoreHealth, dead: keyof MobileAgentStoreHealth];
}

/**
 * These ids are made by the store when the row is added. They have to match exactly, because done
 * and fail look the row up by id.
 */
const receiptId = 'command_received:a:1';
const openedId = 'notification_opened:ion:a';
const mediaReceipt = { receiptId: 'r', mediaId: 'a', messageId: 'm', status: 'delivered', acceptedAt: NOW } as const;

/**
 * The claim methods are handed over detached from their store, so they must not depend on "this"
 * being the store.
 */
const CASES: Case[] = [
  {
    name: 'receipts',
    givesUp: true,
    takesOverGeneration: false,
    counted: ['retryingReceipts', 'deadLetterReceipts'],
    faceOf: (store) => ({
      async add(id, receivedAt) {
        // Pages have to join up: each starts from the cursor the previous one left. After "a" is
        // added, the page for "older" starts from "a".
        const fromCursor = await store.getPullCursor(ME);
        await store.persistPulledPage(page({ commands: [command(id)], fromCursor, nextCursor: id, receivedAt }));
      },
      claim: store.claimReceipts,
      done: (owner) => store.markReceiptDone(receiptId, owner),
      fail: (report) => store.markReceiptFailed({ ...report, receiptId }),
    }),
  },
  {
    name: 'task events',
    givesUp: false,
    takesOverGeneration: false,
    counted: ['pendingTaskEvents', 'deadLetterTaskEvents'],
    faceOf: (store) => ({
      add: (eventId, occurredAt) =>
        store.recordTaskWorkerEvent({ scope: ME, taskId: 'task', eventType: 'started', eventId, occurredAt }),
      claim: store.claimTaskEvents,
      done: (owner) => store.markTaskEventDone('a', owner),
      fail: (report) => store.markTaskEventFailed({ ...report, eventId: 'a' }),
    }),
  },
  {
    name: 'opened notifications',
    givesUp: true,
    takesOverGeneration: false,
    counted: ['pendingNotificationEvents', 'deadLetterNotificationEvents'],
    faceOf: (store) => ({
      add: (messageId, openedAt) => store.recordNotificationOpened({ scope: ME, messageId, openedAt }),
      claim: store.claimNotificationOpenedEvents,
      done: (owner) => store.markNotificationOpenedEventDone(openedId, owner),
      fail: (report) => store.markNotificationOpenedEventFailed({ ...report, eventId: openedId }),
    }),
  },
  {
    name: 'replies',
    givesUp: true,
    takesOverGeneration: true,
    counted: ['retryingWorkerReplies', 'deadLetterWorkerReplies'],
    faceOf: (store) => ({
      add: (id, createdAt) => store.enqueueWorkerReply(reply(id, { createdAt })),
      claim: store.claimWorkerReplies,
      done: (owner) => store.markWorkerReplyDone('a', owner),
      fail: (report) => store.markWorkerReplyFailed({ ...report, clientMessageId: 'a' }),
      requeue: (scope) => store.requeueDeadLetterWorkerReply(scope, 'a'),
    }),
  },
  {
    name: 'field actions',
    givesUp: true,
    takesOverGeneration: true,
    counted: ['retryingFieldActions', 'deadLetterFieldActions'],
    faceOf: (store) => ({
      add: (id, occurredAt) => store.enqueueFieldAction(fieldAction(id, { occurredAt })),
      claim: store.claimFieldActions,
      done: (owner) => store.applyFieldActionReceipt({ operationId: 'a', owner, receipt: fieldReceipt('a') }),
      fail: (report) => store.markFieldActionFailed({ ...report, operationId: 'a' }),
      requeue: (scope) => store.requeueDeadLetterFieldAction(scope, 'a'),
    }),
  },
  {
    name: 'media',
    givesUp: false,
    takesOverGeneration: true,
    leaseMs: 300_000,
    counted: ['retryingMediaManifests', 'deadLetterMediaManifests'],
    faceOf: (store) => ({
      add: (id, occurredAt) => store.enqueueMediaManifest(photo(id, { occurredAt })),
      claim: store.claimMediaManifests,
      // Media are settled by a receipt rather than a bare "done", and it must carry the plaintext
      // hash of the photo.
      done(owner) {
        const receipt = { ...mediaReceipt, sha256: SEALED_PHOTO.plaintextSha256 };
        return store.applyMediaReceipt({ scope: ME, mediaId: 'a', owner, receipt });
      },
      fail: (report) => store.markMediaManifestFailed({ ...report, scope: ME, mediaId: 'a' }),
    }),
  },
];

const lease = { scope: ME, owner: 'first', now: NOW };
const failure = { owner: 'first', errorCode: 'offline', errorMessage: 'No network', retryable: true, now: NOW };

// The default of 60,000 ms applies to each outbox except media, which holds its leases for 300,000
// ms.
describe.each(CASES)('the outbox of $name', ({ faceOf, givesUp, takesOverGeneration, leaseMs = 60_000, counted }) => {
  async function openWithOneRow() {
    const { store } = await openTestStore();
    const outbox = faceOf(store);
    await outbox.add('a', NOW);
    return { store, outbox };
  }

  test('hands the oldest rows to their owner alone, also after a new sign-in', async () => {
    const { outbox } = await openWithOneRow();
    // Added after "a" but created before it, so a claim that went by order of insertion would fail
    // here.
    await outbox.add('older', officeTime.told(NOW - 1));
    await outbox.add('newer', officeTime.told(NOW + 1));
    expect(await outbox.claim({ ...lease, scope: COLLEAGUE })).toEqual([]);
    // The same person on another device is another owner.
    expect(await outbox.claim({ ...lease, scope: { ...ME, deviceId: 'tablet' } })).toEqual([]);

    // Two limits are raised here: a batch of 0 still takes one row, and a lease of 10 ms lasts
    // 1000. Where the claim takes over the generation, the row moves from 1 to 2; elsewhere it
    // keeps the one it was added under.
    expect(await outbox.claim({ ...lease, scope: ME_AGAIN, limit: 0, leaseMs: 10 })).toMatchObject([
      { createdAt: NOW - 1, leaseExpiresAt: NOW + 1000, sessionGeneration: takesOverGeneration ? 2 : 1 },
    ]);
    expect(await outbox.claim(lease)).toMatchObject([{ createdAt: NOW }, { createdAt: NOW + 1 }]);
  });

  test('passes a row on when its lease is over, and lets only the last holder settle it', async () => {
    const { outbox } = await openWithOneRow();
    await outbox.claim(lease);
    // A lease ends at its exact expiry time. With 60,000 ms, the row is still held at NOW + 59,999
    // and free at NOW + 60,000. The second claim counts as a second attempt, although the first
    // holder reported nothing.
    expect(await outbox.claim({ ...lease, owner: 'second', now: NOW + leaseMs - 1 })).toEqual([]);
    expect(await outbox.claim({ ...lease, owner: 'second', now: NOW + leaseMs })).toMatchObject([{ attemptCount: 2 }]);

    await expect(outbox.done('first')).rejects.toThrow('is not leased by first');
    await expect(outbox.fail(failure)).rejects.toThrow('is not leased by first');
    await outbox.done('second');
    // Settling clears the holder and leaves the "processing" state, so even the rightful owner
    // cannot do it twice.
    await expect(outbox.done('second')).rejects.toThrow('is not leased by second');
    expect(await outbox.claim({ ...lease, now: NOW + 9 * leaseMs })).toEqual([]);
  });

  test('keeps no row waiting for a time that only a wrong clock knew', async () => {
    const { outbox } = await openWithOneRow();
    const tomorrow = NOW + 86_400_000;
    // The lease now ends a day ahead. Back at NOW it has not expired, yet the row can be claimed,
    // because its last write lies in the future. The retry time set by the failure below is passed
    // over for the same reason.
    await outbox.claim({ ...lease, now: tomorrow });
    expect(await outbox.claim(lease)).toHaveLength(1);
    await outbox.fail({ ...failure, now: tomorrow });
    expect(await outbox.claim(lease)).toHaveLength(1);
  });

  test(`retries ${givesUp ? 'nine times' : 'without end'}`, async () => {
    const { store, outbox } = await openWithOneRow();
    const states: string[] = [];
    // The step equals the retry delay of 30,000 ms, so each round starts at the very moment the
    // row is due, and one millisecond earlier nothing may be claimed. The first round has no
    // failure behind it and skips that check.
    for (let now: number = NOW; states.length < 10; now += 30_000) {
      if (states.length > 0) expect(await outbox.claim({ ...lease, now: now - 1 })).toEqual([]);
      await outbox.claim({ ...lease, now });
      states.push(await outbox.fail({ ...failure, now }));
    }
    // The tenth failure is the one that brings the attempts up to the limit of ten: nine are still
    // below it, and 10 >= 10 ends the retries where the outbox gives up.
    expect(states).toEqual([...Array(9).fill('retry_waiting'), givesUp ? 'dead_letter' : 'retry_waiting']);
    const countsOf = (health: MobileAgentStoreHealth) => counted.map((name) => health[name]);
    expect(countsOf(await store.getHealth())).toEqual(givesUp ? [0, 1] : [1, 0]);
    expect(countsOf(await store.getHealth(COLLEAGUE))).toEqual([0, 0]);

    if (!outbox.requeue) return;
    // The colleague has to ask first. Once the owner's call succeeds, the row is no longer a dead
    // letter, and a refusal would prove nothing about ownership.
    expect([await outbox.requeue(COLLEAGUE), await outbox.requeue(ME)]).toEqual([false, true]);
    // Requeueing sets the attempts to 0 and clears the error; this claim makes it 1.
    expect(await outbox.claim(lease)).toMatchObject([
      { attemptCount: 1, lastErrorCode: null, failureDisposition: null },
    ]);
  });

  test('never sends again what was refused', async () => {
    const { outbox } = await openWithOneRow();
    await outbox.claim(lease);
    expect(await outbox.fail({ ...failure, retryable: false })).toBe('dead_letter');
    // The answer is not looked at; the empty claim below is what counts. Outboxes that can requeue
    // must turn down a permanent failure, unlike the exhausted one in the test above.
    await outbox.requeue?.(ME);
    expect(await outbox.claim({ ...lease, now: NOW + 9 * leaseMs })).toEqual([]);
  });
});

test('a receipt returns from the dead letters, and from no other state', async () => {
  const { store } = await openTestStore();
  await store.persistPulledPage(page({ commands: [command('a')] }));
  await store.claimReceipts(lease);
  // The receipt is being processed, so there is nothing to bring back.
  expect(await store.requeueDeadLetterReceipt(receiptId)).toBe(false);
  await store.markReceiptFailed({ ...failure, receiptId, retryable: false });
  expect(await store.listReceipts(['pending'])).toEqual([]);
  // Here even a failure reported as not retryable can be undone. The row keeps its creation time,
  // which is why the oldest pending receipt still dates from NOW.
  expect(await store.requeueDeadLetterReceipt(receiptId)).toBe(true);
  expect(await store.getHealth(ME)).toMatchObject({
    pendingReceipts: 1,
    oldestPendingReceiptAt: NOW,
    pendingCommands: 1,
  });
});

test("an owner's health is whole or unknown", async () => {
  const { store, db } = await openTestStore();
  // One missing table is enough to fail the whole report. For a single owner the error is replaced
  // by a fixed code, while the overall report lets the database's own message through.
  await db.exec('DROP TABLE conversation_media_cache_v1');
  await expect(store.getHealth(ME)).rejects.toThrow('mobile_agent_health_owner_scope_unavailable');
  await expect(store.getHealth()).rejects.toThrow('no such table');
});
