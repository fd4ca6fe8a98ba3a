import { isRecord, type PlainRecord } from '@/utils/plainData';
import type { ServerAnswer } from './serverRequest';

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

/** Nobody may look any more where he is. */
export const hasLeftFirm = (errorCode: string | null) =>
  errorCode === 'worker_inactive' || errorCode === 'worker_not_found';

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

export type SessionVerdict = 'accepted' | 'refused' | 'failed';

/** Nobody has heard the question: the server is broken or busy, or a hotel's network has put its own page in between. */
export function isServerFailure({ status, body }: ServerAnswer): boolean {
  return status >= 500 || status === 408 || status === 429 || body === undefined;
}

/** What an answer says of the session that asked. */
export function sessionVerdict(answer: ServerAnswer): SessionVerdict {
  const { success, valid }: PlainRecord = isRecord(answer.body) ? answer.body : {};
  if (isServerFailure(answer)) return 'failed';
  if (answer.ok && (success === true || valid === true)) return 'accepted';
  const isRefused = answer.status === 401 || answer.status === 403 || success === false || valid === false;
  return isRefused ? 'refused' : 'failed';
}
