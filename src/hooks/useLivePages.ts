import { useCallback, useEffect, useRef, useState } from 'react';
import { isNetworkLoss } from '@/services/foundation/callFailure';
import type { BackendArguments } from '@/services/foundation/convex';
import { LivePages, type LivePagesState } from '@/services/foundation/livePages';
import { useLatest } from './useLatest';
import { useSessionOwner, useSessionToken } from './useSessionOwner';

const NOT_ASKED = { rows: [], isLoading: false, isLoadingMore: false, hasMore: false, error: null };
const ASKED = { ...NOT_ASKED, isLoading: true };

/** Follows a list that the backend answers the signed-in worker page by page; without arguments it is not asked for. */
export function useLivePages<Row>(
  name: string,
  args: BackendArguments | null,
  pageSize: number,
): LivePagesState<Row> & { loadMore(): void /** Begins anew with the first page. */; retry(): void } {
  const owner = useSessionOwner();
  const sessionToken = useSessionToken();
  const [tries, setTries] = useState(0);
  const question = args && sessionToken && JSON.stringify([name, args, tries, owner]);
  const [latest, setLatest] = useState<{ question: string; state: LivePagesState<Row> } | null>(null);
  const pages = useRef<LivePages<Row> | null>(null);
  const rowsShown = useLatest(latest?.question === question ? latest.state.rows.length : 0);

  useEffect(() => {
    if (question === null) return;
    const [askedName, askedArgs] = JSON.parse(question) as [string, BackendArguments];
    const asked = new LivePages<Row>(askedName, { ...askedArgs, sessionToken }, (state) =>
      setLatest((last) => {
        // Under a renewed token the list is asked for again behind the rows that stand.
        const isUnanswered = state.isLoading || isNetworkLoss(state.error?.cause);
        return isUnanswered && last?.question === question && !last.state.isLoading ? last : { question, state };
      }),
    );
    pages.current = asked;
    asked.loadMore(Math.max(pageSize, rowsShown.current));
    return () => {
      pages.current = null;
      asked.stop();
      // Whoever asks again is to hear the server, not this failure.
      setLatest((last) => (last?.state.error ? null : last));
    };
  }, [question, sessionToken, pageSize, rowsShown]);

  const loadMore = useCallback(() => pages.current?.loadMore(pageSize), [pageSize]);
  const retry = useCallback(() => setTries((count) => count + 1), []);
  // Pages of an earlier question may be another worker's.
  const known = latest?.question === question ? latest.state : ASKED;
  return { ...(question === null ? NOT_ASKED : known), loadMore, retry };
}
