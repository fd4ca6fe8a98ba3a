import { demand, isTerminalReceipt, type RestoreReceipt } from '@/services/recovery/formats';
import {
  HOLD_CHANGED,
  isOfSameOwner,
  isSameHold,
  isSameRequest,
  type RestoreForegroundDependencies,
  readShownRequest,
  watchedWork,
} from './request';

/** Closes a request that has moved nothing yet, and lets this phone record attendance again. */
export async function cancelRestore(
  dependencies: RestoreForegroundDependencies,
  shown: RestoreReceipt,
  isForeground: () => boolean,
): Promise<RestoreReceipt> {
  const { control, native, local } = dependencies;
  const authority = await dependencies.authority(false);
  const work = watchedWork(authority, isForeground);
  const { check, step } = work;
  const { draft, receipt } = await readShownRequest(dependencies, work, authority, shown);
  demand(!draft.transfer && !receipt.transfer, 'recovery_restore_transfer_pending');

  const hold = await step(local.read());
  demand(!hold || (isOfSameOwner(hold, authority) && hold.restoreId === receipt.restoreId), HOLD_CHANGED);
  const answer = await step(control.cancel(receipt));
  demand(
    isSameRequest(answer, receipt) && isTerminalReceipt(answer) && !answer.transfer,
    'recovery_restore_cancel_pending',
  );
  if (!hold) return answer;

  const nativeHold = await step(native.read(hold));
  if (nativeHold.status !== 'none') {
    demand(isSameHold(nativeHold, hold), HOLD_CHANGED);
    demand(nativeHold.status !== 'released' || nativeHold.outcome === 'cancelled', HOLD_CHANGED);
    await step(native.release(hold, 'cancelled'));
  }
  await step(local.release(hold, check));
  return answer;
}
