import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { byClock, CAPTURE_OFFSET_PAYLOAD_KEY, MAX_TRUSTED_SKEW_MS } from '@/utils/time/captureSkew';
import { runQueuedRead } from '../../atomicTransaction';
import { isCorrectedCopy } from '../officialAttendanceMirrorRepository/corrections';
import { prepareOfficialAttendanceTables } from '../officialAttendanceMirrorRepository/schema';
import { CHECKIN_TOLERANCE_MS, NOTICED_WITHIN_MS } from '../sameVisit';
import type { AttendanceRuntimeContext, EntryOperationalState, SessionStatus } from '../types';
import type { StoreContext } from './context';
import { isAttendanceOperationallyActive, OPEN_ENTRY } from './isAttendanceOperationallyActive';
import type { StoredRow } from './rows';
import { normalizeAttendanceRuntimeContext } from './runtimeContext';
import { toNumberOrNull, trimmedText, wholeWithin } from './values';

/** A visit as the ledger knows it. */
export interface OpenCanonicalSession extends AttendanceRuntimeContext {
  entryId: string;
  sessionId: string;
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  serverEntryId: string | null;
  checkInTs: number;
  checkOutTs: number | null;
  operationalState: EntryOperationalState | null;
  localRevision: number;
  interruptionOperationId: string | null;
  /** How far the office's time was ahead of the visit's; absent where nobody knows. */
  clockOffsetMs?: number;
}

export interface ResolvedAttendanceEntry extends OpenCanonicalSession {
  /** Null for an interrupted session and for an entry without one. */
  sessionStatus: Exclude<SessionStatus, 'interrupted_local'> | null;
}

export interface EntryLinkageQuery {
  companyId: string;
  workerId: string;
  projectId: string;
  checkInTs: number;
  /** A local or a server entry id. */
  entryId?: string | null;
  sessionId?: string | null;
  requireOpen?: boolean;
  toleranceMs?: number;
}

export interface EntryLinkageResolution {
  status: 'exact' | 'single_compatible' | 'ambiguous' | 'closed' | 'interrupted' | 'missing';
  matchedBy: 'entry_id' | 'session_id' | 'worker_project_time' | null;
  entry: ResolvedAttendanceEntry | null;
  candidates: ResolvedAttendanceEntry[];
}

const TOLD_SESSION_STATUSES: unknown[] = ['active_local', 'closed_local', 'needs_review'];

export async function hasActiveSessionForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<boolean> {
  const worker = trimmedText(workerId);
  if (!worker) return false;
  const company = context.requireCompanyId(companyId, 'offline_v2_active_session_lookup');
  const database = await context.getDb();
  const active = await runQueuedRead(database, () =>
    database.first<{ sessionId: string }>(
      `SELECT session_id AS sessionId FROM sessions
      WHERE company_id = ? AND worker_id = ? AND status = 'active_local' ORDER BY created_at DESC LIMIT 1`,
      [company, worker],
    ),
  );
  return !!active?.sessionId;
}

export async function getOpenEntryForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<OpenCanonicalSession | null> {
  const worker = trimmedText(workerId);
  if (!worker) return null;
  const company = context.requireCompanyId(companyId, 'offline_v2_open_entry_lookup');
  const condition = `e.company_id = ? AND e.worker_id = ? AND ${OPEN_ENTRY} ORDER BY e.check_in_ts DESC LIMIT 1`;
  const [row] = await readEntries(await context.getDb(), condition, [company, worker]);
  return row ? toSession(row) : null;
}

/** Of an entry `e`: this phone has recorded nothing of it. */
export const IS_OF_SERVER = `NOT EXISTS (SELECT 1 FROM outbox_v2 own
  WHERE own.company_id = e.company_id AND own.worker_id = e.worker_id AND own.entry_id = e.entry_id)`;

/** The journal keeps the office's time of the arrival with it. */
export const MIRRORED_STAGE = 'server_checkin_mirrored_local';

/** What ends a visit that others began names its clock only where that was wrong. */
export const RECORDED_CLOCK_OFFSET = `(
  SELECT ifnull(own.payload_json ->> '${CAPTURE_OFFSET_PAYLOAD_KEY}', iif(own.event_type = 'checkin_create', NULL, 0))
  FROM outbox_v2 own
  WHERE own.company_id = e.company_id AND own.worker_id = e.worker_id AND own.entry_id = e.entry_id
  ORDER BY own.rowid LIMIT 1)`;

/**
 * How far the office's time was ahead of the clock that wrote down the arrival of an entry `e`, for the database: both ends
 * of a visit stay in that. Of one that others began the office's own arrival tells it. Null where nobody knows.
 */
export const CLOCK_OFFSET = `ifnull(${RECORDED_CLOCK_OFFSET}, (
  SELECT j.metadata_json ->> 'checkInTs' - e.check_in_ts FROM operation_journal_v2 j
  WHERE j.operation_id = e.operation_id AND j.stage = '${MIRRORED_STAGE}' ORDER BY j.created_at DESC LIMIT 1))`;

/** The same where a restored phone has no journal: the copy of the official entries tells it, unless that was corrected. */
export const CLOCK_OFFSET_OR_COPIED = `ifnull(${CLOCK_OFFSET}, (
  SELECT o.body_json ->> 'checkIn' - e.check_in_ts FROM official_attendance_progress known
    JOIN official_attendance_mirror o ON o.scope_key = known.scope_key AND o.entry_id = e.server_entry_id
  WHERE known.company_id = e.company_id AND known.worker_id = e.worker_id
    AND ${IS_OF_SERVER} AND NOT ${isCorrectedCopy('o')}))`;

const DAY_MS = 24 * 3_600_000;

/**
 * The entry in which a moment lay, or that began soon after it, and that the ledger's own phone has ended since. Takes the
 * moment by the office's time: the phone's clock may have been set since.
 */
export async function findEndedEntryId(
  database: SqliteConnection,
  companyId: string,
  workerId: string,
  at: number,
): Promise<string | null> {
  const ended = await database.all<{
    id: string;
    cameAt: number;
    endedAt: number | null;
    clockOffsetMs: number | null;
  }>(
    `SELECT e.entry_id AS id, e.check_in_ts AS cameAt, ifnull(e.check_out_ts, e.interrupted_at) AS endedAt,
        ${RECORDED_CLOCK_OFFSET} AS clockOffsetMs
      FROM time_entries_v2 e
      WHERE e.company_id = ? AND e.worker_id = ? AND e.check_in_ts BETWEEN ? AND ? AND NOT ${IS_OF_SERVER}
      ORDER BY e.check_in_ts DESC`,
    [companyId, workerId, at - DAY_MS - MAX_TRUSTED_SKEW_MS, at + MAX_TRUSTED_SKEW_MS],
  );
  const found = ended.find(({ cameAt, endedAt, clockOffsetMs }) => {
    const moment = byClock(at, clockOffsetMs);
    return endedAt !== null && moment >= cameAt - NOTICED_WITHIN_MS && moment < endedAt;
  });
  return found?.id ?? null;
}

/** The visit during which that moment of the office's time lay, where this phone has ended it since. */
export async function getEndedEntryAt(
  context: StoreContext,
  companyId: string,
  workerId: string,
  at: number,
): Promise<ResolvedAttendanceEntry | null> {
  const company = context.requireCompanyId(companyId, 'offline_v2_ended_entry_lookup');
  const database = await context.getDb();
  const entryId = await runQueuedRead(database, () => findEndedEntryId(database, company, workerId, at));
  const [row] = entryId === null ? [] : await readEntries(database, 'e.entry_id = ?', [entryId]);
  return row ? toResolvedEntry(row) : null;
}

/** The open visits of one worker, or of everybody when no worker is named. */
export async function listOpenCanonicalSessions(
  context: StoreContext,
  companyId: string,
  workerId?: string | null,
  limit = 20,
): Promise<ResolvedAttendanceEntry[]> {
  const company = context.requireCompanyId(companyId, 'offline_v2_open_session_list');
  const worker = trimmedText(workerId);
  const rows = await readEntries(
    await context.getDb(),
    `e.company_id = ? ${worker ? 'AND e.worker_id = ?' : ''} AND ${OPEN_ENTRY} ORDER BY e.check_in_ts DESC LIMIT ?`,
    [company, ...(worker ? [worker] : []), wholeWithin(limit || 20, 1, 100, 20)],
  );
  return rows.map(toResolvedEntry).filter((entry) => entry !== null);
}

/**
 * Finds the visit that an id or a check-in time refers to. A wrong match would close the wrong visit, so more than one
 * candidate is an answer of its own.
 */
export async function resolveEntryLinkage(
  context: StoreContext,
  query: EntryLinkageQuery,
): Promise<EntryLinkageResolution> {
  const company = context.requireCompanyId(query.companyId, 'offline_v2_entry_linkage');
  const worker = trimmedText(query.workerId);
  const project = trimmedText(query.projectId);
  const entryId = trimmedText(query.entryId);
  const sessionId = trimmedText(query.sessionId);
  const { checkInTs } = query;
  const requireOpen = query.requireOpen !== false;
  const missing: EntryLinkageResolution = { status: 'missing', matchedBy: null, entry: null, candidates: [] };
  if (!worker || !project || !Number.isFinite(checkInTs)) return missing;

  const database = await context.getDb();
  const owner = [company, worker, project];
  const owned = 'e.company_id = ? AND e.worker_id = ? AND e.project_id = ?';
  // The plus signs lead SQLite to the named rows, not to all of their owner.
  const namedOfOwner = '+e.company_id = ? AND +e.worker_id = ? AND +e.project_id = ?';
  const newestFirst = 'e.updated_at DESC';
  const byEntry = entryId
    ? await readEntries(
        database,
        `${namedOfOwner} AND (e.entry_id = ? OR e.server_entry_id = ?) ORDER BY ${newestFirst} LIMIT 5`,
        [...owner, entryId, entryId],
      )
    : [];
  const bySession = sessionId
    ? await readEntries(database, `${namedOfOwner} AND e.session_id = ? ORDER BY ${newestFirst} LIMIT 5`, [
        ...owner,
        sessionId,
      ])
    : [];
  const named = distinctEntries([...byEntry, ...bySession]);
  if (named.length > 0) return judge(named, entryId ? 'entry_id' : 'session_id', requireOpen);

  const tolerance = wholeWithin(query.toleranceMs, 0, Number.MAX_SAFE_INTEGER, 0);
  const byTime = await readEntries(
    database,
    `${owned} AND e.check_in_ts BETWEEN ? AND ? ORDER BY e.check_out_ts IS NOT NULL, ${newestFirst} LIMIT 10`,
    [...owner, checkInTs - tolerance, checkInTs + tolerance],
  );
  const compatible = distinctEntries(byTime);
  return compatible.length > 0 ? judge(compatible, 'worker_project_time', requireOpen) : missing;
}

function judge(
  candidates: ResolvedAttendanceEntry[],
  matchedBy: NonNullable<EntryLinkageResolution['matchedBy']>,
  requireOpen: boolean,
): EntryLinkageResolution {
  const [entry] = candidates;
  if (!entry || candidates.length > 1) return { status: 'ambiguous', matchedBy, entry: null, candidates };
  const refused = requireOpen && !isAttendanceOperationallyActive(entry.checkOutTs, entry.operationalState);
  const found = matchedBy === 'worker_project_time' ? 'single_compatible' : 'exact';
  const ended = entry.operationalState === 'interrupted' ? 'interrupted' : 'closed';
  return { status: refused ? ended : found, matchedBy, entry, candidates };
}

/** The entry that a local check-out names by its entry id, its session id or its server entry id, whatever its state. */
export async function getEntryForCheckout(
  context: StoreContext,
  companyId: string,
  key: string,
): Promise<OpenCanonicalSession | null> {
  const wanted = trimmedText(key);
  if (!wanted) return null;
  const company = context.requireCompanyId(companyId, 'offline_v2_checkout_entry_lookup');
  const [row] = await readEntries(
    await context.getDb(),
    `+e.company_id = ? AND (e.entry_id = ? OR e.session_id = ? OR e.server_entry_id = ?)
      ORDER BY CASE WHEN e.entry_id = ? THEN 0 WHEN e.session_id = ? THEN 1 ELSE 2 END, e.created_at DESC LIMIT 1`,
    [company, wanted, wanted, wanted, wanted, wanted],
  );
  return row ? toSession({ ...row, projectName: row.projectName ?? '' }) : null;
}

/** The single entry of a check-in time, in any state. */
export async function findEntryForAttendanceCommit(
  context: StoreContext,
  companyId: string,
  workerId: string,
  projectId: string,
  checkInTs: number,
  toleranceMs = CHECKIN_TOLERANCE_MS,
): Promise<ResolvedAttendanceEntry | null> {
  const query = { companyId, workerId, projectId, checkInTs, toleranceMs, requireOpen: false };
  return (await resolveEntryLinkage(context, query)).entry;
}

async function readEntries(database: SqliteConnection, condition: string, values: SqlValue[]): Promise<StoredRow[]> {
  await prepareOfficialAttendanceTables(database);
  return runQueuedRead(database, () =>
    database.all<StoredRow>(
      `SELECT e.entry_id AS entryId, e.session_id AS sessionId, s.status AS sessionStatus, e.company_id AS companyId,
        e.worker_id AS workerId, e.project_id AS projectId, e.project_name AS projectName,
        e.server_entry_id AS serverEntryId, e.check_in_ts AS checkInTs, e.check_out_ts AS checkOutTs,
        e.operational_state AS operationalState, e.local_revision AS localRevision,
        e.interruption_operation_id AS interruptionOperationId, ${CLOCK_OFFSET_OR_COPIED} AS clockOffsetMs,
        s.runtime_candidate_key AS runtimeCandidateKey, s.runtime_site_name AS runtimeSiteName,
        s.candidate_id AS candidateId, s.candidate_role AS candidateRole,
        s.automation_lifecycle_kind AS automationLifecycleKind, s.boundary_phase AS boundaryPhase
      FROM time_entries_v2 e LEFT JOIN sessions s ON s.session_id = e.session_id
      WHERE ${condition}`,
      values,
    ),
  );
}

/** Null for a row that lacks what every visit must have. */
function toSession(row: StoredRow): OpenCanonicalSession | null {
  const { entryId, sessionId, workerId, projectId, projectName } = row;
  const companyId = trimmedText(row.companyId);
  const checkInTs = toNumberOrNull(row.checkInTs);
  const clockOffsetMs = toNumberOrNull(row.clockOffsetMs);
  if (
    typeof entryId !== 'string' ||
    typeof sessionId !== 'string' ||
    typeof workerId !== 'string' ||
    typeof projectId !== 'string' ||
    typeof projectName !== 'string' ||
    !companyId ||
    checkInTs === null
  ) {
    return null;
  }
  return {
    entryId,
    sessionId,
    companyId,
    workerId,
    projectId,
    projectName,
    serverEntryId: trimmedText(row.serverEntryId) || null,
    checkInTs,
    checkOutTs: toNumberOrNull(row.checkOutTs),
    ...normalizeAttendanceRuntimeContext(row),
    operationalState: row.operationalState as EntryOperationalState | null,
    localRevision: row.localRevision as number,
    interruptionOperationId: row.interruptionOperationId as string | null,
    ...(clockOffsetMs !== null && { clockOffsetMs }),
  };
}

function toResolvedEntry(row: StoredRow): ResolvedAttendanceEntry | null {
  const session = toSession(row);
  if (!session) return null;
  const told = TOLD_SESSION_STATUSES.includes(row.sessionStatus);
  return { ...session, sessionStatus: told ? (row.sessionStatus as ResolvedAttendanceEntry['sessionStatus']) : null };
}

/** Reads may straddle a write: of two versions of one entry the open one counts, in the place of the first. */
function distinctEntries(rows: StoredRow[]): ResolvedAttendanceEntry[] {
  const byId = new Map<string, ResolvedAttendanceEntry>();
  for (const row of rows) {
    const entry = toResolvedEntry(row);
    if (!entry) continue;
    const kept = byId.get(entry.entryId);
    if (!kept || (kept.checkOutTs !== null && entry.checkOutTs === null)) byId.set(entry.entryId, entry);
  }
  return [...byId.values()];
}
