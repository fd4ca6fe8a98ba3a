/*
 * Upgrades ledgers of older schemas and compares the outcome with a new file, whose schema is read
 * once before the tests and shared by them. Most ledgers are opened through the client, as SQL
 * scripts written to a temporary folder. One test calls the upgrade directly on rows of mixed
 * companies, to see which find an owner and which are set aside. The last one checks the plans
 * without a database.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { type SqliteConnection, sqlite } from '#platform/sqlite';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { storageOf } from '@/platform/node/storageOf';
import { OfflineV2SqliteClient } from '../client';
import { upgradeSchema } from '../client/schemaUpgrade';
import { openFreshLedger } from '../testing/freshLedger';
import { provenOwner, readUnsentWork, writeLedger } from '../testing/oldLedgers';
import { assertMigrationChainIsContinuous, getMigrationPlan, getRollbackPlan, OFFLINE_V2_MIGRATIONS } from '.';

const fixture = (version: number) => readFileSync(join(__dirname, `fixtures/v${version}.sql`), 'utf8');

/**
 * The script must be in storage before the client opens it, so that the client finds an old file
 * to upgrade. With null the storage stays empty and the client creates a new ledger.
 */
async function openLedger(script: string | null): Promise<{ db: SqliteConnection; client: OfflineV2SqliteClient }> {
  const storage = storageOf(newTemporaryPhoneFolder());
  if (script) await writeLedger(storage, script);
  const client = new OfflineV2SqliteClient({
    storage: () => storage,
    migratePlaintext: true,
    legacyTenantScopeDependencies: provenOwner,
  });
  return { db: await client.getDb(), client };
}

/** Everything but what an upgrade may not change: the order of columns, and the company columns' own rule. */
async function describeSchema(db: SqliteConnection) {
  // Sorting by table and column name hides the order of columns, which differs because ALTER TABLE
  // puts a new column last.
  const columns = await db.all(`SELECT t.name AS "table", c.name, c.type, c.dflt_value, c.pk,
      CASE c.name WHEN 'company_id' THEN NULL ELSE c."notnull" END AS required
    FROM sqlite_master AS t JOIN pragma_table_info(t.name) AS c WHERE t.type = 'table' ORDER BY 1, 2`);
  const links = await db.all(`SELECT t.name AS owner, f."table", f."from", f."to"
    FROM sqlite_master AS t JOIN pragma_foreign_key_list(t.name) AS f WHERE t.type = 'table' ORDER BY 1, 2`);
  // Indexes that SQLite makes itself for a key have no SQL text, hence the null. Runs of white
  // space are folded below, so only the wording of a statement counts and not its layout.
  const others = await db.all<{ name: string; sql: string | null }>(
    "SELECT name, sql FROM sqlite_master WHERE type IN ('index', 'trigger') ORDER BY name",
  );
  return { columns, links, others: others.map(({ name, sql }) => [name, sql?.replace(/\s+/g, ' ')]) };
}

let newSchema: Awaited<ReturnType<typeof describeSchema>>;

beforeAll(async () => {
  const { db, client } = await openLedger(null);
  newSchema = await describeSchema(db);
  await client.destroy();
});

test.each([10, 19, 25, 30])(
  'a ledger of schema %i ends with the schema of a new file and all of its work',
  async (version) => {
    const old = await openLedger(fixture(version));
    expect(await describeSchema(old.db)).toEqual(newSchema);
    // Only the named fields are compared, but the number and order of the rows must match exactly.
    expect(await readUnsentWork(old.db)).toMatchObject([
      {
        outbox_id: 'outbox_2',
        state: 'retrying',
        company_id: 'company_1',
        entry_id: 'entry_1',
        status: 'closed_local',
      },
      { outbox_id: 'outbox_3', state: 'pending', company_id: 'company_1', entry_id: 'entry_2', status: 'active_local' },
    ]);
    // For ledgers older than 24, these states come from that step: a row without the old mocked
    // flag stays 'unknown', it does not become 'not_mocked'.
    expect(
      await old.db.all(
        'SELECT company_id, mock_state, archive_state FROM location_activity_samples_v2 ORDER BY sample_key',
      ),
    ).toEqual([
      { company_id: 'company_1', mock_state: 'unknown', archive_state: 'unassigned' },
      { company_id: 'company_1', mock_state: 'mocked', archive_state: 'unassigned' },
    ]);
    // Every row here has an owner, so an upgrade that sets even one aside fails.
    expect(await old.db.all('SELECT * FROM tenant_scope_quarantine_v1')).toEqual([]);
    await old.client.destroy();
  },
);

// Guards the shared helper: if its schema drifted, other tests would pass against tables that no
// phone has.
test('the ledgers that other tests use are like those of a new installation', async () => {
  const ledger = await openFreshLedger();
  expect(await describeSchema(ledger)).toEqual(newSchema);
  await ledger.close();
});

/** Rows of a worker who changed companies, in a ledger that nobody vouches for. */
const MIXED_COMPANIES = `
  INSERT INTO sessions (session_id, company_id, worker_id, project_id, project_name, check_in_ts, status, created_at,
      updated_at)
    SELECT column1, column2, 'w', 'p', 'P', 1, 'closed_local', 1, 1 FROM (VALUES
      ('s_a', 'A'), ('s_b', 'B'), ('s_torn', 'A'), ('s_told', NULL), ('s_split', ' '));
  INSERT INTO time_entries_v2 (entry_id, session_id, company_id, worker_id, project_id, project_name, date_key,
      check_in_ts, check_out_ts, status, operation_id, idempotency_key, fallback_step, needs_review, sync_state,
      created_at, updated_at)
    SELECT column1, column2, column3, 'w', 'p', 'P', '2025-03-05', 1, 2, 'pending', 'op_' || column1, column1, 'A', 0,
      'pending', 1, 1 FROM (VALUES
      ('e_a', 's_a', 'A'), ('e_b', 's_b', 'B'), ('e_heir', 's_a', NULL), ('e_torn', 's_torn', 'B'),
      ('e_told', 's_told', 'C'), ('e_split_a', 's_split', 'A'), ('e_split_b', 's_split', 'B'));
  INSERT INTO outbox_v2 (outbox_id, entry_id, session_id, company_id, worker_id, project_id, operation_id,
      idempotency_key, event_type, payload_json, state, retry_count, next_retry_at, created_at, updated_at)
    SELECT column1, column2, column3, column4, 'w', 'p', 'op_' || column1, column1, 'checkin_create', '{}', 'retrying',
      3, 9, 1, 1 FROM (VALUES
      ('o_told', 'e_told', 's_told', NULL), ('o_split', 'e_split_a', 's_split', 'A'), ('o_lost', 'none', 'none', ''));
  INSERT INTO policy_violations_v2 (violation_id, operation_id, worker_id, source, alert_type, severity, title, message,
      created_at, updated_at)
    VALUES ('p_told', 'op_e_told', 'w', 's', 't', 's', 't', 'm', 1, 1), ('p_lost', 'none', 'w', 's', 't', 's', 't', 'm', 1, 1);
  INSERT INTO location_decision_evidence_v2 (evidence_id, operation_id, event_type, created_at, updated_at)
    VALUES ('d_told', 'op_o_told', 'check_in', 1, 1);
  INSERT INTO gps_archive_streams_v1 (stream_id, worker_id, status, next_sequence, next_ordinal, protocol_version,
      created_at, updated_at)
    VALUES ('g_a', 'w', 'current', 0, 0, 1, 1, 1), ('g_b', 'w', 'current', 0, 0, 1, 1, 1),
      ('g_lost', 'w', 'current', 0, 0, 1, 1, 1);
  INSERT INTO gps_archive_live_pulse_v1 (stream_id, last_sent_at, recorded_at, latitude, longitude, updated_at)
    VALUES ('g_a', 1, 1, 44, 26, 1), ('g_lost', 1, 1, 44, 26, 1);
  INSERT INTO location_activity_samples_v2 (sample_key, sample_id, worker_id, time_entry_id, timestamp, created_at,
      updated_at, archive_stream_id)
    VALUES ('k_1', 'shared', 'w', 'e_a', 1, 1, 1, NULL), ('k_2', 'shared', 'w', 'e_b', 1, 1, 1, NULL),
      ('k_a', 'k_a', 'w', 'e_a', 1, 1, 1, 'g_a'), ('k_b', 'k_b', 'w', 'e_b', 1, 1, 1, 'g_b');
  INSERT INTO gps_archive_close_requests_v1 (worker_id, day_key, reason, requested_at)
    VALUES ('w', '2025-03-05', 'checkout', 1);
  INSERT INTO native_checkout_claims_v2 (claim_key, worker_id, project_id, entry_id, claim_owner, claim_state,
      claimed_at, updated_at)
    VALUES ('c_told', 'w', 'p', 'e_told', 'o', 'claimed', 1, 1), ('c_lost', 'w', 'p', NULL, 'o', 'claimed', 1, 1);
  INSERT INTO authority_convergence_runs_v1 (run_id, worker_id, target_fingerprint, repair_mode, lease_owner, status,
      "trigger", started_at, heartbeat_at, outcome)
    VALUES ('r_lost', 'w', 't', 'r', 'o', 'active', 't', 1, 1, 'kept')`;

test('rows get the one company that their links name; the others are set aside and marked', async () => {
  const db = await sqlite.open('mixed.db');
  await db.exec(`BEGIN; ${fixture(19)}; ${MIXED_COMPANIES}; COMMIT`);
  // The callback answers null, so no owner is vouched for and a company can come only from the
  // rows and their links.
  await upgradeSchema(db, 19, async () => null);

  // The time of the mark differs at each run, so only its remainder is compared: it must be a
  // multiple of 1000.
  const setAside = await db.all<{ row: string; reason: string; at: number }>(
    `SELECT row_key AS row, reason, quarantined_at % 1000 AS at FROM tenant_scope_quarantine_v1 ORDER BY reason, row`,
  );
  // A conflict is a row that names one company while its links lead to another: s_torn says A and
  // its entry e_torn says B. Unprovable rows name none and their links give none or several, as
  // s_split with entries of both A and B. g_lost stands twice because a stream and its live pulse
  // share that id.
  expect(setAside).toEqual([
    ...['e_torn', 'o_split', 's_torn'].map((row) => ({ row, reason: 'company_scope_conflict', at: 0 })),
    ...['c_lost', 'g_lost', 'g_lost', 'k_1', 'k_2', 'o_lost', 'p_lost', 'r_lost', 's_split', 'w:2025-03-05'].map(
      (row) => ({ row, reason: 'company_scope_unprovable', at: 0 }),
    ),
  ]);

  // Joins the key, the company and the other columns with single blanks, and shows NULL as '-'. An
  // empty company therefore leaves two blanks in a row and a company of one blank leaves three,
  // which proves that such values were left as they were.
  const rows = async (table: string, key: string, ...columns: string[]) => {
    const values = [key, 'company_id', ...columns].map((column) => `ifnull(${column}, '-')`).join(" || ' ' || ");
    // In GLOB the underscore is an ordinary character, so this takes keys such as 's_a' and passes
    // over the fixture's own rows, such as 'outbox_2'.
    const found = await db.all<{ row: string }>(
      `SELECT ${values} AS row FROM ${table} WHERE ${key} GLOB '?_*' ORDER BY 1`,
    );
    return found.map(({ row }) => row);
  };
  // s_told had no company and takes C from its only entry. s_torn keeps the A it had and is marked
  // for review instead of being moved.
  expect(await rows('sessions', 'session_id', 'status')).toEqual([
    ...['s_a A closed_local', 's_b B closed_local', 's_split   needs_review', 's_told C closed_local'],
    's_torn A needs_review',
  ]);
  // Links also work downwards: e_heir had no company and takes A from session s_a. The two entries
  // of s_split each name their own company, so they stay untouched although their session is set
  // aside.
  expect(await rows('time_entries_v2', 'entry_id', 'status', 'needs_review', 'sync_state')).toEqual([
    ...['e_a A pending 0 pending', 'e_b B pending 0 pending', 'e_heir A pending 0 pending'],
    ...['e_split_a A pending 0 pending', 'e_split_b B pending 0 pending', 'e_told C pending 0 pending'],
    'e_torn B pending_review 1 failed',
  ]);
  // o_told takes C and goes on retrying. Rows set aside change state and error code but keep their
  // retry count and time of update, so the history of the attempts survives.
  expect(await rows('outbox_v2', 'outbox_id', 'state', 'last_error_code', 'retry_count', 'updated_at')).toEqual([
    'o_lost  dead_letter tenant_scope_unprovable 3 1',
    'o_split A dead_letter tenant_scope_unprovable 3 1',
    'o_told C retrying - 3 1',
  ]);
  // The outbox rows are marked where they stand; no copy goes to the separate dead letter table.
  expect(await db.all('SELECT * FROM dead_letter_v2')).toEqual([]);
  // These rows have no entry id and are matched by operation: 'op_e_told' is the operation of
  // entry e_told, while 'none' belongs to nothing.
  expect(await rows('policy_violations_v2', 'violation_id')).toEqual(['p_lost -', 'p_told C']);
  // This link has two stages: the evidence names the operation of o_told, which had no company
  // itself and got C from its entry. Evidence looked up before the outbox was settled would find
  // nothing.
  expect(await rows('location_decision_evidence_v2', 'evidence_id')).toEqual(['d_told C']);
  // k_1 and k_2 share one sample id but belong to entries of A and B, so neither gets a company.
  // k_a and k_b have ids of their own and follow their entries.
  expect(await rows('location_activity_samples_v2', 'sample_key', 'archive_state')).toEqual([
    ...['k_1 - tenant_quarantined', 'k_2 - tenant_quarantined', 'k_a A unassigned', 'k_b B unassigned'],
  ]);
  // A stream is placed through its samples: k_a lies in g_a and belongs to an entry of A. No
  // sample points to g_lost.
  expect(await rows('gps_archive_streams_v1', 'stream_id', 'status')).toEqual([
    ...['g_a A current', 'g_b B current', 'g_lost - tenant_quarantined'],
  ]);
  expect(await rows('gps_archive_live_pulse_v1', 'stream_id')).toEqual(['g_a A', 'g_lost -']);
  // The last column tells whether the time of update moved from 1: it does for the abandoned claim
  // and not for the one that found its company.
  expect(await rows('native_checkout_claims_v2', 'claim_key', 'claim_state', 'updated_at > 1')).toEqual([
    ...['c_lost - abandoned 1', 'c_told C claimed 0'],
  ]);
  // The earlier outcome stays, and the reason goes to the error code.
  expect(await rows('authority_convergence_runs_v1', 'run_id', 'status', 'outcome', 'error_code')).toEqual([
    'r_lost - abandoned kept tenant_scope_unprovable',
  ]);
  // The seeded request for 2025-03-05 names a worker but no company, so it leaves the live table.
  // The legacy table keeps both requests.
  expect(await db.all('SELECT day_key FROM gps_archive_close_requests_v1')).toEqual([{ day_key: '2025-03-03' }]);
  expect(await db.all('SELECT day_key FROM gps_archive_close_requests_v1_legacy_v22')).toHaveLength(2);

  // A row without a company must still accept a change of state, or it could not be resolved
  // later. Writing a blank company over a good one is refused.
  await db.exec("UPDATE outbox_v2 SET state = 'resolved_by_review' WHERE outbox_id = 'o_lost'");
  await expect(db.exec("UPDATE sessions SET company_id = '  ' WHERE session_id = 's_a'")).rejects.toThrow(
    'company_id_required:sessions',
  );
  await db.close();
});

test('plans run one way or the other, and refuse what would lose data', () => {
  const versions = (steps: { toVersion: number }[]) => steps.map((step) => step.toVersion);
  expect(versions(getMigrationPlan(0))).toEqual(Array.from({ length: 31 }, (_, index) => index + 1));
  expect(versions(getMigrationPlan(19, 20))).toEqual([20]);
  // Going back undoes the newest step first, since a later step may build on an earlier one.
  expect(versions(getRollbackPlan(25, 20))).toEqual([25, 24, 23, 22, 21]);
  expect(getMigrationPlan(31)).toEqual([]);
  expect(() => getMigrationPlan(-1)).toThrow('Invalid schema version: -1');
  expect(() => getMigrationPlan(32)).toThrow('Use getRollbackPlan for reverse migration (current=32, target=31)');
  expect(() => getRollbackPlan(26, 25)).toThrow('schema 26 or newer; interrupted visits cannot be downgraded.');
  expect(() => getRollbackPlan(31, 0)).toThrow('schema 31 or newer');
  expect(() => getRollbackPlan(5, 6)).toThrow('Rollback target must be <= current (current=5, target=6)');
  expect(() => assertMigrationChainIsContinuous(30)).toThrow('Schema version mismatch. target=30, lastMigration=31');
  // The target agrees with the highest version here, so only the check for gaps can catch the
  // missing step.
  const withoutStep17 = OFFLINE_V2_MIGRATIONS.filter((step) => step.toVersion !== 17);
  expect(() => assertMigrationChainIsContinuous(31, withoutStep17)).toThrow('gap detected at version 17');
});
