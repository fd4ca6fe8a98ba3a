import { StyleSheet, View } from 'react-native';
import { DayDisputeModal } from '@/components/hours/DayDisputeModal';
import { DoorRow } from '@/components/hours/DoorRow';
import { MonthGrid } from '@/components/hours/MonthGrid';
import type { WorkerCalendarFeed } from '@/components/hours/WorkerCalendarServer';
import { type } from '@/components/pageStyles';
import { CopyText } from '@/components/text';
import { useMobileCopy } from '@/i18n';
import { noonOfDay } from '@/utils/calendarMonth';
import { listedDays, monthTotalLabel, pendingNoticeOfMonth, presentFigure } from './calendarRules';
import { DayList, describeCalendarDay } from './DayList';
import { DaySheet } from './DaySheet';
import { HoursHelp, HoursReadout, Readouts } from './hoursPieces';
import { PendingPanel, PhoneNotice, ResendMessage, ServerNotice } from './notices';
import { useCalendarMonth } from './useCalendarMonth';

export function CalendarBody({ monthKey, feed }: { monthKey: string; feed: WorkerCalendarFeed }) {
  const { copy } = useMobileCopy();
  const month = useCalendarMonth(monthKey, feed);
  const { calendar, todayKey, chosenDay } = month;
  const present = presentFigure(calendar, month.present, todayKey);
  const listed = listedDays(calendar);
  const isKnownEmpty = listed.length === 0 && feed.complete && month.history.coverage === 'complete';
  return (
    <>
      <PendingPanel notice={pendingNoticeOfMonth(calendar, month.connection)} onAct={month.act} />
      <ResendMessage {...month} />
      <Readouts>
        {present && (
          <HoursReadout
            isPrimary
            hours={present.hours}
            icon={present.isCounted ? 'phone-portrait-outline' : 'shield-checkmark-outline'}
            label={copy(present.label)}
          />
        )}
        <HoursReadout
          hours={calendar.approvedTotal}
          icon="shield-checkmark-outline"
          label={copy(monthTotalLabel(calendar))}
        />
      </Readouts>
      <ServerNotice {...month} />
      <PhoneNotice {...month} />
      <View style={styles.grid}>
        <MonthGrid
          dark
          cellSize={40}
          dayAccessibilityLabel={(day) => describeCalendarDay(day, todayKey)}
          days={calendar.days}
          monthKey={monthKey}
          onDayPress={({ dayKey }) => dayKey <= todayKey && month.choose(dayKey)}
          todayKey={todayKey}
        />
      </View>
      {listed.length > 0 && <DayList days={listed} onChoose={month.choose} todayKey={todayKey} />}
      {isKnownEmpty && <CopyText style={[type.small, type.centred]}>Nu sunt înregistrări în luna selectată.</CopyText>}
      <HoursHelp />
      <DoorRow icon="sunny-outline" route="/concedii" title={copy('Concedii și absențe')} />
      {chosenDay && !month.isDisputing && <DaySheet {...month} day={chosenDay} />}
      <DayDisputeModal
        initialDate={chosenDay && noonOfDay(chosenDay.dayKey)}
        isOpen={month.isDisputing}
        onClose={month.close}
        visits={calendar.visits}
      />
    </>
  );
}

// Seven targets of 48 points need nearly the whole width of a small phone.
const styles = StyleSheet.create({ grid: { marginHorizontal: -4, paddingTop: 8 } });
