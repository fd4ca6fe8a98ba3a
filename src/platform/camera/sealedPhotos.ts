import { answerWithin } from '@/utils/timeLimit';
import type { FilesPort } from '../files/files.types';
import { isSealed, sealFile, sealFolder } from '../sealedFiles';
import type { CameraPort, PhoneCamera } from './camera.types';

/** Under the phone's cache. */
export const CAMERA_FOLDER = 'ImagePicker/';

const SEAL_LIMIT_MS = 5000;

// What the keystore holds up must not be lost. It lies in the clear until its worker leaves the phone.
const seal = (uri: string) => answerWithin(sealFile(uri), SEAL_LIMIT_MS).catch(() => undefined);

async function sealAll(uris: string[]): Promise<string[]> {
  for (const uri of uris) await seal(uri);
  return uris;
}

/** The gallery's pictures come as JPEG, unless they are PNG: their ending may still be that of before. */
async function nameByContent(uri: string, files: FilesPort): Promise<string> {
  if (/\.(png|jpe?g)$/i.test(uri)) return uri;
  const jpeg = uri.replace(/\.\w+$/, '.jpeg');
  await files.move(uri, jpeg);
  return jpeg;
}

/**
 * The phone leaves its pictures in the clear. Nobody gets one before it is sealed: so one that is not was taken for a
 * process that Android has ended. An empty file is that of a camera which the worker closed.
 */
export function withSealedPhotos(camera: PhoneCamera, files: FilesPort): CameraPort {
  const folder = () => files.cacheDirectory() + CAMERA_FOLDER;
  // A picture that nobody has asked for belongs to no later one.
  const forgetLeft = () => answerWithin(sealFolder(folder()), SEAL_LIMIT_MS);
  /** Requests that are not answered yet: the worker may be on another screen before their pictures are sealed. */
  let awaited = 0;
  async function ask<Pictures>(get: () => Promise<Pictures>): Promise<Pictures> {
    awaited += 1;
    try {
      await forgetLeft();
      return await get();
    } finally {
      awaited -= 1;
    }
  }
  return {
    takePhoto: (options) =>
      ask(async () => {
        const photo = await camera.takePhoto(options);
        if (photo) await seal(photo.uri);
        return photo;
      }),
    pickPhotos: (options) =>
      ask(async () => {
        const picked = await camera.pickPhotos(options);
        return sealAll(await Promise.all(picked.map((uri) => nameByContent(uri, files))));
      }),
    async takeLeftPhotos() {
      if (awaited > 0) return [];
      const left: string[] = [];
      for (const name of await files.list(folder()).catch(() => [])) {
        const uri = folder() + name;
        if ((await files.size(uri)) > 0 && !(await isSealed(uri))) left.push(uri);
      }
      return sealAll(left);
    },
  };
}
