/*
 * Settles how the week and the month are measured and put into words for the rhythm card. The bar
 * functions work as a pair: the scale is taken from the whole week, then passed back in for each
 * day.
 */
import { copy } from '@/i18n/copy';
import { formatHoursMinutes } from '@/utils/gamificationUtils';
import { formatRomaniaDay } from '@/utils/workerDate';
import type { WeekStats } from '@/utils/workerWeekStats';

export const NO_BREAKDOWN = 'Repartizarea pe zile nu este disponibilă.';

/**
 * A day without hours keeps a stub, and the gap up to least sets even a very short day apart from
 * it.
 */
export const BAR_HEIGHTS = { empty: 8, least: 20, most: 56 } as const;

/** The hours of a bar at its full height. */
export function barScale({ days }: WeekStats): number {
  // Held between 8 and 12: a longest day of 6 hours scales to 8, one of 10 to 10, and one of 14 to
  // 12. An empty week gives 8, so the scale is never zero.
  return Math.min(12, Math.max(8, ...days.map(({ hours }) => hours)));
}

export function barHeight(hours: number, maxHours: number): number {
  const { empty, least, most } = BAR_HEIGHTS;
  return hours > 0 ? Math.min(most, Math.max(least, (hours / maxHours) * most)) : empty;
}

export function describeMonth(daysWorked: number, isComplete: boolean): string {
  const days = copy('{{count}} zile lucrate', { count: daysWorked });
  if (isComplete) return days;
  return daysWorked > 0 ? copy('Cel puțin {{days}}', { days }) : copy('Datele lunii sunt incomplete');
}

export function describeWeek({ days, hasDailyBreakdown, hoursCompleteness }: WeekStats, total: string): string {
  const doubt = hoursCompleteness === 'partial' ? `, ${copy('ore cunoscute, total incomplet')}` : '';
  const worked = days
    .filter(({ hours }) => hours > 0)
    .map(({ dateKey, hours }) => `${formatRomaniaDay(dateKey, { weekday: 'long' })} ${formatHoursMinutes(hours)}`);
  const breakdown = hasDailyBreakdown ? worked.join(', ') : copy(NO_BREAKDOWN);
  // Without worked days the breakdown is an empty string, and && then adds nothing after the
  // total.
  return `${copy('Ritmul tău. Săptămâna asta')}${doubt}: ${total}${breakdown && `. ${breakdown}`}`;
}
