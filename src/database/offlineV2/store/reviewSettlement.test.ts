/*
 * Tests the settling of a parked outbox row by a review against a real test store. Each test
 * starts from parkedRow, which yields a row in review and an input that fits it, and then repeats,
 * alters or undercuts that input. The boolean answer is checked together with the stored state,
 * mostly through snapshots, so that a refusal is shown to write nothing.
 */
import type { ReviewResolutionV1 } from '../reviewRules';
import { type ReviewResolutionInput, setCaptureReceiptOperation } from './reviewSettlement';
import { checkIn, checkOut, NINE, OWNER, openTestStore } from './testing';

const FINGERPRINT = 'ab'.repeat(32);
const RESOLUTION: ReviewResolutionV1 = {
  schemaVersion: 1,
  status: 'resolved_by_review',
  revision: 1,
  resolvedAt: NINE,
  originalOperationFingerprint: FINGERPRINT,
  operationApplied: false,
  commandReceiptId: 'receipt',
  actorId: 'actor',
  targetFingerprint: 'target',
  reason: 'reason',
  decision: 'keep_official',
};

// Settling throws as long as no capture is registered. This one returns the hash and generation
// that parkedRow expects, and fails for a payload of '{}' so that a test can provoke that case.
beforeEach(() => {
  setCaptureReceiptOperation((row) => {
    if (row.payload_json === '{}') throw new Error('no operation');
    return { payloadHash: 'hash', mobileSessionId: row.session_id as string, sessionGeneration: 4 };
  });
});

/**
 * Commits a check-in, parks it for review and builds the input that settles it. Spreading the
 * visit brings in its outbox, entry and session ids.
 */
async function parkedRow() {
  const opened = await openTestStore();
  const visit = await opened.store.commitCheckIn(checkIn('in'));
  await opened.store.moveOutboxToDeadLetter({ outboxId: visit.outboxId, reasonCode: 'needs_review' });
  const input: ReviewResolutionInput = {
    ...OWNER,
    ...visit,
    operationId: 'op-in',
    idempotencyKey: 'key-in',
    projectId: 'site',
    eventType: 'checkin_create',
    mobileSessionId: visit.sessionId,
    sessionGeneration: 4,
    expectedPayloadHash: 'hash',
    expectedOperationFingerprint: FINGERPRINT,
    expectedUpdatedAt: NINE,
    serverReceiptId: 'receipt',
    reviewResolutionV1: RESOLUTION,
  };
  // The settlement is thus written at a later time than expectedUpdatedAt. A repeated call carries
  // an outdated version, and must still be recognised.
  opened.time.now = NINE + 5;
  return { ...opened, visit, input };
}

test('a review settles a parked operation once', async () => {
  const { store, input, outbox, entries, snapshot } = await parkedRow();
  expect(await store.markOutboxResolvedByReview(input)).toBe(true);
  expect(await outbox()).toMatchObject([
    { state: 'resolved_by_review', server_receipt_id: 'receipt', server_receipt_status: 'needs_review' },
  ]);
  expect(await entries()).toMatchObject([{ needs_review: 0, status: 'pending', sync_state: 'resolved_by_review' }]);

  // The same resolution again answers true without a write. Revision 2 differs in its JSON text,
  // so it is refused even though it is valid in itself.
  const before = await snapshot();
  expect(await store.markOutboxResolvedByReview(input)).toBe(true);
  const other = { ...input, reviewResolutionV1: { ...RESOLUTION, revision: 2 } };
  expect(await store.markOutboxResolvedByReview(other)).toBe(false);
  expect(await snapshot()).toBe(before);
});

// The check-out is parked on the same entry, so settling the check-in alone must not take the
// entry out of review.
test('an entry stays in review while another of its operations is parked', async () => {
  const { store, input, visit, entries } = await parkedRow();
  const out = await store.commitCheckOut(checkOut(visit, 'out'));
  await store.moveOutboxToDeadLetter({ outboxId: out.outboxId, reasonCode: 'needs_review' });
  expect(await store.markOutboxResolvedByReview(input)).toBe(true);
  expect(await entries()).toMatchObject([{ needs_review: 1, status: 'pending_review', sync_state: 'failed' }]);
});

// Each case spoils one part of an input that would otherwise settle the row. They stop at
// different points: the blank receipt before the row is read, the null generation against the
// captured 4, and NINE + 1 only in the UPDATE's own condition.
test.each<[string, Partial<ReviewResolutionInput>]>([
  ['another version of the row', { expectedUpdatedAt: NINE + 1 }],
  ['another owner', { workerId: 'another' }],
  ['another payload', { expectedPayloadHash: 'other' }],
  ['another generation', { sessionGeneration: null }],
  ['no receipt', { serverReceiptId: '' }],
  ['another operation', { expectedOperationFingerprint: 'cd'.repeat(32) }],
  ['a decision that contradicts itself', { reviewResolutionV1: { ...RESOLUTION, operationApplied: true } }],
  ['an unknown decision', { reviewResolutionV1: { ...RESOLUTION, decision: 'other' } }],
  ['a blank reason', { reviewResolutionV1: { ...RESOLUTION, reason: ' ' } }],
])('a resolution for %s settles nothing', async (_, change) => {
  const { store, input, snapshot } = await parkedRow();
  const before = await snapshot();
  expect(await store.markOutboxResolvedByReview({ ...input, ...change })).toBe(false);
  expect(await snapshot()).toBe(before);
});

// The capture throws for this payload, and the settlement has to turn that into false instead of
// rejecting.
test('a row that no longer makes an operation settles nothing', async () => {
  const { store, input, database } = await parkedRow();
  await database.run(`UPDATE outbox_v2 SET payload_json = '{}'`);
  expect(await store.markOutboxResolvedByReview(input)).toBe(false);
});
