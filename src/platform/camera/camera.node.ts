import { files } from '../files/files.node';
import { phoneLink } from '../node/phoneLink';
import { simulatedCamera } from '../simulated/camera';
import { withSealedPhotos } from './sealedPhotos';

export type * from './camera.types';

export const camera = withSealedPhotos(simulatedCamera(phoneLink), files);
