/*
 * Hands the recovery services to offline sync and to the session store as plain objects, not
 * through a function.
 */
import { registerOfflineSyncPartners } from '@/services/offlineSync/offlineSyncService';
import { attendanceRecoveryService, localRecoveryBackupService } from '@/services/recovery';
import { registerSessionPartners } from '@/store/authStore';

export function connectRecovery(): void {
  registerOfflineSyncPartners({ attendanceRecoveryService, localRecoveryBackupService });
  registerSessionPartners({ attendanceRecoveryService });
}
