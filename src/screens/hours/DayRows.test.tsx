/*
 * Checks what a screen reader says of a payroll day: leave with 0 minutes still tells its hours,
 * and 450 worked minutes become 7h 30m.
 */
import { render, screen } from '@testing-library/react-native';
import { PayrollDayRow } from './DayRows';

test.each([
  [{ workedMinutes: 0, leaveType: 'CO' }, 'LUN 15. Concediu. 0 min. concediu. Contestă ziua'],
  [{ workedMinutes: 450 }, 'LUN 15. Zi lucrată. 7h 30m. neverificată. Contestă ziua'],
])('a day of which only payroll knows tells its hours: %j', async (day, label) => {
  const dateKey = '2026-06-15';
  await render(
    <PayrollDayRow dateKey={dateKey} onPress={jest.fn()} payrollDay={{ dayKey: dateKey, ...day }} todayKey="" />,
  );
  screen.getByRole('button', { name: label });
});
