import { v } from 'convex/values';
import { refusal } from '../../define';
import type { OfWorker } from '../../schema';
import type { Reader } from '../../store';
import { requireSession, type SignedIn } from '../sessions';

declare module '../../schema' {
  interface Tables {
    /** The workers for whom the office has switched the agent off. */
    agentPauses: { workerId: string };
  }
}

export const ownerOf = (worker: { _id: string; companyId: string }): OfWorker => ({
  companyId: worker.companyId,
  workerId: worker._id,
});

/** The arguments that every call of the agent carries. */
export const FROM_PHONE = { sessionToken: v.string(), deviceId: v.string() };

/** The signed-in worker, on the phone that the session belongs to. */
export function requirePhone(
  context: { db: Reader; now: number },
  { sessionToken, deviceId }: { sessionToken: string; deviceId: string },
): SignedIn {
  const signedIn = requireSession(context, sessionToken);
  if (!deviceId || (signedIn.session.deviceId ?? deviceId) !== deviceId) {
    throw refusal('session_device_mismatch', 'The session belongs to another phone');
  }
  return signedIn;
}

export const isAgentEnabled = (db: Reader, workerId: string) => db.get('agentPauses', workerId) === null;

export function requireAgentEnabled(db: Reader, workerId: string): void {
  if (!isAgentEnabled(db, workerId)) throw refusal('mobile_agent_runtime_disabled', 'The office has paused messages');
}
