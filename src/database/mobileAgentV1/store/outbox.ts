import type { SqliteConnection } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import { officeTime } from '@/utils/time';
import { allEqual, type Columns, findRow, hasValues, insertRow, placeholders, updateRow } from '../../sql';
import { AGENT_STATES } from '../states';
import { isOneOf } from '../typeLists';
import type { ClaimRequest, FailureReport, MobileAgentScope, StateAfterFailure } from '../types';
import { assertNonEmpty, assertScope, boundedCount } from './checks';
import { type ConnectionSource, transact } from './context';
import { IS_ACTIVE, IS_CLAIMABLE, type LeasedTable, leaseEnd, NO_ERROR, NO_LEASE, requireLeased } from './leases';
import { ownerColumns, scopeColumns } from './rows';

const RETRY_DELAY_MS = 30_000;
const DEFAULT_ATTEMPTS = 10;
const MOST_ATTEMPTS = 20;

/** What sets one outbox apart. Claiming, settling and requeueing are the same for all. */
export interface Outbox<Item> extends LeasedTable {
  /** Leads to the unsent rows without passing the delivered ones, however many they are. */
  readyIndex: string;
  batch: { usual: number; most: number };
  leaseMs: number;
  /** Whether retryable failures end in a dead letter after `max_attempts`. */
  givesUp: boolean;
  /** Whether a dead letter says why it is one. */
  hasDisposition: boolean;
  claimTakesOverGeneration: boolean;
  /** Of a row that no claim takes yet, though it is due. Takes the present time. */
  isHeldBack?: string;
  labels: { claim: string; done: string; fail: string };
  toItem(row: Columns): Item;
}

type AnyOutbox = Outbox<unknown>;

export function newOutboxRow(scope: MobileAgentScope, createdAt: number): Columns {
  return { ...scopeColumns(scope), state: 'pending', created_at: createdAt, updated_at: createdAt };
}

export function attemptLimit(asked: number | undefined): number {
  return boundedCount(asked ?? DEFAULT_ATTEMPTS, MOST_ATTEMPTS);
}

export async function findItem<Item>(db: SqliteConnection, outbox: Outbox<Item>, key: Columns): Promise<Item | null> {
  const row = await findRow(db, outbox.table, key);
  return row && outbox.toItem(row);
}

/** Finds a row for its owner only. */
export function ownedKey(outbox: AnyOutbox, scope: MobileAgentScope, id: string): Columns {
  assertScope(scope);
  return { [outbox.idColumn]: id, ...ownerColumns(scope) };
}

/** The order of a conversation's messages. */
export function byCreation(newestFirst: boolean): string {
  return newestFirst ? 'created_at DESC, client_message_id DESC' : 'created_at, client_message_id';
}

export async function countRows(
  db: SqliteConnection,
  outbox: AnyOutbox,
  scope: MobileAgentScope,
  which: 'active' | 'all',
): Promise<number> {
  const owner = ownerColumns(scope);
  const row = await db.first<{ count: number }>(
    `SELECT COUNT(*) AS count FROM ${outbox.table} WHERE ${allEqual(owner)} ${which === 'active' ? `AND ${IS_ACTIVE}` : ''}`,
    Object.values(owner),
  );
  return row!.count;
}

interface Submission {
  scope: MobileAgentScope;
  id: string;
  /** A second key that no other row may have. */
  alias?: Columns;
  /** What a repeat must have in common with the stored row, besides its keys and its owner. */
  content: Columns;
  /** Stored with a new row, and of no account in a repeat. */
  details: Columns;
  createdAt: number;
  collision: string;
  /** Runs for a new row only, and may refuse it. */
  admit?(): Promise<void>;
}

/** Stores a submission once, however often it is handed in. */
export async function enqueueOnce<Item>(db: SqliteConnection, outbox: Outbox<Item>, submission: Submission) {
  const { table, noun } = outbox;
  const { scope, alias, createdAt } = submission;
  const key = { [outbox.idColumn]: submission.id };
  const identity = { ...key, ...alias, ...ownerColumns(scope), ...submission.content };
  const stored = (await findRow(db, table, key)) ?? (alias && (await findRow(db, table, alias)));

  if (stored) {
    demand(hasValues(stored, identity), submission.collision);
    if (isOneOf(AGENT_STATES.waiting, stored.state)) {
      await updateRow(db, table, key, { session_generation: scope.sessionGeneration, updated_at: createdAt });
    }
  } else {
    await submission.admit?.();
    await insertRow(db, table, {
      ...newOutboxRow(scope, createdAt),
      ...identity,
      ...submission.details,
      origin_session_generation: scope.sessionGeneration,
    });
  }
  const item = await findItem(db, outbox, key);
  demand(item, `${noun} ${stored ? 'dedupe' : 'insert'} read failed`);
  return { item, created: !stored, deduplicated: Boolean(stored) };
}

/** The ids of the rows that a claim would take, oldest first. */
export async function listClaimable(
  db: SqliteConnection,
  { table, idColumn, readyIndex, isHeldBack }: AnyOutbox,
  scope: MobileAgentScope,
  now: number,
  limit: number,
): Promise<string[]> {
  const owner = ownerColumns(scope);
  const rows = await db.all<{ id: string }>(
    `SELECT ${idColumn} AS id FROM ${table} INDEXED BY ${readyIndex}
      WHERE ${allEqual(owner)} AND ${IS_CLAIMABLE} ${isHeldBack ? `AND NOT (${isHeldBack})` : ''} ORDER BY created_at, rowid LIMIT ?`,
    [...Object.values(owner), now, now, now, ...(isHeldBack ? [now] : []), limit],
  );
  return rows.map(({ id }) => id);
}

export async function claim<Item>(
  source: ConnectionSource,
  outbox: Outbox<Item>,
  { scope, owner, now = officeTime.now(), leaseMs = outbox.leaseMs, limit = outbox.batch.usual }: ClaimRequest,
): Promise<Item[]> {
  assertScope(scope);
  assertNonEmpty(owner, 'owner');
  return transact(source, outbox.labels.claim, async (db) => {
    const ids = await listClaimable(db, outbox, scope, now, boundedCount(limit, outbox.batch.most));
    if (ids.length === 0) return [];
    const isChosen = `${outbox.idColumn} IN (${placeholders(ids)})`;
    await db.run(
      `UPDATE ${outbox.table}
        SET state = 'processing', attempt_count = attempt_count + 1, claimed_by = ?, lease_expires_at = ?,
          next_attempt_at = NULL, updated_at = ?, session_generation = COALESCE(?, session_generation)
        WHERE ${isChosen}`,
      [owner, leaseEnd(now, leaseMs), now, outbox.claimTakesOverGeneration ? scope.sessionGeneration : null, ...ids],
    );
    const rows = await db.all<Columns>(
      `SELECT * FROM ${outbox.table} WHERE ${isChosen} ORDER BY created_at, rowid`,
      ids,
    );
    return rows.map(outbox.toItem);
  });
}

function cleanSlate(outbox: AnyOutbox, now: number): Columns {
  const disposition = outbox.hasDisposition && { failure_disposition: null };
  return { ...NO_LEASE, ...NO_ERROR, ...disposition, next_attempt_at: null, updated_at: now };
}

interface Settlement {
  owner: string;
  now?: number;
  /** Whose the row must be. */
  within?: Columns;
  /** Checks the server's receipt against the row, and says what it changes in the outcome "done". */
  readReceipt?(row: Columns): Columns;
  /** Belongs to the same write. */
  follow?(db: SqliteConnection, row: Columns): Promise<unknown>;
}

export function settle(
  source: ConnectionSource,
  outbox: AnyOutbox,
  id: string,
  { owner, now = officeTime.now(), within, readReceipt, follow }: Settlement,
): Promise<void> {
  return transact(source, outbox.labels.done, async (db) => {
    const row = await requireLeased(db, outbox, id, owner, within);
    const outcome = { ...cleanSlate(outbox, now), state: 'done', synced_at: now, ...readReceipt?.(row) };
    await updateRow(db, outbox.table, { [outbox.idColumn]: id }, outcome);
    await follow?.(db, row);
  });
}

export function fail(
  source: ConnectionSource,
  outbox: AnyOutbox,
  id: string,
  { owner, retryable, isUnheard, errorCode, errorMessage, nextRetryAt, now = officeTime.now() }: FailureReport,
  within?: Columns,
): Promise<StateAfterFailure> {
  return transact(source, outbox.labels.fail, async (db) => {
    const row = await requireLeased(db, outbox, id, owner, within);
    const attempts = Number(row.attempt_count) - (isUnheard ? 1 : 0);
    const isExhausted = outbox.givesUp && !isUnheard && attempts >= Number(row.max_attempts);
    const state = retryable && !isExhausted ? 'retry_waiting' : 'dead_letter';
    const outcome: Columns = {
      ...cleanSlate(outbox, now),
      state,
      attempt_count: attempts,
      last_error_code: errorCode,
      last_error_message: errorMessage,
    };
    if (state === 'retry_waiting') outcome.next_attempt_at = nextRetryAt ?? now + RETRY_DELAY_MS;
    else if (outbox.hasDisposition) outcome.failure_disposition = retryable ? 'transient_exhausted' : 'permanent';
    await updateRow(db, outbox.table, { [outbox.idColumn]: id }, outcome);
    return state;
  });
}

/** Gives a dead letter a full set of attempts again. */
export async function requeue(
  db: SqliteConnection,
  outbox: AnyOutbox,
  key: Columns,
  now: number,
  mayReturn: (disposition: unknown) => boolean = () => true,
): Promise<boolean> {
  const row = await findRow(db, outbox.table, key);
  if (row?.state !== 'dead_letter' || !mayReturn(row.failure_disposition)) return false;
  await updateRow(db, outbox.table, key, { ...cleanSlate(outbox, now), state: 'pending', attempt_count: 0 });
  return true;
}

/** The rows of every owner, oldest first; all of them when no state is named. */
export async function listAll<Item>(
  source: ConnectionSource,
  outbox: Outbox<Item>,
  states: readonly string[] = [],
): Promise<Item[]> {
  const db = await source.getDb();
  const filter = states.length > 0 ? `WHERE state IN (${placeholders(states)})` : '';
  const rows = await db.all<Columns>(`SELECT * FROM ${outbox.table} ${filter} ORDER BY created_at, rowid`, states);
  return rows.map(outbox.toItem);
}
