import { requireOptionalNativeModule } from 'expo';
import type { ActivityRecognitionCorePort, ActivityRecognitionNativeModule } from './activityRecognitionCore.types';

export type * from './activityRecognitionCore.types';

export const activityRecognitionCore: ActivityRecognitionCorePort = {
  module: () => requireOptionalNativeModule<ActivityRecognitionNativeModule>('ActivityRecognitionCoreModule'),
};
