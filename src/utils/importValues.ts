import { isRecord } from './plainData';

/** The tests for values that come back from a recovery copy or from the backend about one. */
export const importObject = isRecord;

export function importInteger(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

/** White space counts; nothing is trimmed. */
export function importText(value: unknown): value is string {
  return typeof value === 'string' && value !== '' && value.length <= 256;
}

export function importHash(value: unknown): value is string {
  return typeof value === 'string' && /^[0-9a-f]{64}$/.test(value);
}

export function utf8Bytes(text: string): number {
  return new TextEncoder().encode(text).length;
}

/** Fails with the code as the whole message. */
export function demand(condition: unknown, code: string): asserts condition {
  if (!condition) throw new Error(code);
}
