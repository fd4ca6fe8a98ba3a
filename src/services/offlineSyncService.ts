import type { TimerHandle } from '#platform/clock';
import type { ComplianceAlert, OfflineV2Store } from '../database/offlineV2';
import { createChain } from '../utils/async';
import type { PlainRecord } from '../utils/plainData';
import * as checkpoint from './offlineSync/checkpoint';
import { FifoLock } from './offlineSync/fifoLock';
import * as nativeRoad from './offlineSync/nativeRoad';
import { ackNativeAttendanceOutboxResult } from './offlineSync/nativeRoad/acknowledgement';
import { materializeNativeAttendanceOutboxRow } from './offlineSync/nativeRoad/rowCommit';
import { deriveStartupConvergenceWorkerId, getBlockingStartupConvergenceRun } from './offlineSync/nativeRoad/scope';
import { mapNetworkClass } from './offlineSync/network';
import * as outboxDrain from './offlineSync/outboxDrain';
import { pushPreparedOfflineV2ReceiptBatch } from './offlineSync/outboxDrain/batchPush';
import { prepareOfflineV2ReceiptItem } from './offlineSync/outboxDrain/preparation';
import {
  refreshSessionTokenForReceiptRetry,
  sendAttendanceReceiptOperations,
} from './offlineSync/outboxDrain/receiptSend';
import { pushOfflineV2Item, pushOfflineV2ItemViaReceipt } from './offlineSync/outboxDrain/singlePush';
import { findOfflineV2Store } from './offlineSync/partners';
import * as recovery from './offlineSync/recovery';
import { orderOfflineV2OutboxForReplay } from './offlineSync/replayOrder';
import * as session from './offlineSync/session';
import * as sidecars from './offlineSync/sidecars';
import * as startup from './offlineSync/startup';
import * as status from './offlineSync/status';
import * as syncLock from './offlineSync/syncLock';
import type { SyncResult } from './offlineSync/syncResult';
import * as telemetry from './offlineSync/telemetry';

export * from './offlineSync/errors';
export type {
  MaterializationOptions,
  NativeMaterializationResult,
  NativeMaterializationRowResult,
} from './offlineSync/nativeRoad';
export { type OfflineSyncPartners, registerOfflineSyncPartners } from './offlineSync/partners';
export {
  isUsableConvexTimeEntryId,
  normalizeLocationString,
  normalizeServerTimeEntrySource,
} from './offlineSync/serverTimeEntries';
export type { CriticalTelemetryContext } from './offlineSync/session';
export type {
  NetworkClass,
  OfflineCapacityBudget,
  SyncPhase,
  SyncStatus,
  SyncStatusListener,
} from './offlineSync/status';
export {
  classifySyncOutcome,
  recordSidecarError,
  type SyncOutcome,
  type SyncResult,
} from './offlineSync/syncResult';
export { retryWithBackoff, withBoundedTimeout, withTimeout } from './offlineSync/timing';

type Operation<Args extends unknown[], Answer> = (engine: OfflineSyncService, ...args: Args) => Answer;

/**
 * Carries every attendance operation recorded on the phone to the backend, and brings the backend's view back.
 *
 * Each line names an operation; the module it comes from holds its group. A group reaches the others only through the
 * engine that it is given, so that each can be replaced in a test. A member that is only declared is bound by the group
 * under whose heading it stands.
 */
export class OfflineSyncService {
  status = status.createInitialStatus();
  readonly listeners = new Set<status.SyncStatusListener>();
  networkUnsubscribe: (() => void) | null = null;
  syncInterval: TimerHandle | null = null;
  sampleReconcileInterval: TimerHandle | null = null;
  initialized = false;
  initializePromise: Promise<void> | null = null;
  forceSyncInFlight: Promise<SyncResult> | null = null;
  syncStartedAt: number | null = null;
  syncDeadlineAt: number | null = null;
  /** Which pass holds, or held last, the sync lock. */
  syncPassNumber = 0;
  autoSyncAdaptiveEnabled = false;
  autoSyncBaseIntervalMs = 0;
  lastAutoSyncRunAt = 0;
  /** Passes that ran all their steps. */
  syncCounter = 0;
  lastProcessingRecoveryAt = 0;
  /** Local check-outs. */
  readonly updateMutex = new FifoLock();
  /** Local check-ins, and each time entry that the older queue sends. */
  readonly timeEntryMutex = new FifoLock();
  /** One materialisation of the native core's transitions after the other. */
  nativeAttendanceMaterializationChain = createChain();
  nativeAttendanceMaterializationPending = 0;
  /** Workers whose attendance could not all be sent in this pass. */
  readonly offlineV2AttendancePushFailedWorkerIds = new Set<string>();
  readonly lastCheckInTimeByActor = new Map<string, number>();
  readonly lastCheckOutTimeByEntry = new Map<string, number>();
  onSessionErrorCallback: (() => void) | null = null;
  pendingSessionErrorNotification = false;
  onComplianceAlertsCallback: ((alerts: ComplianceAlert[]) => void) | null = null;
  pendingComplianceAlerts: ComplianceAlert[] = [];
  syncPhase: status.SyncPhase = 'steady';
  lastNetworkClass: status.NetworkClass = 'unknown';
  lastOfflineV2Checkpoint: checkpoint.OfflineV2SyncCheckpoint | null = null;
  officialAttendancePullGeneration = 0;

  /** The attendance ledger, or null while this phone works without it. To be asked for at each use. */
  get offlineV2Store(): OfflineV2Store | null {
    return findOfflineV2Store();
  }

  private bind<Args extends unknown[], Answer>(operation: Operation<Args, Answer>): (...args: Args) => Answer {
    return (...args) => operation(this, ...args);
  }

  // Status and lock
  readonly getStatus = this.bind(status.buildStatusSnapshot);
  readonly subscribe = this.bind(status.subscribe);
  readonly notifyListeners = this.bind(status.notifyListeners);
  readonly isSyncLockStale = this.bind(syncLock.isSyncLockStale);
  readonly resetStaleSyncLock = this.bind(syncLock.resetStaleSyncLock);
  readonly takeSyncLock = this.bind(syncLock.takeSyncLock);
  readonly releaseSyncLock = this.bind(syncLock.releaseSyncLock);

  // The signed-in worker
  readonly normalizeWorkerScopeId = session.normalizeWorkerScopeId;
  readonly resolveCriticalTelemetryContext = session.resolveCriticalTelemetryContext;
  readonly getAuthenticatedWorkerId = this.bind(session.getAuthenticatedWorkerId);
  readonly getAuthenticatedCompanyId = this.bind(session.getAuthenticatedCompanyId);
  readonly getAuthenticatedSessionGeneration = this.bind(session.getAuthenticatedSessionGeneration);
  readonly hasUsableServerSession = session.hasUsableServerSession;
  readonly setOnSessionError = this.bind(session.setOnSessionError);
  readonly notifySessionError = this.bind(session.notifySessionError);

  // Start, stop and side work: offlineSync/startup, sidecars
  readonly initialize = this.bind(startup.initialize);
  readonly destroy = this.bind(startup.destroy);
  readonly waitForStartupRecoveryBeforeReconnect = this.bind(startup.waitForStartupRecoveryBeforeReconnect);
  readonly setSyncPhase = this.bind(startup.setSyncPhase);
  readonly mapNetworkClass = mapNetworkClass;
  readonly runStartupSidecar = sidecars.runStartupSidecar;
  readonly runBackupSidecar = sidecars.runBackupSidecar;
  readonly runSyncSidecar = this.bind(sidecars.runSyncSidecar);
  readonly isSidecarSyncAuthBlocked = sidecars.isSidecarSyncAuthBlocked;
  readonly recoverSidecarSessionAfterError = this.bind(sidecars.recoverSidecarSessionAfterError);

  // What a process that died left half sent, and the order of sending: offlineSync/checkpoint, recovery, replayOrder
  readonly saveOfflineV2Checkpoint = this.bind(checkpoint.saveOfflineV2Checkpoint);
  readonly clearOfflineV2Checkpoint = this.bind(checkpoint.clearOfflineV2Checkpoint);
  readonly restoreOfflineV2Checkpoint = this.bind(checkpoint.restoreOfflineV2Checkpoint);
  readonly recoverStuckProcessingItems = this.bind(recovery.recoverStuckProcessingItems);
  readonly replayInterruptedOfflineV2Operations = this.bind(recovery.replayInterruptedOfflineV2Operations);
  readonly orderOfflineV2OutboxForReplay = orderOfflineV2OutboxForReplay;

  // From the ledger's outbox to the backend: offlineSync/outboxDrain
  readonly pushOfflineV2Outbox = this.bind(outboxDrain.pushOfflineV2Outbox);
  readonly getOfflineV2RetryDelayMs = outboxDrain.getOfflineV2RetryDelayMs;
  readonly prepareOfflineV2ReceiptItem = this.bind(prepareOfflineV2ReceiptItem);
  readonly pushPreparedOfflineV2ReceiptBatch = this.bind(pushPreparedOfflineV2ReceiptBatch);
  readonly pushOfflineV2Item = this.bind(pushOfflineV2Item);
  readonly pushOfflineV2ItemViaReceipt = this.bind(pushOfflineV2ItemViaReceipt);
  readonly sendAttendanceReceiptOperations = this.bind(sendAttendanceReceiptOperations);
  readonly refreshSessionTokenForReceiptRetry = refreshSessionTokenForReceiptRetry;
  readonly captureAuthTransition = this.bind(telemetry.captureAuthTransition);
  readonly captureServerVisibleTransitionEvidence = this.bind(telemetry.captureServerVisibleTransitionEvidence);

  // From the native attendance core into the ledger: offlineSync/nativeRoad
  readonly materializeAttendanceCoreOutboxToLocal = this.bind(nativeRoad.materializeAttendanceCoreOutboxToLocal);
  readonly pushAttendanceCoreOutbox = this.bind(nativeRoad.pushAttendanceCoreOutbox);
  readonly runNativeAttendanceMaterializationExclusive = <T>(task: () => Promise<T>): Promise<T> =>
    nativeRoad.runNativeAttendanceMaterializationExclusive(this, task);
  readonly normalizeMaterializationOptions = this.bind(nativeRoad.normalizeMaterializationOptions);
  readonly deriveStartupConvergenceWorkerId = this.bind(deriveStartupConvergenceWorkerId);
  readonly getBlockingStartupConvergenceRun = this.bind(getBlockingStartupConvergenceRun);
  readonly getNativeAttendanceOutboxRows = nativeRoad.getNativeAttendanceOutboxRows;
  readonly materializeNativeAttendanceOutboxRow = this.bind(materializeNativeAttendanceOutboxRow);
  readonly ackNativeAttendanceOutboxResult = ackNativeAttendanceOutboxResult;

  // The queue of earlier versions, its dead letters and the expired-token queue: offlineSync/legacyQueue
  cleanupStaleQueueItems!: () => Promise<void>;
  clearDuplicateCheckInFailures!: () => Promise<void>;

  // Check-ins and check-outs recorded here: offlineSync/localRecording

  // Counts, notices and work that needs people: offlineSync/pendingCounts, complianceAlerts, reviewItems, forcedSync
  updatePendingCounts!: () => Promise<void>;
  notifyOfflineV2NeedsReview!: (input: {
    recordId: string;
    outboxId: string;
    operationId: string;
    reasonCode: string;
    reasonMessage?: string | null;
  }) => Promise<void>;
  normalizeComplianceAlerts!: (value: unknown) => ComplianceAlert[];
  emitComplianceAlertsForUi!: (alerts: ComplianceAlert[]) => void;
  persistPolicyViolations!: (input: PlainRecord & { alerts: ComplianceAlert[] }) => Promise<number>;
  replayOfflineV2DeadLetter!: (limit?: number, options?: { ownerLoginOnly?: boolean }) => Promise<number>;

  // One pass, what starts it, and the backend's view: offlineSync/pass, triggers, pull
  sync!: (options?: { forceReplay?: boolean }) => Promise<SyncResult>;
  syncWithReconnectRetry!: (maxAttempts?: number) => Promise<void>;
  applyAdaptiveHeartbeatPolicy!: (reason: string) => Promise<void>;
}

export const offlineSyncService = new OfflineSyncService();
export default offlineSyncService;
