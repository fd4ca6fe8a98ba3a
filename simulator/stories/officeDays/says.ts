import { describeRecentEntry } from '@/services/hours/entryWording';
import { phoneTime } from '@/utils/time';
import { workedHours } from '@/utils/workedHours';
import type { Shown } from './screens';

/** What the worker reads at one moment. */
export interface Says {
  /** By the phone's clock, which may be wrong. */
  now: number;
  /** Whether he is at work, by each screen and by the visit that the application holds. */
  isAtWork: Record<'home' | 'attendance' | 'hours' | 'calendar' | 'visit', boolean>;
  /** Minutes: home's are those of the shift, the others' those of its dates. */
  today: Record<'home' | 'week' | 'hours' | 'calendar', number | null>;
  /** What he reads to wait for a decision: which arrivals and departures of which visits. */
  reviews: { visit: string; what: string }[];
  isDayInReview: boolean;
  /** Home tells when he begins tomorrow. */
  worksTomorrow: boolean;
  /** The attendance screen tells him to come. */
  isAwaited: boolean;
}

const sumOf = (days: { hours?: number | null }[]) => days.reduce((sum, { hours }) => sum + (hours ?? 0), 0);

const minutesIn = (hours: number | null | undefined) => (typeof hours === 'number' ? Math.round(hours * 60) : null);

/** "4h 2m", "35 min", "—" */
function minutesOf(text: string): number | null {
  const [, hours, minutes] = /^(?:(\d+)h)?\s*(?:(\d+) ?m)?/.exec(text)!;
  return hours || minutes ? Number(hours ?? 0) * 60 + Number(minutes ?? 0) : null;
}

export function whatScreensSay(
  { home, attendance, hours, months, review }: Shown,
  dayKeys: readonly string[],
  hasVisit: boolean,
): Says {
  const entries = hours.rows.flatMap(({ dateKey, entry }) => (entry && dayKeys.includes(dateKey) ? [entry] : []));
  const isOfShift = ({ dayKey }: { dayKey: string }) => dayKeys.includes(dayKey);
  const days = Object.values(months).flatMap(({ calendar }) => calendar.days.filter(isOfShift));
  const isRunning = (entry: object) => {
    const { isOpen, isStaleOpen } = describeRecentEntry(entry);
    return isOpen && !isStaleOpen;
  };
  const counted = entries.filter(({ hoursExcludedFromTotals, isRefused }) => !hoursExcludedFromTotals && !isRefused);
  return {
    now: phoneTime.now(),
    isAtWork: {
      home: home.hero.isCheckedIn,
      attendance: attendance.isCheckedIn,
      hours: entries.some(isRunning),
      // What waits for a decision marks the day before all else; its sheet lists the visit.
      calendar: days.some((day) => day.state === 'open' || [...day.localEntries, ...day.serverEntries].some(isRunning)),
      visit: hasVisit,
    },
    today: {
      home: minutesOf(home.hero.value),
      week: minutesIn(sumOf(home.weekStats.days.filter(({ dateKey }) => dayKeys.includes(dateKey)))),
      hours: minutesIn(counted.reduce((sum, entry) => sum + (workedHours(entry) ?? 0), 0)),
      calendar: minutesIn(sumOf(days.map(({ serverHours }) => ({ hours: serverHours })))),
    },
    reviews: review.items!.map(({ recordId, id, operation }) => ({ visit: recordId ?? id, what: operation })),
    worksTomorrow: home.tomorrow !== null,
    isAwaited: !attendance.view.isResting && attendance.status.title === 'Te pontăm când ajungi la lucru',
    isDayInReview: days.some(({ state }) => state === 'pending_review'),
  };
}
