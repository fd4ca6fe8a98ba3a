/*
 * After a sign-in, brings back the work that was parked under an expired session. If anything is
 * restored, it is synchronised at once and waited for; otherwise a general synchronisation starts
 * in the background. The steps and failures of the replay are recorded on the timeline, as are
 * rows of other workers still on the phone.
 */
import { errorText } from '@/utils/errorText';
import type { PartnerRegistry } from '@/utils/partners';
import type { SessionPartners } from './partners';
import { captureAuthTransitionEvent } from './timeline';

type SyncEngine = SessionPartners['offlineSyncService'];

/** Sends what waited for this sign-in. Never turns the sign-in into a failure. */
export async function replayParkedWork(partners: PartnerRegistry<SessionPartners>): Promise<void> {
  const syncEngine = partners.find('offlineSyncService');
  if (!syncEngine) return;
  try {
    const isSynchronised = await replayExpiredQueue(syncEngine);
    // Not waited for, because it takes its time. It is left out when the replay has already tried
    // to synchronise.
    if (!isSynchronised) syncEngine.startAndForceSync().catch(() => undefined);
    const breakdown = await syncEngine.getPreservedWorkerBreakdown();
    if (breakdown.hasForeignWorkerRows) {
      await captureAuthTransitionEvent({ code: 'foreign_preserved_rows_detected', metadata: { ...breakdown } });
    }
  } catch (error) {
    console.warn('[AuthStore] Failed to process expired token queue:', error);
    await captureAuthTransitionEvent({ code: 'expired_queue_replay_failed', metadata: { error: errorText(error) } });
  }
}

/** Answers whether it synchronised, which only work parked under an expired session needs at once. */
async function replayExpiredQueue(syncEngine: SyncEngine): Promise<boolean> {
  const expiredCount = await syncEngine.getExpiredTokenQueueCount();
  if (expiredCount <= 0) return false;
  console.log(`[AuthStore] Re-login: found ${expiredCount} items in expired token queue`);
  await captureAuthTransitionEvent({ code: 'expired_queue_replay_started', metadata: { expiredCount } });
  const restored = await syncEngine.processExpiredTokenQueue();
  await captureAuthTransitionEvent({ code: 'expired_queue_replay_finished', metadata: { expiredCount, restored } });
  // With 3 items found and 0 restored there is nothing to send at once, so the caller starts the
  // general synchronisation.
  if (restored <= 0) return false;
  try {
    await syncEngine.forceSync();
    await captureAuthTransitionEvent({ code: 'expired_queue_sync_triggered', metadata: { restored } });
  } catch (error) {
    console.warn('[AuthStore] Failed immediate sync after expired queue replay:', error);
    await captureAuthTransitionEvent({
      code: 'expired_queue_sync_failed',
      metadata: { restored, error: errorText(error) },
    });
  }
  // Also true when forceSync failed: the attempt was made, and the caller does not start another
  // right behind it.
  return true;
}
