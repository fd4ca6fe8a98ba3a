/*
 * Checks manual check-in and check-out against the simulated native core, and the clock guard on
 * its own. The set-up signs a worker in, cuts the network and configures the core before it starts
 * the service, so that visits land in the core's outbox and can be counted there. The clock tests
 * build their own guards and shift `Date.now`, which is put back after each test.
 */
import { HOUR, MINUTE, SITE_A, SITE_B, WORKER, workerConfiguration } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { toastService } from '@/services/feedback/toastService';
import { pontajModeService as service } from '.';
import { ClockDriftGuard } from './clockDriftGuard';

const now = Date.now();
/**
 * The single allowed interval runs from an hour ago to eight hours ahead, so the whole test falls
 * inside it.
 */
const configuration = workerConfiguration([{ from: now - HOUR, to: now + 8 * HOUR }]);
// The policy is valid for a day on either side of now, which encloses the interval above.
Object.assign(configuration.privacyPolicy!, { issuedAt: now - 24 * HOUR, validUntil: now + 24 * HOUR });

const outbox = () => attendanceCoreModule.listPendingAttendanceOutbox(10);

beforeAll(async () => {
  await sessionStoreStarted();
  signIn();
  phone.network.disconnect();
  for (const permission of ['notifications', 'locationForeground', 'locationBackground'] as const) {
    phone.permissions.set(permission, 'granted');
  }
  attendanceCoreModule.setServerTimeAnchor(now, attendanceCoreModule.getElapsedRealtimeMs()!);
  await attendanceCoreModule.configure(configuration, [SITE_A, SITE_B]);
  await service.initialize(WORKER.workerId);
  // Comes after the start, which loads the stored and the server's values first.
  await service.setConfig({ privacyPolicy: configuration.privacyPolicy });
});
afterEach(() => jest.restoreAllMocks());

test('a visit is the native core’s: it decides whether one begins or ends', async () => {
  const entryId = await service.manualCheckIn(SITE_A.id, '44.43,26.1');
  const [begun] = await outbox();
  // The entry id is the core's outbox id, and `isLocal` is false because no time entry was made on
  // the phone by the offline service.
  expect(entryId).toBe(begun!.outboxId);
  expect(service.getCurrentSession()).toMatchObject({ entryId, isLocal: false, source: 'manual' });

  expect(await service.manualCheckOut()).toBe(true);
  expect(service.isCheckedIn()).toBe(false);
  // A second check-out finds no open visit: it answers false and adds nothing, so the outbox keeps
  // two entries, one for the arrival and one for the departure.
  expect(await service.manualCheckOut()).toBe(false);
  expect(await outbox()).toHaveLength(2);
});

describe('the phone’s clock', () => {
  const show = () => jest.spyOn(toastService, 'show').mockReturnValue('toast');
  const setWrongBy = (ms: number) => {
    // The real function is taken before the spy replaces it; calling `Date.now` inside the mock
    // would call the mock again without end.
    const { now: right } = Date;
    jest.spyOn(Date, 'now').mockImplementation(() => right() + ms);
  };

  // The sign of the error does not matter for the refusal: 20 seconds pass in silence, 90 seconds
  // bring a warning, and 6 minutes or 3 hours are refused with a message.
  test.each<[number, boolean, string | null]>([
    [20_000, true, null],
    [-90_000, true, 'Ora dispozitivului diferă de ora serverului cu aproximativ 90 secunde.'],
    [6 * MINUTE, false, 'Ora dispozitivului diferă de ora serverului cu aproximativ 6 minute.'],
    [-3 * HOUR, false, 'Ora dispozitivului diferă de ora serverului cu aproximativ 180 minute.'],
  ])('set wrong by %i ms after the server told its time', async (error, isAllowed, description) => {
    const guard = new ClockDriftGuard();
    // A guard that has not heard the server's time has nothing to compare with and lets the worker
    // in.
    expect(await guard.allowsCheckIn()).toBe(true);
    guard.noteServerTime(Date.now());
    const toast = show();
    setWrongBy(error);
    expect(await guard.allowsCheckIn()).toBe(isAllowed);
    expect(toast.mock.calls.map(([{ description: text }]) => text)).toEqual(description ? [description] : []);
  });

  test('refuses nobody by an old measurement, but still warns', async () => {
    const guard = new ClockDriftGuard();
    // The measured error is one hour, which would be refused if it were fresh. Both clocks then
    // advance by 10 minutes and 1 second, so the error stays the same and just its age grows.
    guard.noteServerTime(Date.now() - HOUR);
    const elapsed = attendanceCoreModule.getElapsedRealtimeMs()!;
    const { now: right } = Date;
    const passed = 10 * MINUTE + 1000;
    jest.spyOn(Date, 'now').mockImplementation(() => right() + passed);
    jest.spyOn(attendanceCoreModule, 'getElapsedRealtimeMs').mockReturnValue(elapsed + passed);
    const toast = show();
    expect(await guard.allowsCheckIn()).toBe(true);
    expect(toast).toHaveBeenCalledWith(expect.objectContaining({ type: 'warning' }));
  });
});
