import { useCallback, useLayoutEffect, useRef } from 'react';
import { useAuthStore } from '@/store/authStore';
import { workerPrivateSessionKey } from '@/store/signedIn';
import { useSessionOwner } from './useSessionOwner';

/**
 * Whose screen this is. `session` stays the same object from his sign-in to his sign-out. `key` names it, and is null
 * while nothing private may be shown; `isCurrent` holds while the component is shown to him, and is asked after every
 * awaited step.
 */
export function useWorkerSession() {
  const session = useSessionOwner();
  const key = useAuthStore(workerPrivateSessionKey);
  const isMounted = useRef(false);
  useLayoutEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  const isCurrent = useCallback(
    () => isMounted.current && key !== null && workerPrivateSessionKey(useAuthStore.getState()) === key,
    [key],
  );
  return { key, session, isCurrent };
}

/** Only whether it is still his. */
export const useWorkerPrivateSessionCurrent = () => useWorkerSession().isCurrent;
