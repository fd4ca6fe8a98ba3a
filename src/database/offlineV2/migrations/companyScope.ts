/*
 * Builds the SQL for schema steps 20, 21 and 22, which bring a company into rows that may lack
 * one. Small functions return statement texts, and the first two steps string them together: add
 * the column, fill it from linked rows, list doubtful rows in tenant_scope_quarantine_v1, change
 * the state of such rows, then create company-keyed indexes and triggers. Step 22 rebuilds the
 * close request table. Nothing is executed here. Later statements read what earlier ones wrote, so
 * moving one can change which company a row ends up with.
 */
import { companyTriggerStatements } from '../schema/companyTriggers';
import { GPS_CLOSE_REQUESTS_INDEXES, GPS_CLOSE_REQUESTS_TABLE } from '../schema/evidence';
import { TENANT_SCOPE_QUARANTINE_TABLE } from '../schema/ledger';
import { createIndex, createUniqueIndex } from '../schema/statements';
import { addColumns, dropIndexes, NOTHING_TO_UNDO, type OfflineV2Migration } from './migration';

/**
 * QUARANTINE_NAMES spells this table and the close requests out as literal keys, so a changed name
 * has to be changed there as well.
 */
const SAMPLES = 'location_activity_samples_v2';
const CLOSE_REQUESTS = 'gps_archive_close_requests_v1';
/**
 * Stays in the database after step 22: only requests with a company are copied into the new table,
 * so those without one remain only here.
 */
const LEGACY_CLOSE_REQUESTS = 'gps_archive_close_requests_v1_legacy_v22';

/**
 * strftime gives whole seconds as text, hence the cast; 1700000000 becomes 1700000000000, so the
 * last three digits are always zero.
 */
const NOW_MS = "CAST(strftime('%s', 'now') AS INTEGER) * 1000";

/**
 * This and isPresent give SQL text, not a result. coalesce replaces NULL first, so neither
 * condition is ever NULL and a value meets exactly one of them; SQLite's trim removes spaces only.
 */
const isBlank = (company: string) => `length(trim(coalesce(${company}, ''))) = 0`;
const isPresent = (company: string) => `length(trim(coalesce(${company}, ''))) > 0`;

/**
 * The first three tables have to stay in front: step 11 already gave them company_id, and step 20
 * uses slice(3) to add the column to the others only.
 */
const SCOPED_IN_STEP_20 = [
  'sessions',
  'time_entries_v2',
  'outbox_v2',
  'policy_violations_v2',
  SAMPLES,
  'gps_archive_streams_v1',
  'gps_archive_chunks_v1',
  'gps_archive_live_pulse_v1',
  CLOSE_REQUESTS,
  'location_decision_evidence_v2',
];
const SCOPED_IN_STEP_21 = ['native_checkout_claims_v2', 'authority_convergence_runs_v1'];

/** How a row is named in the quarantine table. */
const QUARANTINE_NAMES: Record<string, { key: string; worker?: true; operation?: true }> = {
  sessions: { key: 'own.session_id', worker: true },
  time_entries_v2: { key: 'own.entry_id', worker: true, operation: true },
  outbox_v2: { key: 'own.outbox_id', worker: true, operation: true },
  policy_violations_v2: { key: 'own.violation_id', worker: true, operation: true },
  location_activity_samples_v2: { key: 'own.sample_key', worker: true, operation: true },
  gps_archive_streams_v1: { key: 'own.stream_id', worker: true },
  gps_archive_chunks_v1: { key: 'own.chunk_id' },
  gps_archive_live_pulse_v1: { key: 'own.stream_id' },
  gps_archive_close_requests_v1: { key: "own.worker_id || ':' || own.day_key", worker: true },
  location_decision_evidence_v2: { key: 'own.evidence_id', operation: true },
  native_checkout_claims_v2: { key: 'own.claim_key', worker: true },
  authority_convergence_runs_v1: { key: 'own.run_id', worker: true },
};

/** Fills blank companies where the candidates, rows of (link, company), name exactly one for the row's link column. */
function fillFromOnlyCandidate(table: string, linkColumn: string, ...candidates: string[]): string {
  // Blank candidates are dropped before counting, so they neither prove nor spoil a company: a
  // link with c1, c1 and NULL yields c1, while c1 and c2 yield nothing. With a single distinct
  // value left, min() merely picks it out of the group. Companies already present are not
  // overwritten, and a row whose link column is NULL matches no candidate.
  return `WITH candidate (link, company) AS (
    ${candidates.join('\n    UNION ALL ')}
  )
  UPDATE ${table} SET company_id = found.company
  FROM (
    SELECT link, min(company) AS company FROM candidate
    WHERE ${isPresent('company')} GROUP BY link HAVING count(DISTINCT company) = 1
  ) AS found
  WHERE found.link = ${table}.${linkColumn} AND ${isBlank(`${table}.company_id`)}`;
}

function linked(table: string, linkColumn: string, other: string, on: string): string {
  // Pairs the row's own key with the company of each partner row. The join is an inner one, so a
  // row without a partner offers no candidate. The condition has to use the aliases own and other.
  return `SELECT own.${linkColumn}, other.company_id FROM ${table} AS own JOIN ${other} AS other ON ${on}`;
}

function setAside(table: string, reason: string, condition: string, join = ''): string {
  // A table without an entry in QUARANTINE_NAMES fails here while the module loads, since the
  // statement lists are built then.
  const { key, worker, operation } = QUARANTINE_NAMES[table];
  // Only the row's name is noted; the row itself stays in its table. A row can qualify more than
  // once, through several partners or statements, and OR IGNORE lets the migration go on when an
  // insert meets a uniqueness conflict.
  return `INSERT OR IGNORE INTO tenant_scope_quarantine_v1
  (source_table, row_key, worker_id, operation_id, reason, quarantined_at)
  SELECT '${table}', ${key}, ${worker ? 'own.worker_id' : 'NULL'}, ${operation ? 'own.operation_id' : 'NULL'},
    '${reason}', ${NOW_MS}
  FROM ${table} AS own ${join} WHERE ${condition}`;
}

function setAsideConflicts(table: string, other: string, on: string, otherMayBeBlank = true): string {
  // A NULL on the other side makes <> NULL, so it is no conflict in either mode. The flag matters
  // for text made of spaces: own 'c1' against such a text counts as a conflict by default and is
  // passed over when otherMayBeBlank is false.
  const differs = `${isPresent('own.company_id')} AND own.company_id <> other.company_id`;
  return setAside(
    table,
    'company_scope_conflict',
    otherMayBeBlank ? differs : `${differs} AND ${isPresent('other.company_id')}`,
    `JOIN ${other} AS other ON ${on}`,
  );
}

function setAsideUnprovable(table: string): string {
  // Has to run after the fills: a row still blank by then is one for which they found no single
  // company.
  return setAside(table, 'company_scope_unprovable', isBlank('own.company_id'));
}

/** Puts rows that were set aside into states that the normal flows do not pick up. */
function markSetAside(table: string, marks: string): string {
  // The alias own lets the key expressions of QUARANTINE_NAMES be used unchanged. Filtering by
  // source_table matters because keys repeat between tables: a stream and its live pulse are both
  // listed under the same stream_id.
  return `UPDATE ${table} AS own SET ${marks}
  WHERE ${isBlank('own.company_id')} OR ${QUARANTINE_NAMES[table].key} IN
    (SELECT row_key FROM tenant_scope_quarantine_v1 WHERE source_table = '${table}')`;
}

/**
 * A piece of a SET list, shared by outbox rows in step 20 and checkout claims in step 21. Outbox
 * rows in conflict get this code too; the reason in the quarantine table tells the cases apart.
 */
const UNPROVABLE = `last_error_code = 'tenant_scope_unprovable',
    last_error_message = 'Company scope could not be proven during schema migration.'`;

/**
 * These join conditions rely on linked and setAside to supply the aliases. In SQL NULL = NULL is
 * not true, so rows without the id are never joined.
 */
const SAME_SESSION = 'other.session_id = own.session_id';
const SAME_OPERATION = 'other.operation_id = own.operation_id';
const SAME_ENTRY = 'other.entry_id = own.entry_id';
const SAME_STREAM = 'other.stream_id = own.stream_id';

function byOperation(table: string, key: string): string[] {
  return [linked(table, key, 'outbox_v2', SAME_OPERATION), linked(table, key, 'time_entries_v2', SAME_OPERATION)];
}

/**
 * Companies spread outwards: sessions learn from entries and outbox rows, entries from sessions,
 * outbox rows from both, and the remaining tables from these. If blank session s1 has entry e1
 * with c1 and a blank e2, s1 gets c1 first and e2 then takes it from s1; had an outbox row of s1
 * named c2, both would stay blank. Samples come before streams, and streams before chunks, pulses
 * and close requests. A close request is linked by worker alone, so a worker whose streams name
 * two companies leaves it blank.
 */
const BACK_FILL = [
  fillFromOnlyCandidate(
    'sessions',
    'session_id',
    'SELECT session_id, company_id FROM time_entries_v2',
    'SELECT session_id, company_id FROM outbox_v2',
  ),
  fillFromOnlyCandidate('time_entries_v2', 'session_id', 'SELECT session_id, company_id FROM sessions'),
  fillFromOnlyCandidate(
    'outbox_v2',
    'outbox_id',
    linked('outbox_v2', 'outbox_id', 'time_entries_v2', SAME_ENTRY),
    linked('outbox_v2', 'outbox_id', 'sessions', SAME_SESSION),
  ),
  fillFromOnlyCandidate(
    'policy_violations_v2',
    'violation_id',
    ...byOperation('policy_violations_v2', 'violation_id'),
    linked('policy_violations_v2', 'violation_id', 'sessions', SAME_SESSION),
  ),
  fillFromOnlyCandidate(
    'location_decision_evidence_v2',
    'evidence_id',
    ...byOperation('location_decision_evidence_v2', 'evidence_id'),
  ),
  fillFromOnlyCandidate(
    SAMPLES,
    'sample_id',
    linked(SAMPLES, 'sample_id', 'time_entries_v2', 'other.entry_id = own.time_entry_id'),
    linked(SAMPLES, 'sample_id', 'sessions', SAME_SESSION),
    linked(SAMPLES, 'sample_id', 'outbox_v2', SAME_OPERATION),
  ),
  fillFromOnlyCandidate('gps_archive_streams_v1', 'stream_id', `SELECT archive_stream_id, company_id FROM ${SAMPLES}`),
  ...['gps_archive_chunks_v1', 'gps_archive_live_pulse_v1'].map(
    (table) => `UPDATE ${table} SET company_id =
    (SELECT company_id FROM gps_archive_streams_v1 AS stream WHERE stream.stream_id = ${table}.stream_id)
  WHERE ${isBlank('company_id')}`,
  ),
  fillFromOnlyCandidate(CLOSE_REQUESTS, 'worker_id', 'SELECT worker_id, company_id FROM gps_archive_streams_v1'),
];

/**
 * Runs after the fills, so filled companies are compared as well. Sessions and entries are checked
 * in both directions, which lists both sides of a contradicting pair; the other checks list only
 * rows of the table named first. These statements write nothing but quarantine entries, so their
 * order among themselves does not change which rows are listed.
 */
const CONFLICTS = [
  setAsideConflicts('sessions', 'time_entries_v2', SAME_SESSION, false),
  setAsideConflicts('time_entries_v2', 'sessions', SAME_SESSION, false),
  setAsideConflicts('outbox_v2', 'time_entries_v2', SAME_ENTRY),
  setAsideConflicts('outbox_v2', 'sessions', SAME_SESSION),
  setAsideConflicts('policy_violations_v2', 'outbox_v2', SAME_OPERATION),
  setAsideConflicts('policy_violations_v2', 'time_entries_v2', SAME_OPERATION),
  setAsideConflicts('policy_violations_v2', 'sessions', SAME_SESSION),
  setAsideConflicts('location_decision_evidence_v2', 'outbox_v2', SAME_OPERATION),
  setAsideConflicts('location_decision_evidence_v2', 'time_entries_v2', SAME_OPERATION),
  setAsideConflicts(SAMPLES, 'time_entries_v2', 'other.entry_id = own.time_entry_id'),
  setAsideConflicts(SAMPLES, 'sessions', SAME_SESSION),
  setAsideConflicts(SAMPLES, 'outbox_v2', SAME_OPERATION),
  setAsideConflicts('gps_archive_streams_v1', SAMPLES, 'other.archive_stream_id = own.stream_id'),
  setAsideConflicts('gps_archive_chunks_v1', 'gps_archive_streams_v1', SAME_STREAM),
  setAsideConflicts('gps_archive_live_pulse_v1', 'gps_archive_streams_v1', SAME_STREAM),
];

/**
 * Policy violations, live pulses, close requests and decision evidence have no statement here:
 * they are listed but keep their contents. The marks come before the unique indexes of step 20, so
 * a session that was set aside has left 'active_local' and no longer counts for the rule of one
 * active session.
 */
const MARKS = [
  markSetAside('sessions', "status = 'needs_review'"),
  markSetAside('time_entries_v2', "status = 'pending_review', needs_review = 1, sync_state = 'failed'"),
  markSetAside('outbox_v2', `state = 'dead_letter', ${UNPROVABLE}`),
  markSetAside(SAMPLES, "archive_state = 'tenant_quarantined'"),
  markSetAside('gps_archive_streams_v1', "status = 'tenant_quarantined'"),
  markSetAside('gps_archive_chunks_v1', "state = 'tenant_quarantined'"),
];

/**
 * The down list of step 20 repeats these names, so an index added here needs its name there too.
 * Sessions, entries and outbox rows have had company indexes since step 11.
 */
const COMPANY_INDEXES = [
  createIndex('idx_policy_company_worker_created', 'policy_violations_v2 (company_id, worker_id, created_at DESC)'),
  createIndex('idx_location_activity_samples_company_worker_ts', `${SAMPLES} (company_id, worker_id, timestamp)`),
  createIndex(
    'idx_gps_archive_streams_company_worker_status',
    'gps_archive_streams_v1 (company_id, worker_id, status, updated_at)',
  ),
  createIndex(
    'idx_gps_archive_close_requests_company_worker_requested',
    `${CLOSE_REQUESTS} (company_id, worker_id, requested_at, day_key)`,
  ),
  createIndex(
    'idx_location_decision_evidence_company_operation',
    'location_decision_evidence_v2 (company_id, operation_id, decided_at DESC)',
  ),
];

function dropCompanyTriggers(tables: readonly string[]): string[] {
  // The names have to match those given by companyTriggerStatements, for instance
  // trg_sessions_company_update; with IF EXISTS a name that differs would be passed over without
  // an error.
  return tables.flatMap((table) =>
    ['update', 'insert'].map((event) => `DROP TRIGGER IF EXISTS trg_${table}_company_${event}`),
  );
}

/**
 * Gives every row written before companies were recorded its company, or sets it aside. The client has stamped the proven
 * owner into the ledger tables just before; the order decides the result, as each statement builds on the ones before.
 */
const STEP_20: OfflineV2Migration = {
  toVersion: 20,
  upStatements: [
    ...SCOPED_IN_STEP_20.slice(3).flatMap((table) => addColumns(table, 'company_id TEXT')),
    TENANT_SCOPE_QUARANTINE_TABLE,
    ...BACK_FILL,
    ...CONFLICTS,
    ...SCOPED_IN_STEP_20.map(setAsideUnprovable),
    ...MARKS,
    ...dropIndexes('idx_entries_one_open_per_worker', 'idx_sessions_one_active_per_worker'),
    createUniqueIndex(
      'idx_sessions_one_active_per_worker',
      "sessions (company_id, worker_id) WHERE status = 'active_local'",
    ),
    createUniqueIndex(
      'idx_entries_one_open_per_worker',
      'time_entries_v2 (company_id, worker_id) WHERE check_out_ts IS NULL',
    ),
    ...COMPANY_INDEXES,
    ...SCOPED_IN_STEP_20.flatMap(companyTriggerStatements),
  ],
  downStatements: [
    ...dropCompanyTriggers(SCOPED_IN_STEP_20),
    ...dropIndexes(
      'idx_policy_company_worker_created',
      'idx_location_activity_samples_company_worker_ts',
      'idx_gps_archive_streams_company_worker_status',
      'idx_gps_archive_close_requests_company_worker_requested',
      'idx_location_decision_evidence_company_operation',
    ),
  ],
};

/**
 * The same names serve the worker-keyed and the company-keyed form, so both directions of step 21
 * drop them before creating the other form. A name still taken would stop CREATE INDEX or, with IF
 * NOT EXISTS, leave the former columns in place.
 */
const OWNER_KEYED_INDEXES = [
  'idx_native_checkout_claims_worker_updated',
  'idx_authority_convergence_runs_active_worker',
  'idx_authority_convergence_runs_worker_status',
];

/**
 * Depends on step 20, whose companies in sessions, entries and outbox rows are the candidates
 * here. A run is linked by worker alone: with rows in c1 only, worker w1 gives c1; with rows in c1
 * and c2 it gives nothing, and the run is quarantined and abandoned. coalesce keeps an outcome,
 * error code or finishing time already recorded, whereas a claim's error is overwritten.
 * Abandoning comes before the unique index on active runs. The down statements restore the
 * worker-keyed indexes and remove the triggers, but leave company_id and its values.
 */
const STEP_21: OfflineV2Migration = {
  toVersion: 21,
  upStatements: [
    ...SCOPED_IN_STEP_21.flatMap((table) => addColumns(table, 'company_id TEXT')),
    fillFromOnlyCandidate(
      'native_checkout_claims_v2',
      'claim_key',
      linked('native_checkout_claims_v2', 'claim_key', 'time_entries_v2', SAME_ENTRY),
      linked('native_checkout_claims_v2', 'claim_key', 'sessions', SAME_SESSION),
    ),
    fillFromOnlyCandidate(
      'authority_convergence_runs_v1',
      'worker_id',
      'SELECT worker_id, company_id FROM sessions',
      'SELECT worker_id, company_id FROM time_entries_v2',
      'SELECT worker_id, company_id FROM outbox_v2',
    ),
    ...SCOPED_IN_STEP_21.map(setAsideUnprovable),
    `UPDATE native_checkout_claims_v2 SET claim_state = 'abandoned', ${UNPROVABLE}, updated_at = ${NOW_MS}
  WHERE ${isBlank('company_id')}`,
    `UPDATE authority_convergence_runs_v1 SET status = 'abandoned', finished_at = coalesce(finished_at, ${NOW_MS}),
    outcome = coalesce(outcome, 'failed'), error_code = coalesce(error_code, 'tenant_scope_unprovable')
  WHERE ${isBlank('company_id')}`,
    ...dropIndexes(...OWNER_KEYED_INDEXES),
    createIndex(
      'idx_native_checkout_claims_worker_updated',
      'native_checkout_claims_v2 (company_id, worker_id, updated_at)',
    ),
    createUniqueIndex(
      'idx_authority_convergence_runs_active_worker',
      "authority_convergence_runs_v1 (company_id, worker_id) WHERE status = 'active'",
    ),
    createIndex(
      'idx_authority_convergence_runs_worker_status',
      'authority_convergence_runs_v1 (company_id, worker_id, status, heartbeat_at)',
    ),
    ...SCOPED_IN_STEP_21.flatMap(companyTriggerStatements),
  ],
  downStatements: [
    ...dropCompanyTriggers(SCOPED_IN_STEP_21),
    ...dropIndexes(...OWNER_KEYED_INDEXES),
    createIndex('idx_native_checkout_claims_worker_updated', 'native_checkout_claims_v2 (worker_id, updated_at)'),
    createUniqueIndex(
      'idx_authority_convergence_runs_active_worker',
      "authority_convergence_runs_v1 (worker_id) WHERE status = 'active'",
    ),
    createIndex(
      'idx_authority_convergence_runs_worker_status',
      'authority_convergence_runs_v1 (worker_id, status, heartbeat_at)',
    ),
  ],
};

/** On a file created with the whole schema the legacy table is already there; the client then passes over this one. */
export const KEEP_LEGACY_CLOSE_REQUESTS = `ALTER TABLE ${CLOSE_REQUESTS} RENAME TO ${LEGACY_CLOSE_REQUESTS}`;

/** Indexes and triggers go along with a renamed table, so their names are freed first. */
const STEP_22: OfflineV2Migration = {
  toVersion: 22,
  upStatements: [
    ...dropCompanyTriggers([CLOSE_REQUESTS]),
    ...dropIndexes(
      'idx_gps_archive_close_requests_company_worker_requested',
      'idx_gps_archive_close_requests_worker_requested',
    ),
    KEEP_LEGACY_CLOSE_REQUESTS,
    GPS_CLOSE_REQUESTS_TABLE,
    `INSERT OR IGNORE INTO ${CLOSE_REQUESTS} (company_id, worker_id, day_key, reason, requested_at)
  SELECT company_id, worker_id, day_key, reason, requested_at FROM ${LEGACY_CLOSE_REQUESTS}
  WHERE ${isPresent('company_id')}`,
    ...GPS_CLOSE_REQUESTS_INDEXES,
    ...companyTriggerStatements(CLOSE_REQUESTS),
  ],
  downStatements: NOTHING_TO_UNDO,
};

/**
 * Ascending order matters: step 21 reads companies that step 20 filled in, and step 22 copies only
 * close requests that have one by then.
 */
export const COMPANY_SCOPE_STEPS: readonly OfflineV2Migration[] = [STEP_20, STEP_21, STEP_22];
