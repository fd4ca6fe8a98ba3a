/*
 * Starts one pull of changes to the worker's official entries and leaves the paging to the mirror.
 * The session is captured first, then the database is opened and the ids of old unsettled entries
 * are read, and only then does the mirror get the scope, a way to fetch pages and a way to ask
 * whether the pull still counts. The pull counter on the engine is shared by all pulls of that
 * engine, so a newer one outdates an older one.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { openOfflineV2Database } from '@/database/findLedger';
import { IS_ENTRY_UNFINISHED } from '@/database/offlineV2/schema/largeLedger';
import { ENTRY_SYNC_STATES } from '@/database/offlineV2/schema/states';
import { sqlList } from '@/database/sql';
import { callAs } from '@/services/foundation/callAs';
import { captureSession } from '@/store/signedIn';
import { phoneTime } from '@/utils/time';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import type { SyncResult } from '../syncResult';
import { withTimeout } from '../timing';

export interface OfficialAttendanceScope {
  companyId: string;
  workerId: string;
}

/** The phone's copy of the worker's official entries. */
export interface OfficialAttendanceMirror {
  pullOfficialAttendanceChanges(request: {
    db: SqliteConnection;
    scope: OfficialAttendanceScope;
    isCurrent(): boolean;
    queryPage(checkpoint?: string): Promise<unknown>;
  }): Promise<NonNullable<SyncResult['officialAttendanceDisplay']>>;
}

const CHANGES_QUERY = 'officialAttendanceChanges:getOfficialAttendanceChangesForSession';
const PAGE_LIMIT = 50;
const MAX_REFERENCES = 50;
/** The backend sends entries of this time by itself. */
const RECENT_MS = 30 * 86_400_000;

export async function pullOfficialAttendanceChanges(
  engine: OfflineSyncService,
): Promise<NonNullable<SyncResult['officialAttendanceDisplay']>> {
  // Raised before the first await, so of two overlapping pulls only the later one stays current.
  engine.officialAttendancePullGeneration += 1;
  const generation = engine.officialAttendancePullGeneration;
  const session = captureSession();
  const { companyId, workerId } = session;
  const isCurrent = () => engine.officialAttendancePullGeneration === generation && session.isCurrent();
  // The counter has already moved here, so even a pull that stops for want of an id outdates the
  // one before it.
  if (!companyId || !workerId) throw new Error('official_attendance_authority_changed');
  const db = await openOfflineV2Database();
  if (!db) throw new Error('official_attendance_database_unavailable');

  const mirror = offlineSyncPartner('officialAttendanceMirror');
  const referenceEntryIds = await listUnsettledOldEntries(db, companyId, workerId);
  return await mirror.pullOfficialAttendanceChanges({
    db,
    scope: { companyId, workerId },
    isCurrent,
    queryPage: (checkpoint) => {
      // The old entries are named only in the first question; each later one carries just the
      // checkpoint. An empty checkpoint counts as none.
      const place = checkpoint ? { checkpoint } : { referenceEntryIds };
      const question = { protocolVersion: 2, limit: PAGE_LIMIT, ...place };
      return withTimeout(callAs(session, CHANGES_QUERY, question, 'query'));
    },
  });
}

/** Entries that the phone still asks about, although the backend would no longer mention them. */
async function listUnsettledOldEntries(db: SqliteConnection, companyId: string, workerId: string): Promise<string[]> {
  // Unfinished they are anyhow: saying so, and the plus sign, lead SQLite to the index of the few such entries.
  const rows = await db.all<{ id: string }>(
    `SELECT DISTINCT server_entry_id AS id FROM time_entries_v2
      WHERE company_id = ? AND worker_id = ? AND +check_in_ts < ? AND server_entry_id <> ''
        AND (needs_review = 1 OR sync_state IN (${sqlList(ENTRY_SYNC_STATES.unsent)}))
        AND ${IS_ENTRY_UNFINISHED}
      ORDER BY server_entry_id LIMIT ?`,
    [companyId, workerId, phoneTime.now() - RECENT_MS, MAX_REFERENCES + 1],
  );
  // The query asks for one row more than allowed: 50 rows pass, a 51st proves that there are too
  // many. Then the pull fails before the mirror is called, rather than leaving some entries out
  // unnoticed.
  if (rows.length > MAX_REFERENCES) throw new Error('official_attendance_reference_limit');
  return rows.map(({ id }) => id);
}
