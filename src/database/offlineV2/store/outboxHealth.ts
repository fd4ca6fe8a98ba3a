/*
 * Answers questions about what waits in the local outbox and in review, without changing a row.
 * The exported functions choose whose rows count by one of three SQL conditions, and pass it with
 * the matching owner values to a shared query that counts or measures. Owner values come from one
 * helper, which gives null for a blank worker; the shared queries turn that null into zeros
 * without opening the database. The two lists build their own SQL and return rows as objects.
 */
import type { SqlValue } from '#platform/sqlite';
import { sqlList } from '../../sql';
import { SUPPORT_ONLY_DEAD_LETTER_WORDS } from '../reviewRules';
import { IS_ENTRY_IN_REVIEW, IS_ENTRY_UNFINISHED } from '../schema/largeLedger';
import { OUTBOX_STATES } from '../schema/states';
import type { OutboxRowV2 } from '../types';
import type { StoreContext } from './context';
import { type StoredRow, toOutboxRow } from './rows';
import { trimmedText, wholeWithin } from './values';

export interface OutboxCounts {
  pending: number;
  retrying: number;
  blockedAuth: number;
  processing: number;
  deadLetter: number;
}

export interface OutboxHealth {
  activeCount: number;
  /**
   * Null when no row is active, since there is no oldest one then.
   */
  oldestActiveCreatedAt: number | null;
  retryingCount: number;
  avgRetryCount: number;
  maxRetryCount: number;
  /** Active rows about to be given up. */
  highRetryCount: number;
}

export interface DeadLetterListOptions {
  companyId: string;
  workerId: string;
  /** Leaves out what only support can settle. */
  requeueSafeOnly?: boolean;
  /** Only what the backend refused because its worker was signed out meanwhile. */
  ownerLoginOnly?: boolean;
}

/** An entry or a session that waits for support. */
export interface NeedsReviewRecord {
  /**
   * The kind and the id of the source joined by a colon, such as "session:abc", so an entry and a
   * session with equal ids stay apart.
   */
  reviewId: string;
  sourceKind: 'time_entry' | 'session';
  companyId: string | null;
  workerId: string | null;
  projectId: string | null;
  projectName: string | null;
  entryId: string | null;
  sessionId: string | null;
  operationId: string | null;
  reasonCode: string;
  reasonMessage: string | null;
  checkIn: number;
  isInterrupted: boolean;
  createdAt: number;
  updatedAt: number;
}

/**
 * Both conditions take the company first and the worker second, the order in which ownerOf returns
 * them.
 */
const OWNER = 'company_id = ? AND worker_id = ?';
/**
 * A row is foreign as soon as one of the two differs, so the same worker id in another company
 * counts as foreign. The brackets matter, because callers append further conditions with AND,
 * which binds tighter than OR.
 */
const OTHERS = '(company_id <> ? OR worker_id <> ?)';
/**
 * Has no placeholder and therefore goes with an empty list of values.
 */
const EVERYBODY = '1 = 1';

/** The dead letters of one worker, the longest parked first. */
export async function listDeadLetterOutbox(
  context: StoreContext,
  limit: number | undefined,
  options: DeadLetterListOptions,
): Promise<OutboxRowV2[]> {
  const companyId = trimmedText(options.companyId);
  const workerId = trimmedText(options.workerId);
  // A missing owner gives an empty list here, not an error as in the counts.
  if (!companyId || !workerId) return [];
  const conditions = [OWNER, `state = 'dead_letter'`];
  // Placeholders are filled by position, so a condition that brings its own placeholder must push
  // its value in the same step.
  const values: SqlValue[] = [companyId, workerId];
  // The three event types limit this to check-ins, check-outs and interruptions; the filter below
  // applies as well, so a row with the right code can still be left out.
  if (options.ownerLoginOnly) {
    conditions.push(`last_error_code = 'session_generation_mismatch'
      AND event_type IN ('checkin_create', 'checkout_update', 'session_interrupted')`);
  }
  // COALESCE keeps rows without a receipt status, for NULL NOT IN (...) is not true in SQL and
  // would drop them. In the joined text it stops one NULL column from making the whole text NULL
  // and hiding a match in the others. The text is lowered but the words are not, so the words have
  // to be in lower case.
  if (options.requeueSafeOnly || options.ownerLoginOnly) {
    conditions.push(`COALESCE(server_receipt_status, '') NOT IN ('needs_review', 'rejected_permanent')
      AND NOT EXISTS (SELECT 1 FROM json_each(?) word WHERE instr(LOWER(COALESCE(last_error_code, '') || ' '
        || COALESCE(last_error_message, '') || ' ' || COALESCE(server_receipt_error_code, '')), word.value) > 0)`);
    // The word list travels as one JSON value that json_each unfolds, so the number of
    // placeholders does not depend on its length.
    values.push(JSON.stringify(SUPPORT_ONLY_DEAD_LETTER_WORDS));
  }
  const database = await context.getDb();
  // Rows parked in the same millisecond are ordered by outbox_id, which keeps the result stable
  // under a limit. The limit is the last placeholder and so the last value.
  const rows = await database.all<StoredRow>(
    `SELECT * FROM outbox_v2 WHERE ${conditions.join(' AND ')} ORDER BY updated_at, outbox_id LIMIT ?`,
    [...values, wholeWithin(limit, 1, 100, 50)],
  );
  return rows.map(toOutboxRow);
}

/** Of one worker, or of every owner when none is named. */
export async function listNeedsReviewRecords(
  context: StoreContext,
  limit = 50,
  owner?: { companyId: string; workerId: string },
): Promise<NeedsReviewRecord[]> {
  const database = await context.getDb();
  // The first SELECT names the columns for both halves of the UNION, so the second must keep
  // exactly its order. Sessions whose entry is already in review are left out, or one visit would
  // be listed twice. The owner condition stands outside and covers both halves. IS instead of =
  // makes isInterrupted 0, not NULL, when the entry has no operational state.
  const rows = await database.all<StoredRow>(
    `SELECT * FROM (
      SELECT 'time_entry' AS sourceKind, company_id AS companyId, worker_id AS workerId, project_id AS projectId,
          project_name AS projectName, entry_id AS entryId, session_id AS sessionId, operation_id AS operationId,
          CASE status WHEN 'pending_review' THEN 'pending_review' ELSE 'needs_review' END AS reasonCode,
          CASE status WHEN 'pending_review' THEN 'OfflineV2 time entry is pending support review.'
            ELSE 'OfflineV2 time entry needs support review.' END AS reasonMessage,
          check_in_ts AS checkIn, operational_state IS 'interrupted' AS isInterrupted, created_at AS createdAt, updated_at AS updatedAt
        FROM time_entries_v2 WHERE ${IS_ENTRY_IN_REVIEW}
      UNION ALL
      SELECT 'session', company_id, worker_id, project_id, project_name, NULL, session_id, NULL, 'needs_review',
          'OfflineV2 session needs support review.', check_in_ts, 0, created_at, updated_at
        FROM sessions WHERE status = 'needs_review'
          AND session_id NOT IN (SELECT session_id FROM time_entries_v2 WHERE ${IS_ENTRY_IN_REVIEW}))
      WHERE ${owner ? 'companyId = ? AND workerId = ?' : EVERYBODY}
      ORDER BY updatedAt DESC LIMIT ?`,
    [...(owner ? [owner.companyId, owner.workerId] : []), wholeWithin(limit, 1, 100, 0)],
  );
  return rows.map(toNeedsReviewRecord);
}

function toNeedsReviewRecord(row: StoredRow): NeedsReviewRecord {
  // Empty strings become null as well, so callers need to test for just one kind of absence.
  const text = (value: SqlValue | undefined) => (value ? String(value) : null);
  const sourceKind = row.sourceKind === 'session' ? 'session' : 'time_entry';
  // Stands in for updatedAt below when that is NULL or 0.
  const createdAt = Number(row.createdAt);
  return {
    reviewId: `${sourceKind}:${sourceKind === 'session' ? row.sessionId : row.entryId}`,
    sourceKind,
    companyId: text(row.companyId),
    workerId: text(row.workerId),
    projectId: text(row.projectId),
    projectName: text(row.projectName),
    entryId: text(row.entryId),
    sessionId: text(row.sessionId),
    operationId: text(row.operationId),
    reasonCode: text(row.reasonCode) ?? 'needs_review',
    reasonMessage: text(row.reasonMessage),
    checkIn: Number(row.checkIn),
    isInterrupted: row.isInterrupted === 1,
    createdAt,
    updatedAt: Number(row.updatedAt) || createdAt,
  };
}

/**
 * The empty list is not null, so the query runs; null alone means that nobody is asked about.
 */
export function getOutboxCounts(context: StoreContext): Promise<OutboxCounts> {
  return countOutbox(context, EVERYBODY, []);
}

/**
 * Being async turns the error that ownerOf throws for a missing company into a rejected promise.
 */
export async function getOutboxCountsForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<OutboxCounts> {
  return countOutbox(context, OWNER, ownerOf(context, companyId, workerId, 'offline_v2_outbox_worker_counts'));
}

/** What other owners left on this phone. */
export async function getForeignWorkerOutboxCounts(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<OutboxCounts> {
  // A blank worker gives zeros here too, although one could take all rows for foreign then.
  return countOutbox(context, OTHERS, ownerOf(context, companyId, workerId, 'offline_v2_foreign_worker_counts'));
}

/** Entries of other owners that are not finished. */
export async function getForeignWorkerOpenEntryCount(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<number> {
  const owner = ownerOf(context, companyId, workerId, 'offline_v2_foreign_open_count');
  return countEntries(context, `${OTHERS} AND ${IS_ENTRY_UNFINISHED}`, owner);
}

/**
 * Counts flagged entries alone. A session that waits by itself is listed by listNeedsReviewRecords
 * but is not part of this number.
 */
export async function getNeedsReviewEntryCountForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<number> {
  const owner = ownerOf(context, companyId, workerId, 'offline_v2_review_worker_count');
  return countEntries(context, `${OWNER} AND needs_review = 1`, owner);
}

export function getOutboxHealth(context: StoreContext): Promise<OutboxHealth> {
  return measureOutbox(context, EVERYBODY, []);
}

export async function getOutboxHealthForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<OutboxHealth> {
  return measureOutbox(context, OWNER, ownerOf(context, companyId, workerId, 'offline_v2_outbox_worker_health'));
}

/** How many rows wait for another try because of this error. */
export async function countRetryingForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string,
  errorCode: string,
): Promise<number> {
  // The code must match exactly, and its placeholder follows the two of the owner.
  const owner = ownerOf(context, companyId, workerId, 'offline_v2_outbox_retrying');
  if (!owner) return 0;
  const database = await context.getDb();
  const row = await database.first<{ count: number }>(
    `SELECT COUNT(*) AS count FROM outbox_v2 WHERE ${OWNER} AND state = 'retrying' AND last_error_code = ?`,
    [...owner, errorCode],
  );
  return row?.count ?? 0;
}

/** Null for a blank worker: nobody's rows are none, whatever the company. */
function ownerOf(context: StoreContext, companyId: string, workerId: string, label: string): string[] | null {
  // The worker is examined first: '' and ' ' give null, while '' and 'worker' throw an error that
  // starts with the label and ends in _company_scope_required.
  const worker = trimmedText(workerId);
  return worker ? [context.requireCompanyId(companyId, label), worker] : null;
}

async function countOutbox(context: StoreContext, whose: string, owner: string[] | null): Promise<OutboxCounts> {
  // GROUP BY returns no row for a state that nothing is in, hence the zeros filled in below. With
  // one pending row and two dead letters, counts is { pending: 1, dead_letter: 2 } and the other
  // three fields become 0.
  const counts: Record<string, number> = {};
  if (owner) {
    const database = await context.getDb();
    const rows = await database.all<{ state: string; count: number }>(
      `SELECT state, COUNT(*) AS count FROM outbox_v2 WHERE ${whose} AND state IN (${sqlList(OUTBOX_STATES.unsettled)}) GROUP BY state`,
      owner,
    );
    for (const { state, count } of rows) counts[state] = count;
  }
  return {
    pending: counts.pending ?? 0,
    retrying: counts.retrying ?? 0,
    blockedAuth: counts.blocked_auth ?? 0,
    processing: counts.processing ?? 0,
    deadLetter: counts.dead_letter ?? 0,
  };
}

/**
 * The condition has to contain exactly the two owner placeholders, as nothing else is bound.
 */
async function countEntries(context: StoreContext, condition: string, owner: string[] | null): Promise<number> {
  if (!owner) return 0;
  const database = await context.getDb();
  const row = await database.first<{ count: number }>(
    `SELECT COUNT(*) AS count FROM time_entries_v2 WHERE ${condition}`,
    owner,
  );
  return row?.count ?? 0;
}

async function measureOutbox(context: StoreContext, whose: string, owner: string[] | null): Promise<OutboxHealth> {
  const none = {
    activeCount: 0,
    oldestActiveCreatedAt: null,
    retryingCount: 0,
    avgRetryCount: 0,
    maxRetryCount: 0,
    highRetryCount: 0,
  };
  if (!owner) return none;
  const database = await context.getDb();
  // An aggregate without GROUP BY gives one row even when nothing matches; AVG and MAX are NULL
  // then and become 0, while MIN stays null on purpose of the type. For retry counts of 9 and 10
  // the average is 9.5, the maximum 10, and one row counts as high.
  const health = await database.first<OutboxHealth>(
    `SELECT COUNT(*) AS activeCount, MIN(created_at) AS oldestActiveCreatedAt,
        COUNT(*) FILTER (WHERE state = 'retrying') AS retryingCount, COALESCE(AVG(retry_count), 0) AS avgRetryCount,
        COALESCE(MAX(retry_count), 0) AS maxRetryCount, COUNT(*) FILTER (WHERE retry_count >= 10) AS highRetryCount
      FROM outbox_v2 WHERE ${whose} AND state IN (${sqlList(OUTBOX_STATES.active)})`,
    owner,
  );
  return health ?? none;
}
