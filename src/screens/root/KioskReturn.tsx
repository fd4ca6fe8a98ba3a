import { router, useSegments } from 'expo-router';
import { useEffect } from 'react';
import { useIsKioskOpen } from '@/hooks/kiosk/useIsKioskOpen';
import { openAlone } from '../openAlone';
import { WAYS_IN } from '../tabs/useTabRedirects';

/** The kiosk and what it opens itself, and the road of a sign-in. All other screens are its manager's account. */
const SHOWN_TO_ANYBODY: readonly (string | undefined)[] = [
  ...WAYS_IN,
  'kiosk',
  'attendance-review',
  'tracking-consent',
  'terms',
  'notice-document',
  'permissions-setup',
  'onboarding-ghid',
];

/** Whoever stands before a kiosk comes back to it, wherever a restart, a link or a notice has led him. */
export function KioskReturn() {
  const [screen] = useSegments() as string[];
  const isKiosk = useIsKioskOpen(!SHOWN_TO_ANYBODY.includes(screen));
  useEffect(() => {
    if (!isKiosk) return;
    if (screen === '(tabs)') router.push('/kiosk');
    // By the entry route: the kiosk needs the services that live with the tabs.
    else openAlone('/');
  }, [isKiosk, screen]);
  useEffect(() => {
    if (screen !== 'kiosk' || router.canGoBack()) return;
    // Its link has started the application. The tabs below lead to the sign-in once the session has ended.
    openAlone('/(tabs)');
    router.push('/kiosk');
  }, [screen]);
  return null;
}
