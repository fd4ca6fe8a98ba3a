import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';

const USUAL_INTERVAL_MS = 300_000;

/** The sync engine in a few words. The engine itself refuses a pass while the phone is offline. */
export class SyncService {
  readonly startAutoSync = (intervalMs = USUAL_INTERVAL_MS) => offlineSyncService.startAutoSync(intervalMs);
  readonly stopAutoSync = () => offlineSyncService.stopAutoSync();
  readonly sync = () => offlineSyncService.sync();
  readonly syncIfOnline = this.sync;
  readonly getSyncStatus = () => offlineSyncService.getStatus();
}

export const syncService = new SyncService();
