import { useShallow } from 'zustand/react/shallow';
import { type AuthState, consentOwner, useAuthStore } from '@/store/authStore';

const sessionOwnerOf = (state: AuthState) => ({
  ...consentOwner(state),
  sessionToken: state.sessionToken,
  sessionGeneration: state.sessionGeneration,
  needsReLogin: state.needsReLogin,
});

/** Who is signed in, and under which session: whatever a screen loads is tied to these. */
export function useSessionOwner(): ReturnType<typeof sessionOwnerOf> {
  return useAuthStore(useShallow(sessionOwnerOf));
}
