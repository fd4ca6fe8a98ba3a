import { secureStore } from '#platform/secureStore';
import { singleFlight } from '@/utils/async';
import { attempt } from '@/utils/attempt';
import { LegacyTenantScopeHold } from './hold';
import { isSameSession, readStoredSignIn } from './storedSignIn';
import { isIdentity } from './texts';

const OWNER_KEY = 'offline_v2_legacy_owner_v1';

export interface LegacyOwner {
  workerId: string;
  companyId: string;
}

/**
 * Notes who was signed in before sign-ins were counted: the rows of that time name no company. To be awaited before every
 * change of the stored sign-in; the record is written once and stays.
 */
export const captureLegacyOwnerBeforeAuthChange = singleFlight(async (): Promise<void> => {
  if (await secureStore.getItem(OWNER_KEY)) return;
  if ((await secureStore.getItem('session_generation')) !== null) return;
  const signIn = await readStoredSignIn();
  if (!signIn || signIn.sessionGeneration !== null) return;
  if (!isSameSession(signIn, await readStoredSignIn())) throw new LegacyTenantScopeHold('legacy_scope_auth_changed');
  if (await secureStore.getItem(OWNER_KEY)) return;
  const { workerId, companyId } = signIn;
  await secureStore.setItem(OWNER_KEY, JSON.stringify({ version: 1, workerId, companyId }));
});

export async function readLegacyOwner(): Promise<LegacyOwner | null> {
  await captureLegacyOwnerBeforeAuthChange();
  const text = await secureStore.getItem(OWNER_KEY);
  const record = attempt(() => JSON.parse(text ?? 'null')) as Record<string, unknown> | null | undefined;
  if (record?.version !== 1 || !isIdentity(record.workerId) || !isIdentity(record.companyId)) return null;
  return { workerId: record.workerId, companyId: record.companyId };
}
