import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { Application } from './application';
import type { Keep } from './parts';
import type { Permissions } from './permissions';
import { drawPicture, PICTURE_SIZE } from './picture';
import type { SimulatedTime } from './time';

/** The phone's camera and gallery, which a worker uses or closes again. */
export function createCamera(
  keep: Keep,
  folder: string,
  time: SimulatedTime,
  permissions: Permissions,
  application: Pick<Application, 'assertLibraryIsBound' | 'below'>,
) {
  const kept = keep('camera', { isUsed: true, picked: 1, lastPicture: 0 });

  const newPicture = async (caption: string, ending = 'jpeg') => {
    const number = kept.value.lastPicture + 1;
    kept.change({ lastPicture: number });
    const pictures = join(folder, 'cache', 'ImagePicker');
    const file = join(pictures, `${time.now()}-${number}.${ending}`);
    await mkdir(pictures, { recursive: true });
    await writeFile(file, drawPicture(number, caption));
    return pathToFileURL(file).href;
  };

  let isOpen = false;
  /** While the library has one of the two open, it answers whoever asks again as if he had closed it. */
  async function open<Pictures>(take: () => Promise<Pictures>, none: Pictures): Promise<Pictures> {
    if (isOpen) return none;
    isOpen = true;
    return application.below(take).finally(() => {
      isOpen = false;
    });
  }

  const service: PhoneServices['camera'] = {
    async takePhoto({ side = 'back', exif }) {
      if (permissions.read('camera').status !== 'granted') throw new Error('Missing camera permission');
      application.assertLibraryIsBound();
      const uri = await open(async () => (kept.value.isUsed ? newPicture(`${side} camera`) : null), null);
      if (!uri) return null;
      return {
        uri,
        ...PICTURE_SIZE,
        mimeType: 'image/jpeg',
        exif: exif ? { DateTime: new Date(time.wallClock()).toISOString() } : null,
      };
    },
    async pickPhotos({ limit }) {
      application.assertLibraryIsBound();
      const length = Math.min(limit, kept.value.picked);
      // They are WebP: the library saves them as JPEG, and keeps their ending.
      return open(() => Promise.all(Array.from({ length }, () => newPicture('gallery', 'webp'))), []);
    },
  };
  return {
    service,
    control: {
      state: () => kept.value,
      /** Whether the worker takes the picture that he is asked for. */
      setUsed: (isUsed: boolean) => kept.change({ isUsed }),
      /** How many pictures he picks in the gallery; with none he closes it. */
      setPicked: (picked: number) => kept.change({ picked }),
      /** He takes his picture although Android has ended the application behind the camera: nobody hears of it. */
      async leavePicture(): Promise<void> {
        await newPicture('back camera');
      },
    },
  };
}
