import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { useLatest } from '@/hooks/useLatest';
import { useLivePages } from '@/hooks/useLivePages';
import { useLiveQuery } from '@/hooks/useLiveQuery';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import type { ServerMonthEntry } from '@/services/hours/workerCalendar';
import type { PayrollDay } from '@/services/workerSession/mobileSessionBootstrap';
import { attempt } from '@/utils/attempt';
import { isRecord, trimmedOrNull } from '@/utils/plainData';

export interface WorkerCalendarFeed {
  entries: ServerMonthEntry[];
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

interface WorkerCalendarServerProps {
  sessionToken: string | null | undefined;
  monthKey: string;
  children(feed: WorkerCalendarFeed): ReactNode;
}

/** Follows one month on the server and hands it to its view. */
export function WorkerCalendarServer({ sessionToken, monthKey, children }: WorkerCalendarServerProps) {
  return children(useMonthFeed(sessionToken, monthKey));
}

function codeOf(cause: unknown): string {
  const code = isRecord(cause) && isRecord(cause.data) ? trimmedOrNull(cause.data.code) : null;
  return code ?? 'attendance_history_unavailable';
}

function useMonthFeed(sessionToken: string | null | undefined, monthKey: string): WorkerCalendarFeed {
  const question = JSON.stringify([sessionToken, monthKey]);
  const [failed, setFailed] = useState<{ question: string; code: string } | null>(null);
  const failure = failed?.question === question ? failed.code : null;

  // After a failure neither query is followed: a retry then asks the server, not the client's memory of its refusal.
  const args = sessionToken && !failure ? { sessionToken, monthKey } : null;
  const pages = useLivePages<ServerMonthEntry>('secureTimeEntries:getMyMonthEntriesPageForSession', args, PAGE_SIZE);
  const payroll = useLiveQuery<PayrollDay[]>('secureTimeEntries:getMyMonthPayrollForSession', args);

  const cause = pages.error?.cause ?? payroll.error;
  const latestCause = useLatest(cause);
  const isRefused = cause !== undefined;
  useEffect(() => {
    if (!isRefused) return;
    attempt(() =>
      errorReportingService.captureException(latestCause.current as Error, { source: 'WorkerCalendarServer' }),
    );
    setFailed({ question, code: codeOf(latestCause.current) });
  }, [isRefused, latestCause, question]);

  const error = sessionToken ? (failure ?? (isRefused ? codeOf(cause) : null)) : SESSION_REQUIRED;
  const { rows, isLoading, isLoadingMore, hasMore, loadMore, retry: restartPages } = pages;
  return useMemo(() => {
    const loading = !error && (isLoading || payroll.answer === undefined);
    return {
      entries: error ? NONE : rows,
      payroll: (!error && payroll.answer) || NONE,
      complete: !error && !loading && !isLoadingMore && !hasMore,
      loading,
      loadingMore: !error && isLoadingMore,
      error,
      loadMore,
      retry() {
        restartPages();
        setFailed(null);
      },
    };
  }, [error, rows, isLoading, isLoadingMore, hasMore, payroll.answer, loadMore, restartPages]);
}
