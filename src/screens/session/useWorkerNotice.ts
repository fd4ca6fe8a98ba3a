import { useCallback, useEffect, useState } from 'react';
import { useNewestTurn } from '@/hooks/useNewestTurn';
import { useWorkerSession } from '@/hooks/useWorkerSession';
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
  const { isCurrent } = useWorkerSession();
  const sessionToken = useAuthStore((session) => session.sessionToken);
  const beginLoad = useNewestTurn();
  const [loaded, setLoaded] = useState(NOTHING);

  const load = useCallback(async () => {
    if (!isCurrent() || !sessionToken) return;
    const isNewest = beginLoad();
    const show = (result: LoadedNotice) => {
      if (isCurrent() && isNewest()) setLoaded(result);
    };
    show(NOTHING);
    try {
      show({ answer: await fetchWorkerNotice(sessionToken), errorText: null });
    } catch (error) {
      const errorText = error instanceof WorkerNoticeRequestError ? error.message : failureText;
      show({ answer: null, errorText });
    }
  }, [beginLoad, failureText, isCurrent, sessionToken]);

  useEffect(() => void load(), [load]);
  return { ...loaded, load };
}
