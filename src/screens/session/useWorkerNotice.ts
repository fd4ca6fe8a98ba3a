import { useCallback, useEffect, useRef, useState } from 'react';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerPrivateSessionCurrent';
import {
  fetchWorkerNotice,
  type WorkerNoticeAnswer,
  WorkerNoticeRequestError,
} from '@/services/workerSession/workerNoticeClient';
import { useAuthStore } from '@/store/authStore';

interface LoadedNotice {
  answer: WorkerNoticeAnswer | null;
  /** Why there is no answer; to be looked up when it is shown. */
  errorText: string | null;
}

const NOTHING: LoadedNotice = { answer: null, errorText: null };

/** The firm's notice and what the worker answered to it, fresh from the server. */
export function useWorkerNotice(failureText: string): LoadedNotice & { load: () => Promise<void> } {
  const isCurrent = useWorkerPrivateSessionCurrent();
  const sessionToken = useAuthStore((session) => session.sessionToken);
  const newestLoad = useRef(0);
  const [loaded, setLoaded] = useState(NOTHING);

  const load = useCallback(async () => {
    if (!isCurrent() || !sessionToken) return;
    newestLoad.current += 1;
    const thisLoad = newestLoad.current;
    const show = (result: LoadedNotice) => {
      if (isCurrent() && newestLoad.current === thisLoad) setLoaded(result);
    };
    show(NOTHING);
    try {
      show({ answer: await fetchWorkerNotice(sessionToken), errorText: null });
    } catch (error) {
      const errorText = error instanceof WorkerNoticeRequestError ? error.message : failureText;
      show({ answer: null, errorText });
    }
  }, [failureText, isCurrent, sessionToken]);

  useEffect(() => {
    void load();
    return () => {
      newestLoad.current += 1;
    };
  }, [load]);
  return { ...loaded, load };
}
