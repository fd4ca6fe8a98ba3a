import { copy } from '@/i18n/copy';
import { formatTenths } from '@/utils/formatters';

/** Coarse on purpose: the list must not flicker with each step. */
export function formatDistance(metres: number): string {
  if (metres < 950) return copy('la {{distance}} m', { distance: Math.round(metres / 50) * 50 });
  return copy('la {{distance}} km', { distance: formatTenths(metres / 1000) });
}
