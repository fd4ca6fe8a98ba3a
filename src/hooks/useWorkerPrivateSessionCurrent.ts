import { useCallback, useLayoutEffect, useRef, useState } from 'react';
import { useAuthStore } from '@/store/authStore';
import { workerPrivateSessionKey } from '@/store/privateSession';

const presentKey = () => workerPrivateSessionKey(useAuthStore.getState());

/**
 * Answers a check that holds while the screen is shown under the session it opened with. To be asked after every
 * awaited step: what began for one worker must never reach the next one's screen.
 */
export function useWorkerPrivateSessionCurrent(): () => boolean {
  const [openedWith] = useState(presentKey);
  const isMounted = useRef(false);
  useLayoutEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  return useCallback(() => isMounted.current && openedWith !== null && presentKey() === openedWith, [openedWith]);
}
