import { camera } from '#platform/camera';
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { Listeners } from '@/utils/listeners';

/** Under the phone's documents. Named after those that lay there first: phones in use have them. */
export const CAPTURES = 'worksite-quantities-v1/';

/** What he is told of one that has vanished all the same. */
export const PHOTO_GONE = 'O poză nu mai e pe telefon. Scoate-o sau fă alta.';

/** Of this process: it still knows what they are for. */
const fresh = new Set<string>();

export const isKept = (uri: string) => uri.includes(`/${CAPTURES}`);

/**
 * What camera, gallery or microphone has made lies in the cache, which Android empties when it likes: here it leaves it,
 * and stays until `letGo`. Answers where it lies now. Never rejects.
 */
export async function keepCapture(uri: string): Promise<string> {
  if (isKept(uri)) return uri;
  const folder = files.documentsDirectory() + CAPTURES;
  const name = uri.slice(uri.lastIndexOf('/') + 1);
  fresh.add(name);
  try {
    await files.makeDirectory(folder);
    await files.move(uri, folder + name);
    return folder + name;
  } catch {
    // Who asks again may still name it as it lay before.
    return (await files.exists(folder + name).catch(() => false)) ? folder + name : uri;
  }
}

/** Once the row that needs them is stored or the server has them, or at his word. Never rejects. */
export async function letGo(...uris: string[]): Promise<void> {
  await Promise.all(uris.map((uri) => files.remove(uri).catch(() => undefined)));
}

/**
 * Lets go of what a kill has left, and no form or row names. Those of rows are asked for last: what a form hands in is in a
 * row before the form is emptied.
 */
export async function letGoOfStrays(namedInRows: () => Promise<string[]>): Promise<void> {
  const folder = files.documentsDirectory() + CAPTURES;
  const left = (await files.list(folder)).filter((name) => !fresh.has(name));
  if (left.length === 0) return;
  const forms = (await keyValue.getAllKeys()).filter((key) => key.includes('_draft_v1:'));
  const texts = await Promise.all(forms.map((key) => keyValue.getItem(key)));
  // By their names: an update of the application may write the same folder in another way.
  const known = [...texts, ...(await namedInRows())].join();
  await letGo(...left.filter((name) => !known.includes(name)).map((name) => folder + name));
}

const CAMERA_OPEN_FOR_KEY = '@lucrare_photo_camera_v1';

/** Told when the camera opens for a photo, perhaps with a page that takes it up, and when it has answered. */
export const cameraWatch = new Listeners<[isOpen: boolean, page?: string]>();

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
  page?: string,
): Promise<Photo> {
  const note = [subject, JSON.stringify(details)].join('\n');
  await keyValue.setItem(CAMERA_OPEN_FOR_KEY, note).catch(() => undefined);
  cameraWatch.tell(true, page);
  try {
    return await take();
  } finally {
    cameraWatch.tell(false);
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
