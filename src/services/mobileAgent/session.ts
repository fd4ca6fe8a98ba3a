import type { MobileAgentScope } from '@/database/mobileAgentV1';
import { deviceIdentityService } from '@/services/foundation/deviceIdentity';
import { type CapturedSession, captureCompleteSession, captureSession, isSameSignIn } from '@/store/signedIn';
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

/** The same worker's time on the same phone, however often the server has renewed his token. */
export const sameSigningSession = (one: MobileAgentScope | null | undefined, other: MobileAgentScope): boolean =>
  isSameSignIn(one, other) && one?.deviceId === other.deviceId;

/** Another one for each sign-in: what a screen remembers under it is one worker's. */
export const conversationMemoryAuthorityKey = (): string => JSON.stringify(captureSession());

/** To be asked after each wait. */
export const checkCurrent = (session: CapturedSession) => demand(session.isCurrent(), 'conversation_session_changed');
