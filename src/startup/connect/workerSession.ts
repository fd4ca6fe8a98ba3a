/*
 * Connects the worker's session to the services it needs and to those that follow the office's
 * answers. The first registration serves the session store; the second names one follower for each
 * part of an answer, such as configuration, projects or schedule. Both are functions, so stores
 * and services are looked up when they are called.
 */
import { setServerAutoMockLocationGate } from '@/config/featureFlags';
import { offlineDb } from '@/database/asyncStorageDb';
import { findOfflineV2Store } from '@/database/findLedger';
import { activityCollectionService } from '@/services/activity/activityCollectionService';
import { masterTrackingService } from '@/services/activity/masterTrackingService';
import { activityRecognitionCoreService } from '@/services/activityRecognitionCore/activityRecognitionCoreService';
import { manualAttendanceScopeCache } from '@/services/attendanceMode/manualAttendanceScopeCache';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { followOfficeWhenClosed } from '@/services/autoTracking/controller';
import { followPlan } from '@/services/autoTracking/scheduleAlarms';
import { keepHomeDashboard } from '@/services/hours/homeDashboard';
import { notificationFeed } from '@/services/notifications';
import { scheduleTokenExpiryWarning } from '@/services/notifications/systemNotices';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { attendanceRecoveryService } from '@/services/recovery';
import { keepOfficeSites } from '@/services/sites/offlineProjects';
import { registerOfficeFollowers } from '@/services/workerSession/officeAnswer';
import { readWaitingAttendance } from '@/services/workerSession/waitingAttendance';
import { registerSessionPartners } from '@/store/authStore';
import { useNotificationStore } from '@/store/notificationStore';
import { resetBadgeCount } from '@/utils/notifications';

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
      // The store's state is read at each refresh, so the call goes to the function it holds at
      // that moment.
      refresh: () => useNotificationStore.getState().refresh(),
    },
    workerNotifications: { resetBadgeCount, scheduleTokenExpiryWarning },
  }));
  registerOfficeFollowers(() => ({
    // The gate is set before the attendance mode applies the payload, and the result of that step
    // is returned to the caller.
    configuration({ config }) {
      const { autoMockLocationGateEnabled: gate } = config ?? {};
      // Only a real boolean counts. False stays false and true stays true, while a missing value
      // or a string such as "true" becomes null, which replaces whatever an earlier answer had
      // set.
      setServerAutoMockLocationGate(typeof gate === 'boolean' ? gate : null);
      return pontajModeService.applyServerPayload(config);
    },
    // The cache must be hydrated before it observes the answer. If hydration rejects, the answer
    // is not observed and the caller gets the rejection.
    manualScope: async (answer, session) => {
      await manualAttendanceScopeCache.hydrate();
      await manualAttendanceScopeCache.observe(session, answer);
    },
    projects: keepOfficeSites,
    core: followOfficeWhenClosed,
    schedule: followPlan,
    home: keepHomeDashboard,
  }));
}
