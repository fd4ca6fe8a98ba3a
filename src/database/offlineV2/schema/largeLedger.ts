import { createIndex } from './statements';

/** Marks the key of a native work site; what stands before it is the project. */
export const WORKSITE_SUFFIX = ':worksite';

/** SQLite uses a partial index only for statements that repeat its condition, word for word. */
export const HAS_WORKSITE_SUFFIX = `substr(project_id, -${WORKSITE_SUFFIX.length}) = '${WORKSITE_SUFFIX}'`;
export const IS_ENTRY_IN_REVIEW = `(needs_review = 1 OR status = 'pending_review')`;
export const IS_ENTRY_UNFINISHED = `(check_out_ts IS NULL OR sync_state <> 'synced' OR ${IS_ENTRY_IN_REVIEW})`;

/** They keep each sync pass, and each operation it sends, from reading everything that the phone has finished. */
export const LARGE_LEDGER_INDEXES: readonly string[] = [
  createIndex('idx_outbox_company_worker_entry', 'outbox_v2 (company_id, worker_id, entry_id)'),
  createIndex('idx_entries_session', 'time_entries_v2 (session_id)'),
  createIndex('idx_entries_unfinished', `time_entries_v2 (company_id, worker_id) WHERE ${IS_ENTRY_UNFINISHED}`),
  ...['sessions', 'time_entries_v2', 'location_activity_samples_v2'].map((table) =>
    createIndex(`idx_${table}_worksite`, `${table} (project_id) WHERE ${HAS_WORKSITE_SUFFIX}`),
  ),
  // Of rows from before envelopes, of which a phone has few or none: retention asks for them among all that it emptied.
  createIndex(
    'idx_location_activity_samples_v2_unversioned',
    'location_activity_samples_v2 (timestamp) WHERE raw_retention_version IS NULL',
  ),
];
