/*
 * Reads which schema version a ledger has reached and carries it forward step by step. If the plan
 * crosses the company scope step, the legacy owner is proved before the first step runs. Each step
 * is then checked for unsent work it might destroy, and only after that run in a transaction of
 * its own. Two kinds of SQL error are passed over, both for changes the file already contains; any
 * other rolls the step back and ends the upgrade.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { errorText } from '@/utils/errorText';
import { sqlList } from '../../sql';
import type { LegacyTenantScopeBinding } from '../legacyOwner';
import { getMigrationPlan, type OfflineV2Migration } from '../migrations';
import { KEEP_LEGACY_CLOSE_REQUESTS } from '../migrations/companyScope';
import { OFFLINE_V2_SCHEMA_VERSION } from '../schema';
import { SCHEMA_META_TABLE } from '../schema/ledger';
import { OUTBOX_STATES } from '../schema/states';
import { readSchemaMeta, SCHEMA_META_KEYS, writeSchemaMeta } from '../schemaMeta';

/** From here on every attendance row names its company. */
const COMPANY_SCOPE_VERSION = 20;

/**
 * The meta table is created first, so that a new file reads as 0 instead of failing. A missing
 * value becomes 0 through `|| 0`; text such as 'abc' becomes NaN and then 0 as well.
 */
export async function readSchemaVersion(db: SqliteConnection): Promise<number> {
  await db.exec(SCHEMA_META_TABLE);
  const version = Number((await readSchemaMeta(db, SCHEMA_META_KEYS.schemaVersion)) || 0);
  return Number.isFinite(version) ? version : 0;
}

/** Each step is one transaction that also records its version, so a run that stops is resumed where it stopped. */
export async function upgradeSchema(
  db: SqliteConnection,
  from: number,
  proveLegacyOwner: () => Promise<LegacyTenantScopeBinding | null>,
): Promise<void> {
  const plan = getMigrationPlan(from, OFFLINE_V2_SCHEMA_VERSION);
  // A ledger at 19 still has the step to 20 ahead and needs the proof; one at 20 does not. A proof
  // of null lets the step run without any binding.
  const needsOwner = plan.some((step) => step.toVersion === COMPANY_SCOPE_VERSION);
  const legacyOwner = needsOwner ? await proveLegacyOwner() : null;
  for (const step of plan) {
    await refuseLosingUnsentWork(db, step);
    await runStep(db, step, step.toVersion === COMPANY_SCOPE_VERSION ? legacyOwner : null);
  }
}

async function runStep(
  db: SqliteConnection,
  step: OfflineV2Migration,
  legacyOwner: LegacyTenantScopeBinding | null,
): Promise<void> {
  // Takes the write lock at once. It stands outside the `try` because there is nothing to roll
  // back if it fails.
  await db.exec('BEGIN IMMEDIATE');
  try {
    await legacyOwner?.bindBeforeV20();
    for (const statement of step.upStatements) {
      try {
        await db.exec(statement);
      } catch (error) {
        // SQLite undoes only the failing statement for such errors, so the transaction stays open
        // and the next statement can follow.
        if (!isColumnThere(statement, error) && !(await isCloseRequestTableRebuilt(db, statement, error))) throw error;
      }
    }
    // Asked again just before the commit: an error here takes the whole step back, its version
    // included.
    await legacyOwner?.assertCurrent();
    await writeSchemaMeta(db, SCHEMA_META_KEYS.schemaVersion, String(step.toVersion));
    await db.exec('COMMIT');
  } catch (error) {
    // When the rollback fails too, both errors go into one message; otherwise the cause of the
    // failed migration would be lost.
    await db.exec('ROLLBACK').catch((rollbackError) => {
      const failure = errorText(error ?? 'unknown_migration_error');
      const rollbackFailure = errorText(rollbackError ?? 'unknown_rollback_error');
      throw new Error(`OfflineV2 migration failed: ${failure} (rollback_failed: ${rollbackFailure})`);
    });
    throw error;
  }
}

function isColumnThere(statement: string, error: unknown): boolean {
  return (
    /^\s*alter table\b[\s\S]* add column /i.test(statement) &&
    errorText(error).toLowerCase().includes('duplicate column name')
  );
}

/** On a file created with the whole schema the legacy table exists, and the request table has its final key. */
async function isCloseRequestTableRebuilt(db: SqliteConnection, statement: string, error: unknown): Promise<boolean> {
  const message = errorText(error).toLowerCase();
  const isCollision =
    statement === KEEP_LEGACY_CLOSE_REQUESTS &&
    message.includes('already another table or index') &&
    message.includes('gps_archive_close_requests_v1_legacy_v22');
  if (!isCollision) return false;
  const legacyTables = await db.all(
    "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = 'gps_archive_close_requests_v1_legacy_v22'",
  );
  const columns = await db.all<{ name: string; required: number; keyPlace: number }>(
    `SELECT name, "notnull" AS required, pk AS keyPlace FROM pragma_table_info('gps_archive_close_requests_v1')`,
  );
  // Maps each NOT NULL column to its place in the primary key, 0 when outside it, and each
  // nullable one to -1. A nullable `reason` thus gives -1 where 0 is wanted, and the table does
  // not count as rebuilt.
  const form = new Map(columns.map((column) => [column.name, column.required ? column.keyPlace : -1]));
  const finalForm = { company_id: 1, worker_id: 2, day_key: 3, reason: 0, requested_at: 0 };
  return legacyTables.length === 1 && Object.entries(finalForm).every(([name, place]) => form.get(name) === place);
}

function isDestructive(step: OfflineV2Migration): boolean {
  return step.upStatements.some((statement) => {
    // Blanks are collapsed first, so "drop\n  table x" is recognised as "DROP TABLE X". DELETE
    // FROM counts only at the start of a statement, not inside one such as a trigger body.
    const text = statement.replace(/\s+/g, ' ').trim().toUpperCase();
    return (
      /^(DROP TABLE|DELETE FROM) /.test(text) ||
      [' DROP TABLE ', ' DROP COLUMN ', ' TRUNCATE TABLE '].some((loss) => text.includes(loss))
    );
  });
}

async function refuseLosingUnsentWork(db: SqliteConnection, step: OfflineV2Migration): Promise<void> {
  if (!isDestructive(step)) return;
  // On a file without `outbox_v2` the query fails and counts as 0: no table, no unsent work.
  const unsent = await db
    .first<{ rows: number }>(`SELECT count(*) AS rows FROM outbox_v2 WHERE state IN (${sqlList(OUTBOX_STATES.active)})`)
    .then((row) => row?.rows ?? 0)
    .catch(() => 0);
  // Thrown before this step begins its transaction; the steps before it stay committed, and a
  // later start goes on from there.
  if (unsent > 0) {
    throw new Error(
      `OfflineV2 destructive migration blocked for OTA safety (target=${step.toVersion}, pendingOutbox=${unsent}). Drain queue before update.`,
    );
  }
}
