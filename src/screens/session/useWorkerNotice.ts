/*
 * Fetches the worker's notice with the token of the current session and holds either an answer or
 * an error text, never both. Loading starts on mount and again whenever the session or
 * `failureText` changes; callers can repeat it through `load`.
 */
import { useCallback, useEffect, useState } from 'react';
import { useNewestTurn } from '@/hooks/useNewestTurn';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { withTokenOf } from '@/services/foundation/callAs';
import {
  fetchWorkerNotice,
  type WorkerNoticeAnswer,
  WorkerNoticeRequestError,
} from '@/services/workerSession/workerNoticeClient';

interface LoadedNotice {
  answer: WorkerNoticeAnswer | null;
  /** Why there is no answer; to be looked up when it is shown. */
  errorText: string | null;
}

const NOTHING: LoadedNotice = { answer: null, errorText: null };

const isRefusal = (error: unknown) => error instanceof WorkerNoticeRequestError && error.code === 'invalid_session';

/** The firm's notice and what the worker answered to it, fresh from the server. */
export function useWorkerNotice(failureText: string): LoadedNotice & { load: () => Promise<void> } {
  const { session, isCurrent } = useWorkerSession();
  const beginLoad = useNewestTurn();
  const [loaded, setLoaded] = useState(NOTHING);

  const load = useCallback(async () => {
    if (!isCurrent()) return;
    const isNewest = beginLoad();
    // Drops a result once the session has changed or a later load has begun, so a slow first reply
    // cannot overwrite a newer one.
    const show = (result: LoadedNotice) => {
      if (isCurrent() && isNewest()) setLoaded(result);
    };
    // Empties the state first, so neither the old answer nor the old error stays visible during a
    // reload.
    show(NOTHING);
    try {
      show({ answer: await withTokenOf(session, fetchWorkerNotice, isRefusal), errorText: null });
    } catch (error) {
      const errorText = error instanceof WorkerNoticeRequestError ? error.message : failureText;
      show({ answer: null, errorText });
    }
  }, [beginLoad, failureText, isCurrent, session]);

  useEffect(() => void load(), [load]);
  return { ...loaded, load };
}
