import type { AttendanceHistoryRow } from '@/database/offlineV2';
import type { LocationSampleStamp } from '@/database/offlineV2/store/samples/reads';
import { isRunningShift } from '@/services/sessionAuthority/forgottenVisit';
import { isAwaitingOffice } from '@/utils/officeDecision';
import { finiteOrNull } from '@/utils/plainData';
import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import { type Shift, shiftDayOf, shiftsOf } from '@/utils/shifts';
import { phoneTime } from '@/utils/time';
import { workedHours } from '@/utils/workedHours';
import { formatRomaniaDay, formatWorkerTime } from '@/utils/workerDate';
import { isRefusedByOffice } from './entryStatus';
import { type DayState, type MonthLedger, type MonthLedgerDay, sumOf } from './monthLedger';

export interface SampleDayGroup {
  dayKey: string;
  samples: number;
  inZoneSamples: number;
  /** Of all samples, in a zone or not. */
  firstSeen: number;
  lastSeen: number;
  presenceSpanMinutes: number;
}

/**
 * A day on which the phone saw the worker at a site for far longer than the server has hours, or of which nobody knows when
 * he left.
 */
export interface SuspectDay {
  dayKey: string;
  reason: 'no_entry_with_presence' | 'short_entry_vs_presence' | 'visit_without_end';
  evidenceSummary?: Pick<SampleDayGroup, 'firstSeen' | 'lastSeen' | 'presenceSpanMinutes'>;
  suggestedDispute: { type: 'missing_hours' | 'wrong_hours'; date: number; prefillMessage: string };
}

const MOST_SUSPECTS = 3;
const NEVER_SUSPECT: readonly DayState[] = ['future', 'open', 'leave'];
/** Who is seen at a site again so soon has not left in between. */
const PAUSE_MS = 3_600_000;
const HALF_DAY_MS = 12 * 3_600_000;

/**
 * The day on which the worker came. A month has tens of thousands of stamps, in order: each is of the day of the one before,
 * until that is over and he has left.
 */
function createDayFinder(shifts: readonly Shift[]): (time: number, isInZone: boolean) => string {
  let [dayKey, from, midnight, until] = ['', 0, 0, 0];
  return (time, isInZone) => {
    if (time < from || time >= until) {
      const shift = shifts.find((one) => time >= one.from && time <= one.until);
      dayKey = shift?.dayKey ?? toRomaniaDateKey(time);
      from = getRomaniaDayStart(dayKey);
      midnight = getRomaniaDayStart(addDaysToKey(dayKey, 1));
      until = Math.max(midnight, shift?.until ?? 0);
    }
    if (isInZone) until = Math.max(until, Math.min(time + PAUSE_MS, midnight + HALF_DAY_MS));
    return dayKey;
  };
}

/** Oldest day first. */
export function groupSampleRowsByDay(
  rows: readonly LocationSampleStamp[] | null | undefined,
  shifts: readonly Shift[] = [],
): SampleDayGroup[] {
  const days = new Map<string, Omit<SampleDayGroup, 'presenceSpanMinutes'>>();
  const dayOf = createDayFinder(shifts);
  for (const { timestamp, projectId } of Array.isArray(rows) ? rows : []) {
    const dayKey = (finiteOrNull(timestamp) ?? 0) > 0 && dayOf(timestamp, Boolean(projectId));
    if (!dayKey) continue;
    const day = days.get(dayKey) ?? { dayKey, samples: 0, inZoneSamples: 0, firstSeen: timestamp, lastSeen: timestamp };
    day.samples += 1;
    if (projectId) day.inZoneSamples += 1;
    day.firstSeen = Math.min(day.firstSeen, timestamp);
    day.lastSeen = Math.max(day.lastSeen, timestamp);
    days.set(dayKey, day);
  }
  return [...days.values()]
    .map((day) => ({ ...day, presenceSpanMinutes: Math.round((day.lastSeen - day.firstSeen) / 60_000) }))
    .sort((one, other) => one.dayKey.localeCompare(other.dayKey));
}

/** Newest day first. What the office will hear of a visit anyway is nothing to complain about. */
export function findSuspectDays(
  ledger: Pick<MonthLedger, 'days'>,
  groups: readonly SampleDayGroup[],
  {
    minInZoneSamples = 20,
    minSpanMinutes = 60,
    visits = [],
    now = phoneTime.now(),
  }: {
    minInZoneSamples?: number;
    minSpanMinutes?: number;
    visits?: readonly AttendanceHistoryRow[];
    now?: number;
  } = {},
): SuspectDay[] {
  const shifts = shiftsOf(visits);
  const presences = new Map(groups.map((group) => [group.dayKey, group]));
  // Of any month: on the first, yesterday was in the last one.
  const withoutEnd = visits
    .filter((visit) => lacksEnd(visit, now))
    .map((visit) => [visit.date, askEnd(visit)] as const);
  const withFewHours = ledger.days.flatMap((day) => {
    const presence = presences.get(day.dayKey);
    if (!presence || NEVER_SUSPECT.includes(day.state)) return [];
    const { inZoneSamples, presenceSpanMinutes } = presence;
    const wasThere = inZoneSamples >= minInZoneSamples && presenceSpanMinutes >= minSpanMinutes;
    const recorded = visits.filter(({ checkIn }) => shiftDayOf(checkIn, shifts) === day.dayKey);
    if (!wasThere || recorded.some(isUndecided)) return [];
    const hours = Math.max(day.hours, sumOf(recorded, hoursOnPhone));
    return hours <= 0 || hours < presenceSpanMinutes / 60 / 2 ? [toSuspect({ ...day, hours }, presence)] : [];
  });
  return [...new Map(withoutEnd).values(), ...withFewHours]
    .sort((one, other) => other.dayKey.localeCompare(one.dayKey))
    .slice(0, MOST_SUSPECTS);
}

/** He left without a word, and the office has yet to say when. */
const lacksEnd = (visit: AttendanceHistoryRow, now: number) =>
  visit.checkOut === null &&
  (visit.needsReview || visit.operationalState === 'active') &&
  !isRunningShift(visit, now) &&
  !isRefusedByOffice(visit);

const isUndecided = (visit: AttendanceHistoryRow) => visit.checkOut === null || isAwaitingOffice(visit);

const hoursOnPhone = (visit: AttendanceHistoryRow) => (isRefusedByOffice(visit) ? 0 : workedHours(visit));

function askEnd({ date, checkIn }: AttendanceHistoryRow): SuspectDay {
  const day = formatRomaniaDay(date, { day: 'numeric', month: 'long' });
  return {
    dayKey: date,
    reason: 'visit_without_end',
    suggestedDispute: {
      type: 'missing_hours',
      date: getRomaniaDayStart(date),
      prefillMessage: `Pe ${day} am venit la muncă la ${formatWorkerTime(checkIn)}, dar pontajul nu are ora plecării.`,
    },
  };
}

/** The messages are for the office, and so Romanian in every language. */
function toSuspect({ dayKey, hours }: MonthLedgerDay, presence: SampleDayGroup): SuspectDay {
  const { firstSeen, lastSeen, presenceSpanMinutes } = presence;
  const date = formatRomaniaDay(dayKey, { day: 'numeric', month: 'long' });
  const range = `${formatWorkerTime(firstSeen)}–${formatWorkerTime(lastSeen)}`;
  const isMissing = hours <= 0;
  const complaint = isMissing ? 'ziua nu apare pontată' : `pontajul arată doar ${Number(hours.toFixed(1))}h`;
  return {
    dayKey,
    reason: isMissing ? 'no_entry_with_presence' : 'short_entry_vs_presence',
    evidenceSummary: { firstSeen, lastSeen, presenceSpanMinutes },
    suggestedDispute: {
      type: isMissing ? 'missing_hours' : 'wrong_hours',
      date: firstSeen,
      prefillMessage: `Pe ${date} am fost la locul de muncă aproximativ între ${range}, dar ${complaint}.`,
    },
  };
}
