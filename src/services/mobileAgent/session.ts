import { deviceIdentityService } from '@/services/foundation/deviceIdentity';
import { readStoredWorkerSessionSnapshot, useAuthStore, type WorkerSessionSnapshot } from '@/store/authStore';
import { finiteOrNull } from '@/utils/plainData';
import type { MobileAgentSession } from './runtime/transport';

function readLiveSession(): WorkerSessionSnapshot | null {
  const state = useAuthStore.getState();
  const { sessionToken, user } = state;
  const workerId = state.workerId || user?.workerId;
  const generation = finiteOrNull(state.sessionGeneration ?? user?.sessionGeneration);
  if (!sessionToken || !user?.companyId || !workerId || generation === null) return null;
  return { sessionToken, companyId: user.companyId, workerId, sessionGeneration: Math.trunc(generation) };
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
