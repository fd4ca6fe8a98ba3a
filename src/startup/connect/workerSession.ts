import { offlineDb } from '@/database/asyncStorageDb';
import { findOfflineV2Store } from '@/database/findLedger';
import { activityCollectionService } from '@/services/activity/activityCollectionService';
import { masterTrackingService } from '@/services/activity/masterTrackingService';
import { activityRecognitionCoreService } from '@/services/activityRecognitionCore/activityRecognitionCoreService';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { notificationFeed } from '@/services/notifications';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { attendanceRecoveryService } from '@/services/recovery';
import { readWaitingAttendance } from '@/services/workerSession/waitingAttendance';
import { registerSessionPartners } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { dismissWorkerFeedNotifications, resetBadgeCount, scheduleTokenExpiryWarning } from '@/utils/notifications';

export function connectWorkerSession(): void {
  registerSessionPartners(() => ({
    activityCollectionService,
    activityRecognitionService: activityRecognitionCoreService,
    attendanceRecoveryService,
    masterTrackingService,
    offlineSyncService,
    waitingAttendance: { of: readWaitingAttendance },
    offlineDb,
    offlineV2Store: findOfflineV2Store() ?? undefined,
    mobileConfigService,
    pontajModeService,
    notificationFeed: {
      clearAll: notificationFeed.clearAll,
      refresh: () => useNotificationStore.getState().refresh(),
    },
    workerNotifications: { dismissWorkerFeedNotifications, resetBadgeCount, scheduleTokenExpiryWarning },
  }));
}
