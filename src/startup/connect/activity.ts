/*
 * Gives the watchdog the three sensing services it works with. They sit inside a function, so they
 * are read when it is called.
 */
import { activityCollectionService } from '@/services/activity/activityCollectionService';
import { masterTrackingService } from '@/services/activity/masterTrackingService';
import { sensorFusionService } from '@/services/activity/sensorFusionService';
import { registerWatchedSensing } from '@/services/autoTracking/watchdogService';

export function connectActivity(): void {
  registerWatchedSensing(() => ({ masterTrackingService, activityCollectionService, sensorFusionService }));
}
