import type { AuthState } from '@/store/authStore';

/** Whoever can go on with the session that the phone holds: many open the application by an old link. */
export function signedInUser({ isAuthenticated, needsReLogin, user }: AuthState): AuthState['user'] {
  return isAuthenticated && !needsReLogin ? user : null;
}
