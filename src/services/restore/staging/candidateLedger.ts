/*
 * Creates, checks, upgrades and drops the candidate ledger in the staging file, and counts what
 * native records added to it. A single job row says which schema the candidate has, and
 * schema_meta repeats it; both must agree with the tables that are really there. Creating and
 * dropping rely on the caller's transaction, while an upgrade opens its own. A candidate that
 * fails a check is refused with an error and left as it is.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { getMigrationPlan } from '@/database/offlineV2/migrations';
import { getBaseSchemaStatements, OFFLINE_V2_SCHEMA_VERSION } from '@/database/offlineV2/schema';
import { readSchemaMeta, SCHEMA_META_KEYS } from '@/database/offlineV2/schemaMeta';
import { insertRow, updateRow } from '@/database/sql';
import { demand, importInteger } from '@/services/recovery/formats';
import type { CandidateRowCounts } from '../types';
import { MOST_COUNTED_ROWS, MOST_RESTORE_RECORDS } from './limits';

const SCHEMA = 'recovery_restore_candidate_schema';
const ORPHANED = 'recovery_restore_candidate_orphaned';
/**
 * Candidates of an older schema are not upgraded, so the check refuses them.
 */
const OLDEST_UPGRADED_SCHEMA = 29;
const LEDGER_JOB = 'restore_ledger_job_v1';

/**
 * The ledger that a restore builds beside its staging tables. It is a whole attendance ledger, but no part of the
 * application records into it.
 */
export const RESTORE_LEDGER_TABLES: readonly string[] = getBaseSchemaStatements().flatMap(
  (statement) => /^CREATE TABLE IF NOT EXISTS (\w+)/.exec(statement)?.[1] ?? [],
);

/** Inside the caller's transaction. */
export async function createInactiveLedgerSchema(db: SqliteConnection, now: number): Promise<void> {
  // Has to come before the creation: IF NOT EXISTS would silently keep a leftover table together
  // with its rows.
  const tables = await db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table' LIMIT 100");
  demand(!tables.some(({ name }) => RESTORE_LEDGER_TABLES.includes(name)), ORPHANED);
  for (const statement of getBaseSchemaStatements()) await db.exec(statement);
  const version = { key: SCHEMA_META_KEYS.schemaVersion, value: String(OFFLINE_V2_SCHEMA_VERSION), updated_at: now };
  await insertRow(db, 'schema_meta', version);
}

/** Inside the caller's transaction. */
export async function dropInactiveLedger(db: SqliteConnection): Promise<void> {
  // Tables come after those that they refer to.
  for (const table of [...RESTORE_LEDGER_TABLES].reverse()) await db.exec(`DROP TABLE IF EXISTS ${table}`);
}

interface CandidateJob {
  id: number;
  ledger_schema: number;
  import_version: number;
}

/**
 * Two rows are enough to tell a single job from several.
 */
const readJobs = (db: SqliteConnection) =>
  db.all<CandidateJob>(`SELECT id, ledger_schema, import_version FROM ${LEDGER_JOB} LIMIT 2`);

/** Whether the file holds a candidate ledger, brought to the schema of today. Half a candidate is refused. */
export async function checkInactiveLedgerSchema(db: SqliteConnection, tables: readonly string[]): Promise<boolean> {
  const found = await readJobs(db);
  if (found.length === 0) {
    // Ledger tables without a job belong to no known restore, so they are an error and not an
    // empty file.
    demand(!tables.some((name) => RESTORE_LEDGER_TABLES.includes(name)), ORPHANED);
    return false;
  }
  const isWhole = RESTORE_LEDGER_TABLES.every((name) => tables.includes(name));
  const [job] = found;
  const version = job?.ledger_schema ?? 0;
  // A job of schema 28 skips the upgrade and is refused by the next demand. One of schema 29 or
  // later is brought up to today's, and one that is newer than today's passes through unchanged
  // and is refused as well.
  if (isWhole && version >= OLDEST_UPGRADED_SCHEMA && isSoundJob(found, version)) await upgradeCandidate(db, version);
  // The jobs are read again because the upgrade has just changed the row; those in "found" still
  // carry the old version.
  demand(isWhole && isSoundJob(await readJobs(db), OFFLINE_V2_SCHEMA_VERSION), SCHEMA);
  await requireSchemaVersion(db, OFFLINE_V2_SCHEMA_VERSION);
  return true;
}

function isSoundJob(jobs: CandidateJob[], version: number): boolean {
  const [job] = jobs;
  return jobs.length === 1 && job?.id === 1 && job.ledger_schema === version && job.import_version === 1;
}

async function requireSchemaVersion(db: SqliteConnection, version: number): Promise<void> {
  demand((await readSchemaMeta(db, SCHEMA_META_KEYS.schemaVersion)) === String(version), SCHEMA);
}

/**
 * Both versions and all migration statements change in one transaction, so a failure in between
 * leaves the candidate at its old schema and the next check can try again.
 */
async function upgradeCandidate(db: SqliteConnection, from: number): Promise<void> {
  if (from >= OFFLINE_V2_SCHEMA_VERSION) return;
  await runAtomicTransaction(db, 'restore_candidate_review_schema', async () => {
    // Checked inside the transaction, before the first statement, so that no migration runs on
    // tables of another version than the plan expects.
    await requireSchemaVersion(db, from);
    demand(isSoundJob(await readJobs(db), from), SCHEMA);
    for (const { upStatements } of getMigrationPlan(from)) {
      for (const statement of upStatements) await db.exec(statement);
    }
    const key = SCHEMA_META_KEYS.schemaVersion;
    // Each update looks for the old version and sets the new one. The check above demands both, so
    // they have to move together.
    await updateRow(db, 'schema_meta', { key, value: String(from) }, { value: String(OFFLINE_V2_SCHEMA_VERSION) });
    await updateRow(db, LEDGER_JOB, { ledger_schema: from }, { ledger_schema: OFFLINE_V2_SCHEMA_VERSION });
  });
}

/** The candidate's rows that came from native records, which the copied counts leave out. */
export async function nativeMaterializedRowCounts(
  db: SqliteConnection,
  restoreId: string,
): Promise<CandidateRowCounts> {
  // Without materialized rows a sum is NULL, which ifnull turns into 0, so the counts are four
  // zeros. The inner LIMIT bounds how many rows are read.
  const added = await db.first<Record<'rows' | 'sessions' | 'entries' | 'outboxes' | 'claims', number>>(
    `SELECT count(*) AS rows, ifnull(sum(added_sessions), 0) AS sessions, ifnull(sum(added_entries), 0) AS entries,
        ifnull(sum(added_outboxes), 0) AS outboxes, ifnull(sum(added_claims), 0) AS claims
      FROM (SELECT * FROM restore_native_materializations_v1
        WHERE restore_id = ? AND outcome = 'materialized' LIMIT ${MOST_COUNTED_ROWS})`,
    [restoreId],
  );
  // If the answer is missing, claims becomes -1 and fails the demand below instead of passing for
  // zero.
  const { rows = -1, sessions = -1, entries = -1, outboxes = -1, claims = -1 } = added ?? {};
  const counts: CandidateRowCounts = [sessions, entries, outboxes, claims];
  // Sessions and entries come in pairs, each row accounts for one outbox entry, and claims are
  // never added. Five rows with 2 sessions, 2 entries and 5 outbox entries pass; with 3 entries
  // they are refused.
  demand(
    [rows, ...counts].every(importInteger) &&
      rows <= MOST_RESTORE_RECORDS &&
      sessions === entries &&
      outboxes === rows &&
      sessions <= rows &&
      claims === 0,
    'recovery_restore_native_materialization_state',
  );
  return counts;
}
