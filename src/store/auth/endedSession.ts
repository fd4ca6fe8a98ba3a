import { keyValue } from '#platform/keyValue';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';
import { getStoredSessionGeneration } from './credentials';
import { type CompleteSessionOwner, consentOwner, isCompleteOwner } from './owner';
import type { AuthFields } from './types';

const KEY = '@ended_session_v1';

/** To be called while the credentials are still there. */
export async function noteEndedSession({ companyId, workerId }: CompleteSessionOwner): Promise<void> {
  const sessionGeneration = await getStoredSessionGeneration();
  await keyValue.setItem(KEY, JSON.stringify({ companyId, workerId, sessionGeneration }));
}

/** Whose session has ended last, by whomever, until the next sign-in on this phone: he may still be at work. */
export async function readEndedSession(state: AuthFields): Promise<CompleteSessionOwner | null> {
  if (state.isAuthenticated) {
    const held = consentOwner(state);
    return state.needsReLogin && isCompleteOwner(held) ? held : null;
  }
  const text = await keyValue.getItem(KEY);
  const noted: unknown = attempt(() => JSON.parse(text ?? 'null'));
  if (!isRecord(noted) || !isCompleteOwner(noted)) return null;
  const isLatest = noted.sessionGeneration === (await getStoredSessionGeneration());
  return isLatest ? { companyId: noted.companyId, workerId: noted.workerId } : null;
}
