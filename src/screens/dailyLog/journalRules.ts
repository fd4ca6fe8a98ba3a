/*
 * Turns stored daily logs into what the journal shows: day groups with their headers, summary
 * figures, the state and spoken text of a card, the location in view and the number of weather
 * chips in a row. Days are compared as date keys, so grouping, counting and headers all pass
 * through the same conversion to a Romanian day. The keys are ordered as plain strings. Nothing is
 * kept between calls: today is read from officeTime each time, so the same logs can give other
 * figures and headers after midnight.
 */
import type { IconName } from '@/components/Icon';
import { copy, getMobileLocale } from '@/i18n/copy';
import { pluralSuffix } from '@/i18n/plurals';
import type { AssignedProject } from '@/services/fieldWork/assignedProjects';
import type { WorkerDailyLog } from '@/services/fieldWork/workerDailyLogs';
import type { JournalWeather } from '@/services/fieldWork/workerDailyLogs/journalDraftService';
import type { ToneName } from '@/theme/ink';
import { addDaysToKey, romaniaMidnightOf, toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { formatRomaniaDay, formatWorkerTime } from '@/utils/workerDate';

/**
 * The value is what a log stores and what spokenCard looks up. The label stays in Romanian here
 * and goes through copy when it is spoken.
 */
export const WEATHER: readonly { value: JournalWeather; label: string; icon: IconName }[] = [
  { value: 'sunny', label: 'Însorit', icon: 'sunny-outline' },
  { value: 'partly_cloudy', label: 'Parțial', icon: 'partly-sunny-outline' },
  { value: 'cloudy', label: 'Înnorat', icon: 'cloud-outline' },
  { value: 'rainy', label: 'Ploios', icon: 'rainy-outline' },
];

const todayKey = () => toRomaniaDateKey(officeTime.now());
/** The day that the worker writes for, as the backend keeps it. */
export const journalToday = () => romaniaMidnightOf(officeTime.now());

/** Empty for an entry without a day. */
export const journalDayKey = (time: number | null | undefined) => toRomaniaDateKey(time || null);

/**
 * Only today and yesterday get a word in front; a later day, or one two days back, shows the date
 * alone. Upper-casing comes last, so the word and the date follow the letter rules of the same
 * locale.
 */
export function dayHeaderLabel(dayKey: string): string {
  const day = formatRomaniaDay(dayKey, { weekday: 'long', day: 'numeric', month: 'short' });
  const isFrom = (days: number) => dayKey === addDaysToKey(todayKey(), days);
  const prefix = (isFrom(0) && copy('AZI')) || (isFrom(-1) && copy('IERI'));
  return (prefix ? `${prefix} · ${day}` : day).toLocaleUpperCase(getMobileLocale());
}

const ENTRIES: Readonly<Record<string, string>> = {
  _0: 'înregistrare',
  _1: 'înregistrări',
  _2: 'de înregistrări',
};

/**
 * The assertion holds only while pluralSuffix answers with one of the three keys above for
 * Romanian; another suffix would come out as undefined.
 */
export const entriesWord = (count: number) => ENTRIES[pluralSuffix('ro', count)]!;

/** Newest day first. An entry without a day is in none. */
export function groupByDay(logs: readonly WorkerDailyLog[]): { dayKey: string; logs: WorkerDailyLog[] }[] {
  const groups = new Map<string, WorkerDailyLog[]>();
  for (const log of logs) {
    // A missing or zero date falls back to the time of creation, so a log drops out only when it
    // has neither.
    const dayKey = journalDayKey(log.date || log.createdAt);
    // Each log goes behind those already in its day, so within a day the order of the input is
    // kept.
    if (dayKey) groups.set(dayKey, [...(groups.get(dayKey) ?? []), log]);
  }
  // Map keys are unique, so the comparison never meets two equal days and needs no answer of 0.
  const newestFirst = [...groups].sort(([one], [other]) => (one < other ? 1 : -1));
  return newestFirst.map(([dayKey, ofDay]) => ({ dayKey, logs: ofDay }));
}

export function summaryOf(logs: readonly WorkerDailyLog[]) {
  const today = todayKey();
  // Six days back and today itself make a span of seven days.
  const weekStart = addDaysToKey(today, -6);
  // Only date counts here, not createdAt as in groupByDay. A log without a date gets an empty key,
  // which equals no day and sorts before weekStart, so it is in neither count.
  const days = logs.map(({ date }) => journalDayKey(date));
  // Newest goes by when the log was made, so createdAt comes first here. On a tie the log that
  // stands earlier in the list stays.
  const madeAt = (log: WorkerDailyLog) => log.createdAt || log.date || 0;
  return {
    today: days.filter((day) => day === today).length,
    week: days.filter((day) => day >= weekStart).length,
    withIssues: logs.filter(({ issues }) => issues).length,
    newest: logs.reduce<WorkerDailyLog | null>(
      (newest, log) => (newest && madeAt(newest) >= madeAt(log) ? newest : log),
      null,
    ),
  };
}

export const nameOfLocation = (locations: readonly AssignedProject[], id: string | null | undefined) =>
  locations.find((one) => one.id === id)?.name || copy('Loc de muncă');

/** What the worker chose, else where he works now, else the first location. */
export function viewedLocation(
  locations: readonly AssignedProject[],
  ...wished: readonly (string | null | undefined)[]
): string | null {
  // The wishes are tried in the order given, and one that is not listed is passed over. With bloc
  // and casa listed, the wishes hala and casa give casa; hala alone gives bloc, the first; an
  // empty list gives null.
  const isListed = (id: string | null | undefined) => locations.some((one) => one.id === id);
  return wished.find(isListed) ?? locations[0]?.id ?? null;
}

const STATUSES: Readonly<Record<string, { text: string; icon: IconName; tone: ToneName }>> = {
  accepted: { text: 'Primit de server', icon: 'checkmark-circle-outline', tone: 'green' },
  review: { text: 'Necesită verificare', icon: 'alert-circle-outline', tone: 'amber' },
  failed: { text: 'Trimiterea necesită atenție', icon: 'alert-circle-outline', tone: 'amber' },
};
const ON_PHONE = { text: 'Salvat pe telefon', icon: 'phone-portrait-outline', tone: 'neutral' } as const;

/**
 * A log with no sync state, or with one that the table does not know, counts as saved on the
 * phone.
 */
export const statusOf = ({ syncState }: WorkerDailyLog) => STATUSES[syncState ?? ''] ?? ON_PHONE;

/** What a screen reader says of a card. */
export function spokenCard(log: WorkerDailyLog, projectName: string): string {
  const { createdAt, date, workDescription, weather, temperature, issues } = log;
  const sky = WEATHER.find(({ value }) => value === weather);
  // Parts that do not apply come out as false, undefined or empty and are filtered away before
  // joining. The temperature is compared with undefined, not tested for truth, so that 0 °C is
  // still spoken.
  return [
    `${projectName}. ${formatWorkerTime(createdAt || date)}. `,
    workDescription?.slice(0, 100) || copy('Fără descriere'),
    sky && `. ${copy('Vremea')}: ${copy(sky.label)}`,
    temperature !== undefined && `, ${temperature} °C`,
    issues && copy('. Problemă notată.'),
  ]
    .filter(Boolean)
    .join('');
}

/** Figures side by side need room for the longest word below them, "săptămâna", in the phone's letters. */
export const isStacked = (rowWidth: number, fontScale: number) => ((rowWidth - 4) / 3 - 16) / fontScale < 74;

/**
 * Tries four, then two, then settles for one. A row of 320 at scale 1 gives (320 - 24) / 4 - 10 =
 * 64, so four fit. At scale 2 that is 32, below 38, while two give (156 - 10) / 2 = 73 and fit.
 * Three is not tried, since it would leave one of the four chips alone in a row.
 */
export function weatherChipsPerRow(rowWidth: number, fontScale: number): 1 | 2 | 4 {
  const fits = (count: number) => ((rowWidth - 8 * (count - 1)) / count - 10) / fontScale >= 38;
  if (fits(4)) return 4;
  return fits(2) ? 2 : 1;
}
