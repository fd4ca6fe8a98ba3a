import { useCallback, useEffect, useRef, useState } from 'react';
import { isNetworkLoss } from '@/services/foundation/callFailure';
import type { BackendArguments } from '@/services/foundation/convex';
import { LivePages, type LivePagesState } from '@/services/foundation/livePages';
import { type ReadState, readStateOf } from '@/services/foundation/readState';
import { useLatest } from './useLatest';
import { usePhoneIsOnline } from './usePhoneIsOnline';
import { useSessionOwner, useSessionToken } from './useSessionOwner';

const ASKED = { rows: [], isLoading: true, isLoadingMore: false, hasMore: false, error: null };

export interface LiveList<Row> extends Omit<LivePagesState<Row>, 'isLoading'> {
  /** Of the whole list: without a row it is "empty" only behind its last page. */
  state: ReadState;
  loadMore(): void;
  /** Begins anew with the first page. */
  retry(): void;
}

/** Follows a list that the backend answers the signed-in worker page by page; without arguments it is not asked for. */
export function useLivePages<Row>(name: string, args: BackendArguments | null, pageSize: number): LiveList<Row> {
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
  const { isLoading, ...list } = latest?.question === question ? latest.state : ASKED;
  const answer = isLoading || list.error ? undefined : list.hasMore || list.isLoadingMore || list.rows;
  const state = readStateOf({ answer, error: list.error?.cause }, usePhoneIsOnline());
  return { ...list, state, loadMore, retry };
}
