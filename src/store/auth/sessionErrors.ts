import { isRecord } from '@/utils/plainData';

export const LEGACY_LANE = 'session_legacy_lane_detected';

/** On these the worker has no session left; on any other code it is kept and the worker signs in again. */
export const SESSION_SIGN_OUT_ERROR_CODES: readonly string[] = [
  'session_revoked',
  'worker_not_found',
  'worker_inactive',
  'company_mismatch',
  'company_not_found',
  'session_worker_mismatch',
  LEGACY_LANE,
];

export function readServerErrorCode(answer: unknown): string | null {
  if (!isRecord(answer)) return null;
  for (const field of ['errorCode', 'code', 'error', 'reason']) {
    const value = answer[field];
    if (typeof value === 'string' && value.trim()) return value.trim();
  }
  return null;
}

export function shouldPreserveLocalAuthAfterSessionRejection(errorCode: string | null): boolean {
  return errorCode === null || !SESSION_SIGN_OUT_ERROR_CODES.includes(errorCode);
}

const TRANSIENT = [
  'timeout',
  'network error',
  'network request failed',
  'failed to fetch',
  'networkerror',
  'socket',
  'offline',
  'internet',
];

export function isTransientSessionValidationError(message: string): boolean {
  const lower = message.toLowerCase();
  return TRANSIENT.some((word) => lower.includes(word));
}
