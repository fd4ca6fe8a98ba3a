/*
 * Prepares a staging database for use. The tables are compared with what the version of the file
 * promises before anything is written, so a foreign or damaged file is left as it was. Then come
 * the settings of the connection and the limit on its size, and last the upgrade, which is one
 * transaction.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { demand } from '@/services/recovery/formats';
import { checkInactiveLedgerSchema, RESTORE_LEDGER_TABLES } from './candidateLedger';
import { RESTORE_STAGING_LIMIT } from './limits';
import { ADDED_COLUMNS, ADMIT_REVIEWED_RECEIPTS, BOUNDARY_INDEX, STAGING_INDEXES, STAGING_TABLES } from './tables';

const STAGING_VERSION = 11;
const INCOMPLETE = 'recovery_restore_schema_incomplete';
const LEDGER_JOB_TABLE = 'restore_ledger_job_v1';
/**
 * Tables of a ledger are accepted only in files of at least this version.
 */
const LEDGER_SINCE = STAGING_TABLES.find(({ name }) => name === LEDGER_JOB_TABLE)!.since;

/** Refuses a file that is no staging file or that was damaged, and brings an older one to the schema of today. */
export async function initializeRestoreStaging(db: SqliteConnection): Promise<void> {
  const version = await readPragma(db, 'user_version', 0);
  await checkTables(db, version);
  // Has to stay outside the transaction, in which SQLite cannot change the journal mode and
  // ignores the switch for foreign keys.
  await db.exec('PRAGMA journal_mode = DELETE; PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON');
  await limitSize(db);
  await runAtomicTransaction(db, 'restore_staging_schema', () => upgradeSchema(db, version));
}

async function checkTables(db: SqliteConnection, version: number): Promise<void> {
  // One more than can be known. A single surplus table is enough to refuse the file, however many
  // it has.
  const most = STAGING_TABLES.length + RESTORE_LEDGER_TABLES.length + 1;
  // The underscore is escaped because LIKE would otherwise let it match any character.
  const found = await db.all<{ name: string }>(
    `SELECT name FROM sqlite_master WHERE type = 'table' AND name NOT LIKE 'sqlite~_%' ESCAPE '~' LIMIT ${most}`,
  );
  const tables = found.map(({ name }) => name);
  const mayHoldLedger = version >= LEDGER_SINCE && version <= STAGING_VERSION && tables.includes(LEDGER_JOB_TABLE);
  const known = [...STAGING_TABLES.map(({ name }) => name), ...(mayHoldLedger ? RESTORE_LEDGER_TABLES : [])];
  // Asked before the version, so a foreign database is named as such whatever version it carries.
  demand(
    tables.every((name) => known.includes(name)),
    'recovery_restore_not_staging_database',
  );
  demand(version >= 0 && version <= STAGING_VERSION, 'recovery_restore_schema_unsupported');

  const expected = STAGING_TABLES.filter(({ since }) => since <= version).map(({ name }) => name);
  // The tables of the ledger are there as a whole or not at all; some of them alone make the
  // counts below differ.
  if (mayHoldLedger && (await checkInactiveLedgerSchema(db, tables))) expected.push(...RESTORE_LEDGER_TABLES);
  demand(tables.length === expected.length && expected.every((name) => tables.includes(name)), INCOMPLETE);
}

/** With a cipher the engine answers some numbers as texts, and the page size under a name of its own. */
async function readPragma(db: SqliteConnection, name: string, otherwise: number): Promise<number> {
  const row = await db.first<Record<string, unknown>>(`PRAGMA ${name}`);
  const value = row?.[name] ?? row?.[`cipher_${name}`];
  if (typeof value === 'string' && /^\d+$/.test(value)) return Number(value);
  return typeof value === 'number' ? value : otherwise;
}

async function limitSize(db: SqliteConnection): Promise<void> {
  const pageSize = await readPragma(db, 'page_size', 0);
  // A page size is a power of two: 4,096 gives exactly 12, while 5,000 gives a fraction and is
  // refused.
  const isPageSize = pageSize >= 512 && pageSize <= 65_536 && Number.isInteger(Math.log2(pageSize));
  demand(isPageSize, 'recovery_restore_storage_unknown');
  // With pages of 4,096 bytes this allows 32,768 of them.
  const pages = Math.floor(RESTORE_STAGING_LIMIT / pageSize);
  // The engine keeps a larger count when the file has outgrown this one.
  const answer = await db.first<Record<string, unknown>>(`PRAGMA max_page_count = ${pages}`);
  demand(Number(answer?.max_page_count) === pages, 'recovery_restore_storage_limit');
}

async function upgradeSchema(db: SqliteConnection, from: number): Promise<void> {
  for (const { name, columns } of STAGING_TABLES) {
    await db.exec(`CREATE TABLE IF NOT EXISTS ${name} (\n  ${columns}\n)`);
  }
  for (const statement of STAGING_INDEXES) await db.exec(statement);
  for (const { table, column, definition, since } of ADDED_COLUMNS) {
    // Tables created just now have the column already, so this adds it only to those of an older
    // file.
    if (await db.first('SELECT 1 FROM pragma_table_info(?) WHERE name = ?', [table, column])) continue;
    // If a column came with version 7, a file of version 6 gets it, but one that claims version 7
    // and lacks it is damaged.
    demand(from < since, INCOMPLETE);
    await db.exec(`ALTER TABLE ${table} ADD COLUMN ${column} ${definition}`);
  }
  // A new file has version 0 and just got its tables in their present form, so it skips this.
  if (from > 0 && from < STAGING_VERSION) {
    for (const statement of ADMIT_REVIEWED_RECEIPTS) await db.exec(statement);
  }
  await db.exec(BOUNDARY_INDEX);
  // Written in the same transaction, so a failed upgrade keeps the old version and is tried again
  // from there.
  await db.exec(`PRAGMA user_version = ${STAGING_VERSION}`);
}
