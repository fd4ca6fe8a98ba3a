/*
 * Checks which changes to a task still count as pending, and how the guard, the order of sending
 * and the snapshots act on them. Changes travel by two channels, field actions and task events,
 * and listPendingTaskTransitions reads both. The usual path is to enqueue, claim as the owner,
 * apply a receipt or mark as done, and then let a snapshot with a later revision end the wait.
 * Times are passed in as offsets from NOW where leases and retries matter.
 */
import { type OfficePayload, officeTime } from '@/utils/time';
import {
  COLLEAGUE,
  copyFirstRow,
  fieldAction,
  fieldReceipt,
  ME,
  NOW,
  openTestStore,
  reply,
  taskSnapshot,
} from '../testing';
import type { FieldActionReceiptStatus, NewTaskWorkerEvent } from '../types';

const owner = 'sender';

/**
 * Guarded unless a test says otherwise, so an event is refused while another change of the same
 * task is pending.
 */
function event(changes: Partial<NewTaskWorkerEvent> = {}): NewTaskWorkerEvent {
  return { scope: ME, taskId: 'task', eventType: 'started', occurredAt: NOW, guardPendingTask: true, ...changes };
}

/**
 * The base revision may be a string in order to show that "5" is not taken for the number 5.
 */
const started = (taskBaseRevision?: number | string) => ({ eventType: 'started', taskBaseRevision });
const STEPS = { eventType: 'steps_submitted_v1' };

// The columns are the name, the payload, the status in the receipt (null if it was never sent),
// the revision of the worker's own snapshot (null if there is none) and whether the action is
// pending. An accepted start made against revision 5 is pending while the snapshot shows 5, and no
// longer at 6.
test.each<[string, OfficePayload, FieldActionReceiptStatus | null, number | null, boolean]>([
  ['unsent', started(), null, 9, true],
  ['delivered, and the revision has not moved', started(5), 'accepted', 5, true],
  ['delivered, and the revision has moved', started(5), 'accepted', 6, false],
  ['delivered, and the task has no snapshot', started(0), 'accepted', null, true],
  ['delivered, and made against no revision', started('5'), 'accepted', 5, false],
  ['refused', started(), 'rejected', 9, true],
  ['steps that were refused', STEPS, 'rejected', 9, false],
  ['steps held for review', STEPS, 'review_required', 9, true],
  ['a mere look', { eventType: 'seen' }, null, 9, false],
])('a field action that is %s', async (_, payload, status, revision, isPending) => {
  const { store } = await openTestStore();
  await store.enqueueFieldAction(fieldAction('a', { payload }));
  // The colleague's snapshot of the same task is far ahead. If it were read for this worker, the
  // accepted start at revision 5 would wrongly look overtaken.
  await store.upsertFieldSubjectSnapshot({ ...taskSnapshot(99), scope: COLLEAGUE });
  if (revision !== null) await store.upsertFieldSubjectSnapshot({ ...taskSnapshot(revision), scope: ME });
  if (status) {
    // A receipt is applied in the name of the owner that holds the action, so the action is
    // claimed first.
    await store.claimFieldActions({ scope: ME, owner });
    await store.applyFieldActionReceipt({ operationId: 'a', owner, receipt: fieldReceipt('a', { status }) });
  }
  const { rows } = await store.listPendingTaskTransitions(ME, ['task']);
  expect(rows).toMatchObject(
    isPending ? [{ operationId: 'a', channel: 'field_action', eventType: payload.eventType }] : [],
  );
  expect((await store.listPendingTaskTransitions(COLLEAGUE, ['task'])).rows).toEqual([]);
});

// Delivery alone does not end the wait: the event is done and still listed, because the server's
// answer to it has not yet been seen in a snapshot.
test('a delivered event is pending until a snapshot shows a later revision', async () => {
  const { store } = await openTestStore();
  const operationId = await store.recordTaskWorkerEvent(event({ payload: { taskBaseRevision: 5 } }));
  await store.claimTaskEvents({ scope: ME, owner });
  await store.markTaskEventDone(operationId, owner);
  // The task is asked for twice and listed once. The recorded "started" reads back as
  // "in_progress".
  expect(await store.listPendingTaskTransitions(ME, ['task', 'task'])).toEqual({
    complete: true,
    rows: [
      { taskId: 'task', operationId, eventType: 'in_progress', channel: 'task_event', state: 'done', occurredAt: NOW },
    ],
  });

  // Revision 6 is later than the base of 5, so the row disappears. With a snapshot there, the
  // reading also carries the progress of the task.
  await store.upsertFieldSubjectSnapshot({ ...taskSnapshot(6), scope: ME });
  expect(await store.listPendingTaskTransitions(ME, ['task'])).toEqual({
    complete: true,
    rows: [],
    progress: [{ taskId: 'task', serverRevision: 6, workerState: 'new', workerStateUpdatedAt: null }],
  });
});

test('of several guarded changes at once the first passes, and a read behind them sees it', async () => {
  const { store } = await openTestStore();
  // None of the calls waits for the one before, so the order of calling has to decide. "a" passes;
  // "b" and the start find it pending. The look and the confirmed event pass in spite of the
  // guard, and the reading lists neither of them: its rows hold "a" alone.
  const outcomes = await Promise.allSettled([
    store.enqueueFieldAction(fieldAction('a', { guardPendingTask: true })),
    store.enqueueFieldAction(fieldAction('b', { guardPendingTask: true })),
    store.recordTaskWorkerEvent(event()),
    store.recordTaskWorkerEvent(event({ eventType: 'seen' })),
    store.recordTaskWorkerEvent(event({ payload: { source: 'canonical_confirmed' } })),
    store.listPendingTaskTransitions(ME, ['task']),
  ]);
  const refused = { reason: { message: expect.stringContaining('task_transition_pending') } };
  const stored = { status: 'fulfilled' };
  expect(outcomes).toMatchObject([
    stored,
    refused,
    refused,
    stored,
    stored,
    { value: { rows: [{ operationId: 'a' }] } },
  ]);
});

test('a report may wait behind ticks, and does not overtake them; ticks take the place of those that still wait', async () => {
  // In this test "ticks" are submitted steps and the report is the completion. The times go minute
  // by minute from NOW, so each claim below depends on those before it.
  const { store } = await openTestStore();
  const payload = { eventType: 'completion_submitted' };
  const guarded = (id: string, changes: object) =>
    store.enqueueFieldAction(fieldAction(id, { guardPendingTask: true, ...changes }));
  const claimed = async (now: number) =>
    (await store.claimFieldActions({ scope: ME, owner, now })).map(({ operationId }) => operationId);
  const minutes = (count: number) => NOW + count * 60_000;
  // The second ticks replace the first, which nobody had claimed yet; that is why the first claim
  // below returns "ticks" alone.
  for (const id of ['first ticks', 'ticks']) await guarded(id, { payload: STEPS });
  await guarded('report', { payload });
  // Once a report waits, the task takes neither further ticks nor a second report.
  await expect(guarded('more ticks', { payload: STEPS })).rejects.toThrow('task_transition_pending');
  await expect(guarded('again', { payload })).rejects.toThrow('task_transition_pending');
  // The second claim is empty for two reasons: the ticks are already held, and the report must not
  // go before them.
  expect([await claimed(NOW), await claimed(NOW)]).toEqual([['ticks'], []]);

  // The application was ended before the server answered.
  expect([await claimed(minutes(1)), await claimed(minutes(1))]).toEqual([['ticks'], []]);
  const failure = { operationId: 'ticks', owner, errorCode: 'failed', errorMessage: '', retryable: true };
  // The ticks may not be retried before minute 90, which would hold up the report for as long.
  await store.markFieldActionFailed({ ...failure, now: minutes(1), nextRetryAt: minutes(90) });
  // The wait has an end: at minute 59 the report is still held, at minute 60 it goes, although the
  // ticks have not been delivered.
  expect([await claimed(minutes(59)), await claimed(minutes(60))]).toEqual([[], ['report']]);
});

test('ticks of a day without a network go before the report behind them, too', async () => {
  const { store } = await openTestStore();
  for (const eventType of [STEPS.eventType, 'completion_submitted'])
    await store.enqueueFieldAction(fieldAction(eventType, { guardPendingTask: true, payload: { eventType } }));
  // Eight hours are far beyond the hour after which the report went in the test above. Here the
  // ticks are ready to be sent themselves, so they still go first and the report is not claimed
  // with them.
  const claimed = await store.claimFieldActions({ scope: ME, owner, now: NOW + 8 * 3_600_000 });
  expect(claimed.map(({ operationId }) => operationId)).toEqual([STEPS.eventType]);
});

// A refusal of the ticks ends the report as well, and the report takes over their reason code.
// After an acceptance it just waits for its turn, without an error.
test.each<[FieldActionReceiptStatus, string, string | null]>([
  ['rejected', 'dead_letter', 'list_changed'],
  ['accepted', 'pending', null],
])(
  'a report behind ticks that are %s is %s: it would close a list that nobody has seen',
  async (status, state, why) => {
    const { store } = await openTestStore();
    for (const [id, eventType] of [
      ['ticks', STEPS.eventType],
      ['report', 'completion_submitted'],
    ])
      await store.enqueueFieldAction(fieldAction(id!, { guardPendingTask: true, payload: { eventType } }));
    await store.claimFieldActions({ scope: ME, owner });
    // The reason code is given in both cases, so the null expected for accepted ticks shows that
    // only a refusal passes it on.
    const receipt = fieldReceipt('ticks', { status, reasonCode: 'list_changed' });
    await store.applyFieldActionReceipt({ operationId: 'ticks', owner, receipt });
    expect(await store.getFieldAction(ME, 'report')).toMatchObject({ state, lastErrorCode: why });
  },
);

// Each change names the revision it builds on, and one queued behind another counts on that one
// raising it. A refused change raises nothing, so what was queued behind it must count from one
// revision lower.
test('a change behind ticks that the server did not take counts until the next revision, not until the one after', async () => {
  const { store } = await openTestStore();
  // Claims and answers at NOW + 1, so the receipt comes later than the changes made at NOW.
  const send = async (operationId: string, status: FieldActionReceiptStatus) => {
    const now = NOW + 1;
    await store.claimFieldActions({ scope: ME, owner, now });
    await store.applyFieldActionReceipt({ operationId, owner, receipt: fieldReceipt(operationId, { status }), now });
  };
  const pending = async () =>
    (await store.listPendingTaskTransitions(ME, ['task'])).rows.map(({ operationId }) => operationId);
  await store.upsertFieldSubjectSnapshot({ ...taskSnapshot(5), scope: ME });
  await store.enqueueFieldAction(fieldAction('ticks', { payload: { ...STEPS, taskBaseRevision: 5 } }));
  // Built on 6 although the snapshot shows 5, because the ticks ahead of it were expected to lead
  // to 6.
  await store.enqueueFieldAction(fieldAction('pause', { payload: { eventType: 'paused', taskBaseRevision: 6 } }));
  await send('ticks', 'rejected');
  await send('pause', 'accepted');
  expect(await pending()).toEqual(['pause']);
  // The ticks were refused, so the pause itself led to 6. Held against its stated base of 6 it
  // would stay pending until a revision 7 that may never come.
  await store.upsertFieldSubjectSnapshot({ ...taskSnapshot(6), scope: ME });
  expect(await pending()).toEqual([]);
  // Made after the refusal, so its base of 6 is taken as it stands: with the snapshot at 6 it is
  // pending, and the lowering does not reach it.
  await store.enqueueFieldAction(fieldAction('start', { payload: started(6), occurredAt: officeTime.told(NOW + 2) }));
  await send('start', 'accepted');
  expect(await pending()).toEqual(['start']);
});

// The idempotency key decides what counts as a repeat. Without the guard a repeat gets the stored
// id even if its payload differs, and the new payload is not kept; with the guard the difference
// is an error.
test('a repeated event answers the stored one; under the guard it must be the same', async () => {
  const { store } = await openTestStore();
  const first = event({ idempotencyKey: 'key' });
  const eventId = await store.recordTaskWorkerEvent(first);
  const changed = { ...first, payload: { note: 'More' } };
  expect(await store.recordTaskWorkerEvent(first)).toBe(eventId);
  expect(await store.recordTaskWorkerEvent({ ...changed, guardPendingTask: false })).toBe(eventId);
  await expect(store.recordTaskWorkerEvent(changed)).rejects.toThrow('task_event_identity_collision');
  // The other way round, a known event id under a new key, is neither a repeat nor a new event, so
  // it throws instead of returning an id.
  await expect(store.recordTaskWorkerEvent({ ...first, eventId, idempotencyKey: 'other' })).rejects.toThrow(
    `failed to persist task event ${eventId}`,
  );
  expect(await store.listTaskEvents()).toHaveLength(1);
});

test('a reading says when it was cut, and one unreadable payload does not fail it', async () => {
  const { store, db } = await openTestStore();
  await store.enqueueFieldAction(fieldAction('a'));
  // With the first action this makes 501 rows, one more than a reading returns. The copies carry a
  // lone brace as payload, which is no JSON, and they are still listed.
  await copyFirstRow(db, 'field_action_outbox_v1', 500, {
    operation_id: 'n',
    idempotency_key: 'n',
    payload_json: "'{'",
  });
  const { complete, rows } = await store.listPendingTaskTransitions(ME, ['task']);
  expect([complete, rows.length]).toEqual([false, 500]);
  // Too many rows are cut and reported by the flag, but too many tasks are refused outright: 501
  // different ids throw.
  const tooMany = Array.from({ length: 501 }, (_, index) => `task ${index}`);
  await expect(store.listPendingTaskTransitions(ME, tooMany)).rejects.toThrow('task_pending_scope_limit');
});

// The reply and the opened notification are writes without a task, and the listing only reads, so
// none of the three may call the listener.
test('screens are told of writes that concern tasks, and of no others', async () => {
  const { store } = await openTestStore();
  const listener = jest.fn();
  const unsubscribe = store.subscribeTaskTransitions(listener);
  await store.enqueueWorkerReply(reply('a'));
  await store.recordNotificationOpened({ scope: ME, messageId: 'message' });
  await store.listPendingTaskTransitions(ME, ['task']);
  expect(listener).not.toHaveBeenCalled();
  await store.recordTaskWorkerEvent(event());
  await store.enqueueFieldAction(fieldAction('a'));
  unsubscribe();
  await store.enqueueFieldAction(fieldAction('b'));
  // Two calls without arguments, for the event and for "a". A listener learns only that something
  // changed and has to read again; "b" came after it had unsubscribed.
  expect(listener.mock.calls).toEqual([[], []]);
});
