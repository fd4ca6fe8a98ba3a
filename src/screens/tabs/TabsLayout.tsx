/*
 * Builds the signed-in shell: the tab screens, the banners laid over them, the worker's background
 * services and the dialog for an expired session. `OneTabGroup` decides whether the shell mounts
 * at all. `WorkerTabs` gathers the changing state, and the memoised `TabScreens` receives just one
 * boolean from it, so most updates stop there. The measured banner height reaches the pages
 * through `TopBannerOffsetContext` instead of props.
 */
import { router, Tabs } from 'expo-router';
import { memo, useDeferredValue, useEffect, useState } from 'react';
import { StyleSheet, View } from 'react-native';
import { useSafeAreaInsets } from 'react-native-safe-area-context';
import { ErrorBoundary } from '@/components/ErrorBoundary';
import { OverTabsHost } from '@/components/OverTabs';
import { SessionExpiredModal } from '@/components/SessionExpiredModal';
import { useIsKioskOpen } from '@/hooks/kiosk/useIsKioskOpen';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useSyncStatus } from '@/hooks/useSyncStatus';
import { useMobileCopy } from '@/i18n';
import { logStartupStage } from '@/services/foundation/startupCrashLogger';
import { ensurePushRegistration } from '@/services/notifications/pushRegistration';
import { startWorkerServices } from '@/startup/workerServices';
import { consentOwner, useAuthStore } from '@/store/authStore';
import { CapturedSession, captureSession, isSameSignIn, type SignIn, workerPrivateSessionKey } from '@/store/signedIn';
import { INK_SURFACES } from '@/theme/ink';
import { DeferredWorkerStartupServices, useIsTimeForWorkerServices } from './DeferredWorkerStartupServices';
import { OneTabGroup } from './OneTabGroup';
import { TabSwipe } from './TabSwipe';
import { resolveBannerContentOffset, TopBannerOffsetContext } from './tabMetrics';
import { UpgradeBanner } from './UpgradeBanner';
import { useLeftForm } from './useLeftForm';
import { useTabRedirects } from './useTabRedirects';
import { useTabStateLog } from './useTabStateLog';
import { WorkerTabBar } from './WorkerTabBar';
import { WORKER_TABS } from './workerTabs';

logStartupStage('tabs_layout_module_loaded');

const screenOptions = {
  headerShown: false,
  animation: 'none',
  sceneStyle: { backgroundColor: INK_SURFACES.pageBg },
} as const;

/** The worker's shell after sign-in. */
export function TabsLayout() {
  // The hooks sit in `WorkerTabs` and not here, so a second tab group, whose children are not
  // rendered, starts no services and registers no redirects.
  return (
    <OneTabGroup>
      <WorkerTabs />
    </OneTabGroup>
  );
}

function WorkerTabs() {
  const { top } = useSafeAreaInsets();
  const upgradeRequired = useAuthStore((session) => session.upgradeRequired);
  const { workerId } = useSessionOwner();
  const [bannerOffset, setBannerOffset] = useState(0);
  // Holds the sign-in that was refused, not a flag. Once another sign-in takes its place the
  // comparison below turns false and the dialog closes without a reset.
  const [refused, setRefused] = useState<SignIn | null>(null);
  // Whoever has signed in since is not told, nor asked to sign in again.
  const isRefused = useAuthStore((state) => isSameSignIn(refused, new CapturedSession(state)));
  // At a kiosk anybody could sign its manager out.
  const isHerself = useIsKioskOpen() === false;
  // The kiosk hook is compared with `false`, so any other value it gives also holds the dialog
  // back.
  const isSessionExpired = isHerself && isRefused;
  const sync = useSyncStatus();
  const { criticalPendingCount } = sync;
  const isTimeForWorkerServices = useIsTimeForWorkerServices();
  // Then the other tabs are made ready as well, bit by bit, since the worker may be scrolling.
  const isTimeForOtherTabs = useDeferredValue(isTimeForWorkerServices);

  useMountedStage();
  useTabRedirects();
  useLeftForm();
  useTabStateLog(sync);
  usePushRegistration();
  // Starts anew for each `workerId`, and what `startWorkerServices` returns is the cleanup for the
  // previous one. The session is captured when the refusal arrives, not when the services start.
  useEffect(() => {
    return startWorkerServices(workerId, {
      onSessionExpired: () => setRefused(captureSession()),
      openPermissions: () => router.push('/permissions-setup'),
    });
  }, [workerId]);

  // The banner layer includes the top inset in its height: 120 measured with an inset of 50 gives
  // the pages an offset of 70. The dialog can be dismissed only while no critical items are
  // pending, and both `canDismiss` and `onDismiss` check this.
  return (
    <ErrorBoundary>
      <TopBannerOffsetContext value={upgradeRequired ? bannerOffset : 0}>
        <TabScreens isTimeForAll={isTimeForOtherTabs} />
      </TopBannerOffsetContext>
      <View
        onLayout={({ nativeEvent }) => setBannerOffset(resolveBannerContentOffset(nativeEvent.layout.height, top))}
        style={[styles.banners, { paddingTop: top }]}
        testID="tabs-top-banners"
      >
        {upgradeRequired && <UpgradeBanner />}
      </View>
      {isTimeForWorkerServices && <DeferredWorkerStartupServices />}
      {isHerself && <OverTabsHost key={workerId} />}
      <SessionExpiredModal
        visible={isSessionExpired}
        canDismiss={criticalPendingCount === 0}
        criticalUnsyncedCount={criticalPendingCount}
        onDismiss={() => criticalPendingCount === 0 && setRefused(null)}
      />
    </ErrorBoundary>
  );
}

/** The shell around them learns of syncs, banners and sessions all day, and none of that may draw them again. */
const TabScreens = memo(({ isTimeForAll }: { isTimeForAll: boolean }) => {
  const { copy } = useMobileCopy();
  // A tab with a button stops being lazy when `isTimeForAll` turns true, so it mounts before its
  // first visit. Tabs without a button stay lazy until they are opened.
  return (
    <TabSwipe>
      <Tabs
        backBehavior="history"
        detachInactiveScreens={false}
        screenOptions={screenOptions}
        tabBar={(props) => <WorkerTabBar {...props} />}
      >
        {WORKER_TABS.map(({ route, button }) => (
          <Tabs.Screen
            key={route}
            name={route}
            options={{ lazy: !(button && isTimeForAll), title: button && copy(button.title) }}
          />
        ))}
      </Tabs>
    </TabSwipe>
  );
});

/** Asked here: at the sign-in there are other questions. */
function usePushRegistration(): void {
  const key = useAuthStore(workerPrivateSessionKey);
  // Runs again when the session key changes, so the next worker is registered as well; without a
  // key nothing is asked.
  useEffect(() => {
    if (key) void ensurePushRegistration({ mayAsk: true });
  }, [key]);
}

function useMountedStage(): void {
  useEffect(() => {
    const session = useAuthStore.getState();
    const { user, isAuthenticated, needsReLogin } = session;
    logStartupStage('tabs_layout_mounted', {
      role: user?.role ?? 'muncitor',
      hasWorkerId: consentOwner(session).workerId !== null,
      isAuthenticated,
      needsReLogin,
    });
  }, []);
}

/**
 * The layer lies over the top of the screens, and `box-none` lets touches pass through wherever no
 * banner is drawn.
 */
const styles = StyleSheet.create({
  banners: { position: 'absolute', left: 0, right: 0, top: 0, pointerEvents: 'box-none' },
});
