import { attempt } from '@/utils/attempt';
import { dropUndefined, finiteOrNull, isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';

// What is undefined is not sent: these readers answer it for every value that is not of their kind.

export const cleanText = (value: unknown) => trimmedOrNull(value) ?? undefined;
export const finite = (value: unknown) => finiteOrNull(value) ?? undefined;
export const asText = (value: unknown) => (typeof value === 'string' ? value : undefined);
export const asNumber = (value: unknown) => (typeof value === 'number' ? value : undefined);
export const asBoolean = (value: unknown) => (typeof value === 'boolean' ? value : undefined);
export const asRecord = (value: unknown) => (isRecord(value) ? value : undefined);

export function atLeastZero(value: unknown): number | undefined {
  const number = finite(value);
  return number === undefined ? undefined : Math.max(0, number);
}

export function unlessNegative(value: unknown): number | undefined {
  const number = finite(value);
  return number !== undefined && number >= 0 ? number : undefined;
}

export function isWhole(value: unknown, least = 0, most = Number.MAX_SAFE_INTEGER): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most;
}

/** A text of at most this length, without blanks at its ends. */
export function isIdentifier(value: unknown, longest: number): value is string {
  return typeof value === 'string' && value !== '' && value.length <= longest && value === value.trim();
}

export function parseRecord(json: unknown): PlainRecord | undefined {
  return typeof json === 'string' ? asRecord(attempt(() => JSON.parse(json))) : undefined;
}

export function unlessEmpty<T extends object>(record: T): T | undefined {
  const filled = dropUndefined(record);
  return Object.keys(filled).length > 0 ? filled : undefined;
}

/** The named members of a record, each as the reader takes it. */
export function pick<Name extends string, Value>(
  source: object,
  names: readonly Name[],
  read: (value: unknown) => Value,
): Record<Name, Value> {
  const members = names.map((name) => [name, read((source as PlainRecord)[name])]);
  return Object.fromEntries(members);
}

export function inBatchesOf<T>(size: number, items: readonly T[]): T[][] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, at) => items.slice(at * size, (at + 1) * size));
}

/** A row's place in a queue that is ordered by time, then by id. */
export interface PageKey {
  at: number;
  id: string;
}

export function isAfter(key: PageKey, other: PageKey): boolean {
  return key.at > other.at || (key.at === other.at && key.id > other.id);
}
