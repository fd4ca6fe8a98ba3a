import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { useAuthStore } from '@/store/authStore';
import { getNotifications } from '@/utils/notifications';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import type { WorkerSchedule } from '@/utils/workerSchedule';
import {
  planScheduleAlarms,
  renewPlannedNotices,
  SCHEDULE_ALARMS_TOGGLE_KEY,
  syncScheduleAlarms,
} from './scheduleAlarms';

const WEEKDAYS: WorkerSchedule = { fixedDays: [1, 2, 3, 4, 5], fixedStartTime: '08:00', projectName: 'Bloc A' };
const at = (day: string, hours: number) => new Date(romaniaWallTimeToInstant(day, hours));
const daysOf = (now: Date, limit?: number) =>
  planScheduleAlarms(WEEKDAYS, now, limit).map(({ id }) => id.replace('schedule-alarm-', ''));

const scheduled = () => phone.notifications.state().scheduled;

test.each([
  ['the evening before the next three working days', at('2026-06-15', 18), ['2026-06-16', '2026-06-17', '2026-06-18']],
  ['not for an evening that has come', at('2026-06-15', 19), ['2026-06-17', '2026-06-18', '2026-06-19']],
  ['over the weekend', at('2026-06-18', 20), ['2026-06-22', '2026-06-23', '2026-06-24']],
])('alarms are planned for %s', (_, now, days) => {
  expect(daysOf(now)).toEqual(days);
  expect(daysOf(now, 0)).toEqual([]);
});

test.each([
  ['in winter', '2026-01-12', '2026-01-12T17:00:00.000Z'],
  ['in summer', '2026-06-15', '2026-06-15T16:00:00.000Z'],
  ['on the day on which the clocks go forward', '2026-03-29', '2026-03-29T16:00:00.000Z'],
  ['on the day on which the clocks go back', '2026-10-25', '2026-10-25T17:00:00.000Z'],
])('an alarm rings at seven in the evening %s', (_, day, expected) => {
  const [alarm] = planScheduleAlarms(WEEKDAYS, at(day, 8));
  expect(new Date(alarm!.fireAt).toISOString()).toBe(expected);
  expect(alarm!.body).toBe('Mâine la 08:00 la Bloc A. Telefonul te pontează singur când ajungi.');
});

test('a worker who checks in by hand is told to, also when that is decided after the alarms were planned', async () => {
  await syncScheduleAlarms(WEEKDAYS, true);
  await syncScheduleAlarms(WEEKDAYS, false);
  const bodies = scheduled().map(({ content }) => content.body);
  expect(bodies).toEqual(Array(3).fill('Mâine la 08:00 la Bloc A. Pontează-te când ajungi.'));
  await syncScheduleAlarms(null);
});

test('what is planned goes with whoever is no longer signed in', async () => {
  await syncScheduleAlarms(WEEKDAYS, false);
  expect(scheduled()).toMatchObject(Array(3).fill({ content: { data: { type: 'schedule_alarm' } } }));
  // A background run can come before the phone has found out who is signed in.
  useAuthStore.setState({ isAuthenticated: false, isLoading: true });
  await renewPlannedNotices();
  expect(scheduled()).toHaveLength(3);
  useAuthStore.setState({ isLoading: false });
  await renewPlannedNotices();
  expect(scheduled()).toEqual([]);
});

test('a day without a time or a place is told without them, and one beyond two weeks not yet', () => {
  const planned = (dayKey: string) => ({ dayKey, status: 'off', shifts: [] });
  const days = Array.from({ length: 20 }, (_, index) => planned(`2026-06-${index + 10}`));
  const shift = { projectId: 'p', assignmentId: 'a', projectName: '', startTime: '08:00', endTime: '16:00' };
  for (const index of [10, 15]) days[index] = { ...days[index]!, status: 'scheduled', shifts: [shift] as never };
  const datedPlan = { version: 1, coverage: 'complete', fromDayKey: '2026-06-10', throughDayKey: '2026-06-29', days };
  const ids = planScheduleAlarms({ datedPlan }, at('2026-06-10', 8)).map(({ id }) => id);
  expect(ids).toEqual(['schedule-alarm-2026-06-20']);
  const [bare] = planScheduleAlarms({ weeklySchedule: { monday: true } }, at('2026-06-10', 8));
  expect(bare!.body).toBe('Mâine. Telefonul te pontează singur când ajungi.');
});

test('what is right stays, what has changed is replaced, and without a worker nothing is left but other notices', async () => {
  const other = { identifier: 'other', content: { title: 'Alta', body: '' } };
  await getNotifications()!.post({ ...other, trigger: { type: 'date', at: Date.now() + 60_000 } });
  await syncScheduleAlarms(WEEKDAYS);
  const first = scheduled();
  expect(first).toHaveLength(4);

  const post = jest.spyOn(getNotifications()!, 'post');
  await syncScheduleAlarms(WEEKDAYS);
  expect(post).not.toHaveBeenCalled();
  expect(scheduled()).toEqual(first);

  const later = { ...WEEKDAYS, fixedStartTime: '09:00' };
  // Of several calls during a pass only the last one counts.
  await Promise.all([WEEKDAYS, null, WEEKDAYS, null, later].map((schedule) => syncScheduleAlarms(schedule)));
  expect(
    scheduled()
      .slice(1)
      .map(({ content }) => content.body.slice(0, 14)),
  ).toEqual(Array(3).fill('Mâine la 09:00'));

  await keyValue.setItem(SCHEDULE_ALARMS_TOGGLE_KEY, 'false');
  await syncScheduleAlarms(later);
  expect(scheduled()).toMatchObject([other]);
  await keyValue.removeItem(SCHEDULE_ALARMS_TOGGLE_KEY);
  await syncScheduleAlarms(later);
  await syncScheduleAlarms(null);
  expect(scheduled()).toMatchObject([other]);
});
