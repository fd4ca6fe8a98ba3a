import { deviceIdentityService } from '@/services/foundation/deviceIdentity';
import { type CapturedSession, captureCompleteSession } from '@/store/signedIn';
import { waitForStoredSession } from '@/store/storedSession';
import { demand } from '@/utils/importValues';
import type { MobileAgentSession } from './runtime/transport';

/** None without a lasting device id: rows stored under a passing one would never be sent. Never rejects. */
export async function getRelease1Session(): Promise<MobileAgentSession | null> {
  await waitForStoredSession();
  const session = captureCompleteSession();
  const sessionGeneration = session?.sessionGeneration ?? null;
  const deviceId = session && (await deviceIdentityService.getLastingDeviceId().catch(() => null));
  return sessionGeneration !== null && deviceId ? Object.assign(session!, { sessionGeneration, deviceId }) : null;
}

export async function requireRelease1Session(): Promise<MobileAgentSession> {
  const session = await getRelease1Session();
  if (!session) throw new Error('no_session');
  return session;
}

/** To be asked after each wait. */
export const checkCurrent = (session: CapturedSession) => demand(session.isCurrent(), 'conversation_session_changed');
