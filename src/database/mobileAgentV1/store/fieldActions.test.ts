/*
 * Exercises the outbox of field actions, the receipts that close them and the snapshots of the
 * subjects they concern. Most tests start from one stored action 'a' that is leased to the sender,
 * then apply receipts or add further actions and read the lists back. The lists are asked for as a
 * colleague too, to show that nothing crosses between owners. Some states are set directly in SQL
 * where going through the store would take many steps.
 */
import { officeTime } from '@/utils/time';
import { COLLEAGUE, copyFirstRow, fieldAction, fieldReceipt, ME, NOW, openTestStore, taskSnapshot } from '../testing';
import type { FieldActionReceipt, FieldActionRequest, FieldEvidenceEnvelope } from '../types';

const owner = 'sender';
/**
 * Sequence and ordinal 0 are the lowest allowed. The hash repeats two digits 32 times for a length
 * of 64, and its upper case is accepted here, while an upper-case payload hash is refused below.
 */
const archiveRef = { streamId: 'stream', sequence: 0, ordinal: 0, objectSha256: 'AB'.repeat(32) };
const EVIDENCE: FieldEvidenceEnvelope = {
  capturedAt: NOW,
  locationState: 'exact',
  mockState: 'not_mocked',
  latitude: 44.4,
  longitude: 26.1,
  accuracyM: 0,
  archiveRef,
};
/**
 * Changes are laid over valid evidence, so that a case fails for the field it names.
 */
const withEvidence = (changes: object) => ({ evidence: { ...EVIDENCE, ...changes } });

/**
 * The action ends up in processing and claimed by the sender, which is the state in which the
 * tests apply its receipt.
 */
async function openWithLeasedAction() {
  const opened = await openTestStore();
  await opened.store.enqueueFieldAction(fieldAction('a', { evidence: EVIDENCE }));
  await opened.store.claimFieldActions({ scope: ME, owner });
  return opened;
}

test('an action comes back as it was handed in, to its owner alone', async () => {
  const { store } = await openWithLeasedAction();
  // The scope is taken out because a stored action carries its parts as fields of its own, beside
  // the rest of the request.
  const { scope, ...handedIn } = fieldAction('a', { evidence: EVIDENCE });
  // The repeat finds the stored action even though it is leased, and asking for the guard does not
  // make the action block itself.
  expect(await store.enqueueFieldAction({ scope, ...handedIn, guardPendingTask: true })).toMatchObject({
    deduplicated: true,
    action: { ...scope, ...handedIn, state: 'processing' },
  });
  expect([await store.getFieldAction(COLLEAGUE, 'a'), await store.listFieldActions(COLLEAGUE)]).toEqual([null, []]);
});

// Every case alters a request for 'a', which is already stored. The last three are valid requests
// that contradict it: one drops the evidence, one comes from another owner, and one has a new
// operation id while the rest is still that of 'a'.
test.each<[string, Partial<FieldActionRequest>]>([
  ['field action payload hash is invalid', { payloadHash: 'A'.repeat(64) }],
  ['field action type is invalid', { actionType: 'Task_event' as never }],
  ['field subject type is invalid', { subject: { subjectType: 'crane' as never, subjectId: 'x' } }],
  ['field subject identifier exceeds', { subject: { subjectType: 'task', subjectId: 'x'.repeat(201) } }],
  ['field action payload exceeds the safety limit', { payload: { text: 'x'.repeat(131_072) } }],
  ['coordinate pair is incomplete', withEvidence({ longitude: null })],
  ['latitude is invalid', withEvidence({ latitude: Number.NaN })],
  ['longitude is invalid', withEvidence({ longitude: 181 })],
  ['cannot claim coordinates', withEvidence({ locationState: 'denied' })],
  ['must remain marked mocked', withEvidence({ locationState: 'mocked' })],
  ['accuracy is invalid', withEvidence({ accuracyM: Number.POSITIVE_INFINITY })],
  ['provider is invalid', withEvidence({ provider: 7 })],
  ['archive ordinal is invalid', withEvidence({ archiveRef: { ...archiveRef, ordinal: -1 } })],
  ['identity collision: a', { evidence: null }],
  ['identity collision: a', { scope: COLLEAGUE }],
  ['identity collision: b', { operationId: 'b' }],
])('refuses with "%s"', async (message, changes) => {
  const { store } = await openWithLeasedAction();
  await expect(store.enqueueFieldAction(fieldAction('a', { evidence: EVIDENCE, ...changes }))).rejects.toThrow(message);
});

test('evidence that was damaged in storage fails the read', async () => {
  const { store, db } = await openWithLeasedAction();
  // A lone brace is not valid JSON. The whole listing must reject, since returning the action
  // without evidence would hide the damage.
  await db.run("UPDATE field_action_outbox_v1 SET evidence_json = '{'");
  await expect(store.listFieldActions(ME)).rejects.toThrow('stored field evidence is invalid');
});

test('only what waits counts towards the limit', async () => {
  const { store, db } = await openWithLeasedAction();
  // The state is an SQL expression worked out for each copy: numbers below 1999 are pending, the
  // rest are done. If the done copies counted, 'last' would be refused already; as it is, it takes
  // the final place and 'more' finds none.
  const copy = { operation_id: 'n', idempotency_key: 'n', state: "IIF(n < 1999, 'pending', 'done')" };
  await copyFirstRow(db, 'field_action_outbox_v1', 2100, copy);
  await store.enqueueFieldAction(fieldAction('last'));
  await expect(store.enqueueFieldAction(fieldAction('more'))).rejects.toThrow('active limit reached');
});

// Accepted and duplicate both end as done with a sync time. The other two end as dead letters
// without one, and their disposition tells a review from a permanent refusal.
test.each([
  ['accepted', { state: 'done', failureDisposition: null, syncedAt: NOW }],
  ['duplicate', { state: 'done', failureDisposition: null, syncedAt: NOW }],
  ['review_required', { state: 'dead_letter', failureDisposition: 'review_required', syncedAt: null }],
  ['rejected', { state: 'dead_letter', failureDisposition: 'permanent', syncedAt: null }],
] as const)('a receipt "%s" is final', async (status, outcome) => {
  const { store } = await openWithLeasedAction();
  const receipt = fieldReceipt('a', { status, reasonCode: 'why' });
  await store.applyFieldActionReceipt({ operationId: 'a', owner, receipt, now: NOW });
  // Requeueing answers false for each status, so even a dead letter cannot be sent again once the
  // server has decided on it.
  expect(await store.requeueDeadLetterFieldAction(ME, 'a')).toBe(false);
  const answer = { serverReceiptStatus: status, canonicalEntityId: 'entity', lastErrorCode: 'why', claimedBy: null };
  expect(await store.getFieldAction(ME, 'a')).toMatchObject({ ...outcome, ...answer });
});

test('what was refused goes in the same write that stores its correction, or once it is given up, and nothing else does', async () => {
  const { store } = await openWithLeasedAction();
  const refuse = async (operationId: string) => {
    const receipt = fieldReceipt(operationId, { status: 'rejected' });
    await store.applyFieldActionReceipt({ operationId, owner, receipt, now: NOW });
  };
  const listed = async () => (await store.listFieldActions(ME)).map(({ operationId }) => operationId);
  // The action is still leased and not refused, so giving it up must do nothing; the first listing
  // below still finds it.
  await store.giveUpRefusedFieldAction(ME, 'a');
  await refuse('a');
  // A colleague's call must not remove it either, although it has been refused by now.
  await store.giveUpRefusedFieldAction(COLLEAGUE, 'a');
  const correct = (id: string) => store.enqueueFieldAction(fieldAction(id, { corrects: 'a' }));
  // The correction fails because its id is one character too long, and the refused action must
  // survive that. Were it removed first in a separate write, the worker's entry would be lost.
  await expect(correct('x'.repeat(201))).rejects.toThrow('identity exceeds');
  expect(await listed()).toEqual(['a']);
  await correct('b');
  expect(await listed()).toEqual(['b']);
  // The correction is an ordinary action: it has to be claimed before a receipt can refuse it, and
  // it can then be given up in its turn.
  await store.claimFieldActions({ scope: ME, owner });
  await refuse('b');
  await store.giveUpRefusedFieldAction(ME, 'b');
  expect(await listed()).toEqual([]);
});

// Each case spoils one part of a receipt that would otherwise fit 'a'. The last shows that a
// duplicate, too, must name the entity the server keeps.
test.each<[string, Partial<FieldActionReceipt>]>([
  ['operation mismatch', { operationId: 'b' }],
  ['idempotency mismatch', { idempotencyKey: 'b' }],
  ['payload hash mismatch', { payloadHash: 'b'.repeat(64) }],
  ['timestamp is invalid', { acceptedAt: 0 }],
  ['canonical entity is required', { status: 'duplicate', canonicalEntityId: null }],
])('a receipt changes nothing after "%s"', async (message, changes) => {
  const { store } = await openWithLeasedAction();
  const receipt = fieldReceipt('a', changes);
  await expect(store.applyFieldActionReceipt({ operationId: 'a', owner, receipt })).rejects.toThrow(message);
  // The lease is untouched, so the same sender can still apply a proper receipt.
  expect(await store.getFieldAction(ME, 'a')).toMatchObject({ state: 'processing', claimedBy: owner });
});

test("lists the newest actions oldest first, and finds a task's latest steps", async () => {
  const { store } = await openTestStore();
  const payload = { eventType: 'steps_submitted_v1' };
  // Enqueued first but dated one later, so that the order of occurrence and the order of
  // enqueueing disagree.
  await store.enqueueFieldAction(fieldAction('start', { occurredAt: officeTime.told(NOW + 1) }));
  // Neither gets a time of its own. 'steps' is enqueued second and must count as the newer,
  // although 'z' comes after it in the alphabet.
  for (const id of ['z', 'steps']) await store.enqueueFieldAction(fieldAction(id, { payload }));
  // The limit of 2 drops 'z' as the oldest, and the two that remain are then given oldest first.
  expect(await store.listFieldActions(ME, 2)).toMatchObject([{ operationId: 'steps' }, { operationId: 'start' }]);
  expect(await store.getLatestTaskStepsAction(ME, 'task')).toMatchObject({ operationId: 'steps' });
  expect(await store.getLatestTaskStepsAction(ME, 'other')).toBeNull();
});

test('lists all that the office lacks, but nothing that another may have replaced', async () => {
  const { store } = await openWithLeasedAction();
  for (const id of ['sent', 'reviewed']) await store.enqueueFieldAction(fieldAction(id));
  const { subject } = taskSnapshot(1, 'returned');
  // This action gets a subject of its own, which is deleted and comes back further down.
  await store.enqueueFieldAction(fieldAction('reported anew', { subject }));
  await store.enqueueFieldAction(fieldAction('steps', { payload: { eventType: 'steps_submitted_v1' } }));
  await store.claimFieldActions({ scope: ME, owner });
  // Three actions are refused, but only 'a' may be listed: submitted steps and an action on a task
  // that came back may have been followed by a newer report.
  const refused = { a: 'rejected', steps: 'rejected', 'reported anew': 'rejected' } as const;
  const answers = { ...refused, sent: 'accepted', reviewed: 'review_required' } as const;
  for (const [operationId, status] of Object.entries(answers)) {
    await store.applyFieldActionReceipt({ operationId, owner, receipt: fieldReceipt(operationId, { status }) });
  }
  // The index serves as the revision: revision 0 is deleted at NOW, and revision 1 has no deletion
  // time, so the subject is back.
  for (const [revision, deletedAt] of [NOW, null].entries()) {
    await store.upsertFieldSubjectSnapshot({ ...taskSnapshot(revision, 'returned'), scope: ME, deletedAt });
  }
  // Enqueued after the claim, so it is still pending and shows that unsent actions are listed
  // beside refused ones.
  await store.enqueueFieldAction(fieldAction('waiting'));
  const listed = async (scope: typeof ME) =>
    (await store.listUndeliveredFieldActions(scope)).map(({ operationId }) => operationId);
  expect([await listed(ME), await listed(COLLEAGUE)]).toEqual([['a', 'waiting'], []]);
});

test('lists what was refused, with what was done with the same tasks, and nothing else that the office has', async () => {
  const { store, db } = await openWithLeasedAction();
  // Gives an action a task of its own. Actions made without it share the default task of 'a'.
  const about = (subjectId: string) => ({ subject: taskSnapshot(1, subjectId).subject });
  await store.enqueueFieldAction(fieldAction('of event', about('refused event')));
  await store.enqueueFieldAction(fieldAction('elsewhere', about('other')));
  await store.enqueueFieldAction(fieldAction('later'));
  await store.recordTaskWorkerEvent({ scope: ME, taskId: 'refused event', eventType: 'completed', eventId: 'e' });
  // The refusal of the event is set directly. It has to bring in 'of event', an action that was
  // not refused itself but concerns the same task.
  await db.run("UPDATE task_worker_events_v1 SET state = 'dead_letter'");
  await store.applyFieldActionReceipt({ operationId: 'a', owner, receipt: fieldReceipt('a', { status: 'rejected' }) });
  // Everything except 'a' is now done, so an action can appear only through a refusal on its task.
  // 'later' shares the task of 'a' and is listed; 'elsewhere' is not.
  await db.run("UPDATE field_action_outbox_v1 SET state = 'done' WHERE operation_id <> 'a'");
  const listed = async (scope: typeof ME) =>
    (await store.listStoppedFieldActions(scope, 500)).map(({ operationId }) => operationId);
  expect([await listed(ME), await listed(COLLEAGUE)]).toEqual([['a', 'of event', 'later'], []]);
});

test('what the office holds for review is told no more after enough newer ones: nobody can take it off the list', async () => {
  const { store } = await openWithLeasedAction();
  const receipt = fieldReceipt('a', { status: 'review_required' });
  await store.applyFieldActionReceipt({ operationId: 'a', owner, receipt });
  // It concerns another task, so it takes up a place among the newest without being listed itself.
  await store.enqueueFieldAction(fieldAction('later', { subject: taskSnapshot(1, 'other').subject }));
  const listed = async (newest: number) =>
    (await store.listStoppedFieldActions(ME, newest)).map(({ operationId }) => operationId);
  // Among the newest two, 'a' is still found. With a limit of one the place goes to 'later', and
  // the list is empty.
  expect([await listed(2), await listed(1)]).toEqual([['a'], []]);
});

test("a snapshot only moves forward, and a deleted subject's is listed on request", async () => {
  const { store } = await openTestStore();
  const upsert = async (revision: number, changes = {}) =>
    (await store.upsertFieldSubjectSnapshot({ ...taskSnapshot(revision), scope: ME, ...changes })).reason;
  // The awaits run from left to right, so each call meets the revision left by the one before: 2
  // is inserted, 1 is older, 2 is equal, and 3 replaces it and marks the subject deleted.
  const reasons = [await upsert(2), await upsert(1), await upsert(2), await upsert(3, { deletedAt: NOW })];
  expect(reasons).toEqual(['inserted', 'stale_revision', 'same_revision', 'newer_revision']);
  // Revision 3 again, but without the deletion time. An equal revision passes only with equal
  // content, as the second call with 2 did.
  await expect(upsert(3)).rejects.toThrow('field subject revision collision');

  // The refused snapshot changed nothing, and asking for one subject by its id finds it even when
  // deleted.
  expect(await store.getFieldSubjectSnapshot(ME, 'task', 'task')).toMatchObject({ ...taskSnapshot(3), deletedAt: NOW });
  expect(await store.listFieldSubjectSnapshots(ME)).toEqual([]);
  expect(await store.listFieldSubjectSnapshots(ME, { includeDeleted: true })).toHaveLength(1);
  // Including deleted subjects does not lift the filter on the type: the stored one is a task, not
  // a site.
  expect(await store.listFieldSubjectSnapshots(ME, { includeDeleted: true, subjectType: 'site' })).toEqual([]);
  expect(await store.listFieldSubjectSnapshots(COLLEAGUE, { includeDeleted: true })).toEqual([]);
});
