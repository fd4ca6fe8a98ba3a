/*
 * Tries the staging database on real files: how it is created, upgraded or refused, how it treats
 * a candidate ledger inside it, and how its client opens it. Each test starts with an empty keyed
 * file. The schema tests build an older or altered file, run the initialization through outcomeOf,
 * and compare the version and the shape of the file before and after.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type SqliteConnection, sqlite } from '#platform/sqlite';
import { MobileAgentV1EncryptedDatabaseOpener } from '@/database/encryptedDatabaseOpener';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { storageOf } from '@/platform/node/storageOf';
import { nativeMaterializedRowCounts, RESTORE_LEDGER_TABLES } from './candidateLedger';
import { createRestoreStagingClient, RESTORE_STAGING_ENCRYPTION_PROFILE } from './client';
import { RESTORE_ATTENDANCE_RESERVE } from './limits';
import { initializeRestoreStaging } from './schema';
import { STAGING_TABLES } from './tables';

/**
 * afterEach closes whatever connection this holds, so a test that puts another one here must close
 * the former itself.
 */
let db: SqliteConnection;
let opened = 0;

beforeEach(async () => {
  // A new number for each test gives it a new file name, so no test meets the tables of the one
  // before.
  opened += 1;
  db = await sqlite.open(`staging_test_${opened}.db`);
  await db.applyKey('5a'.repeat(32));
});
afterEach(() => db.close());

/** The tables as a version of the schema had them. */
async function writeVersion(version: number): Promise<void> {
  // The version decides only which tables exist: with 8, a table whose since is 9 is left out. The
  // columns come from the list as it stands.
  for (const { name, columns, since } of STAGING_TABLES) {
    if (since <= version) await db.exec(`CREATE TABLE ${name} (${columns})`);
  }
  await db.exec(`PRAGMA user_version = ${version}`);
}

const version = async () => (await db.first<{ user_version: number }>('PRAGMA user_version'))!.user_version;
/**
 * Success gives a number and failure a message, so a test can tell them apart by type. The second
 * handler covers the initialization only; a failure to read the version still rejects.
 */
const outcomeOf = () => initializeRestoreStaging(db).then(version, (error: Error) => error.message);
/**
 * SQLite's own objects are left out, and sorting by name makes the order of creation irrelevant.
 * Columns are not compared, only names and types.
 */
const shape = () => db.all("SELECT name, type FROM sqlite_master WHERE name NOT LIKE 'sqlite_%' ORDER BY 1");

test('a new file gets the whole schema and its limit, and an older one becomes alike without losing a verdict', async () => {
  expect(await outcomeOf()).toBe(11);
  const limit = await db.first<Record<string, number>>('PRAGMA max_page_count');
  const size = await db.first<Record<string, number>>('PRAGMA page_size');
  expect(Number(Object.values(limit!)[0]) * Number(Object.values(size!)[0])).toBe(128 * 1024 * 1024);
  const whole = await shape();
  expect(whole).toHaveLength(16 + 8);
  expect(await outcomeOf()).toBe(11);
  await db.close();

  db = await sqlite.open(`staging_test_${opened}_old.db`);
  await writeVersion(8);
  // Without a column list the insert must fill every column of the old table. The 7 comes back as
  // checked_at, while boundary_generation was not given and must read 0 after the upgrade.
  await db.exec(
    `INSERT INTO restore_candidate_receipts_v1 VALUES ('r', 'o', 'op', 'e', 'f', 'pending', '{}', NULL, 7)`,
  );
  expect(await outcomeOf()).toBe(11);
  expect(await shape()).toEqual(whole);
  expect(await db.all('SELECT outbox_id, checked_at, boundary_generation FROM restore_candidate_receipts_v1')).toEqual([
    { outbox_id: 'o', checked_at: 7, boundary_generation: 0 },
  ]);
});

test.each([
  [4, '', 11],
  [0, 'CREATE TABLE restore_jobs_v1 (restore_id)', 'recovery_restore_schema_incomplete'],
  [4, 'DROP TABLE restore_links_v1', 'recovery_restore_schema_incomplete'],
  // Version 9 has columns that this file lacks.
  [9, '', 'recovery_restore_schema_incomplete'],
  [4, 'CREATE TABLE sessions (id)', 'recovery_restore_not_staging_database'],
  [12, '', 'recovery_restore_schema_unsupported'],
  [8, 'CREATE TABLE sessions (id)', 'recovery_restore_candidate_orphaned'],
])('a file of version %i after "%s" ends in %s', async (from, change, outcome) => {
  await writeVersion(from);
  await db.exec(change);
  // Taken after the change, so that a refusal is compared with the file as the initialization
  // found it. A refused file must keep both its version and its tables.
  const before = await shape();
  expect(await outcomeOf()).toEqual(typeof outcome === 'string' ? expect.stringContaining(outcome) : outcome);
  if (typeof outcome === 'string') expect([await version(), await shape()]).toEqual([from, before]);
});

test('a candidate ledger is brought to the schema of today, and one that contradicts its job is refused', async () => {
  // The parameter is the ledger version that the job claims. Against a ledger of version 30, 29 is
  // refused; 30 is accepted, and then job and ledger both move to 31.
  const job = (schema: number) =>
    `INSERT INTO restore_ledger_job_v1 VALUES (1, '{}', 'copying', 0, '', 0, 0, 0, 0, 0, 0, '[0,0,0,0]', ${schema}, 1)`;
  await initializeRestoreStaging(db);
  await db.exec(readFileSync(join(__dirname, '../../../database/offlineV2/migrations/fixtures/v30.sql'), 'utf8'));
  await db.exec(job(29));
  expect(await outcomeOf()).toContain('recovery_restore_candidate_schema');
  await db.exec('UPDATE restore_ledger_job_v1 SET ledger_schema = 30');
  expect(await outcomeOf()).toBe(11);
  const stored = await db.first(
    `SELECT ledger_schema AS job, (SELECT value FROM schema_meta WHERE key = 'schema_version') AS ledger
      FROM restore_ledger_job_v1`,
  );
  expect(stored).toEqual({ job: 31, ledger: '31' });
  expect(RESTORE_LEDGER_TABLES).toHaveLength(23);

  expect(await nativeMaterializedRowCounts(db, 'r')).toEqual([0, 0, 0, 0]);
  await db.exec(`INSERT INTO restore_native_materializations_v1 VALUES
    ('r', 'n', 'p', 0, '{}', 'materialized', NULL, 0, 1, 0, 'op', 's', 'e', 'o', 0, 1, 1, 1, 1)`);
  await expect(nativeMaterializedRowCounts(db, 'r')).rejects.toThrow('native_materialization_state');
});

test('one encrypted file is opened for all callers, once there is room for it', async () => {
  const storage = storageOf(newTemporaryPhoneFolder());
  const opener = new MobileAgentV1EncryptedDatabaseOpener(() => storage, RESTORE_STAGING_ENCRYPTION_PROFILE);
  // One byte short of the reserve plus 1 MiB (1,048,576 bytes). The next byte lets the same client
  // open, so the earlier refusal must not stick.
  let free = RESTORE_ATTENDANCE_RESERVE + 1_048_575;
  const client = createRestoreStagingClient({ opener, availableBytes: () => free });
  await expect(client.getDb()).rejects.toThrow('recovery_restore_storage_reserve');
  free += 1;
  const [one, other] = await Promise.all([client.getDb(), client.getDb()]);
  expect(one).toBe(other);
  // A plain SQLite file begins with the text "SQLite format 3", so other first bytes show that the
  // file was written encrypted.
  expect(readFileSync(one.databasePath).subarray(0, 6).toString()).not.toBe('SQLite');
  await one.close();
});
