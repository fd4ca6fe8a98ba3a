/*
 * Writes one startup-log entry whenever the tab, connection, queue counts or session warning
 * differ from the last entry. An effect combines the active tab, the session expiry and the sync
 * view into one flat state, and a signature of that state, kept between renders, decides whether
 * it is written.
 */
import { useRootNavigationState } from 'expo-router';
import { useEffect, useRef } from 'react';
import { getSessionExpiryWarningState, shouldShowSyncStatusBar } from '@/components/syncStatus/syncStatusBarRules';
import type { SyncStatusView } from '@/hooks/useSyncStatus';
import { logStartupStage } from '@/services/foundation/startupCrashLogger';
import { extractActiveRouteTrail } from '@/startup/navigation';
import { useAuthStore } from '@/store/authStore';
import { buildStableSnapshotSignature } from '@/utils/stableSnapshotSignature';

/** Leaves a trace of what the worker was told about the connection and the unsent work. */
export function useTabStateLog(sync: SyncStatusView): void {
  const sessionExpiresAt = useAuthStore((session) => session.sessionExpiresAt);
  const activeTab = extractActiveRouteTrail(useRootNavigationState()).at(-1) ?? null;
  const logged = useRef<string | null>(null);

  useEffect(() => {
    const warning = getSessionExpiryWarningState(sessionExpiresAt);
    const syncBannerVisible = shouldShowSyncStatusBar({ isOnline: sync.isOnline, hasSessionWarning: warning.show });
    // isSyncing is true only while the bar shows, so a sync without the bar is logged as false.
    const state = {
      activeTab,
      isOnline: sync.isOnline,
      isSyncing: syncBannerVisible && sync.isSyncing,
      pendingCount: sync.pendingCount,
      failedCount: sync.failedCount,
      activitySamplesPending: sync.activitySamplesPending,
      criticalPendingCount: sync.criticalPendingCount,
      expiredTokenQueueCount: sync.expiredTokenQueueCount,
      hasSessionWarning: warning.show,
      sessionWarningCritical: warning.critical,
      syncBannerVisible,
    };
    const signature = buildStableSnapshotSignature(state);
    // The effect also runs when sync is a new object with the same values; those runs end here.
    if (signature === logged.current) return;
    logged.current = signature;
    logStartupStage('tabs_layout_state_change', state);
  }, [activeTab, sessionExpiresAt, sync]);
}
