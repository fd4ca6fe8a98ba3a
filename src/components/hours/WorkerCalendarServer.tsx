import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useLatest } from '@/hooks/useLatest';
import { useLivePages } from '@/hooks/useLivePages';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useHasToken } from '@/hooks/useSessionOwner';
import { isNetworkLoss } from '@/services/foundation/callFailure';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { isRead } from '@/services/foundation/readState';
import type { OfficeAccount } from '@/services/hours/homeDashboard';
import type { PayrollDay, ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { attempt } from '@/utils/attempt';
import { isRecord, trimmedOrNull } from '@/utils/plainData';

export interface WorkerCalendarFeed {
  entries: ServerTimeEntry[];
  payroll: PayrollDay[];
  /** Only then does a visit that is not listed count as missing. */
  complete: boolean;
  loading: boolean;
  loadingMore: boolean;
  error: string | null;
  loadMore(): void;
  /** Begins anew with the first page. */
  retry(): void;
}

export const SESSION_REQUIRED = 'attendance_history_session_required';

const PAGE_SIZE = 50;
const NONE: never[] = [];

/** While the server does not tell the month, what it has told of the worker's hours before. */
export function entriesOfMonth({ entries, loading, error }: WorkerCalendarFeed, account: OfficeAccount | null) {
  return loading || error ? (account?.myTimeEntries ?? NONE) : entries;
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
  const isRefused = cause !== undefined && !isNetworkLoss(cause);
  useEffect(() => {
    if (!isRefused) return;
    attempt(() =>
      errorReportingService.captureException(latestCause.current as Error, { source: 'WorkerCalendarServer' }),
    );
    setFailure(codeOf(latestCause.current));
  }, [isRefused, latestCause]);

  const error = isAsked ? (failure ?? (cause === undefined ? null : codeOf(cause))) : SESSION_REQUIRED;
  const { rows, state, isLoadingMore, hasMore, loadMore, retry } = pages;
  const isWhole = isRead(state) && payroll.answer !== undefined;
  return useMemo(() => {
    const loading = !error && !isWhole;
    return {
      entries: error ? NONE : rows,
      payroll: (!error && payroll.answer) || NONE,
      complete: !error && !loading && !isLoadingMore && !hasMore,
      loading,
      loadingMore: !error && isLoadingMore,
      error,
      loadMore,
      retry() {
        setFailure(null);
        // Also of a server that was only silent.
        retry();
        setTries((count) => count + 1);
      },
    };
  }, [error, rows, isWhole, isLoadingMore, hasMore, payroll.answer, loadMore, retry]);
}
