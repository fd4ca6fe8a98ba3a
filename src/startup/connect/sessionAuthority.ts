/*
 * Gives state recovery its offline sync partner through a function, read when called.
 */
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { registerStateRecoveryPartners } from '@/services/sessionAuthority/stateRecoveryService/partners';

export function connectSessionAuthority(): void {
  registerStateRecoveryPartners(() => ({ offlineSyncService }));
}
