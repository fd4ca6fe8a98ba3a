/*
 * Gathers what the calendar page needs for one month: the phone's history, the server feed as it
 * applies to the current account, the present shift and the sync status. The two lists of entries
 * are merged by buildWorkerCalendar, and the connection is summed up for the notice rules. The
 * hook also keeps which day is chosen and runs the resend, so the page's components can work from
 * the one returned view.
 */
import { router } from 'expo-router';
import { useMemo, useState } from 'react';
import { toldOfMonth, type WorkerCalendarFeed } from '@/components/hours/WorkerCalendarServer';
import { useMinuteClock } from '@/hooks/hours/useMinuteClock';
import { useOfficeAccount } from '@/hooks/hours/useOfficeAccount';
import { useAttendanceDisplayTruth } from '@/hooks/useAttendanceDisplayTruth';
import { useLocalAttendanceHistory } from '@/hooks/useLocalAttendanceHistory';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useOfficialAttendanceMirror } from '@/hooks/useOfficialAttendanceMirror';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { usePhoneIsOnline } from '@/hooks/usePhoneIsOnline';
import { useSyncStatus } from '@/hooks/useSyncStatus';
import { buildWorkerCalendar } from '@/services/hours/workerCalendar';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { calendarMonthBounds } from '@/utils/calendarMonth';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import type { CalendarAction, Connection } from './calendarRules';

export function useCalendarMonth(monthKey: string, feed: WorkerCalendarFeed) {
  const now = useMinuteClock();
  const history = useLocalAttendanceHistory(calendarMonthBounds(monthKey));
  const server = useMobileSessionBootstrap();
  const office = useOfficeAccount(server, useOfficialAttendanceMirror());
  const present = useAttendanceDisplayTruth(history.displaySnapshot, office, { ticks: false });
  const { serverEntries, payrollDays } = toldOfMonth(feed, office.account);
  const localEntries = history.rows;
  const localComplete = history.coverage === 'complete';
  const { complete: serverComplete } = feed;
  // The clock is among the dependencies, so the calendar is built anew when the minute changes,
  // even if no entry did.
  const calendar = useMemo(
    () =>
      buildWorkerCalendar({
        monthKey,
        now,
        localEntries,
        localComplete,
        serverEntries,
        payrollDays,
        serverComplete,
      }),
    [monthKey, now, localEntries, localComplete, serverEntries, payrollDays, serverComplete],
  );

  const sync = useSyncStatus();
  const resend = useResend(history.refresh);
  // Either side can ask for a sign-in: the feed, or queued items whose token has expired. Sending
  // likewise covers the worker's own resend and the sync engine.
  const connection: Connection = {
    isOffline: !usePhoneIsOnline(),
    needsSignIn: feed.needsSignIn || sync.expiredTokenQueueCount > 0,
    isSending: resend.isRunning || sync.isSyncing,
    unsentCount: sync.criticalPendingCount,
    reviewCount: sync.attendanceReviewCount,
  };
  const actions: Record<CalendarAction, () => unknown> = {
    sign_in: () => router.push('/login'),
    clarify: () => router.push('/attendance-review'),
    resend: resend.start,
    retry_feed: feed.retry,
    load_more: feed.loadMore,
  };

  // Holds the key and not the day itself, so chosenDay is looked up in the latest calendar on each
  // render. It is null when the month shown has no such day.
  const [chosen, setChosen] = useState<{ dayKey: string; isDisputed: boolean } | null>(null);
  return {
    now,
    todayKey: toRomaniaDateKey(now),
    present,
    calendar,
    feed,
    history,
    connection,
    resendMessage: resend.message,
    // `void` drops the handler's result, so callers cannot wait for an action; the outcome of a
    // resend comes back through resendMessage.
    act: (action: CalendarAction) => void actions[action](),
    chosenDay: calendar.days.find(({ dayKey }) => dayKey === chosen?.dayKey) ?? null,
    isDisputing: chosen?.isDisputed ?? false,
    // Choosing a day also ends a dispute that was open on the one before.
    choose: (dayKey: string) => setChosen({ dayKey, isDisputed: false }),
    // Does nothing while no day is chosen, because null is passed through.
    dispute: () => setChosen((last) => last && { ...last, isDisputed: true }),
    close: () => setChosen(null),
  };
}

export type CalendarMonthView = ReturnType<typeof useCalendarMonth>;

function useResend(readHistoryAgain: () => Promise<void>) {
  const { isBusy: isRunning, run } = useOneAtATime();
  const [message, setMessage] = useState<string | null>(null);

  // The history is read again whether or not the sync succeeded, since the state of single entries
  // may have changed either way.
  async function send(): Promise<boolean> {
    const { success } = await offlineSyncService.startAndForceSync();
    await readHistoryAgain();
    return success;
  }

  async function sendAndTell(): Promise<void> {
    // Clears the last outcome first, so it does not stand beside a sending that still runs.
    setMessage(null);
    // A throw, from the sync or from the reread, counts as not sent, so the worker gets a message
    // in every case.
    const isSent = await send().catch(() => false);
    setMessage(
      isSent
        ? 'Starea a fost actualizată. Doar confirmarea primită închide trimiterea.'
        : 'Trimiterea nu s-a încheiat. Orele sunt păstrate pe telefon.',
    );
  }
  return { isRunning, message, start: () => run(sendAndTell) };
}
