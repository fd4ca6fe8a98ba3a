/*
 * Holds the replies a worker writes until they are delivered. enqueueWorkerReply checks a request,
 * then, in one transaction, stores it once per id, with a hook that prunes old delivered rows and
 * enforces the limits. Senders then claim a batch and mark each reply done or failed under their
 * owner name; a dead letter can be requeued unless its failure was permanent. The state changes
 * themselves are made by the shared outbox functions, steered by REPLIES.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import { trimmedOrNull } from '@/utils/plainData';
import { type OfficeMoment, officeTime } from '@/utils/time';
import { allEqual, type Columns, listRows } from '../../sql';
import {
  MAX_ACTIVE_WORKER_REPLIES_PER_SCOPE,
  MAX_TOTAL_WORKER_REPLIES_PER_SCOPE,
  MAX_WORKER_REPLY_BODY_CHARS,
  MAX_WORKER_REPLY_CONTEXT_CHARS,
  MOBILE_AGENT_V1_CONTENT_RETENTION_MS,
} from '../constants';
import type {
  ClaimRequest,
  EnqueueOutcome,
  FailureReport,
  MobileAgentScope,
  NewWorkerReply,
  WorkerReply,
} from '../types';
import { assertNonEmpty, assertScope, boundedCount, isTimestamp, serializeBoundedObject } from './checks';
import { type ConnectionSource, transact } from './context';
import { DEFAULT_LEASE_MS } from './leases';
import {
  attemptLimit,
  byCreation,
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
import { knownOrNull, ownerColumns, toRecord } from './rows';

const MAX_ID_CHARS = 200;
const MOST_DELIVERED_KEPT = 1000;
const MOST_LISTED = 500;

/**
 * mapWorkerReply can be named here, above its definition, only because function declarations are
 * hoisted. As a const it would throw while the module loads.
 */
const REPLIES: Outbox<WorkerReply> = {
  table: 'worker_reply_outbox_v1',
  noun: 'worker reply',
  idColumn: 'client_message_id',
  readyIndex: 'idx_worker_reply_ready',
  batch: { usual: 25, most: 50 },
  leaseMs: DEFAULT_LEASE_MS,
  givesUp: true,
  hasDisposition: true,
  claimTakesOverGeneration: true,
  labels: { claim: 'claim_worker_replies', done: 'mark_worker_reply_done', fail: 'mark_worker_reply_failed' },
  toItem: mapWorkerReply,
};

export interface ReplyListOptions {
  threadId?: string;
  limit?: number;
  newestFirst?: boolean;
}

/**
 * The disposition is set after the spread, so it replaces the raw column value: any text but the
 * two known ones reads as null.
 */
function mapWorkerReply(row: Columns): WorkerReply {
  const failureDisposition = knownOrNull(['permanent', 'transient_exhausted'], row.failure_disposition);
  return { ...toRecord<WorkerReply>(row), failureDisposition };
}

/**
 * Everything that can be judged from the request alone is checked before the transaction, so a
 * malformed reply never opens one. The content columns are kept apart from the details because a
 * repeated id is compared by content: other words under the same id are a collision, while another
 * attempt limit is not.
 */
export async function enqueueWorkerReply(
  source: ConnectionSource,
  request: NewWorkerReply,
): Promise<EnqueueOutcome & { reply: WorkerReply }> {
  const { scope, clientMessageId, createdAt = officeTime.now() } = request;
  assertScope(scope);
  const content = toContentColumns(request);
  demand(isTimestamp(createdAt), 'worker reply timestamp is invalid');

  const { item, ...outcome } = await transact(source, 'enqueue_worker_reply', (db) =>
    enqueueOnce(db, REPLIES, {
      scope,
      id: clientMessageId,
      content,
      details: { max_attempts: attemptLimit(request.maxAttempts) },
      createdAt,
      collision: `worker reply id collision: ${clientMessageId}`,
      // Pruning comes before counting, so that delivered rows about to be deleted do not take up
      // room. Both use the connection of the enqueueing transaction, so the count still holds when
      // the row is inserted.
      async admit() {
        await pruneDoneWorkerReplies(db, scope, createdAt);
        await assertRoom(db, scope);
      },
    }),
  );
  return { reply: item, ...outcome };
}

/**
 * The ids are stored as they were given, while the body is trimmed, and its length is measured
 * after trimming. Lengths are those of JavaScript strings, in which an emoji usually counts as two
 * or more.
 */
function toContentColumns({ clientMessageId, threadId, body: typed, context }: NewWorkerReply): Columns {
  assertNonEmpty(clientMessageId, 'clientMessageId');
  assertNonEmpty(threadId, 'threadId');
  demand(
    Math.max(clientMessageId.length, threadId.length) <= MAX_ID_CHARS,
    'worker reply identifier exceeds the safety limit',
  );
  const body = trimmedOrNull(typed);
  // A body of blanks has become null by now, so this one check refuses both an empty and a blank
  // reply.
  assertNonEmpty(body, 'worker reply body');
  demand(
    body.length <= MAX_WORKER_REPLY_BODY_CHARS,
    `worker reply body exceeds ${MAX_WORKER_REPLY_BODY_CHARS} characters`,
  );
  // A reply without a context is stored with an empty object, so repeating it with {} is the same
  // content and no collision.
  const contextJson = serializeBoundedObject(context ?? {}, 'worker reply context', MAX_WORKER_REPLY_CONTEXT_CHARS);
  return { thread_id: threadId, body, context_json: contextJson };
}

/**
 * Deletes by age first and by number second, among the delivered replies of one owner. The other
 * states are untouched, however old or many they are.
 */
async function pruneDoneWorkerReplies(db: SqliteConnection, scope: MobileAgentScope, now: number): Promise<void> {
  const delivered = { ...ownerColumns(scope), state: 'done' };
  // The same condition ends both statements. Its placeholders are filled from Object.values of the
  // same object, so that conditions and values keep one order.
  const ofDelivered = `FROM ${REPLIES.table} WHERE ${allEqual(delivered)}`;
  const values = Object.values(delivered);
  // The age is measured back from the creation time of the new reply, not from the clock. A row
  // exactly at the border stays.
  await db.run(`DELETE ${ofDelivered} AND updated_at < ?`, [...values, now - MOBILE_AGENT_V1_CONTENT_RETENTION_MS]);
  // SQLite accepts OFFSET only after a LIMIT, and -1 means no limit. Sorted newest first, the rows
  // after the first 1000 are deleted: of 1002 the two oldest. The rowid decides between equal
  // times, so that the choice is definite.
  await db.run(
    `DELETE FROM ${REPLIES.table} WHERE rowid IN (
      SELECT rowid ${ofDelivered} ORDER BY updated_at DESC, rowid DESC LIMIT -1 OFFSET ${MOST_DELIVERED_KEPT})`,
    values,
  );
}

/**
 * Counted before the new row exists, so a strict comparison lets a scope fill up to exactly the
 * limit: with a limit of 1600, a scope with 1599 active replies takes one more and then refuses.
 */
async function assertRoom(db: SqliteConnection, scope: MobileAgentScope): Promise<void> {
  demand(
    (await countRows(db, REPLIES, scope, 'active')) < MAX_ACTIVE_WORKER_REPLIES_PER_SCOPE,
    'worker reply outbox active limit reached',
  );
  demand(
    (await countRows(db, REPLIES, scope, 'all')) < MAX_TOTAL_WORKER_REPLIES_PER_SCOPE,
    'worker reply outbox total limit reached; dead letters require review',
  );
}

export function claimWorkerReplies(source: ConnectionSource, request: ClaimRequest) {
  return claim(source, REPLIES, request);
}

export function markWorkerReplyDone(source: ConnectionSource, clientMessageId: string, owner: string, now?: number) {
  return settle(source, REPLIES, clientMessageId, { owner, now });
}

export function markWorkerReplyFailed(source: ConnectionSource, failure: FailureReport & { clientMessageId: string }) {
  return fail(source, REPLIES, failure.clientMessageId, failure);
}

export async function requeueDeadLetterWorkerReply(
  source: ConnectionSource,
  scope: MobileAgentScope,
  clientMessageId: string,
  now: OfficeMoment = officeTime.now(),
): Promise<boolean> {
  const key = ownedKey(REPLIES, scope, clientMessageId);
  // Only a permanent failure stays dead. Exhausted attempts may start again, and so may a row
  // whose disposition is null.
  return transact(source, 'requeue_dead_worker_reply', (db) =>
    requeue(db, REPLIES, key, now, (disposition) => disposition !== 'permanent'),
  );
}

/**
 * The key includes the owner, so the id of somebody else's reply gives null, just like an unknown
 * id.
 */
export async function getWorkerReply(source: ConnectionSource, scope: MobileAgentScope, clientMessageId: string) {
  const key = ownedKey(REPLIES, scope, clientMessageId);
  return findItem(await source.getDb(), REPLIES, key);
}

export async function listWorkerReplies(
  source: ConnectionSource,
  scope: MobileAgentScope,
  { threadId, limit = 100, newestFirst = false }: ReplyListOptions = {},
): Promise<WorkerReply[]> {
  assertScope(scope);
  const db = await source.getDb();
  // Spreading undefined or an empty string adds no column, so either of them lists all threads.
  // The session generation is not part of the filter: replies from before a new sign-in are listed
  // too.
  const filter = { ...ownerColumns(scope), ...(threadId && { thread_id: threadId }) };
  const rows = await listRows(db, REPLIES.table, filter, byCreation(newestFirst), boundedCount(limit, MOST_LISTED));
  return rows.map(mapWorkerReply);
}
