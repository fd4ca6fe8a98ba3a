import type { LocationSampleStamp } from '@/database/offlineV2/store/samples/reads';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { finiteOrNull } from '@/utils/plainData';
import { addDaysToKey, getRomaniaDayStart, toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatRomaniaDay, formatWorkerTime } from '@/utils/workerDate';
import type { DayState, MonthLedger, MonthLedgerDay } from './monthLedger';

export interface SampleDayGroup {
  dayKey: string;
  samples: number;
  inZoneSamples: number;
  /** Of all samples, in a zone or not. */
  firstSeen: number;
  lastSeen: number;
  presenceSpanMinutes: number;
}

/** A day on which the phone saw the worker at a site for far longer than the server has hours. */
export interface SuspectDay {
  dayKey: string;
  reason: 'no_entry_with_presence' | 'short_entry_vs_presence';
  evidenceSummary: Pick<SampleDayGroup, 'firstSeen' | 'lastSeen' | 'presenceSpanMinutes'>;
  suggestedDispute: { type: 'missing_hours' | 'wrong_hours'; date: number; prefillMessage: string };
}

const MOST_SUSPECTS = 3;
const NEVER_SUSPECT: readonly DayState[] = ['future', 'open', 'leave'];

/** A month has tens of thousands of stamps, in order: nearly each lies on the day of the one before. */
function createDayFinder(): (time: number) => string {
  let day = { key: '', start: 0, end: 0 };
  return (time) => {
    if (!(time >= day.start && time < day.end)) {
      const key = toRomaniaDateKey(time);
      day = { key, start: getRomaniaDayStart(key), end: getRomaniaDayStart(addDaysToKey(key, 1)) };
    }
    return day.key;
  };
}

/** Oldest day first. */
export function groupSampleRowsByDay(rows: readonly LocationSampleStamp[] | null | undefined): SampleDayGroup[] {
  const days = new Map<string, Omit<SampleDayGroup, 'presenceSpanMinutes'>>();
  const dayOf = createDayFinder();
  for (const { timestamp, projectId } of Array.isArray(rows) ? rows : []) {
    const dayKey = (finiteOrNull(timestamp) ?? 0) > 0 && dayOf(timestamp);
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

/** Newest day first. */
export function findSuspectDays(
  ledger: Pick<MonthLedger, 'days'>,
  groups: readonly SampleDayGroup[],
  { minInZoneSamples = 20, minSpanMinutes = 60 } = {},
): SuspectDay[] {
  const presences = new Map(groups.map((group) => [group.dayKey, group]));
  return ledger.days
    .flatMap((day) => {
      const presence = presences.get(day.dayKey);
      if (!presence || NEVER_SUSPECT.includes(day.state)) return [];
      const { inZoneSamples, presenceSpanMinutes } = presence;
      const wasThere = inZoneSamples >= minInZoneSamples && presenceSpanMinutes >= minSpanMinutes;
      return wasThere && (day.hours <= 0 || day.hours < presenceSpanMinutes / 60 / 2) ? [toSuspect(day, presence)] : [];
    })
    .sort((one, other) => other.dayKey.localeCompare(one.dayKey))
    .slice(0, MOST_SUSPECTS);
}

/** The message is for the office, and so Romanian in every language. */
function toSuspect({ dayKey, hours }: MonthLedgerDay, presence: SampleDayGroup): SuspectDay {
  const { firstSeen, lastSeen, presenceSpanMinutes } = presence;
  const date = formatRomaniaDay(dayKey, { day: 'numeric', month: 'long' });
  const range = `${formatWorkerTime(firstSeen)}–${formatWorkerTime(lastSeen)}`;
  const isMissing = hours <= 0;
  const complaint = isMissing ? 'ziua nu apare pontată' : `pontajul arată doar ${formatHoursMinutes(hours)}`;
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
