import { registerOfflineSyncPartners } from '@/services/offlineSync/offlineSyncService';
import { attendanceRecoveryService } from '@/services/recovery';
import { registerSessionPartners } from '@/store/authStore';

export function connectRecovery(): void {
  registerOfflineSyncPartners({ attendanceRecoveryService });
  registerSessionPartners({ attendanceRecoveryService });
}
