import { phoneLink } from '../node/phoneLink';
import { simulatedRecognitionCore } from '../simulated/activityRecognitionCore';

export type * from './activityRecognitionCore.types';

export const activityRecognitionCore = simulatedRecognitionCore(phoneLink);
