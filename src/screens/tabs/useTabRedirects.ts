import { usePathname, useRootNavigationState } from 'expo-router';
import { useEffect } from 'react';
import { logStartupStage } from '../../services/startupCrashLogger';
import { classifyRoute, extractActiveRouteTrail } from '../../startup/navigation';
import { useAuthStore } from '../../store/authStore';
import { openAlone } from '../openAlone';

/** Nobody stays on the tabs without a usable session, or without having chosen about location and the notice. */
export function useTabRedirects(): void {
  const isAuthenticated = useAuthStore((session) => session.isAuthenticated);
  const needsReLogin = useAuthStore((session) => session.needsReLogin);
  const hasTrackingConsent = useAuthStore((session) => session.hasTrackingConsent);
  const noticeState = useAuthStore((session) => session.workerNotice?.state);
  const navigation = useRootNavigationState();
  const isReady = Boolean(navigation?.key);
  const activeTab = extractActiveRouteTrail(navigation).at(-1) ?? null;

  // A sign-in link on top of the tabs goes on by itself, or says why it did not work.
  const isSigningIn = classifyRoute(usePathname()) === 'auth';

  const mustSignIn = !isAuthenticated || needsReLogin;
  useEffect(() => {
    if (!mustSignIn || isSigningIn) return;
    const details = { isAuthenticated, needsReLogin };
    if (!isReady) {
      logStartupStage('tabs_layout_redirect_to_login_deferred', details);
      return;
    }
    logStartupStage('tabs_layout_redirect_to_login', details);
    openAlone('/(auth)/login');
    logStartupStage('tabs_layout_navigation_ready', details);
  }, [mustSignIn, isSigningIn, isAuthenticated, needsReLogin, isReady]);

  const mustChoose = hasTrackingConsent === false || noticeState === 'needs_acknowledgment';
  useEffect(() => {
    if (mustSignIn || !isReady || !mustChoose) return;
    logStartupStage('tabs_layout_redirect_to_tracking_consent', { activeTab, hasTrackingConsent });
    openAlone('/tracking-consent');
  }, [mustSignIn, isReady, mustChoose, activeTab, hasTrackingConsent]);
}
