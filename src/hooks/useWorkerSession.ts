import { useLayoutEffect, useMemo, useRef } from 'react';
import { useAuthStore } from '@/store/authStore';
import { captureSession, signInKey } from '@/store/signedIn';

/**
 * Whose screen this is. `key` names his sign-in, and is null while nothing private may be shown; `isCurrent` holds
 * while the component is shown to him, and is asked after every awaited step.
 */
export function useWorkerSession() {
  const key = useAuthStore(signInKey);
  const isMounted = useRef(false);
  useLayoutEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  return useMemo(() => {
    const session = captureSession();
    const isCurrent = () => isMounted.current && key !== null && signInKey(useAuthStore.getState()) === key;
    return { key, session, isCurrent };
  }, [key]);
}
