/*
 * Gets new photos from the camera or the gallery, asking for no more than the free places, and
 * turns a platform failure into a warning and an empty list.
 */
import { camera } from '#platform/camera';
import { permissions } from '#platform/permissions';
import { MAX_QUANTITY_PHOTOS } from '@/services/worksiteQuantities/quantityRules';

const QUALITY = 0.6;

export type PhotoSource = 'camera' | 'gallery';

const FAILED: Readonly<Record<PhotoSource, string>> = {
  camera: 'Poza nu a putut fi făcută. Încearcă din nou.',
  gallery: 'Pozele din galerie nu au putut fi luate. Încearcă din nou.',
};

/** Answers nothing when the worker turned back. What it warns of is to be looked up where it is shown. */
export async function pickQuantityPhotos(
  source: PhotoSource,
  held: number,
  warn: (text: string) => void,
): Promise<string[]> {
  const free = MAX_QUANTITY_PHOTOS - held;
  if (free <= 0) return [];
  try {
    // The await matters: a promise returned without it would reject outside this try, and the
    // gallery warning would not be given.
    if (source === 'gallery') return await camera.pickPhotos({ quality: QUALITY, limit: free });
    if ((await permissions.request('camera')).status === 'granted') {
      const photo = await camera.takePhoto({ quality: QUALITY });
      return photo ? [photo.uri] : [];
    }
    warn('Camera nu este permisă. Activează permisiunea pentru poze.');
  } catch {
    warn(FAILED[source]);
  }
  return [];
}
