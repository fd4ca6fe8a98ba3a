import { useShallow } from 'zustand/react/shallow';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { CapturedSession } from '@/store/signedIn';
import { trimmedOrNull } from '@/utils/plainData';

const credentialsOf = (state: AuthState) => ({
  owner: JSON.stringify(new CapturedSession(state)),
  sessionToken: trimmedOrNull(state.sessionToken),
});

/** What a live question carries. Whose its answer is says `owner`, which stays when the token is renewed. */
export function useSessionCredentials(): ReturnType<typeof credentialsOf> {
  return useAuthStore(useShallow(credentialsOf));
}
