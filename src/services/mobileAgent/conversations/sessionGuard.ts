/*
 * Supplies the current session or fails, and tells whether a session held earlier is still the one
 * in force.
 */
import { captureSession, hasUsableSession } from '@/store/signedIn';
import { isSameWorker } from '../owners';
import type { MobileAgentSession } from '../runtime/transport';
import { getRelease1Session } from '../session';

export const sessionChanged = () => new Error('conversation_session_changed');

function conversationMemoryAuthorityKey(): string {
  // A string, so that the state at two moments can be compared with a plain `!==`.
  return JSON.stringify([captureSession(), hasUsableSession()]);
}

export const sameSigningSession = (one: MobileAgentSession | null, other: MobileAgentSession) =>
  one !== null &&
  isSameWorker(one, other) &&
  one.deviceId === other.deviceId &&
  one.sessionToken === other.sessionToken;

export async function requireRelease1Session(): Promise<MobileAgentSession> {
  const session = await getRelease1Session();
  if (!session) throw new Error('no_session');
  return session;
}

/** Fails unless the session is still the worker's. Reading it is a wait too, during which it may end. */
export async function assertConversationMediaSession(session: MobileAgentSession): Promise<void> {
  // Taken before the wait and compared after it: a sign-out or a change of worker during the read
  // is noticed even if the session that was read still matches.
  const before = conversationMemoryAuthorityKey();
  const current = await getRelease1Session();
  const isSame = sameSigningSession(current, session) && current?.sessionGeneration === session.sessionGeneration;
  if (!isSame || before !== conversationMemoryAuthorityKey()) throw sessionChanged();
}
