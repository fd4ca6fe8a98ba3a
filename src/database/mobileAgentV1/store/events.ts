/*
 * Stores task events and message openings as rows of two outboxes, from which senders claim them
 * and then mark them done or failed. A task event can be born leased to the task screen, which
 * calls the server itself and reports the outcome through endTaskEventCall; otherwise it waits for
 * a queue. Recording is idempotent by key, so a repeated request meets the row of the first. The
 * outbox definitions carry the differences between the two tables, and the claim, settle and fail
 * functions at the end pass them on to shared code.
 */
import { crypto } from '#platform/crypto';
import { demand } from '@/utils/importValues';
import { officeTime, phoneTime } from '@/utils/time';
import { type Columns, findRow, hasValues, insertRow, insertUnlessKnown, updateRow } from '../../sql';
import type {
  ClaimRequest,
  FailureReport,
  NewNotificationOpenedEvent,
  NewTaskWorkerEvent,
  NotificationOpenedEvent,
  TaskCallOutcome,
  TaskWorkerEvent,
} from '../types';
import { assertNonEmpty, assertScope } from './checks';
import { findCommandRow } from './commandRows';
import { type ConnectionSource, transact } from './context';
import { findLatestCommandOfTask, markInboxItemSeen } from './inbox';
import { DEFAULT_LEASE_MS, leaseEnd, NO_LEASE, requireLeased } from './leases';
import { claim, fail, findItem, listAll, newOutboxRow, type Outbox, settle } from './outbox';
import { ownerColumns, toRecord } from './rows';
import { assertNoPendingTaskTransition } from './taskTransitions';

type EventFailure = FailureReport & { eventId: string };

/**
 * Holds what both outboxes have in common. The table name goes into the labels too, which gives
 * for example 'mark_task_worker_events_v1_done'.
 */
function eventOutbox(table: string, claimLabel: string) {
  return {
    table,
    noun: 'event',
    idColumn: 'event_id',
    batch: { usual: 50, most: 100 },
    leaseMs: DEFAULT_LEASE_MS,
    hasDisposition: false,
    claimTakesOverGeneration: false,
    labels: { claim: claimLabel, done: `mark_${table}_done`, fail: `fail_${table}` },
    toItem: toRecord,
  };
}

const TASK_EVENTS: Outbox<TaskWorkerEvent> = {
  ...eventOutbox('task_worker_events_v1', 'claim_task_events'),
  readyIndex: 'idx_task_worker_events_ready',
  // There is no requeue, and a dead letter locks its task: only the server's refusal may end the attempts.
  givesUp: false,
};

const OPENED_EVENTS: Outbox<NotificationOpenedEvent> = {
  ...eventOutbox('notification_open_events_v1', 'claim_notification_events'),
  readyIndex: 'idx_notification_open_events_ready',
  givesUp: true,
};

const SCREEN = 'task_screen';

/**
 * These columns make a new row look claimed from the start, so that no queue sends the event while
 * the screen is still calling.
 */
const leaseOfScreen = (callLimitMs: number, now: number): Columns => ({
  state: 'processing',
  claimed_by: SCREEN,
  lease_expires_at: leaseEnd(now, callLimitMs),
});

/**
 * Tells apart ids made within the same millisecond. It starts again at zero with the process, and
 * the random part of the id covers that case.
 */
let taskEventCounter = 0;

function createId(): string {
  taskEventCounter = (taskEventCounter + 1) % Number.MAX_SAFE_INTEGER;
  return `task_event_${phoneTime.now()}_${taskEventCounter}_${crypto.random().toString(36).slice(2, 10)}`;
}

/** Answers the id of the event that is stored under the idempotency key, which may be an earlier one. */
export async function recordTaskWorkerEvent(source: ConnectionSource, request: NewTaskWorkerEvent): Promise<string> {
  const { scope, taskId, payload = {}, occurredAt = officeTime.now() } = request;
  assertScope(scope);
  assertNonEmpty(taskId, 'taskId');
  const id = { event_id: request.eventId ?? createId() };
  // Without a key of its own the request uses its event id. If both are missing, the id is new on
  // each call, so a repeat is stored as a second event.
  const key = { idempotency_key: request.idempotencyKey ?? id.event_id };
  // Renamed before the comparison with a stored row, so a retry that says 'started' still matches
  // its 'in_progress' row.
  const eventType = request.eventType === 'started' ? 'in_progress' : request.eventType;
  const content = { task_id: taskId, event_type: eventType, payload_json: JSON.stringify(payload) };
  // Seen events and changes already confirmed by the server skip the guard even if the caller asks
  // for it.
  const isGuarded = request.guardPendingTask && eventType !== 'seen' && payload.source !== 'canonical_confirmed';
  const { table } = TASK_EVENTS;

  const event = await transact(source, 'record_task_worker_event', async (db) => {
    const stored = (await findRow(db, table, key)) ?? (await findRow(db, table, id));
    if (stored && isGuarded) {
      // The event id is compared only if the caller gave one: a generated id differs on each call
      // and would turn an honest retry into a collision.
      const identity = { ...(request.eventId !== undefined && id), ...ownerColumns(scope), ...content };
      demand(hasValues(stored, identity), 'task_event_identity_collision');
    }
    if (!stored) {
      // Checked inside the transaction and only for a new row, so a retry is not blocked by the
      // event it stored itself.
      if (isGuarded) await assertNoPendingTaskTransition(db, scope, taskId, eventType);
      // The lease is spread last because its state must win over the one a new outbox row starts
      // with.
      await insertRow(db, table, {
        ...newOutboxRow(scope, occurredAt),
        ...id,
        ...key,
        ...content,
        command_id: await findLatestCommandOfTask(db, scope, taskId),
        occurred_at: occurredAt,
        ...(request.callLimitMs !== undefined && leaseOfScreen(request.callLimitMs, occurredAt)),
      });
    }
    // Read by key even if the row was found by its id, so an id stored under a different key ends
    // in the failure below.
    return findItem(db, TASK_EVENTS, key);
  });
  demand(event, `failed to persist task event ${id.event_id}`);
  return event.eventId;
}

/** Fails once a queue has taken the event over, which then ends it by itself. */
export function endTaskEventCall(
  source: ConnectionSource,
  eventId: string,
  outcome: TaskCallOutcome,
  now: number = officeTime.now(),
): Promise<void> {
  return transact(source, 'end_task_event_call', async (db) => {
    const { table } = TASK_EVENTS;
    // The lease must still belong to the screen. This comes before any change, so a late answer
    // cannot alter a row that a queue now holds.
    const row = await requireLeased(db, TASK_EVENTS, eventId, SCREEN);
    // The worker still has it on his screen, and its task must stay free for another try.
    if (outcome === 'refused') {
      await db.run(`DELETE FROM ${table} WHERE event_id = ?`, [eventId]);
      return;
    }
    // Only an applied outcome writes this payload back: {"taskBaseRevision":4,"note":"x"} becomes
    // {"note":"x","source":"canonical_confirmed"}. For other outcomes the stored payload keeps its
    // base revision.
    const { taskBaseRevision: _, ...payload } = JSON.parse(String(row.payload_json));
    const confirmed = { payload_json: JSON.stringify({ ...payload, source: 'canonical_confirmed' }) };
    // Gives up the lease and returns the event to pending, so that a queue can claim it and bring
    // it to its end.
    const change = { ...NO_LEASE, state: 'pending', updated_at: now, ...(outcome === 'applied' && confirmed) };
    await updateRow(db, table, { event_id: eventId }, change);
  });
}

/** However often a worker opens a message, there is one event of it. */
export async function recordNotificationOpened(
  source: ConnectionSource,
  { scope, messageId, threadId, commandId, openedAt = officeTime.now() }: NewNotificationOpenedEvent,
): Promise<void> {
  assertScope(scope);
  assertNonEmpty(messageId, 'messageId');
  return transact(source, 'record_notification_opened', async (db) => {
    // Marking the message seen and storing the event share one transaction, so neither is kept
    // without the other.
    const item = await markInboxItemSeen(db, scope, messageId, openedAt);
    // A command id from the caller counts only if its row exists. Otherwise the command of the
    // inbox item is used, and null if there is none.
    const namedCommand = commandId ? await findCommandRow(db, commandId) : null;
    // Both ids are built from the worker and the message and not from the time, as in
    // 'notification_opened:w1:m1', so a second opening meets the first row.
    await insertUnlessKnown(db, OPENED_EVENTS.table, {
      ...newOutboxRow(scope, openedAt),
      event_id: `notification_opened:${scope.workerId}:${messageId}`,
      idempotency_key: `notification_opened:${scope.companyId}:${scope.workerId}:${messageId}`,
      message_id: messageId,
      thread_id: threadId ?? item?.threadId ?? null,
      command_id: namedCommand?.command_id ?? item?.commandId ?? null,
      opened_at: openedAt,
    });
  });
}

export function claimTaskEvents(source: ConnectionSource, request: ClaimRequest) {
  return claim(source, TASK_EVENTS, request);
}

export function claimNotificationOpenedEvents(source: ConnectionSource, request: ClaimRequest) {
  return claim(source, OPENED_EVENTS, request);
}

export function markTaskEventDone(source: ConnectionSource, eventId: string, owner: string, now?: number) {
  return settle(source, TASK_EVENTS, eventId, { owner, now });
}

export function markNotificationOpenedEventDone(
  source: ConnectionSource,
  eventId: string,
  owner: string,
  now?: number,
) {
  return settle(source, OPENED_EVENTS, eventId, { owner, now });
}

export function markTaskEventFailed(source: ConnectionSource, failure: EventFailure) {
  return fail(source, TASK_EVENTS, failure.eventId, failure);
}

export function markNotificationOpenedEventFailed(source: ConnectionSource, failure: EventFailure) {
  return fail(source, OPENED_EVENTS, failure.eventId, failure);
}

/**
 * Takes no scope, so callers must not assume that the rows belong to a single worker.
 */
export function listTaskEvents(source: ConnectionSource) {
  return listAll(source, TASK_EVENTS);
}

export function listNotificationOpenedEvents(source: ConnectionSource) {
  return listAll(source, OPENED_EVENTS);
}
