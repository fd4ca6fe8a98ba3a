/*
 * Checks what runs for a worker while the tabs are open: the services that begin after a delay,
 * the battery prompt that leads to the permissions, and the handlers for ended sessions and
 * alerts. The real services are spied on, and their calls go into one shared list, so the order
 * can be compared as well as the presence. Time is faked, so a test steps right up to a delay and
 * beyond it. Each test starts the services itself and has to stop them again.
 */
import { attendanceCoreModule } from '@/services/attendanceCore';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { batteryOptimizationService } from '@/services/autoTracking/batteryOptimizationService';
import { trackingHealthReminderService } from '@/services/autoTracking/trackingHealthReminderService';
import { watchdogService } from '@/services/autoTracking/watchdogService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { type AuthUser, useAuthStore } from '@/store/authStore';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { startWorkerServices } from './workerServices';

const happened: string[] = [];
/**
 * An async function runs up to its first await at once, so the name is in the list as soon as the
 * call is made. Tests can therefore look directly after stop().
 */
const note = (name: string) => async () => void happened.push(name);
const shell = {
  onSessionExpired: jest.fn(),
  openPermissions: () => void happened.push('permissions'),
};
/**
 * What stop() calls, in this order, even if the services had not begun yet.
 */
const STOPPED = ['mode closed', 'watchdog off', 'reminders off'];

let stop: () => void;
/**
 * The answer the core gives about battery optimization. With 'late' the question fails with a
 * time-out, and a test may change the value while the services run.
 */
let isIgnoringBatteryOptimizations: boolean | 'late';

beforeEach(async () => {
  // The service is shared by all tests, so whatever an earlier one left in it is removed first.
  await batteryOptimizationService.reset();
  jest.useFakeTimers();
  isIgnoringBatteryOptimizations = false;
  happened.length = 0;
  // This request fails in all tests, and the services are expected to start nevertheless.
  jest.spyOn(attendanceCoreModule, 'requestImmediateBackgroundSync').mockRejectedValue(new Error('no core'));
  jest.spyOn(attendanceCoreModule, 'getSystemPermissionStatus').mockImplementation(async () => {
    if (isIgnoringBatteryOptimizations === 'late') throw new Error('getSystemPermissionStatus_timeout');
    return { canScheduleExactAlarms: true, isIgnoringBatteryOptimizations, sdkInt: 35 };
  });
  jest.spyOn(batteryOptimizationService, 'recordPromptShown').mockImplementation(note('counted'));
  jest.spyOn(batteryOptimizationService, 'recordDismissal').mockImplementation(note('dismissed'));
  jest.spyOn(pontajModeService, 'destroy').mockImplementation(note('mode closed'));
  jest.spyOn(watchdogService, 'start').mockImplementation(note('watchdog'));
  jest.spyOn(watchdogService, 'stop').mockImplementation(note('watchdog off'));
  jest.spyOn(trackingHealthReminderService, 'start').mockImplementation(note('reminders'));
  jest.spyOn(trackingHealthReminderService, 'stop').mockImplementation(note('reminders off'));
});
afterEach(() => {
  jest.useRealTimers();
  jest.restoreAllMocks();
});

test('what keeps attendance alive starts once the first screens are there, and ends with the tabs', async () => {
  stop = startWorkerServices('ion', shell);
  // One millisecond short of the 12 seconds after which things begin. The next step of 1 ms marks
  // the exact limit.
  await jest.advanceTimersByTimeAsync(11_999);
  expect(happened).toEqual([]);
  await jest.advanceTimersByTimeAsync(1);
  // The prompt is counted and its dismissal noted before the permissions open.
  expect(happened).toEqual(['watchdog', 'reminders', 'counted', 'dismissed', 'permissions']);
  happened.length = 0;
  stop();
  expect(happened).toEqual(STOPPED);
});

test.each([
  [true, ['watchdog', 'reminders']],
  [false, ['watchdog', 'reminders', 'counted', 'dismissed', 'permissions']],
])('a core that is late is asked again, and nobody is led anywhere before it says %s', async (answer, expected) => {
  isIgnoringBatteryOptimizations = 'late';
  stop = startWorkerServices('ion', shell);
  // Two and a half minutes without an answer: the other services run, but not knowing must not be
  // taken for a no.
  await jest.advanceTimersByTimeAsync(150_000);
  expect(happened).toEqual(['watchdog', 'reminders']);
  // The new answer is picked up by a later question without a restart. If it is true, nothing is
  // added to the list.
  isIgnoringBatteryOptimizations = answer;
  await jest.advanceTimersByTimeAsync(60_000);
  expect(happened).toEqual(expected);
  stop();
});

test.each([
  ['has refused automatic attendance', false, 'full_auto'],
  ['records by hand', true, 'manual'],
] as const)('a worker who %s is not led to what it needs', async (_, trackingConsentAccepted, mode) => {
  // A complete configuration with another mode, marked as resolved so that the mode counts as
  // known. In the first case the refused consent alone has to hold the prompt back, in the second
  // the mode.
  const config = { ...pontajModeService.getConfig(), mode, runtimeConfigHydration: 'resolved' } as const;
  jest.spyOn(pontajModeService, 'getConfig').mockReturnValue(config);
  useAuthStore.setState({ trackingConsentAccepted });
  stop = startWorkerServices('ion', shell);
  await jest.advanceTimersByTimeAsync(12_000);
  // Store state is no mock, so restoreAllMocks does not undo it. Resetting it before the
  // expectation keeps a failure from affecting later tests.
  useAuthStore.setState({ trackingConsentAccepted: null });
  expect(happened).toEqual(['watchdog', 'reminders']);
  stop();
});

test('whoever stands before an open kiosk is not led to its manager’s permissions', async () => {
  useAuthStore.setState({ user: { id: 'elena', workerId: 'elena', companyId: 'firma' } as AuthUser });
  await noteKioskOpened();
  stop = startWorkerServices('elena', shell);
  await jest.advanceTimersByTimeAsync(12_000);
  // Kiosk and user are put back before the expectation, so a failing one does not leave them to
  // the next test.
  await noteKioskLeft();
  useAuthStore.setState({ user: null });
  expect(happened).toEqual(['watchdog', 'reminders']);
  stop();
});

// The first case waits 20 seconds, well past the 12 that a known worker needs. The second stops
// after 5.
test.each([
  ['nobody is known', null, 20_000],
  ['the worker leaves the tabs before', 'ion', 5_000],
])('nothing of it starts when %s', async (_, workerId, ms) => {
  stop = startWorkerServices(workerId, shell);
  await jest.advanceTimersByTimeAsync(ms);
  stop();
  // Time goes on after stop(), so a timer that was not cancelled would show up in the list.
  await jest.advanceTimersByTimeAsync(20_000);
  expect(happened).toEqual(STOPPED);
});

test('a session that ended before the tabs opened is told as soon as they are', async () => {
  // Merely watches the call, so the real handler is still installed.
  const installed = jest.spyOn(offlineSyncService, 'setOnSessionError');
  stop = startWorkerServices('ion', shell);
  await jest.advanceTimersByTimeAsync(10);
  // Calls the handler that was handed over, as the sync service does when a session has ended.
  installed.mock.calls[0]![0]!();
  expect(shell.onSessionExpired).toHaveBeenCalledTimes(1);
  stop();
  // Leaving the tabs takes the handler away again, so it cannot reach a screen that is closed.
  expect(installed).toHaveBeenLastCalledWith(null);
});

test('the company’s alerts are taken from the engine for as long as the tabs are open', () => {
  const alerts = [{ type: 'rest', severity: 'critical', title: 'Repaus', message: 'Prea scurt' }];
  // Nobody is listening yet, so the alerts wait in the engine until the start below collects them.
  offlineSyncService.emitComplianceAlertsForUi(alerts);
  stop = startWorkerServices('ion', shell);
  offlineSyncService.emitComplianceAlertsForUi(alerts);
  expect(offlineSyncService.pendingComplianceAlerts).toEqual([]);
  stop();
  // With the listener gone the alerts are kept again, which shows that stop() has unsubscribed.
  offlineSyncService.emitComplianceAlertsForUi(alerts);
  expect(offlineSyncService.pendingComplianceAlerts).toHaveLength(1);
});
