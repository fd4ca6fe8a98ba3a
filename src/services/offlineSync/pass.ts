/*
 * Runs one synchronization pass, from the refusal check to the release of the lock. The exported
 * function asks for a reason not to start, takes the lock and hands a single result object to the
 * steps, which add their counts and errors to it. Attendance goes out before evidence, and the
 * pull comes last. Small wrappers bound or swallow side work, so a slow or failing helper does not
 * end the pass, while an error from a main step ends it and is written into the result. Whatever
 * happens, the lock is released and the follow-up work is started.
 */
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { consentWithdrawalService } from '@/services/workerSession/consentWithdrawalService';
import { getSessionVersionGateMessage, useAuthStore } from '@/store/authStore';
import { captureSession, hasUsableSession, readSignedInWorker } from '@/store/signedIn';
import { dismissNotificationsByType } from '@/utils/notifications';
import { phoneTime, startWait } from '@/utils/time';
import { IDLE_AUTO_SYNC_INTERVAL_MS } from './autoSync';
import { lettingAttendanceBy } from './lateAttendance';
import type { NativeMaterializationResult } from './nativeRoad';
import type { OfflineSyncService } from './offlineSyncService';
import { findOfflineSyncPartner, offlineSyncPartner } from './partners';
import { messageOf, reportFailure } from './reporting';
import { anchorServerTime } from './serverTimeAnchor';
import { setLastSyncAt } from './storedState';
import { classifySyncOutcome, recordSidecarError, type SyncResult } from './syncResult';
import { withBoundedTimeout } from './timing';

export interface SyncOptions {
  /** Also tries what waits for a valid session, and what a sign-in gives another chance. */
  forceReplay?: boolean;
  /** Goes on although a recovery of the start holds back what the native core has recorded. */
  continueOnNativeMaterializationDeferred?: boolean;
}

/**
 * Besides being shown, this text is how sync tells a running pass from the other refusals, so
 * findRefusal has to return exactly this value.
 */
const ALREADY_RUNNING = 'Sync already in progress';
const MAX_NATIVE_ROWS = 25;
const NATIVE_LIMIT_MS = 30_000;
/**
 * Applies to each step, not to the pass: with forceReplay, the six steps before the native stage
 * can take 90 seconds together if none of them answers.
 */
const HOUSEKEEPING_LIMIT_MS = 15_000;
const PASSES_PER_BACKUP = 10;

/** One pass: the attendance goes to the backend, its evidence follows, then the backend's view comes to the phone. Never rejects. */
export async function sync(engine: OfflineSyncService, options: SyncOptions = {}): Promise<SyncResult> {
  const counts = { pushed: 0, pulled: 0, activitySynced: 0 };
  const refusal = findRefusal(engine);
  // The refused caller gets no pass of its own, but what it has just recorded may still join the
  // running one. The hook is optional because it is not there at every moment.
  if (refusal === ALREADY_RUNNING) engine.sendLateAttendance?.();
  if (refusal) return { success: false, ...counts, errors: [refusal] };

  // No await lies between findRefusal and this line, so no other pass can take the lock in
  // between. An await added here would make the non-null assertion untrue.
  const pass = engine.takeSyncLock()!;
  // Taken at the start, so that a pass is credited to the session it began with, even if another
  // worker signs in while it runs.
  const session = captureSession();
  engine.status.lastError = null;
  engine.offlineV2AttendancePushFailedWorkerIds.clear();
  engine.notifyListeners();
  const result: SyncResult = { success: true, ...counts, errors: [], nonFatalErrors: [] };
  try {
    await takeSteps(engine, options, result);
  } catch (error) {
    await settleFailure(engine, result, error);
  } finally {
    // Has to precede end, whose listeners may already look at it. A failed pass leaves null, so
    // nothing counts as up to date after it.
    engine.upToDate = result.success ? { session, life: startWait(IDLE_AUTO_SYNC_INTERVAL_MS) } : null;
    end(engine, pass, result);
  }
  return result;
}

/**
 * The order matters: the version gate comes first and holds even offline, and a stale lock is
 * reset before isSyncing is read, or a stalled pass would refuse its successors. Only the version
 * refusal is also stored as lastError and announced here.
 */
function findRefusal(engine: OfflineSyncService): string | null {
  const { upgradeRequired, minimumVersion, upgradeMessage } = useAuthStore.getState();
  if (upgradeRequired) {
    const message = getSessionVersionGateMessage({ upgradeRequired, minimumVersion, message: upgradeMessage });
    engine.status.lastError = message;
    engine.notifyListeners();
    return message;
  }
  if (engine.isSyncLockStale()) engine.resetStaleSyncLock('sync_entry');
  if (engine.status.isSyncing) return ALREADY_RUNNING;
  return engine.status.isOnline ? null : 'No internet connection';
}

async function takeSteps(engine: OfflineSyncService, options: SyncOptions, result: SyncResult): Promise<void> {
  const forceReplay = options.forceReplay === true;
  // Sums into the shared result, so that the native stage, both queues and the late attendance end
  // up in one total: 2, 3 and 1 pushed give 6.
  const add = ({ pushed, errors }: { pushed: number; errors: string[] }) => {
    result.pushed += pushed;
    result.errors.push(...errors);
  };

  await housekeeping(anchorServerTime);
  inBackground(deliverConsentWithdrawals);
  // Handed over without its engine, as are compactSyncQueue and others below, and called as a bare
  // function: such a member must not depend on how it is called for its `this`.
  await housekeeping(engine.sendSessionHeartbeat);
  await housekeeping(engine.compactSyncQueue);
  await housekeeping(() => engine.recoverStuckProcessingItems('sync'));
  if (forceReplay) await housekeeping(() => engine.replayInterruptedOfflineV2Operations('sync'));
  await housekeeping(useAuthStore.getState().checkTokenExpiry);

  const native = await materializeNativeAttendance(engine);
  // Deferred means that nothing was recorded by this call. Without permission to go on, the pass
  // ends here as unsuccessful: no push, no pull, no new time of last sync and no step of the
  // backup counter. With permission, only the reason is noted and the ledger is still drained.
  if (native.deferred) {
    const canGoOn = options.continueOnNativeMaterializationDeferred === true;
    const reason = native.deferredReason ?? 'deferred_to_startup_recovery';
    if (canGoOn) recordSidecarError(result, 'nativeAttendanceMaterialization', reason);
    else result.errors.push(...native.errors);
    result.success = canGoOn;
    await engine.updatePendingCounts();
    engine.notifyListeners();
    if (!canGoOn) return;
  } else {
    add(native);
  }
  // Comes after the native stage, so that rows just brought into the ledger leave in this same
  // pass.
  const drained = await engine.pushOfflineV2Outbox({ forceReplay });
  add(drained);
  add(await engine.pushChanges());
  await housekeeping(engine.routeFailedSyncItemsToDeadLetter);
  const force = drained.checkoutObserved || engine.wasCheckoutLate ? 'checkout' : undefined;
  // Cleared before the evidence stage begins, because the late attendance below may set it again.
  // Clearing it afterwards would lose that checkout, which is meant to force the evidence of the
  // next pass.
  engine.wasCheckoutLate = false;
  await lettingAttendanceBy(
    engine,
    () => engine.runEvidenceStage(result, force),
    async () => {
      // The same way as before, native core first and then both queues, but without forceReplay,
      // which the first drain has already used. A deferral is no error here: the rows simply wait
      // for a later pass.
      const recorded = await materializeNativeAttendance(engine);
      if (recorded.deferred) return;
      add(recorded);
      const late = await engine.pushOfflineV2Outbox({ forceReplay: false });
      add(late);
      add(await engine.pushChanges());
      if (late.checkoutObserved) engine.wasCheckoutLate = true;
    },
  );

  // Follows the pushes, so that the backend's answer can already reflect what this phone has just
  // sent.
  const { pulled, errors, nonFatalErrors = [], officialAttendanceDisplay } = await engine.pullData();
  result.pulled = pulled;
  result.errors.push(...errors);
  result.nonFatalErrors?.push(...nonFatalErrors);
  if (officialAttendanceDisplay) result.officialAttendanceDisplay = officialAttendanceDisplay;

  await setLastSyncAt(engine, phoneTime.now());
  await engine.updatePendingCounts();
  await engine.applyAdaptiveHeartbeatPolicy('sync_cycle');
  // Errors alone do not make a pass fail; the classification decides. It must not fail a result
  // whose error list is empty, since the first entry becomes lastError.
  if (!classifySyncOutcome(result).success) {
    result.success = false;
    engine.status.lastError = result.errors[0]!;
  }
  inBackground(() => dismissNotificationsByType('sync_failure'));
  // Only passes that get this far are counted. From 9 the counter goes to 10, and 10 % 10 is 0, so
  // the backups run; the next ones are due at 20.
  engine.syncCounter += 1;
  if (engine.syncCounter % PASSES_PER_BACKUP === 0) {
    engine.runBackupSidecar('filesystem', offlineSyncPartner('offlineDb').exportCriticalDataBackup);
    const ledgerBackups = isOfflineV2Enabled() && findOfflineSyncPartner('localRecoveryBackupService');
    if (ledgerBackups) engine.runBackupSidecar('offline_v2', () => ledgerBackups.createAutomaticBackupIfDue());
  }
}

/** Neither the failure nor the silence of such a step keeps the attendance waiting. */
async function housekeeping(step: () => unknown): Promise<void> {
  // The async wrapper turns a synchronous throw into a rejection, which the catch then swallows. A
  // timeout ends only the waiting: the step itself may go on beside the ones that follow.
  await withBoundedTimeout((async () => step())(), HOUSEKEEPING_LIMIT_MS, 'sync_housekeeping').catch(() => undefined);
}

function inBackground(work: () => unknown): void {
  (async () => work())().catch(() => undefined);
}

function deliverConsentWithdrawals(): Promise<boolean> {
  const { sessionToken } = useAuthStore.getState();
  return consentWithdrawalService.flushPending(
    sessionToken,
    undefined,
    hasUsableSession() ? readSignedInWorker() : null,
  );
}

/**
 * Used by the first stage and again for late attendance. A timeout is turned into an ordinary
 * result with an error and deferred false, so the caller goes on to the ledger; other errors are
 * thrown on and end the first stage's pass.
 */
async function materializeNativeAttendance(
  engine: OfflineSyncService,
): Promise<Omit<NativeMaterializationResult, 'rowResults'>> {
  const label = 'native_attendance_materialization';
  const recording = engine.pushAttendanceCoreOutbox(MAX_NATIVE_ROWS, {
    attemptPhase: 'background_sync',
    claimOwner: 'sync_materialization',
    deferToStartupRecovery: true,
  });
  try {
    return await withBoundedTimeout(recording, NATIVE_LIMIT_MS, label);
  } catch (error) {
    // A core that does not answer must not keep back what is already in the ledger.
    if (messageOf(error) !== `${label}_timeout`) throw error;
    return { pushed: 0, errors: [messageOf(error)], deferred: false, deferredReason: null };
  }
}

/**
 * Recounts as housekeeping, so that a second failure cannot escape from the handling of the first.
 */
async function settleFailure(engine: OfflineSyncService, result: SyncResult, error: unknown): Promise<void> {
  const message = error instanceof Error ? messageOf(error) : 'Unknown sync error';
  result.errors.push(message);
  result.success = false;
  engine.status.lastError = message;
  reportFailure(error, 'main_sync', { pendingCount: engine.status.pendingCount });
  await housekeeping(engine.updatePendingCounts);
}

function end(engine: OfflineSyncService, pass: number, { success, pushed }: SyncResult): void {
  // Released before the listeners are told, so that they do not find the finished pass still
  // holding the lock. The number says which pass is letting go.
  engine.releaseSyncLock(pass);
  engine.notifyListeners();
  // Nothing else would notice a sync that has stalled, nor that what waited has gone: by then another process may do it.
  if (!success || pushed > 0) {
    inBackground(() => findOfflineSyncPartner('diagnosticsIncidentEngine')?.evaluateFreshRuntime('sync_pass'));
  }
  inBackground(() => findOfflineSyncPartner('attendanceRecoveryService')?.kick());
  inBackground(() => findOfflineSyncPartner('askForRefusedCopy')?.());
  inBackground(() => findOfflineSyncPartner('pontajModeService')?.retryIosTimeCalibrationAfterSync());
  inBackground(() => findOfflineSyncPartner('drainMobileAgentRelease1Media')?.());
}
