import { deviceIdentityService } from '@/services/foundation/deviceIdentity';
import { readStoredWorkerSessionSnapshot, useAuthStore, type WorkerSessionSnapshot } from '@/store/authStore';
import { captureCompleteSession } from '@/store/signedIn';
import type { MobileAgentSession } from './runtime/transport';

function readLiveSession(): WorkerSessionSnapshot | null {
  const session = captureCompleteSession();
  const sessionGeneration = session?.sessionGeneration ?? useAuthStore.getState().user?.sessionGeneration ?? null;
  const sessionToken = session?.token();
  return session && sessionToken && sessionGeneration !== null ? { ...session, sessionToken, sessionGeneration } : null;
}

/**
 * Whole from the session store, or whole from the secure store while that has not loaded. None without a lasting device
 * id: rows stored under a passing one would never be sent. Never rejects.
 */
export async function getRelease1Session(): Promise<MobileAgentSession | null> {
  const signedIn = readLiveSession() ?? (await readStoredWorkerSessionSnapshot());
  if (!signedIn) return null;
  const deviceId = await deviceIdentityService.getLastingDeviceId().catch(() => null);
  return deviceId ? { ...signedIn, deviceId } : null;
}
