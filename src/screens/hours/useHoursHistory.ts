/*
 * Gathers what a worker's hours page shows: the rows, the month's pay, one loading state for the
 * whole list, and the row whose sheet is open. The server's session and the phone's own entries
 * are read side by side; both feed the office account, and that account together with the phone's
 * snapshot gives the visits. Visits and payroll days are then joined into rows. Which row is open
 * is kept in local state and matched against the current rows at each render.
 */
import { useMemo, useState } from 'react';
import { useMonthPay } from '@/hooks/hours/useMonthPay';
import { useOfficeAccount } from '@/hooks/hours/useOfficeAccount';
import { useAttendanceDisplayTruth } from '@/hooks/useAttendanceDisplayTruth';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useWorkerQuery } from '@/hooks/useLiveQuery';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useOfflineTimeEntries } from '@/hooks/useOfflineData/useOfflineTimeEntries';
import { useSessionOwner } from '@/hooks/useSessionOwner';
import { useRomaniaToday } from '@/hooks/useTicking';
import { stateOfList } from '@/services/foundation/readState';
import type { PayrollDay } from '@/services/workerSession/mobileSessionBootstrap';
import { monthOfDay, shiftMonth } from '@/utils/calendarMonth';
import { recordsOf } from '@/utils/plainData';
import { buildHoursRows, type HoursRow, recentLeave } from './hoursRows';

export function useHoursHistory() {
  const { workerId } = useSessionOwner();
  const todayKey = useRomaniaToday();
  const server = useMobileSessionBootstrap({ recentEntryLimit: 50, projectLimit: 50 });
  const { timeEntries, localHistory, officialDisplay } = useOfflineTimeEntries({ workerId });
  const office = useOfficeAccount(server, officialDisplay);
  const { visits } = useAttendanceDisplayTruth(localHistory.displaySnapshot, office, {
    enabled: useIsScreenFocused(),
    ticks: false,
    olderRows: timeEntries,
  });

  const payroll = office.account?.payroll;
  const monthBefore = shiftMonth(monthOfDay(todayKey), -1);
  const { answer: daysBefore } = useWorkerQuery<PayrollDay[]>('secureTimeEntries:getMyMonthPayrollForSession', {
    monthKey: monthBefore,
  });
  // The account's own days come first, then what recentLeave keeps of the month before. The memo
  // keeps the same array between renders, without which the rows below would be rebuilt each time.
  const payrollDays = useMemo(
    () => [...recordsOf(payroll?.days), ...recentLeave(daysBefore, todayKey)],
    [payroll, daysBefore, todayKey],
  );
  const rows = useMemo(() => buildHoursRows({ visits, payrollDays, todayKey }), [visits, payrollDays, todayKey]);

  // An error on the phone outranks the server's state, but only once loading has ended.
  const isPhoneUnread = localHistory.state === 'error';
  // The row is kept whole, not just its key, so that the sheet still has something to show if that
  // key drops out of the rows.
  const [chosen, setChosen] = useState<{ row: HoursRow; isDisputed: boolean } | null>(null);
  return {
    rows,
    todayKey,
    localHistory,
    visits,
    pay: useMonthPay(payroll),
    state: localHistory.isLoading ? 'loading' : stateOfList(isPhoneUnread ? 'error' : server.state, rows),
    lacksServer: server.state === 'offline' || server.state === 'error',
    /** As it is now: the office may decide while its sheet is open. */
    chosenRow: chosen && (rows.find(({ key }) => key === chosen.row.key) ?? chosen.row),
    isDisputing: chosen?.isDisputed ?? false,
    /** A day without an entry has no details: it goes straight to the dispute. */
    choose: (row: HoursRow) => setChosen({ row, isDisputed: !row.entry }),
    // Keeps the chosen row and only turns its sheet to the dispute; with nothing chosen it stays
    // null.
    dispute: () => setChosen((last) => last && { ...last, isDisputed: true }),
    close: () => setChosen(null),
  };
}

export type HoursHistory = ReturnType<typeof useHoursHistory>;
