import { demand, isTerminalReceipt, type RestoreReceipt } from '@/services/recovery/formats';
import { endHolds } from './endHolds';
import {
  HOLD_CHANGED,
  isOfSameOwner,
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
  const { control, local } = dependencies;
  const authority = await dependencies.authority(false);
  const work = watchedWork(authority, isForeground);
  const { step } = work;
  const { draft, receipt } = await readShownRequest(dependencies, work, authority, shown);
  const mayHaveMoved = !isTerminalReceipt(receipt) && (draft.transfer || receipt.transfer);
  demand(!mayHaveMoved, 'recovery_restore_transfer_pending');

  const hold = await step(local.read());
  demand(!hold || (isOfSameOwner(hold, authority) && hold.restoreId === receipt.restoreId), HOLD_CHANGED);
  const answer = await step(control.cancel(receipt));
  demand(
    isSameRequest(answer, receipt) && isTerminalReceipt(answer) && !answer.transfer,
    'recovery_restore_cancel_pending',
  );
  if (hold) await endHolds(dependencies, hold, 'cancelled');
  return answer;
}

/**
 * Nobody has to do without this phone because a restore cannot end: his own, that of a colleague, or one that he began at
 * the company before. It keeps its request and its copy, and can go on as long as this phone has recorded nothing.
 */
export async function freePhone(
  dependencies: RestoreForegroundDependencies,
  isForeground: () => boolean,
): Promise<void> {
  const hold = await dependencies.local.read();
  demand(dependencies.owner() && isForeground(), 'recovery_restore_paused');
  if (!hold) return;
  // Its hours may be here already, and only the end of the pause have failed. Where that cannot be read, the phone is
  // freed all the same.
  const activated = await dependencies.activated(hold).catch(() => null);
  await endHolds(dependencies, hold, activated ? 'activated' : 'cancelled');
}
