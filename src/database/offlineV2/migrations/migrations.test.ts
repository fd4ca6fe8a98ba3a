import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { SqliteConnection } from '#platform/sqlite';
import { newTemporaryPhoneFolder } from '../../../platform/node/phoneFolder';
import { storageOf } from '../../../platform/node/storageOf';
import { OfflineV2SqliteClient } from '../client';
import { openFreshLedger } from '../testing/freshLedger';
import { provenOwner, readUnsentWork, writeLedger } from '../testing/oldLedgers';
import { assertMigrationChainIsContinuous, getMigrationPlan, getRollbackPlan, OFFLINE_V2_MIGRATIONS } from '.';

const fixture = (version: number) => readFileSync(join(__dirname, `fixtures/v${version}.sql`), 'utf8');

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
  const columns = await db.all(`SELECT t.name AS "table", c.name, c.type, c.dflt_value, c.pk,
      CASE c.name WHEN 'company_id' THEN NULL ELSE c."notnull" END AS required
    FROM sqlite_master AS t JOIN pragma_table_info(t.name) AS c WHERE t.type = 'table' ORDER BY 1, 2`);
  const links = await db.all(`SELECT t.name AS owner, f."table", f."from", f."to"
    FROM sqlite_master AS t JOIN pragma_foreign_key_list(t.name) AS f WHERE t.type = 'table' ORDER BY 1, 2`);
  const others = await db.all<{ name: string; sql: string | null }>(
    "SELECT name, sql FROM sqlite_master WHERE type IN ('index', 'trigger') ORDER BY name",
  );
  return { columns, links, others: others.map(({ name, sql }) => [name, sql?.replace(/\s+/g, ' ')]) };
}

test.each([10, 19, 25, 30])(
  'a ledger of schema %i ends with the schema of a new file and all of its work',
  async (version) => {
    const fresh = await openLedger(null);
    const old = await openLedger(fixture(version));
    expect(await describeSchema(old.db)).toEqual(await describeSchema(fresh.db));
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
    expect(
      await old.db.all(
        'SELECT company_id, mock_state, archive_state FROM location_activity_samples_v2 ORDER BY sample_key',
      ),
    ).toEqual([
      { company_id: 'company_1', mock_state: 'unknown', archive_state: 'unassigned' },
      { company_id: 'company_1', mock_state: 'mocked', archive_state: 'unassigned' },
    ]);
    expect(await old.db.all('SELECT * FROM tenant_scope_quarantine_v1')).toEqual([]);
    await Promise.all([fresh.client.destroy(), old.client.destroy()]);
  },
);

test('the ledgers that other tests use are like those of a new installation', async () => {
  const [fresh, quick] = [await openLedger(null), await openFreshLedger()];
  expect(await describeSchema(quick)).toEqual(await describeSchema(fresh.db));
  await Promise.all([fresh.client.destroy(), quick.close()]);
});

test('step 20 gives rows the one company their links name and sets aside what it cannot tell', async () => {
  const session = (
    id: string,
    company: string,
    worker = id,
  ) => `INSERT INTO sessions (session_id, worker_id, project_id,
    project_name, check_in_ts, status, created_at, updated_at, company_id)
    VALUES ('${id}', '${worker}', 'p', 'P', 1, 'closed_local', 1, 1, '${company}');`;
  const entry = (id: string, sessionId: string, company: string) => `INSERT INTO time_entries_v2 (entry_id, session_id,
    worker_id, project_id, project_name, date_key, check_in_ts, check_out_ts, status, operation_id, idempotency_key,
    fallback_step, needs_review, sync_state, created_at, updated_at, company_id)
    VALUES ('${id}', '${sessionId}', 'w', 'p', 'P', '2025-03-05', 1, 2, 'pending', 'op_${id}', 'key_${id}', 'A', 0,
    'pending', 1, 1, '${company}');`;
  const sample = (key: string, entryId: string) => `INSERT INTO location_activity_samples_v2 (sample_key, sample_id,
    worker_id, time_entry_id, timestamp, created_at, updated_at) VALUES ('${key}', 'shared', 'w', '${entryId}', 1, 1, 1);`;
  const stream = (id: string, company: string) => `INSERT INTO gps_archive_streams_v1 (stream_id, worker_id, status,
    next_sequence, next_ordinal, protocol_version, created_at, updated_at) VALUES ('${id}', 'w', 'current', 0, 0, 1, 1, 1);
    INSERT INTO location_activity_samples_v2 (sample_key, sample_id, worker_id, time_entry_id, timestamp, created_at,
    updated_at, archive_stream_id) VALUES ('of_${id}', 'of_${id}', 'w', 'e_${company}', 1, 1, 1, '${id}');`;
  const { db, client } = await openLedger(
    [
      fixture(19),
      session('s_A', 'A') + entry('e_A', 's_A', 'A'),
      session('s_B', 'B') + entry('e_B', 's_B', 'B'),
      session('s_torn', 'A') + entry('e_torn', 's_torn', 'B'),
      sample('sample_1', 'e_A') + sample('sample_2', 'e_B') + stream('stream_A', 'A') + stream('stream_B', 'B'),
      "INSERT INTO gps_archive_close_requests_v1 (worker_id, day_key, reason, requested_at) VALUES ('w', '2025-03-05', 'checkout', 1);",
      "INSERT INTO native_checkout_claims_v2 (claim_key, worker_id, project_id, claim_owner, claim_state, claimed_at, updated_at) VALUES ('lost', 'w', 'p', 'o', 'claimed', 1, 1);",
      "INSERT INTO authority_convergence_runs_v1 (run_id, worker_id, target_fingerprint, repair_mode, lease_owner, status, \"trigger\", started_at, heartbeat_at, outcome) VALUES ('lost', 'nobody', 't', 'r', 'o', 'active', 't', 1, 1, 'kept');",
    ].join('\n'),
  );
  const setAside = await db.all<{ row: string; reason: string; at: number }>(
    `SELECT source_table || ' ' || row_key AS row, reason, quarantined_at % 1000 AS at
      FROM tenant_scope_quarantine_v1 ORDER BY reason, row`,
  );
  expect(setAside).toEqual(
    [
      ['sessions s_torn', 'company_scope_conflict'],
      ['time_entries_v2 e_torn', 'company_scope_conflict'],
      ['authority_convergence_runs_v1 lost', 'company_scope_unprovable'],
      ['gps_archive_close_requests_v1 w:2025-03-05', 'company_scope_unprovable'],
      ['location_activity_samples_v2 sample_1', 'company_scope_unprovable'],
      ['location_activity_samples_v2 sample_2', 'company_scope_unprovable'],
      ['native_checkout_claims_v2 lost', 'company_scope_unprovable'],
    ].map(([row, reason]) => ({ row, reason, at: 0 })),
  );
  expect(await db.all('SELECT stream_id, company_id FROM gps_archive_streams_v1 ORDER BY 1')).toEqual([
    { stream_id: 'stream_1', company_id: 'company_1' },
    { stream_id: 'stream_A', company_id: 'A' },
    { stream_id: 'stream_B', company_id: 'B' },
  ]);
  expect(
    await db.first("SELECT status, needs_review, sync_state FROM time_entries_v2 WHERE entry_id = 'e_torn'"),
  ).toEqual({ status: 'pending_review', needs_review: 1, sync_state: 'failed' });
  expect(
    await db.first("SELECT status, outcome, error_code FROM authority_convergence_runs_v1 WHERE run_id = 'lost'"),
  ).toEqual({ status: 'abandoned', outcome: 'kept', error_code: 'tenant_scope_unprovable' });
  expect(await db.all('SELECT day_key FROM gps_archive_close_requests_v1')).toEqual([{ day_key: '2025-03-03' }]);
  expect(await db.all('SELECT day_key FROM gps_archive_close_requests_v1_legacy_v22')).toHaveLength(2);
  await client.destroy();
});

test('plans run one way or the other, and refuse what would lose data', () => {
  const versions = (steps: { toVersion: number }[]) => steps.map((step) => step.toVersion);
  expect(versions(getMigrationPlan(0))).toEqual(Array.from({ length: 31 }, (_, index) => index + 1));
  expect(versions(getMigrationPlan(19, 20))).toEqual([20]);
  expect(versions(getRollbackPlan(25, 20))).toEqual([25, 24, 23, 22, 21]);
  expect(getMigrationPlan(31)).toEqual([]);
  expect(() => getMigrationPlan(-1)).toThrow('Invalid schema version: -1');
  expect(() => getMigrationPlan(32)).toThrow('Use getRollbackPlan for reverse migration (current=32, target=31)');
  expect(() => getRollbackPlan(26, 25)).toThrow('schema 26 or newer; interrupted visits cannot be downgraded.');
  expect(() => getRollbackPlan(31, 0)).toThrow('schema 31 or newer');
  expect(() => getRollbackPlan(5, 6)).toThrow('Rollback target must be <= current (current=5, target=6)');
  expect(() => assertMigrationChainIsContinuous(30)).toThrow('Schema version mismatch. target=30, lastMigration=31');
  const withoutStep17 = OFFLINE_V2_MIGRATIONS.filter((step) => step.toVersion !== 17);
  expect(() => assertMigrationChainIsContinuous(31, withoutStep17)).toThrow('gap detected at version 17');
});
