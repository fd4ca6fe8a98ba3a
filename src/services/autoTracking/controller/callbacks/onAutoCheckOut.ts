/*
 * Ends a visit at a site, whether the schedule or the worker himself asks for it. A stop that is
 * not explicit must first pass the attendance mode; then the check-out goes to the native core or,
 * where the core does not decide, to recordCheckOut. On the native path the core's answer steers
 * what follows: acceptance is carried into the local records, word that the visit is over is
 * checked against the core's projection, and what stays unsettled is refused as pending or thrown.
 * The session held before the submission is passed along, because the reconciliation works with
 * its check-in time and ids.
 */
import type { NativeManualFallbackAnswer, WorkSite } from '#platform/attendanceCore';
import {
  hasEndedVisit,
  isMobileNativeAttendanceAuthorityActive,
  isVisitOver,
  requestNativeAuthoritySync,
} from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule, isAttendanceCoreProjectionCleared } from '@/services/attendanceCore/module';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { scheduledAutoEligible } from '@/services/attendanceMode/scheduledAutoEligible';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import {
  type ActiveSession,
  type NativeCheckoutReconciliation,
  timeTrackingService,
} from '@/services/timeTracking/timeTrackingService';
import { endDutyWith } from '@/services/timeTracking/timeTrackingService/dutyStop';
import type { PlainRecord } from '@/utils/plainData';
import { MAX_NATIVE_ROWS } from '../nativeWatch';
import {
  beginCall,
  type Call,
  type CallbackScope,
  ignoringFailure,
  PERSISTED,
  refused,
  type SeamlessCallbackContext,
  type SeamlessCallbackResult,
} from './call';
import { nativeIdsOf, submitToCore } from './nativeCommand';
import { stopSensing } from './sensing';
import { recordCheckOut } from './withoutCore/checkOut';

/**
 * One text serves as submission label, as reason code of an automatic stop and as reason of the
 * sync request.
 */
const LABEL = 'native_authority_auto_checkout';

/**
 * recordCheckOut takes this shape too, so both paths work from the same object.
 */
export interface CheckOut extends Call {
  hoursWorked: number;
  /** The worker himself has finished, or his schedule says so. */
  isExplicitStop: boolean;
  /**
   * Kept whole, since the path without the core takes the decision time from it and hands it to
   * noteFallback.
   */
  context: SeamlessCallbackContext;
}

/**
 * Resolves with a refusal when the mode forbids the check-out, but rejects when the core turns it
 * down or the phone cannot record it, so callers must handle both.
 */
export async function onAutoCheckOut(
  scope: CallbackScope,
  site: WorkSite,
  hoursWorked: number,
  context: SeamlessCallbackContext = {},
): Promise<SeamlessCallbackResult> {
  // A missing trigger reason, or another one, makes the stop automatic, and it must then pass the
  // mode guard.
  const isExplicitStop = context.triggerReason === 'manual_checkout';
  const call = { ...beginCall(scope, 'onAutoCheckOut', site, context), hoursWorked, isExplicitStop, context };
  const obstacle = isExplicitStop ? null : findObstacle(call);
  if (obstacle) return refused(obstacle);

  call.report('callback_received', 'info', null, { hoursWorked });
  call.host.stopClassificationForwarding();
  return isMobileNativeAttendanceAuthorityActive() ? submitCheckOut(call) : recordCheckOut(call);
}

/**
 * Gives the error code that blocks an automatic check-out, or null. With 'scheduled_auto' the
 * lifecycle decides as well; 'full_auto' passes without it.
 */
function findObstacle({ report }: Call): string | null {
  const { mode, automationLifecycle } = pontajModeService.getConfig();
  if (mode !== 'full_auto' && mode !== 'scheduled_auto') {
    // A blocked 'semi_auto' is reported under its own name, any other blocked mode as 'manual'.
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
  // The flag is tested and raised with no await in between, so the second of two overlapping calls
  // is refused. This return stands before the try, so it does not lower the flag of the submission
  // still under way.
  if (host.isCheckOutSubmitting) {
    report('native_authority_checkout_rejected', 'failure', 'native_checkout_authority_in_flight');
    return refused('native_checkout_authority_in_flight');
  }
  host.isCheckOutSubmitting = true;
  try {
    // Read before the core is asked, since the check-out may change what is held here.
    const held = timeTrackingService.getActiveSession();
    const answer = await (call.isExplicitStop
      ? endDutyWith(timeTrackingService, () => submit(call), hasEndedVisit, call.projectId)
      : submit(call));
    // The await matters: without it the finally block would lower the flag while the completion is
    // still running. Anything but a literal true counts as not accepted.
    if (answer.accepted === true) return await completeCheckOut(call, held, answer);
    // A null from settleWithoutSession falls through to reportUnsettled. If the core says that the
    // visit is over while its projection still shows an active session, an answer with accepted
    // false therefore ends as a thrown error.
    const settled = isVisitOver(answer.reason) ? await settleWithoutSession(call, held) : null;
    return settled ?? reportUnsettled(call, answer);
  } finally {
    host.isCheckOutSubmitting = false;
  }
}

function submit(call: CheckOut): Promise<NativeManualFallbackAnswer> {
  return submitToCore(call, LABEL, {
    action: 'checkout',
    reasonCode: call.isExplicitStop ? 'manual_checkout_native_authority' : LABEL,
    reasonMessage: call.isExplicitStop
      ? 'Worker explicitly finished duty'
      : 'Auto checkout persisted via native authority',
  });
}

async function completeCheckOut(
  call: CheckOut,
  held: ActiveSession | null,
  answer: NativeManualFallbackAnswer,
): Promise<SeamlessCallbackResult> {
  // Not awaited, as the core has already accepted the check-out and the caller need not wait for
  // the sync.
  void requestNativeAuthoritySync(LABEL);
  await reconcileNativeCheckoutCompletion(call, held);
  // Started after the reconciliation, which first brings the core's outbox rows into the local
  // ledger, so that this sync can find them there.
  void ignoringFailure(() => offlineSyncService.sync());
  await stopSensing();
  const metadata = { ...describe(call), ...nativeIdsOf(answer) };
  call.report('native_authority_checkout_persisted', 'success', null, metadata);
  return settle(call, PERSISTED);
}

/**
 * Lowers the flag before the refresh, so that a refresh which reads it no longer counts the visit.
 */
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
  // A projection that cannot be read counts as no answer, not as a closed visit.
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
  // Leaves the host's state alone, as the visit may still be running; the caller then reports the
  // core's answer as unsettled.
  if (outcome === 'canonical_session_still_open') {
    call.report('native_authority_checkout_still_open', 'info', 'native_authority_checkout_still_open', metadata);
    return null;
  }
  if (outcome === 'stale_callback_ignored') {
    const errorCode = 'native_authority_checkout_stale_callback_ignored';
    call.report(errorCode, 'info', null, metadata);
    return settle(call, refused(errorCode));
  }
  // Whatever outcome is left after the two cases above is taken as a check-out committed earlier;
  // the exact outcome goes into the report.
  void requestNativeAuthoritySync(`${LABEL}_already_committed`);
  void ignoringFailure(() => offlineSyncService.sync());
  const details = { ...metadata, reconciliationOutcome: outcome };
  call.report('native_authority_checkout_already_committed', 'success', null, details);
  return settle(call, PERSISTED);
}

/**
 * Gives null while the core still shows an active session, and leaves the local records untouched
 * in that case.
 */
async function reconcileClosedVisit(call: Call, held: ActiveSession | null) {
  const projection = await attendanceCoreModule.getUiProjection();
  return projection.activeSession ? null : reconcileNativeCheckoutCompletion(call, held);
}

/** Rejects what the core refused; without a verdict the outcome stays open. */
function reportUnsettled(call: CheckOut, { accepted, reason, progress }: NativeManualFallbackAnswer) {
  // Acceptance has been handled by the caller, so a verdict here is a refusal. With accepted false
  // and reason 'x' this throws 'x'; with accepted missing and only progress 'queued' it returns a
  // refusal with 'queued'.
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
  // Goes first, so that the ledger can hold the core's rows when the reconciliation looks at it. A
  // failure here does not stop the reconciliation.
  await ignoringFailure(() => offlineSyncService.materializeAttendanceCoreOutboxToLocal(MAX_NATIVE_ROWS));
  // Unlike in reconcileClosedVisit, a failed read does not end the work: null goes to
  // isAttendanceCoreProjectionCleared, which judges it.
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
