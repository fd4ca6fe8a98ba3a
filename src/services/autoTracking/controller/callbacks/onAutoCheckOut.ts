import type { NativeManualFallbackAnswer, WorkSite } from '#platform/attendanceCore';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import {
  isMobileNativeAttendanceAuthorityActive,
  requestNativeAuthoritySync,
} from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule, isAttendanceCoreProjectionCleared } from '@/services/attendanceCore/module';
import { createDutyStop } from '@/services/attendanceCore/sensingPrivacy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { scheduledAutoEligible } from '@/services/attendanceMode/scheduledAutoEligible';
import { convex } from '@/services/foundation/convex';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import {
  type ActiveSession,
  type NativeCheckoutReconciliation,
  timeTrackingService,
} from '@/services/timeTracking/timeTrackingService';
import { errorText } from '@/utils/errorText';
import { dropUndefined, type PlainRecord } from '@/utils/plainData';
import { MAX_NATIVE_ROWS } from '../nativeWatch';
import {
  beginCall,
  type Call,
  type CallbackScope,
  ignoringFailure,
  noteFallback,
  PERSISTED,
  refused,
  type SeamlessCallbackContext,
  type SeamlessCallbackResult,
} from './call';
import { nativeIdsOf, submitToCore } from './nativeCommand';
import { getCurrentLocationString, stopSensing } from './sensing';

const LABEL = 'native_authority_auto_checkout';

interface CheckOut extends Call {
  hoursWorked: number;
  /** The worker himself has finished, or his schedule says so. */
  isExplicitStop: boolean;
  context: SeamlessCallbackContext;
}

export async function onAutoCheckOut(
  scope: CallbackScope,
  site: WorkSite,
  hoursWorked: number,
  context: SeamlessCallbackContext = {},
): Promise<SeamlessCallbackResult> {
  const isExplicitStop = context.triggerReason === 'manual_checkout';
  const call = { ...beginCall(scope, 'onAutoCheckOut', site, context), hoursWorked, isExplicitStop, context };
  // Whoever has finished is not to be located any more, whatever becomes of the check-out.
  if (isExplicitStop) await ignoringFailure(() => stopDuty(call.projectId));
  const obstacle = isExplicitStop ? null : findObstacle(call);
  if (obstacle) return refused(obstacle);

  call.report('callback_received', 'info', null, { hoursWorked });
  call.host.stopClassificationForwarding();
  if (isMobileNativeAttendanceAuthorityActive()) return submitCheckOut(call);
  const result = isOfflineV2Enabled() ? await recordInLedger(call) : await recordWithServer(call);
  call.host.hasLocalCheckIn = false;
  call.host.refreshSeamlessState();
  return result;
}

async function stopDuty(projectId: string): Promise<void> {
  const privacyDutyStop = createDutyStop(projectId);
  if (privacyDutyStop) await pontajModeService.setConfig({ privacyDutyStop });
}

function findObstacle({ report }: Call): string | null {
  const { mode, automationLifecycle } = pontajModeService.getConfig();
  if (mode !== 'full_auto' && mode !== 'scheduled_auto') {
    report('guard_mode_blocked', 'info', 'checkout_mode_blocked', { mode: mode === 'semi_auto' ? mode : 'manual' });
    return 'checkout_mode_blocked';
  }
  if (mode === 'full_auto' || scheduledAutoEligible({ mode, automationLifecycle })) return null;
  const metadata = { runtimeAuthority: 'unified', lifecycleKind: automationLifecycle?.kind ?? null };
  report('guard_scheduled_auto_ineligible', 'info', 'checkout_scheduled_auto_ineligible', metadata);
  return 'checkout_scheduled_auto_ineligible';
}

function describe({ site, hoursWorked }: CheckOut): PlainRecord {
  return { siteId: site.id, siteName: site.name, configuredMode: 'native', hoursWorked };
}

async function submitCheckOut(call: CheckOut): Promise<SeamlessCallbackResult> {
  const { host, report } = call;
  if (host.isCheckOutSubmitting) {
    report('native_authority_checkout_rejected', 'failure', 'native_checkout_authority_in_flight');
    return refused('native_checkout_authority_in_flight');
  }
  host.isCheckOutSubmitting = true;
  try {
    const held = timeTrackingService.getActiveSession();
    const answer = await submitToCore(call, LABEL, {
      action: 'checkout',
      reasonCode: call.isExplicitStop ? 'manual_checkout_native_authority' : LABEL,
      reasonMessage: call.isExplicitStop
        ? 'Worker explicitly finished duty'
        : 'Auto checkout persisted via native authority',
    });
    if (answer.accepted === true) return await completeCheckOut(call, held, answer);
    const settled = answer.reason === 'no_active_session' ? await settleWithoutSession(call, held) : null;
    return settled ?? reportUnsettled(call, answer);
  } finally {
    host.isCheckOutSubmitting = false;
  }
}

async function completeCheckOut(
  call: CheckOut,
  held: ActiveSession | null,
  answer: NativeManualFallbackAnswer,
): Promise<SeamlessCallbackResult> {
  void requestNativeAuthoritySync(LABEL);
  await reconcileNativeCheckoutCompletion(call, held);
  void ignoringFailure(() => offlineSyncService.sync());
  await stopSensing();
  const metadata = { ...describe(call), ...nativeIdsOf(answer) };
  call.report('native_authority_checkout_persisted', 'success', null, metadata);
  return settle(call, PERSISTED);
}

function settle({ host }: Call, result: SeamlessCallbackResult): SeamlessCallbackResult {
  host.hasLocalCheckIn = false;
  host.refreshSeamlessState();
  return result;
}

/** The core has nothing open: it may have closed the visit by itself. Null when that cannot be said. */
async function settleWithoutSession(
  call: CheckOut,
  held: ActiveSession | null,
): Promise<SeamlessCallbackResult | null> {
  const reconciliation = await reconcileClosedVisit(call, held).catch(() => null);
  if (!reconciliation) return null;
  const { outcome, canonicalSession } = reconciliation;
  const metadata = {
    ...describe(call),
    canonicalProjectId: canonicalSession?.projectId,
    canonicalCheckInTime: canonicalSession?.checkInTime,
    canonicalOfflineV2EntryId: canonicalSession?.offlineV2EntryId,
    reason: 'no_active_session',
  };
  if (outcome === 'canonical_session_still_open') {
    call.report('native_authority_checkout_still_open', 'info', 'native_authority_checkout_still_open', metadata);
    return null;
  }
  if (outcome === 'stale_callback_ignored') {
    const errorCode = 'native_authority_checkout_stale_callback_ignored';
    call.report(errorCode, 'info', null, metadata);
    return settle(call, refused(errorCode));
  }
  void requestNativeAuthoritySync(`${LABEL}_already_committed`);
  void ignoringFailure(() => offlineSyncService.sync());
  const details = { ...metadata, reconciliationOutcome: outcome };
  call.report('native_authority_checkout_already_committed', 'success', null, details);
  return settle(call, PERSISTED);
}

async function reconcileClosedVisit(call: Call, held: ActiveSession | null) {
  const projection = await attendanceCoreModule.getUiProjection();
  return projection.activeSession ? null : reconcileNativeCheckoutCompletion(call, held);
}

/** Rejects what the core refused; without a verdict the outcome stays open. */
function reportUnsettled(call: CheckOut, { accepted, reason, progress }: NativeManualFallbackAnswer) {
  const isVerdict = accepted !== undefined && accepted !== null;
  if (isVerdict) {
    const errorCode = 'native_authority_checkout_rejected';
    call.report(errorCode, 'failure', errorCode, { ...describe(call), reason: reason || 'unknown' });
    throw new Error(reason || errorCode);
  }
  const errorCode = 'native_authority_checkout_pending_unknown';
  const outcome = reason || progress;
  call.report(errorCode, 'info', errorCode, { ...describe(call), reason: outcome || 'pending_unknown' });
  return refused(outcome || errorCode);
}

/** Takes the core's check-out into the ledger, and lets go of the visit that was held before it. */
async function reconcileNativeCheckoutCompletion(
  { workerId, projectId }: Call,
  held: ActiveSession | null,
): Promise<NativeCheckoutReconciliation> {
  await ignoringFailure(() => offlineSyncService.materializeAttendanceCoreOutboxToLocal(MAX_NATIVE_ROWS));
  const projection = await attendanceCoreModule.getUiProjection().catch(() => null);
  return timeTrackingService.reconcileAfterNativeAuthorityCheckoutDetailed({
    workerId,
    projectId,
    checkInTime: held?.checkInTime ?? null,
    localEntryId: held?.localEntryId ?? null,
    offlineV2EntryId: held?.offlineV2EntryId ?? null,
    nativeProjectionCleared: isAttendanceCoreProjectionCleared(projection),
  });
}

/** Rejects with the reason when the phone cannot record the check-out. */
async function recordOnPhone({ isExplicitStop, context }: CheckOut, otherwise: string) {
  const { decisionTimestampMs } = context;
  const result = await timeTrackingService.checkOut(undefined, { automatic: !isExplicitStop, decisionTimestampMs });
  if (!result.success) throw new Error(result.error || otherwise);
  noteFallback(context, result);
  return result;
}

async function recordInLedger(call: CheckOut): Promise<SeamlessCallbackResult> {
  const { report } = call;
  report('local_first_checkout_start', 'info', null, { strategy: 'offline_v2_local_first' });
  try {
    const { fallbackStep, operationId } = await recordOnPhone(call, 'Local-first check-out failed');
    report('local_first_checkout_success', 'success', null, { fallbackStep, operationId });
    return PERSISTED;
  } catch (error) {
    report('local_first_checkout_failed', 'failure', 'local_first_checkout_failed', { message: errorText(error) });
    throw error;
  }
}

/** Without the attendance ledger. */
async function recordWithServer(call: CheckOut): Promise<SeamlessCallbackResult> {
  const { host, report, isExplicitStop } = call;
  await stopSensing();
  const location = isExplicitStop ? undefined : await getCurrentLocationString(call.projectId);
  if (!offlineSyncService.getStatus().isOnline) {
    report('offline_direct_local_checkout_start', 'info', null, { reason: 'device_offline' });
    return recordInstead(call, 'offline_direct_local_checkout', 'Offline local check-out failed');
  }

  const entry = host.todayEntry();
  if (!entry) {
    if (!host.hasLocalCheckIn && !timeTrackingService.isCheckedIn()) return refused('checkout_not_persisted');
    report('no_server_entry_local_fallback', 'info');
    return recordInstead(call, 'local_fallback', 'Local fallback check-out failed');
  }
  try {
    await askServerForCheckOut(call, entry._id, location);
  } catch (error) {
    report('server_mutation_failed', 'failure', 'server_checkout_failed', { message: errorText(error) });
    return recordInstead(call, 'local_fallback', '').catch(() => {
      throw new Error('Check-out failed: both Convex and local fallback failed');
    });
  }
  report('server_mutation_success', 'success', null, { serverEntryId: entry._id });
  await ignoringFailure(() => timeTrackingService.forceReset(false));
  return PERSISTED;
}

function askServerForCheckOut({ operationId, owner }: Call, id: string, location: string | undefined) {
  const command = { id, source: 'auto', operationId, idempotencyKey: operationId };
  return convex.mutation('timeEntries:checkOut', {
    ...command,
    ...dropUndefined({ sessionToken: owner.sessionToken ?? undefined, location }),
  });
}

async function recordInstead(call: CheckOut, stage: string, otherwise: string): Promise<SeamlessCallbackResult> {
  try {
    const { fallbackStep, operationId: fallbackOperationId } = await recordOnPhone(call, otherwise);
    call.report(`${stage}_success`, 'success', null, { fallbackStep, fallbackOperationId });
    return PERSISTED;
  } catch (error) {
    call.report(`${stage}_failed`, 'failure', 'local_fallback_checkout_failed', { message: errorText(error) });
    throw error;
  }
}
