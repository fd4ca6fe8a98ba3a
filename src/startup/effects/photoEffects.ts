import { files } from '#platform/files';
import { mobileAgentV1Store } from '@/database/mobileAgentV1';
import { CAMERA_FOLDER } from '@/platform/camera/sealedPhotos';
import { sealFolder } from '@/platform/sealedFiles';
import { CAPTURES, letGoOfStrays } from '@/services/foundation/captures';
import { listBegunCaptures } from '@/services/mobileAgent/media/begunCaptures';
import { worksiteQuantitiesStore } from '@/services/worksiteQuantities/worksiteQuantitiesStore';
import { onSessionOwnerChange } from '@/store/authStore';
import type { StartupEffect } from './runner';

async function sealPhotos(): Promise<void> {
  await sealFolder(files.cacheDirectory() + CAMERA_FOLDER);
  await sealFolder(files.documentsDirectory() + CAPTURES);
}

async function namedInRows(): Promise<string[]> {
  const begun = await listBegunCaptures(mobileAgentV1Store);
  return [...begun.map(({ sourceUri }) => sourceUri), ...(await worksiteQuantitiesStore.listPhotosInUse())];
}

/**
 * What an earlier version, a kill behind the camera or a silent keystore has left in the clear. Not before its worker has
 * gone: the camera may still have a picture for him, and would not know it sealed.
 */
export const sealPhotosLeft: StartupEffect = {
  name: 'photos_left_in_the_clear',
  watches: ({ session }) => [session.isLoading],
  start({ session }) {
    if (session.isLoading) return undefined;
    const tidied = letGoOfStrays(namedInRows).catch(() => undefined);
    if (!session.isAuthenticated) void tidied.then(sealPhotos);
    return onSessionOwnerChange((_, before) => before && void sealPhotos());
  },
};
