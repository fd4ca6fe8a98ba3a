import { clock } from '#platform/clock';
import type { SqliteConnection } from '#platform/sqlite';
import { errorText } from '../../../utils/errorText';
import { readSchemaMeta, SCHEMA_META_KEYS, writeSchemaMeta } from '../schemaMeta';

export interface SalvageSupport {
  /** The key under which a quarantined file is read; empty for a plaintext one. */
  keyForFile(path: string): Promise<string>;
  report(message: string, context: Record<string, unknown>): void;
}

const UNFINISHED_ATTENDANCE = "('pending', 'retrying', 'blocked_auth', 'processing', 'dead_letter')";
const UNFINISHED_REPORTS = "('pending', 'processing', 'retrying', 'blocked_auth', 'needs_review')";

/** Everything about an entry with unfinished work comes along, also what was sent already. */
const OWED_ENTRIES = `SELECT entry_id FROM quarantine.outbox_v2 WHERE state IN ${UNFINISHED_ATTENDANCE}`;
const OWED_OUTBOX = `quarantine.outbox_v2 WHERE entry_id IN (${OWED_ENTRIES})`;

const JOURNAL_COLUMNS = [
  'operation_id',
  'aggregate_type',
  'aggregate_id',
  'stage',
  'outcome',
  'error_code',
  'metadata_json',
  'created_at',
];

/**
 * Copies unfinished work out of the quarantined file, which is never deleted. Answers false when that failed: the debt
 * stays recorded, and the next open tries again.
 */
export async function salvageQuarantinedPunchesIfRequired(
  db: SqliteConnection,
  pathOfThisOpen: string | null,
  support: SalvageSupport,
): Promise<boolean> {
  const quarantinePath = pathOfThisOpen ?? (await readOwedPath(db));
  if (!quarantinePath) return true;
  let isAttached = false;
  try {
    await db.attach(quarantinePath, 'quarantine', await support.keyForFile(quarantinePath));
    isAttached = true;
    const attendanceRows = await countRows(db, 'outbox_v2', UNFINISHED_ATTENDANCE);
    const safetyRows = (await hasSafetyOutbox(db))
      ? await countRows(db, 'safety_incident_outbox_v1', UNFINISHED_REPORTS)
      : 0;
    if (attendanceRows > 0 || safetyRows > 0) {
      await copyInOneTransaction(db, async () => {
        if (attendanceRows > 0) await copyAttendance(db);
        if (safetyRows > 0) await copySafetyReports(db);
      });
    }
    await settleDebt(db, quarantinePath);
    support.report('offline_v2_quarantine_salvage', {
      quarantinePath,
      salvagedUnfinishedAttendanceRows: attendanceRows,
      salvagedUnfinishedSafetyRows: safetyRows,
      salvagedAt: clock.now(),
    });
    return true;
  } catch (error) {
    support.report('offline_v2_quarantine_salvage', { quarantinePath, salvageError: errorText(error ?? 'unknown') });
    return false;
  } finally {
    if (isAttached) await db.exec('DETACH DATABASE quarantine').catch(() => undefined);
  }
}

/** A file that was quarantined before its own salvage succeeded hands that debt on. */
async function settleDebt(db: SqliteConnection, salvagedPath: string): Promise<void> {
  const older = await db
    .first<{ path: string }>(
      `SELECT owed.value AS path FROM quarantine.schema_meta AS owed JOIN quarantine.schema_meta AS flag
        WHERE owed.key = ? AND flag.key = ? AND flag.value = '1'`,
      [SCHEMA_META_KEYS.quarantinePath, SCHEMA_META_KEYS.quarantineRecoveryRequired],
    )
    .catch(() => null);
  if (older?.path && older.path !== salvagedPath) {
    await writeSchemaMeta(db, SCHEMA_META_KEYS.quarantinePath, older.path);
    await writeSchemaMeta(db, SCHEMA_META_KEYS.quarantineRecoveryRequired, '1');
  } else {
    await writeSchemaMeta(db, SCHEMA_META_KEYS.quarantineRecoveryRequired, '0');
  }
}

async function readOwedPath(db: SqliteConnection): Promise<string | null> {
  if ((await readSchemaMeta(db, SCHEMA_META_KEYS.quarantineRecoveryRequired)) !== '1') return null;
  const path = (await readSchemaMeta(db, SCHEMA_META_KEYS.quarantinePath))?.trim();
  if (!path) await writeSchemaMeta(db, SCHEMA_META_KEYS.quarantineRecoveryRequired, '0');
  return path || null;
}

async function countRows(db: SqliteConnection, table: string, states: string): Promise<number> {
  const row = await db.first<{ found: number }>(
    `SELECT count(*) AS found FROM quarantine.${table} WHERE state IN ${states}`,
  );
  return row?.found ?? 0;
}

async function hasSafetyOutbox(db: SqliteConnection): Promise<boolean> {
  const table = await db.first(
    "SELECT 1 FROM quarantine.sqlite_master WHERE type = 'table' AND name = 'safety_incident_outbox_v1'",
  );
  return table !== null;
}

async function copyInOneTransaction(db: SqliteConnection, copy: () => Promise<void>): Promise<void> {
  await db.exec('BEGIN IMMEDIATE');
  try {
    await copy();
    await db.exec('COMMIT');
  } catch (error) {
    await db.exec('ROLLBACK').catch(() => undefined);
    throw error;
  }
}

async function columnsOf(db: SqliteConnection, table: string): Promise<string[]> {
  const columns = await db.all<{ name: string }>("SELECT name FROM pragma_table_info(?, 'main')", [table]);
  return columns.map((column) => column.name);
}

/**
 * By column name, as two files of one version may order their columns differently. Only a row that is already here is
 * passed over: any other collision has to fail, or its hours would be dropped in silence.
 */
async function copyMissingRows(db: SqliteConnection, table: string, key: string, condition: string): Promise<void> {
  const columns = await columnsOf(db, table);
  await db.exec(`INSERT INTO main.${table} (${columns.join(', ')})
    SELECT ${columns.map((column) => `lost."${column}"`).join(', ')} FROM quarantine.${table} AS lost
    WHERE ${condition} AND NOT EXISTS (SELECT 1 FROM main.${table} AS kept WHERE kept.${key} = lost.${key})`);
}

async function copyAttendance(db: SqliteConnection): Promise<void> {
  await copyMissingRows(db, 'sessions', 'session_id', `lost.session_id IN (SELECT session_id FROM ${OWED_OUTBOX})`);
  await copyMissingRows(db, 'time_entries_v2', 'entry_id', `lost.entry_id IN (${OWED_ENTRIES})`);
  await copyMissingRows(db, 'outbox_v2', 'outbox_id', `lost.entry_id IN (${OWED_ENTRIES})`);
  await copyMissingRows(
    db,
    'dead_letter_v2',
    'dead_letter_id',
    `lost.outbox_id IN (SELECT outbox_id FROM ${OWED_OUTBOX})`,
  );
  const isSameRow = JOURNAL_COLUMNS.map((column) => `kept.${column} IS lost.${column}`).join(' AND ');
  await db.exec(`INSERT INTO main.operation_journal_v2 (${JOURNAL_COLUMNS.join(', ')})
    SELECT ${JOURNAL_COLUMNS.map((column) => `lost.${column}`).join(', ')}
    FROM quarantine.operation_journal_v2 AS lost
    WHERE lost.operation_id IN (SELECT operation_id FROM ${OWED_OUTBOX})
      AND NOT EXISTS (SELECT 1 FROM main.operation_journal_v2 AS kept WHERE ${isSameRow})
    ORDER BY lost.id`);
}

/** Whoever was sending a report is gone: its claim is dropped and the report goes out again. */
async function copySafetyReports(db: SqliteConnection): Promise<void> {
  const now = clock.now();
  const wasSending = "lost.state = 'processing'";
  const changed: Record<string, string> = {
    processing_started_at: 'NULL',
    claim_owner: 'NULL',
    lease_expires_at: 'NULL',
    state: `CASE WHEN ${wasSending} THEN 'retrying' ELSE lost.state END`,
    next_retry_at: `CASE WHEN ${wasSending} THEN ${now} ELSE lost.next_retry_at END`,
    updated_at: `CASE WHEN ${wasSending} THEN ${now} ELSE lost.updated_at END`,
    last_error_code: `CASE WHEN ${wasSending} THEN 'quarantine_recovered_processing' ELSE lost.last_error_code END`,
  };
  const columns = await columnsOf(db, 'safety_incident_outbox_v1');
  await db.exec(`INSERT INTO main.safety_incident_outbox_v1 (${columns.join(', ')})
    SELECT ${columns.map((column) => changed[column] ?? `lost.${column}`).join(', ')}
    FROM quarantine.safety_incident_outbox_v1 AS lost
    WHERE lost.state IN ${UNFINISHED_REPORTS} AND NOT EXISTS
      (SELECT 1 FROM main.safety_incident_outbox_v1 AS kept WHERE kept.outbox_id = lost.outbox_id)`);
}
