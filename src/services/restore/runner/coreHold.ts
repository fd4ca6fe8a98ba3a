import { keyValue } from '#platform/keyValue';
import { type RestoreHoldScope, restoreCaptureScopeJson } from '@/database/offlineV2/controlRecords/restoreCaptureHold';
import { attendanceCoreModule as core } from '@/services/attendanceCore/module';
import { parsedOrNothing } from '@/services/recovery/formats';

const KEY = '@restore_core_hold_v1';

/**
 * The core ends a hold only for those who can name it, and the ledger that could is lost with its file: the hold is noted
 * outside of it as well. The core keeps a hold without a ledger's for nobody.
 */
export async function releaseForgottenCoreHold(hold: RestoreHoldScope | null): Promise<void> {
  const text = await keyValue.getItem(KEY);
  if (text === null || (hold && text === restoreCaptureScopeJson(hold))) return;
  const noted = parsedOrNothing(text) as RestoreHoldScope | undefined;
  if (noted && (await core.getRecoveryRestoreHold(noted)).status === 'held') {
    await core.releaseRecoveryRestoreHold(noted, 'cancelled');
  }
  await keyValue.removeItem(KEY);
}

export async function acquireCoreHold(hold: RestoreHoldScope) {
  await releaseForgottenCoreHold(hold);
  await keyValue.setItem(KEY, restoreCaptureScopeJson(hold));
  return core.acquireRecoveryRestoreHold(hold);
}
