import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { registerTimeTrackingPartners } from '@/services/timeTracking/timeTrackingService';

export function connectTimeTracking(): void {
  registerTimeTrackingPartners({ offlineSyncService });
}
