import { useShallow } from 'zustand/react/shallow';
import { type AuthState, consentOwner, useAuthStore } from '@/store/authStore';
import { trimmedOrNull } from '@/utils/plainData';

const sessionOwnerOf = (state: AuthState) => ({
  ...consentOwner(state),
  sessionToken: state.sessionToken,
  sessionGeneration: state.sessionGeneration,
  needsReLogin: state.needsReLogin,
});

/** Not so for a worker of the first versions: then the backend's client alone knows who asks. */
export const useHasToken = (): boolean => useAuthStore(({ sessionToken }) => trimmedOrNull(sessionToken) !== null);

/** Who is signed in, and under which session: whatever a screen loads is tied to these. */
export function useSessionOwner(): ReturnType<typeof sessionOwnerOf> {
  return useAuthStore(useShallow(sessionOwnerOf));
}
