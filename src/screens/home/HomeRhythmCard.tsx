/*
 * Joins the attendance rows kept on the phone with what the server's calendar feed tells of the
 * month, and hands the result to the rhythm card. The outer component opens the feed for the month
 * of todayKey; the inner one builds the calendar from each feed it is given.
 */
import { memo, useMemo } from 'react';
import { toldOfMonth, type WorkerCalendarFeed, WorkerCalendarServer } from '@/components/hours/WorkerCalendarServer';
import type { AttendanceHistoryRow } from '@/database/offlineV2';
import type { OfficeAccount } from '@/services/hours/homeDashboard';
import { buildWorkerCalendar } from '@/services/hours/workerCalendar';
import { monthOfDay } from '@/utils/calendarMonth';
import { phoneTime } from '@/utils/time';
import { RhythmInkCard, type RhythmInkCardProps } from './RhythmInkCard';

/**
 * The two omitted props are worked out here, so a caller cannot pass them.
 */
interface RhythmProps extends Omit<RhythmInkCardProps, 'monthLedger' | 'monthComplete'> {
  enabled: boolean;
  localEntries: readonly AttendanceHistoryRow[];
  localComplete: boolean;
  account: OfficeAccount | null;
}

export const HomeRhythmCard = memo((rhythm: RhythmProps) => (
  // Behind another screen the feed asks nothing, and the card stays the same one: its bars do not grow anew at each return.
  <WorkerCalendarServer enabled={rhythm.enabled} monthKey={monthOfDay(rhythm.todayKey)}>
    {(feed) => <RhythmOfMonth {...rhythm} feed={feed} />}
  </WorkerCalendarServer>
));

/**
 * It is a component of its own because the feed arrives in a render callback, where useMemo may
 * not be called.
 */
function RhythmOfMonth(props: RhythmProps & { feed: WorkerCalendarFeed }) {
  const { enabled, localEntries, localComplete, account, feed, ...card } = props;
  const { todayKey } = card;
  // Without focus the ledger is null and nothing is built. The time is read inside but is no
  // dependency: the clock alone does not rebuild the calendar, only a change in one of the listed
  // values does.
  const calendar = useMemo(() => {
    if (!enabled) return null;
    return buildWorkerCalendar({
      monthKey: monthOfDay(todayKey),
      now: phoneTime.now(),
      localEntries,
      localComplete,
      ...toldOfMonth(feed, account),
      serverComplete: feed.complete,
    });
  }, [enabled, todayKey, localEntries, localComplete, account, feed]);
  // The month counts as complete only when both the phone's rows and the feed are.
  return <RhythmInkCard {...card} monthLedger={calendar} monthComplete={localComplete && feed.complete} />;
}
