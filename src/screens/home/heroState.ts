import type { AttendanceHistoryRow } from '@/database/offlineV2';
import { copy } from '@/i18n/copy';
import { isAwaitingOffice } from '@/services/hours/entryStatus';
import type { AttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { type Time, toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatWorkerTime, WORKER_DATE_FALLBACK } from '@/utils/workerDate';

const PROGRAMME_HOURS = 8;

type Visit = { date?: Time } & Parameters<typeof isAwaitingOffice>[0];

export interface HeroInput {
  /** The Romania day. */
  today: string;
  truth: Pick<
    AttendanceDisplayTruth,
    'isCheckedIn' | 'todayHours' | 'workedFrom' | 'workedUntil' | 'hoursCompleteness' | 'unknownDepartureToday'
  >;
  history: {
    available: boolean;
    loaded: boolean;
    error: string | null;
    latestEntry: (Visit & Pick<AttendanceHistoryRow, 'checkIn' | 'checkOut' | 'hoursWorked'>) | null;
  };
  /** His visits as the phone knows them, of any day. */
  visits: readonly Visit[];
  projectName?: string | null;
}

type Phase = 'reading' | 'unreadable' | 'on_shift' | 'unknown_departure' | 'ended' | 'free';

/** Plain values that stay the same for a minute, so that the card is not drawn again each second. */
export interface HeroState {
  phase: Phase;
  isCheckedIn: boolean;
  /** The office has all of these hours. */
  isReceived: boolean;
  title: string;
  caption: string;
  /** A dash while the phone's own record is not known. */
  value: string;
  /** Of the programme, from 0 to 1. */
  progress: number;
  programme: string | null;
  overtime: string | null;
  label: string;
}

const TITLES: Readonly<Record<Phase, string>> = {
  reading: 'VERIFICĂM PONTAJUL',
  unreadable: 'PONTAJ INDISPONIBIL',
  on_shift: 'ÎN TURĂ',
  unknown_departure: 'PLECARE NECLARIFICATĂ',
  ended: 'ZI ÎNCHEIATĂ',
  free: 'LIBER',
};

/** To the minute, as the hours are written. */
export const toWholeMinutes = (hours: number) => Math.round(hours * 60) / 60;

function phaseOf({ truth, history }: HeroInput): Phase {
  if (history.available && history.error) return 'unreadable';
  if (history.available && !history.loaded) return 'reading';
  if (truth.isCheckedIn) return 'on_shift';
  if (truth.unknownDepartureToday) return 'unknown_departure';
  return truth.todayHours > 0 ? 'ended' : 'free';
}

function captionOf(phase: Phase, { truth }: HeroInput): string {
  if (phase === 'reading') return copy('citim datele salvate pe telefon');
  if (phase === 'unreadable') return copy('apasă pentru a reîncerca');
  if (truth.hoursCompleteness === 'partial') return copy('ore cunoscute · total incomplet');
  const { workedFrom, workedUntil } = truth;
  if (phase === 'on_shift' && workedFrom) return copy('din {{time}}', { time: formatWorkerTime(workedFrom) });
  if (phase !== 'ended') return copy('azi · nicio tură încă');
  if (!workedFrom || !workedUntil) return copy('azi · ore înregistrate');
  return copy('azi · {{start}}–{{end}}', { start: formatWorkerTime(workedFrom), end: formatWorkerTime(workedUntil) });
}

/**
 * A night shift counts for the day on which it began. Whoever has just ended one would else read that he has not worked,
 * with the hours gone that the card showed him a minute ago.
 */
function withNightShift(input: HeroInput): HeroInput {
  const { truth, history, today } = input;
  const { latestEntry } = history;
  const hasEndedToday = !!latestEntry?.checkOut && toRomaniaDateKey(latestEntry.checkOut) === today;
  if (!hasEndedToday || !latestEntry.hoursWorked || truth.isCheckedIn || truth.todayHours > 0) return input;
  const { hoursWorked: todayHours, checkIn: workedFrom, checkOut: workedUntil } = latestEntry;
  return {
    ...input,
    truth: { ...truth, todayHours, workedFrom, workedUntil },
    visits: [{ ...latestEntry, date: today }],
  };
}

export function deriveHeroState(given: HeroInput): HeroState {
  const input = withNightShift(given);
  const { todayHours, hoursCompleteness, isCheckedIn } = input.truth;
  const phase = phaseOf(input);
  const isKnown = phase !== 'reading' && phase !== 'unreadable';
  const isPartial = hoursCompleteness === 'partial';
  const hours = formatHoursMinutes(todayHours);
  const place = phase === 'on_shift' && input.projectName ? ` · ${input.projectName.toUpperCase()}` : '';
  const title = copy(TITLES[phase]) + place;
  const caption = captionOf(phase, input);
  const ofProgramme = todayHours >= PROGRAMME_HOURS ? '8h de program' : `${hours} / 8h`;
  const spoken = isKnown ? `${copy(isPartial ? 'Ore cunoscute azi, total incomplet' : 'Ore azi')}: ${hours}` : caption;
  return {
    phase,
    isCheckedIn,
    isReceived: !input.visits.some((visit) => toRomaniaDateKey(visit.date) === input.today && isAwaitingOffice(visit)),
    title,
    caption,
    value: isKnown ? hours : WORKER_DATE_FALLBACK,
    progress: Math.min(1, toWholeMinutes(todayHours) / PROGRAMME_HOURS),
    programme: todayHours > 0 && !isPartial ? ofProgramme : null,
    overtime: todayHours > PROGRAMME_HOURS ? `+${formatHoursMinutes(todayHours - PROGRAMME_HOURS)} suplimentar` : null,
    label: `${title}. ${spoken}`,
  };
}
