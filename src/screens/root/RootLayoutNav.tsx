/*
 * Chooses between three views of the whole application: the brand screen while the session loads,
 * the update gate when the version may no longer be used, and otherwise the route stack with its
 * hosts. The choice comes from two flags of the auth store and the update state, which is read
 * once here and handed down, so the gate and the banner judge the same values. The start-up
 * effects stand outside the choice and stay mounted as the views change.
 */
import { Stack } from 'expo-router';
import { StatusBar } from 'react-native';
import { SafeAreaInsetsContext, useSafeAreaInsets } from 'react-native-safe-area-context';
import { AlertHost } from '@/components/AlertHost';
import { type AppUpdateState, useAppUpdates } from '@/hooks/useAppUpdates';
import { useMobileCopy } from '@/i18n';
import { useAuthStore } from '@/store/authStore';
import { INK_SURFACES } from '@/theme/ink';
import { AutomationSimulationBanner } from '../automation/AutomationSimulationBanner';
import { AuthSync } from './AuthSync';
import { KioskReturn } from './KioskReturn';
import { MandatoryUpdateGate } from './MandatoryUpdateGate';
import { NotificationEngineHost } from './NotificationEngineHost';
import { isUpdateOffered, OptionalUpdateBanner } from './OptionalUpdateBanner';
import { StartupBrandScreen } from './StartupBrandScreen';
import { StartupEffects } from './StartupEffects';
import { ToastHost } from './ToastHost';

/**
 * `gestureEnabled: false` takes away the swipe back. It does not stop code from navigating away.
 */
const withoutBackGesture = { gestureEnabled: false };

/** Every other route has the options of the stack. */
const SCREENS: readonly { name: string; options?: typeof withoutBackGesture }[] = [
  { name: 'index' },
  { name: '(auth)' },
  { name: 'magic-link', options: withoutBackGesture },
  { name: 'invite/[token]', options: withoutBackGesture },
  { name: 'permissions-setup', options: withoutBackGesture },
  { name: 'automation/[action]', options: withoutBackGesture },
  { name: 'automation-status', options: withoutBackGesture },
  { name: 'attendance-review' },
  { name: 'contestatii' },
  { name: 'ore' },
  { name: 'calendar' },
  { name: 'materiale' },
  { name: 'cantitati' },
  { name: 'teren' },
  { name: 'teren-detaliu' },
  { name: 'teren-problema' },
  { name: 'verificare' },
  { name: 'documente-teren' },
  { name: 'notice-document' },
  { name: 'notificari' },
  { name: 'conversatie' },
  { name: 'conversatii' },
  { name: 'onboarding-ghid', options: withoutBackGesture },
  { name: 'ds-catalog' },
  { name: '(tabs)' },
];

const screenOptions = {
  headerShown: false,
  animation: 'slide_from_right',
  contentStyle: { backgroundColor: INK_SURFACES.pageBg },
} as const;

/** Decides what the whole application shows. */
export function RootLayoutNav() {
  useMobileCopy();
  // Selecting single flags keeps other changes of the session from redrawing the navigation
  // through this subscription.
  const isLoading = useAuthStore((session) => session.isLoading);
  const upgradeRequired = useAuthStore((session) => session.upgradeRequired);
  const updateState = useAppUpdates();
  // Either source is enough: with `isMandatoryUpdate` false and `upgradeRequired` true the gate is
  // shown.
  const mustUpdate = updateState.isMandatoryUpdate || upgradeRequired;
  // Exactly one view results from the two flags. Loading wins: with `isLoading` and `mustUpdate`
  // both true the brand screen shows and the gate waits. When this turns false again, the whole of
  // `Screens` unmounts, the stack and the toast list included.
  const hasScreens = !isLoading && !mustUpdate;

  // `AlertHost` appears both in the gate's branch and in `Screens`. The branches exclude each
  // other, so no more than one is mounted, and while the brand screen shows there is none.
  return (
    <>
      {isLoading && <StartupBrandScreen />}
      {!isLoading && mustUpdate && (
        <>
          <StatusBar barStyle="light-content" />
          <MandatoryUpdateGate updateState={updateState} authUpgradeRequired={upgradeRequired} />
          <AlertHost />
        </>
      )}
      {hasScreens && <Screens updateState={updateState} />}
      <StartupEffects hasScreens={hasScreens} />
    </>
  );
}

function Screens({ updateState }: { updateState: AppUpdateState }) {
  // These are the insets from outside the override below. The banner is a sibling of that override
  // and still gets the real top inset, while the stack under it gets 0. With a top inset of 47 and
  // an update on offer, the banner pads 47 + 10 = 57 and the screens add nothing more; the other
  // three sides pass through unchanged. Without an offer the insets are handed on as they are.
  const insets = useSafeAreaInsets();
  return (
    <>
      <StatusBar barStyle="light-content" />
      <AuthSync />
      <OptionalUpdateBanner updateState={updateState} />
      {/* The banner already keeps clear of the phone's status bar. */}
      <SafeAreaInsetsContext value={isUpdateOffered(updateState) ? { ...insets, top: 0 } : insets}>
        <AutomationSimulationBanner>
          <Stack screenOptions={screenOptions}>
            {SCREENS.map(({ name, options }) => (
              <Stack.Screen key={name} name={name} options={options} />
            ))}
          </Stack>
        </AutomationSimulationBanner>
      </SafeAreaInsetsContext>
      <KioskReturn />
      <ToastHost />
      <NotificationEngineHost />
      <AlertHost />
    </>
  );
}
