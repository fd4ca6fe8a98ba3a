import { phoneLink } from '../node/phoneLink';
import { simulatedCamera } from '../simulated/camera';

export type * from './camera.types';

export const camera = simulatedCamera(phoneLink);
