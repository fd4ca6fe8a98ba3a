import { consentOwner, useAuthStore } from '@/store/authStore';

/** Changes with every sign-in. As a component's key it lets nobody see what was read for the worker before him. */
export const useOwnerKey = () =>
  useAuthStore((session) => JSON.stringify([consentOwner(session), session.sessionToken, session.isAuthenticated]));
