import { camera } from '#platform/camera';
import { keyValue } from '#platform/keyValue';

const CAMERA_OPEN_FOR_KEY = '@lucrare_photo_camera_v1';

interface LeftPhotos<Details> {
  uris: string[];
  /** As `takingPhotoOf` was given them. */
  details?: Details;
}

/**
 * Says whose photo it will be: Android may end the application behind the camera, and has the photo for the next. The
 * subject is one line. Earlier versions noted it alone, and an update may be what starts next.
 */
export async function takingPhotoOf<Photo>(
  subject: string,
  take: () => Promise<Photo>,
  details?: unknown,
): Promise<Photo> {
  const note = [subject, JSON.stringify(details)].join('\n');
  await keyValue.setItem(CAMERA_OPEN_FOR_KEY, note).catch(() => undefined);
  try {
    return await take();
  } finally {
    await keyValue.removeItem(CAMERA_OPEN_FOR_KEY).catch(() => undefined);
  }
}

/** Never rejects. */
export async function photosLeftFor<Details>(subject: string): Promise<LeftPhotos<Details>> {
  try {
    const [noted, details] = (await keyValue.getItem(CAMERA_OPEN_FOR_KEY))?.split('\n') ?? [];
    if (noted !== subject) return { uris: [] };
    await keyValue.removeItem(CAMERA_OPEN_FOR_KEY);
    return { uris: await camera.takeLeftPhotos(), details: details ? (JSON.parse(details) as Details) : undefined };
  } catch {
    return { uris: [] };
  }
}
