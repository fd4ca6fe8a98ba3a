/*
 * Builds the ledger of one month from the server's time entries and payroll days, by default for
 * the month that office time is in. The session bootstrap supplies the data and its state, and the
 * ledger is built anew only when these or the month change.
 */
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
  const { myTimeEntries, payroll, state } = useMobileSessionBootstrap({
    enabled,
    recentEntryLimit: 50,
    projectLimit: 10,
  });
  const ledger = useMemo(() => {
    if (state !== 'ready') return null;
    return buildMonthLedger({ entries: myTimeEntries, payrollDays: payroll?.days, monthKey, now: officeTime.now() });
  }, [state, myTimeEntries, payroll, monthKey]);
  // With April as the current month, asking for March gives 'week_only'. The entries are passed on
  // in any state, even while the ledger is null.
  return {
    ledger,
    entries: myTimeEntries,
    coverage: monthKey === currentMonth ? 'full' : 'week_only',
    isLoading: state === 'loading',
  };
}
