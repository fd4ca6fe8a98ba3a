/*
 * Turns what a worker types about his hours into minutes or decimal hours, and minutes back into
 * text for the field and for sentences. Unreadable input gives null and is kept apart from blank
 * input, which gives an empty report. The field for a day with known attendance works in minutes
 * up to 24 hours; the free one takes decimal hours up to 10,000.
 */
import { copy } from '@/i18n/copy';
import type { TaskHours } from './taskContext';

const DAY_MINUTES = 1440;
const MOST_FREE_HOURS = 10_000;

const twoDigits = (minutes: number) => String(minutes % 60).padStart(2, '0');

/** The minutes of "7:30", "7,5" or "7.5", up to a whole day. */
export function parseWorkHoursInput(text: string): number | null {
  // No match leaves `hours` undefined. A plain "8" gets the rest "0" and goes the decimal way: 8.0
  // × 60 = 480.
  const [, hours, separator, rest = '0'] = /^(\d{1,2})(?:([:.,])(\d{1,2}))?$/.exec(text.trim()) ?? [];
  if (!hours || (separator === ':' && Number(rest) > 59)) return null;
  const minutes = separator === ':' ? Number(hours) * 60 + Number(rest) : Math.round(Number(`${hours}.${rest}`) * 60);
  return minutes <= DAY_MINUTES ? minutes : null;
}

export function formatWorkHoursInput(minutes: number): string {
  // Rounded first, then held between 0 and 1440, so that 2000 becomes "24:00".
  const whole = Math.min(DAY_MINUTES, Math.max(0, Math.round(minutes)));
  return `${Math.floor(whole / 60)}:${twoDigits(whole)}`;
}

export function workHoursWords(minutes: number): string {
  const whole = Math.max(0, Math.round(minutes));
  const hours = Math.floor(whole / 60);
  if (hours === 0) return `${whole} min`;
  return whole % 60 === 0 ? `${hours} h` : `${hours} h ${twoDigits(whole)}`;
}

export function lucrareHoursSentence(
  { pontajMinutes }: Pick<TaskHours, 'pontajMinutes'>,
  site?: string | null,
): string {
  // Zero, a negative number and an unknown attendance all get the same request to write the hours.
  if (!pontajMinutes || pontajMinutes < 0)
    return copy('Pontajul de azi nu te arată încă pe șantier. Scrie cât ai lucrat la lucrarea asta.');
  const hours = workHoursWords(pontajMinutes);
  return site
    ? copy('Azi ai lucrat {{hours}} la {{site}}. Cât la lucrarea asta?', { hours, site })
    : copy('Azi ai lucrat {{hours}}. Cât la lucrarea asta?', { hours });
}

export function prefilledHours(hours: TaskHours | null): string {
  // Only null is passed over: a confirmed 0 hides a proposal of 45, and the field stays empty.
  const minutes = hours?.confirmedMinutes ?? hours?.proposedMinutes ?? 0;
  return minutes > 0 ? formatWorkHoursInput(minutes) : '';
}

/** A number with a comma or a point; not a number for anything else. */
export const decimalOf = (text: string) => Number(text.trim().replace(',', '.'));

/** The hours of a report, as the field that knows the day's attendance or the free one gives them. Null: unreadable. */
export function reportedHours(
  text: string,
  isFreeField: boolean,
): { workMinutes?: number; actualHours?: number } | null {
  if (!text.trim()) return {};
  if (isFreeField) {
    const actualHours = decimalOf(text);
    // Text that is not a number becomes NaN, which fails both comparisons and so gives null.
    return actualHours >= 0 && actualHours <= MOST_FREE_HOURS ? { actualHours } : null;
  }
  const workMinutes = parseWorkHoursInput(text);
  return workMinutes === null ? null : { workMinutes };
}
