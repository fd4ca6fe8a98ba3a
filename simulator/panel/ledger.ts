/*
 * Reads the newest visits, the newest outgoing operations and the number of unverified GPS points.
 * The three queries run on one copy of the database, so they all show the same moment, however
 * busy the application is.
 */
import { OFFLINE_V2_ENCRYPTION_PROFILE } from '@/database/offlineV2/client/attendanceOpener';
import { readFromCopy } from './databaseCopy';

export interface Ledger {
  entries: {
    entry_id: string;
    worker_id: string;
    project_name: string;
    check_in_ts: number;
    check_out_ts: number | null;
    operational_state: string | null;
    sync_state: string;
    needs_review: number;
  }[];
  outbox: {
    outbox_id: string;
    worker_id: string;
    event_type: string;
    state: string;
    retry_count: number;
    last_error_code: string | null;
    server_receipt_status: string | null;
    created_at: number;
  }[];
  /** GPS points that the backend has not verified, counted by worker and state. */
  points: { worker_id: string; archive_state: string; count: number }[];
}

const NEWEST_ENTRIES = `
  SELECT entry_id, worker_id, project_name, check_in_ts, check_out_ts, operational_state, sync_state, needs_review
  FROM time_entries_v2 ORDER BY check_in_ts DESC LIMIT 50`;
const NEWEST_OPERATIONS = `
  SELECT outbox_id, worker_id, event_type, state, retry_count, last_error_code, server_receipt_status, created_at
  FROM outbox_v2 ORDER BY created_at DESC LIMIT 50`;
/**
 * The two ranges mean "not verified" but, unlike `<>`, let SQLite search an index on the state.
 * The plus sign keeps it from choosing an index for the sake of worker_id. Rows whose state is
 * null are not counted.
 */
const WAITING_POINTS = `
  SELECT worker_id, archive_state, COUNT(*) AS count FROM location_activity_samples_v2
  WHERE (archive_state < 'verified' OR archive_state > 'verified') AND latitude IS NOT NULL
  GROUP BY +worker_id, archive_state`;
/**
 * One object is shared by all calls that find no database, so callers must not change it.
 */
const NO_LEDGER: Ledger = { entries: [], outbox: [], points: [] };

/** What the application holds of attendance. */
export async function readLedger(phoneFolder: string): Promise<Ledger> {
  const ledger = await readFromCopy<Ledger>(phoneFolder, OFFLINE_V2_ENCRYPTION_PROFILE, async (db) => ({
    entries: await db.all(NEWEST_ENTRIES),
    outbox: await db.all(NEWEST_OPERATIONS),
    points: await db.all(WAITING_POINTS),
  }));
  return ledger ?? NO_LEDGER;
}
