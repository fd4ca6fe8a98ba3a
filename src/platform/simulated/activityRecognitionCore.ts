/*
 * Looks at the phone's state on each `module()` call, so a changed flag counts from the next call.
 */
import type { ActivityRecognitionCorePort } from '../activityRecognitionCore/activityRecognitionCore.types';
import type { PhoneLink } from './phoneLink';

export const simulatedRecognitionCore = (link: () => PhoneLink): ActivityRecognitionCorePort => ({
  module: () => (link().state.hasActivityRecognitionCore ? link().services.activityRecognitionCore : null),
});
