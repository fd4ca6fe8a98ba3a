/*
 * Holds what a worker does in the field in a queue table until the office has answered for it. An
 * action is checked, stored under its operation id, claimed by a sender, and then settled by a
 * server receipt or marked failed; a dead letter goes out again only if its disposition is
 * transient_exhausted. The shared outbox functions run the queue as FIELD_ACTIONS directs. The
 * rules about tasks are added here: step ticks go ahead of later actions on the same task, and
 * their refusal also stops the report waiting behind them.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import { isFilled } from '@/utils/plainData';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { allEqual, type Columns, listRows, sqlList } from '../../sql';
import { AGENT_STATES, mayWaitBehind, REPORT_EVENT, STEPS_EVENT } from '../states';
import { FIELD_ACTION_TYPES, isOneOf } from '../typeLists';
import type {
  ClaimRequest,
  EnqueueOutcome,
  FailureReport,
  FieldAction,
  FieldActionReceipt,
  FieldActionRequest,
  MobileAgentScope,
} from '../types';
import { assertNonEmpty, assertScope, boundedCount, isTimestamp, serializeBoundedObject } from './checks';
import { type ConnectionSource, transact } from './context';
import { parseStoredEvidence, serializeEvidence } from './evidence';
import { assertFieldSubject, MAX_FIELD_PAYLOAD_CHARS, toRecordWithSubject } from './fieldSubject';
import { DEFAULT_LEASE_MS, IS_ACTIVE } from './leases';
import {
  attemptLimit,
  claim,
  countRows,
  enqueueOnce,
  fail,
  findItem,
  type Outbox,
  ownedKey,
  requeue,
  settle,
} from './outbox';
import { knownOrNull, ownerColumns } from './rows';
import {
  assertNoPendingTaskTransition,
  deleteRefused,
  IS_STEP_SUBMISSION,
  IS_TASK_ACTION,
  isEvent,
} from './taskTransitions';

const MAX_IDENTITY_CHARS = 200;
/**
 * The limit is counted per scope while enqueuing: with 1999 active rows one more gets in, with
 * 2000 it is refused.
 */
const MOST_ACTIVE = 2000;
const MOST_LISTED = 2000;
/**
 * The rowid settles the order of rows created in the same millisecond, so LIMIT 1 and the cut-off
 * lists do not pick among them by chance.
 */
const NEWEST_FIRST = 'created_at DESC, rowid DESC';

/**
 * Any query using this must alias the inner table as steps and leave the outer one under its full
 * name, as both users below do. The device counts too: ticks from another device neither hold back
 * nor stop a report.
 */
const SAME_TASK = ['company_id', 'worker_id', 'device_id', 'subject_type', 'subject_id']
  .map((name) => `steps.${name} = field_action_outbox_v1.${name}`)
  .join(' AND ');

/** The server may fail on the ticks alone, and for good: an hour after they were made the report goes all the same. */
const LONGEST_BEHIND_STEPS_MS = 3_600_000;
/**
 * True for a task action stored after step ticks of the same task that are still active. Bare
 * column names inside EXISTS belong to the inner steps row. Ticks in retry_waiting hold others
 * back for an hour only: made at 0, they still block when the bound time is 3,599,999 and no
 * longer at 3,600,000. In any other active state they block whatever their age. The single
 * placeholder has to be bound by whoever runs the fragment.
 */
const IS_BEHIND_STEPS = `${IS_TASK_ACTION} AND EXISTS (
  SELECT 1 FROM field_action_outbox_v1 steps INDEXED BY idx_field_action_ready
  WHERE ${SAME_TASK} AND ${IS_ACTIVE} AND (state <> 'retry_waiting' OR created_at > ? - ${LONGEST_BEHIND_STEPS_MS})
    AND ${IS_STEP_SUBMISSION} AND steps.rowid < field_action_outbox_v1.rowid)`;

/**
 * Each shared outbox call in this module gets this same description, so a change here alters
 * enqueuing, claiming, settling and requeuing together. mapFieldAction can be named before its
 * definition because function declarations are hoisted.
 */
const FIELD_ACTIONS: Outbox<FieldAction> = {
  table: 'field_action_outbox_v1',
  noun: 'field action',
  idColumn: 'operation_id',
  readyIndex: 'idx_field_action_ready',
  batch: { usual: 25, most: 50 },
  leaseMs: DEFAULT_LEASE_MS,
  givesUp: true,
  hasDisposition: true,
  claimTakesOverGeneration: true,
  isHeldBack: IS_BEHIND_STEPS,
  labels: { claim: 'claim_field_actions', done: 'apply_field_action_receipt', fail: 'mark_field_action_failed' },
  toItem: mapFieldAction,
};

/**
 * The evidence column is taken out first, so that it goes through its own parser and not through
 * the general record conversion. The two status fields are set after the spread and therefore win
 * over whatever that conversion made of them.
 */
function mapFieldAction({ evidence_json, ...row }: Columns): FieldAction {
  return {
    ...toRecordWithSubject<FieldAction>(row),
    evidence: parseStoredEvidence(evidence_json),
    failureDisposition: knownOrNull(['permanent', 'transient_exhausted', 'review_required'], row.failure_disposition),
    serverReceiptStatus: knownOrNull(
      ['accepted', 'duplicate', 'review_required', 'rejected'],
      row.server_receipt_status,
    ),
  };
}

/**
 * Validation comes before the transaction, so a malformed request touches no row. Inside it, the
 * refused action being corrected is removed first and the new one stored after, both through the
 * same connection.
 */
export async function enqueueFieldAction(
  source: ConnectionSource,
  request: FieldActionRequest,
): Promise<EnqueueOutcome & { action: FieldAction }> {
  const { scope, operationId, subject, occurredAt = officeTime.now() } = request;
  assertScope(scope);
  const content = toContentColumns(request);
  demand(isTimestamp(occurredAt), 'field action timestamp is invalid');
  // The guard needs all three: the caller's wish, a task_event, and a task as subject. Other
  // actions face only the limit on active rows.
  const isGuarded = request.guardPendingTask && request.actionType === 'task_event' && subject.subjectType === 'task';

  const { item, ...outcome } = await transact(source, 'enqueue_field_action', async (db) => {
    if (request.corrects) await deleteRefused(db, scope, request.corrects);
    return enqueueOnce(db, FIELD_ACTIONS, {
      scope,
      id: operationId,
      alias: { idempotency_key: request.idempotencyKey },
      content,
      details: { occurred_at: occurredAt, max_attempts: attemptLimit(request.maxAttempts) },
      createdAt: request.handedInAt ?? occurredAt,
      collision: `field action identity collision: ${operationId}`,
      // The order matters: waiting ticks are dropped before the check for pending transitions and
      // before the count, so ticks about to be replaced neither block their successor nor use up a
      // place under the limit.
      async admit() {
        if (isGuarded) {
          const { eventType } = request.payload;
          if (eventType === STEPS_EVENT) await dropWaitingSteps(db, scope, subject.subjectId);
          await assertNoPendingTaskTransition(db, scope, subject.subjectId, eventType, (row) =>
            mayWaitBehind(row, eventType),
          );
        }
        const active = await countRows(db, FIELD_ACTIONS, scope, 'active');
        demand(active < MOST_ACTIVE, 'field action outbox active limit reached');
      },
    });
  });
  return { action: item, ...outcome };
}

/** The worker wants it no more. */
export function giveUpRefusedFieldAction(source: ConnectionSource, scope: MobileAgentScope, id: string): Promise<void> {
  assertScope(scope);
  return transact(source, 'give_up_field_action', (db) => deleteRefused(db, scope, id));
}

/** Each submission tells the whole list. */
async function dropWaitingSteps(db: SqliteConnection, scope: MobileAgentScope, taskId: string): Promise<void> {
  // Only rows in a waiting state go. Ticks already in another state, such as processing, stay, and
  // the transition check that follows still meets them.
  const filter = { ...ownerColumns(scope), subject_id: taskId };
  await db.run(
    `DELETE FROM ${FIELD_ACTIONS.table} WHERE ${allEqual(filter)} AND ${IS_TASK_ACTION} AND ${IS_STEP_SUBMISSION}
      AND state IN (${sqlList(AGENT_STATES.waiting)})`,
    Object.values(filter),
  );
}

function toContentColumns(request: FieldActionRequest): Columns {
  const { operationId, idempotencyKey, payloadHash, actionType, subject } = request;
  assertNonEmpty(operationId, 'operationId');
  assertNonEmpty(idempotencyKey, 'idempotencyKey');
  // The longer of the two decides: 200 characters pass, 201 are refused.
  demand(
    Math.max(operationId.length, idempotencyKey.length) <= MAX_IDENTITY_CHARS,
    'field action identity exceeds the safety limit',
  );
  // Exactly 64 hex digits in lower case; the same hash in capitals is refused. readReceipt later
  // compares this text as it stands, so one spelling is needed.
  demand(/^[0-9a-f]{64}$/.test(payloadHash), 'field action payload hash is invalid');
  demand(isOneOf(FIELD_ACTION_TYPES, actionType), 'field action type is invalid');
  assertFieldSubject(subject);
  // These columns are the content handed to enqueueOnce, apart from the identity and the times. A
  // missing project becomes null, not undefined, which the column could not hold.
  return {
    action_type: actionType,
    subject_type: subject.subjectType,
    subject_id: subject.subjectId,
    project_id: subject.projectId ?? null,
    payload_hash: payloadHash,
    payload_json: serializeBoundedObject(request.payload, 'field action payload', MAX_FIELD_PAYLOAD_CHARS),
    evidence_json: serializeEvidence(request.evidence),
  };
}

export function claimFieldActions(source: ConnectionSource, request: ClaimRequest) {
  return claim(source, FIELD_ACTIONS, request);
}

/**
 * Settles one claimed action with the server's answer. The receipt is checked against the stored
 * row, and only a rejection reaches further, to the report waiting behind refused ticks; a hold
 * for review leaves that report alone.
 */
export async function applyFieldActionReceipt(
  source: ConnectionSource,
  {
    operationId,
    owner,
    receipt,
    now,
  }: { operationId: string; owner: string; receipt: FieldActionReceipt; now?: number },
): Promise<void> {
  assertNonEmpty(owner, 'owner');
  return settle(source, FIELD_ACTIONS, operationId, {
    owner,
    now,
    // The call inside the arrow function goes to the module's readReceipt, not to this property.
    readReceipt: (row) => readReceipt(row, receipt),
    follow: (db, row) => (receipt.status === 'rejected' ? returnReportBehind(db, row, receipt) : Promise.resolve()),
  });
}

/** It would close a list that the worker has not seen: the ticks were refused because the office has changed it. */
function returnReportBehind(db: SqliteConnection, steps: Columns, { reasonCode = null }: FieldActionReceipt) {
  // Only waiting reports stored after the refused ticks are moved; if the settled action was no
  // step submission, EXISTS fails and nothing changes. The permanent disposition keeps
  // requeueDeadLetterFieldAction from sending such a report again, and it takes over the reason
  // code given for the ticks.
  return db.run(
    `UPDATE ${FIELD_ACTIONS.table} SET state = 'dead_letter', failure_disposition = 'permanent', last_error_code = ?
      WHERE ${IS_TASK_ACTION} AND ${isEvent(REPORT_EVENT)}
        AND state IN (${sqlList(AGENT_STATES.waiting)})
        AND EXISTS (SELECT 1 FROM ${FIELD_ACTIONS.table} steps
          WHERE steps.operation_id = ? AND ${SAME_TASK} AND ${IS_STEP_SUBMISSION} AND steps.rowid < ${FIELD_ACTIONS.table}.rowid)`,
    [reasonCode, steps.operation_id as string],
  );
}

/**
 * Turns a receipt into the columns to write. Operation, idempotency key and payload hash must all
 * match the stored row, so an answer to one action or to other content cannot settle this one.
 */
function readReceipt(row: Columns, receipt: FieldActionReceipt): Columns {
  const { status, canonicalEntityId = null } = receipt;
  const isDelivered = status === 'accepted' || status === 'duplicate';
  demand(receipt.operationId === row.operation_id, 'field action receipt operation mismatch');
  demand(receipt.idempotencyKey === row.idempotency_key, 'field action receipt idempotency mismatch');
  demand(receipt.payloadHash === row.payload_hash, 'field action receipt payload hash mismatch');
  demand(isTimestamp(receipt.acceptedAt), 'field action receipt timestamp is invalid');
  // A delivered action must name the entity it became at the office; for a rejection or a review
  // the name may be missing and is stored as null.
  demand(!isDelivered || isFilled(canonicalEntityId), 'field action receipt canonical entity is required');
  const answer = {
    last_error_code: receipt.reasonCode ?? null,
    server_receipt_id: receipt.receiptId,
    server_receipt_status: status,
    canonical_entity_id: canonicalEntityId,
    server_accepted_at: receipt.acceptedAt,
  };
  // A duplicate counts as delivered just like an accepted action, since the office has it either
  // way.
  if (isDelivered) return answer;
  const disposition = status === 'review_required' ? 'review_required' : 'permanent';
  // These columns come after the answer and make the row a dead letter. Clearing synced_at matters
  // because the lists of undelivered actions look for rows where it is null.
  return { ...answer, state: 'dead_letter', failure_disposition: disposition, synced_at: null };
}

export function markFieldActionFailed(source: ConnectionSource, failure: FailureReport & { operationId: string }) {
  return fail(source, FIELD_ACTIONS, failure.operationId, failure);
}

/** What the server has refused or holds for review never goes out again. */
export async function requeueDeadLetterFieldAction(
  source: ConnectionSource,
  scope: MobileAgentScope,
  operationId: string,
  now: OfficeMoment = officeTime.now(),
): Promise<boolean> {
  const key = ownedKey(FIELD_ACTIONS, scope, operationId);
  // The disposition decides: transient_exhausted may go out again, while permanent and
  // review_required are turned down.
  return transact(source, 'requeue_dead_field_action', (db) =>
    requeue(db, FIELD_ACTIONS, key, now, (disposition) => disposition === 'transient_exhausted'),
  );
}

export async function getFieldAction(source: ConnectionSource, scope: MobileAgentScope, operationId: string) {
  const key = ownedKey(FIELD_ACTIONS, scope, operationId);
  return findItem(await source.getDb(), FIELD_ACTIONS, key);
}

/**
 * Looks at step submissions in every state, delivered and refused ones included, and answers null
 * when the task has none.
 */
export async function getLatestTaskStepsAction(
  source: ConnectionSource,
  scope: MobileAgentScope,
  taskId: string,
): Promise<FieldAction | null> {
  assertScope(scope);
  assertNonEmpty(taskId, 'taskId');
  const db = await source.getDb();
  const filter = { ...ownerColumns(scope), subject_id: taskId };
  const row = await db.first<Columns>(
    `SELECT * FROM ${FIELD_ACTIONS.table} WHERE ${allEqual(filter)} AND ${IS_TASK_ACTION} AND ${IS_STEP_SUBMISSION}
      ORDER BY ${NEWEST_FIRST} LIMIT 1`,
    Object.values(filter),
  );
  return row && mapFieldAction(row);
}

/** The newest ones, oldest first. */
export async function listFieldActions(source: ConnectionSource, scope: MobileAgentScope, limit = 500) {
  assertScope(scope);
  const db = await source.getDb();
  const rows = await listRows(
    db,
    FIELD_ACTIONS.table,
    ownerColumns(scope),
    NEWEST_FIRST,
    boundedCount(limit, MOST_LISTED),
  );
  // The query has to read newest first for the limit to keep the right end; reversing then
  // restores the order of time. Of 700 rows with a limit of 500, the 201st to the 700th come back.
  return rows.reverse().map(mapFieldAction);
}

/**
 * Not ticks: each submission tells them anew, and an old one nothing. Nor what was refused before its task came back to
 * the worker: he has reported it anew since, or is asked to. Nor what the office holds for review.
 */
const IS_LACKED = `synced_at IS NULL AND server_receipt_status IS NOT 'review_required'
  AND NOT (${IS_TASK_ACTION} AND ${IS_STEP_SUBMISSION})`;

/** All that the office does not have, oldest first. */
export async function listUndeliveredFieldActions(source: ConnectionSource, scope: MobileAgentScope) {
  assertScope(scope);
  const db = await source.getDb();
  const owner = ownerColumns(scope);
  // IS_LACKED tests the receipt status with IS NOT because it is null before any answer; with <>
  // the comparison would yield null and such rows would vanish from the list.
  const rows = await db.all<Columns>(
    `SELECT * FROM ${FIELD_ACTIONS.table} WHERE ${allEqual(owner)} AND state IN (${sqlList(AGENT_STATES.unfinished)})
      AND ${IS_LACKED} ORDER BY created_at, rowid`,
    Object.values(owner),
  );
  return rows.map(mapFieldAction);
}

/**
 * All that was given up or refused, oldest first, with whatever else the worker has handed in of the same tasks: it may
 * have taken the place of a refused change. What the office does not lack goes once there are so many newer ones: nobody
 * can take what it holds for review off a list.
 */
export async function listStoppedFieldActions(source: ConnectionSource, scope: MobileAgentScope, newest: number) {
  assertScope(scope);
  const db = await source.getDb();
  const owner = ownerColumns(scope);
  const isOwn = allEqual(owner);
  // The same fragment serves the field actions and task_worker_events_v1, so both tables need
  // these owner columns and a state column.
  const isStopped = `${isOwn} AND state = 'dead_letter'`;
  // The inner union gathers the dead letters and all task actions on tasks with a dead letter in
  // either table. The last condition then thins out only dead letters the office does not lack:
  // with newest at 200, one held for review stays while 199 newer actions exist and goes with the
  // 200th. The owner's values are bound five times, once for each use of isOwn, and newest comes
  // last; another use of isOwn needs another copy.
  const rows = await db.all<Columns>(
    `SELECT * FROM ${FIELD_ACTIONS.table} WHERE rowid IN (
      SELECT rowid FROM ${FIELD_ACTIONS.table} WHERE ${isStopped}
      UNION SELECT rowid FROM ${FIELD_ACTIONS.table} INDEXED BY idx_field_action_subject
        WHERE ${isOwn} AND ${IS_TASK_ACTION} AND subject_id IN (
          SELECT subject_id FROM ${FIELD_ACTIONS.table} WHERE ${isStopped}
          UNION SELECT task_id FROM task_worker_events_v1 WHERE ${isStopped}))
      AND (state <> 'dead_letter' OR ${IS_LACKED}
        OR rowid IN (SELECT rowid FROM ${FIELD_ACTIONS.table} WHERE ${isOwn} ORDER BY ${NEWEST_FIRST} LIMIT ?))
      ORDER BY created_at, rowid`,
    [...Array.from({ length: 5 }, () => Object.values(owner)).flat(), newest],
  );
  return rows.map(mapFieldAction);
}
