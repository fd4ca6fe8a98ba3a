import { isOfflineV2Enabled } from '@/config/featureFlags';
import type { OfflineV2Store } from '@/database/offlineV2';
import type { OfflineSyncService } from './offlineSyncService';

/** Null only on a phone that works without the ledger. One that cannot be opened may hold attendance, and fails. */
export function readableLedger({ offlineV2Store }: OfflineSyncService): OfflineV2Store | null {
  if (!offlineV2Store && isOfflineV2Enabled()) throw new Error('offline_v2_store_unavailable');
  return offlineV2Store;
}
