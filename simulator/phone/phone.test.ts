/*
 * Checks the simulated phone from the application's side: `phone` sets the scene and lets
 * simulated time pass, while the platform ports give the answers that are compared. The cases
 * cover a walk, an open permission question, timers, a restart and a build without the native
 * core.
 */
import { attendanceCore } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { location } from '#platform/location';
import { permissions } from '#platform/permissions';
import { phone } from '../testing/phone';

const GATE = { latitude: 44.43, longitude: 26.1 };
/** About a hundred metres to the north. */
const CRANE = { latitude: 44.4309, longitude: 26.1 };

test('a walking worker is seen on his way, and arrives', async () => {
  phone.permissions.set('locationForeground', 'granted');
  phone.position.place(GATE);
  const seen: number[] = [];
  const watch = await location.watch({ distanceMeters: 20 }, ({ latitude }) => seen.push(latitude));
  phone.position.walkTo(CRANE, 2);
  await phone.time.advance(30_000);
  // In 30 seconds at 2 m/s he covers 60 of the hundred metres, hence 0.6 of the 0.0009 degrees
  // between the two places.
  expect((await location.current()).latitude).toBeCloseTo(GATE.latitude + 0.0009 * 0.6, 4);
  await phone.time.advance(30_000);
  expect(await location.current()).toMatchObject(CRANE);
  // One position at the start and one about every 20 metres make five or six, so the bound leaves
  // room for rounding.
  expect(seen.length).toBeGreaterThan(3);
  // The default sort compares text. That agrees with the order of the numbers here, as the
  // latitudes share the digits before and just after the point.
  expect(seen).toEqual([...seen].sort());
  watch.remove();
});

test('a question stays open until somebody answers it in the worker’s place, over the application', async () => {
  phone.application.setState('active');
  phone.permissions.answerRequestsWith('ask');
  const answer = permissions.request('notifications');
  // Gives the request a turn to get as far as its question.
  await Promise.resolve();
  expect(phone.permissions.state().questions).toEqual(['notifications']);
  expect(phone.application.state()).toBe('background');
  expect(await phone.application.progress()).toBeNull();
  phone.permissions.answerQuestion('denied');
  expect(await answer).toEqual({ status: 'denied', canAskAgain: true });
  expect(await phone.application.progress()).toBeGreaterThan(0);
  expect(phone.application.state()).toBe('active');
  phone.permissions.answerRequestsWith('granted');
});

test('time that was let pass has passed for the application’s timers, however the clock ticked meanwhile', async () => {
  const fire = jest.fn();
  // Due exactly at the end of the time let pass, so even a few milliseconds lost to the ticking
  // clock would leave it unfired.
  const timer = clock.setTimeout(fire, 10_000);
  let now = Date.now();
  const ticking = jest.spyOn(Date, 'now').mockImplementation(() => (now += 50));
  await phone.time.advance(10_000);
  ticking.mockRestore();
  clock.clearTimeout(timer);
  expect(fire).toHaveBeenCalledTimes(1);
});

test('a phone that was switched off and on counts its clocks anew', async () => {
  const coreClock = () => attendanceCore.module()!.getRawRetentionClock!() as { bootCount: number };
  attendanceCore.module()!.setServerTimeAnchor!(phone.time.now(), 0);
  await phone.time.advance(60_000);
  expect(coreClock()).toMatchObject({ timeTrust: 'trusted_server_anchor', bootCount: 1 });
  await phone.device.restart();
  expect(coreClock()).toMatchObject({ timeTrust: 'uncertain_after_reboot', bootCount: 2 });
  // Had the count run on through the restart, the minute before it would already make 60,000.
  expect(attendanceCore.module()!.getElapsedRealtimeMs!()).toBeLessThan(60_000);
});

test('a phone whose build came without the native core answers that it has none', () => {
  phone.attendanceCore.setInstalled(false);
  expect(attendanceCore.module()).toBeNull();
});
