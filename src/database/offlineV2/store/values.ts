/** The text without the white space around it; empty for anything that is no text. */
export function trimmedText(value: unknown): string {
  return typeof value === 'string' ? value.trim() : '';
}

export function toNumberOrNull(value: unknown): number | null {
  if (value === null || value === undefined) return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

export function toBinaryFlag(value: unknown, fallback: 0 | 1 = 0): 0 | 1 {
  const number = Number(value);
  if (!Number.isFinite(number)) return fallback;
  return number >= 1 ? 1 : 0;
}

/** A whole number within bounds; the fallback for anything that is no finite number. */
export function wholeWithin(value: unknown, lowest: number, highest: number, fallback: number): number {
  const number = typeof value === 'number' && Number.isFinite(value) ? Math.trunc(value) : fallback;
  return Math.min(Math.max(number, lowest), highest);
}

/** A session generation is a positive whole number; anything else counts as none. */
export function toSessionGeneration(value: unknown): number | null {
  const generation = Math.trunc(toNumberOrNull(value) ?? 0);
  return generation > 0 ? generation : null;
}
