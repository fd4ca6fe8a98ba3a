import { useRootNavigationState, useSegments } from 'expo-router';
import { useEffect } from 'react';
import { useIsKioskOpen } from '@/hooks/kiosk/useIsKioskOpen';
import { logStartupStage } from '@/services/foundation/startupCrashLogger';
import { extractActiveRouteTrail } from '@/startup/navigation';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { openAlone } from '../openAlone';

/** What opens on top of the tabs and leads on by itself, or says why it cannot. The entry route has no segment. */
export const WAYS_IN: readonly (string | undefined)[] = [undefined, '(auth)', 'magic-link', 'invite'];

/** About location, or the firm's notice. Until then no tab opens. */
export const hasYetToChoose = ({ hasTrackingConsent, workerNotice }: AuthState) =>
  hasTrackingConsent === false || workerNotice?.state === 'needs_acknowledgment';

/** Nobody stays on the tabs without a usable session, or without having chosen about location and the notice. */
export function useTabRedirects(): void {
  const isAuthenticated = useAuthStore((session) => session.isAuthenticated);
  const needsReLogin = useAuthStore((session) => session.needsReLogin);
  const hasTrackingConsent = useAuthStore((session) => session.hasTrackingConsent);
  const navigation = useRootNavigationState();
  const isReady = Boolean(navigation?.key);
  const activeTab = extractActiveRouteTrail(navigation).at(-1) ?? null;
  const isComingIn = WAYS_IN.includes(useSegments()[0]);

  // Before a kiosk stands anybody, who would sign in there, or choose and sign in its manager's name.
  const isHerself = useIsKioskOpen() === false;
  const mustSignIn = isHerself && (!isAuthenticated || needsReLogin);
  useEffect(() => {
    if (isComingIn || !mustSignIn) return;
    const details = { isAuthenticated, needsReLogin };
    if (!isReady) {
      logStartupStage('tabs_layout_redirect_to_login_deferred', details);
      return;
    }
    logStartupStage('tabs_layout_redirect_to_login', details);
    openAlone('/(auth)/login');
    logStartupStage('tabs_layout_navigation_ready', details);
  }, [isComingIn, mustSignIn, isAuthenticated, needsReLogin, isReady]);

  const mustChoose = useAuthStore(hasYetToChoose) && isHerself;
  useEffect(() => {
    if (isComingIn || mustSignIn || !isReady || !mustChoose) return;
    logStartupStage('tabs_layout_redirect_to_tracking_consent', { activeTab, hasTrackingConsent });
    openAlone('/tracking-consent');
  }, [isComingIn, mustSignIn, isReady, mustChoose, activeTab, hasTrackingConsent]);
}
