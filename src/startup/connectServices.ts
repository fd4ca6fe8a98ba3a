import { offlineDb, registerOfflineDbPartners } from '@/database/asyncStorageDb';
import { findOfflineV2Store } from '@/database/findLedger';
import { keepCoreInDisplayLanguage } from '@/services/attendanceCore/displayLanguage';
import { registerAttendanceCorePartners } from '@/services/attendanceCore/partners';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { pontajModeService, registerPontajModePartners } from '@/services/attendanceMode/pontajModeService';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { notificationFeed } from '@/services/notifications';
import { offlineSyncService, registerOfflineSyncPartners } from '@/services/offlineSync/offlineSyncService';
import { sessionAuthorityResolver } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { startupIntegrityScannerService } from '@/services/sessionAuthority/startupIntegrityScannerService';
import { registerStateRecoveryPartners } from '@/services/sessionAuthority/stateRecoveryService';
import { registerTimeTrackingPartners } from '@/services/timeTracking/timeTrackingService';
import { registerSessionPartners } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import {
  dismissWorkerFeedNotifications,
  resetBadgeCount,
  scheduleTokenExpiryWarning,
  sendStorageFailureNotification,
} from '@/utils/notifications';
import { connectAttendanceRecords } from './attendanceRecords';

/**
 * Hands the application's services to one another. They need each other in circles, and so each only says what it needs
 * (its `partners.ts`) and is given it here, before anything else of the application runs.
 */
export function connectServices(): void {
  registerSessionPartners({
    offlineSyncService,
    offlineDb,
    offlineV2Store: findOfflineV2Store() ?? undefined,
    masterTrackingService: { destroy: () => seamlessTracking.disable() },
    mobileConfigService,
    pontajModeService,
    notificationFeed: {
      clearAll: notificationFeed.clearAll,
      refresh: () => useNotificationStore.getState().refresh(),
    },
    workerNotifications: { dismissWorkerFeedNotifications, resetBadgeCount, scheduleTokenExpiryWarning },
  });
  registerOfflineSyncPartners({
    offlineDb,
    mobileConfigService,
    pontajModeService,
    sessionAuthorityResolver,
    startupIntegrityScannerService,
  });
  registerAttendanceCorePartners({ loadIOSLocalRecovery: () => import('@/services/attendanceCore/iosLocalRecovery') });
  keepCoreInDisplayLanguage();
  connectAttendanceRecords();
  registerOfflineDbPartners({ sendStorageFailureNotification });
  registerPontajModePartners({ offlineSyncService });
  registerStateRecoveryPartners({ offlineSyncService });
  registerTimeTrackingPartners({ offlineSyncService });
}
