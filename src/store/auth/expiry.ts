/*
 * Keeps a session from running out unnoticed, in two independent ways. The check measures the days
 * left, tries a renewal when the end is near and, if too few days remain after that, has a
 * notification scheduled. The resume listener asks for a refresh at a return to the foreground
 * that finds a session token, however many days are left, and records the outcome on the timeline.
 */
import { appState } from '#platform/appState';
import { keyValue } from '#platform/keyValue';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { errorText } from '@/utils/errorText';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import type { AuthContext } from './context';
import { captureAuthTransitionEvent } from './timeline';

const DAY_MS = 86_400_000;
const RENEW_DAYS = 7;
const WARN_DAYS = 5;
/** The session and the day of the last warning: the check runs with every sync pass, in every process. */
const WARNED_KEY = '@session_expiry_warned_v1';

/**
 * Fractional, and negative once the end has passed: 36 hours ahead gives 1.5.
 */
function daysUntil(expiresAt: number): number {
  return (expiresAt - officeTime.now()) / DAY_MS;
}

export function createExpiryCheck(context: AuthContext, refreshSession: () => Promise<boolean>): () => Promise<void> {
  const { getState, partners } = context;

  /** Answers the days that are left afterwards. */
  async function renew(daysLeft: number): Promise<number> {
    // Every way out without a new end answers the old daysLeft, so checkTokenExpiry can still warn
    // after a failed renewal.
    try {
      if (!(await phoneIsOnline())) return daysLeft;
      console.log(`[AuthStore] Token expires in ${Math.round(daysLeft)} days - auto-renewing`);
      if (!(await refreshSession())) return daysLeft;
      console.log('[AuthStore] Token renewed successfully');
      const { sessionExpiresAt } = getState();
      return sessionExpiresAt === null ? daysLeft : daysUntil(sessionExpiresAt);
    } catch (error) {
      console.error('[AuthStore] Token renewal failed:', error);
      return daysLeft;
    }
  }

  async function warn(daysLeft: number): Promise<void> {
    const notifications = partners.find('workerNotifications');
    // Left before the day's mark is written, so a later check on the same day can still warn once
    // the partner is registered.
    if (!notifications) return;
    try {
      const warning = `${toRomaniaDateKey(officeTime.now())}:${getState().sessionGeneration}`;
      let isDue = false;
      await keyValue.update(WARNED_KEY, (last) => {
        isDue = last !== warning;
        return warning;
      });
      // The last hours still count as one day: 0.3 would round to 0.
      if (isDue) await notifications.scheduleTokenExpiryWarning(Math.max(1, Math.round(daysLeft)));
    } catch (error) {
      console.warn('[AuthStore] Failed to schedule expiry notification:', error);
    }
  }

  return async function checkTokenExpiry() {
    const { sessionExpiresAt } = getState();
    if (!sessionExpiresAt) return;
    let daysLeft = daysUntil(sessionExpiresAt);
    // With 4.2 days left, a renewal to 30 days skips the warning, while a failed one leaves 4.2
    // and warns with 4. A session past its end, such as a refused one marked with 1, gets neither.
    if (daysLeft > 0 && daysLeft < RENEW_DAYS) daysLeft = await renew(daysLeft);
    if (daysLeft > 0 && daysLeft <= WARN_DAYS) await warn(daysLeft);
  };
}

/** Renews the session whenever the worker comes back to the application. Lives as long as the process. */
export function setupAppStateSessionRefresh(
  { getState }: Pick<AuthContext, 'getState'>,
  refreshSession: () => Promise<boolean>,
): void {
  let previousAppState = appState.current();

  async function refreshOnResume(nextAppState: typeof previousAppState): Promise<void> {
    const { workerId, user, sessionToken } = getState();
    const capture = (code: string, metadata: Record<string, unknown>, severity?: 'warning') =>
      void captureAuthTransitionEvent({ code, workerId, companyId: user?.companyId, metadata, severity });
    const change = { previousAppState, nextAppState };

    capture('auth_resume_observed', { ...change, hasSessionToken: sessionToken !== null });
    if (!sessionToken) return;
    capture('auth_resume_refresh_started', change);
    try {
      const isAccepted = await refreshSession();
      // False is not recorded as a failure: only a throw from refreshSession leads to the warning
      // event below.
      capture(isAccepted ? 'auth_resume_refresh_succeeded' : 'auth_resume_refresh_noop', change);
    } catch (error) {
      capture('auth_resume_refresh_failed', { ...change, error: errorText(error) || 'unknown_error' }, 'warning');
    }
  }

  appState.subscribe(async (nextAppState) => {
    if (previousAppState !== 'active' && nextAppState === 'active') await refreshOnResume(nextAppState);
    previousAppState = nextAppState;
  });
}
