import { simulatedCamera } from '../simulated/camera';
import { phoneLink } from '../web/phoneLink';

export type * from './camera.types';

export const camera = simulatedCamera(phoneLink);
