import { GPS_ARCHIVE_PENDING_POINTS_CRITICAL, GPS_ARCHIVE_PENDING_RESERVED_BYTES } from '@/utils/syncConstants';
import { phoneTime } from '@/utils/time';
import type { OfflineSyncService } from './offlineSyncService';

export type NetworkClass = 'offline' | 'wifi' | 'cellular' | 'unknown';
export type SyncPhase = 'backlog' | 'transition' | 'steady';

/** How deep, old and often retried the offline backlog is. A new record at every recount. */
export interface OfflineCapacityBudget {
  sampledAt: number;
  outboxDepth: number;
  legacyDepth: number;
  offlineV2Depth: number;
  expiredAuthDepth: number;
  offlineV2DeadLetterDepth: number;
  offlineV2NeedsReviewDepth: number;
  gpsArchivePendingPoints: number;
  gpsArchiveOldestPendingAgeMs: number;
  gpsArchiveDesignCapacityPoints: number;
  gpsArchiveDesignCapacityBytes: number;
  oldestPendingAgeMs: number;
  retryHeat: number;
  highRetryCount: number;
  warningLevel: 'ok' | 'warning' | 'critical';
  warningCodes: string[];
}

/** What every screen that shows the state of the synchronisation reads. Published only as copies. */
export interface SyncStatus {
  isSyncing: boolean;
  isOnline: boolean;
  lastSyncAt: number | null;
  pendingCount: number;
  failedCount: number;
  attendanceReviewCount: number;
  batteryLevel: number | null;
  isLowBatteryMode: boolean;
  lastError: string | null;
  activitySamplesPending: number;
  expiredTokenQueueCount: number;
  criticalPendingCount: number;
  /** The part of the critical work that a retry can deliver. */
  retryableCriticalPendingCount: number;
  heartbeatIntervalSeconds?: number;
  heartbeatReasonCode?: string;
  heartbeatReason?: string;
  heartbeatCadenceClass?: string;
  heartbeatNetworkClass: NetworkClass;
  foreignWorkerPreservedRowsCount: number;
  foreignWorkerSyncQueueCount: number;
  foreignWorkerExpiredQueueCount: number;
  foreignWorkerOfflineV2OutboxCount: number;
  offlineV2DeadLetterCount: number;
  offlineV2NeedsReviewCount: number;
  /** Attendance that the server takes only from a newer version. */
  waitingForUpdateCount: number;
  offlineCapacityBudget: OfflineCapacityBudget;
}

export type SyncStatusListener = (status: SyncStatus) => void;

export function createEmptyCapacityBudget(): OfflineCapacityBudget {
  return {
    sampledAt: phoneTime.now(),
    outboxDepth: 0,
    legacyDepth: 0,
    offlineV2Depth: 0,
    expiredAuthDepth: 0,
    offlineV2DeadLetterDepth: 0,
    offlineV2NeedsReviewDepth: 0,
    gpsArchivePendingPoints: 0,
    gpsArchiveOldestPendingAgeMs: 0,
    gpsArchiveDesignCapacityPoints: GPS_ARCHIVE_PENDING_POINTS_CRITICAL,
    gpsArchiveDesignCapacityBytes: GPS_ARCHIVE_PENDING_RESERVED_BYTES,
    oldestPendingAgeMs: 0,
    retryHeat: 0,
    highRetryCount: 0,
    warningLevel: 'ok',
    warningCodes: [],
  };
}

export function createInitialStatus(): SyncStatus {
  return {
    isSyncing: false,
    isOnline: false,
    lastSyncAt: null,
    pendingCount: 0,
    failedCount: 0,
    attendanceReviewCount: 0,
    batteryLevel: null,
    isLowBatteryMode: false,
    lastError: null,
    activitySamplesPending: 0,
    expiredTokenQueueCount: 0,
    criticalPendingCount: 0,
    retryableCriticalPendingCount: 0,
    heartbeatNetworkClass: 'unknown',
    foreignWorkerPreservedRowsCount: 0,
    foreignWorkerSyncQueueCount: 0,
    foreignWorkerExpiredQueueCount: 0,
    foreignWorkerOfflineV2OutboxCount: 0,
    offlineV2DeadLetterCount: 0,
    offlineV2NeedsReviewCount: 0,
    waitingForUpdateCount: 0,
    offlineCapacityBudget: createEmptyCapacityBudget(),
  };
}

export function buildStatusSnapshot({ status }: OfflineSyncService): SyncStatus {
  const { offlineCapacityBudget: budget } = status;
  return { ...status, offlineCapacityBudget: { ...budget, warningCodes: [...budget.warningCodes] } };
}

export function subscribe(engine: OfflineSyncService, listener: SyncStatusListener): () => void {
  engine.listeners.add(listener);
  listener(engine.getStatus());
  return () => {
    engine.listeners.delete(listener);
  };
}

/** Counts what waits anew, tells everybody, and answers it. */
export async function refreshPendingStatus(engine: OfflineSyncService): Promise<SyncStatus> {
  await engine.updatePendingCounts();
  engine.notifyListeners();
  return engine.getStatus();
}

export function notifyListeners(engine: OfflineSyncService): void {
  const snapshot = engine.getStatus();
  for (const listener of engine.listeners) {
    try {
      listener(snapshot);
    } catch (error) {
      console.error('[OfflineSyncService] Status listener failed:', error);
    }
  }
}
