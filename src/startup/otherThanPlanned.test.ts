/*
 * Lives through days that turn out otherwise than published, with leave, a free day, a changed
 * shift or the kiosk of another site, and checks the hours booked and the notifications heard.
 * Each test first puts a simulated phone and its server into the shared pocket, then moves the
 * worker and the time. The helpers read that pocket when they are called, so they work only once a
 * test has begun. Most expectations come after some further time, so that the phone can notice and
 * report what happened.
 */
import { DEMONSTRATION } from '@simulator/backend';
import { closeEntry, openEntry } from '@simulator/backend/rules/toldVisits';
import type { AttendanceMode } from '@simulator/backend/schema';
import { type PhoneInPocket, putPhoneIntoPocket } from '@simulator/testing/phoneInPocket';
import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaDateKey, weekdayOfKey } from '@/utils/romaniaDay';
import { formatWorkerTime } from '@/utils/workerDate';

const MINUTE = 60_000;
const { ion: workerId } = DEMONSTRATION.workers;
const { aviatiei: projectId } = DEMONSTRATION.sites;

let pocket: PhoneInPocket;
// Closed after each test, also a failed one, before the next puts in its own.
afterEach(() => pocket.close());

const today = () => toRomaniaDateKey(pocket.phone.time.now());
const pass = (minutes: number) => pocket.phone.time.advance(minutes * MINUTE);
/**
 * The moment has to lie ahead, as the difference is handed on as it is: at 07:30, going on until
 * 12:00 advances four and a half hours.
 */
const passUntil = (dayKey: string, hour: number, minute = 0) => {
  const { time } = pocket.phone;
  return time.advance(romaniaWallTimeToInstant(dayKey, hour, minute) - time.now());
};
/**
 * In these tests a site is named to begin work and left out to end it. The success is checked
 * right here, so a refused press fails the test at once.
 */
const press = async (site?: string) =>
  expect(await pocket.phone.application.wake('PressAttendance', { site })).toMatchObject({ success: true });
/**
 * Gives each notification as its time and title, for example "17:45 Continui munca", so that a
 * test can check both in one string.
 */
const heard = () =>
  pocket.phone.notifications
    .heard()
    .map(({ deliveredAt, content }) => `${formatWorkerTime(deliveredAt!)} ${content.title}`);
/**
 * Leaves out whatever was checked in before this shift. The expectations below count on the newest
 * entry coming first.
 */
const entries = () =>
  pocket.backend.controls.listEntries({ workerId }).filter(({ checkIn }) => checkIn >= pocket.shiftStart);
const WEEK = [0, 1, 2, 3, 4, 5, 6];
/**
 * While the phone is still being prepared, the pocket is not yet assigned, so begin has to hand in
 * the server it was given.
 */
const publish = (weekdays: number[], { controls } = pocket.backend) =>
  controls.publishShift({ workerId, projectId, weekdays, startTime: '08:00', endTime: '17:00' });
const begin = async (attendanceMode: AttendanceMode = 'full_auto') => {
  pocket = await putPhoneIntoPocket('./src/startup/workday.scenario', (backend) => {
    backend.controls.setAttendanceRules({ workerId, attendanceMode });
    publish(WEEK, backend);
  });
};

// The shifts stay published under the leave. Twelve minutes on the site must book nothing, and
// waiting until 19:05 takes in the planned end at 17:00 as well.
test('on leave nobody hears that he works, and fetching his tools is no visit', async () => {
  await begin('scheduled_auto');
  const tomorrow = addDaysToKey(today(), 1);
  for (const dayKey of [today(), tomorrow]) pocket.backend.controls.giveLeaveDay({ workerId, dayKey });
  await pass(30);
  pocket.arrive();
  await pass(12);
  pocket.leave();
  await passUntil(today(), 19, 5);
  expect(entries()).toEqual([]);
  expect(heard()).toEqual([]);
  const { scheduled } = pocket.phone.notifications.state();
  // The days for which notifications are still scheduled. Leave has to silence its own days and no
  // more: tomorrow is missing, the day after is there.
  const planned = scheduled.map(({ content: { data } }) => data?.lastDay ?? data?.day);
  expect(planned).toContain(addDaysToKey(tomorrow, 1));
  expect(planned).not.toContain(tomorrow);
});

/** Whom the phone records alone, the office or a kiosk checks in on such a day: he has no button. */
const callIn = async (isOnLeave = false) => {
  await begin('semi_auto');
  // Two ways to have no work today: leave over a shift that stays published, or the shift
  // published for the other six weekdays. If today is weekday 3, those are 0, 1, 2, 4, 5 and 6.
  if (isOnLeave) pocket.backend.controls.giveLeaveDay({ workerId, dayKey: today() });
  else publish(WEEK.filter((day) => day !== weekdayOfKey(today())));
  await pass(30);
  pocket.arrive();
};

test.each([
  ['on a free day', false, () => undefined],
  ['on leave, and without a network', true, () => pocket.phone.network.disconnect()],
])('whoever is called in %s, says that he has finished, and stays on the site has one visit', async (...day) => {
  // The first value serves only the title of the test.
  const [, isOnLeave, begins] = day;
  await callIn(isOnLeave);
  // In the second case the network goes after the arrival and before both presses, and returns 3
  // hours and 10 minutes later, so the server hears of them late.
  begins();
  await press(projectId);
  await pass(3 * 60);
  await press();
  await pass(10);
  pocket.phone.network.connect();
  await pass(90);
  // Exactly one entry: the 90 minutes that he stays on after finishing must not open a second one.
  expect(entries()).toEqual([expect.objectContaining({ operationalState: 'closed', payrollStatus: 'eligible' })]);
});

describe('whoever goes home without a press has his hours', () => {
  const leaveUnsaid = async () => {
    const leftAt = pocket.phone.time.now();
    pocket.leave();
    await pass(60);
    // Leaving at 12:00, a check-out at 12:01 passes and one at 12:02 does not. Without an entry
    // the value is NaN, which fails as well.
    expect(Math.abs(Number(entries()[0]?.checkOut) - leftAt)).toBeLessThan(2 * MINUTE);
    expect(entries().map(({ operationalState }) => operationalState)).toEqual(entries().map(() => 'closed'));
  };

  test('on a free day on which he was called in, also after an hour of lunch at home', async () => {
    await callIn();
    await press(projectId);
    await pass(4 * 60);
    await leaveUnsaid();
    // The hour inside leaveUnsaid was his lunch. He does not press again, so the second entry has
    // to come from the arrival alone.
    pocket.arrive();
    await pass(4 * 60);
    await leaveUnsaid();
    expect(entries()).toHaveLength(2);
  });

  // Each row holds the title, what the office changes two hours into the visit, and the
  // notification he hears of it, if any.
  test.each<[string, () => void, string?]>([
    [
      'whose shift is cancelled while he works',
      () => {
        const [shift] = pocket.backend.controls.listShifts({ workerId });
        pocket.backend.controls.cancelShift({ shiftId: shift!._id, dayKey: today() });
      },
    ],
    [
      'whose leave is entered while he works',
      () => void pocket.backend.controls.giveLeaveDay({ workerId, dayKey: today() }),
    ],
    [
      'who is moved to another site while he works',
      () => {
        const [shift] = pocket.backend.controls.listShifts({ workerId });
        pocket.backend.controls.withdrawShift({ shiftId: shift!._id });
        const elsewhere = { projectId: DEMONSTRATION.sites.titan, startTime: '08:00', endTime: '17:00' };
        pocket.backend.controls.publishShift({ workerId, weekdays: WEEK, ...elsewhere });
      },
    ],
    [
      'who is made one by hand while he works',
      () => void pocket.backend.controls.setAttendanceRules({ workerId, attendanceMode: 'manual' }),
      'De acum te pontezi manual',
    ],
  ])('%s', async (...[, change, told]) => {
    await begin();
    pocket.arrive();
    await pass(2 * 60);
    change();
    await pass(60);
    await leaveUnsaid();
    // A row without a text demands silence: neither the change nor the departure may be announced.
    expect(heard()).toEqual(told ? [expect.stringContaining(told)] : []);
  });
});

/** He comes and goes by the kiosk of the next site. */
const passKioskElsewhere = async (minutes: number) => {
  // Both times come from the same moment before time moves: 20 minutes from 12:00 give 12:00 and
  // 12:20.
  const [checkIn, checkOut] = [0, minutes].map((later) => pocket.phone.time.now() + later * MINUTE) as [number, number];
  // Written straight into the server's data, as a kiosk does it without any part of the phone.
  const inTitan = pocket.backend.change((db) => {
    const project = db.get('projects', DEMONSTRATION.sites.titan)!;
    const place = { worker: db.get('workers', workerId)!, project };
    return openEntry(db, { ...place, at: checkIn, source: 'kiosk', operationId: 'in' });
  });
  await pass(minutes);
  pocket.backend.change((db) => closeEntry(db, inTitan, { at: checkOut, operationId: 'out' }));
  return { checkIn, checkOut };
};

test('whoever forgets his button, and comes and goes by the kiosk of the next site, has his afternoon, and no visit goes on', async () => {
  await begin('manual');
  await pass(5);
  pocket.arrive();
  await press(projectId);
  await pass(60);
  pocket.arrive(DEMONSTRATION.sites.titan);
  const { checkIn, checkOut } = await passKioskElsewhere(60);
  pocket.leave();
  await pass(30);
  // Back at the first site he would work on unseen.
  expect(heard()).toEqual([expect.stringContaining('Tura ta s-a încheiat')]);
  // A press without a site is refused here, as the first visit was broken off and none is left to
  // end.
  expect(await pocket.phone.application.wake('PressAttendance')).toMatchObject({ success: false });
  await pass(30);
  // The kiosk's visit comes first, being the newer one. The forgotten visit ends at the very
  // moment of the kiosk's check-in, so the two do not overlap.
  expect(entries()).toMatchObject([
    { checkIn, checkOut, payrollStatus: 'eligible' },
    { operationalState: 'interrupted', interruptedAt: checkIn, interruptionOperationId: expect.any(String) },
  ]);
});

test('whose phone lies in the locker while he passes the kiosk of the next site ends his day by its button', async () => {
  await begin();
  pocket.arrive();
  await passUntil(today(), 12);
  // No arrival at the second site comes before this: for the phone he has never left the first.
  await passKioskElsewhere(20);
  await passUntil(today(), 18, 10);
  await press();
  await pass(30);
  // Withdrawn entries are set aside. What remains is one closed visit at the first site, whose pay
  // waits for a review.
  expect(entries().filter(({ withdrawn }) => !withdrawn)).toMatchObject([
    { projectId, operationalState: 'closed', payrollStatus: 'blocked_review' },
  ]);
});

test('whoever has finished at his first site, and goes back to it from the second to work, has his afternoon, and is told of its end', async () => {
  const { titan } = DEMONSTRATION.sites;
  const shift = { workerId, weekdays: WEEK };
  // Does not use begin, which would publish 08:00 to 17:00 at the first site and leave no room for
  // a second shift.
  pocket = await putPhoneIntoPocket('./src/startup/workday.scenario', ({ controls }) => {
    controls.setAttendanceRules({ workerId, attendanceMode: 'full_auto' });
    controls.publishShift({ ...shift, projectId, startTime: '08:00', endTime: '12:00' });
  });
  pocket.backend.controls.publishShift({ ...shift, projectId: titan, startTime: '13:00', endTime: '17:00' });
  pocket.arrive();
  await passUntil(today(), 12);
  await press();
  pocket.leave();
  await passUntil(today(), 13);
  pocket.arrive(titan);
  await passUntil(today(), 14, 30);
  pocket.leave();
  await pass(3);
  // The phone tells its core all anew.
  pocket.backend.controls.giveLeaveDay({ workerId, dayKey: addDaysToKey(today(), 6) });
  await pass(30);
  // It is 15:03, and the shift at this site ended at 12:00. His return still has to open a third
  // entry.
  pocket.arrive();
  await passUntil(today(), 18);
  expect(entries().map((entry) => entry.projectId)).toEqual([projectId, titan, projectId]);
  // The day's last shift ends at 17:00 at the other site, and he is asked 45 minutes after that.
  expect(heard()).toContainEqual(expect.stringContaining('17:45 Continui munca'));
});
