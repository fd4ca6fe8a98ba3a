import type { AttendanceHistoryRow } from '@/database/offlineV2';
import { isCorrected } from '@/database/offlineV2/officialAttendanceMirrorRepository/corrections';
import {
  hasEndedSince,
  isEndForgotten,
  isMostlyWithin,
  isProvenOther,
  isProvenSame,
  type VisitRecord,
} from '@/database/offlineV2/sameVisit';
import { visitOfRow } from '@/database/offlineV2/store/history';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { latestByOffice } from '@/database/offlineV2/visitClock';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import { isRunningShift, longestKnownShiftMs, type VisitTimes } from '@/services/sessionAuthority/forgottenVisit';
import { isInReview, type ReviewedVisit } from '@/utils/officeDecision';
import { finiteOrNull, recordsOf } from '@/utils/plainData';
import { officeTime, phoneTime } from '@/utils/time';
import { byOffice } from '@/utils/time/captureSkew';
import { type WorkedVisit, workedHours } from '@/utils/workedHours';
import { deductedBreakMinutes, isRefusedByOffice, isShadowedEntry } from './entryStatus';

const HOUR_MS = 3_600_000;

/** One visit as lists show it, in the server's field names. */
export interface DisplayTimeEntry {
  _id?: string;
  companyId?: string;
  workerId?: string;
  projectId?: string;
  projectName?: string;
  /** Epoch milliseconds, or a Romania day. */
  date?: number | string | null;
  checkIn?: number | null;
  checkOut?: number | null;
  hoursWorked?: number | null;
  operationalState?: string | null;
  checkInOperationId?: string | null;
  /** The phone's ids of the entry and of its session. */
  mobileSegmentId?: string | null;
  mobileSessionId?: string | null;
  localEntryId?: string | null;
  payrollStatus?: string | null;
  lastSeenAt?: number | null;
  breakMinutes?: number | string | null;
  /** Of a row of the phone's ledger. */
  syncState?: string | null;
  /** The office has taken it back, or has decided against it: it is listed without hours. */
  isRefused?: boolean;

  /** The server has not confirmed the visit, or the phone's part of it. */
  _isLocal?: boolean;
  /** The phone's version is shown. */
  __local?: boolean;
  /** Phone and server disagree. */
  hasConflict?: boolean;
  /** May be counted twice. */
  hoursExcludedFromTotals?: boolean;
  /** What the phone recorded, beside a version that a person has settled. */
  _phoneObservation?: AttendanceHistoryRow;
  _localTransportState?: string;
  [field: string]: unknown;
}

/**
 * One list of the worker's visits, newest first. A visit that server and phone both tell of is shown once: as a person at
 * the company has settled it, else as the phone has it while the server does not know all of it. Every page tells his hours
 * by it.
 */
export function mergeLocalEntries(serverRows: unknown, localRows: unknown): DisplayTimeEntry[] {
  const local = recordsOf(localRows) as DisplayTimeEntry[];
  const canonical = local.filter((row) => row._isCanonicalLocal === true) as unknown as AttendanceHistoryRow[];
  const told = markWhereLeft(recordsOf(serverRows) as DisplayTimeEntry[], canonical, officeTime.now());

  // Who is seen to leave the site for an hour, and is there all day by the kiosk, has one entry for two visits. It tells
  // their hours once it has ended; those of an entry that was replaced stand in another one.
  const visitsById = groupBy(canonical, ({ _id }) => [_id]);
  const isLeftToPhone = ({ _id, checkOut, operationalState }: DisplayTimeEntry) =>
    isAttendanceOperationallyActive(checkOut, operationalState) && (visitsById.get(_id ?? '')?.length ?? 0) > 1;
  const byId = new Map(told.map((row) => [row._id, row]));
  const isCovered = (visit: AttendanceHistoryRow) => !visit._isLocal && doOverlap(byId.get(visit._id), visit);
  const server = told.filter((row) => !isShadowedEntry(row) && !isLeftToPhone(row));

  const pairs = pairVisits(server, canonical);
  const shown = server.map((row) => {
    const visit = pairs.get(row);
    return visit ? mergeVisit(row, visit) : row;
  });
  const paired = new Set(pairs.values());
  const unpaired = canonical.filter((row) => !paired.has(row) && !isCovered(row));
  // Whatever the office has made of it, the worker is still there, and every screen says so.
  const isRefused = (row: AttendanceHistoryRow) => isRefusedByOffice(row) && !isRunningShift(row, phoneTime.now());
  const doubles = findPossibleDoubles(unpaired, shown);
  const mark = <Row extends object>(row: Row) =>
    doubles.has(row) ? { ...row, hoursExcludedFromTotals: true, hasConflict: true } : row;

  const listed = new Set(shown.map(({ _id }) => String(_id)));
  const others = local.filter(
    ({ _isCanonicalLocal, _isLocal, _id }) =>
      !_isCanonicalLocal && _isLocal === true && _id && !listed.has(String(_id)),
  );
  return newestFirst([
    ...unpaired.map(
      (row): DisplayTimeEntry => ({
        ...(isRefused(row) ? { ...row, hoursWorked: null, isRefused: true } : mark(row)),
        __local: row._isLocal,
      }),
    ),
    ...others.map((row) => ({ ...row, __local: true })),
    ...shown.map(mark),
  ]).map((row) => (isEndUnknown(row) ? { ...row, operationalState: 'interrupted' } : row));
}

/**
 * Also where he had forgotten to leave, and has ended his visit the next morning: until a person has decided, the night does
 * not count.
 */
export function isEndUnknown(visit: VisitTimes & ReviewedVisit): boolean {
  return (
    visit.operationalState === 'interrupted' || (isInReview(visit) && isEndForgotten(visit, longestKnownShiftMs()))
  );
}

/**
 * An arrival that the office has booked does not run for a worker whom the phone has seen leave since. A core that gives up
 * a visit has seen nobody leave.
 */
export function markWhereLeft<Row extends VisitTimes & { projectId?: string | null }>(
  server: Row[],
  canonical: readonly AttendanceHistoryRow[],
  officeNow: number,
): Row[] {
  const visits = canonical.map(({ projectId, checkIn, checkOut, clockOffsetMs }) => ({
    projectId,
    checkInTs: checkIn,
    checkOutTs: checkOut,
    clockOffsetMs,
  }));
  const latest = latestByOffice(visits, officeNow);
  if (!latest) return server;
  const hasLeft = ({ projectId, checkIn, checkOut, operationalState }: Row) =>
    !!checkIn &&
    isAttendanceOperationallyActive(checkOut, operationalState) &&
    hasEndedSince(latest, { projectId, checkInTs: checkIn }, officeNow);
  return server.map((row) => (hasLeft(row) ? { ...row, hasLeft: true } : row));
}

/** The check-in, else the date. */
export const timeOfEntry = ({ checkIn, date }: { checkIn?: unknown; date?: unknown }) => Number(checkIn ?? date) || 0;

/** Rows of the same time keep their order. */
export function newestFirst<Row extends { checkIn?: unknown; date?: unknown }>(rows: Row[]): Row[] {
  return rows.sort((one, other) => timeOfEntry(other) - timeOfEntry(one));
}

/**
 * Only where exactly one row of each side tells of the visit. Of one that the office has divided, for hours that it had
 * booked in between, the phone knows one part's id once all was sent.
 */
function pairVisits(
  server: DisplayTimeEntry[],
  canonical: AttendanceHistoryRow[],
): Map<DisplayTimeEntry, AttendanceHistoryRow> {
  const known = groupBy(canonical, (visit) => [
    `id:${visit._id}`,
    `operation:${visit.checkInOperationId}`,
    `entry:${visit.localEntryId}`,
  ]);
  const candidates = server.map((row) => {
    const keys = [`id:${row._id}`, `operation:${row.checkInOperationId}`, `entry:${row.mobileSegmentId}`];
    const found = new Set(keys.flatMap((key) => known.get(key) ?? []));
    const served = visitOfEntry(row);
    const visits = [...found].filter((visit) => isProvenSame(served, visitOfRow(visit)));
    const exact = visits.filter((visit) => !isProvenOther(served, visitOfRow(visit)));
    return { row, visits: exact.length > 0 ? exact : visits };
  });
  const claims = groupBy(
    candidates.flatMap(({ visits }) => visits),
    (visit) => [visit],
  );
  return new Map(
    candidates.flatMap(({ row, visits }) => {
      const [visit] = visits;
      if (!visit || visits.length > 1) return [];
      const isPart = !visit._isLocal && visit._id === row._id;
      return isPart || claims.get(visit)!.length === 1 ? [[row, visit] as const] : [];
    }),
  );
}

function groupBy<Item, Key>(items: readonly Item[], keysOf: (item: Item) => Key[]): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>();
  for (const item of items) {
    for (const key of keysOf(item)) {
      const group = groups.get(key);
      if (group) group.push(item);
      else groups.set(key, [item]);
    }
  }
  return groups;
}

function visitOfEntry(row: DisplayTimeEntry): VisitRecord {
  const { companyId, workerId, projectId, checkIn, _id, checkInOperationId, mobileSegmentId, mobileSessionId } = row;
  const ids = { serverEntryId: _id, checkInOperationId, entryId: mobileSegmentId, sessionId: mobileSessionId };
  return { companyId, workerId, projectId, checkInTs: checkIn, ...ids };
}

function mergeVisit(served: DisplayTimeEntry, visit: AttendanceHistoryRow): DisplayTimeEntry {
  // A clock that is off by more than half a day is not corrected: the office has its word as it was told.
  const isAsTold = served.checkIn === visit.checkIn;
  // Under this id the open visit is looked for in the list.
  const row = {
    ...served,
    localEntryId: visit.localEntryId,
    lastSeenAt: visit.lastSeenAt,
    ...(isAsTold && { clockOffsetMs: visit.clockOffsetMs }),
  };
  const isCheckOutOther = (row.checkOut ?? null) !== (visit.checkOut && byOffice(visit.checkOut, visit.clockOffsetMs));
  const isOpenHere = isAttendanceOperationallyActive(visit.checkOut, visit.operationalState);
  const isOpenThere = isAttendanceOperationallyActive(row.checkOut, row.operationalState);
  if (isOpenHere && !isOpenThere) return { ...row, ...visit, _id: row._id, __local: visit._isLocal, hasConflict: true };
  const lacksDeparture = isOpenThere && !isOpenHere;
  if (visit.syncState === 'resolved_by_review' || (isSettledByPerson(row) && !lacksDeparture)) {
    // A break that the office has deducted contradicts nobody.
    const areHoursOther = minutesOf(row) + (deductedBreakMinutes(row) ?? 0) !== minutesOf(visit);
    return {
      ...row,
      _phoneObservation: { ...visit },
      hasConflict: isCheckOutOther || areHoursOther || row.projectId !== visit.projectId,
      _localTransportState: visit.syncState,
    };
  }
  if (!visit._isLocal && !lacksDeparture) return row;
  return {
    ...row,
    ...visit,
    ...(isSettledByPerson(row) && row.checkIn && countedFrom(row.checkIn, visit)),
    _id: row._id,
    __local: visit._isLocal,
    hasConflict: isCheckOutOther || stateOf(row) !== visit.operationalState,
  };
}

const minutesOf = (visit: WorkedVisit) => Math.round((workedHours(visit) ?? 0) * 60);

/** The office has corrected the arrival, and has yet to hear of the departure: both are told by its clock. */
function countedFrom(arrival: number, { checkIn, checkOut, hoursWorked, clockOffsetMs }: AttendanceHistoryRow) {
  const laterMs = arrival - byOffice(checkIn, clockOffsetMs);
  return {
    checkIn: arrival,
    checkOut: checkOut && byOffice(checkOut, clockOffsetMs),
    hoursWorked: hoursWorked && Math.max(0, hoursWorked - laterMs / HOUR_MS),
  };
}

function stateOf({ operationalState, checkOut }: DisplayTimeEntry): string {
  return operationalState ?? ((checkOut ?? null) === null ? 'active' : 'closed');
}

function isSettledByPerson(row: DisplayTimeEntry): boolean {
  const { approvedMinutesOverride, approvedAt, rejectedAt, lockedPeriod } = row;
  return (
    finiteOrNull(approvedMinutesOverride) !== null ||
    Boolean(approvedAt || rejectedAt || lockedPeriod) ||
    isCorrected(row)
  );
}

/** Rows of both sides that could be one visit, and that nothing proves to be. */
function findPossibleDoubles(unpaired: AttendanceHistoryRow[], shown: DisplayTimeEntry[]): Set<object> {
  const placeOf = ({ companyId, workerId, projectId, checkIn }: DisplayTimeEntry | AttendanceHistoryRow) =>
    JSON.stringify([companyId, workerId, projectId, checkIn]);
  const byPlace = groupBy(
    shown.filter((row) => row._isCanonicalLocal !== true),
    (row) => [placeOf(row)],
  );
  const refused = unpaired.filter((visit) => visit.needsReview && shown.some((row) => doOverlap(row, visit)));
  return new Set([
    ...refused,
    ...unpaired.flatMap((visit) => {
      const rows = (byPlace.get(placeOf(visit)) ?? []).filter(
        (row) => !isProvenOther(visitOfEntry(row), visitOfRow(visit)),
      );
      return rows.length > 0 ? [visit, ...rows] : [];
    }),
  ]);
}

/** The phone recorded by itself what its worker had also recorded at the kiosk. */
function doOverlap(row: DisplayTimeEntry | undefined, visit: AttendanceHistoryRow): boolean {
  const { workerId, checkIn, checkOut, clockOffsetMs } = visit;
  if (row?.workerId !== workerId || !row.checkIn || !row.checkOut || !checkOut) return false;
  const atKiosk = { checkInTs: row.checkIn, checkOutTs: row.checkOut };
  const seen = { checkInTs: byOffice(checkIn, clockOffsetMs), checkOutTs: byOffice(checkOut, clockOffsetMs) };
  return isMostlyWithin(seen, atKiosk);
}

/** Puts the open visit at the head of a list that does not have it yet. */
export function withDisplayActiveEntry(
  rows: DisplayTimeEntry[],
  session: ActiveSession | null | undefined,
): DisplayTimeEntry[] {
  if (!session) return rows;
  const { workerId, projectId, projectName, checkInTime, offlineV2EntryId, localEntryId } = session;
  const entryId = offlineV2EntryId ?? localEntryId;
  const isListed = (row: DisplayTimeEntry) =>
    row._id === entryId || row.localEntryId === entryId || row.mobileSegmentId === entryId;
  if (entryId && rows.some(isListed)) return rows;
  return [
    {
      _id: entryId ?? `local-active-session:${workerId}:${checkInTime}`,
      _isLocal: true,
      __local: true,
      workerId,
      projectId,
      projectName,
      localEntryId: entryId,
      checkIn: checkInTime,
      date: checkInTime,
      checkOut: null,
      operationalState: 'active',
      hoursWorked: null,
    },
    ...rows,
  ];
}
