/*
 * Reads location and activity samples for syncing, for display by worker, entry or time range, and
 * for counts. Most readers add the retention filter to their SQL, so samples past it are left out;
 * the health figures deliberately span the whole table. The lists of unsent samples first let the
 * capture clock be resolved, which is a queued write, and then select. Companies are checked
 * through the context before a query is scoped to them.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { runQueuedWrite } from '../../../atomicTransaction';
import { readableRawSql, resolveRawSampleCaptureClock } from '../../rawEvidenceRetention';
import type { StoreContext } from '../context';
import { trimmedText, wholeWithin } from '../values';
import {
  type LocationActivitySampleRow,
  SAMPLE_SELECT,
  SAMPLES_TABLE,
  type SelectedSample,
  toLocationActivitySampleRow,
} from './sampleRow';

/**
 * Narrows the unsent samples to one worker and, when a last sample is given, to those after it.
 */
export interface UnsyncedSampleScope {
  workerId: string;
  /** The last sample of the page before. */
  after?: { timestamp: number; sampleId: string } | null;
}

export interface LocationSampleStamp {
  timestamp: number;
  projectId: string | null;
}

export interface SampleStoreHealth {
  totalSamples: number;
  unsyncedLocation: number;
  unsyncedActivity: number;
  pendingBackfill: number;
  oldestTimestamp: number | null;
  newestTimestamp: number | null;
}

/**
 * Applies to scoped lists only; an unscoped call keeps the limit it was given.
 */
const MOST_SAMPLES_OF_A_PAGE = 200;
const MOST_STAMPS = 50_000;

/** The samples that match, none of them beyond its retention. */
async function selectSamples(
  database: SqliteConnection,
  condition: string,
  params: readonly SqlValue[],
): Promise<LocationActivitySampleRow[]> {
  // The condition may carry ORDER BY and LIMIT, since it ends the statement. It follows an AND, so
  // a top-level OR in it would let rows past the retention filter and needs brackets. The
  // parameters belong to the condition alone.
  const rows = await database.all<SelectedSample>(
    `SELECT ${SAMPLE_SELECT} FROM ${SAMPLES_TABLE} WHERE ${readableRawSql()} AND ${condition}`,
    params,
  );
  return rows.map(toLocationActivitySampleRow);
}

/** Gives samples a proven capture time where the phone has learned one since; a write, and so in its turn. */
export async function anchorSamples(database: SqliteConnection, companyId: string): Promise<void> {
  await runQueuedWrite(database, () => resolveRawSampleCaptureClock(database, companyId));
}

/**
 * Builds one reader per sync flag, so locations and activity share their paging and order but are
 * tracked apart. The flag becomes part of the SQL text, and its type admits just the two column
 * names.
 */
function listUnsynced(label: string, flag: 'synced_location' | 'synced_activity', defaultLimit: number) {
  return async (
    context: StoreContext,
    companyId: string,
    limit: number = defaultLimit,
    scope?: UnsyncedSampleScope,
  ): Promise<LocationActivitySampleRow[]> => {
    const company = context.requireCompanyId(companyId, label);
    const database = await context.getDb();
    // Done before the select, so that capture times learned in the meantime already count when the
    // retention filter is applied.
    await anchorSamples(database, company);
    // The plus signs lead SQLite to the few unsent rows, not to all of their owner.
    const conditions = [`+company_id = ? AND ${flag} = 0`];
    const params: SqlValue[] = [company];
    if (scope) {
      conditions.push('+worker_id = ?');
      params.push(scope.workerId);
    }
    // Comparing the pair follows the sort order, so samples with equal timestamps are neither
    // skipped nor repeated between pages. After (100, 'b') come (100, 'c') and (101, 'a'), but not
    // (100, 'a').
    if (scope?.after) {
      conditions.push('(timestamp, sample_id) > (?, ?)');
      params.push(scope.after.timestamp, scope.after.sampleId);
    }
    const most = scope ? wholeWithin(limit, 1, MOST_SAMPLES_OF_A_PAGE, defaultLimit) : limit;
    return selectSamples(database, `${conditions.join(' AND ')} ORDER BY timestamp, sample_id LIMIT ?`, [
      ...params,
      most,
    ]);
  };
}

export const listUnsyncedLocationActivitySamples = listUnsynced('offline_v2_unsynced_location', 'synced_location', 100);
export const listUnsyncedActivitySnapshots = listUnsynced('offline_v2_unsynced_activity', 'synced_activity', 200);

/**
 * Uses the same flag and retention filter as the activity list, but does not resolve capture times
 * first, so it stays a plain read.
 */
export async function countUnsyncedActivitySnapshots(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<number> {
  const company = context.requireCompanyId(companyId, 'offline_v2_unsynced_activity');
  const database = await context.getDb();
  const counted = await database.first<{ count: number }>(
    `SELECT COUNT(*) AS count FROM ${SAMPLES_TABLE}
      WHERE synced_activity = 0 AND +company_id = ? AND +worker_id = ? AND ${readableRawSql()}`,
    [company, workerId],
  );
  return counted?.count ?? 0;
}

export async function listLocationSampleStampsInRange(
  context: StoreContext,
  companyId: string,
  workerId: string,
  from: number,
  to: number,
): Promise<LocationSampleStamp[]> {
  // Both ends of the range are included. When more stamps match than the limit allows, the
  // earliest are returned.
  const company = context.requireCompanyId(companyId, 'offline_v2_location_stamp_list');
  const database = await context.getDb();
  return database.all(
    `SELECT timestamp, project_id AS projectId FROM ${SAMPLES_TABLE}
      WHERE company_id = ? AND worker_id = ? AND timestamp BETWEEN ? AND ? AND ${readableRawSql()}
      ORDER BY timestamp LIMIT ${MOST_STAMPS}`,
    [company, workerId, from, to],
  );
}

export async function getLatestSampleForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string | null | undefined,
): Promise<LocationActivitySampleRow | null> {
  // A missing worker gives null before the company is checked, so a caller with nobody signed in
  // gets no error about the company.
  const worker = trimmedText(workerId);
  if (!worker) return null;
  const company = context.requireCompanyId(companyId, 'offline_v2_latest_location_sample');
  // The retention filter applies before the limit: if the newest sample is no longer readable, the
  // newest readable one is returned.
  const samples = await selectSamples(
    await context.getDb(),
    'company_id = ? AND worker_id = ? ORDER BY timestamp DESC LIMIT 1',
    [company, worker],
  );
  return samples[0] ?? null;
}

export async function getSamplesForTimeEntry(
  context: StoreContext,
  companyId: string,
  timeEntryId: string | null | undefined,
): Promise<LocationActivitySampleRow[]> {
  // Without an entry id there is nothing to match, and the answer is empty before the database is
  // opened. The query itself has no limit and returns the entry's readable samples, oldest first.
  const entry = trimmedText(timeEntryId);
  if (!entry) return [];
  const company = context.requireCompanyId(companyId, 'offline_v2_entry_location_samples');
  return selectSamples(await context.getDb(), 'company_id = ? AND time_entry_id = ? ORDER BY timestamp', [
    company,
    entry,
  ]);
}

export async function getSamplesForSession(
  context: StoreContext,
  companyId: string,
  workerId: string | null | undefined,
  from: number,
  to: number,
): Promise<LocationActivitySampleRow[]> {
  const worker = trimmedText(workerId);
  if (!worker) return [];
  const company = context.requireCompanyId(companyId, 'offline_v2_session_location_samples');
  // Samples are matched by worker and time, not by a session id, so the caller has to pass the
  // session's bounds. A sample exactly at either bound is included.
  return selectSamples(
    await context.getDb(),
    'company_id = ? AND worker_id = ? AND timestamp BETWEEN ? AND ? ORDER BY timestamp',
    [company, worker, from, to],
  );
}

/** Of all workers of the company, newest first. */
export async function listSamplesInWindow(
  context: StoreContext,
  companyId: string,
  from: number,
  to: number,
  limit = 5000,
): Promise<LocationActivitySampleRow[]> {
  const company = context.requireCompanyId(companyId, 'offline_v2_location_sample_window');
  // Because the order is descending, a window with more samples than the limit loses its oldest
  // ones.
  return selectSamples(
    await context.getDb(),
    'company_id = ? AND timestamp BETWEEN ? AND ? ORDER BY timestamp DESC LIMIT ?',
    [company, from, to, limit],
  );
}

/** Over every row of the phone, readable or not. */
export async function getSampleStoreHealth(context: StoreContext): Promise<SampleStoreHealth> {
  const database = await context.getDb();
  // One pass over the table yields all the figures, and a sample can count under several of them.
  // On an empty table the counts are 0 and both timestamps are null.
  const health = await database.first<SampleStoreHealth>(
    `SELECT COUNT(*) AS totalSamples,
      COUNT(*) FILTER (WHERE synced_location = 0) AS unsyncedLocation,
      COUNT(*) FILTER (WHERE synced_activity = 0) AS unsyncedActivity,
      COUNT(*) FILTER (WHERE pending_sqlite_backfill = 1) AS pendingBackfill,
      MIN(timestamp) AS oldestTimestamp, MAX(timestamp) AS newestTimestamp
      FROM ${SAMPLES_TABLE}`,
  );
  // An aggregate without GROUP BY returns one row even for an empty table, which is what the cast
  // relies on.
  return health as SampleStoreHealth;
}
