import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useLatest } from '@/hooks/useLatest';
import { useLivePages } from '@/hooks/useLivePages';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useReportedRefusal } from '@/hooks/useReportedRefusal';
import { useHasToken } from '@/hooks/useSessionOwner';
import { isRead, type ReadState } from '@/services/foundation/readState';
import type { OfficeAccount } from '@/services/hours/homeDashboard';
import type { PayrollDay, ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { isRecord, trimmedOrNull } from '@/utils/plainData';

export interface WorkerCalendarFeed {
  entries: ServerTimeEntry[];
  payroll: PayrollDay[];
  /** Only then does a visit that is not listed count as missing. */
  complete: boolean;
  state: ReadState;
  needsSignIn: boolean;
  loadingMore: boolean;
  loadMore(): void;
  /** Begins anew with the first page. */
  retry(): void;
}

const SESSION_REQUIRED = 'attendance_history_session_required';

const PAGE_SIZE = 50;
const NONE: never[] = [];

/** While the server does not tell the month, what it has told of the worker's hours before. */
export function toldOfMonth({ entries, payroll, state }: WorkerCalendarFeed, account: OfficeAccount | null) {
  if (isRead(state)) return { serverEntries: entries, payrollDays: payroll };
  const { myTimeEntries: serverEntries = NONE } = account ?? {};
  return { serverEntries, payrollDays: account?.payroll?.days ?? NONE };
}

interface WorkerCalendarServerProps {
  monthKey: string;
  enabled?: boolean;
  children(feed: WorkerCalendarFeed): ReactNode;
}

/** Follows one month of the signed-in worker on the server and hands it to its view. */
export function WorkerCalendarServer({ monthKey, enabled = true, children }: WorkerCalendarServerProps) {
  return children(useMonthFeed(monthKey, useHasToken() && enabled));
}

function codeOf(cause: unknown): string {
  const code = isRecord(cause) && isRecord(cause.data) ? trimmedOrNull(cause.data.code) : null;
  return code ?? 'attendance_history_unavailable';
}

function useMonthFeed(monthKey: string, isAsked: boolean): WorkerCalendarFeed {
  const [failure, setFailure] = useState<string | null>(null);
  const [tries, setTries] = useState(0);
  // Whoever comes back to the screen asks again.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a failure is that of one question
  useEffect(() => () => setFailure(null), [monthKey, isAsked]);

  // After a failure neither query is followed: a retry then asks the server, not the client's memory of its refusal.
  const args = isAsked && !failure ? { monthKey } : null;
  const pages = useLivePages<ServerTimeEntry>('secureTimeEntries:getMyMonthEntriesPageForSession', args, PAGE_SIZE);
  const payroll = useWorkerQuery<PayrollDay[]>('secureTimeEntries:getMyMonthPayrollForSession', args, tries);

  const cause = pages.error?.cause ?? payroll.error;
  const latestCause = useLatest(cause);
  // Whoever is only silent is followed on, and shown as soon as he answers.
  const isRefused = useReportedRefusal(cause, 'WorkerCalendarServer');
  useEffect(() => {
    if (isRefused) setFailure(codeOf(latestCause.current));
  }, [isRefused, latestCause]);

  const { rows, isLoadingMore: loadingMore, hasMore, loadMore, retry } = pages;
  const unread = [pages.state, payroll.state].find((one) => !isRead(one));
  const state = isAsked && !failure ? (unread ?? pages.state) : 'error';
  const needsSignIn = !isAsked || failure === SESSION_REQUIRED;
  return useMemo(
    () => ({
      entries: isRead(state) ? rows : NONE,
      payroll: (isRead(state) && payroll.answer) || NONE,
      complete: isRead(state) && !loadingMore && !hasMore,
      state,
      needsSignIn,
      loadingMore,
      loadMore,
      retry() {
        setFailure(null);
        // Also of a server that was only silent.
        retry();
        setTries((count) => count + 1);
      },
    }),
    [state, needsSignIn, rows, payroll.answer, loadingMore, hasMore, loadMore, retry],
  );
}
