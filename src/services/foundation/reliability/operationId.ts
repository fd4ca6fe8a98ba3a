import { crypto } from '#platform/crypto';
import { phoneTime } from '@/utils/time';

const VALID_ID = /^op_[a-z_]+_\d{13}_[a-z0-9]{6,12}$/;
const TIME_DIGITS = 13;
const TAIL_LENGTH = 8;
const MAX_TYPE_LENGTH = 24;

function sanitizeOperationType(type: string | null): string {
  return (type || 'generic')
    .toLowerCase()
    .replace(/[^a-z_]/g, '_')
    .slice(0, MAX_TYPE_LENGTH);
}

function randomSuffix(length: number): string {
  try {
    return Array.from(crypto.randomBytes(length), (byte) => (byte % 36).toString(36)).join('');
  } catch {
    return crypto
      .random()
      .toString(36)
      .slice(2, 2 + length)
      .padStart(length, '0');
  }
}

/** Padded, because a phone whose clock has died starts again in 1970 and its ids must still be valid. */
function timePiece(): string {
  return String(Math.max(0, Math.floor(phoneTime.now())))
    .padStart(TIME_DIGITS, '0')
    .slice(-TIME_DIGITS);
}

export function generateOperationId(type: string | null = 'sync_push'): string {
  return `op_${sanitizeOperationType(type)}_${timePiece()}_${randomSuffix(TAIL_LENGTH)}`;
}

export function isValidOperationId(value: unknown): value is string {
  return typeof value === 'string' && VALID_ID.test(value);
}

/** Keeps a valid id, whatever its type; anything else gets a fresh one. */
export function ensureOperationId(candidate: unknown, type: string | null = 'sync_push'): string {
  return isValidOperationId(candidate) ? candidate : generateOperationId(type);
}
