import { captureSession, hasUsableSession, isSignedIn } from '@/store/signedIn';
import { demand } from '@/utils/importValues';
import { sameSigningSession } from '../conversations/sessionGuard';
import type { MobileAgentSession } from '../runtime/transport';
import { getRelease1Session } from '../session';
import type { Guard } from './types';

const SESSION_CHANGED = 'document_confirmation_session_changed';

export function demandSameSigningSession(current: MobileAgentSession | null, expected: MobileAgentSession): void {
  demand(sameSigningSession(current, expected), SESSION_CHANGED);
}

export async function assertSigningSession(session: MobileAgentSession): Promise<void> {
  demandSameSigningSession(await getRelease1Session(), session);
}

/** Also ends, with the code, when whoever asked has gone. */
export const guardOfRequest =
  (session: MobileAgentSession, isCurrent: (() => boolean) | undefined, code: string): Guard =>
  async () => {
    await assertSigningSession(session);
    demand(!isCurrent || isCurrent(), code);
  };

/** Where no server is asked, the phone alone must make sure that the worker is still signed in. */
export async function assertSignedIn(session: MobileAgentSession): Promise<void> {
  const current = await getRelease1Session();
  demandSameSigningSession(current, session);
  const isSame =
    current?.sessionGeneration === session.sessionGeneration &&
    captureSession().token() === session.sessionToken &&
    isSignedIn(session);
  demand(isSame && hasUsableSession(), SESSION_CHANGED);
}
