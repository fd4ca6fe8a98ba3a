/*
 * Runs useSeamlessTracking with the application's own services against a simulated phone and a
 * local backend, and looks at what the attendance core ends up with. The commands that configure
 * the core are wrapped so that their names are collected in told, by which settled knows when the
 * core has been left alone. Most scenarios disturb a start, a sign-in or a visit and then read the
 * core's configuration or active session. Backend, connection and simulated time are shared by the
 * whole file, so a test begins at the hour and with the office data that the one before it left.
 */
import '@/services/offlineSync/testing/backendAddress';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Backend, createBackend, DEMONSTRATION } from '@simulator/backend';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { standOn } from '@simulator/testing/workersPhone';
import { ConvexClient } from 'convex/browser';
import { createElement } from 'react';
import { create, type ReactTestRenderer } from 'react-test-renderer';
import { webSocket } from '#platform/webSocket';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { awaitsAnswers } from '@/platform/simulated/connection';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { convex, createBackendClient } from '@/services/foundation/convex';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { BACKEND_PORT } from '@/services/offlineSync/testing/backendAddress';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { endVisitOfEndedSession, findVisitOfEndedSession } from '@/services/timeTracking/visitOfEndedSession';
import { connectServices } from '@/startup/connectServices';
import { watchNobodyAtKiosk } from '@/startup/effects/kioskEffects';
import { useAuthStore } from '@/store/authStore';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { useSeamlessTracking } from './useSeamlessTracking';

const { ion, andrei } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;
const CONFIGURING = ['configure', 'enableAuto', 'disableAuto', 'refreshProviderRuntime'] as const;
const MINUTE = 60_000;
/**
 * Where the phone is placed when the worker is to be away from the site.
 */
const ON_THE_ROAD = { latitude: 44.6, longitude: 26.3 };
const folder = mkdtempSync(join(tmpdir(), 'tracking-backend-'));

let backend: Backend;
let connection: ConvexClient;
let shown: ReactTestRenderer | null = null;
const told: string[] = [];

/**
 * Waits in the real time of setTimeout, whereas phone.time.advance moves the simulated clock.
 * Tests need both: one for pending promises and connections, the other for shifts and retries.
 */
const pause = (ms: number) => new Promise((resume) => setTimeout(resume, ms));

beforeAll(async () => {
  for (const method of ['log', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  // The backend gets the phone's clock, so one advance moves both and shifts begin at the same
  // moment for each.
  backend = await createBackend({ folder, clock: phone.time, port: BACKEND_PORT });
  connection = new ConvexClient(backend.address, { webSocketConstructor: webSocket, logger: false });
  // The methods are written into the existing object, so modules that imported convex earlier
  // reach this connection too.
  Object.assign(
    convex,
    createBackendClient(() => connection),
  );
  connectServices();
  for (const name of ['locationForeground', 'locationBackground'] as const) phone.permissions.set(name, 'granted');
  // nextShift gives a moment and advance takes a duration, hence the difference. The first test
  // begins as Ion's shift does.
  await phone.time.advance(backend.controls.nextShift({ workerId: ion })! - phone.time.now());
});
beforeEach(() => {
  for (const name of CONFIGURING) {
    const original = attendanceCoreModule[name] as (...given: unknown[]) => Promise<unknown>;
    jest.spyOn(attendanceCoreModule, name).mockImplementation(((...given: unknown[]) => {
      // Noted before the command runs, so one that fails later counts as well. A test's
      // mockRejectedValueOnce takes the place of this wrapper for one call, and that call is not
      // noted.
      told.push(name);
      return original(...given);
    }) as never);
  }
});
afterEach(async () => {
  stopTracking();
  await useAuthStore.getState().logout();
  // Were the mock left in place, the next beforeEach would take it for the original, and it would
  // call itself without end.
  for (const name of CONFIGURING) jest.mocked(attendanceCoreModule[name]).mockRestore();
});
afterAll(async () => {
  await offlineSyncService.destroy();
  // The clients are closed before the backend they talk to, and the folder goes last, once the
  // backend no longer uses it.
  await connection.close();
  await offlineV2SqliteClient.destroy();
  await backend.close();
  rmSync(folder, { recursive: true });
});

function Tracking(): null {
  useSeamlessTracking();
  return null;
}

/** As on the tabs: for a worker who is signed in. */
function Application() {
  // Signing out takes the hook off the tree without stopTracking, so its cleanup runs during the
  // logout.
  return useAuthStore(({ isAuthenticated }) => isAuthenticated) ? createElement(Tracking) : null;
}

function startTracking(): void {
  shown = create(createElement(Application));
}

function stopTracking(): void {
  // A test may have stopped tracking already, and afterEach calls this again; with nothing shown
  // it does nothing.
  shown?.unmount();
  shown = null;
}

async function signIn(workerId: string): Promise<void> {
  const { loginWithToken, setTrackingConsent } = useAuthStore.getState();
  expect(await loginWithToken(backend.controls.createSignInLink({ workerId }), { takesOver: true })).toMatchObject({
    success: true,
  });
  // Consent follows the sign-in, as the tests that expect tracking need both.
  await setTrackingConsent(true, '1');
}

/**
 * Resolves once the core has been left alone for a while, and no answer is awaited that may have it configured anew: in
 * turns, since a busy machine can sleep through one pause.
 */
async function settled(): Promise<void> {
  // Starting at -1 makes sure of one round, which lasts at least 25 × 10 = 250 ms. If told has 3
  // names before a round and 4 after it, another follows; if that one also ends at 4 and no answer
  // is awaited, the loop ends.
  for (let before = -1; before !== told.length || awaitsAnswers(); ) {
    before = told.length;
    for (let turn = 0; turn < 25; turn += 1) await pause(10);
  }
}

/** What the core works with, but for the moments at which it was told. */
async function coreRuntime() {
  const { configSnapshot, sites } = await attendanceCoreModule.exportDiagnostics();
  // The two native counts are left out along with the times, so that toEqual compares only the
  // rest of the configuration.
  const { updatedAt, lastKnownAt, nativeSiteCacheCount, nativeArmedGeofenceCount, ...config } = configSnapshot!;
  const { trackingEnabled } = await attendanceCoreModule.getUiProjection();
  return { config, sites, trackingEnabled };
}

/** Does this in the middle of a configuration: while the core works on this command. */
function whileCoreWorks(at: (typeof CONFIGURING)[number], nth: number, disturb: () => unknown): Promise<unknown> {
  // Takes over the wrapper set in beforeEach, so these calls still reach the core and are still
  // noted in told.
  const tell = jest.mocked(attendanceCoreModule[at]).getMockImplementation() as (
    ...given: unknown[]
  ) => Promise<unknown>;
  // Resolves with what disturb returns, so whoever awaits it waits for the whole change and not
  // just its beginning. If the nth call never comes, it stays pending and the test runs into its
  // time limit.
  return new Promise((done) => {
    let calls = 0;
    jest.mocked(attendanceCoreModule[at]).mockImplementation((async (...given: unknown[]) => {
      calls += 1;
      const answer = tell(...given);
      // The command has been started by now but its caller has no answer yet. The change begins in
      // that gap, which is held open for 150 ms more; calls before and after the nth pass straight
      // through.
      if (calls === nth) {
        done(disturb());
        await pause(150);
      }
      return answer;
    }) as never);
  });
}

/**
 * Calls are counted from the moment whileCoreWorks is set up, so "configure, 2" means the second
 * configure of the disturbed start, after an earlier one has gone through.
 */
const MOMENTS = [
  ['configure', 1],
  ['enableAuto', 1],
  ['configure', 2],
] as const;

/**
 * The first three change the backend's data and have the phone fetch it. The last goes straight to
 * the service and leaves the backend as it was.
 */
const officeChanges = {
  async 'another place'() {
    backend.change((db) => {
      const { location } = db.get('projects', aviatiei)!;
      // A thousandth of a degree of latitude is about 111 metres, so the site really moves.
      db.patch('projects', aviatiei, { location: { ...location, lat: location.lat + 0.001 } });
    });
    await pontajModeService.refreshConfig();
  },
  async 'other hours'() {
    backend.change((db) => {
      const shift = db.first('assignments', ({ workerId }) => workerId === ion)!;
      // The backend outlives each run, so a fixed hour would change nothing the second time.
      // Switching between the two makes every run a change: 17:00 becomes 16:00, then 17:00 again.
      db.patch('assignments', shift._id, { endTime: shift.endTime === '17:00' ? '16:00' : '17:00' });
    });
    await pontajModeService.refreshConfig();
  },
  async 'another way of recording'() {
    backend.change((db) => db.patch('workers', ion, { attendanceMode: 'semi_auto' }));
    await pontajModeService.refreshConfig();
  },
  async 'a detail that starts no configuration by itself'() {
    pontajModeService.applyServerConfig({ assignmentScopeCount: 9 });
  },
};

describe.each(MOMENTS)('in the middle of a configuration (%s, call %i)', (at, nth) => {
  beforeEach(async () => {
    await signIn(ion);
    // From here on everything is known at the start, and comes in one configuration.
    startTracking();
    await settled();
    stopTracking();
    // Unmounting ends the hook; this also disables the tracking, so the start under test has to
    // set it up again.
    await seamlessTracking.disable();
  });

  test.each(Object.entries(officeChanges))('the office sets %s', async (_name, change) => {
    const disturbed = whileCoreWorks(at, nth, change);
    startTracking();
    await disturbed;
    await settled();
    const { config, ...rest } = await coreRuntime();
    expect(rest.trackingEnabled).toBe(true);

    // A start that nothing disturbs serves as the measure. Had the change been lost or half
    // applied in the middle of the first one, the two readings would differ.
    stopTracking();
    startTracking();
    await settled();
    await until(async () => expect(await coreRuntime()).toEqual({ config, ...rest }));
  });

  test('the worker signs out, on a slow phone', async () => {
    // At 400 ms this outlasts the 150 ms for which the command is held, so the interrupted
    // configuration can go on while the clearing is still under way. It must not leave tracking
    // on.
    jest.spyOn(mobileConfigService, 'clearCache').mockImplementationOnce(async () => void (await pause(400)));
    const disturbed = whileCoreWorks(at, nth, () => useAuthStore.getState().logout());
    startTracking();
    await disturbed;
    await settled();
    expect((await coreRuntime()).trackingEnabled).toBe(false);
  });

  test('the worker takes back his consent', async () => {
    const disturbed = whileCoreWorks(at, nth, () => useAuthStore.getState().setTrackingConsent(false, '1'));
    startTracking();
    await disturbed;
    await settled();
    // The core's own configuration must say that consent is gone; tracking that is merely off
    // would not show it.
    expect(await coreRuntime()).toMatchObject({ config: { consentEnabled: false }, trackingEnabled: false });
  });

  test('another worker signs in', async () => {
    const disturbed = whileCoreWorks(at, nth, () => signIn(andrei));
    startTracking();
    await disturbed;
    await settled();
    const runtime = await coreRuntime();
    // Two things are asked: that the core works for the second worker, and below, that nothing of
    // the first remains which an undisturbed start would not have set.
    expect(runtime).toMatchObject({ config: { workerId: andrei }, trackingEnabled: true });

    stopTracking();
    startTracking();
    await settled();
    await until(async () => expect(await coreRuntime()).toEqual(runtime));
  });
});

test('an hour in which nothing changes but the session’s token tells the core nothing', async () => {
  await signIn(ion);
  startTracking();
  // The core learns the server's time, and is seen to have learnt it.
  await offlineSyncService.initialize();
  while (!(await coreRuntime()).trackingEnabled) await pause(50);
  await phone.time.advance(MINUTE);
  await settled();
  // Emptied only after everything has settled, so that what the start itself told the core is not
  // counted.
  told.length = 0;
  const { sessionToken, refreshSession } = useAuthStore.getState();
  backend.controls.rotateToken({ workerId: ion });
  await refreshSession();
  // Makes sure that the token really changed; otherwise the empty list at the end would prove
  // nothing.
  expect(useAuthStore.getState().sessionToken).not.toBe(sessionToken);
  await phone.time.advance(60 * MINUTE);
  await settled();
  expect(told).toEqual([]);
});

describe('a worker whom the office makes one by hand while he leaves is still seen off', () => {
  const projection = () => attendanceCoreModule.getUiProjection();

  beforeEach(async () => {
    await signIn(ion);
    startTracking();
    // Tracking is awaited before the worker is put on the site, so that the visit is one the core
    // has opened by itself.
    while (!(await coreRuntime()).trackingEnabled) await pause(50);
    await settled();
    standOn(phone, backend, aviatiei);
    await phone.time.advance(30 * MINUTE);
    expect((await projection()).activeSession).toMatchObject({ projectId: aviatiei });
    phone.position.place(ON_THE_ROAD);
    // Two minutes away begin the leaving without completing it: a case below still finds a
    // pendingCheckOut with time remaining.
    await phone.time.advance(2 * MINUTE);
  });
  // The rules live in the shared backend, and later tests expect this worker to be recorded
  // automatically.
  afterEach(() => backend.controls.setAttendanceRules({ workerId: ion, attendanceMode: 'full_auto' }));

  test.each<[string, () => unknown]>([
    ['at once', () => undefined],
    [
      'with the next position, where the phone finds none as his time is up',
      async () => {
        phone.position.place(null);
        const { remainingMs } = (await projection()).pendingCheckOut!;
        // The wait goes two minutes past the end of the pending check-out while no position can be
        // had. With 3 minutes remaining, for example, the clock moves by 5, and only then does the
        // phone find itself on the road again.
        await phone.time.advance(remainingMs! + 2 * MINUTE);
        await settled();
        phone.position.place(ON_THE_ROAD);
      },
    ],
  ])('%s', async (_, meanwhile) => {
    backend.controls.setAttendanceRules({ workerId: ion, attendanceMode: 'manual' });
    await pontajModeService.refreshConfig();
    await settled();
    await meanwhile();
    await phone.time.advance(15 * MINUTE);
    expect((await projection()).activeSession).toBeNull();
    // The new mode is looked for after the visit has closed, since the core may keep the old one
    // until the worker is seen off.
    while ((await coreRuntime()).config.mode !== 'manual') await pause(50);
  });

  test.each<[string, () => unknown]>([
    ['leaves', () => phone.position.place(ON_THE_ROAD)],
    [
      'says himself that he has finished',
      async () => {
        // The visit was recorded by the core, so its outbox is brought into local storage before
        // the active session is read from there. The check-out comes last and must succeed.
        await offlineSyncService.materializeAttendanceCoreOutboxToLocal();
        await timeTrackingService.refreshActiveSessionFromStorage();
        expect(await timeTrackingService.checkOut()).toMatchObject({ success: true });
      },
    ],
  ])('who turns back is watched until he %s, and not from then on', async (_, finish) => {
    // He is back before the leaving is complete, so the visit goes on, and only then does the
    // office change his mode.
    standOn(phone, backend, aviatiei);
    await phone.time.advance(5 * MINUTE);
    backend.controls.setAttendanceRules({ workerId: ion, attendanceMode: 'manual' });
    await pontajModeService.refreshConfig();
    await settled();
    await phone.time.advance(30 * MINUTE);
    // Half an hour in manual mode must not close the visit of someone who is still there.
    expect((await projection()).activeSession).not.toBeNull();
    await finish();
    await phone.time.advance(15 * MINUTE);
    expect((await projection()).activeSession).toBeNull();
    // Standing on the site again must open no new visit, as the watch was kept for the old one
    // alone.
    standOn(phone, backend, aviatiei);
    await phone.time.advance(15 * MINUTE);
    expect((await projection()).activeSession).toBeNull();
  });

  test('also by a core that cannot say at first whether he leaves', async () => {
    // Each call fails until mockRestore, not just the first. settled does not ask for the
    // projection itself, so it can still be used meanwhile; coreRuntime does, and is used only
    // afterwards.
    const ask = jest.spyOn(attendanceCoreModule, 'getUiProjection').mockRejectedValue(new Error('dead object'));
    backend.controls.setAttendanceRules({ workerId: ion, attendanceMode: 'manual' });
    await pontajModeService.refreshConfig();
    await settled();
    ask.mockRestore();
    await phone.time.advance(15 * MINUTE);
    expect((await projection()).activeSession).toBeNull();
    while ((await coreRuntime()).config.mode !== 'manual') await pause(50);
  });
});

test('nobody is checked in by a phone that is left at the gate as a kiosk, until its manager has it back', async () => {
  const visit = async () => (await attendanceCoreModule.getUiProjection()).activeSession;
  const becomes = async (isWatching: boolean) => {
    // Polls in real time for the wanted state and then lets the core settle, so that the simulated
    // clock is not moved in the middle of a configuration.
    while ((await coreRuntime()).trackingEnabled !== isWatching) await pause(50);
    await settled();
  };
  const stopFollowing = watchNobodyAtKiosk.start({} as never);
  await signIn(ion);
  startTracking();
  await becomes(true);
  await noteKioskOpened();
  await becomes(false);
  standOn(phone, backend, aviatiei);
  await phone.time.advance(30 * MINUTE);
  // Also after a restart, which has everything configured anew.
  stopTracking();
  startTracking();
  await settled();
  await phone.time.advance(30 * MINUTE);
  expect(await visit()).toBeNull();

  await noteKioskLeft();
  // The worker has stood on the site all along, so the visit found half an hour later comes from
  // tracking being on again and not from a new arrival.
  await becomes(true);
  await phone.time.advance(30 * MINUTE);
  expect(await visit()).toMatchObject({ workerId: ion });
  // Closes the visit, so that the next test does not begin with one open.
  await seamlessTracking.manualCheckOut();
  stopFollowing?.();
});

test.each(['configure', 'enableAuto'] as const)('a core that fails to "%s" is told again', async (command) => {
  await signIn(ion);
  jest.mocked(attendanceCoreModule[command]).mockRejectedValueOnce(new Error('dead object'));
  startTracking();
  await settled();
  // Five seconds of simulated time let the retry fall due; settling before and after lets the
  // failed start and the repeated one run to their end.
  await phone.time.advance(5000);
  await settled();
  expect((await coreRuntime()).config).toMatchObject({ workerId: ion, consentEnabled: true });
  // The core and the service on top of it are checked apart, as one could be configured while the
  // other still counts as disabled.
  expect(seamlessTracking.getState().isEnabled).toBe(true);
});

test('a core that is slow to leave the last worker records the next one all the same', async () => {
  await signIn(ion);
  startTracking();
  await settled();
  // Taken while the first worker is signed in, so the delayed answer below describes him although
  // it arrives during the second one's sign-in.
  const ofLastWorker = await attendanceCoreModule.getHealthSnapshot();
  jest.spyOn(attendanceCoreModule, 'getHealthSnapshot').mockImplementationOnce(async () => {
    await pause(600);
    return ofLastWorker;
  });
  await signIn(andrei);
  // settled can return after about 250 quiet milliseconds, well before the answer that is held for
  // 600, so that time is waited out first.
  await pause(600);
  await settled();
  expect(await coreRuntime()).toMatchObject({ config: { workerId: andrei }, trackingEnabled: true });
});

test('a core that failed to begin is told again although the worker has checked himself in meanwhile', async () => {
  await signIn(ion);
  jest.mocked(attendanceCoreModule.enableAuto).mockRejectedValueOnce(new Error('dead object'));
  startTracking();
  await settled();
  // The check-in must succeed between the failed enableAuto and its retry. An open visit is no
  // sign that tracking runs, and must not cancel the retry.
  expect(await seamlessTracking.manualCheckIn()).toMatchObject({ success: true });
  await phone.time.advance(5000);
  await settled();
  expect((await coreRuntime()).trackingEnabled).toBe(true);
  await seamlessTracking.manualCheckOut();
});

describe('who has finished, stays on the site and signs in again', () => {
  beforeAll(() => {
    backend.change((db) => {
      // Without the record's own id and creation time, the copy can be inserted as a new
      // assignment beside the first.
      const { _id, _creationTime, ...shift } = db.first('assignments', ({ workerId }) => workerId === ion)!;
      db.insert('assignments', { ...shift, startTime: '19:00', endTime: '23:00' });
    });
  });

  /** Half an hour into his next shift, of two a day. */
  async function isRecorded(): Promise<boolean> {
    // He leaves the site before the clock moves to the next shift and arrives as it begins, so the
    // visit is due to that arrival and not to his having stayed.
    phone.position.place(ON_THE_ROAD);
    await phone.time.advance(backend.controls.nextShift({ workerId: ion })! - phone.time.now());
    standOn(phone, backend, aviatiei);
    return isRecordedSoon();
  }
  // Moves nothing but the clock, so it tells whether someone who stays where he stands is recorded
  // within half an hour.
  async function isRecordedSoon(): Promise<boolean> {
    await phone.time.advance(30 * MINUTE);
    return (await attendanceCoreModule.getUiProjection()).activeSession !== null;
  }

  /** "Am terminat". */
  async function finish(): Promise<void> {
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal();
    await timeTrackingService.refreshActiveSessionFromStorage();
    expect(await timeTrackingService.checkOut()).toMatchObject({ success: true });
  }

  test.each<[string, () => Promise<void>]>([
    ['with a new link', finish],
    [
      'after he had signed out',
      async () => {
        await finish();
        await useAuthStore.getState().logout();
      },
    ],
    [
      'after he had finished before the sign-in form',
      async () => {
        // The sign-out comes first, with the visit still open. It is then found as one of an ended
        // session and closed without anybody signed in.
        await useAuthStore.getState().logout();
        await endVisitOfEndedSession((await findVisitOfEndedSession())!);
      },
    ],
  ])('%s, is recorded by himself on his next duty, not before', async (_, leave) => {
    await signIn(ion);
    startTracking();
    await settled();
    expect(await isRecorded()).toBe(true);
    await leave();
    await signIn(ion);
    await settled();
    // He still stands on the site after signing in again, so a core that had forgotten his
    // finishing would check him in here. The next line shows that the restraint ends with the next
    // shift.
    expect(await isRecordedSoon()).toBe(false);
    expect(await isRecorded()).toBe(true);
    await finish();
  });
});
