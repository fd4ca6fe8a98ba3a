/*
 * Builds the session store and wires its actions together. One context, with access to the state,
 * the backend's address, the partner registry, the consent records and the commits, goes to the
 * creators of the actions. Refresh and restore also share one follow, so a server's answer has the
 * same effect whichever of them asked. The registry is returned beside the store so that partners
 * can be registered from outside, and start() is what sets the session going.
 */
import { create } from 'zustand';
import { resolveConvexHttpUrl } from '@/config/convexRuntime';
import { PartnerRegistry } from '@/utils/partners';
import { officeTime } from '@/utils/time';
import { SessionCommits } from './commits';
import { createConsentActions } from './consentActions';
import { ConsentRecords } from './consentRecords';
import type { AuthContext } from './context';
import { createExpiryCheck, setupAppStateSessionRefresh } from './expiry';
import { createFollow } from './follow';
import { createEndLeftSessions } from './leftSessions';
import { createLogout } from './logout';
import type { SessionPartners } from './partners';
import { sealWhatOthersLeft } from './privateTexts';
import { createRefresh } from './refresh';
import { createRestore } from './restore';
import { createSignIn } from './signIn';
import type { AuthFields, AuthState } from './types';

/**
 * isLoading starts out true beside isAuthenticated false, so a phone whose session is not settled
 * yet can be told from one that is signed out.
 */
const INITIAL_FIELDS: AuthFields = {
  user: null,
  isAuthenticated: false,
  isLoading: true,
  token: null,
  sessionToken: null,
  sessionExpiresAt: null,
  workerId: null,
  sessionGeneration: null,
  needsReLogin: false,
  isDismissed: false,
  authValidationStatus: null,
  upgradeRequired: false,
  minimumVersion: null,
  upgradeMessage: null,
  hasTrackingConsent: null,
  trackingConsentAccepted: null,
  trackingConsentVersion: null,
  workerNotice: null,
};

/** A session store that does nothing by itself until it is started. Fails when the build names no backend. */
export function createAuthStore() {
  const httpUrl = resolveConvexHttpUrl().convexUrl;
  const partners = new PartnerRegistry<SessionPartners>();

  // endLeftSessions below needs the same instance as the actions: turns are kept only among
  // callers of one SessionCommits.
  const commits = new SessionCommits();

  const useAuthStore = create<AuthState>()((setState, getState) => {
    const consent = new ConsentRecords(getState);
    const context: AuthContext = { getState, setState, httpUrl, partners, consent, commits };
    const follow = createFollow(context);
    const refreshSession = createRefresh(context, follow);
    return {
      ...INITIAL_FIELDS,
      ...createSignIn(context),
      async loginAsDemo() {
        console.error('[Auth] loginAsDemo called in production - blocked');
        throw new Error('Demo login is not available');
      },
      refreshSession,
      clearNeedsReLogin: () => setState({ needsReLogin: false }),
      checkTokenExpiry: createExpiryCheck(context, refreshSession),
      // An unknown end counts as not expired. A session that was refused but kept has its end set
      // to 1, so it still reads as expired here after clearNeedsReLogin has dropped the flag.
      isTokenExpired() {
        const { sessionExpiresAt } = getState();
        return sessionExpiresAt !== null && sessionExpiresAt < officeTime.now();
      },
      ...createLogout(context),
      loadStoredAuth: createRestore(context, follow, refreshSession),
      ...createConsentActions(context, refreshSession),
    };
  });

  return {
    useAuthStore,
    partners,
    endLeftSessions: createEndLeftSessions({ commits, getState: useAuthStore.getState, httpUrl }),
    /** Restores the stored session, and from then on renews it whenever the worker comes back to the application. */
    start(): Promise<void> {
      const { loadStoredAuth, refreshSession } = useAuthStore.getState();
      // Subscribed before the restore begins, so a return to the foreground during it is already
      // observed. Callers wait for the restore alone.
      setupAppStateSessionRefresh(useAuthStore, refreshSession);
      sealWhatOthersLeft(useAuthStore);
      return loadStoredAuth();
    },
  };
}
