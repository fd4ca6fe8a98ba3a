import { network } from '#platform/network';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore';
import { forgetEvidenceScans } from '@/services/evidence/lanes';
import { clearBootstrapCache } from '@/services/workerSession/mobileSessionBootstrapCache';
import { waitForStoredSession } from '@/store/storedSession';
import { createChain } from '@/utils/async';
import { timers } from '@/utils/time';
import { applyNetworkState, readNetworkState } from './network';
import type { OfflineSyncService } from './offlineSyncService';
import { findOfflineSyncPartner, offlineSyncPartner } from './partners';
import { logRuntimeEvent, messageOf, reportFailure } from './reporting';
import { createEmptyCapacityBudget } from './status';
import { restoreStoredState } from './storedState';
import { clearSyncLock } from './syncLock';
import { withBoundedTimeout } from './timing';

const SAMPLE_RECONCILE_INTERVAL_MS = 15 * 60_000;
const RECONNECT_STARTUP_RECOVERY_TIMEOUT_MS = 15_000;
const UNDO_LEFTOVERS_TIMEOUT_MS = 15_000;
const MAX_NATIVE_ROWS = 25;

interface StartOptions {
  /** The caller synchronises as soon as the engine is there, and does it more thoroughly. */
  leavesFirstPass?: boolean;
}

/** Starts the engine once, however often and from wherever it is called. Never rejects. */
export async function initialize(
  engine: OfflineSyncService,
  { leavesFirstPass = false }: StartOptions = {},
): Promise<void> {
  if (engine.initialized) return;
  engine.leavesFirstPass ||= leavesFirstPass;
  if (engine.initializePromise) return engine.initializePromise;
  const start = initializeOnce(engine);
  engine.initializePromise = start;
  await start;
  if (engine.initializePromise === start) engine.initializePromise = null;
}

async function initializeOnce(engine: OfflineSyncService): Promise<void> {
  try {
    engine.status.isOnline = false;
    engine.lastNetworkClass = 'unknown';
    await offlineSyncPartner('offlineDb').initialize();
    engine.runStartupSidecar('attendance_recovery', () => findOfflineSyncPartner('attendanceRecoveryService')?.start());
    engine.runStartupSidecar('rearm_native_provider', rearmNativeProviderEarlyOnStartup);
    engine.runStartupSidecar('sample_store_reconcile', () => reconcileSampleStores('startup_sync_service'));

    await restoreStoredState(engine);
    await engine.restoreOfflineV2Checkpoint();
    // The repairs run once a process, and they and the first pass need to know whose attendance it is.
    await waitForStoredSession();
    const reports = watchNetwork(engine);

    // What the previous process left half done is put right before anything is sent.
    await undoLeftovers();
    await engine.cleanupStaleQueueItems();
    await engine.recoverStuckProcessingItems('initialize', true);
    await engine.replayInterruptedOfflineV2Operations('initialize');
    await runStartupIntegrityScan('initialize');

    await readNetworkOnce(engine, reports);
    await engine.clearDuplicateCheckInFailures();
    await engine.updatePendingCounts();
    await engine.applyAdaptiveHeartbeatPolicy('initialize');
    startSampleReconcileLoop(engine);
    engine.initialized = true;
    if (engine.status.isOnline && !engine.leavesFirstPass) makeFirstPass(engine, reports);
  } catch (error) {
    engine.status.lastError = messageOf(error);
    reportFailure(error, 'initialization');
  } finally {
    engine.leavesFirstPass = false;
  }
}

/** The first report of a connection, which comes while the engine starts, needs no other pass than this one. */
function makeFirstPass(engine: OfflineSyncService, { areOfConnection }: NetworkReports): void {
  if (areOfConnection) takeUpConnection(engine);
  else engine.sync().catch((error) => reportFailure(error, 'init_sync'));
}

/** After an update or a restart of the phone the core may have stopped watching for the worker's leaving. */
async function rearmNativeProviderEarlyOnStartup(): Promise<void> {
  if (!isAttendanceCoreNativeAvailable()) return;
  try {
    await attendanceCoreModule.refreshProviderRuntime({
      reason: 'offline_sync_initialize_rearm_exit_surveillance',
      metadata: { source: 'offline_sync_initialize' },
    });
  } catch (error) {
    reportFailure(error, 'offline_sync_initialize_rearm_native_provider');
  }
}

async function reconcileSampleStores(reason: string): Promise<void> {
  await findOfflineSyncPartner('offlineDb')?.reconcileSampleStores?.(reason);
}

async function runStartupIntegrityScan(reason: string): Promise<void> {
  try {
    await findOfflineSyncPartner('startupIntegrityScannerService')?.runStartupScan();
  } catch (error) {
    reportFailure(error, `offline_sync_startup_integrity_${reason}`);
  }
}

async function undoLeftovers(): Promise<void> {
  const undoing = findOfflineSyncPartner('undoLeftovers')?.();
  if (!undoing) return;
  await withBoundedTimeout(undoing, UNDO_LEFTOVERS_TIMEOUT_MS, 'undo_leftovers').catch((error) =>
    reportFailure(error, 'offline_sync_startup_undo_leftovers'),
  );
}

interface NetworkReports {
  count: number;
  /** One of them told of a connection where there was none. */
  areOfConnection: boolean;
}

function watchNetwork(engine: OfflineSyncService): NetworkReports {
  const reports: NetworkReports = { count: 0, areOfConnection: false };
  engine.networkUnsubscribe?.();
  engine.networkUnsubscribe = network.subscribe((state) => {
    reports.count += 1;
    const wasOnline = engine.status.isOnline;
    applyNetworkState(engine, state);
    if (!wasOnline && engine.status.isOnline) {
      reports.areOfConnection = true;
      onReconnected(engine);
    }
    Promise.resolve(engine.applyAdaptiveHeartbeatPolicy('network_change')).catch(() => undefined);
    engine.notifyListeners();
  });
  return reports;
}

function onReconnected(engine: OfflineSyncService): void {
  void engine.setSyncPhase('backlog');
  reconcileSampleStores('reconnect').catch(() => undefined);
  if (engine.initialized) takeUpConnection(engine);
}

function takeUpConnection(engine: OfflineSyncService): void {
  syncAfterReconnection(engine).catch((error) => {
    console.error('[OfflineSync] Reconnect sync failed after retries:', messageOf(error));
    reportFailure(error, 'sync_on_reconnect');
  });
}

async function syncAfterReconnection(engine: OfflineSyncService): Promise<void> {
  if (!(await engine.waitForStartupRecoveryBeforeReconnect()) || !engine.status.isOnline) return;
  await engine
    .materializeAttendanceCoreOutboxToLocal(MAX_NATIVE_ROWS, {
      attemptPhase: 'generic_early',
      claimOwner: 'reconnect_materialization',
      deferToStartupRecovery: false,
    })
    .catch(() => undefined);
  await engine.syncWithReconnectRetry();
}

/** Whether the repairs of the start are behind us. */
export async function waitForStartupRecoveryBeforeReconnect(engine: OfflineSyncService): Promise<boolean> {
  if (!engine.initialized && engine.initializePromise) {
    const limit = RECONNECT_STARTUP_RECOVERY_TIMEOUT_MS;
    await withBoundedTimeout(engine.initializePromise, limit, 'startup_recovery').catch(() => undefined);
  }
  return engine.initialized;
}

/** The listener may be silent for a while; whatever it says meanwhile is newer than this answer. */
async function readNetworkOnce(engine: OfflineSyncService, reports: NetworkReports): Promise<void> {
  const countBefore = reports.count;
  const label = 'initial_network_state';
  try {
    const state = await readNetworkState(label);
    if (reports.count === countBefore) applyNetworkState(engine, state);
  } catch (error) {
    await logRuntimeEvent({
      event: 'startup_network_state_unavailable',
      code: messageOf(error) === `${label}_timeout` ? 'timeout' : 'rejected',
      listenerVerdictObserved: reports.count > 0,
      isOnline: engine.status.isOnline,
    });
  }
}

function startSampleReconcileLoop(engine: OfflineSyncService): void {
  timers.clearInterval(engine.sampleReconcileInterval);
  engine.sampleReconcileInterval = timers.setInterval(() => {
    reconcileSampleStores('periodic_15m').catch(() => undefined);
  }, SAMPLE_RECONCILE_INTERVAL_MS);
}

/** Undoes what the start set up. A pass that is running goes on, but can no longer release the lock of a later one. */
export function destroy(engine: OfflineSyncService): void {
  stopRecoveryService();
  engine.networkUnsubscribe?.();
  engine.networkUnsubscribe = null;
  engine.stopAutoSync();
  timers.clearInterval(engine.sampleReconcileInterval);
  engine.sampleReconcileInterval = null;
  engine.listeners.clear();

  clearSyncLock(engine);
  engine.lastCheckInTimeByActor.clear();
  engine.lastCheckOutTimeByEntry.clear();
  engine.updateMutex.reset();
  engine.timeEntryMutex.reset();
  engine.nativeAttendanceMaterializationChain = createChain();
  engine.forceSyncInFlight = null;
  engine.onComplianceAlertsCallback = null;
  engine.onSessionErrorCallback = null;
  engine.refusedSession = null;
  engine.lastNetworkClass = 'unknown';
  clearBootstrapCache();
  forgetEvidenceScans(engine);

  Object.assign(engine.status, {
    heartbeatIntervalSeconds: undefined,
    heartbeatReasonCode: undefined,
    heartbeatReason: undefined,
    heartbeatCadenceClass: undefined,
    heartbeatNetworkClass: 'unknown',
    foreignWorkerPreservedRowsCount: 0,
    foreignWorkerSyncQueueCount: 0,
    foreignWorkerExpiredQueueCount: 0,
    foreignWorkerOfflineV2OutboxCount: 0,
    offlineV2DeadLetterCount: 0,
    offlineV2NeedsReviewCount: 0,
    waitingForUpdateCount: 0,
    offlineCapacityBudget: createEmptyCapacityBudget(),
  } satisfies Partial<OfflineSyncService['status']>);
  engine.lastOfflineV2Checkpoint = null;
  engine.initialized = false;
}

async function stopRecoveryService(): Promise<void> {
  try {
    await findOfflineSyncPartner('attendanceRecoveryService')?.stop();
  } catch {
    // Nothing depends on it any more.
  }
}
