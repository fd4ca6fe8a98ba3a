import { registerOfflineDbPartners } from '@/database/asyncStorageDb';
import { activityCollectionService } from '@/services/activity/activityCollectionService';
import { activitySegmentService } from '@/services/activity/activitySegmentService';
import { calibrationDataService } from '@/services/activity/calibrationDataService';
import { masterTrackingService } from '@/services/activity/masterTrackingService';
import { sensorFusionService } from '@/services/activity/sensorFusionService';
import { activityRecognitionCoreService } from '@/services/activityRecognitionCore/activityRecognitionCoreService';
import { activityRecognitionCoreModule } from '@/services/activityRecognitionCore/module';
import { registerWatchedSensing } from '@/services/autoTracking/watchdogService';
import { registerOfflineSyncPartners } from '@/services/offlineSync/partners';
import { registerTimeTrackingPartners } from '@/services/timeTracking/timeTrackingService';
import { registerSessionPartners } from '@/store/authStore';

export function connectActivity(): void {
  registerTimeTrackingPartners({
    activitySensing: {
      activityCollectionService,
      activityRecognitionCoreService,
      sensorFusionService,
      calibrationDataService,
      activitySegmentService,
    },
  });
  registerOfflineDbPartners({ activitySegmentService });
  registerOfflineSyncPartners({ activityCollectionService, activityRecognitionCoreModule, calibrationDataService });
  registerSessionPartners({
    masterTrackingService,
    activityCollectionService,
    activityRecognitionService: activityRecognitionCoreService,
  });
  registerWatchedSensing({ masterTrackingService, activityCollectionService, sensorFusionService });
}
