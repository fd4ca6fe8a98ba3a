import { findActivitySensing } from '@/services/timeTracking/timeTrackingService/partners';
import { attempt } from '@/utils/attempt';

/** Passes what the motion sensors see on to the record of the visit. */
export class ClassificationForwarding {
  private end: (() => void) | null = null;

  readonly start = (): void => {
    this.stop();
    const sensing = findActivitySensing();
    if (!sensing) return;
    this.end = sensing.sensorFusionService.onClassification(({ activity, confidence, intensity }) => {
      sensing.activityCollectionService.updateClassification(activity, confidence, intensity);
    });
  };

  readonly stop = (): void => {
    attempt(() => this.end?.());
    this.end = null;
  };
}
