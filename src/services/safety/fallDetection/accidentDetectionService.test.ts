/*
 * Plays falls, stumbles and single readings to the detector on a simulated phone with fake time,
 * and checks what is reported and which notices are posted. The privacy module and the
 * notifications are mocked. The sensing hours end at cutoffAt, which a test may change at any
 * moment; it then calls tellOfPrivacy to announce the change. Time moves only through pass, which
 * also lets waiting promises go on. Most checks compare the calls of report with the list from
 * notices.
 */
import { phone } from '@simulator/testing/phone';
import { clock } from '#platform/clock';
import { motion, type Vector } from '#platform/motion';
import * as privacy from '@/services/attendanceCore/sensingPrivacy';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { alertService } from '@/services/feedback/alertService';
import * as notifications from '@/utils/notifications';
import { AccidentDetectionService } from './accidentDetectionService';

jest.mock('@/services/attendanceCore/sensingPrivacy');
jest.mock('@/utils/notifications');

const HOUR = 3_600_000;
/**
 * The two texts tell whether report resolved. A notice must match the one that is true, since an
 * unsaved fall has to send the worker to the phone instead.
 */
const SAVED = expect.stringContaining('a fost salvat pentru transmitere');
const NOT_SAVED = expect.stringContaining('sună la 112');

let detector: AccidentDetectionService;
let cutoffAt: number;
let tellOfPrivacy: () => void;
const report = jest.fn();
const post = jest.fn();
/**
 * Counts attempts: a post that was rejected is listed too.
 */
const notices = () => post.mock.calls.map(([{ content }]) => [content.data?.type, content.body]);
const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);
const start = (projectId = 'site') => detector.startMonitoring('ion', projectId, report);

async function fall(): Promise<void> {
  phone.motion.fall();
  // Slightly longer than the default stillness of 2,000 ms, so that the blow and the stillness
  // after it both fit in.
  await pass(2_200);
}

beforeEach(() => {
  jest.useFakeTimers();
  report.mockReset().mockResolvedValue(undefined);
  post.mockReset().mockResolvedValue('id');
  // Taken after the fake timers are installed, and read again by the mock at each call, so a later
  // assignment takes effect at once.
  cutoffAt = clock.now() + HOUR;
  jest.mocked(notifications.getNotifications).mockReturnValue({ post } as never);
  jest.mocked(privacy.getAttendancePrivacyNow).mockImplementation(() => clock.now());
  jest
    .mocked(privacy.getAttendanceSensingEligibility)
    .mockImplementation(() => ({ companyId: 'firm', workerId: 'ion', allowed: true, cutoffAt }) as never);
  jest.mocked(privacy.subscribeAttendanceSensingPrivacy).mockImplementation((listener) => {
    // Holds the listener of the latest subscription. Before a test has started monitoring it is
    // not the one of its own detector.
    tellOfPrivacy = listener;
    return () => undefined;
  });
  phone.application.setState('active');
  phone.motion.setSensor('accelerometer', true);
  detector = new AccidentDetectionService();
});
afterEach(() => {
  detector.stopMonitoring();
  // Answering one alert may bring up another, hence the loop. One left open would be taken by the
  // next test for its own.
  while (alertService.current()) alertService.current()!.answer(0);
  jest.restoreAllMocks();
  jest.useRealTimers();
});

test('a fall is reported once, sounds, and is escalated; only then does another count', async () => {
  await start();
  await fall();
  expect(report.mock.calls).toMatchObject([
    [{ projectId: 'site', accelerometerData: { impactMagnitude: 5, pattern: 'vertical', priorActivity: 'unknown' } }],
  ]);
  // A repeated start for the same worker and site keeps the alert, so the second fall meets an
  // active one and is dropped. After 30 seconds the alert is escalated, no longer active, and the
  // third fall raises a new one with its own id.
  await start();
  await fall();
  await pass(30_000);
  expect(notices()).toEqual([
    ['fall_detected', SAVED],
    ['alert_escalated', expect.stringContaining('Raportul rămâne activ')],
  ]);
  await fall();
  expect(new Set(report.mock.calls.map(([{ localAlertId }]) => localAlertId)).size).toBe(2);
});

test('the application itself says what to do, and whoever confirms it stops the alarm', async () => {
  await start();
  await fall();
  const shown = alertService.current()!;
  expect(shown.message).toMatch(/^Cere ajutor imediat și sună la 112/);
  shown.answer(0);
  await pass(30_000);
  // The two are the fall and its acknowledgement. An escalation within the 30 seconds would make
  // three.
  expect(notices()).toHaveLength(2);
  expect(detector.getCurrentAlert()).toBeNull();
});

test('a stumble raises nothing, whenever in its step the worker is, and neither does running', async () => {
  await start();
  for (let stumbles = 0; stumbles < 12; stumbles += 1) {
    phone.motion.stumble();
    // The 70 ms beyond 15 seconds shift each stumble against the steps, by 840 ms over the twelve,
    // so that they do not all meet the same moment of a step.
    await pass(15_070);
  }
  phone.motion.set('running');
  await pass(10_000);
  expect(report).not.toHaveBeenCalled();
});

// The columns are the blow in g, the time between readings and the alerts expected. The threshold
// itself does not count: 3 raises nothing, 3.01 does. Readings every 500 ms give 20 in ten
// seconds, every 530 ms only 18.
test.each([
  ['at the threshold', 3, 50, 0],
  ['just above it', 3.01, 50, 1],
  ['of 16 g', 16, 50, 1],
  ['with a slow sensor', 5, 500, 1],
  ['with too few readings in ten seconds', 5, 530, 0],
])('a blow %s, and stillness', async (_, blow, everyMs, alerts) => {
  let read!: (reading: Vector) => void;
  // Takes the place of the sensor, so that the test decides the value and the moment of each
  // reading.
  jest.spyOn(motion, 'subscribe').mockImplementation((_sensor, _interval, listener) => {
    read = listener as typeof read;
    return { remove() {}, setInterval() {} };
  });
  await start();
  // One blow and then 45 readings of 1 g, the pull of a phone at rest. At 50 ms they last 2,250
  // ms, longer than the default stillness.
  for (const z of [blow, ...Array<number>(45).fill(1)]) {
    read({ x: 0, y: 0, z });
    // An unusable reading follows each good one and must neither count nor spoil the pattern.
    read({ x: Number.NaN, y: 0, z });
    await pass(everyMs);
  }
  expect(report).toHaveBeenCalledTimes(alerts);
});

test('neither a listener nor a notice that fails ends the alarm, and an unsaved fall is never called reported', async () => {
  jest.spyOn(console, 'warn').mockImplementation(() => undefined);
  await start();
  detector.onAlert(() => {
    throw new Error('listener');
  });
  report.mockRejectedValue(new Error('disk full'));
  post.mockRejectedValueOnce(new Error('no notices'));
  await fall();
  await pass(30_000);
  expect(report).toHaveBeenCalledTimes(1);
  // The first post fails and the alarm still reaches its escalation. Both texts say that nothing
  // was saved, because the result of the one report is kept for the whole alert.
  expect(notices()).toEqual([
    ['fall_detected', NOT_SAVED],
    ['alert_escalated', NOT_SAVED],
  ]);
});

test('outside the hours nothing is sensed, an alarm goes on, and new hours start the sensor by themselves', async () => {
  await start();
  await fall();
  // The end is now, which leaves 0 ms and pauses the sensor. The escalation timer belongs to the
  // alarm and is not touched by it.
  cutoffAt = clock.now();
  tellOfPrivacy();
  await pass(30_000);
  expect(detector.getCurrentAlert()?.status).toBe('escalated');
  await fall();
  expect(report).toHaveBeenCalledTimes(1);

  // Of these 4,000 ms the next fall uses 2,200. The one after it would need until 4,400, so its
  // stillness comes too late.
  cutoffAt = clock.now() + 4_000;
  tellOfPrivacy();
  await pass(0);
  await fall();
  expect(report).toHaveBeenCalledTimes(2);
  // Without this the active alert would drop the last fall, and the check would pass even if the
  // hours were ignored.
  await detector.acknowledgeAlert();
  // The hours end between this blow and its stillness.
  await fall();
  expect(report).toHaveBeenCalledTimes(2);
});

test('a stop while the sensor starts leaves it off; a missing sensor is looked for again', async () => {
  const starting = start();
  // The start is still waiting for the sensor here and must find on its return that it is no
  // longer wanted.
  detector.stopMonitoring();
  await starting;
  await fall();
  phone.motion.setSensor('accelerometer', false);
  await start();
  phone.motion.setSensor('accelerometer', true);
  // The sensor is back, but nothing looks for it until the next start.
  await fall();
  expect(report).not.toHaveBeenCalled();
  await start();
  await fall();
  expect(report).toHaveBeenCalledTimes(1);
});

test('an alert that is acknowledged, or left behind on another site, is not escalated', async () => {
  await start();
  await detector.triggerManualSOS();
  expect(await detector.acknowledgeAlert()).toBe(true);
  await pass(5_000);
  expect(detector.getCurrentAlert()).toBeNull();
  await fall();
  await start('another');
  await pass(60_000);
  // Neither alert is escalated: the first was acknowledged, and the move to another site stopped
  // the second along with its timers.
  expect(notices().map(([type]) => type)).toEqual(['manual_sos', 'alert_acknowledged', 'fall_detected']);
});

test("the stop at the application's start does not settle the thresholds", async () => {
  detector.stopMonitoring();
  // The simulated fall has a magnitude of 5, so it counts only if some other threshold was settled
  // before this one.
  const accident = { ...mobileConfigService.getAccidentConfig(), impactThreshold: 6 };
  jest.spyOn(mobileConfigService, 'getAccidentConfig').mockReturnValue(accident);
  await start();
  await fall();
  expect(report).not.toHaveBeenCalled();
});

test('the thresholds that the phone has stored are loaded before a blow counts', async () => {
  detector.stopMonitoring();
  const accident = mobileConfigService.getAccidentConfig();
  const thresholds = jest.spyOn(mobileConfigService, 'getAccidentConfig').mockReturnValue(accident);
  // The higher threshold appears only once ready has resolved. A detector that read the settings
  // earlier would keep the old one and report the fall.
  jest.spyOn(mobileConfigService, 'ready').mockImplementation(async () => {
    thresholds.mockReturnValue({ ...accident, impactThreshold: 6 });
  });
  await start();
  await fall();
  expect(report).not.toHaveBeenCalled();
});
