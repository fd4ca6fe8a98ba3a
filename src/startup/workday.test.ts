/*
 * Plays an afternoon of a worker with a simulated phone and backend and checks which notifications
 * he hears, and when. The backend is prepared before the phone is put into the pocket, then the
 * shift is moved, and the simulated clock is advanced past arrival, departure and evening. The
 * open pocket is shared through one variable and closed after each test.
 */
import { DEMONSTRATION } from '@simulator/backend';
import { type PhoneInPocket, putPhoneIntoPocket } from '@simulator/testing/phoneInPocket';
import { formatWorkerTime } from '@/utils/workerDate';

const MINUTE = 60_000;
const { ion: workerId } = DEMONSTRATION.workers;
const { aviatiei: projectId } = DEMONSTRATION.sites;

let pocket: PhoneInPocket;
afterEach(() => pocket.close());

const pass = (minutes: number) => pocket.phone.time.advance(minutes * MINUTE);
/**
 * One line per notification, the time of delivery before its title, so that a single comparison
 * covers wording, order and repetition.
 */
const heard = () =>
  pocket.phone.notifications
    .heard()
    .map(({ deliveredAt, content }) => `${formatWorkerTime(deliveredAt!)} ${content.title}`);
/**
 * The minute is left open, since it depends on when the application learns of the moved shift.
 */
const ofLaterShift = expect.stringMatching(/^15:\d\d Lucrezi /);
const changeShift = ({ backend }: Pick<PhoneInPocket, 'backend'>, hours: { startTime: string; endTime?: string }) => {
  // Takes the worker's first shift and makes it valid on all seven weekdays, so the day on which
  // the test runs does not matter. Without an endTime the earlier one stays.
  const [shift] = backend.controls.listShifts({ workerId });
  backend.change((db) => db.patch('assignments', shift!._id, { ...hours, weekdays: [0, 1, 2, 3, 4, 5, 6] }));
};

// Of his arrival and his departure the native core tells him itself.
test.each([
  ['whom the phone sees come and leave', 'full_auto', []],
  ['whose schedule checks him in and out', 'scheduled_auto', ['17:00 Programul s-a terminat']],
  ['who presses the buttons himself', 'manual', ['17:00 Continui munca în afara programului?']],
] as const)('on a plain day a worker %s hears what he has to act on, once', async (_, attendanceMode, told) => {
  pocket = await putPhoneIntoPocket('./src/startup/workday.scenario', (backend) => {
    backend.controls.setAttendanceRules({ workerId, attendanceMode });
    changeShift({ backend }, { startTime: '15:00', endTime: '17:00' });
  });
  // Does nothing for the two automatic modes, so all three workers can go through the same steps.
  const press = async (site?: string) => {
    if (attendanceMode !== 'manual') return;
    expect(await pocket.phone.application.wake('PressAttendance', { site })).toMatchObject({ success: true });
  };
  // Late enough for the application to have heard of his arrival, however slow this machine is.
  changeShift(pocket, { startTime: '15:55' });
  await pass(20);
  // He comes before his shift begins.
  pocket.arrive();
  await press(projectId);
  // Together with the 20 minutes before, this makes 125, enough to pass the end of the shift at
  // 17:00 while he is still on site.
  await pass(105);
  pocket.leave();
  await press();
  // Brings the total to 245 minutes, so the message of 19:00 about the next day falls within the
  // test.
  await pass(120);
  expect(heard()).toEqual([ofLaterShift, ...told, '19:00 Mâine lucrezi']);
  const { shown, scheduled } = pocket.phone.notifications.state();
  // Two remain on the screen in each mode, although the modes with a message at 17:00 have heard
  // three: one of those is gone again.
  expect(shown).toHaveLength(2);
  // Whoever has left is awaited again.
  const isAwaited = scheduled.some(({ content }) => content.title === 'Programul a început');
  // A reminder that the shift has begun stays scheduled just for the worker whose schedule checks
  // him in.
  expect(isAwaited).toBe(attendanceMode === 'scheduled_auto');
});

test('whoever has switched his location off hears at his shift that the phone does not see him', async () => {
  pocket = await putPhoneIntoPocket('./src/startup/workday.scenario', (backend) =>
    changeShift({ backend }, { startTime: '15:00', endTime: '17:00' }),
  );
  pocket.phone.permissions.setLocationServices(false);
  // The location is switched off before the shift moves, and nobody arrives, so at 15:55 the phone
  // has nothing to go by.
  changeShift(pocket, { startTime: '15:55' });
  await pass(60);
  expect(heard()).toEqual([ofLaterShift, '15:55 Programul a început']);
  expect(pocket.phone.notifications.heard().at(-1)!.content.body).toContain('Telefonul nu vede unde ești');
});
