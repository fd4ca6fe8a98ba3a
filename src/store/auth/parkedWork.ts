import { errorText } from '../../utils/errorText';
import type { SessionPartnerRegistry, SessionPartners } from './partners';
import { captureAuthTransitionEvent } from './timeline';

type SyncEngine = SessionPartners['offlineSyncService'];

/** Sends what waited for this sign-in because the earlier session had expired. Never turns the sign-in into a failure. */
export async function replayParkedWork(partners: SessionPartnerRegistry): Promise<void> {
  const syncEngine = partners.get('offlineSyncService');
  if (!syncEngine) return;
  try {
    await replayExpiredQueue(syncEngine);
    const breakdown = await syncEngine.getPreservedWorkerBreakdown();
    if (breakdown.hasForeignWorkerRows) {
      await captureAuthTransitionEvent({ code: 'foreign_preserved_rows_detected', metadata: { ...breakdown } });
    }
  } catch (error) {
    console.warn('[AuthStore] Failed to process expired token queue:', error);
    await captureAuthTransitionEvent({ code: 'expired_queue_replay_failed', metadata: { error: errorText(error) } });
  }
}

async function replayExpiredQueue(syncEngine: SyncEngine): Promise<void> {
  const expiredCount = await syncEngine.getExpiredTokenQueueCount();
  if (expiredCount <= 0) return;
  console.log(`[AuthStore] Re-login: found ${expiredCount} items in expired token queue`);
  await captureAuthTransitionEvent({ code: 'expired_queue_replay_started', metadata: { expiredCount } });
  const restored = await syncEngine.processExpiredTokenQueue();
  await captureAuthTransitionEvent({ code: 'expired_queue_replay_finished', metadata: { expiredCount, restored } });
  if (restored <= 0) return;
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
}
