/*
 * Checks the evening notices about the next working days and the corrections sent when the office
 * changes a plan. planScheduleAlarms is called directly with a fixed instant, while
 * syncScheduleAlarms, renewPlannedNotices and followPlan run against the simulated phone, whose
 * scheduled and shown notices are then read back. The module under test remembers the latest
 * schedule and the phone keeps its notices between tests, so tests that plan something also clear
 * it, with a null schedule or by signing the worker out. Only the last group sets the office
 * clock.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { clearTray, signInAs } from '@/services/notifications/testing';
import { tidyTray } from '@/services/notifications/tray';
import { useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { getNotifications } from '@/utils/notifications';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import type { ScheduleShift, WorkerSchedule } from '@/utils/workerSchedule';
import {
  followPlan,
  planScheduleAlarms,
  renewPlannedNotices,
  SCHEDULE_ALARMS_TOGGLE_KEY,
  syncScheduleAlarms,
} from './scheduleAlarms';
import { scheduleTimerService } from './scheduleTimerService';

const WEEKDAYS: WorkerSchedule = { fixedDays: [1, 2, 3, 4, 5], fixedStartTime: '08:00', projectName: 'Bloc A' };
const at = (day: string, hours: number) => new Date(romaniaWallTimeToInstant(day, hours));
/**
 * An id carries the day of work, so these are the days worked, not the evenings before them on
 * which the alarms ring.
 */
const daysOf = (now: Date, limit?: number) =>
  planScheduleAlarms(WEEKDAYS, now, limit).map(({ id }) => id.replace('schedule-alarm-', ''));

const scheduled = () => phone.notifications.state().scheduled;

// 15 June 2026 is a Monday. At 18:00 Tuesday's alarm is still an hour away; at 19:00 it is due,
// which counts as past, and the search goes on until three are found. On Thursday at 20:00
// Friday's alarm is past as well, so the next one is for Monday the 22nd and rings on Sunday.
test.each([
  ['the evening before the next three working days', at('2026-06-15', 18), ['2026-06-16', '2026-06-17', '2026-06-18']],
  ['not for an evening that has come', at('2026-06-15', 19), ['2026-06-17', '2026-06-18', '2026-06-19']],
  ['over the weekend', at('2026-06-18', 20), ['2026-06-22', '2026-06-23', '2026-06-24']],
])('alarms are planned for %s', (_, now, days) => {
  expect(daysOf(now)).toEqual(days);
  expect(daysOf(now, 0)).toEqual([]);
});

// Seven in the evening is 17:00 UTC in winter and 16:00 UTC in summer. Both days of a clock change
// are Sundays with work on the Monday after, so the alarm rings on that very day, by the offset
// that holds after the change.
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
  // The second call plans the same days under the same ids and differs only in the advice, so the
  // old text must be replaced, not joined by a second set.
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
  // While the sign-in is loading, a missing worker proves nothing and the plan has to stay. Once
  // loading is over, the same missing worker means that the plan is forgotten.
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
  // Counted from 10 June, index 10 is the 20th, ten days ahead, and index 15 is the 25th, fifteen
  // days ahead. The search ends after fourteen days, on the 24th, so only the first is planned.
  for (const index of [10, 15]) days[index] = { ...days[index]!, status: 'scheduled', shifts: [shift] as never };
  const datedPlan = { version: 1, coverage: 'complete', fromDayKey: '2026-06-10', throughDayKey: '2026-06-29', days };
  const ids = planScheduleAlarms({ datedPlan }, at('2026-06-10', 8)).map(({ id }) => id);
  expect(ids).toEqual(['schedule-alarm-2026-06-20']);
  const [bare] = planScheduleAlarms({ weeklySchedule: { monday: true } }, at('2026-06-10', 8));
  expect(bare!.body).toBe('Mâine. Telefonul te pontează singur când ajungi.');
});

test('what is right stays, what has changed is replaced, and without a worker nothing is left but other notices', async () => {
  const other = { identifier: 'other', content: { title: 'Alta', body: '' } };
  // Its identifier lacks the prefix of the alarms, so no pass may touch it. It stays scheduled
  // throughout and makes four with the three alarms.
  await getNotifications()!.post({ ...other, trigger: { type: 'date', at: Date.now() + 60_000 } });
  await syncScheduleAlarms(WEEKDAYS);
  const first = scheduled();
  expect(first).toHaveLength(4);

  // The spy still lets calls through; it shows that a second pass with an equal plan posts
  // nothing.
  const post = jest.spyOn(getNotifications()!, 'post');
  await syncScheduleAlarms(WEEKDAYS);
  expect(post).not.toHaveBeenCalled();
  expect(scheduled()).toEqual(first);

  // Days, ids and ringing times stay the same, so the changed text alone has to be enough for a
  // replacement.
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
  // A missing key counts as on. The alarms are then planned once more, so that the null schedule
  // has something to remove.
  await keyValue.removeItem(SCHEDULE_ALARMS_TOGGLE_KEY);
  await syncScheduleAlarms(later);
  await syncScheduleAlarms(null);
  expect(scheduled()).toMatchObject([other]);
});

describe('what the office changes before a shift', () => {
  // Tuesday.
  const DAY = '2026-06-16';
  // Later than 19:00, so the worker already counts as knowing Tuesday's shifts, and a change to
  // them has to be told.
  const EVENING = '2026-06-15 21:30';
  const shift = (startTime: string, endTime: string, projectName = 'Bloc A'): ScheduleShift => {
    return { projectId: projectName, assignmentId: startTime, projectName, startTime, endTime };
  };
  const MORNING = shift('08:00', '12:00');
  const AFTERNOON = shift('14:00', '18:00', 'Bloc B');
  // Called without shifts it still covers all three days, with Tuesday off: a known free day, not
  // a missing plan.
  const planned = (...shifts: ScheduleShift[]): WorkerSchedule => {
    const days = ['2026-06-15', DAY, '2026-06-17'].map((dayKey) => {
      const isWorking = dayKey === DAY && shifts.length > 0;
      return { dayKey, status: isWorking ? 'scheduled' : 'off', shifts: isWorking ? shifts : [] };
    });
    const coverage = { fromDayKey: '2026-06-15', throughDayKey: '2026-06-17' };
    return { datedPlan: { version: 1, coverage: 'complete', ...coverage, days } };
  };
  const office = jest.spyOn(officeTime, 'now');
  const settings = jest.spyOn(pontajModeService, 'getConfig');
  const setMode = (mode: string) => settings.mockReturnValue({ mode, runtimeConfigHydration: 'resolved' } as never);
  const setTime = (time: string) => {
    const [day, hours, minutes] = time.split(/[ :]/) as [string, string, string];
    office.mockReturnValue(romaniaWallTimeToInstant(day, Number(hours), Number(minutes)) as never);
  };
  // The session is captured anew for each call, so followPlan finds it current and does not stop
  // halfway.
  const follow = (schedule: WorkerSchedule | null) => followPlan({ status: 'ok', schedule } as never, captureSession());
  const told = () => phone.notifications.state().shown.map(({ content }) => `${content.title}. ${content.body}`);

  beforeEach(async () => {
    for (const name of ['notifications', 'locationForeground', 'locationBackground'] as const) {
      phone.permissions.set(name, 'granted');
    }
    phone.application.setState('background');
    // A new worker each time makes the timer service drop the plan it kept for the one before, so
    // no test compares with the plan of another.
    signInAs({ companyId: 'c1', workerId: `w${Math.random()}` });
    useAuthStore.setState({ trackingConsentAccepted: true });
    setMode('full_auto');
    await clearTray();
  });
  afterAll(() => jest.restoreAllMocks());

  test('is followed five minutes around it, whatever else the office says', async () => {
    // Only the schedule is read from the answer. The tolerance of 30 is not kept with it, so the
    // timer falls back to its own five minutes.
    await followPlan({ schedule: WEEKDAYS, config: { scheduleTolerance: 30 } } as never, captureSession());
    expect(await scheduleTimerService.knownSchedule()).toEqual({ ...WEEKDAYS, startsAlone: true });
  });

  // Each row gives the office time, the plans in the order in which they arrive, and what the tray
  // shows at the end. Notices for a day share one id, so a later one takes the place of an earlier
  // one. Only shifts still to come are compared: at 09:00 the loss of the 08:00 shift changes
  // nothing, while the loss of the one at 14:00 does, and the notice then lists the whole day,
  // morning included. A first plan has nothing to differ from, and before 19:00 the evening alarm
  // will tell the new plan anyway.
  const ALONE = 'Telefonul te pontează singur când ajungi.';
  const FREE = 'Nu lucrezi marți. Firma ți-a schimbat programul. Ești liber.';
  test.each<[string, string, (WorkerSchedule | null)[], string[]]>([
    ['is cancelled', EVENING, [planned(MORNING), planned()], [FREE]],
    [
      'is cancelled and given back',
      EVENING,
      [planned(MORNING), planned(), planned(MORNING)],
      [`Lucrezi marți. 08:00–12:00 la Bloc A. ${ALONE}`],
    ],
    ['goes with his last site', EVENING, [planned(MORNING), null], [FREE]],
    [
      'goes with his last site, and another one comes',
      EVENING,
      [planned(MORNING), null, planned(AFTERNOON)],
      [`Lucrezi marți. 14:00–18:00 la Bloc B. ${ALONE}`],
    ],
    [
      'is the second of a day',
      EVENING,
      [planned(MORNING, AFTERNOON), planned(MORNING)],
      [`Lucrezi marți. 08:00–12:00 la Bloc A. ${ALONE}`],
    ],
    [
      'is the second of a day that has begun',
      `${DAY} 09:00`,
      [planned(MORNING, AFTERNOON), planned(MORNING)],
      [`Lucrezi marți. 08:00–12:00 la Bloc A. ${ALONE}`],
    ],
    [
      'is given back and then made longer',
      EVENING,
      [planned(), planned(MORNING), planned(shift('08:00', '17:00'))],
      [`Lucrezi marți. 08:00–17:00 la Bloc A. ${ALONE}`],
    ],
    ['has begun', `${DAY} 09:00`, [planned(MORNING), planned()], []],
    ['is told for the first time', EVENING, [planned(MORNING)], []],
    ['is told in the evening', '2026-06-15 18:59', [planned(MORNING), planned()], []],
    ['stays as it is', EVENING, [planned(MORNING), { ...planned(MORNING), projectName: 'Alta' }], []],
  ])('reaches him until that day is over when it %s', async (_, time, plans, expected) => {
    setTime(time);
    for (const plan of plans) await follow(plan);
    await tidyTray();
    expect(told()).toEqual(expected);
    // The notice is about Tuesday, so it outlasts the evening on which it came and goes only once
    // that day is over.
    setTime(`${DAY} 23:59`);
    await tidyTray();
    expect(told()).toEqual(expected);
    setTime('2026-06-17 00:01');
    await tidyTray();
    expect(told()).toEqual([]);
  });

  test.each([
    ['has not allowed his phone to look', () => phone.permissions.set('locationBackground', 'denied'), 'Pontează-te'],
    ['switches his location off for the night', () => phone.permissions.setLocationServices(false), 'Telefonul te'],
  ])('tells whoever %s how he is recorded in the morning, and takes that for no change', async (_, turn, advice) => {
    // Plans are compared by what the firm's settings allow, without asking the phone, so the same
    // plan after turn is no change. The advice in a real change does ask for the permission, but
    // not whether location is switched on.
    setTime(EVENING);
    await follow(planned(MORNING));
    turn();
    await follow(planned(MORNING));
    expect(told()).toEqual([]);
    await follow(planned(AFTERNOON));
    expect(told()).toEqual([expect.stringContaining(`la Bloc B. ${advice}`)]);
    // The setup before each test grants permissions but leaves this switch alone, so it is put
    // back here.
    phone.permissions.setLocationServices(true);
  });

  test('reaches him also where it is how he is clocked in, unless he has chosen that himself', async () => {
    setTime(EVENING);
    await follow(planned(MORNING));
    // His own consent is left out of the comparison, so taking it back and giving it again tells
    // him nothing. The mode set by the firm is part of it: with manual the same shift reads
    // differently and is told.
    useAuthStore.setState({ trackingConsentAccepted: false });
    await renewPlannedNotices();
    await follow(planned(MORNING));
    useAuthStore.setState({ trackingConsentAccepted: true });
    await follow(planned(MORNING));
    expect(told()).toEqual([]);
    setMode('manual');
    await follow(planned(MORNING));
    expect(told()).toEqual(['Lucrezi marți. 08:00–12:00 la Bloc A. Pontează-te când ajungi.']);
  });
});
