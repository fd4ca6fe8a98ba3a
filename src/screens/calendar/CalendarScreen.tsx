import { useState } from 'react';
import { look } from '@/components/hours/look';
import { WorkerCalendarServer } from '@/components/hours/WorkerCalendarServer';
import { MonthSwitcher } from '@/components/MonthSwitcher';
import { Page } from '@/components/Page';
import { WorkerHistorySessionBoundary } from '@/components/WorkerHistorySessionBoundary';
import { useIsScreenFocused } from '@/hooks/useIsScreenFocused';
import { useRomaniaToday } from '@/hooks/useTicking';
import { useMobileCopy } from '@/i18n';
import { monthOfDay } from '@/utils/calendarMonth';
import { CalendarBody } from './CalendarBody';

export function CalendarScreen() {
  return (
    <WorkerHistorySessionBoundary title="Calendarul meu">
      <CalendarAccount />
    </WorkerHistorySessionBoundary>
  );
}

function CalendarAccount() {
  const { copy } = useMobileCopy();
  const isFocused = useIsScreenFocused();
  const currentMonth = monthOfDay(useRomaniaToday());
  const [monthKey, setMonthKey] = useState(currentMonth);
  return (
    <Page contentContainerStyle={look.column} testID="calendar-screen" title={copy('Calendarul meu')}>
      <MonthSwitcher
        labels={[copy('Luna anterioară'), copy('Luna următoare')]}
        lastMonth={currentMonth}
        month={monthKey}
        onChange={setMonthKey}
      />
      {isFocused && (
        <WorkerCalendarServer key={monthKey} monthKey={monthKey}>
          {(feed) => <CalendarBody feed={feed} monthKey={monthKey} />}
        </WorkerCalendarServer>
      )}
    </Page>
  );
}
