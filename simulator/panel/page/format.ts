const IN_ROMANIA = { timeZone: 'Europe/Bucharest' } as const;
const clock = new Intl.DateTimeFormat('en-GB', { ...IN_ROMANIA, hour: '2-digit', minute: '2-digit' });
const exactClock = new Intl.DateTimeFormat('en-GB', { ...IN_ROMANIA, timeStyle: 'medium' });
const day = new Intl.DateTimeFormat('en-GB', { ...IN_ROMANIA, weekday: 'short', day: 'numeric', month: 'short' });

export const timeOf = (instant: number) => clock.format(instant);
export const exactTimeOf = (instant: number) => exactClock.format(instant);
export const dayOf = (instant: number) => day.format(instant);

/** "08:01 – 16:58 Mon 4 Jan", or without an end. */
export const stretch = (from: number, to?: number | null) =>
  `${dayOf(from)}, ${timeOf(from)} – ${to ? timeOf(to) : '…'}`;

export function duration(ms: number): string {
  const minutes = Math.floor(ms / 60_000);
  const seconds = Math.ceil((ms % 60_000) / 1_000);
  return minutes > 0 ? `${minutes} min ${seconds} s` : `${seconds} s`;
}

/** "one; another" */
export const listOf = (text = '') => text.split(';').flatMap((item) => item.trim() || []);
