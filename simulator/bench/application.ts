import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { clock } from '#platform/clock';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { BACKEND_PORT } from '@/services/offlineSync/testing/backendAddress';
import { connectServices } from '@/startup/connectServices';
import { useAuthStore } from '@/store/authStore';
import { createBackend, DEMONSTRATION } from '../backend';

export const SIGNED_IN = {
  companyId: DEMONSTRATION.company,
  workerId: DEMONSTRATION.workers.ion,
  projectId: DEMONSTRATION.sites.titan,
};

/** The application's services with a worker signed in, beside the backend that they talk to. */
export async function startApplication(): Promise<{ close(): Promise<void> }> {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-bench-'));
  const backend = await createBackend({ folder, clock, port: BACKEND_PORT });
  const link = backend.controls.createSignInLink({ workerId: SIGNED_IN.workerId });
  const { success } = await useAuthStore.getState().loginWithToken(link);
  // Only now: a sign-in would start passes of its own, and here one runs only when it is measured.
  connectServices();
  if (!success || !(await offlineSyncService.refreshNetworkStatus())) throw new Error('Nobody could be signed in');
  return {
    async close() {
      await backend.close();
      rmSync(folder, { recursive: true });
    },
  };
}
