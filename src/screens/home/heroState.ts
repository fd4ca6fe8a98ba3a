/*
 * Turns the attendance truth, the read state of the phone's record and the worker's visits into
 * the words and numbers of the hero card. A phase is chosen first; the title, the caption and
 * whether the hours may be shown at all follow from it. Partial hours are treated as a lower bound
 * throughout, so texts that need a full total are withheld. The current day comes in with the
 * input and is not read from a clock, which lets a shift begun yesterday be told from one of
 * today.
 */
import { copy } from '@/i18n/copy';
import type { ReadState } from '@/services/foundation/readState';
import { IN_REVIEW } from '@/services/hours/entryWording';
import type { AttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { areHoursRefused, type ReviewedVisit } from '@/utils/officeDecision';
import { type Time, toRomaniaDateKey } from '@/utils/romaniaDay';
import { formatWorkerTime, WORKER_DATE_FALLBACK } from '@/utils/workerDate';

/**
 * The texts "8h de program" and "/ 8h" spell the same number out, so they must change together
 * with it.
 */
const PROGRAMME_HOURS = 8;

type Visit = { date?: Time } & ReviewedVisit;

export interface HeroInput {
  /** The Romania day. */
  today: string;
  truth: Pick<
    AttendanceDisplayTruth,
    | 'isCheckedIn'
    | 'isForgotten'
    | 'hasEarlierVisits'
    | 'dayKey'
    | 'todayHours'
    | 'workedFrom'
    | 'workedUntil'
    | 'hoursCompleteness'
    | 'unknownDepartureToday'
    | 'isInReview'
  >;
  /**
   * Where available is false, the read state is ignored and the truth alone decides the phase.
   */
  history: {
    available: boolean;
    state: ReadState;
  };
  /** Of any day. */
  visits: readonly Visit[];
  projectName?: string | null;
}

type Phase = 'reading' | 'unreadable' | 'on_shift' | 'unknown_departure' | 'ended' | 'free';

/** Plain values that stay the same for a minute, so that the card is not drawn again each second. */
export interface HeroState {
  phase: Phase;
  isCheckedIn: boolean;
  title: string;
  caption: string;
  /** A dash while the phone's own record is not known. */
  value: string;
  /** Null where the value says less than all of today's. */
  hours: number | null;
  /** Of the programme, from 0 to 1. */
  progress: number;
  /**
   * Null without hours or with partial ones. 6.25 hours gives "6h 15m / 8h", and from 8 on it
   * reads "8h de program".
   */
  programme: string | null;
  overtime: string | null;
  /** The office has yet to decide on some of these hours. */
  review: string | null;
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

/**
 * The order of the tests is the rule. The record's read state comes first, because hours from a
 * record not yet read would look like a real zero. A running shift comes next, then an unclear
 * departure, and only then do the hours tell an ended day from a free one.
 */
function phaseOf({ truth, history }: HeroInput): Phase {
  if (history.available && history.state === 'error') return 'unreadable';
  if (history.available && history.state !== 'ready') return 'reading';
  // A forgotten check-in no longer counts as being on shift; it falls through to the tests below.
  if (truth.isCheckedIn && !truth.isForgotten) return 'on_shift';
  if (truth.unknownDepartureToday) return 'unknown_departure';
  return truth.todayHours > 0 ? 'ended' : 'free';
}

/** None is later than the present shift: after midnight he may have come anew. */
const visitsOfShift = ({ visits, truth }: HeroInput) =>
  visits.filter(({ date }) => toRomaniaDateKey(date) >= truth.dayKey);

/**
 * Returns at the first line that applies. The phases without a readable record are answered first,
 * so the lines below can rely on the truth.
 */
function captionOf(phase: Phase, input: HeroInput): string {
  const { truth, today } = input;
  if (phase === 'reading') return copy('citim datele salvate pe telefon');
  if (phase === 'unreadable') return copy('apasă pentru a reîncerca');
  // Ahead of the times on purpose: a span such as 07:00–13:15 next to a partial total would
  // suggest that the total covers it.
  if (truth.hoursCompleteness === 'partial') return copy('ore cunoscute · total incomplet');
  const { workedFrom, workedUntil, hasEarlierVisits, dayKey } = truth;
  // A shift without a known start goes on to the general caption below.
  if (phase === 'on_shift' && workedFrom) {
    const time = formatWorkerTime(workedFrom);
    // After a break the attendance screen counts anew.
    if (!hasEarlierVisits) return copy('din {{time}}', { time });
    // At half past midnight "from 02:41" is an hour to come.
    return copy(dayKey === today ? 'în total azi · de la {{time}}' : 'în total · de ieri, {{time}}', { time });
  }
  // Reached by a free day, an unclear departure and a shift without a start. One refused visit
  // from the shift's day or later is enough to change the words; older refusals are filtered out.
  if (phase !== 'ended')
    return copy(visitsOfShift(input).some(areHoursRefused) ? 'ore respinse de firmă' : 'azi · nicio tură încă');
  // Hours can be recorded without both ends; then no span is claimed.
  if (!workedFrom || !workedUntil) return copy('azi · ore înregistrate');
  const span = { start: formatWorkerTime(workedFrom), end: formatWorkerTime(workedUntil) };
  // A shift keeps the day it began on, so one from 22:00 to 06:00 is captioned "ieri" the next
  // morning.
  return copy(truth.dayKey === today ? 'azi · {{start}}–{{end}}' : 'ieri · {{start}}–{{end}}', span);
}

export function deriveHeroState(input: HeroInput): HeroState {
  const { dayKey, todayHours, hoursCompleteness } = input.truth;
  const phase = phaseOf(input);
  const isKnown = phase !== 'reading' && phase !== 'unreadable';
  const isPartial = hoursCompleteness === 'partial';
  // Rounded to a whole minute, so that seconds do not alter the value: 2.004 hours is 120.24
  // minutes, which becomes 120 and then 2.
  const toTheMinute = Math.round(todayHours * 60) / 60;
  // This is the text; the number returned under the name hours is toTheMinute.
  const hours = formatHoursMinutes(toTheMinute);
  // The site is named only during a shift, after the phase and in capitals to match it.
  const place = phase === 'on_shift' && input.projectName ? ` · ${input.projectName.toUpperCase()}` : '';
  const title = copy(TITLES[phase]) + place;
  const caption = captionOf(phase, input);
  const ofProgramme = todayHours >= PROGRAMME_HOURS ? '8h de program' : `${hours} / 8h`;
  const known = isPartial ? 'Ore cunoscute azi, total incomplet' : 'Ore azi';
  // For the screen reader: a bare figure needs to be told whose hours it counts, so the wording
  // changes for partial hours and for a shift begun yesterday. Without a known figure the caption
  // is spoken instead.
  const spoken = isKnown ? `${copy(dayKey === input.today ? known : 'Ore în tura începută ieri')}: ${hours}` : caption;
  // Kept back while the hours are unknown, and while the departure is unclear.
  const review = isKnown && phase !== 'unknown_departure' && input.truth.isInReview ? copy(IN_REVIEW) : null;
  return {
    phase,
    isCheckedIn: phase === 'on_shift',
    title,
    caption,
    value: isKnown ? hours : WORKER_DATE_FALLBACK,
    hours: isKnown && !isPartial ? toTheMinute : null,
    progress: Math.min(1, todayHours / PROGRAMME_HOURS),
    programme: todayHours > 0 && !isPartial ? ofProgramme : null,
    overtime: todayHours > PROGRAMME_HOURS ? `+${formatHoursMinutes(todayHours - PROGRAMME_HOURS)} suplimentar` : null,
    review,
    label: [title, spoken, review].filter(Boolean).join('. '),
  };
}
