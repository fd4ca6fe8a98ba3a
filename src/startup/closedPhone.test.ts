/*
 * Checks what a phone that nobody touches makes of the office's changes to sites, shifts, rules
 * and employment. Each test puts the phone into the pocket, changes something on the simulated
 * backend and lets simulated time pass, so that background runs can fetch it. The result is then
 * read from the phone's core, from the server's entries or from the notifications shown. The time
 * between a change and the next step matters: it is the phone's chance to hear of the change.
 */
import { DEMONSTRATION } from '@simulator/backend';
import { type PhoneInPocket, putPhoneIntoPocket } from '@simulator/testing/phoneInPocket';
import { addDaysToKey, romaniaWallTimeToInstant, toRomaniaDateKey } from '@/utils/romaniaDay';

// The worker never opens the application: whatever the office does, the phone's background runs alone learn of it.

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const { ion: workerId } = DEMONSTRATION.workers;
const { aviatiei, titan } = DEMONSTRATION.sites;

let pocket: PhoneInPocket;
/**
 * Called inside each test and not before it, because many tests need the office's data prepared in
 * their own way. The other helpers read pocket when they are called, so this has to come first.
 */
const begin = async (prepare?: Parameters<typeof putPhoneIntoPocket>[1]) => {
  pocket = await putPhoneIntoPocket('./src/startup/closedPhone.scenario', prepare);
};
afterEach(() => pocket.close());

const pass = (ms: number) => pocket.phone.time.advance(ms);
/**
 * Null when no visit is open.
 */
const openVisit = async () => (await pocket.phone.attendanceCore.projection())!.activeSession;
const isWatched = async () => (await pocket.phone.attendanceCore.projection())!.trackingEnabled;
const rules = () => pocket.backend.controls;
const WEEK = [0, 1, 2, 3, 4, 5, 6];
/**
 * Clears the worker's whole plan. A shift with weekdays is withdrawn twice, one without them once.
 */
const takeOffSites = () => {
  for (const { _id: shiftId, weekdays } of rules().listShifts({ workerId })) {
    if (weekdays.length > 0) rules().withdrawShift({ shiftId });
    rules().withdrawShift({ shiftId });
  }
};

/**
 * Moves the site north or south and keeps the rest of its location. A tenth of a degree of
 * latitude is about 11 km, so whoever stands at the true place is far outside the area.
 */
const moveSite = ({ change }: PhoneInPocket['backend'], byDegrees: number) =>
  change((db) => {
    const { location } = db.get('projects', aviatiei)!;
    db.patch('projects', aviatiei, { location: { ...location, lat: location.lat + byDegrees } });
  });

test('a site whose area the office corrects counts from then on for whoever stands there', async () => {
  await begin((backend) => moveSite(backend, 0.1));
  await pass(HOUR);
  moveSite(pocket.backend, -0.1);
  pocket.arrive();
  const correctedAt = pocket.phone.time.now();
  await pass(40 * MINUTE);
  // Fails without a visit too, because Number(undefined) is NaN and NaN is less than nothing. The
  // visit has to begin within 20 minutes of the correction, without anybody waking the phone.
  expect(Number((await openVisit())?.checkInTs) - correctedAt).toBeLessThan(20 * MINUTE);
});

test('a corrected site counts at once where the office has the phone ask for it', async () => {
  await begin((backend) => moveSite(backend, 0.1));
  await pass(HOUR);
  moveSite(pocket.backend, -0.1);
  expect(await pocket.phone.application.wake('RefreshSites')).toEqual({ siteRefresh: 'refreshed' });
  // The refreshed site must not depend on the process that fetched it, so that one is ended before
  // he arrives.
  await pocket.phone.application.kill();
  pocket.arrive();
  const toldAt = pocket.phone.time.now();
  await pass(10 * MINUTE);
  // Five minutes instead of the twenty of the test before: there is no waiting for a background
  // run to fetch the correction.
  expect(Number((await openVisit())?.checkInTs) - toldAt).toBeLessThan(5 * MINUTE);
});

test('whoever is sent to a new site can check in there by hand, though he first opens the application without a network', async () => {
  await begin((backend) => backend.controls.setAttendanceRules({ workerId, attendanceMode: 'manual' }));
  await pass(30 * MINUTE);
  takeOffSites();
  rules().publishShift({ workerId, projectId: titan, weekdays: WEEK, startTime: '08:00', endTime: '17:00' });
  // The last half hour with a network; what the background has not fetched by now cannot be
  // offered below.
  await pass(30 * MINUTE);
  pocket.phone.network.disconnect();
  expect(await pocket.phone.application.wake('OfferSites')).toEqual({
    byPosition: ['Reabilitare școală Titan'],
    byHand: ['Reabilitare școală Titan'],
  });
});

test('the core follows a change of how a worker is recorded, and of his firm’s longest shift', async () => {
  await begin((backend) => backend.controls.setAttendanceRules({ workerId, attendanceMode: 'manual' }));
  await pass(30 * MINUTE);
  pocket.arrive();
  await pass(30 * MINUTE);
  // He stands on the site, but in manual mode the core opens no visit for him.
  expect(await openVisit()).toBeNull();

  rules().setAttendanceRules({ workerId, attendanceMode: 'full_auto' });
  pocket.backend.change((db) => db.patch('companies', DEMONSTRATION.company, { maxShiftDurationMs: 2 * HOUR }));
  // The phone has to learn of both changes and open the visit within these 40 minutes, without a
  // new arrival.
  await pass(40 * MINUTE);
  expect(await openVisit()).not.toBeNull();
  // Together with what has already passed of the visit, this exceeds the new limit of two hours,
  // so the core ends it though he has not left.
  await pass(2 * HOUR);
  expect(await openVisit()).toBeNull();
});

test('a lunch no longer than the firm grants ends no visit, and nobody who goes home late is awaited back', async () => {
  await begin(({ controls, change }) => {
    const [shift] = controls.listShifts({ workerId });
    change((db) => {
      db.patch('assignments', shift!._id, { startTime: '08:00', endTime: '10:00', weekdays: WEEK });
      db.patch('companies', DEMONSTRATION.company, { lunchReturnGraceMinutes: 30 });
    });
  });
  pocket.arrive();
  await pass(HOUR);
  pocket.leave();
  // Twenty minutes away, less than the 30 that the firm grants, so the visit has to go on.
  await pass(20 * MINUTE);
  pocket.arrive();
  await pass(HOUR);
  const leftAt = pocket.phone.time.now();
  pocket.leave();
  // Less than the 30 minutes of grace. He leaves 60 + 20 + 60 = 140 minutes after he came, more
  // than the two hours of his shift, and his visit must be closed by now instead of waiting for a
  // return.
  await pass(15 * MINUTE);
  const [entry, ...others] = rules()
    .listEntries({ workerId })
    .filter(({ checkIn }) => checkIn >= pocket.shiftStart);
  // A second entry would mean that lunch had split the visit.
  expect(others).toEqual([]);
  expect(Math.abs(Number(entry?.checkOut) - leftAt)).toBeLessThan(2 * MINUTE);
});

test('made manual in mid-visit he is told so, still seen to leave, and then left to himself', async () => {
  await begin();
  pocket.arrive();
  await pass(30 * MINUTE);
  expect(await openVisit()).not.toBeNull();
  rules().setAttendanceRules({ workerId, attendanceMode: 'manual' });
  await pass(30 * MINUTE);
  const heard = pocket.phone.notifications.heard().map(({ content }) => content.title);
  // The full list is compared, so he hears of the change once and of nothing else.
  expect(heard).toEqual(['De acum te pontezi manual']);
  pocket.leave();
  await pass(90 * MINUTE);
  // A visit that was opened for him is also closed for him, although the mode has changed in
  // between.
  expect(await openVisit()).toBeNull();
  pocket.arrive();
  await pass(30 * MINUTE);
  // The next arrival is his own affair: with no visit open, manual mode begins none.
  expect(await openVisit()).toBeNull();
});

test('nobody is watched on a site that he has been taken off', async () => {
  await begin();
  await pass(30 * MINUTE);
  takeOffSites();
  // Without this half hour the phone could still be watching the old site when he arrives.
  await pass(30 * MINUTE);
  pocket.arrive();
  await pass(HOUR);
  expect(await openVisit()).toBeNull();
  expect(
    rules()
      .listEntries({ workerId })
      .filter(({ checkIn }) => checkIn > pocket.shiftStart),
  ).toEqual([]);

  rules().publishShift({ workerId, projectId: titan, weekdays: WEEK, startTime: '08:00', endTime: '17:00' });
  pocket.arrive(titan);
  await pass(HOUR);
  // Shows that the empty result above came from the plan and not from a phone that had stopped
  // watching altogether.
  expect(await openVisit()).toMatchObject({ siteId: titan });
});

test('until he has read a new notice of his firm, he is recorded as he agreed to last, and at the site of his present plan', async () => {
  await begin();
  await pass(30 * MINUTE);
  // From here on the firm requires a notice that he has not read, as nobody opens the application
  // in this test.
  pocket.backend.change((db) => db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice: true }));
  await pass(30 * MINUTE);
  takeOffSites();
  rules().publishShift({ workerId, projectId: titan, weekdays: WEEK, startTime: '08:00', endTime: '17:00' });
  await pass(30 * MINUTE);
  pocket.arrive();
  await pass(HOUR);
  // His earlier consent goes on, but not for the earlier site: the plan decides where he is
  // recorded.
  expect(await openVisit()).toBeNull();
  pocket.arrive(titan);
  await pass(HOUR);
  expect(await openVisit()).toMatchObject({ siteId: titan });
});

test('whoever is dismissed at home is no longer located', async () => {
  await begin();
  await pass(30 * MINUTE);
  rules().setWorkerActive({ workerId, isActive: false });
  // The office hears him once more first, and tells the run after that.
  await pass(HOUR);
  expect(await isWatched()).toBe(false);
});

// The second column is a function because the pocket does not exist yet when the table is built;
// it is called after begin.
test.each([
  ['is online', () => undefined],
  ['has no network', () => pocket.phone.network.disconnect()],
])(
  'whoever is dismissed while he is at work and %s is located until he leaves, and all his hours arrive',
  async (_, begins) => {
    await begin();
    begins();
    pocket.arrive();
    await pass(30 * MINUTE);
    rules().setWorkerActive({ workerId, isActive: false });
    await pass(30 * MINUTE);
    // An open visit keeps the watch on. Ending it at the dismissal would leave his departure
    // unseen.
    expect(await isWatched()).toBe(true);
    const leftAt = pocket.phone.time.now();
    pocket.leave();
    await pass(HOUR);
    pocket.phone.network.connect();
    await pass(HOUR);
    // The watch ends together with the visit, once he has left and the phone has been in touch
    // with the office.
    expect([await openVisit(), await isWatched()]).toEqual([null, false]);
    const [entry] = rules().listEntries({ workerId });
    expect(Math.abs(Number(entry?.checkOut) - leftAt)).toBeLessThan(2 * MINUTE);
  },
);

describe('before his shift', () => {
  // The notices on display whose title speaks of working. Others, such as the one about manual
  // mode, do not match and cannot disturb the exact lists below.
  const told = () =>
    pocket.phone.notifications
      .state()
      .shown.filter(({ content }) => /lucrezi/i.test(content.title))
      .map(({ content }) => `${content.title}: ${content.body}`);
  // Passes the time up to 19:05 of the same Romanian day, for instance 10 hours 35 minutes from
  // 08:30. To be called before that hour, or the difference is negative.
  const passUntilEvening = async () => {
    const { now } = pocket.phone.time;
    await pass(romaniaWallTimeToInstant(toRomaniaDateKey(now()), 19, 5) - now());
  };

  test('he reads where he works by the plan of now', async () => {
    await begin();
    await pass(30 * MINUTE);
    takeOffSites();
    rules().publishShift({ workerId, projectId: titan, weekdays: WEEK, startTime: '09:00', endTime: '17:00' });
    await passUntilEvening();
    // Tomorrow's hour and site both have to come from the new plan, which the phone fetched while
    // it was closed.
    expect(told()).toContainEqual(expect.stringContaining('Mâine la 09:00 la Reabilitare școală Titan'));
  });

  test('who has read that he works reads what the office makes of it: leave, none after all, and a check-in by hand', async () => {
    await begin(({ controls }) =>
      controls.publishShift({ workerId, projectId: aviatiei, weekdays: WEEK, startTime: '08:00', endTime: '17:00' }),
    );
    await passUntilEvening();
    expect(told()).toEqual([expect.stringMatching(/^Mâine lucrezi/)]);
    // It is evening now, so the day that the notice speaks of is the next one.
    const dayKey = addDaysToKey(toRomaniaDateKey(pocket.phone.time.now()), 1);
    const { _id: absenceId } = rules().giveLeaveDay({ workerId, dayKey });
    await pass(HOUR);
    // Exactly one notice is on display after each decision: the new one has replaced the old, so
    // he never reads two that contradict each other.
    expect(told()).toEqual([expect.stringMatching(/^Nu lucrezi/)]);
    rules().decideLeave({ absenceId, status: 'rejected', reason: 'Se toarnă betonul' });
    await pass(HOUR);
    // With the leave refused he works after all, and the text also says that the phone records him
    // by itself. The change to manual mode below has to turn that part round.
    expect(told()).toEqual([expect.stringMatching(/^Lucrezi.* Telefonul te pontează singur/)]);
    rules().setAttendanceRules({ workerId, attendanceMode: 'manual' });
    await pass(HOUR);
    expect(told()).toEqual([expect.stringMatching(/^Lucrezi.* Pontează-te/)]);
    const heard = pocket.phone.notifications.heard().length;
    await pocket.phone.application.kill();
    await pass(HOUR);
    // A new process must remember what he has already been told: an hour after the kill the count
    // of notices heard is the same.
    expect(pocket.phone.notifications.heard()).toHaveLength(heard);
  });

  test('whose shift is cancelled in the morning reads that he need not come', async () => {
    const publish = ({ controls }: PhoneInPocket['backend'], startTime: string) =>
      controls.publishShift({ workerId, projectId: aviatiei, weekdays: WEEK, startTime, endTime: '17:00' });
    await begin((backend) => publish(backend, '05:00'));
    publish(pocket.backend, '09:00');
    await pass(HOUR);
    // The notice gives the hour published last, 09:00, and not the 05:00 that the phone began
    // with.
    expect(told()).toEqual([expect.stringMatching(/^Lucrezi.* 09:00/)]);
    const shift = rules()
      .listShifts({ workerId })
      .find(({ projectId }) => projectId === aviatiei);
    // Cancels the shift for today alone, by its day key; the weekly plan is not withdrawn.
    rules().cancelShift({ shiftId: shift!._id, dayKey: toRomaniaDateKey(pocket.phone.time.now()) });
    await pass(HOUR);
    expect(told()).toEqual([expect.stringMatching(/^Nu lucrezi/)]);
  });

  test('nobody who has left the firm reads that he works', async () => {
    await begin();
    await pass(30 * MINUTE);
    rules().setWorkerActive({ workerId, isActive: false });
    await passUntilEvening();
    // By this time of the evening the other tests have a notice about the next day; here the
    // dismissal has to have prevented it.
    expect(told()).toEqual([]);
  });
});
