import { offlineDb, registerOfflineDbPartners } from '../database/asyncStorageDb';
import { connectAttendanceRecords } from '../services/attendanceRecords';
import { mobileConfigService } from '../services/mobileConfigService';
import { notificationFeed } from '../services/notifications';
import { findOfflineV2Store } from '../services/offlineSync/partners';
import { offlineSyncService, registerOfflineSyncPartners } from '../services/offlineSyncService';
import { pontajModeService, registerPontajModePartners } from '../services/pontajModeService';
import { seamlessTracking } from '../services/seamlessTimeTracking';
import { sessionAuthorityResolver } from '../services/sessionAuthorityResolver';
import { startupIntegrityScannerService } from '../services/startupIntegrityScannerService';
import { registerStateRecoveryPartners } from '../services/stateRecoveryService';
import { registerTimeTrackingPartners } from '../services/timeTrackingService';
import { registerSessionPartners } from '../store/authStore';
import { useNotificationStore } from '../store/notificationStore';
import {
  dismissWorkerFeedNotifications,
  resetBadgeCount,
  scheduleTokenExpiryWarning,
  sendStorageFailureNotification,
} from '../utils/notifications';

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
  connectAttendanceRecords();
  registerOfflineDbPartners({ sendStorageFailureNotification });
  registerPontajModePartners({ offlineSyncService });
  registerStateRecoveryPartners({ offlineSyncService });
  registerTimeTrackingPartners({ offlineSyncService });
}
