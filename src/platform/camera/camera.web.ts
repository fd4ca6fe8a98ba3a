import { files } from '../files/files.web';
import { simulatedCamera } from '../simulated/camera';
import { phoneLink } from '../web/phoneLink';
import { withSealedPhotos } from './sealedPhotos';

export type * from './camera.types';

export const camera = withSealedPhotos(simulatedCamera(phoneLink), files);
