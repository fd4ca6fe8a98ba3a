/*
 * Drives the push service through both of its ways in: the background task that the phone runs,
 * and the listener in the open application. The attendance core and the sync engine are replaced
 * by mocks that write their names into a shared list, so the order of work can be compared. Two of
 * those mocks fail on purpose, since one failed step must not stop the next.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { backgroundTasks } from '#platform/backgroundTasks';
import { clock } from '#platform/clock';
import { runAttendanceCoreSyncHeadlessTask } from '@/services/attendanceCore/backgroundSyncTask';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { ATTENDANCE_WAKE_TASK, registerMobileAgentWake } from './attendanceWakeHandler';
import { PushNotificationService } from './pushNotificationService';

const settle = () => new Promise((done) => setTimeout(done, 20));
const service = new PushNotificationService();
const steps: unknown[] = [];

// The list is emptied and the mocks are set anew each time, because afterEach restores the real
// methods.
beforeEach(() => {
  steps.length = 0;
  for (const method of ['log', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  jest.spyOn(attendanceCoreModule, 'forceRecoveryScan').mockImplementation(async () => {
    steps.push('recovery scan');
    throw new Error('core busy');
  });
  jest.spyOn(attendanceCoreModule, 'refreshProviderRuntime').mockImplementation(async ({ reason }) => {
    steps.push(`refresh for ${reason}`);
    return {};
  });
  jest.spyOn(offlineSyncService, 'initialize').mockImplementation(async () => {
    steps.push('start of the engine');
  });
  jest.spyOn(offlineSyncService, 'forceSync').mockImplementation(async () => {
    steps.push('sync');
    throw new Error('offline');
  });
  // Stands in for the work behind an office command and notes the reason it is given, which is the
  // message type.
  registerMobileAgentWake(async ({ reason }) => {
    steps.push(reason);
  });
  phone.application.setState('active');
  phone.permissions.set('notifications', 'granted');
});
afterEach(() => {
  // Ends the service's listening, so that a message of the next test is not handled by this one's
  // callback as well.
  service.destroy();
  jest.restoreAllMocks();
});

/**
 * The scan and the sync both throw in the mocks, so seeing all four steps in a row proves that the
 * work goes on after each failure.
 */
const WAKE = ['recovery scan', 'refresh for attendance_wake', 'start of the engine', 'sync'];
const wake = { type: 'attendance_wake' };

// The same message arrives in several wrappings: bare, nested under data and notification, or as
// JSON text in dataString. All of them must lead to the same four steps. A heartbeat does no work
// here, not even the callback given to initialize.
test.each([
  ['a bare message', wake, WAKE],
  ['a wrapped one', { data: { notification: { data: wake } } }, WAKE],
  ['one that the phone would have shown', { notification: { data: wake } }, WAKE],
  ['data written as text', { notification: null, data: { dataString: JSON.stringify(wake) } }, WAKE],
  ['a command of the office', { data: { type: 'mobile_command_available' } }, ['mobile_command_available']],
  ['a heartbeat', { type: 'heartbeat_check' }, []],
  ['a message without data', {}, []],
])('in the background, %s does its work in order, whatever fails', async (_name, payload, expected) => {
  const registered = jest.spyOn(backgroundTasks, 'registerForPush');
  await service.initialize(async () => steps.push('heartbeat'));
  const [name, run] = registered.mock.calls[0]!;
  expect(name).toBe(ATTENDANCE_WAKE_TASK);
  // Runs the registered function directly, as the phone would, and waits for its end before the
  // steps are compared.
  await run(payload);
  expect(steps).toEqual(expected);
});

test('in the background, the task outlasts a run that the core has started beside it', async () => {
  const registered = jest.spyOn(backgroundTasks, 'registerForPush');
  await service.initialize(async () => undefined);
  const [, handlePush] = registered.mock.calls[0]!;
  let breakOff!: (error: Error) => void;
  // The engine's start hangs until the test breaks it off, which keeps the core's run open for as
  // long as needed.
  jest.spyOn(offlineSyncService, 'initialize').mockReturnValue(new Promise((_, fail) => (breakOff = fail)));
  const coreRun = runAttendanceCoreSyncHeadlessTask().catch(() => steps.push('end of the run'));
  // A heartbeat has no steps of its own in the background, so what holds this push back is the
  // core's run beside it.
  const push = Promise.resolve(handlePush({ type: 'heartbeat_check' })).then(() => steps.push('end of the push'));
  // Gives the push time to end too early, which would put its entry first in the list.
  await settle();
  breakOff(new Error('no room'));
  await Promise.all([coreRun, push]);
  expect(steps).toEqual(['end of the run', 'end of the push']);
});

test('in the background, the task ends also where the work of a message never does', async () => {
  const registered = jest.spyOn(backgroundTasks, 'registerForPush');
  await service.initialize(async () => undefined);
  // The work never settles, so the task can end only by its own time limit.
  registerMobileAgentWake(() => new Promise(() => undefined));
  // Kept before the spy replaces it, since the mock has to call the real timer.
  const { setTimeout } = clock;
  const limits = jest
    .spyOn(clock, 'setTimeout')
    .mockImplementation((go, ms) => setTimeout(go, ms === 600_000 ? 0 : ms));
  // The limit of 600,000 ms is cut to 0 and other timers keep their length. False tells that the
  // work did not finish.
  expect(await registered.mock.calls[0]![1]({ type: 'mobile_command_available' })).toBe(false);
  expect(limits).toHaveBeenCalled();
});

test('the phone hands a push message over while the application is closed to the worker', async () => {
  await service.initialize(async () => undefined);
  phone.application.setState('background');
  // Sent through the simulated phone this time, so the registration itself is tested and not just
  // the function behind it.
  await phone.notifications.push({ data: wake, priority: 'high' });
  expect(steps).toEqual(WAKE);
});

test('in the foreground each message is handled once, however often the service was started', async () => {
  // Where no background task can be registered, initialize warns and still sets up the listener
  // for the open application.
  jest.spyOn(backgroundTasks, 'registerForPush').mockRejectedValue(new Error('no tasks here'));
  const warn = jest.spyOn(console, 'warn').mockImplementation();
  const error = jest.spyOn(console, 'error').mockImplementation();
  await service.initialize(async () => steps.push('earlier heartbeat'));
  // The second start replaces the first one's callback; "earlier heartbeat" must not turn up in
  // the steps.
  await service.initialize(async () => {
    steps.push('heartbeat');
    throw new Error('failed');
  });
  expect(warn).toHaveBeenCalledWith('[PushService] Background wake task unavailable:', expect.any(Error));

  const before = phone.notifications.state().shown.length;
  const send = async (type: string) => {
    await phone.notifications.push({ title: type, data: { type } });
    await settle();
  };
  await send('heartbeat_check');
  await until(() => {
    expect(error).toHaveBeenCalledWith('[PushService] Silent push handler error:', expect.any(Error));
  });
  expect(steps).toEqual(['heartbeat']);
  // A heartbeat runs its callback and leaves the tray as it was; the feedback message below does
  // the reverse.
  expect(phone.notifications.state().shown).toHaveLength(before);
  await send('worker_feedback');
  await until(() => expect(phone.notifications.state().shown).toHaveLength(before + 1));
  expect(steps).toEqual(['heartbeat']);

  service.destroy();
  // After destroy the same message must no longer reach the callback.
  await send('heartbeat_check');
  expect(steps).toEqual(['heartbeat']);
});
