import { errorText } from '@/utils/errorText';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';

export interface CallFailure {
  /** Why the backend refused; of an ended session the exact reason. Null when the call failed in another way. */
  code: string | null;
  /**
   * Without what the client puts around it. The client names the function, and most names hold "Session": a rule that
   * looks for words in the raw message takes every refusal for an ended session.
   */
  message: string;
}

/** By these the backend says that a session has ended. Some functions wrap the exact reason in a code of their own. */
export const ENDED_SESSION_CODES: readonly string[] = [
  'invalid_session',
  'invalid_worker_session',
  'worker_session_invalid',
  'session_not_found',
  'session_expired',
  'session_superseded',
  'session_revoked',
  'session_device_mismatch',
  'session_worker_mismatch',
];

const CLIENT_PREFIX = /^\[CONVEX [^\]]*\]\s*/;
const CLIENT_SUFFIX = /\s*Called by client\s*$/;

const dataOf = (error: unknown): PlainRecord => (isRecord(error) && isRecord(error.data) ? error.data : {});

export function readCallFailure(error: unknown): CallFailure {
  const data = dataOf(error);
  return {
    code: trimmedOrNull(data.sessionCode) ?? trimmedOrNull(data.code),
    message: errorText(error).replace(CLIENT_PREFIX, '').replace(CLIENT_SUFFIX, ''),
  };
}

/** What rules match: the backend's own code, or the words of a failure that carries none. */
export function failureCode(error: unknown): string {
  const { code, message } = readCallFailure(error);
  return code ?? message;
}

const NETWORK_CODES = [
  'ERR_NETWORK',
  'NETWORK_ERROR',
  'ECONNABORTED',
  'ECONNRESET',
  'ENETDOWN',
  'ENETUNREACH',
  'ETIMEDOUT',
];
const NETWORK_MESSAGES = [
  /^(TypeError:\s*)?(Network request failed|Failed to fetch|fetch failed)$/i,
  /^Connection lost while (action|mutation) was in flight$/i,
  /^WebSocket closed with code \d/i,
  /^(socket hang up|The network connection was lost|The Internet connection appears to be offline)$/i,
];

/** Only what can be nothing else: a refusal that is taken for a lost network would be queued and sent again. */
export function isNetworkLoss(error: unknown): boolean {
  if (isRecord(error)) {
    if (error.name === 'ConvexError' || (typeof error.data === 'object' && error.data !== null)) return false;
    if (typeof error.code === 'string' && NETWORK_CODES.includes(error.code.trim().toUpperCase())) return true;
  }
  const message = error instanceof Error ? error.message : error;
  return typeof message === 'string' && NETWORK_MESSAGES.some((pattern) => pattern.test(message.trim()));
}

/** For a call that this phone gave up by itself, offline or after a time limit. */
export const networkLoss = (message: string, code: 'ENETDOWN' | 'ETIMEDOUT') =>
  Object.assign(new Error(message), { code });

/** Only of an ended session the backend gives an exact reason, which may be new to this version. */
export const saysSessionEnded = (error: unknown) =>
  trimmedOrNull(dataOf(error).sessionCode) !== null || ENDED_SESSION_CODES.includes(failureCode(error));

/** How functions that give no code say the same; only in the backend's own spelling. */
const ENDED_SESSION_TEXTS = [
  ...ENDED_SESSION_CODES,
  'Invalid session',
  'InvalidSessionError',
  'Session expired',
  'Worker session is invalid',
  'Unauthorized',
  'No session token',
];

/** Whether the session may be why a call was refused, so that it is worth another try with a renewed one. */
export function isSessionError(error: unknown): boolean {
  const { message } = readCallFailure(error);
  return saysSessionEnded(error) || ENDED_SESSION_TEXTS.some((known) => message.includes(known));
}

const HIDDEN_REASON = /\[CONVEX M\(.+\)\].*server error/is;

/** Of a mutation that failed by itself the backend hides the reason. It may have been the session. */
export const mayBeSessionError = (error: unknown) => isSessionError(error) || HIDDEN_REASON.test(errorText(error));

/** The call was not sent: whoever it was for is no longer signed in. */
export class SessionLeft extends Error {
  constructor() {
    super('session_left');
  }
}

/** Nobody was there to judge the call, or only the session it came with had ended: it can go again as it was. */
export const wasUnheard = (error: unknown) =>
  error instanceof SessionLeft || isNetworkLoss(error) || saysSessionEnded(error);

/** The backend says with data why it refuses. Of what fails without any, it may have been unable to judge anything. */
export const wasJudged = (error: unknown) => isRecord(error) && error.data !== undefined && !wasUnheard(error);
