import { router, useNavigationContainerRef, usePathname, useSegments } from 'expo-router';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { createStartupEffects } from '@/startup/effects';
import type { NavigationState } from '@/startup/navigation';
import { getPendingStartupHandoff, subscribeStartupHandoff } from '@/startup/startupHandoff';
import { useAuthStore } from '@/store/authStore';

const openMagicLink = (token: string) => router.replace({ pathname: '/magic-link', params: { token } });

/**
 * Runs the start-up effects while the application is open, and tells them of everything that the screen shows. Nothing is
 * drawn here: it hears of every change of the session, and the start has dozens.
 */
export function StartupEffects({ hasScreens }: { hasScreens: boolean }) {
  const session = useAuthStore();
  const handoff = useSyncExternalStore(subscribeStartupHandoff, getPendingStartupHandoff);
  const pathname = usePathname();
  // Two routes of one path, such as the home tab and the entry route, differ in their segments.
  useSegments();
  const navigator = useNavigationContainerRef();

  const [effects] = useState(() => createStartupEffects(openMagicLink));
  useEffect(() => {
    const navigation = (navigator.current?.getRootState() ?? null) as NavigationState | null;
    effects.show({ session, hasScreens, pathname: hasScreens ? pathname : null, navigation, handoff });
  });
  useEffect(() => () => effects.stop(), [effects]);
  return null;
}
