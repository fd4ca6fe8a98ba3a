/*
 * Finishes in the ledger a check-out that the native core already knows, taking its evidence from
 * the core's projection and from its outbox rows. Both are first brought into one form and summed
 * up as a state, which is returned whether or not anything is written. If completion is allowed,
 * the shown check-out is tried before the queued ones, and the first success ends the attempt. The
 * close guard is reconciled after a success, and also once when nothing could be completed.
 */
import type { AttendanceCoreUiProjection, NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import { findOfflineV2Store } from '@/database/findLedger';
import type { OfflineV2Store } from '@/database/offlineV2';
import { completeNativeCheckoutTransition } from '@/services/attendanceCore/checkoutCompletion';
import { reconcileNativeCloseGuard } from '@/services/attendanceCore/closeGuard';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { clearNativeProjectionInternal } from './nativeCommands';
import {
  buildActiveSessionFromCheckoutEvidence,
  getRecoverableCheckoutState,
  mapProjectionCheckoutEvidence,
  type NativeCheckoutEvidence,
  parseOutboxCheckoutEvidence,
  type RecoverableCheckoutState,
} from './nativeEvidence';

interface CheckoutRecoveryRequest {
  projection: AttendanceCoreUiProjection | null;
  rows: NativeAttendanceOutboxRow[];
  workerId: string | null;
  claimOwner: string | null;
  /** Otherwise what could be recovered is only reported. */
  allowDirectCompletion: boolean;
}

/** Closes the visit whose native check-out has not come into the ledger on the ordinary road. */
export async function recoverPendingNativeCheckout(
  request: CheckoutRecoveryRequest,
): Promise<RecoverableCheckoutState & { recovered: boolean }> {
  const { projection, rows, workerId, allowDirectCompletion } = request;
  const shown = mapProjectionCheckoutEvidence(projection, workerId);
  // Rows that yield no evidence for this worker are dropped here and are not tried below.
  const queued = rows.map((row) => parseOutboxCheckoutEvidence(row, workerId)).filter((evidence) => evidence !== null);
  const state = getRecoverableCheckoutState(shown, queued);
  const store = findOfflineV2Store();
  // Without permission or without a ledger nothing is written, and the guard is left alone as
  // well.
  if (!allowDirectCompletion || !store) return { ...state, recovered: false };

  const claimOwner = trimmedOrNull(request.claimOwner) ?? 'startup_recovery';
  const reconcileGuard = (companyId: string | null) => reconcileCloseGuard(store, request, companyId);
  const complete = async (evidence: NativeCheckoutEvidence) => {
    if (!(await completeCheckout(store, evidence, claimOwner))) return false;
    await reconcileGuard(evidence.companyId);
    return true;
  };

  const isShownRecovered = async (evidence: NativeCheckoutEvidence) => {
    // Its row knows the clock's error and the core's doubts, and the core settles it once that row is acknowledged.
    const row = queued.find((other) => isSameTransition(evidence, other));
    // The row's answer is final for this step, even when it is false: the projection is not tried
    // in its place. The loop over the queue then takes the row once more.
    if (row) return await complete(row);
    if (!(await complete(evidence))) return false;
    const reason = 'native_checkout_projection_reconciled_without_outbox';
    const session = buildActiveSessionFromCheckoutEvidence(evidence);
    // With no row in the queue there is no acknowledgement to wait for, so the projection is
    // cleared here, after the ledger has the check-out and not before.
    await clearNativeProjectionInternal(reason, session, { allowRecoverableCheckoutClear: true });
    return true;
  };
  // An error counts as not recovered, so that one bad piece of evidence does not keep the queued
  // ones from being tried.
  if (shown && (await isShownRecovered(shown).catch(() => false))) return { ...state, recovered: true };
  for (const evidence of queued) {
    if (await complete(evidence).catch(() => false)) return { ...state, recovered: true };
  }
  await reconcileGuard((shown ?? queued[0])?.companyId ?? null);
  return { ...state, recovered: false };
}

/**
 * A transition id decides by itself: shown "t1" does not match a row "t2", even with the same
 * project and arrival. Project and arrival are compared only when the shown evidence has no id.
 */
function isSameTransition(shown: NativeCheckoutEvidence, queued: NativeCheckoutEvidence): boolean {
  return shown.nativeTransitionId === null
    ? shown.projectId === queued.projectId && shown.checkInTs === queued.checkInTs
    : shown.nativeTransitionId === queued.nativeTransitionId;
}

async function completeCheckout(
  offlineV2Store: OfflineV2Store,
  evidence: NativeCheckoutEvidence,
  claimOwner: string,
): Promise<boolean> {
  const { source, outboxId } = evidence;
  // Evidence without a time of departure is completed with the phone's present time.
  const { completed } = await completeNativeCheckoutTransition(
    {
      ...evidence,
      checkOutTs: evidence.checkOutTs ?? phoneTime.now(),
      nativeOutboxId: outboxId,
      sourceLabel: source === 'projection' ? 'native_projection_recovery' : 'native_outbox_recovery',
    },
    { claimOwner, offlineV2Store },
  );
  return completed;
}

async function reconcileCloseGuard(
  offlineV2Store: OfflineV2Store,
  { projection, rows }: CheckoutRecoveryRequest,
  companyId: string | null,
): Promise<void> {
  await reconcileNativeCloseGuard({
    bridge: attendanceCoreModule,
    offlineV2Store,
    companyId,
    projection,
    unresolvedNativeOutboxRows: rows,
    reasonBase: 'startup_recovery',
    logger: (resolution) => console.info('[SessionAuthorityResolver] native close guard', resolution),
  });
}
