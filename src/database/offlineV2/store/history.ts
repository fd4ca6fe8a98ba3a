/*
 * Reads one worker's attendance entries from the local database, either as pages over a range of
 * days or as the latest entry alone. Both ways check the scope and go through readEntries, which
 * adds the clock offset, the last sighting and the withdrawal by SQL, and toHistoryRow then
 * derives the public row. Pages continue by sort key and not by offset, so an entry that is added
 * between two calls does not shift the next page. The functions that take a context only fetch the
 * connection and hand over to those that take a connection.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { isFilled } from '@/utils/plainData';
import { isTakenBack, prepareOfficialAttendanceTables } from '../officialAttendanceMirrorRepository/schema';
import type { VisitRecord } from '../sameVisit';
import type { TimeEntryRowV2 } from '../types';
import type { StoreContext } from './context';
import { CLOCK_OFFSET_OR_COPIED } from './openSessions';
import { trimmedText, wholeWithin } from './values';

export interface AttendanceHistoryScope {
  companyId: string;
  workerId: string;
}

export interface AttendanceHistoryQuery extends AttendanceHistoryScope {
  /** First and last Romania day, both included. */
  fromDateKey: string;
  throughDateKey: string;
  /**
   * Brought to a whole number from 1 to 50, with 50 where it is absent.
   */
  pageSize?: number;
  /** The `nextCursor` of the previous page of the same query. */
  cursor?: string | null;
}

export interface AttendanceHistoryRow {
  /** The server entry id when there is one. */
  _id: string;
  localEntryId: string;
  sessionId: string;
  serverEntryId: string | null;
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  date: string;
  checkIn: number;
  checkOut: number | null;
  /** Null while the visit is open or interrupted. */
  hoursWorked: number | null;
  /**
   * Never null here: where nothing is stored, the check-out decides between 'active' and 'closed'.
   */
  operationalState: NonNullable<TimeEntryRowV2['operationalState']>;
  interruptedAt: number | null;
  interruptionReason: string | null;
  interruptionOperationId: string | null;
  localRevision: number;
  /** How far the office's time was ahead of the visit's; absent where nobody knows. */
  clockOffsetMs?: number;
  checkInOperationId: string;
  syncState: TimeEntryRowV2['syncState'];
  needsReview: boolean;
  /** Until when he was seen on the site, by the office's time, before a departure that nothing proves. */
  lastSeenAt?: number;
  /** The office has taken the visit back, perhaps in favour of another. */
  isWithdrawn: boolean;
  /** Not yet known to the backend in its present form. */
  _isLocal: boolean;
  _isCanonicalLocal: true;
}

/** The visit that a row tells of. */
export function visitOfRow(row: AttendanceHistoryRow): VisitRecord {
  const { companyId, workerId, projectId, checkIn, _id, checkInOperationId, localEntryId, sessionId } = row;
  // While the server has given no id, _id and thus serverEntryId hold the local entry id.
  const ids = { serverEntryId: _id, checkInOperationId, entryId: localEntryId, sessionId };
  return { companyId, workerId, projectId, checkInTs: checkIn, ...ids };
}

export interface AttendanceHistoryPage {
  rows: AttendanceHistoryRow[];
  nextCursor: string | null;
}

/**
 * The first five fields repeat the query, so that a cursor can be held against it. The last three
 * are the sort key of the last row shown.
 */
interface AttendanceHistoryCursor {
  version: 1;
  companyId: string;
  workerId: string;
  fromDateKey: string;
  throughDateKey: string;
  date: string;
  checkIn: number;
  entryId: string;
}

/**
 * An entry as SQLite returns it: flags are the numbers 0 and 1, and the state may be null. The
 * fields left out are derived or converted by toHistoryRow.
 */
type StoredEntry = Omit<
  AttendanceHistoryRow,
  | '_id'
  | 'operationalState'
  | 'needsReview'
  | 'isWithdrawn'
  | 'clockOffsetMs'
  | 'lastSeenAt'
  | '_isLocal'
  | '_isCanonicalLocal'
> & {
  operationalState: TimeEntryRowV2['operationalState'];
  needsReview: number;
  isWithdrawn: number;
  clockOffset: number | null;
  seenAt: number | null;
};

const MAX_PAGE_SIZE = 50;
/**
 * Distance between the first and the last day. As both are included, a range holds up to 31 days.
 */
const MAX_RANGE_MS = 30 * 86_400_000;
/**
 * Checked before parsing, so that an overlong text is refused without the work of reading it.
 */
const MAX_CURSOR_LENGTH = 4096;

export async function listAttendanceHistory(
  context: StoreContext,
  query: AttendanceHistoryQuery,
): Promise<AttendanceHistoryPage> {
  return readAttendanceHistoryPage(await context.getDb(), query);
}

export async function getLatestAttendanceHistoryEntry(
  context: StoreContext,
  scope: AttendanceHistoryScope,
): Promise<AttendanceHistoryRow | null> {
  return readLatestAttendanceHistoryRow(await context.getDb(), scope);
}

/** One worker's entries over a range of days, newest first. */
export async function readAttendanceHistoryPage(
  database: SqliteConnection,
  query: AttendanceHistoryQuery,
): Promise<AttendanceHistoryPage> {
  const { companyId, workerId } = requireScope(query);
  const { fromDateKey, throughDateKey } = query;
  const firstDay = requireDay(fromDateKey);
  const range = requireDay(throughDateKey) - firstDay;
  if (range < 0 || range > MAX_RANGE_MS) throw new Error('offline_v2_history_range_invalid');
  // The constant appears twice, as the upper bound and as the size for a query that names none.
  const pageSize = wholeWithin(query.pageSize, 1, MAX_PAGE_SIZE, MAX_PAGE_SIZE);
  const pages = { version: 1, companyId, workerId, fromDateKey, throughDateKey } as const;
  const after = isGiven(query.cursor) ? readCursor(query.cursor, pages) : null;

  // The row comparison uses the same three columns as the ORDER BY, all descending, so "less than"
  // means "further down the list". After entry-2-1 comes entry-2-0 even when day and check-in time
  // are equal. Changing the order means changing the comparison and the cursor fields with it. One
  // row more than the page is fetched.
  const entries = await readEntries(
    database,
    `company_id = ? AND worker_id = ? AND date_key BETWEEN ? AND ?
      ${after ? 'AND (date_key, check_in_ts, entry_id) < (?, ?, ?)' : ''}
      ORDER BY date_key DESC, check_in_ts DESC, entry_id DESC LIMIT ?`,
    [
      companyId,
      workerId,
      fromDateKey,
      throughDateKey,
      ...(after ? [after.date, after.checkIn, after.entryId] : []),
      pageSize + 1,
    ],
  );
  const rows = entries.slice(0, pageSize);
  const last = rows.at(-1);
  // The extra row is not shown and only proves that there is more. With 12 entries and a size of
  // 12, 13 are asked for and 12 come, so there is no cursor. The key is taken from the last row
  // shown, which makes the extra row the first of the next page.
  const nextCursor: AttendanceHistoryCursor | null =
    last && entries.length > pageSize
      ? { ...pages, date: last.date, checkIn: last.checkIn, entryId: last.localEntryId }
      : null;
  return { rows, nextCursor: nextCursor && JSON.stringify(nextCursor) };
}

export async function readLatestAttendanceHistoryRow(
  database: SqliteConnection,
  scope: AttendanceHistoryScope,
): Promise<AttendanceHistoryRow | null> {
  const { companyId, workerId } = requireScope(scope);
  // Ordered by check-in time and not by day, with the entry id settling ties. No range applies, so
  // an old entry is found as well.
  const [latest] = await readEntries(
    database,
    'company_id = ? AND worker_id = ? ORDER BY check_in_ts DESC, entry_id DESC LIMIT 1',
    [companyId, workerId],
  );
  return latest ?? null;
}

/**
 * Callers must go on with the returned ids, which are trimmed: the cursor stores them and is
 * compared with them on the next page.
 */
function requireScope(scope: AttendanceHistoryScope): AttendanceHistoryScope {
  const companyId = trimmedText(scope.companyId);
  const workerId = trimmedText(scope.workerId);
  if (!companyId) throw new Error('offline_v2_history_company_required');
  if (!workerId) throw new Error('offline_v2_history_worker_required');
  return { companyId, workerId };
}

function requireDay(dayKey: string): number {
  // The strict form also matters for SQL, where days are compared as text. Midnight is taken in
  // UTC, where every day has the same length, so that the difference of two days is not bent by
  // summer time.
  const midnight = /^\d{4}-\d{2}-\d{2}$/.test(dayKey) ? Date.parse(`${dayKey}T00:00:00.000Z`) : Number.NaN;
  // Some engines roll 30 February over into March, and others answer NaN. Writing the date back
  // and comparing it with the key refuses both.
  const real = !Number.isNaN(midnight) && new Date(midnight).toISOString().startsWith(dayKey);
  if (!real) throw new Error('offline_v2_history_range_invalid');
  return midnight;
}

/**
 * Only null and undefined ask for the first page. Any other value has to pass readCursor, so a
 * broken cursor gives an error and not the first page once more.
 */
function isGiven(cursor: unknown): boolean {
  return cursor !== null && cursor !== undefined;
}

/** A cursor continues only the query that gave it. */
function readCursor(
  text: unknown,
  pages: Pick<AttendanceHistoryCursor, 'version' | 'companyId' | 'workerId' | 'fromDateKey' | 'throughDateKey'>,
): AttendanceHistoryCursor {
  const cursor = parseCursor(text);
  // A cursor that could not be parsed is null, matches no field and so fails here already.
  const sameQuery = Object.entries(pages).every(([key, value]) => cursor?.[key as keyof typeof pages] === value);
  // Being of the same query is not enough, as the sort key goes into the SQL: the day has to lie
  // in the range, and the check-in has to be a number. Number.isFinite does not convert, so the
  // text '1' is refused.
  const valid =
    cursor &&
    sameQuery &&
    typeof cursor.date === 'string' &&
    cursor.date >= pages.fromDateKey &&
    cursor.date <= pages.throughDateKey &&
    Number.isFinite(cursor.checkIn) &&
    isFilled(cursor.entryId);
  if (!valid) throw new Error('offline_v2_history_cursor_invalid');
  return cursor;
}

/**
 * The declared type is not checked here: valid JSON may hold anything, even null or a bare number.
 * Only readCursor makes sure of the fields.
 */
function parseCursor(text: unknown): AttendanceHistoryCursor | null {
  if (typeof text !== 'string' || text.length > MAX_CURSOR_LENGTH) return null;
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/**
 * Taken from the check-out of this entry that was queued last, by rowid. It is null for an entry
 * that needs no review, without such a check-out, or where its payload has no such counter. The
 * "e" is the alias that readEntries gives to the entries.
 */
const LAST_SEEN = `iif(e.needs_review = 1, (
  SELECT departure.payload_json -> 'health_counters' ->> 'lastSeenAt' FROM outbox_v2 departure
  WHERE departure.company_id = e.company_id AND departure.worker_id = e.worker_id AND departure.entry_id = e.entry_id
    AND departure.event_type = 'checkout_update'
  ORDER BY departure.rowid DESC LIMIT 1), NULL)`;

/**
 * An entry without a server id matches no official row, as a comparison with NULL is not true, and
 * so does not count as withdrawn.
 */
const IS_WITHDRAWN = `EXISTS (
  SELECT 1 FROM official_attendance_progress known
    JOIN official_attendance_mirror official ON official.scope_key = known.scope_key AND official.entry_id = e.server_entry_id
  WHERE known.company_id = e.company_id AND known.worker_id = e.worker_id
    AND ${isTakenBack('official')})`;

/**
 * The condition becomes part of the SQL text, together with any ORDER BY and LIMIT. It must hold a
 * ? for every value, and `values` must follow their order.
 */
async function readEntries(
  database: SqliteConnection,
  condition: string,
  values: SqlValue[],
): Promise<AttendanceHistoryRow[]> {
  // Has to come first, since the withdrawal test in the query reads the official attendance
  // tables.
  await prepareOfficialAttendanceTables(database);
  const entries = await database.all<StoredEntry>(
    `SELECT entry_id AS localEntryId, session_id AS sessionId, server_entry_id AS serverEntryId,
        company_id AS companyId, worker_id AS workerId, project_id AS projectId, project_name AS projectName,
        date_key AS date, check_in_ts AS checkIn, check_out_ts AS checkOut, hours_worked AS hoursWorked,
        operational_state AS operationalState, interrupted_at AS interruptedAt,
        interruption_reason AS interruptionReason, interruption_operation_id AS interruptionOperationId,
        local_revision AS localRevision, operation_id AS checkInOperationId, sync_state AS syncState,
        needs_review AS needsReview, ${IS_WITHDRAWN} AS isWithdrawn,
        ${CLOCK_OFFSET_OR_COPIED} AS clockOffset, ${LAST_SEEN} AS seenAt
      FROM time_entries_v2 e WHERE ${condition}`,
    values,
  );
  return entries.map(toHistoryRow);
}

function toHistoryRow({ clockOffset, seenAt, ...entry }: StoredEntry): AttendanceHistoryRow {
  // A check-out time alone does not end a visit: an interrupted one may have one and still shows
  // no hours.
  const ended = entry.operationalState !== 'interrupted' && entry.checkOut !== null;
  // The stored fields go first, so that the derived ones after them win. Clock offset and last
  // sighting are tested against null and not for truth: a known offset of 0 gives clockOffsetMs 0,
  // while an unknown one leaves the property out.
  return {
    ...entry,
    _id: entry.serverEntryId || entry.localEntryId,
    hoursWorked: ended ? entry.hoursWorked : null,
    operationalState: entry.operationalState ?? (entry.checkOut === null ? 'active' : 'closed'),
    needsReview: entry.needsReview === 1,
    isWithdrawn: entry.isWithdrawn === 1,
    _isLocal: entry.syncState !== 'synced',
    _isCanonicalLocal: true,
    ...(clockOffset !== null && { clockOffsetMs: clockOffset }),
    ...(seenAt !== null && { lastSeenAt: seenAt }),
  };
}
