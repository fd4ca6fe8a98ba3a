import { clock } from '#platform/clock';
import { copy, getMobileLocale } from '@/i18n/copy';
import { noonOfDay } from './calendarMonth';
import { dateFormatter } from './formatters';
import { addDaysToKey, ROMANIA_TIME_ZONE, toRomaniaDateKey } from './romaniaDay';

/** Shown for a moment that is missing or cannot be read. */
export const WORKER_DATE_FALLBACK = '—';
export const DAY_AND_TIME = { day: 'numeric', month: 'short', hour: '2-digit', minute: '2-digit' } as const;

/** Milliseconds since 1970, or an ISO 8601 text; a text without a time means midnight UTC. */
export type Moment = Date | number | string | null | undefined;

const DATE: Intl.DateTimeFormatOptions = { day: 'numeric', month: 'short', year: 'numeric' };
const TIME: Intl.DateTimeFormatOptions = { hour: '2-digit', minute: '2-digit' };
const DAY: Intl.DateTimeFormatOptions = { weekday: 'long', day: 'numeric', month: 'long' };
const MONTH: Intl.DateTimeFormatOptions = { month: 'long', year: 'numeric' };

function toValidDate(moment: Moment): Date | null {
  if (moment === null || moment === undefined || moment === '') return null;
  const date = moment instanceof Date ? moment : new Date(moment);
  return Number.isNaN(date.getTime()) ? null : date;
}

/** As Romania's clocks and calendars show it, unless another zone is asked for: there lie the work sites and the office. */
export function formatWorkerDate(
  moment: Moment,
  options: Intl.DateTimeFormatOptions = DATE,
  locale: string = getMobileLocale(),
): string {
  const date = toValidDate(moment);
  const inRomania = { timeZone: ROMANIA_TIME_ZONE, ...options };
  return date ? dateFormatter(locale, inRomania).format(date) : WORKER_DATE_FALLBACK;
}

export function formatWorkerTime(
  moment: Moment,
  options: Intl.DateTimeFormatOptions = TIME,
  locale: string = getMobileLocale(),
): string {
  return formatWorkerDate(moment, options, locale);
}

/** A day by its key; in full unless other fields are asked for. */
export function formatRomaniaDay(
  dayKey: string,
  options: Intl.DateTimeFormatOptions = DAY,
  locale: string = getMobileLocale(),
): string {
  return formatWorkerDate(noonOfDay(dayKey), options, locale);
}

/** "martie 2025", unless other fields are asked for. */
export function formatMonth(monthKey: string, options: Intl.DateTimeFormatOptions = MONTH): string {
  return formatRomaniaDay(`${monthKey}-15`, options);
}

/** "Astăzi", "Ieri", or the day in full. */
export function formatWorkerDayLabel(moment: Moment, now: Date = new Date(clock.now())): string {
  const date = toValidDate(moment);
  if (!date) return WORKER_DATE_FALLBACK;
  const [day, today] = [toRomaniaDateKey(date), toRomaniaDateKey(now)];
  if (day === today) return copy('Astăzi');
  if (day === addDaysToKey(today, -1)) return copy('Ieri');
  return formatWorkerDate(date, DAY);
}
