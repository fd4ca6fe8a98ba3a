/*
 * Runs in a phone process of its own, which may die at a planned write. One call prepares a
 * signed-in worker with an accepted consent, and a later one loads that stored state and takes a
 * single road away from it.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import type { StorageFault } from '@/platform/simulated/storageFault.types';
import { createAuthStore } from './auth/createAuthStore';

async function start() {
  const { useAuthStore, partners } = createAuthStore();
  // The mark goes to storage because a dead process can report nothing else to whoever looks
  // afterwards.
  partners.replace({ masterTrackingService: { destroy: () => keyValue.setItem('tracking', 'stopped') } });
  await useAuthStore.getState().loadStoredAuth();
  return useAuthStore.getState;
}

export async function prepare(link: string): Promise<string> {
  const session = await start();
  await session().loginWithToken(link);
  await session().setTrackingConsent(true, '1.0');
  return session().sessionToken!;
}

const roads = {
  signInAnother: (session: Awaited<ReturnType<typeof start>>) =>
    session().loginWithToken('link of the next worker', { takesOver: true }),
  refresh: (session) => session().refreshSession(),
  signOut: (session) => session().logout(),
  decline: (session) => session().setTrackingConsent(false, '1.0'),
  withdraw: (session) => session().clearTrackingConsent(),
} satisfies Record<string, (session: Awaited<ReturnType<typeof start>>) => Promise<unknown>>;

export type Road = keyof typeof roads;

/** Goes the road on a phone whose process dies at the planned write. */
export async function go(road: Road, death: StorageFault): Promise<void> {
  // Loading is done offline and before the fault is set, so the counted writes begin with the
  // road.
  phone.network.disconnect();
  const session = await start();
  phone.network.connect();
  phone.storage.setFaults([death]);
  await roads[road](session);
}
