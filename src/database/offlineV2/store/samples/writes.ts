/*
 * Writes samples to SQLite and later changes, links and deletes them. Samples handed over at about
 * the same time gather in a list per store context; they are written in groups, and one by one if
 * a group fails. Either way `writeSample` does the work: it cleans the record, looks for a row of
 * the same key, and then inserts, merges or declines because the stored row has expired. It has to
 * run inside a transaction or a queued write, since what it writes depends on what it has just
 * read.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { type RawRetentionEnvelope, retireRawEnvelope } from '@/utils/rawRetention';
import { runAtomicTransaction, runQueuedWrite } from '../../../atomicTransaction';
import { afterAttendance } from '../../../attendanceFirst';
import { fieldOf } from '../../columns';
import {
  getRawRetentionClock,
  isRawEvidenceExpired,
  RAW_SELECT,
  readableRawSql,
  readStoredRawLocation,
  retireRawEvidenceBatch,
  SAMPLE_RAW_NULLS,
} from '../../rawEvidenceRetention';
import type { StoreContext } from '../context';
import { SAMPLES_TABLE, WRITTEN_SAMPLE_COLUMNS } from './sampleRow';
import { type LocationActivitySampleInput, sanitizeSampleRecord } from './sanitizeSample';

/** What a second copy of a sample changes. Every expression reads the stored row as it was. */
const MERGE_RULES: [columns: readonly string[], merged: (column: string) => string][] = [
  [['worker_id', 'timestamp', 'pending_sqlite_backfill', 'project_id'], (column) => `excluded.${column}`],
  [
    [
      'time_entry_id',
      'session_id',
      'operation_id',
      'altitude',
      'speed',
      'heading',
      'activity_type',
      'activity_confidence',
      'activity_intensity',
      'pressure_hpa',
      'provider',
      'classification_source',
      'sensor_fresh_ms',
      'motion_metrics',
      'origin',
    ],
    (column) => `COALESCE(excluded.${column}, ${column})`,
  ],
  // A position changes as a whole, and only for a more accurate one.
  [
    ['latitude', 'longitude', 'accuracy'],
    (column) =>
      `CASE WHEN excluded.accuracy IS NOT NULL AND (accuracy IS NULL OR accuracy > excluded.accuracy)
        THEN excluded.${column} ELSE COALESCE(${column}, excluded.${column}) END`,
  ],
  [
    ['steps_since_last', 'cumulative_steps', 'floors_climbed', 'is_mocked', 'updated_at'],
    (column) => `MAX(IFNULL(${column}, 0), IFNULL(excluded.${column}, 0))`,
  ],
  [
    ['mock_state'],
    () => `CASE WHEN 'mocked' IN (mock_state, excluded.mock_state) THEN 'mocked'
      WHEN 'not_mocked' IN (mock_state, excluded.mock_state) THEN 'not_mocked' ELSE 'unknown' END`,
  ],
  [['synced_location', 'synced_activity', 'created_at'], (column) => `MIN(${column}, excluded.${column})`],
];

/**
 * Columns without a merge rule keep their stored value, which is why a second copy changes neither
 * `sample_id` nor `company_id`. The final condition belongs to the stored row: once that is
 * retired, a conflict leaves it untouched and no raw field returns.
 */
const INSERT_OR_MERGE = `INSERT INTO ${SAMPLES_TABLE} (${WRITTEN_SAMPLE_COLUMNS.join(', ')})
  VALUES (${WRITTEN_SAMPLE_COLUMNS.map(() => '?').join(', ')})
  ON CONFLICT (sample_key) DO UPDATE SET
    ${MERGE_RULES.flatMap(([columns, merged]) => columns.map((column) => `${column} = ${merged(column)}`)).join(', ')}
  WHERE raw_retired_reason IS NULL`;

/**
 * The raw columns under their field names, all null, to be spread over a sample that has expired.
 */
const WITHOUT_RAW_FIELDS = Object.fromEntries(SAMPLE_RAW_NULLS.map((column) => [fieldOf(column), null]));

/**
 * `isWritten` is false when the stored row had expired and the new copy was dropped; the id is
 * valid even then.
 */
interface WrittenSample {
  sampleId: string;
  isWritten: boolean;
}

interface StoredIdentity extends Partial<RawRetentionEnvelope> {
  companyId: string;
  sampleId: string;
}

/** Attendance waits for no more of them than these. */
const MOST_IN_ONE_COMMIT = 50;

interface WaitingSample {
  record: LocationActivitySampleInput;
  settle(written: Promise<WrittenSample>): void;
}

/**
 * Holds a list only while its writer waits for the database. The keys are weak, so an abandoned
 * context is not kept alive.
 */
const waitingSamples = new WeakMap<StoreContext, WaitingSample[]>();

/** Samples that are handed over in one moment are committed together: each commit writes the pages of every index. */
export async function insertOrMergeLocationActivitySample(
  context: StoreContext,
  record: LocationActivitySampleInput,
): Promise<string> {
  const waiting = waitingSamples.get(context) ?? [];
  // The promise runs this callback at once, so the sample is already in the list when its length
  // is checked below.
  const written = new Promise<WrittenSample>((settle) => waiting.push({ record, settle }));
  // Only the first sample of a list starts a writer; later ones join the list and wait for it.
  if (waiting.length === 1) {
    waitingSamples.set(context, waiting);
    void writeWaiting(context, waiting);
  }
  return (await written).sampleId;
}

async function writeWaiting(context: StoreContext, waiting: WaitingSample[]): Promise<void> {
  const opening = context.getDb();
  // The failure is caught here only to let this function go on; `opening` itself still carries it
  // to the callers.
  const database = await opening.catch(() => null);
  // Closes the list. Nothing is awaited between this and the loop, and later samples start a list
  // and a writer of their own, so none is added to one already being written.
  waitingSamples.delete(context);
  if (!database) {
    // Each waiting caller gets the original error of opening the database.
    for (const { settle } of waiting) settle(opening as Promise<never>);
    return;
  }
  for (let first = 0; first < waiting.length; first += MOST_IN_ONE_COMMIT) {
    const samples = waiting.slice(first, first + MOST_IN_ONE_COMMIT);
    // Awaited again before each group, so that attendance can go in between two groups of a long
    // list.
    await afterAttendance();
    // A single sample needs no shared transaction. If the group fails, null sends each of its
    // samples through a write of its own.
    const together = samples.length > 1 ? await writeTogether(context, database, samples).catch(() => null) : null;
    for (const [index, { record, settle }] of samples.entries()) {
      // One that cannot be written keeps none of the others from it.
      const written = together
        ? Promise.resolve(together[index]!)
        : runQueuedWrite(database, () => writeSample(context, database, record));
      settle(written);
      // Waiting here keeps the single writes in the order of arrival. A failure only counts as
      // "not written" at this point; the caller learns of it through its own promise.
      const isWritten = await written.then(
        (one) => one.isWritten,
        () => false,
      );
      // Runs after the write has finished, and not for a sample that was refused or dropped.
      if (isWritten) context.maybeRunRetention(database);
    }
  }
}

/**
 * All or nothing: one sample that throws rolls back the whole group. The results are in the order
 * of `samples`, as the caller matches them by index.
 */
function writeTogether(context: StoreContext, database: SqliteConnection, samples: readonly WaitingSample[]) {
  return runAtomicTransaction(database, 'offline_v2_write_samples', async () => {
    const written: WrittenSample[] = [];
    for (const { record } of samples) written.push(await writeSample(context, database, record));
    return written;
  });
}

/** Runs inside the caller's transaction, and so starts no retention. */
export async function insertOrMergeLocationActivitySampleTx(
  context: StoreContext,
  database: SqliteConnection,
  record: LocationActivitySampleInput,
): Promise<string> {
  return (await writeSample(context, database, record)).sampleId;
}

async function writeSample(
  context: StoreContext,
  database: SqliteConnection,
  record: LocationActivitySampleInput,
): Promise<WrittenSample> {
  const given = sanitizeSampleRecord(context, record);
  // Searches by key without the company, so that a key held by another company is found and can be
  // refused below.
  const stored = await database.first<StoredIdentity>(
    `SELECT ${RAW_SELECT}, company_id AS companyId, sample_id AS sampleId FROM ${SAMPLES_TABLE} WHERE sample_key = ?`,
    [given.sampleKey],
  );
  if (stored && stored.companyId !== given.companyId) {
    throw new Error('offline_v2_location_sample_company_scope_conflict');
  }
  // An expired row takes nothing from the new copy. It is retired now if that has not happened
  // yet, and the caller gets the stored id.
  if (stored && isRawEvidenceExpired(stored)) {
    if (!stored.rawRetiredReason) await retireSample(database, given.sampleKey);
    return { sampleId: stored.sampleId, isWritten: false };
  }

  // A sample that arrives too late is still stored, marked as retired. The nulls are spread last
  // so that they override the raw values given.
  const sample = isRawEvidenceExpired(given)
    ? { ...given, ...retireRawEnvelope(given, getRawRetentionClock()), ...WITHOUT_RAW_FIELDS }
    : given;
  const row: Record<string, unknown> = {
    ...sample,
    rawLocationCapturedAtUtc: readStoredRawLocation(sample, false)?.timestamp,
  };
  // Values are looked up in column order, and a field the row lacks is bound as NULL.
  await database.run(
    INSERT_OR_MERGE,
    WRITTEN_SAMPLE_COLUMNS.map((column) => (row[fieldOf(column)] ?? null) as SqlValue),
  );
  // After a merge the row still has its first id, so that one is returned and not the id just
  // given or created.
  return { sampleId: stored?.sampleId || given.sampleId, isWritten: true };
}

/**
 * The condition on the reason keeps the first retirement time if the row is already retired.
 */
async function retireSample(database: SqliteConnection, sampleKey: string): Promise<void> {
  await database.run(
    `UPDATE ${SAMPLES_TABLE} SET ${SAMPLE_RAW_NULLS.map((column) => `${column} = NULL`).join(', ')},
        raw_retired_at_utc = ?, raw_retired_reason = 'raw_retention_expired'
      WHERE sample_key = ? AND raw_retired_reason IS NULL`,
    [getRawRetentionClock().trustedNowUtc, sampleKey],
  );
}

/**
 * `change` serves both as the assignment and, negated, as a filter: with `synced_location = 1`,
 * rows already at 1 are skipped and keep their `updated_at`. It becomes part of the SQL text, so
 * it must be a constant. The ids travel as one JSON parameter, so their number does not meet
 * SQLite's limit on parameters. The plus before `company_id` keeps SQLite from choosing an index
 * on that column.
 */
function markSamples(label: string, change: string) {
  return async (context: StoreContext, companyId: string, sampleIds: readonly string[]): Promise<void> => {
    if (sampleIds.length === 0) return;
    const company = context.requireCompanyId(companyId, label);
    const database = await context.getDb();
    await runQueuedWrite(database, () =>
      database.run(
        `UPDATE ${SAMPLES_TABLE} SET ${change}, updated_at = ?
          WHERE sample_id IN (SELECT value FROM json_each(?)) AND +company_id = ? AND NOT (${change})
            AND ${readableRawSql()}`,
        [context.now(), JSON.stringify(sampleIds), company],
      ),
    );
  };
}

export const markLocationSamplesSynced = markSamples('offline_v2_mark_location_synced', 'synced_location = 1');
export const markLocationSamplesUnsynced = markSamples('offline_v2_mark_location_unsynced', 'synced_location = 0');
export const markActivitySamplesSynced = markSamples('offline_v2_mark_activity_synced', 'synced_activity = 1');

/** Links the samples of a visit that were taken before its time entry was known. */
export async function backfillTimeEntryIdForSession(
  context: StoreContext,
  companyId: string,
  workerId: string,
  timeEntryId: string,
  since: number,
): Promise<number> {
  if (!workerId || !timeEntryId) return 0;
  const company = context.requireCompanyId(companyId, 'offline_v2_location_backfill');
  const database = await context.getDb();
  // An entry that is missing, belongs to another worker or has no session links nothing.
  return runQueuedWrite(database, async () => {
    const entry = await database.first<{
      sessionId: string | null;
      projectId: string | null;
      checkInTs: number | null;
      checkOutTs: number | null;
    }>(
      `SELECT session_id AS sessionId, project_id AS projectId, check_in_ts AS checkInTs, check_out_ts AS checkOutTs
        FROM time_entries_v2 WHERE company_id = ? AND entry_id = ? AND worker_id = ?`,
      [company, timeEntryId, workerId],
    );
    if (!entry?.sessionId) return 0;
    // The window starts at the later of `since` and the check-in, and includes both ends: with
    // 8:00 and 9:00 it starts at 9:00. A visit without a check-out has no upper limit in practice.
    // If the entry has no project, comparing with NULL matches nothing, so only samples without a
    // project are linked.
    const { changes } = await database.run(
      `UPDATE ${SAMPLES_TABLE} SET time_entry_id = ?, updated_at = ?, pending_sqlite_backfill = 0
        WHERE company_id = ? AND worker_id = ? AND timestamp BETWEEN ? AND ? AND time_entry_id IS NULL
          AND (session_id IS NULL OR session_id = ?) AND (project_id IS NULL OR project_id = ?)`,
      [
        timeEntryId,
        context.now(),
        company,
        workerId,
        Math.max(since, entry.checkInTs ?? since),
        entry.checkOutTs ?? Number.MAX_SAFE_INTEGER,
        entry.sessionId,
        entry.projectId,
      ],
    );
    return changes;
  });
}

/** Rows with a retention envelope stay: they lose their raw fields instead. */
const CLEARABLE = `raw_retention_version IS NULL AND timestamp < ?
  AND (archive_stream_id IS NULL OR archive_state = 'verified')`;

/**
 * Does not ask whether a sample was sent: unsent ones older than the cutoff go as well.
 */
export async function clearLocationActivitySamplesOlderThan(context: StoreContext, cutoff: number): Promise<number> {
  const database = await context.getDb();
  const { changes } = await runQueuedWrite(database, () =>
    database.run(`DELETE FROM ${SAMPLES_TABLE} WHERE ${CLEARABLE}`, [cutoff]),
  );
  return changes;
}

/**
 * Deletes a sample only when both its position and its activity were sent.
 */
export async function clearSyncedLocationActivitySamplesOlderThan(
  context: StoreContext,
  cutoff: number,
): Promise<number> {
  const database = await context.getDb();
  return runQueuedWrite(database, async () => {
    // The delete below passes over rows with a retention envelope, so their raw fields are dealt
    // with here first.
    await retireRawEvidenceBatch(database);
    const { changes } = await database.run(
      `DELETE FROM ${SAMPLES_TABLE} WHERE ${CLEARABLE} AND +synced_location = 1 AND +synced_activity = 1`,
      [cutoff],
    );
    return changes;
  });
}
