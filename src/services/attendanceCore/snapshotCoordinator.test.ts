/*
 * Checks the coordinator that reads the native core on behalf of its subscribers. The first tests
 * use the shared instance against a simulated phone at a work site, with single core methods
 * swapped through onBoard.replaced. They cover shared refreshes, read failures, and for whom a
 * projection may be kept. The timer tests build their own instances with stubbed readers and fake
 * time, so that reads can be counted to the millisecond.
 */
import '@simulator/testing/coreOnBoard';
import { HOUR, MORNING, type PhoneWithCore, SITE_A, WORKER, workingPhone } from '@simulator/testing/attendanceCore';
import type { AttendanceCoreUiProjection } from '#platform/attendanceCore';
import { useAuthStore } from '@/store/authStore';
import { replaceAttendanceCorePartners } from './partners';
import {
  AttendanceCoreSnapshotCoordinator,
  attendanceCoreSnapshotCoordinator,
  readAttendanceDisplayScope,
} from './snapshotCoordinator';
import { ModeServiceInMemory, onBoard, publishedPolicy, sessionStoreStarted, signIn, signOut } from './testing';

let modeService: ModeServiceInMemory;

let phone: PhoneWithCore;
/**
 * The same instance serves several tests, so its cached projection can outlive one of them.
 */
const coordinator = attendanceCoreSnapshotCoordinator;
/**
 * Asks with the scope of whoever is signed in at the moment of the call.
 */
const cached = () => coordinator.getCachedProjection(readAttendanceDisplayScope());

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  signIn();
  modeService = new ModeServiceInMemory();
  replaceAttendanceCorePartners({ pontajModeService: modeService });
  await modeService.setConfig({ privacyPolicy: publishedPolicy([{ from: MORNING, to: MORNING + 12 * HOUR }]) });
  phone = await workingPhone();
  onBoard.phone = phone;
  onBoard.replaced = {};
  phone.place = SITE_A;
  phone.pass(HOUR);
});

it('reads the core once for everybody, after their own work', async () => {
  const getHealthSnapshot = jest.fn(phone.module.getHealthSnapshot);
  onBoard.replaced = { getHealthSnapshot };
  const seen: unknown[] = [];
  // Only 2.9 counts, rounded down to 2. The negative number, the text and the rejection each count
  // as 0, and none of them stops the refresh.
  const works = [async () => 2.9, async () => -1, async () => 'many', async () => Promise.reject(new Error('busy'))];
  const stops = works.map((beforeRefresh, index) =>
    coordinator.subscribe({
      subscriberId: `s${index}`,
      beforeRefresh,
      onSnapshot(snapshot) {
        seen.push(snapshot);
        throw new Error('a subscriber that fails');
      },
    }),
  );
  // Subscribing has already begun a refresh, so both requests join it and get the very same
  // snapshot, with the reason of the one that began it.
  const answers = await Promise.all([coordinator.requestRefresh('one'), coordinator.requestRefresh('two')]);
  expect(answers[0]).toBe(answers[1]);
  expect(answers[0]).toMatchObject({ reason: 'first_subscriber', healthError: null });
  // Each subscriber throws on being told, yet all four are served and the refresh still resolves.
  expect(seen).toEqual([answers[0], answers[0], answers[0], answers[0]]);
  expect(getHealthSnapshot).toHaveBeenCalledTimes(1);
  // By now the work of all four has run for this refresh: 2 + 0 + 0 + 0.
  expect((await coordinator.requestRefresh('later')).materializedRows).toBe(2);
  for (const stop of stops) stop();
});

it('reports what it could not read', async () => {
  const failure = new Error('busy');
  onBoard.replaced = { getHealthSnapshot: () => Promise.reject(failure) };
  const { health, healthError, projection } = await coordinator.requestRefresh('test');
  // The two reads settle separately, so a failed health read leaves the projection intact.
  expect([health, healthError, projection?.activeSession?.projectId]).toEqual([null, failure, SITE_A.id]);
});

describe('the projection for display', () => {
  it('is a copy, for the signed-in worker only', async () => {
    await coordinator.requestRefresh('test');
    const scope = readAttendanceDisplayScope();
    // Writes into the answered copy; the next answer must still hold the site's latitude.
    cached()!.lastEvaluatedFix!.latitude = 0;
    expect(cached()?.lastEvaluatedFix?.latitude).toBe(SITE_A.latitude);
    signIn({ ...WORKER, workerId: 'ion' });
    // The old scope no longer belongs to the signed-in worker, and the new worker's scope does not
    // match the cached key.
    expect([coordinator.getCachedProjection(scope), cached()]).toEqual([null, null]);
  });

  // Lays the change over the core's real permission, so that a case differs from a valid answer in
  // that part alone.
  const changed = (change: object) => async () => {
    const projection = await phone.module.getUiProjection();
    const privacySensingPermission = { ...projection.privacySensingPermission, ...change };
    return { ...projection, privacySensingPermission } as AttendanceCoreUiProjection;
  };

  it.each<[string, () => unknown]>([
    ['consent is missing', () => useAuthStore.setState({ trackingConsentAccepted: null })],
    ['the sign-in is not counted', () => useAuthStore.setState({ sessionGeneration: 0 })],
    ['there is no policy', () => modeService.setConfig({ privacyPolicy: null })],
    [
      'the core served another worker',
      () => {
        onBoard.replaced = { getUiProjection: changed({ workerId: 'ion' }) };
      },
    ],
    [
      'the core knows another policy',
      () => {
        onBoard.replaced = { getUiProjection: changed({ policyRevision: 'policy-0' }) };
      },
    ],
    [
      'the core answers for an earlier sign-in',
      () => {
        // Worker, company and policy still match here, so only the check of the permission against
        // the session can refuse it.
        onBoard.replaced = { getUiProjection: changed({ generation: 'firma-1|ana|2|epoch-1' }) };
      },
    ],
    [
      'the worker signs out while the core is read',
      () => {
        // The scope is read before the core and again after it; a sign-out in between makes the
        // two keys differ.
        onBoard.replaced = { getUiProjection: () => changed({})().finally(signOut) };
      },
    ],
  ])('is not kept when %s', async (_case, arrange) => {
    await coordinator.requestRefresh('test');
    // Proves that there was something to lose, or the null at the end would mean nothing.
    expect(cached()).not.toBeNull();
    await arrange();
    // The caller still gets the projection in the snapshot; it is only not kept for display.
    expect((await coordinator.requestRefresh('test')).projection).not.toBeNull();
    // Sign-in and policy are set up again before looking, so that the null is not owed to a scope
    // that permits no display.
    signIn();
    await modeService.setConfig({ privacyPolicy: publishedPolicy([{ from: MORNING, to: MORNING + 12 * HOUR }]) });
    expect(cached()).toBeNull();
  });
});

describe('its timer', () => {
  // With no display scope nothing is cached, which leaves only the timing to observe.
  const read = {
    readHealth: jest.fn(async () => ({})),
    readProjection: async () => ({}),
    readDisplayScope: () => null,
  };
  const onSnapshot = () => undefined;
  const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);

  beforeEach(() => {
    jest.useFakeTimers();
    read.readHealth.mockClear();
  });
  afterEach(() => jest.useRealTimers());

  // An interval of 200 is raised to the minimum of 1000, and a missing one becomes 5000.
  it.each([
    [200, 1000],
    [undefined, 5000],
  ])('set to %s, ticks every %i ms while somebody watches', async (intervalMs, expectedMs) => {
    const watched = new AttendanceCoreSnapshotCoordinator({ ...read, intervalMs });
    const stopFirst = watched.subscribe({ subscriberId: 'a', onSnapshot });
    // The second subscriber takes over the id. Stopping the first, even twice, must not remove it,
    // so the timer runs on until the second one stops.
    const stopSecond = watched.subscribe({ subscriberId: 'a', onSnapshot });
    await pass(expectedMs - 1);
    // This one read belongs to the first subscription, not to the timer.
    expect(read.readHealth).toHaveBeenCalledTimes(1);
    stopFirst();
    stopFirst();
    await pass(1);
    expect(read.readHealth).toHaveBeenCalledTimes(2);
    stopSecond();
    await pass(10 * expectedMs);
    expect(read.readHealth).toHaveBeenCalledTimes(2);
  });

  it('lets nobody wait for a busy ledger, and tells once it has taken the rows in', async () => {
    const begun = jest.fn();
    const rows: number[] = [];
    let take!: (count: number) => void;
    const taken = new Promise<number>((resolve) => {
      take = resolve;
    });
    const watched = new AttendanceCoreSnapshotCoordinator(read);
    const beforeRefresh = () => {
      begun();
      // Only the first work hangs. Later ones answer 0, so the 2 rows at the end can come from
      // nowhere else.
      return begun.mock.calls.length === 1 ? taken : Promise.resolve(0);
    };
    watched.subscribe({ subscriberId: 'a', beforeRefresh, onSnapshot: (one) => rows.push(one.materializedRows) });
    // Refreshes start at 0, 5000 and 10000 ms, and each waits 1000 ms for the same pending work
    // before reading without it. That makes three snapshots with 0 rows by 11000 ms, and a single
    // call of the work.
    await pass(11_500);
    expect([rows, begun.mock.calls.length]).toEqual([[0, 0, 0], 1]);
    // When the work ends between two refreshes, it starts one itself instead of leaving the rows
    // to the next tick.
    take(2);
    await pass(0);
    expect(rows).toEqual([0, 0, 0, 2]);
    watched.dispose();
  });

  it('needs a name for each subscriber, and ends for good', async () => {
    const watched = new AttendanceCoreSnapshotCoordinator(read);
    expect(() => watched.subscribe({ subscriberId: ' ', onSnapshot })).toThrow('subscriber id is required');
    watched.subscribe({ subscriberId: 'a', onSnapshot });
    watched.dispose();
    expect(() => watched.subscribe({ subscriberId: 'a', onSnapshot })).toThrow('coordinator is disposed');
    // The method is async, so it rejects where subscribe throws.
    await expect(watched.requestRefresh('late')).rejects.toThrow('coordinator is disposed');
    await pass(60_000);
    // The refresh begun by subscribing still finishes its read after the disposal; no tick follows
    // it.
    expect(read.readHealth).toHaveBeenCalledTimes(1);
  });
});
