/*
 * Gives the offline database its storage failure notice and the activity segment service, both
 * through a function.
 */
import { registerOfflineDbPartners } from '@/database/asyncStorageDb/partners';
import { activitySegmentService } from '@/services/activity/activitySegmentService';
import { sendStorageFailureNotification } from '@/services/notifications/systemNotices';

export function connectOfflineDb(): void {
  registerOfflineDbPartners(() => ({ sendStorageFailureNotification, activitySegmentService }));
}
