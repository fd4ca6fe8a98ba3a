/*
 * Hands the taking and picking of photos to the phone's camera service and returns its answers.
 */
import type { PhoneCamera } from '../camera/camera.types';
import type { PhoneLink } from './phoneLink';

export const simulatedCamera = (link: () => PhoneLink): PhoneCamera => ({
  takePhoto: (options) => link().services.camera.takePhoto(options),
  pickPhotos: (options) => link().services.camera.pickPhotos(options),
});
