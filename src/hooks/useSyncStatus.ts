import { useEffect, useMemo, useRef, useState } from 'react';
import { offlineSyncService, type SyncStatus } from '../services/offlineSyncService';
import { buildSyncStatusRenderSignature } from '../utils/syncStatusSignature';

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
    | 'attendanceReviewCount'
    | 'batteryLevel'
    | 'isLowBatteryMode'
    | 'lastError'
  > {
  lastSyncAt: Date | null;
  hasErrors: boolean;
}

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
    attendanceReviewCount: status.attendanceReviewCount,
    batteryLevel: status.batteryLevel,
    isLowBatteryMode: status.isLowBatteryMode,
    lastError: status.lastError,
    hasErrors: status.failedCount > 0 || Boolean(status.lastError),
  };
}

/** Follows the synchronisation, and draws the component again only for what a screen can show of it. */
export function useSyncStatus({ enabled = true }: { enabled?: boolean } = {}): SyncStatusView {
  const [status, setStatus] = useState(offlineSyncService.getStatus);
  const shown = useRef<string | null>(null);
  shown.current ??= buildSyncStatusRenderSignature(status);

  useEffect(() => {
    if (!enabled) return;
    return offlineSyncService.subscribe((next) => {
      const signature = buildSyncStatusRenderSignature(next);
      if (signature === shown.current) return;
      shown.current = signature;
      setStatus(next);
    });
  }, [enabled]);

  return useMemo(() => toView(status), [status]);
}
