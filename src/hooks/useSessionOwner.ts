import { useShallow } from 'zustand/react/shallow';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { CapturedSession } from '@/store/signedIn';
import { trimmedOrNull } from '@/utils/plainData';

const sessionOf = (state: AuthState) => new CapturedSession(state);
const tokenOf = ({ sessionToken }: AuthState) => trimmedOrNull(sessionToken);

/** Who is signed in: the same object from his sign-in to his sign-out. */
export const useSessionOwner = (): CapturedSession => useAuthStore(useShallow(sessionOf));

/** Only for what follows the server under each new token; whose an answer is, `useSessionOwner` says. */
export const useSessionToken = (): string | null => useAuthStore(tokenOf);

/** Not so for a worker of the first versions: then the backend's client alone knows who asks. */
export const useHasToken = (): boolean => useAuthStore((state) => tokenOf(state) !== null);
