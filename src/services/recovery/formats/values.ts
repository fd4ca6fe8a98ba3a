import { importInteger, importText } from '@/utils/importValues';

export const isPositive = (value: unknown): value is number => importInteger(value) && value > 0;

/** An id that is more than white space. */
export const isFilledText = (value: unknown): value is string => importText(value) && value.trim() !== '';

/** Project ids, epochs and request ids. */
export const isName = (value: unknown): value is string => typeof value === 'string' && /^[\w-]{1,256}$/.test(value);

export const isAbsent = (value: unknown): value is null | undefined => value === null || value === undefined;

export function hasExactly(record: object, members: readonly string[]): boolean {
  return Object.keys(record).length === members.length && members.every((member) => Object.hasOwn(record, member));
}

export function agreeIn(a: object, b: object, members: readonly string[]): boolean {
  return members.every((member) => Reflect.get(a, member) === Reflect.get(b, member));
}

/** A copy of these members, in this order: for texts that are hashed or compared. */
export function pick<T extends object, Member extends keyof T>(record: T, members: readonly Member[]): Pick<T, Member> {
  return Object.fromEntries(members.map((member) => [member, record[member]])) as Pick<T, Member>;
}

/** Undefined for what is no JSON text. */
export function parsedOrNothing(text: unknown): unknown {
  try {
    return typeof text === 'string' ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}
