import type { AttendanceCoreUiProjection, NativeActiveSession } from '#platform/attendanceCore';
import type { AttendanceHistoryRow, OpenCanonicalSession } from '@/database/offlineV2';
import { isSameVisit } from '@/database/offlineV2/sameVisit';
import { visitOfRow } from '@/database/offlineV2/store/history';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { type ActiveSession, visitOf } from '@/services/attendanceCore/activeSessionPointer';
import type { ReadState } from '@/services/foundation/readState';
import { isRunningShift, runningHoursBeside } from '@/services/sessionAuthority/forgottenVisit';
import {
  isOverInCore,
  mapOfflineV2EntryToActiveSession,
  mapServerEntryToActiveSession,
  type ServerOpenEntry,
  sessionsMatch,
} from '@/services/sessionAuthority/sessionAuthorityResolver/sessions';
import { areHoursRefused, isInReview, type ReviewedVisit } from '@/utils/officeDecision';
import { dropUndefined, finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { type Time, toRomaniaDateKey } from '@/utils/romaniaDay';
import { shiftDayOf, shiftsOf } from '@/utils/shifts';
import { asClockStandsNow, phoneTime } from '@/utils/time';
import { byOffice, MIN_CORRECTION_MS } from '@/utils/time/captureSkew';
import { raisedByOffice, workedHours } from '@/utils/workedHours';
import type { HoursCompleteness } from '@/utils/workerWeekStats';

/** What the phone's own ledger says of the signed-in worker. */
export interface LocalAttendanceDisplaySnapshot {
  readState?: ReadState;
  /** Of any day. */
  latestEntry: AttendanceHistoryRow | null;
  activeEntry: OpenCanonicalSession | null;
  rows: readonly AttendanceHistoryRow[];
  /** Of this week. */
  coverage: HoursCompleteness;
}

type ShownEntry = ReviewedVisit &
  ServerOpenEntry & {
    date?: Time;
    localEntryId?: string | null;
    /** It is told as the phone has it. */
    _isCanonicalLocal?: unknown;
    hoursExcludedFromTotals?: boolean;
    hasLeft?: boolean;
    hoursWorked?: number | null;
  };

export interface AttendanceDisplayInput {
  now?: number;
  currentCompanyId?: string | null;
  currentWorkerId?: string | null;
  canonical?: LocalAttendanceDisplaySnapshot | null;
  /** His visits as phone and office know them together, so that the hours are those of every list. */
  entries?: readonly ShownEntry[] | null;
  /** The time tracking service's; counts only on a phone without the ledger. */
  localActiveSession?: ActiveSession | null;
  nativeProjection?: AttendanceCoreUiProjection | null;
  nativeProjectionStale?: boolean;
  server?: { todayHours?: number } | null;
}

export interface AttendanceDisplayTruth {
  source: 'local' | 'native' | 'server' | 'none';
  activeSession: ActiveSession | null;
  isCheckedIn: boolean;
  /**
   * When the running visit began, by the phone's clock as it stands now: for how long it has lasted. Null where he forgot to
   * leave: he still can, and nothing counts on through the night.
   */
  runningSince: number | null;
  /** The open visit is longer than any shift. */
  isForgotten: boolean;
  /** Of the shift whose hours these are: all of a night's count for the evening on which it began. */
  dayKey: string;
  /** The running visit included. */
  todayHours: number;
  /** While a visit runs: the day for which lists count it, with all hours of that day. */
  runningDay: { dayKey: string; hours: number } | null;
  /** The first arrival of these hours, and the last departure; null where only the server's total is known. */
  workedFrom: number | null;
  workedUntil: number | null;
  /** Some of these hours were over before the running visit began. */
  hasEarlierVisits: boolean;
  hoursCompleteness: HoursCompleteness;
  /** Nobody knows when one of the day's visits ended, or the one that is still open. */
  unknownDepartureToday: boolean;
  /** A person at the office has yet to decide on some of these hours. */
  isInReview: boolean;
  pendingCheckIn: NonNullable<AttendanceCoreUiProjection['pendingCheckIn']> | null;
  pendingCheckOut: NonNullable<AttendanceCoreUiProjection['pendingCheckOut']> | null;
}

/** No shift began earlier that is still the present one. */
const LATEST_MS = 3 * 86_400_000;

/** What a screen shows as the worker's attendance at this moment: the ledger first, then the native core, then the server. */
export function deriveAttendanceDisplayTruth(input: AttendanceDisplayInput): AttendanceDisplayTruth {
  const { canonical, server, nativeProjection, currentCompanyId, currentWorkerId } = input;
  const now = finiteOrNull(input.now) ?? phoneTime.now();
  const isReady = !canonical?.readState || canonical.readState === 'ready';
  const ledger = readLedger(input);
  const visits = input.entries?.filter(({ workerId }) => workerId === currentWorkerId) ?? ledger.rows;

  const isBlocked = nativeProjection?.blockingReasonCode === 'attendance_core_unavailable';
  const projection = input.nativeProjectionStale === true || isBlocked ? null : (nativeProjection ?? null);
  const shownByCore = resolveNativeProjectionDisplaySession({
    activeSession: projection?.activeSession,
    currentWorkerId,
    currentCompanyId,
  });
  const isOverInLedger = (session: ActiveSession) =>
    ledger.rows.some((row) => !isOpen(row) && isSameVisit(visitOfRow(row), visitOf(session)));
  const native = isReady && shownByCore && !isOverInLedger(shownByCore) ? shownByCore : null;

  const held = canonical ? ledger.open && mapOfflineV2EntryToActiveSession(ledger.open) : input.localActiveSession;
  const local = (isReady && held) || null;
  const own = local ?? native;
  // What the phone has recorded itself it has told by now: a row of it may be older than that.
  const ofOffice = own || !isReady ? [] : visits.filter(({ localEntryId }) => !localEntryId);
  const running = ofOffice.find((visit) => isRunningShift(visit, now));
  const activeSession = own ?? mapServerEntryToActiveSession(running);

  const toldByOffice = own
    ? visits.find((visit) => isOfficesArrival(visit, own, ledger.openOffsetMs))
    : (running ?? findForgotten(visits));
  const openSince = finiteOrNull(toldByOffice?.checkIn ?? activeSession?.checkInTime);
  const offsetThenMs = toldByOffice ? 0 : local ? ledger.openOffsetMs : undefined;
  const isForgotten =
    openSince !== null && !isRunningShift({ checkIn: openSince, clockOffsetMs: offsetThenMs, _isLocal: true }, now);
  const runningFrom = isForgotten ? null : openSince;

  const cameOn = toRomaniaDateKey(runningFrom);
  // This runs each second, on an engine that compiles nothing.
  const latest = visits.filter(({ checkIn }) => !checkIn || now - checkIn < LATEST_MS);
  const shifts = isReady ? shiftsOf([...latest, { checkIn: runningFrom }]) : [];
  const today = toRomaniaDateKey(now);
  const hoursOn = (key: string) => readVisits(latest.filter(({ date }) => toRomaniaDateKey(date) === key)).closedHours;
  const hoursToday = hoursOn(today);
  const onlyAtOffice = raisedByOffice(hoursToday, knownHours(server?.todayHours)) - hoursToday;
  const dayKey = onlyAtOffice > 0 && !activeSession ? today : shiftDayOf(runningFrom ?? now, shifts);
  const day = readVisits(
    latest.filter(({ checkIn, date }) => (checkIn ? shiftDayOf(checkIn, shifts) : toRomaniaDateKey(date)) === dayKey),
  );
  const isToldByServer = dayKey === today && !day.hasUnknownDeparture;
  const runningSince = runningFrom === null ? null : asClockStandsNow(runningFrom, offsetThenMs);
  const elapsedHours = runningHoursBeside(day.counted, runningSince ?? now, now);
  const isPartial = !isReady || day.hasUnknownDeparture || canonical?.coverage === 'partial';
  const isShownByCore = sessionsMatch(activeSession, native);

  return {
    source: (local && 'local') ?? (native && 'native') ?? (server ? 'server' : 'none'),
    activeSession,
    isCheckedIn: activeSession !== null,
    runningSince,
    isForgotten,
    dayKey,
    todayHours: isReady ? day.closedHours + Math.max(elapsedHours, isToldByServer ? onlyAtOffice : 0) : 0,
    runningDay: runningFrom === null ? null : { dayKey: cameOn, hours: hoursOn(cameOn) + elapsedHours },
    // Without any it is infinite, which is no time.
    workedFrom: isReady ? finiteOrNull(Math.min(...day.arrivals, runningSince ?? Number.POSITIVE_INFINITY)) : null,
    workedUntil: isReady && runningFrom === null ? finiteOrNull(Math.max(...day.departures)) : null,
    hasEarlierVisits: runningFrom !== null && day.departures.length > 0,
    hoursCompleteness: isPartial ? 'partial' : 'complete',
    unknownDepartureToday: day.hasUnknownDeparture || isForgotten,
    isInReview: day.isInReview,
    pendingCheckIn: (isReady && !activeSession && projection?.pendingCheckIn) || null,
    pendingCheckOut: (isShownByCore && projection?.pendingCheckOut) || null,
  };
}

/** What the ledger holds of the signed-in worker, and of nobody else. */
function readLedger({ canonical, currentCompanyId, currentWorkerId }: AttendanceDisplayInput) {
  const isOwn = <Record extends { companyId: string; workerId: string }>(
    record: Record | null | undefined,
  ): record is Record => record?.companyId === currentCompanyId && record?.workerId === currentWorkerId;

  const latest = isOwn(canonical?.latestEntry) ? canonical.latestEntry : null;
  const byEntry = new Map<string, AttendanceHistoryRow>();
  for (const row of [...(canonical?.rows ?? []), latest]) if (isOwn(row)) byEntry.set(row.localEntryId, row);

  const entry = canonical?.activeEntry;
  const row = entry && byEntry.get(entry.entryId);
  const isActive = isOwn(entry) && isAttendanceOperationallyActive(entry.checkOutTs, entry.operationalState);
  // The two are read side by side: a row that has ended since is the newer one.
  const open = isActive && (!row || isOpen(row)) ? entry : null;
  // Only the row tells it of a visit that began at a kiosk.
  const openOffsetMs = open?.clockOffsetMs ?? row?.clockOffsetMs;
  return { rows: [...byEntry.values()], open, openOffsetMs };
}

/**
 * The phone goes on knowing its visit by its own arrival. What counts is the office's, once that differs: somebody else saw
 * him come earlier, or a person has corrected it. Otherwise the phone's stands: it is by the same clock as its hours, however
 * wrong that is.
 */
function isOfficesArrival(visit: ShownEntry, own: ActiveSession, clockOffsetMs: number | null | undefined): boolean {
  const { checkIn, localEntryId, _isCanonicalLocal: isOfPhone, _phoneObservation: settled } = visit;
  if (isOfPhone || !checkIn || !isOpen(visit) || !localEntryId) return false;
  const earlierMs = byOffice(own.checkInTime, clockOffsetMs) - checkIn;
  const isOther = (settled ? Math.abs(earlierMs) : earlierMs) >= MIN_CORRECTION_MS;
  return isOther && localEntryId === (own.offlineV2EntryId ?? own.localEntryId);
}

/** Nobody has told the office when he left, and he has not come since. This phone has nothing to end: he can come anew. */
function findForgotten([latest]: readonly ShownEntry[]): ShownEntry | undefined {
  return latest && !latest.localEntryId && !latest.hasLeft && isOpen(latest) ? latest : undefined;
}

function readVisits(visits: readonly ShownEntry[]) {
  const ofDay = visits.filter((visit) => !visit.hoursExcludedFromTotals && !areHoursRefused(visit));
  const closed = ofDay.filter(({ checkOut, operationalState }) => checkOut && operationalState !== 'interrupted');
  const counted = closed.filter((visit) => hoursOf(visit) > 0);
  return {
    hasUnknownDeparture: ofDay.some(({ operationalState }) => operationalState === 'interrupted'),
    isInReview: ofDay.some(isInReview),
    counted,
    closedHours: counted.reduce((sum, visit) => sum + hoursOf(visit), 0),
    arrivals: counted.flatMap(({ checkIn }) => checkIn ?? []),
    departures: counted.flatMap(({ checkOut }) => checkOut ?? []),
  };
}

const hoursOf = (visit: ShownEntry) => knownHours(workedHours(visit));

function knownHours(value: unknown): number {
  return Math.max(0, finiteOrNull(value) ?? 0);
}

function isOpen({ checkOut, operationalState }: ShownEntry): boolean {
  return isAttendanceOperationallyActive(checkOut, operationalState);
}

/** The native core's open visit, fit to be shown to this worker; null when it is over, somebody else's or incomplete. */
export function resolveNativeProjectionDisplaySession({
  activeSession: session,
  currentWorkerId,
  currentCompanyId,
  staleNativeProjection = false,
  projectionCleared = false,
}: {
  activeSession: NativeActiveSession | null | undefined;
  currentWorkerId?: string | null;
  currentCompanyId?: string | null;
  staleNativeProjection?: boolean;
  projectionCleared?: boolean;
}): ActiveSession | null {
  if (!session || staleNativeProjection || projectionCleared || isOverInCore(session)) return null;

  const text = (value: unknown) => trimmedOrNull(value) ?? undefined;
  const workerId = text(session.workerId);
  const isOthers = (text(currentWorkerId) ?? workerId) !== workerId;
  const [companyId, company] = [text(session.companyId), text(currentCompanyId)];
  if (!workerId || isOthers || (companyId && company && companyId !== company)) return null;

  const siteName = text(session.siteName);
  const projectId = text(session.projectId);
  const projectName = text(session.projectName) ?? siteName;
  const checkInTime = finiteOrNull(session.checkInTs) ?? finiteOrNull(session.startedAt);
  if (!projectId || !projectName || checkInTime === null) return null;
  return dropUndefined<ActiveSession>({
    workerId,
    projectId,
    projectName,
    runtimeCandidateKey: text(session.runtimeCandidateKey) ?? text(session.siteId),
    runtimeSiteName: text(session.runtimeSiteName) ?? siteName ?? projectName,
    candidateId: text(session.candidateId),
    candidateRole: text(session.candidateRole),
    checkInTime,
    date: toRomaniaDateKey(checkInTime),
    localEntryId: text(session.localEntryId),
    offlineV2SessionId: text(session.offlineV2SessionId),
    offlineV2EntryId: text(session.offlineV2EntryId),
  });
}
