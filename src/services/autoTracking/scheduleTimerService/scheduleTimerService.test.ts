/*
 * Runs the schedule timer service through whole days on a fake clock and compares what it asked
 * for, and when, with an expected log. The stubbed tracking, the attendance core and the time
 * tracking service all read and write the same few variables, above all the current visit, so a
 * check-in through one is seen by the others. Tests set the clock and these variables first, then
 * configure the service, then let time pass with passTo. Reminders are read back from the
 * simulated phone. The setup before each test resets the shared variables and storage, while
 * changes to the auth store outlive a test unless it undoes them.
 */
import { phone } from '@simulator/testing/phone';
import type { WorkSite } from '#platform/attendanceCore';
import { keyValue } from '#platform/keyValue';
import * as authority from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import * as continuation from '@/services/attendanceMode/attendanceContinuationService';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { tidyTray } from '@/services/notifications/tray';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { getNotifications } from '@/utils/notifications';
import { romaniaWallTimeToInstant, toRomaniaWallTime } from '@/utils/romaniaDay';
import { officeTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { type AutomationSchedule, ScheduleTimerService } from '.';
import { planNotices } from './notices';
import { scheduledDutyStop } from './timerState';

/**
 * Storage outlives a single service, which is what lets restart imitate a killed process. The
 * setup removes this key so that no test takes up the schedule of the one before.
 */
const STATE_KEY = '@schedule_timer_state';
const MINUTE = 60_000;
const SITE = { id: 'p1', name: 'Bloc A' } as WorkSite;
const DAYS = ['Sun', 'Mon', 'Tue', 'Wed', 'Thu', 'Fri', 'Sat'];

/** Each thing asked for, with the time on a clock in Romania. */
let log: string[];
/** Since when the worker is checked in, and whether the tracking knows of it or only the native core. */
let visit: { since: number; begunBy: 'schedule' | 'core'; projectId?: string } | null;
/** Until when the worker has said that he stays on. */
let staysUntil: number | null;
/**
 * The numbers count how many further attempts fail, each failure using one up; Infinity never runs
 * out. The flag for sites holds until a test resets it.
 */
let failures: { sites?: boolean; checkIn?: number; checkOut?: number };
let dutyStop: { companyId: string; workerId: string; dutyId: null; stoppedAt: number } | null;
/** He does not come, whatever the schedule says. */
let isAway: boolean;
let service: ScheduleTimerService;

/**
 * The day names start with Sunday because the weekday serves as an index with Sunday as 0. The
 * text follows the phone's own clock, so in tests with a clock offset the log shows phone time,
 * not office time.
 */
const shownAt = (instant: number) => {
  const { weekday, hours, minutes } = toRomaniaWallTime(instant);
  return `${DAYS[weekday]} ${String(hours).padStart(2, '0')}:${String(minutes).padStart(2, '0')}`;
};
const note = (what: string) => log.push(`${shownAt(Date.now())} ${what}`);

const tracking = {
  // A visit begun by the core is hidden here. The service can then learn of it only from the
  // core's projection or from the time tracking service, as with an arrival that the tracking did
  // not witness.
  getState: () => ({ checkInTime: visit?.begunBy === 'schedule' ? visit.since : null }),
  getSiteById: (id: string) => (id === SITE.id && !failures.sites ? SITE : null),
  // The attempt is logged before it can fail, so the log counts attempts, not successes. With
  // isAway the call ends without an error and without a visit, which is how a worker who did not
  // come looks to the service.
  async triggerScheduledCheckIn({ name }: WorkSite) {
    note(`in at ${name}`);
    if (failures.checkIn) {
      failures.checkIn -= 1;
      throw new Error('refused');
    }
    if (isAway) return;
    // With the native authority active the new visit belongs to the core. The check-out below then
    // refuses it without a log line, and an "out" can come only from the mocked
    // timeTrackingService.checkOut.
    visit = { since: Date.now(), begunBy: authority.isMobileNativeAttendanceAuthorityActive() ? 'core' : 'schedule' };
  },
  async triggerScheduledCheckOut() {
    if (visit?.begunBy !== 'schedule') return { success: false, error: 'no_current_site' };
    note('out');
    if (failures.checkOut) {
      failures.checkOut -= 1;
      return { success: false, error: 'core_silent' };
    }
    visit = null;
    return { success: true };
  },
};

function signIn(workerId: string): void {
  useAuthStore.setState({
    user: { id: workerId, workerId, companyId: 'c1', name: workerId, email: '', role: 'worker' },
    workerId,
  });
}

/**
 * Built anew on each call, so that a duty stop written or cleared in the middle of a test shows up
 * the next time the settings are read.
 */
const config = () => ({ privacyDutyStop: dutyStop, mode: 'scheduled_auto', runtimeConfigHydration: 'resolved' });

/** 15 June 2026 is a Monday. */
const at = (day: string, time: string) => {
  const [hours, minutes] = time.split(':').map(Number);
  return romaniaWallTimeToInstant(day, hours, minutes);
};
/**
 * Moves the fake clock by the distance still to go and runs the timers that fall due on the way,
 * with the promises they start. Plain setSystemTime only shifts the clock and fires nothing.
 */
const passTo = (instant: number) => jest.advanceTimersByTimeAsync(instant - Date.now());
const reminders = () =>
  phone.notifications.state().scheduled.filter(({ identifier }) => identifier.startsWith('schedule_auto_'));
/** What is left after the process was killed. */
const restart = () => {
  // The moment is read first and set again because clearing the timers also puts the fake clock
  // back to its start. The visit passes to the core, since the memory of the tracking died with
  // the process, and only what is in storage reaches the new service.
  const now = Date.now();
  jest.clearAllTimers();
  jest.setSystemTime(now);
  if (visit) visit.begunBy = 'core';
  service = new ScheduleTimerService();
};

/**
 * Without fixedDays the service works Monday to Friday: the first case of the schedule table
 * expects nothing between Friday 16:00 and Monday 07:55.
 */
const fixed = (startTime: string, endTime: string, fixedDays?: (number | string)[]): AutomationSchedule => ({
  scheduleType: 'fixed',
  fixedStartTime: startTime,
  fixedEndTime: endTime,
  fixedDays,
});
/**
 * The first and last keys become the range of the plan, so days must be listed in order. An empty
 * list makes a day off. The assignment is named after the start, so 08:00-16:00 and 08:00-18:00
 * are the same assignment with another end, while 13:00-18:00 is a new one.
 */
const dated = (days: Record<string, string[]>): AutomationSchedule => ({
  datedPlan: {
    version: 1,
    coverage: 'complete',
    fromDayKey: Object.keys(days)[0]!,
    throughDayKey: Object.keys(days).at(-1)!,
    days: Object.entries(days).map(([dayKey, times]) => ({
      dayKey,
      status: times.length > 0 ? 'scheduled' : 'off',
      shifts: times.map((time) => {
        const [startTime, endTime] = time.split('-') as [string, string];
        return { projectId: 'p1', projectName: 'Bloc A', assignmentId: `a-${startTime}`, startTime, endTime };
      }),
    })),
  },
});

beforeEach(async () => {
  // Friday 12 June at 18:00 is the moment for each test that sets no other, so a Monday shift is
  // still to come. setImmediate and nextTick stay real, and work queued through them needs no step
  // of the fake clock.
  jest.useFakeTimers({ now: at('2026-06-12', '18:00'), doNotFake: ['setImmediate', 'nextTick'] });
  await keyValue.removeItem(STATE_KEY);
  log = [];
  visit = null;
  staysUntil = null;
  dutyStop = null;
  failures = {};
  isAway = false;
  service = new ScheduleTimerService();
  signIn('ana');
  phone.permissions.set('notifications', 'granted');

  const owner = { companyId: 'c1', workerId: 'ana' };
  // The answer is put together at the time of the call, so it follows each change of visit. A
  // visit without a project counts as one at SITE.
  jest.spyOn(attendanceCoreModule, 'getUiProjection').mockImplementation(async () => {
    const activeSession = visit && {
      ...owner,
      projectId: visit.projectId ?? SITE.id,
      projectName: SITE.name,
      checkInTs: visit.since,
    };
    return { activeSession } as never;
  });
  // Without staysUntil the confirmation is null, which stands for a worker who has not said that
  // he stays.
  jest.spyOn(attendanceCoreModule, 'getAttendanceContinuationState').mockImplementation(async () => {
    return { ...owner, confirmation: staysUntil && { maxEndTsUtc: staysUntil } } as never;
  });
  const session = () => visit && { checkInTime: visit.since, projectId: visit.projectId };
  jest.spyOn(timeTrackingService, 'getActiveSession').mockImplementation(session as never);
  jest.spyOn(timeTrackingService, 'isCheckedIn').mockImplementation(() => session() !== null);
  jest.spyOn(timeTrackingService, 'refreshActiveSessionFromStorage').mockResolvedValue(null);
  // The duty stop is written before the outcome is known, so a failed check-out leaves one behind
  // as well. A failure still answers success, with a fallbackReason and the visit untouched: the
  // service cannot go by the success flag alone.
  jest.spyOn(timeTrackingService, 'checkOut').mockImplementation(async (_notes, options) => {
    note(options!.automatic ? 'out' : 'out by hand');
    if (options!.endsDuty) dutyStop = { companyId: 'c1', workerId: 'ana', dutyId: null, stoppedAt: Date.now() };
    if (failures.checkOut) {
      failures.checkOut -= 1;
      return { success: true, fallbackReason: 'progress_unknown:silent' };
    }
    visit = null;
    return { success: true };
  });
  jest.spyOn(timeTrackingService, 'clearExplicitDutyStop').mockImplementation(async () => {
    dutyStop = null;
  });
  jest.spyOn(pontajModeService, 'getConfig').mockImplementation(() => config() as never);
});
// The service is stopped while its mocks and the fake clock are still in place; otherwise its last
// calls would reach the real modules or leave timers behind.
afterEach(async () => {
  await service.stop();
  jest.restoreAllMocks();
  jest.useRealTimers();
});

/**
 * The site name logged when a schedule has no project. With project p1 the same check-in reads "in
 * at Bloc A".
 */
const NO_PROJECT = 'in at Pontaj programat';

test('a phone whose clock is an hour behind follows the hours of the office', async () => {
  // The office is an hour ahead of the phone. Its 07:55 is 06:55 on this phone and its 16:00 is
  // 15:00, which is what the log shows.
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(60 * MINUTE);
  jest.setSystemTime(at('2026-06-15', '04:00'));
  await service.configure(fixed('08:00', '16:00'), tracking);
  await passTo(at('2026-06-15', '20:00'));
  expect(log).toEqual([`Mon 06:55 ${NO_PROJECT}`, 'Mon 15:00 out']);
});

test('a visit ends with its shift though its arrival was told by a clock that has been set right since', async () => {
  jest.spyOn(authority, 'isMobileNativeAttendanceAuthorityActive').mockReturnValue(false);
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(0);
  visit = { since: at('2026-06-15', '16:55'), begunBy: 'core' };
  // The arrival was stamped 16:55 by a clock nine hours fast, and the session carries that offset:
  // 16:55 less nine hours is 07:55, inside the shift. Taken as it stands, the arrival would lie
  // after the end at 16:00 and the visit would not be closed.
  const held = () => visit && { checkInTime: visit.since, clockOffsetMs: -9 * 60 * MINUTE };
  jest.spyOn(timeTrackingService, 'getActiveSession').mockImplementation(held as never);
  jest.setSystemTime(at('2026-06-15', '12:00'));
  await service.configure(fixed('08:00', '16:00'), tracking);
  await passTo(at('2026-06-15', '20:00'));
  expect(log).toEqual(['Mon 16:00 out']);
});

test('a visit ends with its shift though the phone is a day ahead: the core stamps it without that clock', async () => {
  // Tuesday 10:00 on the phone is Monday 10:00 at the office, so the shift ends at Tuesday 16:00
  // by the phone. The arrival at Monday 07:52 is already true time; corrected by a day as well, it
  // would become Sunday and belong to no shift of Monday.
  jest.spyOn(serverTimeOffsetService, 'currentOffsetMs').mockReturnValue(-24 * 60 * MINUTE);
  visit = { since: at('2026-06-15', '07:52'), begunBy: 'core' };
  jest.setSystemTime(at('2026-06-16', '10:00'));
  await service.configure(fixed('08:00', '16:00'), tracking);
  await passTo(at('2026-06-16', '20:00'));
  expect(log).toEqual(['Tue 16:00 out']);
});

// Each case runs from 00:00 of the first date to 23:00 of the second. Check-in normally comes five
// minutes before the start, but not while the previous shift still runs: with 14:02 as both end
// and start, "out" and then "in" are expected at 14:02. In the nights of the clock change 22:00 to
// 06:00 lasts nine hours in October and seven in March, so an end reckoned as start plus eight
// hours would miss 06:00.
test.each<[name: string, from: string, to: string, AutomationSchedule, string[]]>([
  [
    'every work day of a fixed schedule, for as long as the process lives',
    '2026-06-12',
    '2026-06-16',
    fixed('08:00', '16:00'),
    [`Fri 07:55 ${NO_PROJECT}`, 'Fri 16:00 out', `Mon 07:55 ${NO_PROJECT}`, 'Mon 16:00 out'].concat([
      `Tue 07:55 ${NO_PROJECT}`,
      'Tue 16:00 out',
    ]),
  ],
  [
    'work days given by name',
    '2026-06-14',
    '2026-06-16',
    fixed('08:00', '16:00', ['marți']),
    [`Tue 07:55 ${NO_PROJECT}`, 'Tue 16:00 out'],
  ],
  [
    'a weekly schedule with a night shift',
    '2026-06-14',
    '2026-06-17',
    {
      scheduleType: 'weekly',
      projectId: 'p1',
      weeklySchedule: [
        { dayOfWeek: 1, startTime: '22:00', endTime: '06:00' },
        { dayOfWeek: 2, startTime: '08:00', endTime: '12:00', isOff: true },
      ],
    },
    ['Mon 21:55 in at Bloc A', 'Tue 06:00 out'],
  ],
  [
    'a night shift over the change to winter time',
    '2026-10-24',
    '2026-10-25',
    fixed('22:00', '06:00', [6]),
    [`Sat 21:55 ${NO_PROJECT}`, 'Sun 06:00 out'],
  ],
  [
    'a night shift over the change to summer time',
    '2027-03-27',
    '2027-03-28',
    fixed('22:00', '06:00', [6]),
    [`Sat 21:55 ${NO_PROJECT}`, 'Sun 06:00 out'],
  ],
  [
    'each shift of a dated plan, the last of which ends on a day off',
    '2026-06-15',
    '2026-06-16',
    dated({ '2026-06-15': ['09:00-13:00', '14:00-18:00', '22:00-06:00'], '2026-06-16': [] }),
    ['Mon 08:55 in at Bloc A', 'Mon 13:00 out', 'Mon 13:55 in at Bloc A', 'Mon 18:00 out'].concat([
      'Mon 21:55 in at Bloc A',
      'Tue 06:00 out',
    ]),
  ],
  [
    'shifts that follow one another without a pause',
    '2026-06-15',
    '2026-06-15',
    dated({ '2026-06-15': ['06:02-14:02', '14:02-22:02'] }),
    ['Mon 06:00 in at Bloc A', 'Mon 14:02 out', 'Mon 14:02 in at Bloc A', 'Mon 22:02 out'],
  ],
])('checks in and out on %s', async (_name, from, to, schedule, expected) => {
  jest.setSystemTime(at(from, '00:00'));
  await service.configure(schedule, tracking);
  await passTo(at(to, '23:00'));
  expect(log).toEqual(expected);
});

const NIGHT = fixed('22:00', '06:00', [1]);
/**
 * Both shifts exist on Monday alone, so whatever is logged on Tuesday belongs to the night shift
 * or to a late check-out.
 */
const DAY = fixed('08:00', '16:00', [1]);

// Times above 24:00 count on from Monday: 27:00 is Tuesday 03:00. An end missed by ten minutes is
// made up for at 16:10, one missed by an hour and a half is not. A start missed by an hour is made
// up for while the shift still runs, but nothing is done once the whole shift is over.
test.each<[name: string, AutomationSchedule, deadFrom: string, aliveAgain: string, string[]]>([
  ['in the middle of a shift', DAY, '10:00', '11:00', [`Mon 07:55 ${NO_PROJECT}`, 'Mon 16:00 out']],
  ['over the end of a shift', DAY, '10:00', '17:30', [`Mon 07:55 ${NO_PROJECT}`]],
  ['until just after the end', DAY, '10:00', '16:10', [`Mon 07:55 ${NO_PROJECT}`, 'Mon 16:10 out']],
  ['over midnight', DAY, '10:00', '25:00', [`Mon 07:55 ${NO_PROJECT}`]],
  ['within a night shift', NIGHT, '23:00', '27:00', [`Mon 21:55 ${NO_PROJECT}`, 'Tue 06:00 out']],
  ['over the end of a night shift', NIGHT, '23:00', '31:00', [`Mon 21:55 ${NO_PROJECT}`]],
  ['over the start of a shift', DAY, '07:00', '09:00', [`Mon 09:00 ${NO_PROJECT}`, 'Mon 16:00 out']],
  ['over a whole shift', DAY, '07:00', '17:00', []],
])('the process is dead %s', async (_name, schedule, deadFrom, aliveAgain, expected) => {
  // Adds hours and minutes to Monday midnight instead of using at, so that 25:00 and later run on
  // into Tuesday.
  const sinceMonday = (time: string) => {
    const [hours, minutes] = time.split(':').map(Number) as [number, number];
    return at('2026-06-15', '00:00') + (hours * 60 + minutes) * MINUTE;
  };
  jest.setSystemTime(at('2026-06-15', '06:00'));
  await service.configure(schedule, tracking);
  await passTo(sinceMonday(deadFrom));
  // The old timers must be gone before the clock jumps, so that nothing from the dead process can
  // fire. What the second configure knows of the morning comes from storage and from the visit.
  restart();
  jest.setSystemTime(sinceMonday(aliveAgain));
  await service.configure(schedule, tracking);
  await passTo(at('2026-06-16', '20:00'));
  expect(log).toEqual(expected);
});

// None of these expects an "in", since the worker is there by 07:30, before the schedule would act
// at 07:55. Leaving at 14:00 does not make the schedule bring him back, and a visit begun at
// 16:02, after the end, is not closed by it.
test.each<[name: string, visits: Record<string, 'comes' | 'goes'>, string[]]>([
  ['who was there before the start', { '07:30': 'comes' }, ['Mon 16:00 out']],
  ['who left early', { '07:30': 'comes', '14:00': 'goes' }, []],
  ['who came back after the end', { '07:30': 'comes', '15:00': 'goes', '16:02': 'comes' }, []],
])('a worker whom the native core checked in, %s', async (_name, visits, expected) => {
  jest.setSystemTime(at('2026-06-15', '06:00'));
  await service.configure(DAY, tracking);
  for (const [time, what] of Object.entries(visits)) {
    await passTo(at('2026-06-15', time));
    visit = what === 'comes' ? { since: Date.now(), begunBy: 'core' } : null;
  }
  await passTo(at('2026-06-15', '23:00'));
  expect(log).toEqual(expected);
});

describe('the schedule ends no visit but that of the shift which is ending', () => {
  const SPLIT = dated({ '2026-06-15': ['08:00-12:00', '13:00-17:00'], '2026-06-16': [] });
  const ON_SITE = { ...DAY, projectId: SITE.id };
  const monday = (time: string) => at('2026-06-15', time);

  // All four visits are already open when the application starts. The one through the pause began
  // at 07:52 for the first shift, yet it is closed at 17:00 with the second, which is the shift
  // running at 16:00. The others stay open: the end is six hours past, the site is another, or the
  // visit is from Sunday.
  test.each<[name: string, AutomationSchedule, since: number, projectId: string, opened: string, string[]]>([
    ['who stayed through the pause', SPLIT, monday('07:52'), 'p1', '16:00', ['Mon 17:00 out']],
    ['whom nobody saw leave', ON_SITE, monday('07:52'), 'p1', '22:00', []],
    ['who is at another site', ON_SITE, monday('13:00'), 'p2', '15:00', []],
    ['whose visit is of the day before', ON_SITE, at('2026-06-14', '08:00'), 'p1', '15:00', []],
  ])('a worker %s', async (_name, schedule, since, projectId, opened, expected) => {
    visit = { since, projectId, begunBy: 'core' };
    jest.setSystemTime(monday(opened));
    await service.configure(schedule, tracking);
    await passTo(monday('23:00'));
    expect(log).toEqual(expected);
  });

  test('a worker who has said that he stays on', async () => {
    visit = { since: monday('07:52'), begunBy: 'core' };
    // He stays until 19:00 but the test runs to 23:00: the schedule skips its own end at 16:00 and
    // does not make up for it when his time is over.
    staysUntil = monday('19:00');
    jest.setSystemTime(monday('15:55'));
    await service.configure(ON_SITE, tracking);
    await passTo(monday('23:00'));
    expect(log).toEqual([]);
  });

  test('a process that slept still believes in a visit that the core has ended', async () => {
    jest.setSystemTime(monday('07:00'));
    await service.configure(SPLIT, tracking);
    await passTo(monday('11:55'));
    // The core now reports a visit begun at 12:02, after the first shift ended at 12:00, while the
    // stub still holds the one from 07:55. The clock then jumps from 11:55 to 12:04, so the end is
    // handled late and has to go by the core's answer; no "out" may follow.
    const activeSession = { workerId: 'ana', projectId: 'p1', projectName: SITE.name, checkInTs: monday('12:02') };
    jest.mocked(attendanceCoreModule.getUiProjection).mockResolvedValue({ activeSession } as never);
    jest.setSystemTime(monday('12:04'));
    await passTo(monday('12:30'));
    expect(log).toEqual(['Mon 07:55 in at Bloc A']);
  });
});

// In the last case 23:00 lies after the move, so the worker does not leave by himself: the
// schedule has checked him out at 16:00. Ten minutes later the end moves to 18:00 and he is
// checked in again. Whoever left at 14:00 by his own choice is not, though his shift is extended
// in the same way.
test.each<[what: string, leavesAt: string, movedAt: string, to: string, expected: string[]]>([
  ['after he left, for those who stay on', '14:00', '14:30', '08:00-18:00', []],
  ['to later than he was there', '10:00', '10:30', '13:00-18:00', ['Mon 12:55 in at Bloc A', 'Mon 18:00 out']],
  ['when it has just ended', '23:00', '16:10', '08:00-18:00', ['Mon 16:10 in at Bloc A', 'Mon 18:00 out']],
])('the office moves a shift %s', async (_what, leavesAt, movedAt, to, expected) => {
  jest.setSystemTime(at('2026-06-15', '06:00'));
  await service.configure(dated({ '2026-06-15': ['08:00-16:00'] }), tracking);
  await passTo(Math.min(at('2026-06-15', leavesAt), at('2026-06-15', movedAt)));
  // Comparing the times as text works because all are written with two digits for the hour.
  if (leavesAt < movedAt) visit = null;
  await passTo(at('2026-06-15', movedAt));
  // Emptied so that the expectation covers only what follows the move.
  log = [];
  await service.configure(dated({ '2026-06-15': [to] }), tracking);
  await passTo(at('2026-06-15', '23:00'));
  expect(log).toEqual(expected);
});

test('a worker who looks at his phone just after one shift gave way to the next is left checked in', async () => {
  visit = { since: at('2026-06-15', '07:52'), begunBy: 'core' };
  jest.setSystemTime(at('2026-06-15', '12:08'));
  // No time passes after this call: both steps are done within configure. The old visit is closed
  // eight minutes late and the running shift begun at the same minute, so the worker ends up
  // checked in.
  await service.configure(dated({ '2026-06-15': ['08:00-12:00', '12:00-17:00'] }), tracking);
  expect(log).toEqual(['Mon 12:08 out', 'Mon 12:08 in at Bloc A']);
});

// The visit is from Sunday, when DAY has no shift, so no end of a shift closes it. Without the
// core it is closed when Monday's shift is due, at 07:55, and the check-in follows in the same
// minute.
test.each(['08:00', '18:00'])(
  'on a phone without the core a forgotten visit since %s keeps nobody from his next shift',
  async (since) => {
    jest.spyOn(authority, 'isMobileNativeAttendanceAuthorityActive').mockReturnValue(false);
    visit = { since: at('2026-06-14', since), begunBy: 'core' };
    jest.setSystemTime(at('2026-06-15', '07:00'));
    await service.configure({ ...DAY, projectId: SITE.id }, tracking);
    await passTo(at('2026-06-15', '09:00'));
    expect(log).toEqual(['Mon 07:55 out', 'Mon 07:55 in at Bloc A']);
    // The closing is automatic and leaves its end to the office, so the 07:55 at which it happens
    // is not passed off as the time he left.
    expect(timeTrackingService.checkOut).toHaveBeenCalledWith(undefined, { automatic: true, leavesEndToOffice: true });
  },
);

test('on a phone without the core a worker who has left by his own hand is checked in for his next shift', async () => {
  jest.spyOn(authority, 'isMobileNativeAttendanceAuthorityActive').mockReturnValue(false);
  let checkInTime: number | null = null;
  // This tracking sets checkInTime when it checks in and does not clear it when the visit ends
  // elsewhere. After 11:30 it still claims a check-in and rejects the check-out at 12:00, and
  // neither may keep the shift of 13:00 from beginning at 12:55.
  const deafToOthers = {
    ...tracking,
    getState: () => ({ checkInTime }),
    async triggerScheduledCheckIn(site: WorkSite) {
      await tracking.triggerScheduledCheckIn(site);
      checkInTime = Date.now();
      visit = { since: checkInTime, begunBy: 'core' };
    },
    triggerScheduledCheckOut: () => Promise.reject(new Error('Nu ești pontat')),
  };
  jest.setSystemTime(at('2026-06-15', '07:00'));
  await service.configure(dated({ '2026-06-15': ['08:00-12:00', '13:00-17:00'] }), deafToOthers);
  await passTo(at('2026-06-15', '11:30'));
  visit = null;
  await passTo(at('2026-06-15', '14:00'));
  expect(log).toEqual(['Mon 07:55 in at Bloc A', 'Mon 12:55 in at Bloc A']);
});

test('nobody is checked out who did not come, and the next day he is awaited again', async () => {
  // The check-in raises no error but brings no visit. It counts as done for that shift, hence one
  // line a day and not one a minute, and with nobody checked in no "out" is due at 16:00.
  isAway = true;
  jest.setSystemTime(at('2026-06-15', '07:00'));
  await service.configure(fixed('08:00', '16:00'), tracking);
  await passTo(at('2026-06-16', '09:00'));
  expect(log).toEqual([`Mon 07:55 ${NO_PROJECT}`, `Tue 07:55 ${NO_PROJECT}`]);
});

test('what fails is tried again, and never what succeeded', async () => {
  jest.setSystemTime(at('2026-06-15', '07:57'));
  // Two refusals give three check-ins a minute apart, from 07:57 to 07:59, and then no more. The
  // one failed check-out is repeated at 16:07, and that success ends the attempts.
  failures = { checkIn: 2, checkOut: 1 };
  await service.configure({ ...DAY, projectId: 'p1' }, tracking);
  await passTo(at('2026-06-15', '23:00'));
  expect(log).toEqual([
    'Mon 07:57 in at Bloc A',
    'Mon 07:58 in at Bloc A',
    'Mon 07:59 in at Bloc A',
    'Mon 16:00 out',
    'Mon 16:07 out',
  ]);

  // A site that cannot be found is looked for again each minute: four times from 07:56 to just
  // before 08:00. Once it is there, the look at 08:00 leads to the check-in.
  failures = { sites: true };
  const looked = jest.spyOn(tracking, 'getSiteById');
  jest.setSystemTime(at('2026-06-22', '07:56'));
  await service.configure({ ...DAY, projectId: 'p1' }, tracking);
  await passTo(at('2026-06-22', '08:00') - 1);
  expect(looked).toHaveBeenCalledTimes(4);
  failures = {};
  await passTo(at('2026-06-22', '08:10'));
  expect(log.at(-1)).toBe('Mon 08:00 in at Bloc A');
});

// With 4, four check-outs fail and the fifth goes through at 16:32. With Infinity none does, and
// the last attempt is at 16:57 though the test runs on to 23:00, so the service gives up within an
// hour of the end.
test.each([
  ['checks out as soon as the core answers', 4, 'Mon 16:32 out'],
  ['leaves the visit to the core when that takes an hour', Number.POSITIVE_INFINITY, 'Mon 16:57 out'],
])('a phone on which each request runs into its limit %s', async (_, checkOut, last) => {
  jest.setSystemTime(at('2026-06-15', '07:57'));
  await service.configure(DAY, tracking);
  await passTo(at('2026-06-15', '15:59'));
  const projection = jest.mocked(attendanceCoreModule.getUiProjection);
  // The working answer is kept aside because mockRejectedValue replaces it. From 15:59 to 16:10
  // the service cannot learn whether anybody is checked in; after that it can, but the check-outs
  // themselves fail.
  const answer = projection.getMockImplementation()!;
  projection.mockRejectedValue(new Error('native_silent'));
  await passTo(at('2026-06-15', '16:10'));
  projection.mockImplementation(answer);
  failures = { checkOut };
  await passTo(at('2026-06-15', '23:00'));
  expect(log.at(-1)).toBe(last);
});

test('a check-out whose outcome is open is asked for until nobody is checked in', async () => {
  visit = { since: at('2026-06-15', '07:30'), begunBy: 'core' };
  // The first check-out answers success with a fallbackReason and leaves the visit open. The
  // service asks again after five minutes, and the log ends there because the visit is then gone.
  failures = { checkOut: 1 };
  jest.setSystemTime(at('2026-06-15', '16:05'));
  await service.configure(DAY, tracking);
  await passTo(at('2026-06-15', '20:00'));
  expect(log).toEqual(['Mon 16:05 out', 'Mon 16:10 out']);
});

test('the end of duty that a scheduled check-out wrote is taken back before the next check-in, the worker’s own is not', async () => {
  jest.setSystemTime(at('2026-06-15', '07:00'));
  await service.configure(fixed('08:00', '16:00'), tracking);
  await passTo(at('2026-06-15', '17:00'));
  // The service remembers the moment of the stop that its own check-out wrote. That moment is what
  // later tells its own stop from one the worker made.
  expect(scheduledDutyStop.getState().at).toBe(dutyStop!.stoppedAt);
  await passTo(at('2026-06-16', '09:00'));
  expect(dutyStop).toBeNull();
  expect(timeTrackingService.clearExplicitDutyStop).toHaveBeenCalledWith('c1', 'ana');

  await passTo(at('2026-06-16', '17:00'));
  // A stop at 17:00 no longer matches the remembered 16:00, so it counts as the worker's own. The
  // comparison with toBe shows that the same object is still there the next morning, neither
  // cleared nor rewritten.
  const own = { ...dutyStop!, stoppedAt: Date.now() };
  dutyStop = own;
  await passTo(at('2026-06-17', '09:00'));
  expect(dutyStop).toBe(own);
});

test('a check-out that the core never takes does not keep the worker from being located the next day', async () => {
  jest.setSystemTime(at('2026-06-15', '07:00'));
  // Each failed attempt still writes a duty stop, as the mock does so before it fails. By 08:01
  // the next day the stop has to be gone, though no check-out ever succeeded.
  failures = { checkOut: Number.POSITIVE_INFINITY };
  await service.configure(fixed('08:00', '16:00'), tracking);
  await passTo(at('2026-06-16', '08:01'));
  expect(dutyStop).toBeNull();
  visit = { since: Date.now(), begunBy: 'core' };
  await passTo(at('2026-06-16', '16:01'));
  expect(log.at(-1)).toBe('Tue 16:00 out');
});

describe('stopping', () => {
  beforeEach(() => jest.setSystemTime(at('2026-06-15', '07:00')));

  test('ends everything, also what waited for storage or for a retry', async () => {
    // Left without await on purpose, so that stop arrives while configure still waits for storage.
    // Had configure gone on afterwards, the log would hold a check-in at 07:55.
    const configured = service.configure(DAY, tracking);
    await service.stop();
    await configured;
    await passTo(at('2026-06-15', '07:56'));
    failures = { checkIn: 1 };
    await service.configure(DAY, tracking);
    expect(log).toEqual([`Mon 07:56 ${NO_PROJECT}`]);
    expect(reminders()).not.toEqual([]);
    // The check-in of 07:56 has failed and waits for its retry. Being no longer eligible must
    // cancel that as well as the reminders, so the log stays at one line until 23:00.
    await service.configure(DAY, tracking, { eligible: false });
    expect(reminders()).toEqual([]);
    await passTo(at('2026-06-15', '23:00'));
    expect(log).toHaveLength(1);
  });

  test('gives way to a configuration that follows at once', async () => {
    await service.configure(DAY, tracking);
    // Stop is called first and both run together. If its clearing came last, it would take away
    // the reminders of the new schedule. Only the start at 09:00 is expected, since nobody is
    // checked in and the end is told only to whoever is at work.
    await Promise.all([service.stop(), service.configure(fixed('09:00', '12:00', [1]), tracking)]);
    expect(reminders().map(({ trigger }) => trigger)).toEqual([{ type: 'weekly', weekday: 2, hour: 9, minute: 0 }]);
    await passTo(at('2026-06-15', '23:00'));
    expect(log).toEqual([`Mon 08:55 ${NO_PROJECT}`, 'Mon 12:00 out']);
  });
});

test('the next worker on the phone begins afresh; the same one offline goes on with his last schedule', async () => {
  jest.setSystemTime(at('2026-06-15', '07:00'));
  await service.configure(DAY, tracking);
  await passTo(at('2026-06-15', '09:00'));
  restart();
  // Follow is given no schedule and takes the stored one. The check-in of 07:55 is remembered too,
  // so nothing is asked for again between 09:00 and 10:00.
  await service.follow(tracking);
  await passTo(at('2026-06-15', '10:00'));
  expect(log).toEqual([`Mon 07:55 ${NO_PROJECT}`]);

  visit = null;
  restart();
  signIn('ion');
  // The stored schedule belongs to ana, so ion finds none. Once he is given one, he is checked in
  // at 10:00 because the shift is running and ana's check-in does not count for him.
  await service.follow(tracking);
  expect(service.getTodaySchedule()).toBeNull();
  await service.configure(DAY, tracking);
  expect(log).toEqual([`Mon 07:55 ${NO_PROJECT}`, `Mon 10:00 ${NO_PROJECT}`]);

  service.leave();
  // A null plan also clears what is stored, so a later follow has nothing to take up.
  await service.keepPlan(null);
  await service.follow(tracking);
  expect(service.getTodaySchedule()).toBeNull();
});

describe('reminders', () => {
  // A weekly trigger is shown as weekday, hour and minute, with its type cut off, so "6 22 0" is
  // Friday 22:00. This relies on the order in which the trigger's fields are written.
  const planned = (schedule: AutomationSchedule) =>
    planNotices(schedule, officeTime.now()).map(({ identifier, trigger }) => [
      identifier.replace('schedule_auto_', ''),
      trigger.type === 'date' ? shownAt(trigger.at) : Object.values(trigger).slice(1).join(' '),
    ]);

  // Seen from Monday 07:00. Of the dated shifts both starts are past, so only the ends at 08:00
  // and 14:00 remain. The hour "8:00" without its leading zero cannot be read and costs Wednesday
  // its reminders, while Thursday keeps both. A null dated plan gives none although the fixed
  // hours are there.
  test.each<[name: string, AutomationSchedule, string[][]]>([
    [
      'a night shift ends on the next weekday',
      fixed('22:00', '06:30', [5, 6]),
      [
        ['checkin_5', '6 22 0'],
        ['checkout_5', '7 6 30'],
        ['checkin_6', '7 22 0'],
        ['checkout_6', '1 6 30'],
      ],
    ],
    [
      'a dated plan has one for each instant that is still to come',
      dated({ '2026-06-14': ['22:00-08:00'], '2026-06-15': ['06:00-14:00'], '2026-06-16': [] }),
      [
        ['checkout_2026-06-14_a-22:00', 'Mon 08:00'],
        ['checkout_2026-06-15_a-06:00', 'Mon 14:00'],
      ],
    ],
    [
      'a day whose times cannot be read has none',
      {
        scheduleType: 'weekly',
        weeklySchedule: [
          { dayOfWeek: 3, startTime: '8:00', endTime: '16:00' },
          { dayOfWeek: 4, startTime: '08:00', endTime: '16:00' },
        ],
      },
      [
        ['checkin_4', '5 8 0'],
        ['checkout_4', '5 16 0'],
      ],
    ],
    ['an unusable plan has none', { ...DAY, datedPlan: null }, []],
  ])('%s', (_name, schedule, expected) => {
    jest.setSystemTime(at('2026-06-15', '07:00'));
    expect(planned(schedule)).toEqual(expected);
  });

  test('say when the shift begins, and are none without permission', async () => {
    // The text names 08:00, the start of the shift, not 07:55 when the check-in is due.
    await service.configure({ ...DAY, projectId: 'p1' }, tracking);
    expect(reminders()[0]!.content).toMatchObject({
      title: 'Programul a început',
      body: 'Programul tău a început (08:00). Deschide aplicația ca să te pontăm automat — așa ești sigur că pontajul a fost înregistrat.',
      data: { type: 'schedule_auto_checkin', projectId: 'p1' },
    });
    phone.permissions.set('notifications', 'denied');
    await service.configure(DAY, tracking);
    expect(reminders()).toEqual([]);
  });

  test('leave the tray with the day of their shift when he has not come', async () => {
    useAuthStore.setState({ isLoading: false, isAuthenticated: true });
    phone.application.setState('background');
    // Planned on Friday for shifts on Monday, so both starts are still to come; they are then
    // posted at once to put them in the tray. The day shift lasts until the 15th and the night
    // shift until the 16th, so the tray holds two, then one, then none.
    const plan = planNotices(dated({ '2026-06-15': ['06:00-14:00', '22:00-06:30'] }), officeTime.now());
    for (const notice of plan.filter(({ identifier }) => identifier.includes('checkin'))) {
      await getNotifications()!.post({ ...notice, trigger: { type: 'now' } });
    }
    const told = async (day: string) => {
      jest.setSystemTime(at(day, '05:00'));
      await tidyTray();
      return phone.notifications.state().shown.map(({ content }) => content.body.match(/\d\d:\d\d/)![0]);
    };
    expect([await told('2026-06-15'), await told('2026-06-16'), await told('2026-06-17')]).toEqual([
      ['06:00', '22:00'],
      ['22:00'],
      [],
    ]);
  });

  // Either choice leads to the wording for checking in by hand, though the mode is scheduled_auto.
  // One reminder at a time is expected: the start while he is away, the end while he is at work.
  test.each([
    ['refuses to be located', { trackingConsentAccepted: false }],
    ['has yet to choose', { hasTrackingConsent: false }],
  ])('ask who %s to begin until he has, and then to end', async (_name, choice) => {
    useAuthStore.setState(choice);
    const asked = async () => {
      await service.configure(fixed('08:00', '16:00', [1]), tracking);
      // Cuts each text down to its last sentence, the part that says what to do.
      return reminders().map(({ content }) => content.body.replace(/.*\. /, ''));
    };
    expect(await asked()).toEqual(['Deschide aplicația și pontează-te.']);
    visit = { since: Date.now(), begunBy: 'core' };
    expect(await asked()).toEqual(['Deschide aplicația și încheie tura.']);
    useAuthStore.setState({ hasTrackingConsent: null, trackingConsentAccepted: null });
  });

  // The worker is checked in, so the start is not told in any of the cases. Infinity stands for
  // hours that are still published and 0 for hours long out of date.
  test.each([
    ['leave the end of published hours to the reminders of a duty', Number.POSITIVE_INFINITY, true, []],
    ['tell it once those hours are out of date', 0, true, ['Programul s-a terminat']],
    ['tell it to who refuses to be located', Number.POSITIVE_INFINITY, false, ['Programul s-a terminat']],
  ])('%s', async (_name, validUntil, trackingConsentAccepted, titles) => {
    jest.spyOn(continuation, 'getPublishedAttendancePolicy').mockReturnValue({ validUntil } as never);
    useAuthStore.setState({ trackingConsentAccepted });
    visit = { since: Date.now(), begunBy: 'core' };
    await service.configure(fixed('08:00', '16:00', [1]), tracking);
    // Put back before the expectation, so that a failure does not carry this choice into the next
    // test.
    useAuthStore.setState({ trackingConsentAccepted: null });
    expect(reminders().map(({ content }) => content.title)).toEqual(titles);
  });
});

describe('a worker whom his phone checks in', () => {
  const DEAF = expect.stringMatching(/\(08:00\)\. Telefonul nu vede unde ești: /);
  // Gives what keepPlan answered, followed by the texts of the reminders left on the phone, so
  // each step below checks both at once.
  const followed = async () => {
    const isKnown = await service.keepPlan(fixed('08:00', '16:00', [1]));
    return [isKnown, ...reminders().map(({ content }) => content.body)];
  };
  beforeEach(() => {
    // In this mode the phone follows the worker by his location, and the permissions are granted
    // so that each test can take away one at a time.
    jest.mocked(pontajModeService.getConfig).mockReturnValue({ ...config(), mode: 'full_auto' } as never);
    useAuthStore.setState({ trackingConsentAccepted: true });
    for (const name of ['locationForeground', 'locationBackground'] as const) phone.permissions.set(name, 'granted');
  });
  afterEach(() => {
    phone.permissions.setLocationServices(true);
    useAuthStore.setState({ trackingConsentAccepted: null });
  });

  test('is told at the start of his shift while it may not look where he is', async () => {
    expect(await followed()).toEqual([true]);
    phone.permissions.setLocationServices(false);
    expect(await followed()).toEqual([true, DEAF]);
    // Nobody knows yet in a new process what he has chosen.
    useAuthStore.setState({ trackingConsentAccepted: null });
    // Location is back on, but while his choice is unknown keepPlan answers false and leaves the
    // reminders as they were. Only when consent is known again is the text removed.
    phone.permissions.setLocationServices(true);
    expect(await followed()).toEqual([false, DEAF]);
    useAuthStore.setState({ trackingConsentAccepted: true });
    expect(await followed()).toEqual([true]);
    phone.permissions.set('locationBackground', 'denied');
    expect(await followed()).toEqual([true, DEAF]);
    useAuthStore.setState({ trackingConsentAccepted: false });
    expect(await followed()).toEqual([true]);
  });
});

describe('what the office plans', () => {
  const texts = () => reminders().map(({ content }) => content.body);
  const EARLY = fixed('08:00', '16:00', [1]);
  const LATE = fixed('09:00', '17:00', [1]);
  // Matches a text by the time in brackets alone, so these tests do not depend on the wording.
  const ringsAt = (...times: string[]) => times.map((time) => expect.stringContaining(`(${time})`));
  // The plan arrives on Friday evening without any tracking, so it sets reminders but starts no
  // check-ins until a test calls follow.
  beforeEach(() => service.keepPlan(EARLY));

  test('reaches his reminders and the next start while the application is closed', async () => {
    restart();
    // The new hours come to a process that has no tracking. They replace the reminder at once and
    // are stored, and after another restart follow checks in by them at 08:55.
    await service.keepPlan(LATE);
    expect(texts()).toEqual(ringsAt('09:00'));
    restart();
    await service.follow(tracking);
    await passTo(at('2026-06-15', '09:01'));
    expect(log).toEqual(['Mon 08:55 in at Pontaj programat']);
  });

  test('checks him in by the new hours at once while it is open', async () => {
    await service.follow(tracking);
    // Follow has already armed a check-in for 07:55. It has to be replaced, or the log would show
    // that one too.
    expect(await service.keepPlan(LATE)).toBe(true);
    await passTo(at('2026-06-15', '09:01'));
    expect(log).toEqual(['Mon 08:55 in at Pontaj programat']);
    // Taking the plan away while he is at work drops the reminders and the end of the shift: the
    // log still has one line at 20:00.
    await service.keepPlan(null);
    await passTo(at('2026-06-15', '20:00'));
    expect([log.length, texts()]).toEqual([1, []]);
  });

  test('rings for whoever has closed the application, and again after his reminders were taken away', async () => {
    await service.follow(tracking);
    // Leaving keeps the reminders on the phone, whereas stop removes them. The same plan given
    // again has to set them anew, so it may not be skipped as unchanged.
    service.leave();
    expect(texts()).toEqual(ringsAt('08:00'));
    await service.stop();
    expect(texts()).toEqual([]);
    expect(await service.keepPlan(EARLY)).toBe(true);
    expect(texts()).toEqual(ringsAt('08:00'));
  });

  test('rings for nobody whom his schedule does not check in, and stays as it is until that is known', async () => {
    const settings = jest.mocked(pontajModeService.getConfig);
    // While the settings are unresolved keepPlan answers false and the one reminder stays. Manual
    // mode and an open kiosk are both known answers: it says true and removes the reminders.
    settings.mockReturnValue({ ...config(), runtimeConfigHydration: 'unresolved' } as never);
    expect([await service.keepPlan(EARLY), texts().length]).toEqual([false, 1]);
    settings.mockReturnValue({ ...config(), mode: 'manual' } as never);
    expect([await service.keepPlan(EARLY), texts()]).toEqual([true, []]);
    settings.mockReturnValue(config() as never);
    await noteKioskOpened();
    expect([await service.keepPlan(EARLY), texts()]).toEqual([true, []]);
    // The kiosk is noted outside this test's mocks, so it is closed here to keep it from affecting
    // later tests.
    await noteKioskLeft();
  });
});
