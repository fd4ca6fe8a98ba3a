/*
 * Fills a fresh ledger with synthetic rows for the benches. Recursive queries make the rows inside
 * SQLite, so tens of thousands of them cost a few statements. openLedgerWith opens the ledger and
 * hands it to addVisits, which writes a session, a time entry and two outbox rows for each visit;
 * addPoints adds location samples to a ledger that is already open. The caller owns the connection
 * and has to close it.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { openFreshLedger } from '@/database/offlineV2/testing/freshLedger';
import { RAW_RETENTION_MS } from '@/utils/rawRetention';

export const OWNER = { companyId: 'company', workerId: 'worker', projectId: 'site' };

export const HOUR = 3_600_000;
/**
 * Visits start 24 / 4 = 6 hours apart and last two hours, which leaves four hours between them.
 * Above 12 a day they would overlap.
 */
export const VISITS_A_DAY = 4;

interface Visits {
  owner?: typeof OWNER;
  /** The backend has accepted them. */
  areSent?: boolean;
}

/** A ledger with this many closed visits of one worker. */
export async function openLedgerWith(visits: number, options: Visits = {}): Promise<SqliteConnection> {
  const ledger = await openFreshLedger();
  await addVisits(ledger, visits, options);
  return ledger;
}

/** As the application names them: any other name costs it a new one in each place that tells of the operation. */
const operationId = (kind: string) => `printf('op_check${kind}_%013d_%08d', n, n)`;

/** The latest is today's; each has its two operations. */
export async function addVisits(
  ledger: SqliteConnection,
  visits: number,
  { owner = OWNER, areSent = true }: Visits = {},
): Promise<void> {
  // The values are SQL expressions, evaluated for each row of the recursive query, where n is the
  // visit's number and at its check-in time. Text therefore carries its own quotes.
  const common = {
    company_id: `'${owner.companyId}'`,
    worker_id: `'${owner.workerId}'`,
    project_id: `'${owner.projectId}'`,
    session_id: "'session_' || n",
    created_at: 'at',
    updated_at: 'at',
  };
  const visit = { ...common, project_name: "'Site'", check_in_ts: 'at', check_out_ts: `at + 2 * ${HOUR}` };
  // Both operations of a visit share its entry_id and session_id; the kind keeps their own keys
  // apart. For n = 7 the check-in gets the operation_id op_checkin_0000000000007_00000007, the
  // same as in its time entry.
  const operation = (kind: string, event: string) => ({
    ...common,
    outbox_id: `'outbox_${kind}_' || n`,
    operation_id: operationId(kind),
    idempotency_key: `'${kind}_' || n`,
    entry_id: "'entry_' || n",
    session_generation: '1',
    event_type: `'${event}'`,
    payload_json: `json_object('project_id', '${owner.projectId}', 'check_in', at, 'source', 'mobile')`,
    state: areSent ? "'done'" : "'pending'",
    retry_count: '0',
    server_receipt_status: areSent ? "'applied'" : 'NULL',
    payload_hash: areSent ? "'fnv1a32:00000000'" : 'NULL',
  });
  const rows: [table: string, row: Record<string, string>][] = [
    ['sessions', { ...visit, status: "'closed_local'" }],
    [
      'time_entries_v2',
      {
        ...visit,
        entry_id: "'entry_' || n",
        server_entry_id: areSent ? "'server_' || n" : 'NULL',
        date_key: "date(at / 1000, 'unixepoch')",
        hours_worked: '2',
        operational_state: "'closed'",
        status: areSent ? "'synced'" : "'pending'",
        sync_state: areSent ? "'synced'" : "'pending'",
        operation_id: operationId('in'),
        idempotency_key: "'in_' || n",
        fallback_step: "'A'",
        needs_review: '0',
      },
    ],
    ['outbox_v2', operation('in', 'checkin_create')],
    ['outbox_v2', operation('out', 'checkout_update')],
  ];
  // One transaction around the four inserts spares a commit for each.
  await ledger.exec('BEGIN');
  for (const [table, row] of rows) {
    // The keys and values of a row come out in the same order, so each expression lands in its
    // column. The first parameter is the newest check-in, six hours ago, and each further visit
    // starts six hours earlier: n = 2 is twelve hours ago.
    await ledger.run(
      `INSERT INTO ${table} (${Object.keys(row).join(', ')})
        WITH RECURSIVE visit (n, at) AS (
          SELECT 1, ? UNION ALL SELECT n + 1, at - ${(24 * HOUR) / VISITS_A_DAY} FROM visit WHERE n < ?)
        SELECT ${Object.values(row).join(', ')} FROM visit`,
      [Date.now() - 6 * HOUR, visits],
    );
  }
  await ledger.exec('COMMIT');
}

/** GPS points of authorised hours that wait to be archived. */
export async function addPoints(
  ledger: SqliteConnection,
  { companyId, workerId, projectId }: typeof OWNER,
  { count, everyMs, firstAt }: { count: number; everyMs: number; firstAt: number },
): Promise<void> {
  // Keys are made from the time alone, so they repeat if everyMs is zero or if two calls on one
  // ledger share a time. With firstAt 5000, everyMs 1000 and count 3 the points lie at 5000, 6000
  // and 7000.
  await ledger.run(
    `INSERT INTO location_activity_samples_v2 (sample_key, sample_id, company_id, worker_id, project_id, timestamp,
        latitude, longitude, accuracy, synced_activity, created_at, updated_at, raw_retention_version,
        raw_capture_time_trust, raw_captured_at_utc, raw_expires_at_utc)
      WITH RECURSIVE point (n, at) AS (SELECT 1, ? UNION ALL SELECT n + 1, at + ${everyMs} FROM point WHERE n < ?)
      SELECT 'key_' || at, 'sample_' || at, ?, ?, ?, at, 44.4 + n % 97 / 1e5, 26.1, 8, 1, at, at, 1,
        'trusted_server_anchor', at, at + ${RAW_RETENTION_MS} FROM point`,
    [firstAt, count, companyId, workerId, projectId],
  );
}
