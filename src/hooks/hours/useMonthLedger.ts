import { useMemo } from 'react';
import { buildMonthLedger, type MonthLedger } from '@/services/hours/monthLedger';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { monthOfDay } from '@/utils/calendarMonth';
import { officeTime } from '@/utils/time';
import { useMobileSessionBootstrap } from '../useMobileSessionBootstrap';

export interface MonthLedgerView {
  /** Null until the server has answered: before that, every day would look unrecorded. */
  ledger: MonthLedger | null;
  /** The server's visits that it is built from. */
  entries: readonly ServerTimeEntry[];
  coverage: 'full' | 'week_only';
  isLoading: boolean;
}

export function useMonthLedger(wantedMonth?: string, { enabled = true }: { enabled?: boolean } = {}): MonthLedgerView {
  const currentMonth = monthOfDay(new Date(officeTime.now()).toISOString());
  const monthKey = wantedMonth ?? currentMonth;
  const { myTimeEntries, payroll, status, isFallback, isLoading, error } = useMobileSessionBootstrap({
    enabled,
    recentEntryLimit: 50,
    projectLimit: 10,
  });
  const hasAnswered = status === 'ok' || (isFallback && !isLoading);
  const ledger = useMemo(() => {
    if (!hasAnswered) return null;
    return buildMonthLedger({ entries: myTimeEntries, payrollDays: payroll?.days, monthKey, now: officeTime.now() });
  }, [hasAnswered, myTimeEntries, payroll, monthKey]);
  return {
    ledger,
    entries: myTimeEntries,
    coverage: monthKey === currentMonth ? 'full' : 'week_only',
    isLoading: isLoading && !error && !ledger,
  };
}
