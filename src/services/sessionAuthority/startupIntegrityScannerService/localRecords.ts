/*
 * Reads what this phone holds about open work: the pointer, the open legacy rows and a snapshot of
 * the attendance ledger. readLocalRecords gathers the three, and failures in reading the pointer
 * or the ledger become "none" or "unavailable" instead of errors. Because an empty list can
 * therefore also mean that nothing could be read, areRecordsComplete has to be asked before a row
 * is taken for missing. The ledger rows are of all workers until ownedBy narrows them.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { type OfflineTimeEntry, offlineDb } from '@/database/asyncStorageDb';
import { openOfflineV2Database } from '@/database/findLedger';
import type { AttendanceRuntimeContext } from '@/database/offlineV2';
import { OUTBOX_STATES } from '@/database/offlineV2/schema/states';
import { OPEN_ENTRY } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { sqlList } from '@/database/sql';
import { type ActiveSession, activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { finiteOrNull } from '@/utils/plainData';

/** An open visit of the attendance ledger, with the work site of its session. */
export interface IntegrityOpenEntryRow extends AttendanceRuntimeContext {
  entryId: string;
  sessionId: string;
  companyId: string;
  serverEntryId: string | null;
  workerId: string;
  projectId: string;
  projectName: string;
  checkInTs: number;
  checkOutTs: number | null;
}

/** What the ledger holds, of all workers. */
export interface OfflineV2IntegritySnapshot {
  available: boolean;
  activeSessions: IntegrityOpenEntryRow[];
  openEntries: IntegrityOpenEntryRow[];
  outboxOrphanEntryCount: number;
  outboxOrphanSessionCount: number;
}

export interface LocalRecords {
  activeSession: ActiveSession | null;
  legacyOpenEntries: OfflineTimeEntry[];
  offlineV2Snapshot: OfflineV2IntegritySnapshot;
}

export interface OwnerScope {
  companyId?: string | null;
  workerId?: string | null;
}

/**
 * Its empty lists and zeros mean "not known"; only `available` tells them from a ledger without
 * open visits.
 */
const UNAVAILABLE: OfflineV2IntegritySnapshot = {
  available: false,
  activeSessions: [],
  openEntries: [],
  outboxOrphanEntryCount: 0,
  outboxOrphanSessionCount: 0,
};

/**
 * The text names the alias s without joining it, so each query that is built on it has to add the
 * join to sessions.
 */
const VISITS = `SELECT e.entry_id AS entryId, e.session_id AS sessionId, e.company_id AS companyId,
    e.server_entry_id AS serverEntryId, e.worker_id AS workerId, e.project_id AS projectId,
    e.project_name AS projectName, e.check_in_ts AS checkInTs, e.check_out_ts AS checkOutTs,
    s.runtime_candidate_key AS runtimeCandidateKey, s.runtime_site_name AS runtimeSiteName,
    s.candidate_id AS candidateId, s.candidate_role AS candidateRole,
    s.automation_lifecycle_kind AS automationLifecycleKind, s.boundary_phase AS boundaryPhase
  FROM time_entries_v2 e`;
/**
 * At most twenty rows come back, so the length of a list is no full count when there are more.
 */
const NEWEST = 'ORDER BY e.check_in_ts DESC LIMIT 20';

/** A pointer that cannot be read is no pointer. */
export async function readActiveSession(): Promise<ActiveSession | null> {
  const pointer = await activeSessionPointer.read().catch(() => null);
  return pointer?.session ?? null;
}

/**
 * A check-in is written into the tables before the pointer names it: read in this order, a pointer is never newer than
 * the rows that it is compared with.
 */
export async function readLocalRecords(): Promise<LocalRecords> {
  await offlineDb.initialize();
  const activeSession = await readActiveSession();
  const legacyOpenEntries = await offlineDb.getOpenTimeEntries();
  return { activeSession, legacyOpenEntries, offlineV2Snapshot: await readOfflineV2Snapshot() };
}

/** Whether a row that was not found is really missing. */
export function areRecordsComplete({ offlineV2Snapshot }: LocalRecords): boolean {
  // A ledger that is switched off is not a gap, while one that is switched on and could not be
  // read is.
  return !offlineDb.unreadTables.has('time_entries') && (offlineV2Snapshot.available || !isOfflineV2Enabled());
}

export async function readOfflineV2Snapshot(): Promise<OfflineV2IntegritySnapshot> {
  try {
    const database = await openOfflineV2Database();
    if (!database) return UNAVAILABLE;
    // The two lists differ in their joins. The first needs a session and takes its entry also when
    // only the session is still active, so checkOutTs may be set there. The second keeps an open
    // entry whose session row is missing, with null in the session's columns.
    return {
      available: true,
      activeSessions: await database.all<IntegrityOpenEntryRow>(
        `${VISITS} JOIN sessions s ON s.session_id = e.session_id
          WHERE s.status = 'active_local' OR (${OPEN_ENTRY}) ${NEWEST}`,
      ),
      openEntries: await database.all<IntegrityOpenEntryRow>(
        `${VISITS} LEFT JOIN sessions s ON s.session_id = e.session_id
          WHERE ${OPEN_ENTRY} ${NEWEST}`,
      ),
      outboxOrphanEntryCount: await countOrphans(database, 'time_entries_v2', 'entry_id'),
      outboxOrphanSessionCount: await countOrphans(database, 'sessions', 'session_id'),
    };
  } catch {
    // One failing query discards the whole snapshot, so no caller sees a half-read ledger.
    return UNAVAILABLE;
  }
}

/** Operations still to be sent that belong to nothing. */
async function countOrphans(database: SqliteConnection, table: string, id: string): Promise<number> {
  // An operation whose id is null equals no row and is counted too.
  const counted = await database.first<{ orphans: unknown }>(
    `SELECT count(*) AS orphans FROM outbox_v2 o
      WHERE o.state IN (${sqlList(OUTBOX_STATES.active)})
        AND NOT EXISTS (SELECT 1 FROM ${table} t WHERE t.${id} = o.${id})`,
  );
  return finiteOrNull(counted?.orphans) ?? 0;
}

/**
 * An absent company or worker does not filter: with only workerId given, that worker's rows of all
 * companies pass, and with neither, every row does.
 */
export function ownedBy(rows: IntegrityOpenEntryRow[], { companyId, workerId }: OwnerScope): IntegrityOpenEntryRow[] {
  return rows.filter((row) => (!companyId || row.companyId === companyId) && (!workerId || row.workerId === workerId));
}
