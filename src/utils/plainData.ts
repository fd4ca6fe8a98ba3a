export type PlainRecord = Record<string, unknown>;

export function isRecord(value: unknown): value is PlainRecord {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The records of a list; anything that is not a list has none. */
export function recordsOf<T extends object>(value: readonly T[] | null | undefined): T[];
export function recordsOf(value: unknown): PlainRecord[];
export function recordsOf(value: unknown): PlainRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

/** A deep copy that holds only what JSON can hold; none for what is no record or cannot be written, such as a cycle. */
export function copyPlainRecord(value: unknown): PlainRecord | undefined {
  if (!isRecord(value)) return undefined;
  try {
    const copy: unknown = JSON.parse(JSON.stringify(value));
    return isRecord(copy) ? copy : undefined;
  } catch {
    return undefined;
  }
}

/** A text without surrounding blanks, cut to a length; none for an empty text or any other value. */
export function toToken(value: unknown, maxLength = 120): string | undefined {
  return (typeof value === 'string' && value.trim().slice(0, maxLength)) || undefined;
}

/** A text without surrounding blanks; null for an empty text or any other value. */
export function trimmedOrNull(value: unknown): string | null {
  return (typeof value === 'string' && value.trim()) || null;
}

/** A text with more in it than blanks. */
export function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/** The first text that has more in it than blanks, without those around it. */
export function firstText(...values: unknown[]): string | null {
  return values.map(trimmedOrNull).find((text) => text !== null) ?? null;
}

export function textOrNull(value: unknown): string | null {
  return typeof value === 'string' ? value : null;
}

export function finiteOrNull(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null;
}

export function isFiniteNumber(value: unknown): value is number {
  return typeof value === 'number' && Number.isFinite(value);
}

/** A number, also one written as a text; null for anything else. */
export function numberOrNull(value: unknown): number | null {
  return finiteOrNull(isFilled(value) ? Number(value) : value);
}

/** A whole number from 0; 0 for anything else. */
export function toCount(value: unknown): number {
  return Math.max(0, Math.trunc(finiteOrNull(value) ?? 0));
}

/** A number, also one written as a text; null and the empty text are 0. Null for anything else. */
export function lenientNumber(value: unknown): number | null {
  return value === null || typeof value === 'string' ? finiteOrNull(Number(value)) : finiteOrNull(value);
}

/** The record without its members that are undefined, so that it reads the same before and after it was stored. */
export function dropUndefined<T extends object>(record: T): T {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as T;
}

/** A lower-case code of letters, digits and underscores. */
export function toCode(value: unknown, maxLength: number, whenEmpty: string): string {
  const text = typeof value === 'string' ? value : '';
  return (
    text
      .toLowerCase()
      .replace(/[^a-z0-9_]+/g, '_')
      .replace(/^_+|_+$/g, '')
      .slice(0, maxLength) || whenEmpty
  );
}

/** Any value as text, even one that refuses to be turned into one. */
export function toText(value: unknown): string {
  try {
    return String(value);
  } catch {
    return Object.prototype.toString.call(value);
  }
}
