import { withTimeLimit } from '@/utils/timeLimit';
import type { CompleteSessionOwner } from './owner';

type Work = unknown;

const STEP_LIMIT_MS = 15_000;

/** Unsent critical attendance work of one worker. */
export interface CriticalUnsyncedSummary {
  legacyCritical: number;
  expiredCritical: number;
  offlineV2Critical: number;
  offlineV2DeadLetter: number;
  offlineV2NeedsReview: number;
  totalCritical: number;
  hasCritical: boolean;
  /** False when anything could not be counted: a 0 then proves nothing, and nothing is deleted. */
  complete: boolean;
}

/** What the phone still holds, of this worker and of others. */
export interface PreservedWorkerBreakdown {
  currentWorkerId: string | null;
  replayableLegacyRows: number;
  replayableExpiredRows: number;
  replayableOfflineV2Rows: number;
  foreignWorkerSyncQueueRows: number;
  foreignWorkerExpiredQueueRows: number;
  foreignWorkerOfflineV2OutboxRows: number;
  foreignWorkerPreservedRows: number;
  hasForeignWorkerRows: boolean;
}

/** What waits on this phone for a worker, whoever is signed in. */
export interface WaitingAttendance {
  /** The visit that nobody has ended, since when by the phone's clock as it stands now. */
  visit: { projectName: string; since: number } | null;
  /** The office has not heard of all of it. Null while the native core does not say. */
  isUnsent: boolean | null;
}

export interface LocalAttendanceData {
  /**
   * Deletes everything of everyone, unless its own transaction finds unsent work, dead letters or an open entry of
   * anybody: then it deletes nothing and answers false.
   */
  clearAllDataWhenSent(): Promise<boolean>;
  /** Deletes what the server has safely received of these workers, and never anything unsent. */
  purgeWorkers(companyId: string, workerIds: string[]): Promise<Work>;
}

/**
 * The services that take part in a worker's sign-in, consent and sign-out, handed over at the start; a step whose
 * service is not there is skipped. At a sign-out they are called one after the other, while the next worker's sign-in
 * waits, each for a limited time: none of them may wait for a sign-in or a sign-out in turn.
 */
export interface SessionPartners {
  attendanceRecoveryService: { clearForLogout(): Work };
  /** The list of notifications inside the application. */
  notificationFeed: {
    clearAll(): Work;
    /** Shows the feed as it now is. */
    refresh(): Work;
  };
  /** What the phone itself shows. */
  workerNotifications: {
    resetBadgeCount(): Work;
    scheduleTokenExpiryWarning(days: number): Work;
  };
  /** Stopped at a sign-out, and whenever tracking is refused. The core may see the end of an open visit first. */
  masterTrackingService: { destroy(options?: { afterVisit: boolean }): Work };
  activityRecognitionService: { onTrackingConsentChanged(accepted: boolean): Work };
  activityCollectionService: { stopCollection(): Work };
  mobileConfigService: { clearCache(): Work };
  pontajModeService: { destroy(): Work };
  offlineSyncService: {
    getExpiredTokenQueueCount(): Promise<number>;
    processExpiredTokenQueue(): Promise<number>;
    forceSync(): Promise<Work>;
    /** Another chance for everything that waited for this worker. Takes its time: not to be waited for. */
    startAndForceSync(): Promise<Work>;
    getPreservedWorkerBreakdown(workerId?: string): Promise<PreservedWorkerBreakdown>;
    getCriticalUnsyncedSummary(workerId?: string): Promise<CriticalUnsyncedSummary>;
    stopAutoSync(): Work;
    clearExpiredTokenQueue(): Promise<Work>;
    clearExpiredTokenQueueForWorker(companyId: string, workerId: string): Promise<Work>;
  };
  waitingAttendance: { of(worker: CompleteSessionOwner): Promise<WaitingAttendance> };
  offlineDb: LocalAttendanceData;
  /** Undefined while the offline attendance database is not in use. */
  offlineV2Store: LocalAttendanceData | undefined;
}

export type SessionOwnerListener = (now: CompleteSessionOwner | null, before: CompleteSessionOwner | null) => void;

/** A step of another service. Neither its failure nor its silence keeps the worker's session waiting. */
export async function takeStep(step: () => Work): Promise<void> {
  await withTimeLimit((async () => step())(), STEP_LIMIT_MS, 'timeout').catch(() => undefined);
}

/** An answer of another service, or null when there is none in time. */
export async function askPartner<Answer>(ask: () => Promise<Answer>): Promise<Answer | null> {
  return withTimeLimit((async () => ask())(), STEP_LIMIT_MS, 'timeout').catch(() => null);
}
