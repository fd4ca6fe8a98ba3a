import { clock } from '#platform/clock';
import { copy, getMobileLocale } from '@/i18n/copy';
import { noonOfDay } from './calendarMonth';
import { dateFormatter } from './formatters';
import { ROMANIA_TIME_ZONE } from './romaniaDay';

/** Shown for a moment that is missing or cannot be read. */
export const WORKER_DATE_FALLBACK = '—';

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

export function formatWorkerDate(
  moment: Moment,
  options: Intl.DateTimeFormatOptions = DATE,
  locale: string = getMobileLocale(),
): string {
  const date = toValidDate(moment);
  return date ? dateFormatter(locale, options).format(date) : WORKER_DATE_FALLBACK;
}

export function formatWorkerTime(
  moment: Moment,
  options: Intl.DateTimeFormatOptions = TIME,
  locale: string = getMobileLocale(),
): string {
  return formatWorkerDate(moment, options, locale);
}

/** A Romania day by its key, named alike in every time zone; in full unless other fields are asked for. */
export function formatRomaniaDay(dayKey: string, options: Intl.DateTimeFormatOptions = DAY): string {
  return formatWorkerDate(noonOfDay(dayKey), { ...options, timeZone: ROMANIA_TIME_ZONE });
}

/** "martie 2025", unless other fields are asked for. */
export function formatMonth(monthKey: string, options: Intl.DateTimeFormatOptions = MONTH): string {
  return formatRomaniaDay(`${monthKey}-15`, options);
}

/** "Astăzi", "Ieri", or the day in full. */
export function formatWorkerDayLabel(moment: Moment, now: Date = new Date(clock.now())): string {
  const date = toValidDate(moment);
  if (!date) return WORKER_DATE_FALLBACK;
  const yesterday = new Date(now.getFullYear(), now.getMonth(), now.getDate() - 1);
  if (date.toDateString() === now.toDateString()) return copy('Astăzi');
  if (date.toDateString() === yesterday.toDateString()) return copy('Ieri');
  return formatWorkerDate(date, DAY);
}
