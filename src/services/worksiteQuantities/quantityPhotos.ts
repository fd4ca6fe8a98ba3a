import { files } from '#platform/files';
import { callNow } from '@/services/foundation/callNow';
import { uploadPhoto } from '@/services/foundation/photoUpload';
import { hasRoomFor, MAX_MEDIA_BYTES } from '@/services/mobileAgent/media/limits';
import { requireSessionOf } from './chiefCalls';
import type { QuantityScope } from './worksiteQuantitiesStore';

/** Under the phone's documents. */
export const QUANTITY_PHOTOS = 'worksite-quantities-v1/';
const MIME_TYPES: Readonly<Record<string, string>> = { png: 'image/png', heic: 'image/heic', webp: 'image/webp' };

function extensionOf(uri: string): string | undefined {
  return /\.([a-z0-9]{1,4})$/.exec(uri.split('?')[0]!.toLowerCase())?.[1];
}

/** Or else it is another quantity's. */
export const isPicked = (uri: string) => !uri.includes(`/${QUANTITY_PHOTOS}`);

/** Copies what was picked out of the cache, which Android empties when it likes. All of the photos, or none. */
export async function keepQuantityPhotos(photoUris: readonly string[], operationKey: string): Promise<string[]> {
  const documents = files.documentsDirectory();
  if (!documents) throw new Error('quantity_photo_folder_unavailable');
  const hasRoom = await hasRoomFor(photoUris.length * MAX_MEDIA_BYTES.photo, () => files.availableBytes());
  if (!hasRoom) throw new Error('quantity_photo_room_reserved');
  const folder = documents + QUANTITY_PHOTOS;
  const name = operationKey.replace(/[^A-Za-z0-9_-]/g, '_').slice(0, 120);
  const copies: string[] = [];
  try {
    await files.makeDirectory(folder);
    for (const [index, uri] of photoUris.entries()) {
      const copy = `${folder}${name}-${index}.${extensionOf(uri) ?? 'jpg'}`;
      copies.push(copy);
      await files.remove(copy);
      await files.copy(uri, copy);
    }
    return copies;
  } catch (error) {
    await removeQuantityPhotos(copies);
    throw error;
  }
}

/** Removes the copies that no quantity knows: a kill leaves them, and a full phone records no attendance. */
export async function removeStrayQuantityPhotos(known: readonly string[]): Promise<void> {
  const folder = files.documentsDirectory() + QUANTITY_PHOTOS;
  // By their names: an update of the application may write the same folder in another way.
  const knownNames = new Set(known.map((uri) => uri.slice(uri.lastIndexOf('/') + 1)));
  const strays = (await files.list(folder)).filter((name) => !knownNames.has(name));
  await removeQuantityPhotos(strays.map((name) => folder + name));
}

/** Never rejects. */
export async function removeQuantityPhotos(uris: readonly string[]): Promise<void> {
  await Promise.all(uris.map((uri) => files.remove(uri).catch(() => undefined)));
}

/** Answers the backend's storage id. */
export async function uploadQuantityPhoto(scope: QuantityScope, projectId: string, uri: string): Promise<string> {
  const uploadUrl = await callNow<string>(
    requireSessionOf(scope),
    'worksiteQuantitiesSession:generatePhotoUploadUrlForSession',
    { projectId },
  );
  requireSessionOf(scope);
  const mimeType = MIME_TYPES[extensionOf(uri) ?? ''] ?? 'image/jpeg';
  return uploadPhoto({ uploadUrl, photo: uri, mimeType, errorPrefix: 'quantity_photo' });
}
