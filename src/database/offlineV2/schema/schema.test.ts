/*
 * Checks the schema on a SQLite ledger opened anew for each test: which rows it refuses, whether
 * its base statements can be repeated, and what the capture triggers write. The helpers insert
 * rows that are complete by default, so a test names just the columns it is about. As the triggers
 * do the logging, the tests write to the source tables and then read the log of one project.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { openFreshLedger } from '../testing/freshLedger';
import { getBaseSchemaStatements } from '.';

let ledger: SqliteConnection;

/**
 * Table and column names go into the SQL as they are, and the values are bound. Object.keys and
 * Object.values share one order, which keeps each value with its column.
 */
async function insert(table: string, row: Record<string, SqlValue>): Promise<void> {
  const names = Object.keys(row);
  await ledger.run(
    `INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map(() => '?').join(', ')})`,
    Object.values(row),
  );
}

const owner = { company_id: 'c1', worker_id: 'w1' };
const site = { ...owner, project_id: 'p1', project_name: 'Bloc A' };
const times = { created_at: 1, updated_at: 1 };
const session = (id: string, more = {}) =>
  insert('sessions', { session_id: id, ...site, check_in_ts: 1, status: 'active_local', ...times, ...more });
/**
 * Without a check_out_ts the entry counts as open. Both keys come from the id, so two entries
 * clash on them only if a test asks for it.
 */
const entry = (id: string, more = {}) =>
  insert('time_entries_v2', {
    ...{ entry_id: id, session_id: 's1', ...site, date_key: '2025-03-01', check_in_ts: 1, status: 'pending' },
    ...{ operation_id: `op_${id}`, idempotency_key: `key_${id}`, fallback_step: 'A', needs_review: 0 },
    ...{ sync_state: 'pending', ...times, ...more },
  });
const outbox = (id: string, more = {}) =>
  insert('outbox_v2', {
    ...{ outbox_id: id, operation_id: `op_${id}`, idempotency_key: `key_${id}`, ...owner, project_id: 'p1' },
    ...{ entry_id: 'e1', session_id: 's1', event_type: 'checkin_create', payload_json: '{}', state: 'pending' },
    ...{ retry_count: 0, ...times, ...more },
  });
const claim = (id: string, more = {}) =>
  insert('native_checkout_claims_v2', {
    ...{ claim_key: id, ...owner, project_id: 'p1', claim_owner: 'o', claim_state: 'claimed', claimed_at: 1 },
    ...{ updated_at: 1, ...more },
  });

async function changes(projectId = 'p1') {
  const rows = await ledger.all<{ sequence: number; change: string; record_json: string }>(
    `SELECT sequence, source_table || ' ' || record_id || ' ' || change_kind AS change, record_json
      FROM recovery_export_changes_v1 WHERE project_id = ? ORDER BY sequence`,
    [projectId],
  );
  return rows;
}

beforeEach(async () => {
  ledger = await openFreshLedger();
});
afterEach(() => ledger.close());

test('the ledger refuses what would give a worker two presents, or a row no owner', async () => {
  await session('s1');
  await entry('e1');
  // s1 is still active, so the same worker cannot have a second session; with another company, the
  // next insert passes.
  await expect(session('s2')).rejects.toThrow('sessions.company_id, sessions.worker_id');
  await session('s2', { company_id: 'c2' });
  await expect(entry('e2')).rejects.toThrow('UNIQUE');
  // An interrupted entry gives up its place as the open one, so e2 goes in although e1 has no
  // check-out.
  await ledger.run("UPDATE time_entries_v2 SET operational_state = 'interrupted' WHERE entry_id = 'e1'");
  await entry('e2');
  // With a check-out time this is no second open entry, so the repeated key is what refuses it. In
  // the same way e3 fails on its missing session alone.
  await expect(entry('e1b', { operation_id: 'op_e1', idempotency_key: 'key_e1', check_out_ts: 2 })).rejects.toThrow(
    'time_entries_v2.idempotency_key',
  );
  await expect(entry('e3', { session_id: 'none', check_out_ts: 2 })).rejects.toThrow('FOREIGN KEY');
  await expect(ledger.run("DELETE FROM sessions WHERE session_id = 's1'")).rejects.toThrow('FOREIGN KEY');
  await expect(claim('k1', { company_id: '   ' })).rejects.toThrow('company_id_required:native_checkout_claims_v2');
  // k1 and k2 both lack a native_transition_id. Nulls are distinct to a unique index in SQLite, so
  // just the second 't' is refused.
  await claim('k1');
  await claim('k2');
  await claim('k3', { native_transition_id: 't' });
  await expect(claim('k4', { native_transition_id: 't' })).rejects.toThrow('UNIQUE');
});

test('running the base schema again changes nothing', async () => {
  // sqlite_master keeps the text of each CREATE, so a changed definition would show up here, not
  // just an added object.
  const objects = () => ledger.all('SELECT type, name, sql FROM sqlite_master ORDER BY type, name');
  const before = await objects();
  for (const statement of getBaseSchemaStatements()) await ledger.exec(statement);
  expect(await objects()).toEqual(before);
});

test('the change log holds what a recovery needs, numbered without gaps, and nothing of the sending', async () => {
  // The blank project leaves this session out of the log, as the last expectation shows. Its
  // closed status lets s1 be active beside it.
  await session('s0', { project_id: '  ', status: 'closed_local' });
  await session('s1');
  await entry('e1');
  await outbox('o1');
  // This update and the next leave the record at 'pending' with a null error code, so neither is
  // logged. The third one brings 'done', which is kept, and makes row 4.
  await ledger.run("UPDATE outbox_v2 SET state = 'processing', retry_count = 3, updated_at = 9");
  await ledger.run("UPDATE outbox_v2 SET state = 'retrying', last_error_code = 'offline', next_retry_at = 99");
  await ledger.run("UPDATE outbox_v2 SET state = 'done'");
  await claim('k1');
  // 'conflict' is not among the closed claim states and still reads 'unresolved', and claim_owner
  // is not exported, so no row is added.
  await ledger.run("UPDATE native_checkout_claims_v2 SET claim_state = 'conflict', claim_owner = 'x'");
  // One update makes two log rows: the tombstone numbered 6 in p1 and the upsert numbered 1 in p2.
  await ledger.run("UPDATE time_entries_v2 SET project_id = 'p2'");
  await ledger.run('DELETE FROM outbox_v2');

  const log = await changes();
  expect(log.map((row) => `${row.sequence} ${row.change}`)).toEqual([
    '1 sessions s1 upsert',
    '2 time_entries_v2 e1 upsert',
    '3 outbox_v2 o1 upsert',
    '4 outbox_v2 o1 upsert',
    '5 native_checkout_claims_v2 k1 upsert',
    '6 time_entries_v2 e1 tombstone',
    '7 outbox_v2 o1 tombstone',
  ]);
  expect(JSON.parse(log[2].record_json)).toMatchObject({ state: 'pending', last_error_code: null });
  expect(JSON.parse(log[3].record_json)).toMatchObject({ state: 'done', last_error_code: null });
  expect(JSON.parse(log[4].record_json)).toMatchObject({ claim_state: 'unresolved' });
  expect((await changes('p2')).map((row) => row.sequence)).toEqual([1]);
  expect(await changes('  ')).toEqual([]);
});

test('replacing a row neither restarts the numbering nor loses a change', async () => {
  await session('s1');
  // The values go in by position, so this list must follow the column order of `sessions`. If the
  // stream were inserted with a conflict rule, REPLACE would override it and reset the counter to
  // 0; the new change would then take number 1 again and overwrite the first.
  await ledger.run(`INSERT OR REPLACE INTO sessions
    SELECT session_id, company_id, worker_id, project_id, 'Bloc B', runtime_candidate_key, runtime_site_name,
      candidate_id, candidate_role, automation_lifecycle_kind, boundary_phase, check_in_ts, check_out_ts, status,
      created_at, updated_at FROM sessions`);
  expect((await changes()).map((row) => row.sequence)).toEqual([1, 2]);
});
