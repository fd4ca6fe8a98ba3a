import { registerOfflineDbPartners } from '@/database/asyncStorageDb/partners';
import { activitySegmentService } from '@/services/activity/activitySegmentService';
import { sendStorageFailureNotification } from '@/utils/notifications';

export function connectOfflineDb(): void {
  registerOfflineDbPartners(() => ({ sendStorageFailureNotification, activitySegmentService }));
}
