import { screen } from '@testing-library/react-native';
import { showSignedIn } from '@/components/testing';
import { serverEntry } from '@/services/hours/testing';
import { buildWorkerCalendar } from '@/services/hours/workerCalendar';
import { DaySheet } from './DaySheet';
import type { CalendarMonthView } from './useCalendarMonth';

const DAY = '2026-06-10';

test('hours that the office has refused are said to be so in the sheet of their day', async () => {
  const refused = serverEntry(DAY, 8, 9, { payrollStatus: 'rejected' });
  const calendar = buildWorkerCalendar({
    ...{ monthKey: '2026-06', now: Date.parse(DAY), payrollDays: [], localEntries: [], localComplete: true },
    ...{ serverEntries: [serverEntry(DAY, 6, 1), refused], serverComplete: true },
  });
  const month = { calendar, feed: { complete: true }, connection: {}, now: Date.parse(DAY) };
  const day = calendar.days.find(({ dayKey }) => dayKey === DAY)!;
  await showSignedIn(<DaySheet {...(month as unknown as CalendarMonthView)} day={day} />);
  expect(screen.getAllByLabelText(/^Server.*→/).map(({ props }) => props.accessibilityLabel)).toEqual([
    'Server. 06:00 → 07:00. 1h 0m',
    'Server · Respins. 08:00 → 17:00. 9h 0m',
  ]);
});
