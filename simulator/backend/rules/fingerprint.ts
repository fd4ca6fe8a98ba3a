import { createHash } from 'node:crypto';

/** 64 hexadecimal digits that change with the value. */
export function fingerprintOf(value: unknown): string {
  return createHash('sha256').update(JSON.stringify(value)).digest('hex');
}
