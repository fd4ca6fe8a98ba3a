import { camera } from '#platform/camera';
import { keyValue } from '#platform/keyValue';

const CAMERA_OPEN_FOR_KEY = '@lucrare_photo_camera_v1';

/** What is noted while the camera is open. */
interface OpenCamera {
  subject: string;
  details?: unknown;
}

interface LeftPhotos<Details> {
  uris: string[];
  /** As `takingPhotoOf` was given them. */
  details?: Details;
}

/** Says whose photo it will be: Android may end the application behind the camera, and has the photo for the next. */
export async function takingPhotoOf<Photo>(
  subject: string,
  take: () => Promise<Photo>,
  details?: unknown,
): Promise<Photo> {
  const open: OpenCamera = { subject, details };
  await keyValue.setItem(CAMERA_OPEN_FOR_KEY, JSON.stringify(open)).catch(() => undefined);
  try {
    return await take();
  } finally {
    await keyValue.removeItem(CAMERA_OPEN_FOR_KEY).catch(() => undefined);
  }
}

/** Never rejects. */
export async function photosLeftFor<Details>(subject: string): Promise<LeftPhotos<Details>> {
  try {
    const noted = await keyValue.getItem(CAMERA_OPEN_FOR_KEY);
    const open = noted ? (JSON.parse(noted) as OpenCamera) : null;
    if (open?.subject !== subject) return { uris: [] };
    await keyValue.removeItem(CAMERA_OPEN_FOR_KEY);
    return { uris: await camera.takeLeftPhotos(), details: open.details as Details };
  } catch {
    return { uris: [] };
  }
}
