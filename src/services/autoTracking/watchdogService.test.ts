/*
 * Checks what one round of the watchdog does about lost location permission, overlong shifts,
 * pending syncs and silent motion sensors, and when rounds take place. The core, session, sync
 * status and stores are replaced by spies that read a few shared variables, so a test changes a
 * variable and calls runChecks. The tests of the schedule use start and stop with fake timers
 * instead. A fresh watchdog with one listener is made before each test, and the listener's values
 * gather in told.
 */
import { phone } from '@simulator/testing/phone';
import { offlineDb } from '@/database/asyncStorageDb';
import * as authority from '@/services/attendanceCore/authoritySubmit';
import { BLOCKED_HEALTH_SNAPSHOT } from '@/services/attendanceCore/blockedState';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { toastService } from '@/services/feedback/toastService';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { registerWatchedSensing, WatchdogService } from './watchdogService';

const HOUR = 3_600_000;
const PERIOD = 300_000;

/**
 * Null means that no visit is open.
 */
let checkedInSince: number | null;
/**
 * Null makes the core give the blocked snapshot, which stands for no answer and not for refused
 * permissions.
 */
let permissions: { foreground: boolean; background: boolean } | null;
let status: { isOnline: boolean; isSyncing: boolean; criticalPendingCount: number };
let watchdog: WatchdogService;
const told: boolean[] = [];
const settle = () => jest.advanceTimersByTimeAsync(0);

const spied = {
  toast: jest.spyOn(toastService, 'show').mockReturnValue('toast'),
  syncs: jest.spyOn(attendanceCoreModule, 'requestImmediateBackgroundSync').mockResolvedValue({}),
  refreshes: jest.spyOn(attendanceCoreModule, 'refreshProviderRuntime').mockResolvedValue({}),
  rows: jest.spyOn(offlineDb, 'queueSyncOperation').mockResolvedValue(1),
  events: jest.spyOn(criticalOperationTelemetryService, 'captureEvent').mockResolvedValue({} as never),
  health: jest.spyOn(attendanceCoreModule, 'getHealthSnapshot').mockImplementation(async () => {
    if (!permissions) return BLOCKED_HEALTH_SNAPSHOT;
    return { permissions, providerRuntime: 'fused', providerHealthy: true, servicesEnabled: true } as never;
  }),
};
jest
  .spyOn(timeTrackingService, 'getActiveSession')
  .mockImplementation((() => (checkedInSince === null ? null : { checkInTime: checkedInSince })) as never);
jest.spyOn(offlineSyncService, 'getStatus').mockImplementation(() => status as never);
const hasSession = jest.spyOn(offlineSyncService as { hasUsableServerSession(): boolean }, 'hasUsableServerSession');
const isAuthority = jest.spyOn(authority, 'isMobileNativeAttendanceAuthorityActive');

beforeEach(() => {
  jest.useFakeTimers();
  // Clearing forgets the calls but keeps the mocked results, so the implementations given above
  // serve every test.
  for (const spy of Object.values(spied)) spy.mockClear();
  hasSession.mockReturnValue(true);
  isAuthority.mockReturnValue(true);
  phone.application.setState('active');
  useAuthStore.setState({ workerId: 'ana', user: { id: 'ana', companyId: 'c1' } as never });
  // Taken after the fake clock is set, so that elapsed times are exact. One hour is far below the
  // shift limit of 16.
  checkedInSince = Date.now() - HOUR;
  permissions = { foreground: true, background: true };
  status = { isOnline: true, isSyncing: false, criticalPendingCount: 0 };
  told.length = 0;
  watchdog = new WatchdogService();
  // The listener is called with false on subscribing, before any check. That is why each expected
  // list in told begins with false.
  watchdog.subscribeGpsPermission((isLost) => told.push(isLost));
});
afterEach(() => {
  watchdog.stop();
  jest.useRealTimers();
});

test.each([
  ['foreground', { foreground: false, background: true }, 'Permisiunea de locație a fost revocată.', 'blocked granted'],
  [
    'background',
    { foreground: true, background: false },
    'Permisiunea de locație în fundal a fost revocată.',
    'granted blocked',
  ],
])('without %s permission the worker is told, and the office has it on record', async (_name, missing, text, words) => {
  permissions = missing;
  await watchdog.runChecks();
  await watchdog.runChecks();
  permissions = { foreground: true, background: true };
  await watchdog.runChecks();
  await watchdog.runChecks();

  // After the first false, a loss is announced at each of the two checks that find it. The
  // recovery is announced once, and the fourth check adds nothing.
  expect(told).toEqual([false, true, true, false]);
  const toast = { type: 'error', message: 'Permisiune GPS lipsă', description: expect.stringContaining(text) };
  expect(spied.toast.mock.calls).toEqual(Array(2).fill([expect.objectContaining(toast)]));
  const [operation, table, , row] = spied.rows.mock.calls[0]! as [string, string, string, Record<string, string>];
  expect([operation, table]).toEqual(['create', 'device_telemetry']);
  expect(row).toMatchObject({ company_id: 'c1', worker_id: 'ana', eventType: 'permission_revoked' });
  // The details travel as a JSON string inside the row, and name each permission as granted or
  // blocked.
  const { foreground, background } = JSON.parse(row.details!);
  expect(`${foreground} ${background}`).toBe(words);
  expect(spied.events).toHaveBeenCalledWith(expect.objectContaining({ companyId: 'c1', workerId: 'ana' }));
});

test('before an open kiosk nobody is told of its manager’s permission, and the office has it on record', async () => {
  await noteKioskOpened();
  permissions = { foreground: false, background: true };
  await watchdog.runChecks();
  // The kiosk silences only the toast; the telemetry row is still queued.
  expect([spied.toast.mock.calls.length, spied.rows.mock.calls.length]).toEqual([0, 1]);
  await noteKioskLeft();
});

test('a core that does not answer says nothing of the permissions', async () => {
  // The last silence follows a known loss. It neither repeats the loss nor takes it back, so one
  // true and one row remain.
  for (const next of [null, { foreground: true, background: false }, null]) {
    permissions = next;
    await watchdog.runChecks();
  }
  expect([told, spied.rows.mock.calls.length]).toEqual([[false, true], 1]);
});

test('who checks in by hand needs no permission, and neither he nor the office hears of one', async () => {
  permissions = { foreground: false, background: false };
  useAuthStore.setState({ trackingConsentAccepted: false });
  await watchdog.runChecks();
  useAuthStore.setState({ trackingConsentAccepted: null });
  // The listener still learns of the loss. Only the toast and the row for the office are held
  // back.
  expect([told, spied.toast.mock.calls, spied.rows.mock.calls]).toEqual([[false, true], [], []]);
});

// The limit itself is still allowed: 16 hours ask for nothing, and one millisecond more asks for a
// refresh. Where the core does not decide attendance, even the longer shift asks for none.
test.each([
  ['at the limit', 16 * HOUR, true, 0],
  ['over it', 16 * HOUR + 1, true, 1],
  ['over it on a phone whose core does not decide', 16 * HOUR + 1, false, 0],
])('a shift %s', async (_name, elapsedMs, isActive, requests) => {
  isAuthority.mockReturnValue(isActive);
  checkedInSince = Date.now() - elapsedMs;
  await watchdog.runChecks();
  expect(spied.refreshes).toHaveBeenCalledTimes(requests);
  if (requests === 0) return;
  const metadata = { elapsedMs, maxShiftMs: 16 * HOUR };
  expect(spied.refreshes).toHaveBeenCalledWith({ reason: 'watchdog_max_shift', metadata });
  // The overlong shift asks for a sync of its own, and the periodic request follows in the same
  // round.
  expect(spied.syncs.mock.calls).toEqual([['watchdog_max_shift'], ['watchdog_periodic_check']]);
});

// A sync needs a reason, either an open visit or critical entries that wait, and also a network
// and no sync under way.
test.each([
  ['an open visit', true, {}, 1],
  ['attendance that waits', false, { criticalPendingCount: 1 }, 1],
  ['nothing to send', false, {}, 0],
  ['no network', true, { isOnline: false }, 0],
  ['a sync under way', true, { isSyncing: true }, 0],
])('the native core is asked to sync: %s', async (_name, isCheckedIn, change, requests) => {
  if (!isCheckedIn) checkedInSince = null;
  permissions = { foreground: false, background: false };
  Object.assign(status, change);
  await watchdog.runChecks();
  expect(spied.syncs).toHaveBeenCalledTimes(requests);
  // Permissions are missing in every row, but the loss is announced only during a visit. Being
  // offline or in the middle of a sync holds back the request, not this announcement.
  expect(told).toEqual(isCheckedIn ? [false, true] : [false]);
});

test('it looks at once, on each return to the application and every five minutes in front', async () => {
  const looks = () => spied.health.mock.calls.length;
  watchdog.start();
  // A second start adds neither another look nor another timer, as the counts of 1 and 2 below
  // show.
  watchdog.start();
  await settle();
  expect(looks()).toBe(1);
  await jest.advanceTimersByTimeAsync(PERIOD);
  expect(looks()).toBe(2);
  phone.application.setState('background');
  // A whole period in the background brings no look. The return to the front then brings one
  // without waiting for the timer.
  await jest.advanceTimersByTimeAsync(PERIOD);
  expect(looks()).toBe(2);
  phone.application.setState('active');
  await settle();
  expect(looks()).toBe(3);
  watchdog.stop();
  await jest.advanceTimersByTimeAsync(PERIOD);
  expect(looks()).toBe(3);
});

test('a check that outlives the stop says nothing, and keeps none from the next start', async () => {
  let answer: (value: never) => void = () => undefined;
  // Only the first question hangs. The one from the second start falls back to the usual answer,
  // with both permissions granted.
  spied.health.mockImplementationOnce(() => new Promise((done) => (answer = done)));
  watchdog.start();
  watchdog.stop();
  watchdog.start();
  await settle();
  // Two questions show that the hanging check does not block the new start.
  expect(spied.health).toHaveBeenCalledTimes(2);
  // The late answer claims a loss, but it belongs to the stopped run and must change neither the
  // listener nor the state.
  answer({ permissions: { foreground: false, background: false } } as never);
  await settle();
  expect(told).toEqual([false]);
  expect(watchdog.isGpsPermissionLost()).toBe(false);
});

test('motion sensors that fell silent during a visit start again', async () => {
  // The sensors refuse to start, and runChecks must still resolve, or the test would fail at its
  // first check.
  const start = jest.fn().mockRejectedValue(new Error('no sensors'));
  let isRunning = false;
  registerWatchedSensing(() => ({
    masterTrackingService: {
      getState: () => ({ isCheckedIn: true, sensorFusionActive: isRunning }),
      isSensorFusionActive: () => isRunning,
    },
    activityCollectionService: { isSensorFusionActive: () => true },
    sensorFusionService: { start },
  }));
  // Of the three checks only this one starts the sensors. In the second they already run, and in
  // the third the application is in the background.
  await watchdog.runChecks();
  isRunning = true;
  await watchdog.runChecks();
  isRunning = false;
  phone.application.setState('background');
  await watchdog.runChecks();
  expect(start).toHaveBeenCalledTimes(1);
});
