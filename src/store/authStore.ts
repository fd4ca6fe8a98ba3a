import { create } from 'zustand';
import { INITIAL_AUTH_FIELDS } from './auth/initialState';
import { consentOwner, isCompleteOwner, isSameOwner } from './auth/owner';
import { type SessionOwnerListener, SessionPartnerRegistry, type SessionPartners } from './auth/partners';
import type { AuthState } from './auth/types';

export { type CompleteSessionOwner, consentOwner, isCompleteOwner, isSameOwner, type SessionOwner } from './auth/owner';
export type * from './auth/partners';
export type * from './auth/types';

const partners = new SessionPartnerRegistry();

/** Who is signed in on this phone. */
export const useAuthStore = create<AuthState>()(() => ({ ...INITIAL_AUTH_FIELDS }) as AuthState);

/** Lets a service take part in sign-in, consent and sign-out; to be called when the service is created. */
export function registerSessionPartners(services: Partial<SessionPartners>): void {
  partners.register(services);
}

/**
 * Tells of every change of the worker, at the moment of the change: whoever keeps something of one worker in memory
 * drops it here, before anybody can read it as the next worker's. Answers its stop.
 */
export function onSessionOwnerChange(listener: SessionOwnerListener): () => void {
  const ownerOf = (state: AuthState) => {
    const owner = consentOwner(state);
    return state.isAuthenticated && isCompleteOwner(owner) ? owner : null;
  };
  return useAuthStore.subscribe((state, earlier) => {
    const [now, before] = [ownerOf(state), ownerOf(earlier)];
    if ((now || before) && !isSameOwner(now, before)) listener(now, before);
  });
}
