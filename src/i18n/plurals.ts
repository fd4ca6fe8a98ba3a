import type { Language } from './language';

/**
 * The ending of the dictionary entry that holds a text for this count: Romanian has a form for one,
 * one for few ("19 zile") and one with "de" ("20 de zile"); English has a form of its own for all but one.
 */
export function pluralSuffix(language: Language, count: number): string {
  const n = Math.abs(count);
  if (language === 'en') return n === 1 ? '' : '_plural';
  if (n === 1) return '_0';
  const lastTwoDigits = n % 100;
  return n === 0 || (lastTwoDigits > 0 && lastTwoDigits < 20) ? '_1' : '_2';
}
