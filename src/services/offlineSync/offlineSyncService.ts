/*
 * Puts the whole synchronisation engine together: one object holds the state that the operations
 * share, and functions from the neighbouring modules become its members. A call on a member
 * usually passes the engine on as first argument; the function then reads and changes the engine's
 * fields and reaches other operations through it. Status changes are made in place and reach
 * listeners when notifyListeners is called, while a numbered lock keeps passes apart. The module
 * also creates the one shared instance, empties its waiting compliance alerts when the session
 * changes owner, and offers a heartbeat that logs its failures.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { findOfflineV2Store } from '@/database/findLedger';
import type { ComplianceAlert, OfflineV2Store } from '@/database/offlineV2';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { syncCalibrationSamples } from '@/services/evidence/activity/calibration';
import { syncNativeActivityRecognitionSegments } from '@/services/evidence/activity/nativeSegments';
import { materializeNativeActivitySnapshots } from '@/services/evidence/activity/nativeSnapshots';
import { syncActivitySegments } from '@/services/evidence/activity/storedSegments';
import { syncLocationDecisionEvidence } from '@/services/evidence/decisions';
import type { GpsArchiveCandidateScan, RunningGpsArchiveDrain } from '@/services/evidence/gpsArchive';
import type { Lane, LaneScan } from '@/services/evidence/lanes';
import {
  materializeNativeLocationProofSamples,
  type NativeLocationProofScan,
} from '@/services/evidence/locationProofs';
import { syncActivitySnapshots } from '@/services/evidence/samples/activitySamples';
import { syncLocationSamples } from '@/services/evidence/samples/locationSamples';
import { runEvidenceStage } from '@/services/evidence/stage';
import { syncAttendanceDiagnostics } from '@/services/evidence/telemetry/attendanceDiagnostics';
import { syncCriticalOperationTelemetry } from '@/services/evidence/telemetry/criticalEvents';
import { syncDiagnosticsIncidents } from '@/services/evidence/telemetry/incidents';
import { syncRuntimeHealthSnapshot } from '@/services/evidence/telemetry/runtimeHealth';
import { onSessionOwnerChange } from '@/store/authStore';
import type { CapturedSession } from '@/store/signedIn';
import { createChain } from '@/utils/async';
import { either } from '@/utils/either';
import { Listeners } from '@/utils/listeners';
import type { TimerHandle, Wait } from '@/utils/time';
import * as autoSync from './autoSync';
import * as checkpoint from './checkpoint';
import * as complianceAlerts from './complianceAlerts';
import { inferSyncTelemetryErrorCode } from './errors';
import { FifoLock } from './fifoLock';
import * as forcedSync from './forcedSync';
import * as legacyQueue from './legacyQueue';
import * as deadLetters from './legacyQueue/deadLetters';
import * as expiredTokenQueue from './legacyQueue/expiredTokenQueue';
import * as itemPush from './legacyQueue/itemPush';
import * as ownership from './legacyQueue/ownership';
import * as legacyPush from './legacyQueue/push';
import * as legacyRows from './legacyQueue/rows';
import { enforceQueueLimit, queueChange } from './legacyQueue/withoutCore/queueChange';
import * as mediaGate from './mediaGate';
import * as nativeRoad from './nativeRoad';
import { ackNativeAttendanceOutboxResult } from './nativeRoad/acknowledgement';
import { materializeNativeAttendanceOutboxRow } from './nativeRoad/rowCommit';
import { deriveStartupConvergenceWorkerId, getBlockingStartupConvergenceRun } from './nativeRoad/scope';
import * as network from './network';
import * as occasions from './occasions';
import * as openSession from './openSession';
import * as outboxDrain from './outboxDrain';
import { pushPreparedOfflineV2ReceiptBatch } from './outboxDrain/batchPush';
import { prepareOfflineV2ReceiptItem } from './outboxDrain/preparation';
import { sendAttendanceReceiptOperations } from './outboxDrain/receiptSend';
import { pushOfflineV2Item, pushOfflineV2ItemViaReceipt } from './outboxDrain/singlePush';
import { sync } from './pass';
import { type Recounts, updatePendingCounts } from './pendingCounts';
import { pullData } from './pull';
import { pullOfficialAttendanceChanges } from './pull/officialAttendance';
import { pullAttendanceReviewResolutions } from './pull/reviewResolutions';
import * as receiptWire from './receiptWire';
import * as recovery from './recovery';
import { orderOfflineV2OutboxForReplay } from './replayOrder';
import { safeMessageOf } from './reporting';
import * as reviewItems from './reviewItems';
import * as activeSessionMirror from './reviewItems/activeSessionMirror';
import { getNativeFailedTerminalReviewItem } from './reviewItems/nativeFailure';
import { notifyOfflineV2NeedsReview } from './reviewNotice';
import * as session from './session';
import * as sidecars from './sidecars';
import * as startup from './startup';
import * as status from './status';
import { setSyncPhase } from './storedState';
import * as syncLock from './syncLock';
import type { SyncResult } from './syncResult';
import * as telemetry from './telemetry';
import * as localRecording from './withoutCore/localRecording';
import * as withoutLedger from './withoutLedger/push';

export * from './errors';
export type {
  MaterializationOptions,
  NativeMaterializationResult,
  NativeMaterializationRowResult,
} from './nativeRoad';
export { type OfflineSyncPartners, replaceOfflineSyncPartners } from './partners';
export type { SyncOptions } from './pass';
export type { AttendanceReviewItem, AttendanceReviewRetryResult, FailedSyncItem } from './reviewItems';
export {
  isUsableConvexTimeEntryId,
  normalizeLocationString,
  normalizeServerTimeEntrySource,
} from './serverTimeEntries';
export type { CriticalTelemetryContext } from './session';
export type {
  NetworkClass,
  OfflineCapacityBudget,
  SyncPhase,
  SyncStatus,
  SyncStatusListener,
} from './status';
export {
  classifySyncOutcome,
  recordSidecarError,
  type SyncOutcome,
  type SyncResult,
} from './syncResult';
export { retryWithBackoff, withBoundedTimeout, withTimeout } from './timing';

/**
 * The shape that bind expects: the engine first, then the caller's own arguments. Args is a tuple,
 * so the bound member keeps the number and types of the remaining parameters. Modules such as
 * occasions and network import the class as a type only, which leaves no import back to this
 * module at run time.
 */
type Operation<Args extends unknown[], Answer> = (engine: OfflineSyncService, ...args: Args) => Answer;

/**
 * Carries every attendance operation recorded on the phone to the backend, and brings the backend's view back.
 *
 * Each line names an operation; the module it comes from holds its group. A group reaches the others only through the
 * engine that it is given, so that each can be replaced in a test.
 */
export class OfflineSyncService {
  /**
   * The right-hand side is the imported module, not this field. Operations change the object in
   * place, as applyNetworkState does with isOnline; nobody hears of it until notifyListeners is
   * called.
   */
  status = status.createInitialStatus();
  readonly listeners = new Set<status.SyncStatusListener>();
  /** Tells that the ledger has taken a row over from the native core: as much waits to be sent as before. */
  readonly takenFromCore = new Listeners();
  networkUnsubscribe: (() => void) | null = null;
  syncInterval: TimerHandle | null = null;
  sampleReconcileInterval: TimerHandle | null = null;
  /**
   * The engine is created idle. startAndForceSync therefore awaits initialize before anything
   * else, since before the start the status does not yet tell whether the phone is online.
   */
  initialized = false;
  initializePromise: Promise<void> | null = null;
  /**
   * Corresponds to the option of initialize that startAndForceSync sets, because that caller runs
   * a forced sync of its own straight afterwards.
   */
  leavesFirstPass = false;
  /**
   * startAndForceSync awaits this before it forces its own sync, because the run in flight may
   * have begun for the previous worker. When it is null, the await passes at once.
   */
  forceSyncInFlight: Promise<SyncResult> | null = null;
  syncStartedAt: number | null = null;
  syncDeadlineAt: number | null = null;
  /** Which pass holds, or held last, the sync lock. */
  syncPassNumber = 0;
  /** Set while a pass waits for its evidence: has it send the attendance that was recorded meanwhile. */
  sendLateAttendance: (() => void) | null = null;
  /** A check-out went that way: the next pass closes the GPS archive for it. */
  wasCheckoutLate = false;
  /** Of the last pass, when it brought everything through. */
  upToDate: { session: CapturedSession; life: Wait } | null = null;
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
  /**
   * Both maps live in memory and start empty with each engine, so nothing may rely on them to
   * remember times across a restart of the process.
   */
  readonly lastCheckInTimeByActor = new Map<string, number>();
  readonly lastCheckOutTimeByEntry = new Map<string, number>();
  /** A recount that ends after a later one tells nothing new. */
  readonly recounts: Recounts = { started: 0, shown: 0, settled: null };
  /**
   * May be set after a session was refused. The refusal is kept in refusedSession meanwhile, so
   * that a handler registered late still hears of it.
   */
  onSessionErrorCallback: (() => void) | null = null;
  /** The server took nothing under it, and nobody has been told yet. */
  refusedSession: CapturedSession | null = null;
  onComplianceAlertsCallback: ((alerts: ComplianceAlert[]) => void) | null = null;
  /**
   * Replaced by an empty array when the session changes owner, at the end of this module, so do
   * not hold on to a reference to it.
   */
  pendingComplianceAlerts: ComplianceAlert[] = [];
  syncPhase: status.SyncPhase = 'steady';
  /**
   * Written together with status.isOnline by applyNetworkState, so the two agree after a reading:
   * an offline phone gives "offline", a connection that is neither wifi nor cellular gives
   * "unknown". The heartbeat policy reads this stored value and does not ask the phone again.
   */
  lastNetworkClass: status.NetworkClass = 'unknown';
  lastOfflineV2Checkpoint: checkpoint.OfflineV2SyncCheckpoint | null = null;
  officialAttendancePullGeneration = 0;
  /** How far the signed-in worker's evidence has been looked through. */
  readonly evidencePageScans = new Map<Lane, LaneScan>();
  gpsArchiveCandidateScan: GpsArchiveCandidateScan | null = null;
  nativeLocationProofScan: NativeLocationProofScan | null = null;
  runningGpsArchiveDrain: RunningGpsArchiveDrain | null = null;

  /** The attendance ledger, or null while this phone works without it. To be asked for at each use. */
  get offlineV2Store(): OfflineV2Store | null {
    // Looks the ledger up anew at each access and keeps nothing. Code that awaits between two uses
    // can meet null the second time, so the answer has to be checked for each use.
    return findOfflineV2Store();
  }

  /**
   * Turns a module's function into a member that carries its engine along. The closure holds this
   * engine, so a member can be passed on as a bare callback without losing it. Since bind is a
   * method of the prototype, it is already there when the field initialisers below run. Each
   * member is a property of the instance, and readonly binds only the type checker, which is why
   * the tests can replace members with Object.assign.
   */
  private bind<Args extends unknown[], Answer>(operation: Operation<Args, Answer>): (...args: Args) => Answer {
    return (...args) => operation(this, ...args);
  }

  // Status and lock
  readonly getStatus = this.bind(status.buildStatusSnapshot);
  /**
   * Calls the listener at once with the present status, then at each notification, and returns the
   * function that ends this. waitForRunningPass must call that function even after a time-out, or
   * each wait would leave a listener behind.
   */
  readonly subscribe = this.bind(status.subscribe);
  /**
   * Has to follow any change of status that others should see. A listener that throws is logged
   * and the rest are still called, so one broken screen cannot keep waitForRunningPass from seeing
   * the end of a pass.
   */
  readonly notifyListeners = this.bind(status.notifyListeners);
  readonly refreshPendingStatus = this.bind(status.refreshPendingStatus);
  /**
   * Tells by age whether a holder has had its time. A lock taken at 1000 is still good at 121,000
   * and stale at 121,001; a lock that nobody holds is not stale.
   */
  readonly isSyncLockStale = this.bind(syncLock.isSyncLockStale);
  /**
   * Frees a lock whose pass hangs, but does not stop that pass. Should it come back later, its old
   * number no longer fits and its release has no effect on the new holder.
   */
  readonly resetStaleSyncLock = this.bind(syncLock.resetStaleSyncLock);
  /**
   * Returns the number of the new pass, or null while another holds the lock. The caller must keep
   * the number, as it is needed for the release. Compare with null rather than trusting that a
   * sync may go on.
   */
  readonly takeSyncLock = this.bind(syncLock.takeSyncLock);
  /**
   * Takes the number that takeSyncLock gave. If pass 1 lost the lock and pass 2 holds it,
   * releasing 1 changes nothing and isSyncing stays true until 2 is released.
   */
  readonly releaseSyncLock = this.bind(syncLock.releaseSyncLock);

  // The signed-in worker
  readonly normalizeWorkerScopeId = session.normalizeWorkerScopeId;
  readonly resolveCriticalTelemetryContext = session.resolveCriticalTelemetryContext;
  readonly getAuthenticatedWorkerId = this.bind(session.getAuthenticatedWorkerId);
  readonly getAuthenticatedCompanyId = this.bind(session.getAuthenticatedCompanyId);
  readonly getAuthenticatedSessionGeneration = this.bind(session.getAuthenticatedSessionGeneration);
  readonly hasUsableServerSession = session.hasUsableServerSession;
  /**
   * Registering a handler also delivers a refusal that is still waiting, once. It is dropped if
   * the worker has meanwhile signed in again, got a renewed session or left the phone to somebody
   * else. Passing null removes the handler and keeps the refusal waiting.
   */
  readonly setOnSessionError = this.bind(session.setOnSessionError);
  /**
   * Wants the session as captured when the server refused it, not the one current at the time of
   * the call. The comparison with the present session later decides whether the notice still
   * concerns anybody.
   */
  readonly notifySessionError = this.bind(session.notifySessionError);

  // Start, stop and side work: offlineSync/startup, sidecars
  readonly initialize = this.bind(startup.initialize);
  readonly destroy = this.bind(startup.destroy);
  readonly waitForStartupRecoveryBeforeReconnect = this.bind(startup.waitForStartupRecoveryBeforeReconnect);
  readonly setSyncPhase = this.bind(setSyncPhase);
  /**
   * Takes null or undefined too, and answers "offline" for both.
   */
  readonly mapNetworkClass = network.mapNetworkClass;
  readonly runStartupSidecar = sidecars.runStartupSidecar;
  readonly runBackupSidecar = sidecars.runBackupSidecar;
  readonly runSyncSidecar = this.bind(sidecars.runSyncSidecar);

  // What a process that died left half sent, and the order of sending: offlineSync/checkpoint, recovery, replayOrder
  readonly saveOfflineV2Checkpoint = this.bind(checkpoint.saveOfflineV2Checkpoint);
  readonly clearOfflineV2Checkpoint = this.bind(checkpoint.clearOfflineV2Checkpoint);
  readonly restoreOfflineV2Checkpoint = this.bind(checkpoint.restoreOfflineV2Checkpoint);
  readonly recoverStuckProcessingItems = this.bind(recovery.recoverStuckProcessingItems);
  readonly replayInterruptedOfflineV2Operations = this.bind(recovery.replayInterruptedOfflineV2Operations);
  /**
   * The name on the right is the import, since a class field is not in scope as a bare name. The
   * same holds for the other members that share the name of their function.
   */
  readonly orderOfflineV2OutboxForReplay = orderOfflineV2OutboxForReplay;

  // How an operation is said to the backend, and its receipt read: offlineSync/receiptWire
  readonly buildAttendanceMobileReceiptOperation = receiptWire.buildAttendanceMobileReceiptOperation;
  readonly buildOutboundAttendanceReceiptPayload = receiptWire.buildOutboundAttendanceReceiptPayload;
  readonly buildReceiptPayloadHash = receiptWire.buildReceiptPayloadHash;
  readonly buildOfflineV2TransitionSeq = receiptWire.buildOfflineV2TransitionSeq;
  readonly resolveReceiptSessionGeneration = receiptWire.resolveReceiptSessionGeneration;
  readonly normalizeReceiptEventType = receiptWire.normalizeReceiptEventType;
  readonly doesReceiptMatchOutboxIdentity = receiptWire.doesReceiptMatchOutboxIdentity;

  // From the ledger's outbox to the backend: offlineSync/outboxDrain
  readonly pushOfflineV2Outbox = this.bind(outboxDrain.pushOfflineV2Outbox);
  readonly getOfflineV2RetryDelayMs = outboxDrain.getOfflineV2RetryDelayMs;
  readonly prepareOfflineV2ReceiptItem = this.bind(prepareOfflineV2ReceiptItem);
  readonly pushPreparedOfflineV2ReceiptBatch = this.bind(pushPreparedOfflineV2ReceiptBatch);
  readonly pushOfflineV2Item = this.bind(pushOfflineV2Item);
  readonly pushOfflineV2ItemViaReceipt = this.bind(pushOfflineV2ItemViaReceipt);
  readonly sendAttendanceReceiptOperations = sendAttendanceReceiptOperations;
  readonly captureAuthTransition = this.bind(telemetry.captureAuthTransition);
  readonly captureServerVisibleTransitionEvidence = this.bind(telemetry.captureServerVisibleTransitionEvidence);

  // From the native attendance core into the ledger: offlineSync/nativeRoad
  readonly materializeAttendanceCoreOutboxToLocal = this.bind(nativeRoad.materializeAttendanceCoreOutboxToLocal);
  readonly pushAttendanceCoreOutbox = this.bind(nativeRoad.pushAttendanceCoreOutbox);
  /**
   * Written out with its own T, so that each call gets its answer in the type of the task it hands
   * in. The task is passed as a function and not as a promise: work already begun could no longer
   * be put in line.
   */
  readonly runNativeAttendanceMaterializationExclusive = <T>(task: () => Promise<T>): Promise<T> =>
    nativeRoad.runNativeAttendanceMaterializationExclusive(this, task);
  readonly normalizeMaterializationOptions = this.bind(nativeRoad.normalizeMaterializationOptions);
  readonly deriveStartupConvergenceWorkerId = this.bind(deriveStartupConvergenceWorkerId);
  readonly getBlockingStartupConvergenceRun = this.bind(getBlockingStartupConvergenceRun);
  readonly getNativeAttendanceOutboxRows = nativeRoad.getNativeAttendanceOutboxRows;
  readonly materializeNativeAttendanceOutboxRow = this.bind(materializeNativeAttendanceOutboxRow);
  readonly ackNativeAttendanceOutboxResult = ackNativeAttendanceOutboxResult;

  // The queue of earlier versions, its dead letters and the expired-token queue: offlineSync/legacyQueue
  readonly queueChange = this.bind(queueChange);
  readonly enforceQueueLimit = enforceQueueLimit;
  readonly compactSyncQueue = this.bind(legacyQueue.compactSyncQueue);
  readonly cleanupStaleQueueItems = legacyQueue.cleanupStaleQueueItems;
  readonly debugGetQueue = legacyQueue.debugGetQueue;
  readonly clearSyncQueue = this.bind(legacyQueue.clearSyncQueue);
  readonly clearFailed = this.bind(legacyQueue.clearFailed);
  readonly getOperationTypeForQueueItem = legacyRows.getOperationTypeForQueueItem;
  readonly attachOperationMetadata = legacyRows.attachOperationMetadata;
  readonly getSyncQueueItemWorkerId = legacyRows.getSyncQueueItemWorkerId;
  readonly getSyncQueueItemCompanyId = legacyRows.getSyncQueueItemCompanyId;
  readonly getSyncQueueItemSessionGeneration = legacyRows.getSyncQueueItemSessionGeneration;
  readonly getSyncQueueItemSignature = legacyRows.getSyncQueueItemSignature;
  readonly getOldestSyncQueueCreatedAt = legacyRows.getOldestSyncQueueCreatedAt;
  readonly partitionSyncQueueItemsByWorker = this.bind(ownership.partitionSyncQueueItemsByWorker);
  readonly getExpiredTokenQueueWorkerStats = this.bind(ownership.getExpiredTokenQueueWorkerStats);
  readonly getPreservedWorkerBreakdown = this.bind(ownership.getPreservedWorkerBreakdown);
  readonly refreshActivitySamplesPendingCount = this.bind(ownership.refreshActivitySamplesPendingCount);
  readonly isSyncQueuePermanentFailure = deadLetters.isSyncQueuePermanentFailure;
  readonly moveSyncQueueItemsToDeadLetter = deadLetters.moveSyncQueueItemsToDeadLetter;
  readonly routeFailedSyncItemsToDeadLetter = this.bind(deadLetters.routeFailedSyncItemsToDeadLetter);
  readonly clearDuplicateCheckInFailures = this.bind(deadLetters.clearDuplicateCheckInFailures);
  readonly getDeadLetterItems = deadLetters.getDeadLetterItems;
  readonly replayDeadLetterItem = this.bind(deadLetters.replayDeadLetterItem);
  readonly replayDeadLetterItems = this.bind(deadLetters.replayDeadLetterItems);
  readonly moveToExpiredTokenQueue = this.bind(expiredTokenQueue.moveToExpiredTokenQueue);
  readonly processExpiredTokenQueue = this.bind(expiredTokenQueue.processExpiredTokenQueue);
  readonly clearExpiredTokenQueue = this.bind(expiredTokenQueue.clearExpiredTokenQueue);
  readonly clearExpiredTokenQueueForWorker = this.bind(expiredTokenQueue.clearExpiredTokenQueueForWorker);
  readonly getExpiredTokenQueueStats = expiredTokenQueue.getExpiredTokenQueueStats;
  /**
   * Asks for the statistics through the member, at the time of the call, so replacing
   * getExpiredTokenQueueStats on an engine changes this count along with it.
   */
  readonly getExpiredTokenQueueCount = async () => (await this.getExpiredTokenQueueStats()).total;
  /**
   * Two variants stand behind one name, for a phone with the ledger and for one without. Both must
   * accept the same arguments, with the engine first, because bind wraps the chosen one. The flag
   * is handed over as a function and is not read on this line.
   */
  readonly pushChanges = this.bind(either(isOfflineV2Enabled, legacyPush.pushChanges, withoutLedger.pushChanges));
  /**
   * With the ledger switched on there is nothing to rebuild, so that variant does nothing and
   * resolves. Neither variant is given the engine.
   */
  readonly rebuildMissingLegacyTimeEntryQueueItems = either(
    isOfflineV2Enabled,
    async () => undefined,
    withoutLedger.rebuildMissingLegacyTimeEntryQueueItems,
  );
  readonly pushSingleItem = this.bind(itemPush.pushSingleItem);
  readonly emitSyncItemTelemetry = this.bind(itemPush.emitSyncItemTelemetry);
  readonly inferSyncTelemetryErrorCode = inferSyncTelemetryErrorCode;
  /**
   * Goes by a different name in its own module, so a search for callers has to cover both names.
   */
  readonly isAttendanceCoreNativeAuthorityActive = isMobileNativeAttendanceAuthorityActive;

  // Who is checked in, and the visits that no native core records: offlineSync/openSession, withoutCore
  readonly createLocalTimeEntry = this.bind(localRecording.createLocalTimeEntry);
  readonly createRecoveredEntry = this.bind(localRecording.createRecoveredEntry);
  readonly updateLocalTimeEntry = this.bind(localRecording.updateLocalTimeEntry);
  /**
   * Resolves with true once the lock is held and with false when the wait took too long. Whoever
   * gets false must neither go on nor release, since the lock belongs to somebody else. Waiters
   * are served in the order in which they asked.
   */
  readonly acquireTimeEntryMutex = () => this.timeEntryMutex.acquire();
  /**
   * Hands the lock to the next waiter, or frees it when none is left. It takes no number, unlike
   * the sync lock, so nothing here tells a wrong release from a right one: call it once for each
   * successful acquire, best in a finally block.
   */
  readonly releaseTimeEntryMutex = () => this.timeEntryMutex.release();
  /**
   * A separate lock from the one for time entries: holding one does not keep others from taking
   * the other. Code that needs both must take them in the same order everywhere, or two callers
   * can block each other until one wait runs out.
   */
  readonly acquireUpdateMutex = () => this.updateMutex.acquire();
  readonly releaseUpdateMutex = () => this.updateMutex.release();
  readonly isWorkerCheckedIn = this.bind(openSession.isWorkerCheckedIn);
  readonly hasActiveSessionFromStoredPointer = openSession.hasActiveSessionFromStoredPointer;
  readonly tryServerCheckOut = this.bind(openSession.tryServerCheckOut);
  readonly sendSessionHeartbeat = openSession.sendSessionHeartbeat;
  readonly setCompanyId = openSession.setCompanyId;

  // Counts, notices and work that needs people: offlineSync/pendingCounts, complianceAlerts, reviewItems, forcedSync
  readonly updatePendingCounts = this.bind(updatePendingCounts);
  readonly normalizeComplianceAlerts = complianceAlerts.normalizeComplianceAlerts;
  readonly setOnComplianceAlerts = this.bind(complianceAlerts.setOnComplianceAlerts);
  readonly emitComplianceAlertsForUi = this.bind(complianceAlerts.emitComplianceAlertsForUi);
  readonly persistPolicyViolations = this.bind(complianceAlerts.persistPolicyViolations);
  readonly notifyOfflineV2NeedsReview = notifyOfflineV2NeedsReview;
  readonly getAttendanceReviewItems = this.bind(reviewItems.getAttendanceReviewItems);
  readonly getAttendanceReviewCount = this.bind(reviewItems.getAttendanceReviewCount);
  readonly retryAttendanceReviewItems = this.bind(reviewItems.retryAttendanceReviewItems);
  readonly isReviewItemRequeueSafe = reviewItems.isReviewItemRequeueSafe;
  readonly replayOfflineV2DeadLetter = this.bind(reviewItems.replayOfflineV2DeadLetter);
  readonly getFailedItems = this.bind(reviewItems.getFailedItems);
  readonly debugFailedItems = this.bind(reviewItems.debugFailedItems);
  readonly getActiveSessionMirrorConsistency = this.bind(activeSessionMirror.getActiveSessionMirrorConsistency);
  readonly getActiveSessionMirrorReviewItem = this.bind(activeSessionMirror.getActiveSessionMirrorReviewItem);
  readonly getNativeFailedTerminalReviewItem = getNativeFailedTerminalReviewItem;
  /**
   * Runs its work through forceSyncOnce, the next member, so replacing that one on an engine also
   * changes what is forced here.
   */
  readonly forceSync = this.bind(forcedSync.forceSync);
  readonly forceSyncOnce = this.bind(forcedSync.forceSyncOnce);
  readonly retryFailed = this.bind(forcedSync.retryFailed);
  readonly getCriticalUnsyncedSummary = this.bind(forcedSync.getCriticalUnsyncedSummary);

  // What proves the attendance follows it: services/evidence
  readonly runEvidenceStage = this.bind(runEvidenceStage);
  readonly materializeNativeLocationProofSamples = this.bind(materializeNativeLocationProofSamples);
  readonly syncLocationSamples = this.bind(syncLocationSamples);
  readonly syncLocationDecisionEvidence = this.bind(syncLocationDecisionEvidence);
  readonly materializeNativeActivitySnapshots = this.bind(materializeNativeActivitySnapshots);
  readonly syncActivitySnapshots = this.bind(syncActivitySnapshots);
  readonly syncNativeActivityRecognitionSegments = this.bind(syncNativeActivityRecognitionSegments);
  readonly syncActivitySegments = this.bind(syncActivitySegments);
  readonly syncCalibrationSamples = syncCalibrationSamples;
  readonly syncCriticalOperationTelemetry = this.bind(syncCriticalOperationTelemetry);
  readonly syncAttendanceDiagnostics = syncAttendanceDiagnostics;
  readonly syncRuntimeHealthSnapshot = this.bind(syncRuntimeHealthSnapshot);
  readonly syncDiagnosticsIncidents = this.bind(syncDiagnosticsIncidents);

  // One pass, what starts it, and the backend's view: offlineSync/pass, autoSync, occasions, mediaGate, network, pull
  readonly sync = this.bind(sync);
  readonly startAutoSync = this.bind(autoSync.startAutoSync);
  readonly stopAutoSync = this.bind(autoSync.stopAutoSync);
  readonly shouldRunAutoSyncTick = this.bind(autoSync.shouldRunAutoSyncTick);
  readonly hasPendingAutoSyncWork = this.bind(autoSync.hasPendingAutoSyncWork);
  readonly resolveDefaultAutoSyncIntervalMs = autoSync.resolveDefaultAutoSyncIntervalMs;
  readonly resolveAdaptiveAutoSyncIntervalMs = this.bind(autoSync.resolveAdaptiveAutoSyncIntervalMs);
  readonly resolveAutoSyncHerdIdentity = this.bind(autoSync.resolveAutoSyncHerdIdentity);
  /**
   * With three attempts it waits 5 s and then 15 s, each with up to 2 s of jitter. An attempt over
   * 60 s yields an error containing "_timeout", which ends the retries, because the pass itself is
   * not cancelled and may still succeed. After the third failure it warns and resolves, so the
   * caller does not learn the outcome from the promise.
   */
  readonly syncWithReconnectRetry = this.bind(occasions.syncWithReconnectRetry);
  /**
   * Returns at once when no pass is under way. Otherwise it first has the late attendance sent,
   * then resolves at the end of the pass or at the time limit, without telling which. After the
   * limit the old pass may still hold the lock.
   */
  readonly waitForRunningPass = this.bind(occasions.waitForRunningPass);
  /**
   * Answers true only for the session that the last complete pass ran under, and only while that
   * result is fresh enough. It then recounts, so attendance recorded since that pass turns the
   * answer to false.
   */
  readonly isUpToDate = this.bind(occasions.isUpToDate);
  /**
   * The order matters: start the engine, let a forced sync in flight end, wait for an ordinary
   * pass, then force. Forcing earlier could join a run that was begun for another worker.
   */
  readonly startAndForceSync = this.bind(occasions.startAndForceSync);
  readonly prepareForMediaUpload = this.bind(mediaGate.prepareForMediaUpload);
  readonly hasAttendanceWorkBeforeMedia = this.bind(mediaGate.hasAttendanceWorkBeforeMedia);
  /**
   * Asks the phone, for at most 5 s. On failure it returns the last known state and notifies
   * nobody, so true does not prove that a reading has just worked.
   */
  readonly refreshNetworkStatus = this.bind(network.refreshNetworkStatus);
  /**
   * Works from what the status and lastNetworkClass hold, so refresh those first. The five
   * heartbeat fields are written together before listeners are told, and the reason passed in does
   * not affect the result.
   */
  readonly applyAdaptiveHeartbeatPolicy = this.bind(network.applyAdaptiveHeartbeatPolicy);
  readonly pullData = this.bind(pullData);
  readonly pullOfficialAttendanceChanges = this.bind(pullOfficialAttendanceChanges);
  readonly pullAttendanceReviewResolutions = this.bind(pullAttendanceReviewResolutions);
}

/**
 * The instance that the app shares. Locks, counters and listeners belong to an instance, so a
 * second engine would not be kept from syncing at the same time as this one. Creating it starts no
 * sync.
 */
export const offlineSyncService = new OfflineSyncService();

// The next worker is not shown what the rules had to say about the last one.
onSessionOwnerChange(() => {
  // Only alerts still waiting are dropped; the registered callback stays and serves the next
  // worker as well.
  offlineSyncService.pendingComplianceAlerts = [];
});

/** Never rejects. */
export async function sendDirectHeartbeat(): Promise<void> {
  try {
    // The await keeps a rejection inside this try. Returning the promise without it would let the
    // failure reach the caller.
    await offlineSyncService.sendSessionHeartbeat();
    console.log('[OfflineSync] Direct heartbeat sent via BGLOC');
  } catch (error) {
    console.error('[OfflineSync] Direct heartbeat failed:', safeMessageOf(error));
  }
}

/**
 * The same object as the named export, so both ways of importing share one state.
 */
export default offlineSyncService;
