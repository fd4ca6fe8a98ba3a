/*
 * Exercises the check-in and check-out callbacks on a simulated phone, first where a native core
 * decides, then without one, where the server or the phone's own service records the visit.
 * `callbacks` builds a fresh set over the shared `host`, while `entry`, `host` and `stages` are
 * renewed before each test. Telemetry is diverted into `stages`, so that a test can check which
 * path was taken. The second group's own setup runs after the common one and takes the phone away
 * again.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, SITE_A, SITE_B, WORKER, workingPhone } from '@simulator/testing/attendanceCore';
import * as authority from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { onBoard, sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { convex } from '@/services/foundation/convex';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { type ActiveSession, timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import type { Evaluation } from '../evaluation';
import { readTrackingOwner } from '../owner';
import { type CallbackHost, createSeamlessCallbacks, type SeamlessCallbackContext } from '.';

/**
 * Spelled out here and not imported from the callbacks, so a changed shape of the answer shows up
 * as a failure.
 */
const persisted = { success: true, accepted: true, persisted: true };
const refused = (error: string) => ({ success: false, accepted: false, persisted: false, error });
/**
 * A promise that never settles, as from a core that does not answer: only a time limit can end the
 * wait for it.
 */
const silence = () => new Promise(() => undefined);

let entry: ServerTimeEntry | null;
let host: CallbackHost;
let stages: string[];

/**
 * The owner is read when this is called, so a later `signIn` leaves the evaluation with the
 * earlier session. Only the fields given here exist; the cast hides that the rest of `Evaluation`
 * is absent.
 */
function callbacks(runtime: object = {}) {
  const evaluation = { owner: readTrackingOwner(), runtime, assignment: { projects: [] } } as unknown as Evaluation;
  return createSeamlessCallbacks({ host, evaluation });
}

/**
 * Puts an open visit that began `agoMs` ago straight into the service, without passing through a
 * check-in.
 */
function hold(projectId: string, agoMs = 0): void {
  const checkInTime = Date.now() - agoMs;
  const session = { projectId, projectName: projectId, workerId: WORKER.workerId, checkInTime };
  timeTrackingService.activeSession = session as ActiveSession;
}

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  onBoard.phone = await workingPhone();
  onBoard.replaced = {};
  signIn();
  timeTrackingService.activeSession = null;
  entry = null;
  stages = [];
  host = {
    // Reads `entry` at each call, so a test may assign it after the host has been built.
    todayEntry: () => entry,
    refreshSeamlessState: jest.fn(),
    showError: jest.fn(),
    startClassificationForwarding: jest.fn(),
    stopClassificationForwarding: jest.fn(),
    hasLocalCheckIn: false,
    isCheckInSubmitting: false,
    isCheckOutSubmitting: false,
  };
  jest.spyOn(criticalOperationTelemetryService, 'captureEvent').mockImplementation(async (event) => {
    stages.push(event.stage!);
    return event as never;
  });
  jest.spyOn(offlineSyncService, 'sync').mockResolvedValue({} as never);
  jest.spyOn(offlineSyncService, 'materializeAttendanceCoreOutboxToLocal').mockResolvedValue({ pushed: 0 } as never);
});
// Fake timers and the environment flag are not undone by restoring the mocks, and would otherwise
// carry over into the next test.
afterEach(() => {
  jest.restoreAllMocks();
  jest.useRealTimers();
  delete process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED;
});

/**
 * Asks the simulated core itself and not `timeTrackingService`, so it shows what the core has
 * recorded. It needs a phone on board and fails where that is null.
 */
const sessionOfCore = async () => (await onBoard.phone!.module.getUiProjection()).activeSession;

describe('where the native core decides', () => {
  test('a worker checks himself in and out by it, and has ended his duty', async () => {
    const { onManualCheckIn, onAutoCheckOut } = callbacks();
    expect(await onManualCheckIn(SITE_A, { operationId: 'in' })).toEqual(persisted);
    expect(await sessionOfCore()).toMatchObject({ projectId: SITE_A.id, operationId: 'in' });
    expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();

    // Only the reconciliation after the check-out is stubbed; the check-out itself still goes to
    // the simulated core, as the session read below confirms.
    const reconcile = jest.spyOn(timeTrackingService, 'reconcileAfterNativeAuthorityCheckoutDetailed');
    reconcile.mockResolvedValue({ outcome: 'checkout_committed' } as never);
    const finished = { operationId: 'out', triggerReason: 'manual_checkout' };
    expect(await onAutoCheckOut(SITE_A, 8, finished)).toEqual(persisted);
    expect(await sessionOfCore()).toBeNull();
    expect(pontajModeService.getConfig().privacyDutyStop).toMatchObject({ workerId: WORKER.workerId });
  });

  test('a worker who has signed in anew is checked in under his present session', async () => {
    // Built before the second `signIn`, so the evaluation holds the old session generation. The
    // submitted command must carry the new one, which `beginCall` reads at the moment of the call.
    const { onManualCheckIn } = callbacks();
    const sessionGeneration = WORKER.sessionGeneration + 1;
    signIn({ ...WORKER, sessionGeneration });
    const submit = jest.spyOn(attendanceCoreModule, 'submitManualFallback');
    expect(await onManualCheckIn(SITE_A, { operationId: 'in' })).toEqual(persisted);
    expect(submit).toHaveBeenCalledWith(expect.objectContaining({ workerId: WORKER.workerId, sessionGeneration }));
  });

  test('a worker whom only his supervisor checks in is told so', async () => {
    const message = 'Acest muncitor poate fi pontat doar din kiosk sau de pe dispozitivul supervizorului';
    expect(await callbacks({ canSelfClock: false }).onManualCheckIn(SITE_A, { operationId: 'in' })).toEqual(
      refused(message),
    );
    expect(await sessionOfCore()).toBeNull();
  });

  test('a silent core leaves the outcome open, and is not asked twice at once', async () => {
    // `nextTick` and `setImmediate` stay real, so work queued through them still runs while the
    // clock stands still.
    jest.useFakeTimers({ doNotFake: ['nextTick', 'setImmediate'] });
    onBoard.replaced = { submitManualFallback: silence };
    const { onManualCheckIn, onAutoCheckOut } = callbacks();
    // Neither call is awaited here: both have to be in flight for the next two to be refused, and
    // with a stopped clock an await would never return.
    const checkIn = onManualCheckIn(SITE_A, { operationId: 'in' });
    const checkOut = onAutoCheckOut(SITE_A, 0, { operationId: 'out', triggerReason: 'scheduled_checkin' });
    expect(await onManualCheckIn(SITE_A, { operationId: 'in' })).toEqual(refused('native_manual_authority_in_flight'));
    expect(await onAutoCheckOut(SITE_A, 0, { operationId: 'out', triggerReason: 'x' })).toEqual(
      refused('native_checkout_authority_in_flight'),
    );
    // Matches the limit in `nativeCommand.ts`. With a longer limit there the two calls would still
    // be pending, and the awaits below would hang. The reasons expected are the label of each
    // command followed by `_timeout_progress_unknown`.
    await jest.advanceTimersByTimeAsync(5000);
    expect(await checkIn).toEqual(refused('native_manual_checkin_timeout_progress_unknown'));
    expect(await checkOut).toEqual(refused('native_authority_auto_checkout_timeout_progress_unknown'));
    expect([host.isCheckInSubmitting, host.isCheckOutSubmitting]).toEqual([false, false]);
  });

  test.each([
    ['checkout_committed', persisted],
    ['no_session_context', persisted],
    ['stale_callback_ignored', refused('native_authority_checkout_stale_callback_ignored')],
    ['canonical_session_still_open', 'no_active_session'],
  ])('a check-out of a visit that the core has closed already: %s', async (outcome, expected) => {
    // No check-in comes first, so the core has no visit to close. What the callback answers then
    // depends on the reconciliation outcome supplied here.
    const reconcile = jest.spyOn(timeTrackingService, 'reconcileAfterNativeAuthorityCheckoutDetailed');
    reconcile.mockResolvedValue({ outcome, canonicalSession: null } as never);
    const answer = callbacks().onAutoCheckOut(SITE_A, 8, { operationId: 'out', triggerReason: 'manual_checkout' });
    // A string in the table stands for the message of a thrown error, an object for a returned
    // answer.
    if (typeof expected === 'string') await expect(answer).rejects.toThrow(expected);
    else expect(await answer).toEqual(expected);
  });

  test('a scheduled check-in records nothing, and nothing beside an open visit', async () => {
    const { onAutoCheckIn } = callbacks();
    const scheduled = { operationId: 'in', triggerReason: 'scheduled_checkin' };
    // Answered as persisted although the core shows no session afterwards: the second stage tells
    // that this side left the commit to the native authority.
    expect(await onAutoCheckIn(SITE_A, scheduled)).toEqual(persisted);
    expect(stages).toEqual(['callback_received', 'native_authority_skip_js_commit']);
    expect(await sessionOfCore()).toBeNull();
    // The visit held is at another site, which shows that any open visit blocks the arrival, not
    // only one at the same place.
    hold(SITE_B.id);
    expect(await onAutoCheckIn(SITE_A, scheduled)).toEqual(refused('already_checked_in_local'));
  });

  test('the mode decides who ends a visit by itself', async () => {
    // The blocked guard is the only stage reported, so the refusal comes even before
    // `callback_received`.
    jest.spyOn(pontajModeService, 'getConfig').mockReturnValue({ mode: 'semi_auto' } as never);
    const answer = await callbacks().onAutoCheckOut(SITE_A, 8, { operationId: 'out', triggerReason: 'x' });
    expect([answer, stages]).toEqual([refused('checkout_mode_blocked'), ['guard_mode_blocked']]);
  });
});

describe('without a native core and a ledger', () => {
  // A function, because the spy is put in place anew before each test and does not exist yet when
  // this line runs.
  const checkIn = () => jest.mocked(timeTrackingService.checkIn);
  // Shared by the tests of this group and written to by the callback, which leaves its fallback
  // fields here. Those values stay for the tests that follow.
  const context: SeamlessCallbackContext = { operationId: 'in', triggerReason: 'scheduled_checkin' };
  const ask = () => callbacks().onAutoCheckIn(SITE_A, context as never);

  beforeEach(() => {
    onBoard.phone = null;
    process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED = 'false';
    // All three get the same answer. Its `fallbackStep` "B" is what the context is later expected
    // to carry after a check-in on the phone.
    for (const name of ['checkIn', 'setActiveSessionFromServer', 'reconcileWithServer'] as const) {
      jest.spyOn(timeTrackingService, name).mockResolvedValue({ success: true, fallbackStep: 'B' } as never);
    }
    jest.spyOn(offlineSyncService, 'getStatus').mockReturnValue({ isOnline: true } as never);
  });

  // Takes a function and not a ready promise, so that a rejection arises only when the mutation is
  // called and is not reported as unhandled before.
  const serverAnswers = (answer: () => Promise<unknown>) =>
    jest.spyOn(convex, 'mutation').mockImplementation(answer as never);

  test('the server records the arrival', async () => {
    // The operation id also serves as the idempotency key, hence "in" twice in the expected
    // arguments. The visit is then copied into the local session, with no check-in of the phone's
    // own.
    const mutation = serverAnswers(async () => ({ entryId: 'entry' }));
    expect(await ask()).toEqual(persisted);
    expect(mutation).toHaveBeenCalledWith('timeEntries:checkIn', {
      workerId: WORKER.workerId,
      projectId: SITE_A.id,
      sessionToken: expect.any(String),
      source: 'auto',
      operationId: 'in',
      idempotencyKey: 'in',
    });
    expect(timeTrackingService.setActiveSessionFromServer).toHaveBeenCalled();
    expect(checkIn()).not.toHaveBeenCalled();
  });

  test('the phone records it when the server cannot', async () => {
    // An error without a known code or rule message leads to the phone's own check-in, which also
    // raises `hasLocalCheckIn`.
    serverAnswers(() => Promise.reject(new Error('500')));
    expect(await ask()).toEqual(persisted);
    expect(checkIn()).toHaveBeenCalledTimes(1);
    expect([host.hasLocalCheckIn, context.persistenceFallbackStep]).toEqual([true, 'B']);

    // When the phone fails as well, nothing is on record, and the callback throws the phone's
    // error where it would otherwise return an answer.
    checkIn().mockResolvedValue({ success: false, error: 'full' });
    await expect(ask()).rejects.toThrow('full');
  });

  test('a worker who has finished has ended his duty before the server hears of it', async () => {
    // A stop that was already set would satisfy the expectation below without the check-out having
    // done anything.
    await pontajModeService.setConfig({ privacyDutyStop: null });
    entry = { _id: 'entry' } as ServerTimeEntry;
    const dutyStops: unknown[] = [];
    // Notes the duty stop at the moment the server is called, which is what proves the order. The
    // single element expected also shows that the server was asked once.
    serverAnswers(async () => dutyStops.push(pontajModeService.getConfig().privacyDutyStop));
    const finished = { operationId: 'out', triggerReason: 'manual_checkout' };
    expect(await callbacks().onAutoCheckOut(SITE_A, 8, finished)).toEqual(persisted);
    expect(dutyStops).toMatchObject([{ workerId: WORKER.workerId }]);
  });

  test('a visit that its worker forgot is left to the office before the next one begins', async () => {
    process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED = 'true';
    jest.spyOn(authority, 'isMobileNativeAttendanceAuthorityActive').mockReturnValue(false);
    const order: string[] = [];
    checkIn().mockImplementation(async () => {
      order.push('in');
      return { success: true, fallbackStep: 'B' };
    });
    // Closes the visit but answers `success: false` without an error, and the new check-in still
    // goes ahead. With the error "full" further down, the callback throws and no check-in follows,
    // so `order` keeps its two items.
    const checkOut = jest.spyOn(timeTrackingService, 'checkOut').mockImplementation(async () => {
      order.push('out');
      timeTrackingService.activeSession = null;
      return { success: false };
    });
    hold(SITE_A.id, 30 * HOUR);
    expect([await ask(), order]).toEqual([persisted, ['out', 'in']]);

    // Eight hours pass for a visit still going on, so the arrival is refused; the 30 hours above
    // counted as forgotten.
    hold(SITE_A.id, 8 * HOUR);
    expect(await ask()).toEqual(refused('already_checked_in_local'));
    hold(SITE_A.id, 30 * HOUR);
    checkOut.mockResolvedValue({ success: false, error: 'full' });
    await expect(ask()).rejects.toThrow('full');
    expect(order).toHaveLength(2);
    // Without the ledger a check-out would record 30 hours.
    checkOut.mockClear();
    // The 30-hour visit is still held, since the failing check-out did not clear it. The calls
    // were cleared so that the last expectation covers this attempt alone.
    process.env.EXPO_PUBLIC_OFFLINE_V2_ENABLED = 'false';
    expect(await ask()).toEqual(refused('already_checked_in_local'));
    expect(checkOut).not.toHaveBeenCalled();
  });

  test('a visit that the server has open already is shown, and not doubled', async () => {
    // The conflict is recognised by the code in the error's `data`; the message "busy" says
    // nothing of it. The project that becomes the local session is the one the server names, not
    // the one asked for.
    const data = { code: 'checkin_already_active_other_project', activeProjectId: 'p-b', activeProjectName: 'Bloc B' };
    serverAnswers(() => Promise.reject(Object.assign(new Error('busy'), { data })));
    expect(await ask()).toEqual(refused('auto_checkin_conflict_suppressed'));
    expect(timeTrackingService.setActiveSessionFromServer).toHaveBeenCalledWith(
      'p-b',
      'Bloc B',
      WORKER.workerId,
      expect.anything(),
    );
    expect(checkIn()).not.toHaveBeenCalled();
  });

  // The first message is shown without its "Uncaught Error: " prefix and trailing space, the
  // second is replaced by a general wording. Unlike after a plain server failure, the phone does
  // not record the arrival instead.
  test.each([
    ['Uncaught Error: Lipsă contract activ ', 'Lipsă contract activ'],
    ['Check-in BLOCAT: Art. 137', expect.stringContaining('unei reguli interne de program')],
  ])('a company rule forbids it: %s', async (message, shown) => {
    serverAnswers(() => Promise.reject(new Error(message)));
    await expect(ask()).rejects.toThrow(/^CHECKIN_BLOCKED_POLICY:/);
    expect(host.showError).toHaveBeenCalledWith(shown);
    expect(checkIn()).not.toHaveBeenCalled();
  });
});
