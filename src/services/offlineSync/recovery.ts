/*
 * Gives work that a process left half sent back to two places: the older queue, and the outbox of
 * the offline V2 store. Both entry points catch and log their own failures, and recount what is
 * pending only when something was given back. What they share lies on the engine: the time of the
 * last recovery, the store and the signed-in owner.
 */
import { isWaitOver, phoneTime } from '@/utils/time';
import type { OfflineSyncService } from './offlineSyncService';
import { offlineSyncPartner } from './partners';
import { recount } from './pendingCounts';
import { messageOf, reportFailure } from './reporting';

const PROCESSING_RECOVERY_COOLDOWN_MS = 60_000;
const MAX_INTERRUPTED_ROWS = 100;
const MAX_REQUEUED_DEAD_LETTERS = 25;

/** Gives back the rows of the older queue that a process left half sent. Never rejects. */
export async function recoverStuckProcessingItems(
  engine: OfflineSyncService,
  reason: string,
  force = false,
): Promise<void> {
  const now = phoneTime.now();
  const pause = { since: engine.lastProcessingRecoveryAt, lengthMs: PROCESSING_RECOVERY_COOLDOWN_MS };
  if (!force && !isWaitOver(pause, now)) return;
  // Set before the first await, so a call that comes meanwhile finds the pause already begun. A
  // failed or a forced recovery starts the pause anew, too.
  engine.lastProcessingRecoveryAt = now;
  try {
    if ((await offlineSyncPartner('offlineDb').recoverProcessingItems()) > 0) await recount(engine);
  } catch (error) {
    console.error('[OfflineSyncService] Recovery failed, force-resetting stuck items:', messageOf(error));
    await forceReset(engine, reason);
  }
}

async function forceReset(engine: OfflineSyncService, reason: string): Promise<void> {
  try {
    const count = await offlineSyncPartner('offlineDb').forceResetProcessingItems();
    if (count === 0) return;
    console.warn(`[OfflineSyncService] Force-reset ${count} stuck sync items (${reason})`);
    await recount(engine);
  } catch (error) {
    console.error('[OfflineSyncService] Force reset also failed:', messageOf(error));
    reportFailure(error, 'force_reset_processing_items');
  }
}

/**
 * Gives back the outbox rows that a process left half sent, and those that the server refused because their worker had
 * been signed out meanwhile. Never rejects.
 */
export async function replayInterruptedOfflineV2Operations(engine: OfflineSyncService, _reason: string): Promise<void> {
  const store = engine.offlineV2Store;
  const companyId = engine.getAuthenticatedCompanyId();
  const workerId = engine.getAuthenticatedWorkerId();
  // Rows are given back for one owner only, so without both ids nothing is touched.
  if (!store || !companyId || !workerId) return;
  try {
    const { recovered } = await store.replayInterruptedOperations(MAX_INTERRUPTED_ROWS, { companyId, workerId });
    // Comes second within the same try: when the interrupted rows cannot be given back, the dead
    // letters stay where they are until the next call.
    const requeued = await engine.replayOfflineV2DeadLetter(MAX_REQUEUED_DEAD_LETTERS, { ownerLoginOnly: true });
    if (recovered > 0 || requeued > 0) await recount(engine);
  } catch (error) {
    console.error('[OfflineSyncService] OfflineV2 interrupted replay failed:', messageOf(error));
    reportFailure(error, 'offline_v2_interrupted_replay');
  }
}
