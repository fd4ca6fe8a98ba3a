/*
 * Gives time tracking its offline sync and its sensing services. The function builds a new object
 * at each call, though the services in it stay the same ones.
 */
import { activityCollectionService } from '@/services/activity/activityCollectionService';
import { activitySegmentService } from '@/services/activity/activitySegmentService';
import { calibrationDataService } from '@/services/activity/calibrationDataService';
import { sensorFusionService } from '@/services/activity/sensorFusionService';
import { activityRecognitionCoreService } from '@/services/activityRecognitionCore/activityRecognitionCoreService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { registerTimeTrackingPartners } from '@/services/timeTracking/timeTrackingService/partners';

export function connectTimeTracking(): void {
  // The five sensing services are grouped under one key, while offline sync stands beside them at
  // the top level.
  registerTimeTrackingPartners(() => ({
    offlineSyncService,
    activitySensing: {
      activityCollectionService,
      activityRecognitionCoreService,
      sensorFusionService,
      calibrationDataService,
      activitySegmentService,
    },
  }));
}
