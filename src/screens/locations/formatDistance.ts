import { copy, getMobileLocale } from '@/i18n/copy';

/** Coarse on purpose: the list must not flicker with each step. */
export function formatDistance(metres: number): string {
  if (metres < 950) return copy('la {{distance}} m', { distance: Math.round(metres / 50) * 50 });
  const distance = (metres / 1000).toLocaleString(getMobileLocale(), {
    minimumFractionDigits: 1,
    maximumFractionDigits: 1,
  });
  return copy('la {{distance}} km', { distance });
}
