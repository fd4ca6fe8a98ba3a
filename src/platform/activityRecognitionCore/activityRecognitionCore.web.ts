import { simulatedRecognitionCore } from '../simulated/activityRecognitionCore';
import { phoneLink } from '../web/phoneLink';

export type * from './activityRecognitionCore.types';

export const activityRecognitionCore = simulatedRecognitionCore(phoneLink);
