import { mobileLanguageReady } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import type { SignIn } from '@/store/signedIn';
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import { runDeriver } from './deriver';
import { isFeedOwner } from './feed';
import { postNews } from './poster';
import { buildSourceRows, type SourceAnswers } from './sourceRows';

/** Brings what the server answered to this worker into his feed, and its news into the phone's tray. Never rejects. */
export async function tellNews(answers: SourceAnswers, owner: SignIn): Promise<void> {
  if (!isFeedOwner(owner)) return;
  try {
    await mobileLanguageReady;
    await runDeriver(buildSourceRows(answers), owner);
    await Promise.all([postNews(owner), useNotificationStore.getState().refresh()]);
  } catch (error) {
    console.warn('[Notifications] News could not be told:', error);
  }
}

const SESSION_ERROR_CODES = [
  'invalid_session',
  'invalid_worker_session',
  'session_not_found',
  'session_revoked',
  'session_superseded',
];
const SESSION_ERROR_WORD = new RegExp(`\\b(${SESSION_ERROR_CODES.join('|')})\\b`, 'i');

function readErrorRecordCode(error: unknown): string | null {
  if (!isRecord(error)) return null;
  const data = isRecord(error.data) ? error.data : {};
  const codes = [
    data.code,
    data.sessionCode,
    data.errorCode,
    data.error,
    error.code,
    error.sessionCode,
    error.errorCode,
  ];
  return codes.map(trimmedOrNull).find((code) => code !== null) ?? null;
}

/** Why the server no longer knows the session; null for any other error. */
export function getNotificationEngineSessionErrorCode(error: unknown): string | null {
  const code = readErrorRecordCode(error);
  if (code && SESSION_ERROR_CODES.includes(code)) return code;
  const message = isRecord(error) ? error.message : error;
  return (typeof message === 'string' && SESSION_ERROR_WORD.exec(message)?.[1]?.toLowerCase()) || null;
}

/** Ends a session that the server has ended; answers whether it had. */
export function handleNotificationEngineError(error: unknown): boolean {
  const code = getNotificationEngineSessionErrorCode(error);
  if (!code) return false;
  void useAuthStore.getState().markSessionInvalid(`notification_engine_${code}`);
  return true;
}
