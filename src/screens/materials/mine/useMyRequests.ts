import { useCallback, useEffect, useRef, useState } from 'react';
import { useOneAtATime } from '@/hooks/fieldWork/useOneAtATime';
import { useLatest } from '@/hooks/useLatest';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { feedback } from '@/services/feedback';
import { isNetworkLoss } from '@/services/foundation/callFailure';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { refusalReason } from '@/services/foundation/refusalReason';
import {
  cancelMyRequest,
  loadMyRequests,
  type MyRequestRow,
  type MyRequestsPage,
} from '@/services/materials/myMaterials';

export interface MyRequestsOptions {
  /** Each change reloads the list. */
  refreshKey: number;
  /** Told after each load of the first page whether the list can be read at all; null when nobody answered. */
  onAvailability(isAvailable: boolean | null): void;
  loadMyRequests?: typeof loadMyRequests;
  cancelMyRequest?: typeof cancelMyRequest;
  phoneIsOnline?: typeof phoneIsOnline;
}

const NO_MORE_READ = 'Nu s-au putut citi mai multe. Încearcă din nou.';
const NO_INTERNET = 'Nu ai internet. Cererea se retrage doar online.';
const CHANGED = 'Cererea s-a schimbat între timp (poate a fost aprobată). Lista s-a actualizat.';
const NOT_WITHDRAWN = 'Cererea nu a fost retrasă. Încearcă din nou.';

export type MyRequests = ReturnType<typeof useMyRequests>;

export function useMyRequests(options: MyRequestsOptions) {
  const { refreshKey, onAvailability, loadMyRequests: loadPage = loadMyRequests } = options;
  const { cancelMyRequest: cancel = cancelMyRequest, phoneIsOnline: isOnline = phoneIsOnline } = options;
  const { session } = useWorkerSession();
  /** All pages so far, as one; null while nothing is known. */
  const [list, setList] = useState<MyRequestsPage | null>(null);
  const [confirmingId, setConfirmingId] = useState<string | null>(null);
  const [withdrawingId, setWithdrawingId] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const loadingMore = useOneAtATime();
  const withdrawing = useOneAtATime();
  const tellAvailability = useLatest(onAvailability);
  const latestList = useLatest(list);

  const reads = useRef(0);
  const load = useCallback(async () => {
    const read = ++reads.current;
    // Without an answer nobody knows whether this server has such a list.
    const page = await loadPage(session).catch((failure) => (isNetworkLoss(failure) ? undefined : null));
    if (read !== reads.current) return;
    // What was read stays until somebody answers.
    if (page) setList(page);
    const hasList = !!page || latestList.current !== null;
    tellAvailability.current(page === undefined && !hasList ? null : hasList);
  }, [session, loadPage, tellAvailability, latestList]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new key asks anew
  useEffect(() => void load(), [load, refreshKey]);

  async function loadNext(): Promise<void> {
    if (!list?.cursor || list.isDone) return;
    const read = reads.current;
    try {
      const page = await loadPage(session, list.cursor);
      // A reload meanwhile began the list anew, and this page does not join on to it.
      if (read !== reads.current) return;
      const known = new Set(list.rows.map(({ requestId }) => requestId));
      setList({ ...page, rows: [...list.rows, ...page.rows.filter(({ requestId }) => !known.has(requestId))] });
    } catch {
      setError(NO_MORE_READ);
    }
  }

  async function withdraw(row: MyRequestRow): Promise<void> {
    if (confirmingId !== row.requestId) return setConfirmingId(row.requestId);
    setWithdrawingId(row.requestId);
    setError(null);
    try {
      if (!(await isOnline())) return setError(NO_INTERNET);
      await cancel(session, row);
      // Until the list has been read again: pressed once more, it would be told as changed by somebody else.
      const withdrawn = { ...row, status: 'cancelled', canCancel: false };
      const isWithdrawn = ({ requestId }: MyRequestRow) => requestId === row.requestId;
      setList((held) => held && { ...held, rows: held.rows.map((one) => (isWithdrawn(one) ? withdrawn : one)) });
      feedback('success');
      setConfirmingId(null);
    } catch (failure) {
      setError(refusalReason(failure) === 'changed' ? CHANGED : NOT_WITHDRAWN);
    } finally {
      setWithdrawingId(null);
    }
    // Not awaited: on a silent network the next press would be lost meanwhile.
    void load();
  }

  return {
    list,
    error,
    confirmingId,
    withdrawingId,
    isLoadingMore: loadingMore.isBusy,
    more: () => loadingMore.run(loadNext),
    withdraw: (row: MyRequestRow) => withdrawing.run(() => withdraw(row)),
  };
}
