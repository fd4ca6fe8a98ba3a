import { type CameraPort, camera } from '#platform/camera';
import { type PermissionName, permissions } from '#platform/permissions';
import { MAX_QUANTITY_PHOTOS } from '@/services/worksiteQuantities/quantityRules';

const QUALITY = 0.6;

const SOURCES = {
  camera: {
    permission: 'camera',
    pick: async () => (await camera.takePhoto({ quality: QUALITY }))?.uri ?? [],
    refused: 'Camera nu este permisă. Activează permisiunea pentru poze.',
    failed: 'Poza nu a putut fi făcută. Încearcă din nou.',
  },
  gallery: {
    permission: 'mediaLibrary',
    pick: (limit: number): ReturnType<CameraPort['pickPhotos']> => camera.pickPhotos({ quality: QUALITY, limit }),
    refused: 'Galeria nu este permisă. Activează permisiunea pentru poze.',
    failed: 'Pozele din galerie nu au putut fi luate. Încearcă din nou.',
  },
} satisfies Record<string, { permission: PermissionName; [part: string]: unknown }>;

export type PhotoSource = keyof typeof SOURCES;

/** Answers nothing when the worker turned back. What it warns of is to be looked up where it is shown. */
export async function pickQuantityPhotos(
  source: PhotoSource,
  held: number,
  warn: (text: string) => void,
): Promise<string[]> {
  const { permission, pick, refused, failed } = SOURCES[source];
  const free = MAX_QUANTITY_PHOTOS - held;
  if (free <= 0) return [];
  try {
    if ((await permissions.request(permission)).status === 'granted') return [await pick(free)].flat();
    warn(refused);
  } catch {
    warn(failed);
  }
  return [];
}
