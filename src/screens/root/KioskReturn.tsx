import { router, useSegments } from 'expo-router';
import { useEffect } from 'react';
import { StyleSheet, View } from 'react-native';
import { useIsKioskOpen } from '@/hooks/kiosk/useIsKioskOpen';
import { openAlone } from '../openAlone';
import { StartupBrandScreen } from './StartupBrandScreen';

/** The entry route, the kiosk, and what the kiosk opens itself. All other screens are its manager's account. */
const SCREENS_OF_KIOSK: readonly (string | undefined)[] = [undefined, 'kiosk', 'attendance-review'];

/** Whoever stands before a kiosk comes back to it, wherever a restart has led him, and sees nothing on the way. */
export function KioskReturn() {
  const [screen] = useSegments() as string[];
  const isKioskOpen = useIsKioskOpen() === true;
  const isAstray = isKioskOpen && !SCREENS_OF_KIOSK.includes(screen);
  useEffect(() => {
    if (!isAstray) return;
    if (screen === '(tabs)') router.push('/kiosk');
    // By the entry route: the kiosk needs the services that live with the tabs.
    else openAlone('/');
  }, [isAstray, screen]);
  useEffect(() => {
    if (screen !== 'kiosk' || router.canGoBack()) return;
    // Its link has started the application. The tabs below lead to the sign-in once the session has ended.
    openAlone('/(tabs)');
    router.push('/kiosk');
  }, [screen]);
  return (
    isAstray && (
      <View style={StyleSheet.absoluteFill}>
        <StartupBrandScreen />
      </View>
    )
  );
}
