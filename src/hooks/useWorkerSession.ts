import { useCallback, useLayoutEffect, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { type AuthState, useAuthStore } from '@/store/authStore';
import { CapturedSession, signInKey } from '@/store/signedIn';

const sessionOf = (state: AuthState) => new CapturedSession(state);

/**
 * Whose screen this is. `session` stays the same object from his sign-in to his sign-out. `key` names it, and is null
 * while nothing private may be shown; `isCurrent` holds while the component is shown to him, and is asked after every
 * awaited step.
 */
export function useWorkerSession() {
  const session = useAuthStore(useShallow(sessionOf));
  const key = useAuthStore(signInKey);
  const isMounted = useRef(false);
  useLayoutEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  const isCurrent = useCallback(
    () => isMounted.current && key !== null && signInKey(useAuthStore.getState()) === key,
    [key],
  );
  return { key, session, isCurrent };
}
