/*
 * Plays the phone's part in tests that kill the application while it writes. The functions are run
 * in separate processes over one phone folder: saving offline comes first, and sending or
 * correcting finds only what was stored. The fault is set after the preparing steps, so that their
 * writes do not count towards it.
 */
import '@simulator/testing/buildSettings';
import { phone } from '@simulator/testing/phone';
import { camera } from '#platform/camera';
import { files } from '#platform/files';
import { CAPTURES, keepCapture, letGoOfStrays } from '@/services/foundation/captures';
import { useAuthStore } from '@/store/authStore';
import {
  drainWorksiteQuantities,
  listPhoneQuantities,
  resendRefusedQuantity,
  saveQuantityOnPhone,
} from './quantityRuntime';
import { pouredConcrete } from './testing';
import { worksiteQuantitiesStore } from './worksiteQuantitiesStore';

export interface Death {
  store: 'databases' | 'files';
  /**
   * Part of the statement or path whose write ends the process.
   */
  matching: string;
  /**
   * So many matching writes still succeed: with 1, the second one kills.
   */
  after: number;
}

function dieAt(death: Death | null): void {
  phone.storage.setFaults(death ? [{ ...death, operation: 'write', effect: 'die' }] : []);
}

/** Three lines with two photos each. Android then empties the cache. */
export async function saveOffline(link: string, death: Death | null) {
  // Before the disconnect, since signing in needs the backend.
  await useAuthStore.getState().loginWithToken(link);
  phone.camera.setPicked(2);
  phone.network.disconnect();
  dieAt(death);
  for (const lineCode of ['01.01', '01.02', '01.03']) {
    const photoUris = await Promise.all((await camera.pickPhotos({ quality: 0.6, limit: 5 })).map(keepCapture));
    await saveQuantityOnPhone(pouredConcrete({ lineCode, photoUris }));
    await files.remove(files.cacheDirectory()!);
  }
}

export async function send(death: Death | null) {
  // A new process holds no session in memory, only what the sign-in stored.
  await useAuthStore.getState().loadStoredAuth();
  phone.network.connect();
  await letGoOfStrays(() => worksiteQuantitiesStore.listPhotosInUse());
  dieAt(death);
  await drainWorksiteQuantities({ force: true });
  return (await listPhoneQuantities(pouredConcrete().projectId)).map(({ state }) => state);
}

/** The office has refused the oldest line. */
export async function correctRefused(death: Death) {
  await useAuthStore.getState().loadStoredAuth();
  // The list has the newest first, so reversed it begins with 01.01.
  const [refused] = (await listPhoneQuantities(pouredConcrete().projectId)).reverse();
  await worksiteQuantitiesStore.markRejected(refused!.operationKey, 'line_unknown', '');
  dieAt(death);
  await resendRefusedQuantity(refused!.operationKey, { ...refused!, lineCode: '01.04' });
}

export const listKeptPhotos = async () => files.list(files.documentsDirectory() + CAPTURES);
