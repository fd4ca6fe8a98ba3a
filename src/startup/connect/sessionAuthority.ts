import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { registerStateRecoveryPartners } from '@/services/sessionAuthority/stateRecoveryService';

export function connectSessionAuthority(): void {
  registerStateRecoveryPartners({ offlineSyncService });
}
