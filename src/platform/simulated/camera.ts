import type { CameraPort } from '../camera/camera.types';
import type { PhoneLink } from './phoneLink';

export const simulatedCamera = (link: () => PhoneLink): CameraPort => ({
  takePhoto: (options) => link().services.camera.takePhoto(options),
  pickPhotos: (options) => link().services.camera.pickPhotos(options),
  takeLeftPhotos: () => link().services.camera.takeLeftPhotos(),
});
