/*
 * Renews the session at the server and keeps trying while the server gives no verdict. Callers
 * with the same token share one request, and follow turns the answer into state and a verdict.
 * Only 'accepted' gives true; 'failed' marks the session as unverified and plans another try.
 */
import { captureLegacyOwnerBeforeAuthChange } from '@/database/offlineV2/legacyOwner';
import { buildWorkerSessionDeviceInfo } from '@/services/workerSession/workerSessionDevice';
import { type TimerHandle, timers } from '@/utils/time';
import type { AuthContext } from './context';
import { normalizeSessionTokenValue, readStoredCredentials } from './credentials';
import type { Follow } from './follow';
import { askServer } from './serverRequest';
import type { SessionVerdict } from './sessionErrors';

const FIRST_PAUSE_MS = 30_000;
/**
 * The pause doubles up to this limit: 30 seconds, then 1, 2, 4 and 8 minutes, then 15 instead of
 * 16.
 */
const LONGEST_PAUSE_MS = 15 * 60_000;

export function createRefresh(
  { commits, getState, setState, httpUrl }: AuthContext,
  follow: Follow,
): () => Promise<boolean> {
  let inFlight: { token: string; answer: Promise<boolean> } | null = null;
  let nextTry: TimerHandle | null = null;
  let pauseMs = FIRST_PAUSE_MS;

  async function refresh(sessionToken: string, isUntouched: () => boolean): Promise<SessionVerdict | null> {
    try {
      await captureLegacyOwnerBeforeAuthChange();
      const deviceInfo = await buildWorkerSessionDeviceInfo();
      const answer = await askServer({ url: `${httpUrl}/auth/worker/refresh`, sessionToken, body: { deviceInfo } });
      return await follow('refresh_session', { sessionToken }, answer, isUntouched);
    } catch {
      // An error on the phone, such as in building the device info, counts like a silent server
      // and leads to another try.
      return 'failed';
    }
  }

  /** Until the server has said something of the session, it is asked again by itself. */
  function planNextTry(verdict: SessionVerdict | null): void {
    // Leaves at most one try waiting, also when a caller asked in the meantime.
    timers.clearTimeout(nextTry);
    if (verdict === 'failed') nextTry = timers.setTimeout(() => refreshSession().catch(() => false), pauseMs);
    pauseMs = verdict === 'failed' ? Math.min(pauseMs * 2, LONGEST_PAUSE_MS) : FIRST_PAUSE_MS;
  }

  async function refreshSession(): Promise<boolean> {
    const isUntouched = commits.watch();
    const stored = normalizeSessionTokenValue((await readStoredCredentials()).session_token);
    const token = normalizeSessionTokenValue(getState().sessionToken) ?? stored;
    // Reading the storage took time, and the session may have changed hands since the watch began.
    if (!token || !isUntouched()) return false;
    if (inFlight?.token === token) return inFlight.answer;
    const ask = async () => {
      const verdict = await refresh(token, isUntouched);
      if (verdict === 'failed' && isUntouched()) setState({ authValidationStatus: 'offline_restored_unverified' });
      planNextTry(verdict);
      return verdict === 'accepted';
    };
    const flight = {
      token,
      answer: ask().finally(() => {
        // A request for another token may have taken the place by now, and it must stay findable.
        if (inFlight === flight) inFlight = null;
      }),
    };
    inFlight = flight;
    return flight.answer;
  }

  return refreshSession;
}
