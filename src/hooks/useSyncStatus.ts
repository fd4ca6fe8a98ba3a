/*
 * Gives a component a view of the synchronisation status and three actions on it. The service's
 * status passes through a signature: an announcement replaces the held status, and so redraws,
 * only if its signature differs from the last one taken. The view is then built from the held
 * status, so between such changes the component keeps the same object.
 */
import { useEffect, useMemo, useRef, useState } from 'react';
import { offlineSyncService, type SyncStatus } from '@/services/offlineSync/offlineSyncService';
import { buildSyncStatusRenderSignature } from '@/services/offlineSync/syncStatusSignature';

/** What the component shows of the synchronisation. */
export interface SyncStatusView
  extends Pick<
    SyncStatus,
    | 'isSyncing'
    | 'isOnline'
    | 'pendingCount'
    | 'failedCount'
    | 'activitySamplesPending'
    | 'expiredTokenQueueCount'
    | 'criticalPendingCount'
    | 'offlineV2DeadLetterCount'
    | 'offlineV2NeedsReviewCount'
    | 'waitingForUpdateCount'
    | 'attendanceReviewCount'
    | 'batteryLevel'
    | 'isLowBatteryMode'
    | 'lastError'
  > {
  lastSyncAt: Date | null;
  hasErrors: boolean;
  forceSync: () => Promise<void>;
  retryFailed: () => Promise<void>;
  clearFailed: typeof offlineSyncService.clearFailed;
}

/** The same for the whole life of a component, so that it may keep them. */
const actions = {
  forceSync: async () => void (await offlineSyncService.forceSync()),
  retryFailed: async () => void (await offlineSyncService.retryFailed()),
  clearFailed: () => offlineSyncService.clearFailed(),
};

/**
 * A `lastSyncAt` of 0 gives null, as a missing one does, and 1000 gives a Date. A `lastError` with
 * text is enough for `hasErrors`, even with `failedCount` at 0.
 */
function toView(status: SyncStatus): SyncStatusView {
  return {
    isSyncing: status.isSyncing,
    isOnline: status.isOnline,
    lastSyncAt: status.lastSyncAt ? new Date(status.lastSyncAt) : null,
    pendingCount: status.pendingCount,
    failedCount: status.failedCount,
    activitySamplesPending: status.activitySamplesPending,
    expiredTokenQueueCount: status.expiredTokenQueueCount,
    criticalPendingCount: status.criticalPendingCount,
    offlineV2DeadLetterCount: status.offlineV2DeadLetterCount,
    offlineV2NeedsReviewCount: status.offlineV2NeedsReviewCount,
    waitingForUpdateCount: status.waitingForUpdateCount,
    attendanceReviewCount: status.attendanceReviewCount,
    batteryLevel: status.batteryLevel,
    isLowBatteryMode: status.isLowBatteryMode,
    lastError: status.lastError,
    hasErrors: status.failedCount > 0 || Boolean(status.lastError),
    ...actions,
  };
}

/** Follows the synchronisation, and draws the component again only for what a screen can show of it. */
export function useSyncStatus({ enabled = true }: { enabled?: boolean } = {}): SyncStatusView {
  const [status, setStatus] = useState(offlineSyncService.getStatus);
  const shown = useRef<string | null>(null);
  // Set on the first render only; after that the listener below keeps it in step with the held
  // status.
  shown.current ??= buildSyncStatusRenderSignature(status);

  useEffect(() => {
    if (!enabled) return;
    return offlineSyncService.subscribe((next) => {
      const signature = buildSyncStatusRenderSignature(next);
      if (signature === shown.current) return;
      // Recorded before the state is set, so a second announcement that arrives before the next
      // render is compared with this one.
      shown.current = signature;
      setStatus(next);
    });
  }, [enabled]);

  return useMemo(() => toView(status), [status]);
}
