/*
 * Holds the list of the worker's requests, its further pages and the two-step withdrawal. The
 * first page comes from useRead; whatever is added or changed locally is kept in `grown`, tied to
 * the reading it was built on. When the first page is read anew, that tie breaks and the fresh
 * answer shows. Withdrawals run through useDecisions, which is given the test for an open request
 * and the way to refresh.
 */
import { useEffect, useState } from 'react';
import { useDecisions } from '@/hooks/fieldWork/useDecisions';
import { useLatest } from '@/hooks/useLatest';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useRead } from '@/hooks/useRead';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { feedback } from '@/services/feedback';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import {
  cancelMyRequest,
  loadMyRequests,
  type MyRequestRow,
  type MyRequestsPage,
} from '@/services/materials/myMaterials';
import type { NoteList } from '../useMaterialsScreen';

export interface MyRequestsOptions {
  /** Each change reloads the list. */
  refreshKey: number;
  /**
   * Told the state of the first page's reading; further pages report through the message instead.
   */
  onState?: NoteList;
  /**
   * This and the two below stand in for the services of the same name.
   */
  loadMyRequests?: typeof loadMyRequests;
  cancelMyRequest?: typeof cancelMyRequest;
  phoneIsOnline?: typeof phoneIsOnline;
}

const NO_MORE_READ = 'Nu s-au putut citi mai multe. Încearcă din nou.';
const NO_INTERNET = 'Nu ai internet. Cererea se retrage doar online.';
const REFUSALS = {
  changed: 'Cererea s-a schimbat între timp (poate a fost aprobată). Lista s-a actualizat.',
  otherwise: 'Cererea nu a fost retrasă. Încearcă din nou.',
};

export type MyRequests = ReturnType<typeof useMyRequests>;

export function useMyRequests(options: MyRequestsOptions) {
  const { refreshKey, onState, loadMyRequests: loadPage = loadMyRequests } = options;
  const { cancelMyRequest: cancel = cancelMyRequest, phoneIsOnline: isOnline = phoneIsOnline } = options;
  const { session } = useWorkerSession();
  const first = useRead(JSON.stringify(session), () => loadPage(session), { again: refreshKey });
  useEffect(() => onState?.('requests', first.state), [onState, first.state]);
  /** What joins on to one reading of the first page, and to no later one. */
  const [grown, setGrown] = useState<{ from: MyRequestsPage; page: MyRequestsPage } | null>(null);
  // Compared by identity: a new first page is another object, so older additions drop out without
  // being cleared.
  const list = grown?.from === first.answer ? grown?.page : first.answer;
  const [confirmingId, setConfirmingId] = useState<string | null>(null);
  const { busyId, message, setMessage, decide } = useDecisions({
    isOpen: (id) => !!list?.rows.some(({ requestId, canCancel }) => requestId === id && canCancel),
    refresh: first.refresh,
  });
  const loadingMore = useOneAtATime();
  // Read through a ref because the functions below go on after an await, when the values they
  // closed over may be old.
  const latest = useLatest({ from: first.answer, list });

  async function loadNext(): Promise<void> {
    if (!list?.cursor || list.isDone) return;
    // Taken before the request goes out. If the first page is read again meanwhile, the result is
    // tied to the old one and is not shown.
    const { from } = latest.current;
    try {
      const page = await loadPage(session, list.cursor);
      // A request may move between pages while the worker reads, and its id serves as the React
      // key, so a repeated row is dropped.
      const known = new Set(list.rows.map(({ requestId }) => requestId));
      const rows = [...list.rows, ...page.rows.filter(({ requestId }) => !known.has(requestId))];
      if (from) setGrown({ from, page: { ...page, rows } });
    } catch {
      setMessage({ kind: 'error', text: NO_MORE_READ });
    }
  }

  async function withdraw(row: MyRequestRow): Promise<void> {
    if (busyId !== null) return;
    // The first press only marks the request.
    if (confirmingId !== row.requestId) return setConfirmingId(row.requestId);
    if (!(await isOnline())) return setMessage({ kind: 'error', text: NO_INTERNET });
    await decide(row.requestId, REFUSALS, async () => {
      await cancel(session, row);
      // Until the list has been read again: pressed once more, it would be told as changed by somebody else.
      const withdrawn = { ...row, status: 'cancelled', canCancel: false };
      const isWithdrawn = ({ requestId }: MyRequestRow) => requestId === row.requestId;
      // Uses the list as it is now, so a page that was loaded during the withdrawal is kept.
      const { from, list: held } = latest.current;
      if (from && held) {
        const rows = held.rows.map((one) => (isWithdrawn(one) ? withdrawn : one));
        setGrown({ from, page: { ...held, rows } });
      }
      feedback('success');
      setConfirmingId(null);
      return null;
    });
  }

  return {
    list,
    error: message?.text,
    confirmingId,
    withdrawingId: busyId,
    isLoadingMore: loadingMore.isBusy,
    more: () => loadingMore.run(loadNext),
    withdraw,
  };
}
