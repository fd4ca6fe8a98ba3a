import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { PhoneServices } from '@/platform/simulated/protocol';
import type { Permissions } from './permissions';
import type { SimulatedTime } from './time';

/** One white point. */
const PICTURE = Buffer.from(
  '/9j/4AAQSkZJRgABAQEASABIAAD/2wBDAP////////////////////////////////////////////////////////////////////////////////' +
    '//////wgALCAABAAEBAREA/8QAFBABAAAAAAAAAAAAAAAAAAAAAP/aAAgBAQABPxA=',
  'base64',
);

/** The phone's camera, which a worker uses or closes again. */
export function createCamera(folder: string, time: SimulatedTime, permissions: Permissions) {
  let isUsed = true;
  let lastPicture = 0;

  const service: PhoneServices['camera'] = {
    async takePhoto() {
      if (permissions.read('camera').status !== 'granted') throw new Error('Missing camera permission');
      if (!isUsed) return null;
      const pictures = join(folder, 'cache', 'ImagePicker');
      lastPicture += 1;
      const file = join(pictures, `${time.now()}-${lastPicture}.jpeg`);
      await mkdir(pictures, { recursive: true });
      await writeFile(file, PICTURE);
      const exif = { DateTime: new Date(time.wallClock()).toISOString() };
      return { uri: pathToFileURL(file).href, width: 1, height: 1, exif };
    },
  };
  return {
    service,
    control: {
      /** Whether the worker takes the picture that he is asked for. */
      setUsed(next: boolean) {
        isUsed = next;
      },
    },
  };
}
