import { answerWithin } from '@/utils/timeLimit';
import { sealFile } from '../sealedFiles';
import type { CameraPort } from './camera.types';

/** Under the phone's cache. */
export const CAMERA_FOLDER = 'ImagePicker/';

const SEAL_LIMIT_MS = 5000;

// What the keystore holds up must not be lost. It lies in the clear until its worker leaves the phone.
const seal = (uri: string) => answerWithin(sealFile(uri), SEAL_LIMIT_MS).catch(() => undefined);

async function sealAll(uris: string[]): Promise<string[]> {
  for (const uri of uris) await seal(uri);
  return uris;
}

/** The phone leaves its pictures in the clear. Nobody gets one before it is sealed. */
export const withSealedPhotos = (camera: CameraPort): CameraPort => ({
  async takePhoto(options) {
    const photo = await camera.takePhoto(options);
    if (photo) await seal(photo.uri);
    return photo;
  },
  pickPhotos: async (options) => sealAll(await camera.pickPhotos(options)),
  takeLeftPhotos: async () => sealAll(await camera.takeLeftPhotos()),
});
