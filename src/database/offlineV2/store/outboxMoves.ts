/*
 * Moves queued operations between their states in outbox_v2 and, in the same transaction, brings
 * the entry in time_entries_v2 and the operation journal along. A sync pass claims rows first; an
 * attempt then ends as done, retrying, blocked_auth or dead_letter, and a dead letter can go back
 * to pending. The moves check the state they start from, so a row that has meanwhile moved on is
 * not matched and gets no journal line. The helpers at the end take an open connection and leave
 * the transaction to their caller.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { isFilled } from '@/utils/plainData';
import { runAtomicTransaction, runQueuedWrite } from '../../atomicTransaction';
import { sqlList } from '../../sql';
import { OperationJournalRepository } from '../journal';
import { mayRequeue } from '../reviewRules';
import { OUTBOX_STATES } from '../schema/states';
import type { OperationJournalRow, OutboxState } from '../types';
import type { StoreContext } from './context';
import { type EntrySyncColumns, type EntryWithOperations, entryAfterDone } from './entrySyncRules';
import { parsePayloadObject } from './payloads';
import { insertRow } from './rows';
import { trimmedText } from './values';

/**
 * A refused claim has changes 0. A successful one counts the rows asked for, so an empty batch is
 * claimed with 0 changes too: test claimed, not changes.
 */
export interface OutboxClaimResult {
  claimed: boolean;
  changes: number;
}

/** The three keys that a move must know of its row. */
export interface OutboxRowKeys {
  outboxId: string;
  operationId: string;
  entryId: string;
}

/**
 * Receipt fields and payloadHash that are left out or null keep what the row already has.
 */
export interface OutboxRetryInput extends OutboxRowKeys {
  errorCode: string;
  errorMessage: string | null;
  /**
   * On the same clock as context.now(): the ready lists compare it with that time, and a row is
   * due once now has reached it.
   */
  nextRetryAt: number;
  /** This attempt counts as the row's first. */
  countsAnew?: true;
  serverReceiptStatus?: string | null;
  serverReceiptErrorCode?: string | null;
  payloadHash?: string | null;
}

export interface OutboxBlockedAuthInput extends OutboxRowKeys {
  errorMessage: string | null;
}

/**
 * Needs no operation or entry id: the move reads both from the row, together with the payload it
 * copies.
 */
export interface DeadLetterMoveInput {
  outboxId: string;
  reasonCode: string;
  reasonMessage?: string | null;
  serverReceiptStatus?: string | null;
  serverReceiptErrorCode?: string | null;
  payloadHash?: string | null;
}

export interface OutboxDoneInput extends OutboxRowKeys {
  serverEntryId?: string | null;
  serverReceiptStatus?: string | null;
  serverReceiptId?: string | null;
  serverReceiptAt?: number | null;
  /**
   * Unlike the other receipt fields, leaving this out clears the column, so the code of an earlier
   * refusal does not outlive the success.
   */
  serverReceiptErrorCode?: string | null;
  payloadHash?: string | null;
  /**
   * Only an explicit true counts. settleOutboxBatch ignores what is given here and works it out
   * for itself.
   */
  clearNeedsReview?: boolean;
}

/**
 * Both ids must match the row's own, and a blank one refuses the requeue before the database is
 * opened.
 */
export interface DeadLetterRequeueOptions {
  companyId: string;
  workerId: string;
  /** Only what the backend refused because its worker was signed out meanwhile. */
  ownerLoginOnly?: boolean;
}

/**
 * Binds in the order outbox, operation, entry. All three must belong to the same row; one wrong id
 * gives 0 changes, which the moves treat like a row in the wrong state.
 */
const KEYS = 'outbox_id = ? AND operation_id = ? AND entry_id = ?';

/** Claims a row for sending. Of two passes that want it, one gets it. */
export function markOutboxProcessing(
  context: StoreContext,
  outboxId: string,
  operationId: string,
  entryId: string,
): Promise<OutboxClaimResult> {
  // A batch of one, so single and batch claims share the same state check, entry update and
  // journal line.
  return claimOutboxBatch(context, [{ outboxId, operationId, entryId }]);
}

/** Claims all of the rows; none of them when somebody else has one. */
export async function claimOutboxBatch(
  context: StoreContext,
  rows: readonly OutboxRowKeys[],
): Promise<OutboxClaimResult> {
  const now = context.now();
  const database = await context.getDb();
  // Tells the deliberate abort below from a real database error, since both reach the same catch.
  let isTaken = false;
  try {
    await runAtomicTransaction(database, 'offline_v2_mark_outbox_processing', async () => {
      for (const { outboxId, operationId, entryId } of rows) {
        // The state condition sits in the UPDATE itself. A separate read beforehand would let two
        // passes both see the row as free.
        const { changes } = await database.run(
          `UPDATE outbox_v2 SET state = 'processing', updated_at = ?
            WHERE ${KEYS} AND state IN (${sqlList(OUTBOX_STATES.claimable)})`,
          [now, outboxId, operationId, entryId],
        );
        isTaken = changes === 0;
        // Throwing rolls back the rows claimed earlier in this loop. With three rows of which the
        // second is taken, the first returns to its former state, the third is not tried, and the
        // caller gets claimed false with 0 changes.
        if (isTaken) throw new Error('offline_v2_outbox_row_taken');
        await setEntrySyncState(database, entryId, 'processing', now);
        await journalOutboxMove(database, { operationId, outboxId }, 'sync_processing_started', 'info', { entryId });
      }
    });
  } catch (error) {
    // An error from the entry update or the journal comes after a successful claim, when isTaken
    // is false, and goes on to the caller.
    if (!isTaken) throw error;
    return { claimed: false, changes: 0 };
  }
  return { claimed: true, changes: rows.length };
}

/** Notes a failed attempt. When to try again, and when to give up, is the caller's decision. */
export async function markOutboxRetry(context: StoreContext, input: OutboxRetryInput): Promise<void> {
  const now = context.now();
  const database = await context.getDb();
  const { outboxId, operationId, entryId, errorCode, nextRetryAt } = input;
  // SQL text, not a bound value, because one form has to read the column. A row with retry_count 4
  // goes to 5, or to 1 with countsAnew.
  const retryCount = input.countsAnew ? '1' : 'retry_count + 1';
  await runAtomicTransaction(database, 'offline_v2_mark_outbox_retry', async () => {
    // The values follow the placeholders: next try, code, message, the four receipt values, time,
    // then the three keys. A change to RECEIPT_OF_FAILURE must be made in receiptOfFailure as
    // well, or the later values shift.
    const { changes } = await database.run(
      `UPDATE outbox_v2 SET state = 'retrying', retry_count = ${retryCount}, next_retry_at = ?,
          last_error_code = ?, last_error_message = ?, ${RECEIPT_OF_FAILURE}, updated_at = ?
        WHERE ${KEYS} AND state IN (${sqlList(OUTBOX_STATES.active)})`,
      [
        nextRetryAt,
        errorCode,
        input.errorMessage ?? null,
        ...receiptOfFailure(input, now),
        now,
        outboxId,
        operationId,
        entryId,
      ],
    );
    // The row was no longer active, for instance because it was settled meanwhile. The entry and
    // the journal must then stay as that other move left them.
    if (changes === 0) return;
    // The entry shows failed although the row will be tried again; the waiting is recorded only on
    // the outbox row.
    await setEntrySyncState(database, entryId, 'failed', now);
    const metadata = { entryId, nextRetryAt };
    await journalOutboxMove(database, input, 'sync_retry_scheduled', 'failure', metadata, errorCode);
  });
}

/**
 * The worker's session was refused: the row waits for the next sign-in, and its tries count anew from there. One night
 * would use them all up, and the first "later" after the sign-in would leave his hours to people.
 */
export async function markOutboxBlockedAuth(context: StoreContext, input: OutboxBlockedAuthInput): Promise<void> {
  const now = context.now();
  const database = await context.getDb();
  const { outboxId, operationId, entryId } = input;
  await runAtomicTransaction(database, 'offline_v2_mark_outbox_blocked_auth', async () => {
    // Takes any row that is not settled, claimed or not. With next_retry_at cleared the row has no
    // time to wait for: it shows up as soon as a ready list is asked to include blocked_auth.
    const { changes } = await database.run(
      `UPDATE outbox_v2 SET state = 'blocked_auth', retry_count = 0, next_retry_at = NULL,
          last_error_code = 'session_expired', last_error_message = ?, updated_at = ?
        WHERE ${KEYS} AND state NOT IN (${sqlList(OUTBOX_STATES.settled)})`,
      [input.errorMessage ?? null, now, outboxId, operationId, entryId],
    );
    if (changes === 0) return;
    await setEntrySyncState(database, entryId, 'failed', now);
    await journalOutboxMove(database, input, 'sync_blocked_auth', 'failure', { entryId }, 'session_expired');
  });
}

/** Parks a row that sending again cannot mend, with a copy of what it said. */
export async function moveOutboxToDeadLetter(context: StoreContext, input: DeadLetterMoveInput): Promise<void> {
  const now = context.now();
  const database = await context.getDb();
  const { outboxId, reasonCode } = input;
  const reasonMessage = input.reasonMessage ?? null;

  await runAtomicTransaction(database, 'offline_v2_move_dead_letter', async () => {
    // Read inside the transaction, so the state checked here still holds for the update below,
    // which therefore asks only for the outbox id. A settled or unknown row ends the move without
    // a new dead letter.
    const row = await database.first<{ operationId: string; entryId: string; payloadJson: string }>(
      `SELECT operation_id AS operationId, entry_id AS entryId, payload_json AS payloadJson
        FROM outbox_v2 WHERE outbox_id = ? AND state NOT IN (${sqlList(OUTBOX_STATES.settled)})`,
      [outboxId],
    );
    if (!row) return;
    const { operationId, entryId, payloadJson } = row;
    await database.run(
      `UPDATE outbox_v2 SET state = 'dead_letter', retry_count = retry_count + 1,
          last_error_code = ?, last_error_message = ?, ${RECEIPT_OF_FAILURE}, updated_at = ?
        WHERE outbox_id = ?`,
      [reasonCode, reasonMessage, ...receiptOfFailure(input, now), now, outboxId],
    );
    // A row can collect several dead letters, one for each time it is parked. replay_count starts
    // at 0 and rises when the row is queued again; endsReview relies on that.
    await insertRow(database, 'dead_letter_v2', {
      dead_letter_id: context.createId('dead'),
      operation_id: operationId,
      outbox_id: outboxId,
      reason_code: reasonCode,
      reason_message: reasonMessage,
      payload_json: payloadJson,
      created_at: now,
      replay_count: 0,
    });
    // This is where parking differs from a retry: besides the failed sync state, the entry is put
    // before people for review.
    await database.run(
      `UPDATE time_entries_v2 SET needs_review = 1, status = 'pending_review', sync_state = 'failed', updated_at = ?
        WHERE entry_id = ?`,
      [now, entryId],
    );
    await journalOutboxMove(
      database,
      { operationId, outboxId },
      'sync_dead_letter',
      'failure',
      { entryId },
      reasonCode,
    );
  });
}

/**
 * Opens the transaction that markOutboxDoneTx needs. Callers that already have one open use that
 * function directly.
 */
export async function markOutboxDone(context: StoreContext, input: OutboxDoneInput): Promise<void> {
  const database = await context.getDb();
  await runAtomicTransaction(database, 'offline_v2_mark_outbox_done', () =>
    markOutboxDoneTx(database, input, context.now()),
  );
}

/** Notes in one transaction that the backend has these rows. */
export async function settleOutboxBatch(context: StoreContext, rows: readonly OutboxDoneInput[]): Promise<void> {
  const database = await context.getDb();
  const now = context.now();
  await runAtomicTransaction(database, 'offline_v2_settle_outbox_batch', async () => {
    for (const row of rows) {
      // Spread after the row's own fields below, so this answer replaces any clearNeedsReview the
      // caller passed.
      const clearNeedsReview = await endsReview(database, row.outboxId);
      const isDone = await markOutboxDoneTx(database, { ...row, clearNeedsReview }, now);
      // The row had been settled before, so markOutboxDoneTx left the entry alone. The server's id
      // for the entry is still worth keeping and is written on its own.
      if (!isDone && row.serverEntryId) await linkServerEntry(database, row.entryId, row.serverEntryId, now);
    }
  });
}

/** Runs inside a transaction that the caller opened. Answers whether the row became done now. */
export async function markOutboxDoneTx(
  database: SqliteConnection,
  input: OutboxDoneInput,
  now: number,
): Promise<boolean> {
  const { outboxId, operationId, entryId } = input;
  const serverEntryId = input.serverEntryId ?? null;
  const serverReceiptStatus = input.serverReceiptStatus ?? null;
  const serverReceiptId = input.serverReceiptId ?? null;
  const serverReceiptAt = input.serverReceiptAt ?? null;
  const serverReceiptErrorCode = input.serverReceiptErrorCode ?? null;
  const payloadHash = input.payloadHash ?? null;
  // COALESCE keeps the receipt values already stored where the input has none. Because only
  // unsettled rows match, a second confirmation of the same row changes nothing and answers false.
  const { changes } = await database.run(
    `UPDATE outbox_v2 SET state = 'done', next_retry_at = NULL, last_error_code = NULL, last_error_message = NULL,
        server_receipt_status = COALESCE(?, server_receipt_status), server_receipt_id = COALESCE(?, server_receipt_id),
        server_receipt_at = COALESCE(?, server_receipt_at), server_receipt_error_code = ?,
        payload_hash = COALESCE(?, payload_hash), updated_at = ?
      WHERE ${KEYS} AND state IN (${sqlList(OUTBOX_STATES.unsettled)})`,
    [
      serverReceiptStatus,
      serverReceiptId,
      serverReceiptAt,
      serverReceiptErrorCode,
      payloadHash,
      now,
      outboxId,
      operationId,
      entryId,
    ],
  );
  if (changes === 0) return false;

  // Must come after the update above: the states read here then include this row as done, and
  // entryAfterDone judges the entry by what else is queued for it.
  const entry = await readEntryWithOperations(database, 'e.entry_id = ?', [entryId]);
  // Without an entry the row still counts as done and is journaled.
  if (entry) {
    const next = entryAfterDone(entry, input.clearNeedsReview === true);
    await writeEntrySyncColumns(database, entryId, next, now, serverEntryId);
  }
  await journalOutboxMove(database, input, 'sync_completed', 'success', {
    entryId,
    serverEntryId,
    serverReceiptStatus,
    serverReceiptId,
    serverReceiptAt,
    serverReceiptErrorCode,
    payloadHash,
  });
  return true;
}

/**
 * Whether accepting a row also ends the review of its entry: it had been given up and was queued again, and nothing of
 * the visit was recorded for people to look at.
 */
export async function endsReviewWhenAccepted(context: StoreContext, outboxId: string): Promise<boolean> {
  return endsReview(await context.getDb(), outboxId);
}

async function endsReview(database: SqliteConnection, outboxId: string): Promise<boolean> {
  // The inner query does not leave out the row itself, so its own requiresReview counts as well.
  // Only a JSON true matches: the string "true" has the type text. json_valid comes first because
  // json_type raises an error on malformed JSON; such a payload yields NULL and does not block the
  // answer.
  const replayed = await database.first(
    `SELECT 1 FROM outbox_v2 o
      JOIN dead_letter_v2 d ON d.operation_id = o.operation_id AND d.outbox_id = o.outbox_id AND d.replay_count > 0
      WHERE o.outbox_id = ? AND NOT EXISTS (
        SELECT 1 FROM outbox_v2 other
        WHERE other.company_id = o.company_id AND other.worker_id = o.worker_id AND other.entry_id = o.entry_id
          AND CASE WHEN json_valid(other.payload_json) THEN json_type(other.payload_json, '$.requiresReview') END = 'true')`,
    [outboxId],
  );
  return replayed !== null;
}

/**
 * A snapshot of the row as it was read. It decides whether a requeue is allowed, and the update
 * then compares it column by column with what is stored.
 */
interface ParkedRow {
  operationId: string;
  entryId: string;
  idempotencyKey: string;
  companyId: string;
  workerId: string;
  payloadJson: string;
  projectId: string;
  sessionGeneration: number | null;
  updatedAt: number;
  serverReceiptStatus: string | null;
  serverReceiptErrorCode: string | null;
  lastErrorCode: string | null;
  lastErrorMessage: string | null;
}

/** Gives a dead letter another try, when trying again can help and the row is still what was captured. */
export async function requeueDeadLetterOutbox(
  context: StoreContext,
  outboxId: string,
  options: DeadLetterRequeueOptions,
): Promise<{ requeued: boolean }> {
  const now = context.now();
  const outbox = trimmedText(outboxId);
  const companyId = trimmedText(options.companyId);
  const workerId = trimmedText(options.workerId);
  const refused = { requeued: false };
  if (!outbox || !companyId || !workerId) return refused;
  const database = await context.getDb();
  const row = await database.first<ParkedRow>(
    `SELECT operation_id AS operationId, entry_id AS entryId, idempotency_key AS idempotencyKey,
        company_id AS companyId, worker_id AS workerId, payload_json AS payloadJson, project_id AS projectId,
        session_generation AS sessionGeneration, updated_at AS updatedAt,
        server_receipt_status AS serverReceiptStatus, server_receipt_error_code AS serverReceiptErrorCode,
        last_error_code AS lastErrorCode, last_error_message AS lastErrorMessage
      FROM outbox_v2 WHERE outbox_id = ? AND state = 'dead_letter' AND company_id = ? AND worker_id = ?`,
    [outbox, companyId, workerId],
  );
  // With ownerLoginOnly, only rows refused for their session generation qualify. A missing row is
  // caught on the next line.
  const isForLogin = options.ownerLoginOnly !== true || row?.lastErrorCode === 'session_generation_mismatch';
  if (!row || !isForLogin || !mayRequeue(row)) return refused;

  // An owner's sign-in also requires a usable generation on the row; otherwise a missing one is
  // tolerated as long as the payload names none either.
  const consistent = hasConsistentDeadLetterCapture(row, options.ownerLoginOnly === true);
  // Both variants are fixed text without placeholders, so the value list below fits either. The
  // second leaves the row in dead_letter and only replaces its error, which keeps the payload for
  // people to look at.
  const change = consistent
    ? `state = 'pending', retry_count = 0, next_retry_at = NULL, last_error_code = NULL, last_error_message = NULL`
    : `last_error_code = 'capture_identity_review',
        last_error_message = 'Original capture identity is incomplete or contradictory; payload retained.'`;
  return runAtomicTransaction(database, 'offline_v2_requeue_dead_letter', async () => {
    // The row was read before this transaction began. Comparing all that the decision rested on,
    // updated_at included, makes the update miss if anything changed in between. The nullable
    // columns are compared with IS, because = is not true for two NULLs.
    const { changes } = await database.run(
      `UPDATE outbox_v2 SET ${change}, updated_at = ?
        WHERE outbox_id = ? AND state = 'dead_letter' AND operation_id = ? AND entry_id = ? AND idempotency_key = ?
          AND company_id = ? AND worker_id = ? AND payload_json = ? AND project_id = ? AND session_generation IS ?
          AND updated_at = ? AND server_receipt_status IS ? AND server_receipt_error_code IS ?
          AND last_error_code IS ? AND last_error_message IS ?`,
      [
        now,
        outbox,
        row.operationId,
        row.entryId,
        row.idempotencyKey,
        row.companyId,
        row.workerId,
        row.payloadJson,
        row.projectId,
        row.sessionGeneration,
        row.updatedAt,
        row.serverReceiptStatus,
        row.serverReceiptErrorCode,
        row.lastErrorCode,
        row.lastErrorMessage,
      ],
    );
    // The contradictory row has its new error code by now, and returning normally lets that be
    // committed. The entry and the dead letter stay untouched, and the caller hears that nothing
    // was queued.
    if (changes === 0 || !consistent) return refused;

    // An interrupted visit stays with people: needs_review becomes 1 and pending_review is kept.
    // Any other visit goes from pending_review to pending. IS NOT also covers an entry whose
    // operational_state is NULL, where <> would give NULL and leave the status as it was. An entry
    // already synced keeps that state.
    await database.run(
      `UPDATE time_entries_v2 SET
          needs_review = CASE operational_state WHEN 'interrupted' THEN 1 ELSE needs_review END,
          status = CASE WHEN operational_state IS NOT 'interrupted' AND status = 'pending_review'
            THEN 'pending' ELSE status END,
          sync_state = CASE sync_state WHEN 'synced' THEN 'synced' ELSE 'pending' END, updated_at = ?
        WHERE entry_id = ? AND company_id = ? AND worker_id = ?`,
      [now, row.entryId, companyId, workerId],
    );
    // Counts only the latest dead letter of the row; rowid decides between two of the same
    // created_at. The raised count later lets endsReview see that the row had been queued again.
    await database.run(
      `UPDATE dead_letter_v2 SET replay_count = replay_count + 1, last_replay_at = ? WHERE dead_letter_id =
          (SELECT dead_letter_id FROM dead_letter_v2 WHERE outbox_id = ? ORDER BY created_at DESC, rowid DESC LIMIT 1)`,
      [now, outbox],
    );
    const keys = { operationId: row.operationId, outboxId: outbox };
    await journalOutboxMove(database, keys, 'sync_dead_letter_replayed', 'info', { entryId: row.entryId });
    return { requeued: true };
  });
}

/** Whether a row's payload agrees with its own columns: nothing is sent in somebody else's name. */
export function hasConsistentDeadLetterCapture(
  row: Pick<
    ParkedRow,
    'payloadJson' | 'operationId' | 'idempotencyKey' | 'companyId' | 'workerId' | 'projectId' | 'sessionGeneration'
  >,
  requiresGeneration: boolean,
): boolean {
  // A missing payload, or one that parses to no object, cannot be compared and counts as
  // contradictory.
  const payload = row.payloadJson ? parsePayloadObject(row.payloadJson) : null;
  if (!payload || !isFilled(row.operationId) || !isFilled(row.idempotencyKey)) return false;
  // A name that is absent or null passes, a present one must be strictly equal, and both spellings
  // are checked. For a row of company c, { company_id: 'c', companyId: 'd' } fails while an empty
  // object passes.
  const agrees = (names: string[], expected: unknown) =>
    names.every((name) => (payload[name] ?? null) === null || payload[name] === expected);
  // 0 is a valid generation; null, negative and fractional numbers are not. Without a valid one
  // the expected value below is undefined, so a payload that names generation 3 contradicts a row
  // that has none.
  const isGeneration = Number.isInteger(row.sessionGeneration) && row.sessionGeneration! >= 0;
  return (
    agrees(['company_id', 'companyId'], row.companyId) &&
    agrees(['worker_id', 'workerId'], row.workerId) &&
    agrees(['operation_id', 'operationId'], row.operationId) &&
    agrees(['idempotency_key', 'idempotencyKey'], row.idempotencyKey) &&
    agrees(['project_id', 'projectId'], row.projectId) &&
    (isGeneration || !requiresGeneration) &&
    agrees(['session_generation', 'sessionGeneration'], isGeneration ? row.sessionGeneration : undefined)
  );
}

/**
 * A single statement, so it goes through the write queue without a transaction. The time is taken
 * when its turn comes, not when it was asked for.
 */
export async function setServerEntryId(context: StoreContext, entryId: string, serverEntryId: string): Promise<void> {
  const database = await context.getDb();
  await runQueuedWrite(database, () => linkServerEntry(database, entryId, serverEntryId, context.now()));
}

/**
 * Overwrites an id that is already there, while writeEntrySyncColumns keeps it when given null.
 */
async function linkServerEntry(database: SqliteConnection, entryId: string, serverEntryId: string, now: number) {
  await database.run('UPDATE time_entries_v2 SET server_entry_id = ?, updated_at = ? WHERE entry_id = ?', [
    serverEntryId,
    now,
    entryId,
  ]);
}

export async function getServerEntryId(context: StoreContext, entryId: string): Promise<string | null> {
  const database = await context.getDb();
  const entry = await database.first<{ serverEntryId: string | null }>(
    'SELECT server_entry_id AS serverEntryId FROM time_entries_v2 WHERE entry_id = ?',
    [entryId],
  );
  // An empty id is answered like a missing entry, with null.
  return entry?.serverEntryId || null;
}

/**
 * Four placeholders, filled by receiptOfFailure in this order; a null leaves its column as it is.
 * The moves above can use this constant although it is declared below them, because they read it
 * only when called, after the module has loaded.
 */
const RECEIPT_OF_FAILURE = `server_receipt_status = COALESCE(?, server_receipt_status),
    server_receipt_error_code = COALESCE(?, server_receipt_error_code), payload_hash = COALESCE(?, payload_hash),
    server_receipt_at = COALESCE(?, server_receipt_at)`;

/**
 * The receipt time is set only along with a status. An attempt that brought no status passes null
 * and keeps the time of the last receipt.
 */
function receiptOfFailure(input: OutboxRetryInput | DeadLetterMoveInput, now: number): SqlValue[] {
  const status = input.serverReceiptStatus ?? null;
  return [status, input.serverReceiptErrorCode ?? null, input.payloadHash ?? null, status === null ? null : now];
}

/**
 * Changes the sync state alone and leaves status and needs_review as they are. It belongs inside
 * the caller's transaction, so that the row and its entry move together or not at all.
 */
async function setEntrySyncState(
  database: SqliteConnection,
  entryId: string,
  syncState: EntrySyncColumns['syncState'],
  now: number,
): Promise<void> {
  await database.run('UPDATE time_entries_v2 SET sync_state = ?, updated_at = ? WHERE entry_id = ?', [
    syncState,
    now,
    entryId,
  ]);
}

/** An entry with the state of everything that was queued for it. */
export async function readEntryWithOperations(
  database: SqliteConnection,
  condition: string,
  values: SqlValue[],
): Promise<EntryWithOperations | null> {
  // The condition becomes part of the SQL, so it has to be text from the code that uses the alias
  // e, with its values bound through placeholders. Only rows of the entry's own company and worker
  // are gathered.
  const entry = await database.first<Omit<EntryWithOperations, 'dead' | 'open' | 'reviewed'> & { states: string }>(
    `SELECT e.status, e.sync_state AS syncState, e.needs_review AS needsReview, e.check_out_ts AS checkOutTs,
        e.operational_state AS operationalState,
        (SELECT json_group_array(o.state) FROM outbox_v2 o
          WHERE o.entry_id = e.entry_id AND o.company_id = e.company_id AND o.worker_id = e.worker_id) AS states
      FROM time_entries_v2 e WHERE ${condition}`,
    values,
  );
  if (!entry) return null;
  // json_group_array gives '[]' when nothing is queued, so there is a list to parse even then;
  // dead, open and reviewed are all false in that case.
  const states: OutboxState[] = JSON.parse(entry.states);
  return {
    ...entry,
    dead: states.includes('dead_letter'),
    open: states.some((state) => !OUTBOX_STATES.settled.includes(state)),
    reviewed: states.includes('resolved_by_review'),
  };
}

/**
 * Writes all three columns as decided, so next must be worked out from a fresh read in the same
 * transaction. A null serverEntryId keeps the stored one.
 */
export async function writeEntrySyncColumns(
  database: SqliteConnection,
  entryId: string,
  next: EntrySyncColumns,
  now: number,
  serverEntryId: string | null = null,
): Promise<void> {
  await database.run(
    `UPDATE time_entries_v2 SET status = ?, sync_state = ?, needs_review = ?,
        server_entry_id = COALESCE(?, server_entry_id), updated_at = ?
      WHERE entry_id = ?`,
    [next.status, next.syncState, next.needsReview, serverEntryId, now, entryId],
  );
}

/**
 * Appends over the connection it is given, so inside a transaction the journal line is undone with
 * the move. The moves above leave createdAt out.
 */
export async function journalOutboxMove(
  database: SqliteConnection,
  row: { operationId: string; outboxId: string },
  stage: string,
  outcome: OperationJournalRow['outcome'],
  metadata: Record<string, unknown>,
  errorCode: string | null = null,
  createdAt?: number,
): Promise<void> {
  await new OperationJournalRepository(database).append({
    operationId: row.operationId,
    aggregateType: 'outbox',
    aggregateId: row.outboxId,
    stage,
    outcome,
    errorCode,
    metadata,
    createdAt,
  });
}
