/*
 * Drives TimeTrackingView by hand against a simulated phone and core, and compares what the
 * screens say with what the ledger holds. openScreen shows a view and leaves its ending in the
 * shared ends list; a tap then goes through the view to the core, while a mock takes the place of
 * forceSync. The mark for a command in flight is shared by all views, so a command left open would
 * have the next test's tap refused. For that reason afterEach waits for idle before it ends the
 * screens and resets the service.
 */
import '@simulator/testing/coreOnBoard';
import { FAR_AWAY, HOUR, MINUTE, MORNING, SITE_A, SITE_B, WORKER } from '@simulator/testing/attendanceCore';
import { clock } from '#platform/clock';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { attendanceCoreSnapshotCoordinator } from '@/services/attendanceCore/snapshotCoordinator';
import { onBoard, publishedPolicy, signIn } from '@/services/attendanceCore/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { CAME, DAN, goTo, visitsInLedger, withNativeAttendance } from '@/services/offlineSync/nativeRoad/testing';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { useAuthStore } from '@/store/authStore';
import { timeTrackingService } from '../timeTrackingService';
import { replaceTimeTrackingPartners } from '../timeTrackingService/partners';
import { Sensors } from '../timeTrackingService/testing';
import { TimeTrackingView } from './index';
import { whatScreensSay } from './testing';

/**
 * Taken before misbehave spies on the clock; the spy calls this one, since calling
 * clock.setTimeout from inside it would never end.
 */
const setTimer = clock.setTimeout;
const current = withNativeAttendance();
const forceSync = jest.fn();
const views: TimeTrackingView[] = [];
const ends: (() => void)[] = [];

beforeEach(async () => {
  jest.spyOn(console, 'warn').mockImplementation();
  // By default the sync brings the core's outbox into the ledger and succeeds. The reset drops the
  // answers that an earlier test has set.
  forceSync.mockReset().mockImplementation(async () => {
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
    return { success: true, errors: [] };
  });
  Object.assign(offlineSyncService, { updatePendingCounts: async () => undefined, forceSync });
  await pontajModeService.setConfig({
    privacyPolicy: publishedPolicy([{ from: MORNING, to: MORNING + 12 * HOUR }]),
    privacyDutyStop: null,
    canSelfClock: true,
  });
  replaceTimeTrackingPartners({ offlineSyncService, activitySensing: new Sensors().services });
  // The taps fall on this moment, so CAME is the check-in time that the tests expect.
  current.phone.passUntil(CAME);
});
// Loading has to end while the views are still alive: a closed view takes no more changes, so its
// isLoading would stay true and the loop would not end.
afterEach(async () => {
  // What is still under way must not reach the next test's phone.
  while (views.some((view) => view.store.getState().isLoading)) await new Promise((resolve) => setTimeout(resolve, 5));
  await idle();
  await attendanceCoreSnapshotCoordinator.requestRefresh('joined');
  // splice empties the list as it hands the entries over, so no ending runs again after the next
  // test.
  for (const end of ends.splice(0)) end();
  views.length = 0;
  await attendanceCoreSnapshotCoordinator.requestRefresh('alone');
  await timeTrackingService.forceReset(false);
});

function openScreen(): TimeTrackingView {
  const view = new TimeTrackingView();
  views.push(view);
  ends.push(view.show(), () => view.close());
  return view;
}

/** The answer that a tap gets while nothing is under way, without doing anything. */
async function idle(): Promise<void> {
  const { user } = useAuthStore.getState();
  const view = new TimeTrackingView();
  // The command code looks for a command in flight first and compares the owner afterwards. An
  // owner who is not signed in therefore gets the in-progress answer while one runs, and a worker
  // mismatch as soon as none does; neither reaches the core.
  view.owner = { companyId: 'nobody', workerId: 'nobody' };
  while ((await view.checkOut()).error === 'native_manual_action_in_progress') {
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  expect(useAuthStore.getState().user).toBe(user);
}

/** Nobody waits long for a core that misbehaves. Elsewhere the limits stay: a busy machine's ledger would miss these. */
function misbehave(...how: Parameters<typeof current.phone.core.misbehave>): void {
  current.phone.core.misbehave(...how);
  // A limit of 12,000 ms, as each step of a manual command has, ends after 100 ms; a delay of 250
  // ms becomes 0, and one of 10,000 ms stays as it is.
  jest
    .spyOn(clock, 'setTimeout')
    .mockImplementation((run, delayMs) =>
      setTimer(run, [12_000, 5000].includes(delayMs) ? 100 : delayMs <= 250 ? 0 : delayMs),
    );
}

const tap = (view: TimeTrackingView, { id, name } = SITE_A) => view.checkIn(id, name);
const IN_PROGRESS = { success: false, error: 'native_manual_action_in_progress' };
/**
 * A timeout counts as success for the worker, because the core may have recorded the tap. The
 * reason joins the progress state and the text of the time limit.
 */
const OPEN_OUTCOME = {
  success: true,
  replicationStatus: 'queued_for_sync',
  fallbackReason: 'progress_unknown:native_manual_checkin_timeout',
};

describe('one tap is one visit', () => {
  // Whatever a row does to its screen, the checks below the table are the same for all: one open
  // visit at SITE_A since CAME.
  test.each<[string, (view: TimeTrackingView) => Promise<unknown>]>([
    ['the core answers', async (view) => expect(await tap(view)).toMatchObject({ success: true })],
    [
      'two taps at once, on two screens',
      async (view) => {
        // The first tap runs without a pause until the command is marked as in flight, and only
        // then is the second screen opened and tapped. So it is SITE_B that is refused.
        const answers = await Promise.all([tap(view), tap(openScreen(), SITE_B)]);
        expect(answers).toMatchObject([{ success: true }, IN_PROGRESS]);
      },
    ],
    [
      'the core never answers, and the worker taps again and again',
      async (view) => {
        misbehave('submitManualFallback', { silent: true });
        expect(await tap(view)).toMatchObject(OPEN_OUTCOME);
        // The first tap has had its answer, but learnOutcome is still at work and keeps the next
        // command out until it ends.
        expect(await tap(view)).toMatchObject(IN_PROGRESS);
        await idle();
        misbehave('submitManualFallback', null);
        expect(await tap(view)).toMatchObject({ success: true });
      },
    ],
    [
      'the core answers late',
      async (view) => {
        // The time limit stops the waiting and not the command, so the core's answer still arrives
        // once the phone's minute has passed.
        misbehave('submitManualFallback', { delayMs: MINUTE });
        expect(await tap(view)).toMatchObject(OPEN_OUTCOME);
        await idle();
        current.phone.pass(MINUTE);
      },
    ],
    [
      'the core fails after it has recorded',
      async (view) => {
        // This text holds no "_timeout", so the command is answered as failed and reported, while
        // a refresh of the projection brings up the visit that was recorded all the same.
        misbehave('submitManualFallback', { fails: 'binder died', afterItsWork: true });
        const errorCode = 'native_core_failed';
        expect(await tap(view)).toMatchObject({ success: false, error: 'binder died', errorCode });
        expect(errorReportingService.getErrorLog()).toMatchObject([{ message: 'binder died' }]);
      },
    ],
    [
      'the core dies after it has recorded',
      async (view) => {
        misbehave('submitManualFallback', { silent: true });
        await tap(view);
        current.phone.killCore();
      },
    ],
    [
      'the core does not say what it shows',
      async (view) => {
        misbehave('getUiProjection', { silent: true });
        expect(await tap(view)).toMatchObject({ success: true });
        misbehave('getUiProjection', null);
      },
    ],
    [
      'a synchronisation is under way already',
      async (view) => {
        // This answer makes deliver ask for a background sync once more. The mock brings nothing
        // into the ledger here.
        forceSync.mockResolvedValue({ success: false, errors: ['Sync already in progress'] });
        expect(await tap(view)).toMatchObject({ success: true });
      },
    ],
  ])('%s', async (_name, act) => {
    await act(openScreen());
    const visit = { isCheckedIn: true, at: SITE_A.id, since: CAME };
    expect(await whatScreensSay()).toMatchObject(visit);
    await idle();
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
    current.phone.pass(90 * MINUTE);
    // Reckoned from the phone's clock because the rows differ: where the core answers late a
    // minute has passed already, which makes 91 minutes, about 1.52 hours instead of 1.5.
    expect(await whatScreensSay()).toMatchObject({ ...visit, todayHours: (current.phone.now - CAME) / HOUR });
    expect(await visitsInLedger()).toMatchObject([{ projectId: SITE_A.id, checkIn: CAME, checkOut: null }]);
  });
});

test('on a bad network the worker sees at once that he is checked in, and may leave again', async () => {
  const view = openScreen();
  let giveUp: () => void = () => undefined;
  forceSync.mockReturnValue(
    new Promise((resolve) => {
      giveUp = () => resolve({ success: false, errors: ['manual_force_sync_timeout'] });
    }),
  );
  const shown = new Promise((resolve) => view.store.subscribe(({ session }) => session && resolve(session)));
  const answer = tap(view);
  // Had the answer come before the session was shown, the race would give the answer, which has no
  // projectId, and the next line would fail.
  const first = await Promise.race([shown, answer]);
  expect(first).toMatchObject({ projectId: SITE_A.id, checkInTime: CAME });
  expect(await answer).toMatchObject({ success: true });
  // The delivery asks for a background sync and reloads the entries before it comes to forceSync,
  // and the tap's answer waits for none of that.
  expect(forceSync).not.toHaveBeenCalled();
  expect(await view.checkOut('', view.store.getState().session)).toMatchObject({ success: true });
  expect(view.store.getState().session).toBeNull();
  // Lets the deliveries that hang on this promise finish. The error does not speak of a sync in
  // progress, so no retry follows.
  giveUp();
});

test('a check-out ends the visit that the worker sees, and is never refused for want of it', async () => {
  const view = openScreen();
  await tap(view);
  current.phone.pass(90 * MINUTE);
  const { session } = view.store.getState();
  expect(session).toMatchObject({ projectId: SITE_A.id, checkInTime: CAME });
  expect(await view.checkOut('gata', session)).toMatchObject({ success: true, hoursWorked: 1.5 });
  expect(view.store.getState().session).toBeNull();
  expect(await whatScreensSay()).toMatchObject({ isCheckedIn: false, todayHours: 1.5 });
  expect(await view.checkOut()).toMatchObject({ success: false, error: 'no_active_session' });
});

test('a tap on a screen that was drawn for another worker does nothing', async () => {
  const view = openScreen();
  signIn(DAN);
  expect(await tap(view)).toMatchObject({ success: false, error: 'stale_auth_worker_mismatch' });
  // The sign-in outlives a test and beforeEach does not renew it.
  signIn();
});

test('who may not check in by himself is told so; he may still leave', async () => {
  const view = openScreen();
  await tap(view);
  await pontajModeService.setConfig({ canSelfClock: false });
  const error = 'Acest muncitor poate fi pontat doar din kiosk sau de pe dispozitivul supervizorului';
  expect(await tap(view)).toMatchObject({ success: false, error });
  // The self-check policy blocks check-ins only. No session is handed over here, and the visit
  // ends nevertheless.
  expect(await view.checkOut()).toMatchObject({ success: true });
});

test('a check-in by hand takes an earlier end of duty back', async () => {
  await timeTrackingService.stopExplicitDuty();
  expect(pontajModeService.getConfig().privacyDutyStop).not.toBeNull();
  await tap(openScreen());
  expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
});

describe('whoever says that he is done', () => {
  /** He stays on the site, and the application is killed at once. */
  async function finishAndStay(): Promise<void> {
    goTo(current.phone, SITE_A, CAME + HOUR);
    const view = openScreen();
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25);
    await view.checkOut();
    await attendanceCoreModule.clearStaleProjection({
      reason: 'test',
      workerId: WORKER.workerId,
      allowRecoverableCheckoutClear: true,
    });
    // Gives the core an hour on the site in which it could begin another visit.
    current.phone.pass(HOUR);
  }

  const openVisit = async () => (await attendanceCoreModule.getUiProjection()).activeSession;

  test('is not checked in again while he stays on the site', async () => {
    await finishAndStay();
    expect(await openVisit()).toBeNull();
    expect(pontajModeService.getConfig().privacyDutyStop).toMatchObject({ dutyId: 'duty-0' });
  });

  test('goes on where the core refuses, and is seen to leave', async () => {
    onBoard.replaced = { submitManualFallback: async () => ({ accepted: false, reason: 'restore_hold' }) };
    await finishAndStay();
    expect(await openVisit()).toMatchObject({ projectId: SITE_A.id });
    expect(pontajModeService.getConfig().privacyDutyStop).toBeNull();
    // His duty went on after the refusal, so the core still notices that he leaves and ends the
    // visit without a tap.
    goTo(current.phone, FAR_AWAY, current.phone.now + 10 * MINUTE);
    expect(await openVisit()).toBeNull();
  });
});
