/*
 * Tests the display rules on three levels: decisions on hand-built projections, the reader and
 * observer on a simulated phone with a core, and single position requests with replaceable clocks
 * and ports. The fixtures share one worker, policy and interval, so a table row states just how it
 * differs from a case that is allowed. The phone tests run on fake timers that must advance
 * together with the simulated phone, while the request tests need real ones.
 */
import '@simulator/testing/coreOnBoard';
import {
  HOUR,
  MINUTE,
  MORNING,
  type PhoneWithCore,
  SITE_A,
  WORKER,
  workingPhone,
} from '@simulator/testing/attendanceCore';
import type { AttendanceCoreUiProjection, PrivacySensingPermission } from '#platform/attendanceCore';
import type { Position } from '#platform/location';
import { useAuthStore } from '@/store/authStore';
import { replaceAttendanceCorePartners } from '../partners';
import { getAttendanceSensingEligibility } from '../sensingPrivacy';
import { attendanceCoreSnapshotCoordinator } from '../snapshotCoordinator';
import { ModeServiceInMemory, onBoard, publishedPolicy, sessionStoreStarted, signIn, signOut } from '../testing';
import {
  createPontajDisplayLocationRequest,
  type DisplayEligibility,
  getNativeAttendanceDisplayLocation,
  getPontajNativeDisplayFix,
  getPontajNativeDisplayProject,
  type NativeDisplayContext,
  observeNativeAttendanceDisplay,
  resolvePontajNativeDisplayEligibility,
} from '.';

let modeService: ModeServiceInMemory;

const HOURS = [{ from: MORNING, to: MORNING + 12 * HOUR }];
/**
 * An hour into the hours, so that a position a minute old still lies inside them and its age alone
 * decides.
 */
const NOW = MORNING + HOUR;
const owner = { companyId: WORKER.companyId, workerId: WORKER.workerId };
const policy = publishedPolicy(HOURS);
const [interval] = policy.intervals;

/**
 * Accepted together with sessionGeneration 3, the policy's own revision and an evaluation time not
 * later than NOW; the tables break these conditions one by one.
 */
const atWork: PrivacySensingPermission = {
  ...owner,
  allowed: true,
  projectId: SITE_A.id,
  intervalId: interval!.id,
  dutyId: interval!.dutyId,
  policyRevision: policy.revision,
  generation: 'firma-1|ana|3|epoch-1',
  startTsUtc: MORNING,
  endTsUtc: MORNING + 12 * HOUR,
  cutoffAt: MORNING + 12 * HOUR,
  evaluatedAt: NOW,
};
/**
 * The project is removed as well, since a project in the permission would be taken before the live
 * site.
 */
const idle = { allowed: false, reason: 'no_active_session', projectId: undefined };
/**
 * The first argument is merged into the permission, but the second replaces whole top-level
 * fields: a lastEvaluatedFix given there would lose the default coordinates.
 */
const projectionWith = (permission = {}, fields = {}): AttendanceCoreUiProjection => ({
  privacySensingPermission: { ...atWork, ...permission },
  lastEvaluatedFix: { latitude: 44, longitude: 26, ageMs: 1000 },
  ...fields,
});
const allowed: DisplayEligibility = {
  ...owner,
  allowed: true,
  interval: interval!,
  cutoffAt: MORNING + 12 * HOUR,
  reason: 'eligible',
  revision: policy.revision,
};

// Without native sites the candidate id itself is the answer. With them, 'z' is matched by siteId
// or candidateId and gives way to the project behind it; two different projects leave the choice
// open, hence null.
it.each<[string, object, object, unknown[] | undefined, string | null]>([
  ['the session’s', {}, {}, undefined, 'p-a'],
  ['the site’s where the worker is', idle, { liveGpsCandidateSiteId: 'p-b' }, undefined, 'p-b'],
  ['the one behind that site', idle, { liveGpsCandidateSiteId: 'z' }, [{ siteId: 'z', projectId: 'p-b' }], 'p-b'],
  [
    'none of two',
    idle,
    { liveGpsCandidateSiteId: 'z' },
    [
      { siteId: 'z', projectId: 'p-b' },
      { candidateId: 'z', projectId: 'p-a' },
    ],
    null,
  ],
  ['none while sensing is denied for another reason', { ...idle, reason: 'duty_stopped' }, {}, undefined, null],
  ['none of another worker', { workerId: 'ion' }, {}, undefined, null],
])('displays by the hours of a project: %s', (_case, permission, fields, sites, projectId) => {
  const found = getPontajNativeDisplayProject(projectionWith(permission, fields), owner, sites as never);
  expect(found).toBe(projectId);
});

// A null reason stands for a plain refusal, which keeps the reason of the base. The case outside
// the hours also moves evaluatedAt to 1, because an evaluation at NOW would lie after MORNING - 1
// and be refused for its owner before the hours are looked at.
it.each<[string, object, object, Partial<NativeDisplayContext>, string | null]>([
  ['the core allows it', {}, {}, {}, 'eligible'],
  ['the core waits for the worker', idle, {}, {}, 'eligible'],
  ['that is outside the hours', { ...idle, evaluatedAt: 1 }, {}, { now: MORNING - 1 }, 'outside_authorized_window'],
  ['a check-out is pending', idle, { pendingCheckOut: {} }, {}, null],
  ['a transition is stalled', idle, { nativeMaterializationState: 'stalled' }, {}, null],
  ['a restore holds the core', idle, { blockingReasonCode: 'restore_hold' }, {}, null],
  ['the worker has stopped', { allowed: false, reason: 'duty_stopped' }, {}, {}, null],
  ['consent is missing', {}, {}, { consent: false }, 'display_owner_unavailable'],
  ['sign-ins are not counted', {}, {}, { sessionGeneration: 0 }, 'display_owner_unavailable'],
  ['it belongs to an earlier sign-in', {}, {}, { sessionGeneration: 4 }, 'display_owner_unavailable'],
  ['it was evaluated in the future', { evaluatedAt: NOW + 1 }, {}, {}, 'display_owner_unavailable'],
  ['it was evaluated at no time', { evaluatedAt: 0 }, {}, {}, 'display_owner_unavailable'],
  ['no time can be trusted', {}, {}, { now: Number.NaN }, 'display_owner_unavailable'],
])('decides when %s', (_case, permission, fields, context, reason) => {
  const config = { privacyPolicy: policy, privacyDutyStop: null };
  // The context is spread after the defaults so that a row can override the time, the consent or
  // the sign-in count.
  const answer = resolvePontajNativeDisplayEligibility({
    ...{ owner, sessionGeneration: 3, consent: true, config, now: NOW, base: allowed },
    ...context,
    projection: projectionWith(permission, fields),
  });
  expect(answer.allowed).toBe(reason === 'eligible');
  // For a plain refusal the reason would still read 'eligible', copied from the base, so it is not
  // compared.
  if (reason) expect(answer.reason).toBe(reason);
});

// The default fix is 1,000 ms old, taken at NOW - 1000. Read at NOW + 59,001 it is 60,001 ms old,
// one more than allowed. A cutoff at NOW - 1000 equals the moment it was taken and excludes it,
// since the end does not belong to the window.
it.each<[string, object, object, number, boolean]>([
  ['a minute old', {}, { ageMs: 60_000 }, NOW, true],
  ['a little older', {}, { ageMs: 60_001 }, NOW, false],
  ['a minute old by now', {}, {}, NOW + 59_001, false],
  ['from the future', {}, { ageMs: -1 }, NOW, false],
  ['without a place', {}, { latitude: null }, NOW, false],
  ['of another interval', { intervalId: 'other' }, {}, NOW, false],
  ['taken before the core might look', { startTsUtc: NOW }, {}, NOW, false],
  ['taken when the core had to stop', { cutoffAt: NOW - 1000 }, {}, NOW, false],
  ['of an idle core, whatever its interval', { ...idle, intervalId: null }, {}, NOW, true],
  ['of a core that may not look', { allowed: false, reason: 'duty_stopped' }, {}, NOW, false],
])('shows a position %s', (_case, permission, fix, now, isShown) => {
  const projection = projectionWith(permission);
  // Merged into the default fix, so that a row can change the age or one coordinate and keep the
  // rest.
  const shown = getPontajNativeDisplayFix(
    { ...projection, lastEvaluatedFix: { ...projection.lastEvaluatedFix, ...fix } },
    allowed,
    now,
  );
  expect(shown !== null).toBe(isShown);
});

describe('on a phone with a core', () => {
  let phone: PhoneWithCore;
  const refresh = () => attendanceCoreSnapshotCoordinator.requestRefresh('test');

  beforeAll(sessionStoreStarted);
  beforeEach(async () => {
    // setImmediate and nextTick stay real, so asynchronous work that depends on them can finish
    // while the timers stand still.
    jest.useFakeTimers({ now: MORNING, doNotFake: ['setImmediate', 'nextTick'] });
    signIn();
    modeService = new ModeServiceInMemory();
    replaceAttendanceCorePartners({ pontajModeService: modeService });
    await modeService.setConfig({ privacyPolicy: policy });
    phone = await workingPhone(HOURS);
    onBoard.phone = phone;
    phone.place = SITE_A;
    phone.pass(HOUR);
    // Comes last, when the worker, the policy, the phone and its place are set, so that the
    // snapshot can rest on them.
    await refresh();
  });
  // The requests tested further down wait for a real timeout.
  afterEach(() => jest.useRealTimers());

  /** The simulated phone and the application share one time. */
  const pass = (ms: number) => {
    // Goes in steps of half a second, rounding up: 700 ms become 1,000. The phone moves first, so
    // a timer that fires in a step already sees the new time.
    for (let passed = 0; passed < ms; passed += 500) {
      phone.now += 500;
      jest.advanceTimersByTime(500);
    }
  };

  it('answers the worker’s position once, for whom it is asked', async () => {
    expect(await getNativeAttendanceDisplayLocation({ workerId: 'ana' })).toMatchObject({
      coords: { latitude: SITE_A.latitude, longitude: SITE_A.longitude, heading: null },
    });
    expect(await getNativeAttendanceDisplayLocation({ workerId: 'ion' })).toBeNull();
    // No refresh follows: withdrawn consent must count at the next call, even with an unchanged
    // snapshot.
    useAuthStore.setState({ trackingConsentAccepted: false });
    expect(await getNativeAttendanceDisplayLocation()).toBeNull();
  });

  it('shows it until it is a minute old, without waiting for the next look', async () => {
    const seen: string[] = [];
    const stop = observeNativeAttendanceDisplay((position) => seen.push(position ? 'shown' : 'withdrawn'));
    // Both calls arrive before observe returns, first the empty state and then the position. Each
    // splice(0) reads the list and empties it for the next step.
    expect(seen.splice(0)).toEqual(['withdrawn', 'shown']);
    const fix = (await getNativeAttendanceDisplayLocation())!;
    // Stops one step short of the limit: for a position 2,000 ms old, 57,500 ms pass. The set
    // ignores how often the listener was called, but it must have been called.
    pass(fix.timestamp + 60_000 - phone.now - 500);
    expect(new Set(seen.splice(0))).toEqual(new Set(['shown']));
    pass(500);
    expect(seen.splice(0)).toContain('withdrawn');

    phone.pass(MINUTE);
    await refresh();
    // Drops what the refresh itself caused, so that the next check counts the calls of the five
    // seconds alone.
    seen.splice(0);
    pass(5000);
    expect(seen.splice(0)).toEqual(['shown']);
    stop();
    // A second stop must change nothing: both stops and the following minute together yield a
    // single withdrawal.
    stop();
    pass(MINUTE);
    expect(seen).toEqual(['withdrawn']);
  });

  it('takes it back at a sign-out, and shows the next worker nothing of it', () => {
    const seen: unknown[] = [];
    const stop = observeNativeAttendanceDisplay((position) => seen.push(position));
    signOut();
    // Checked without waiting, so the withdrawal has to happen during the sign-out itself.
    expect(seen.at(-1)).toBeNull();
    seen.splice(0);
    signIn({ ...WORKER, workerId: 'ion' });
    pass(10_000);
    // An empty list passes too: the observer may stay silent, but it must not hand over a
    // position.
    expect(seen.every((position) => position === null)).toBe(true);
    stop();
  });
});

describe('a single measurement for display', () => {
  const place = { latitude: 44, longitude: 26, accuracy: 5, altitude: null, speed: null, heading: null };

  function request(change: { eligibility?: DisplayEligibility; timeoutMs?: number } = {}) {
    // The device clock runs an hour ahead of the privacy clock, which makes it visible from which
    // of them a timestamp was derived.
    const time = { privacy: NOW, device: NOW + HOUR, elapsed: 5000 };
    const world = {
      time,
      eligibility: change.eligibility ?? allowed,
      // Does nothing until the watch hands over its listener; privacyChanged likewise waits for
      // the subscription.
      deliver: (_position: Position) => undefined as unknown,
      privacyChanged: () => undefined as unknown,
      removed: jest.fn(),
      unsubscribed: jest.fn(),
      watch: jest.fn(),
    };
    world.watch.mockImplementation(async (_options, listener) => {
      world.deliver = listener;
      return { remove: world.removed };
    });
    const { promise, cancel } = createPontajDisplayLocationRequest({
      location: { watch: world.watch },
      options: { accuracy: 'high' },
      timeoutMs: change.timeoutMs ?? 10_000,
      // Reads through world at each call, so a test can change the eligibility after the request
      // has begun.
      readEligibility: () => world.eligibility,
      subscribe(listener) {
        world.privacyChanged = listener;
        return world.unsubscribed;
      },
      now: () => time.privacy,
      deviceNow: () => time.device,
      elapsedNow: () => time.elapsed,
    });
    // Moves all three clocks by the same amount, as undisturbed time does. Changing one of them
    // alone looks like a clock that was set.
    const pass = (ms: number) => {
      time.privacy += ms;
      time.device += ms;
      time.elapsed += ms;
    };
    return { world, promise, cancel, pass };
  }

  // Lets pending promise callbacks run, so that the handle of the watch reaches the request.
  const settled = () => new Promise((resolve) => setImmediate(resolve));

  type World = ReturnType<typeof request>['world'];
  const deliver = (world: World, ageMs: number) => world.deliver({ ...place, timestamp: world.time.device - ageMs });

  it('is stamped with the time that is trusted, and stops the watch', async () => {
    const { world, promise, pass } = request();
    await settled();
    pass(2000);
    // Exactly ten seconds old, which is still accepted. The privacy clock reads NOW + 2000, so the
    // position was taken at NOW - 8000.
    deliver(world, 10_000);
    expect(await promise).toMatchObject({
      timestamp: NOW - 8000,
      attendanceDisplayRawTimestamp: NOW + HOUR - 8000,
      coords: { latitude: 44, accuracy: 5 },
    });
    expect([world.removed, world.unsubscribed].map((stopped) => stopped.mock.calls.length)).toEqual([1, 1]);
  });

  it.each<[string, (world: World) => void]>([
    ['the position is older than ten seconds', (world) => deliver(world, 10_001)],
    ['the position comes from the future', (world) => deliver(world, -1)],
    [
      'somebody set the phone’s clock',
      (world) => {
        // One millisecond beyond the tolerance. The position itself has age 0, so nothing but the
        // clock can void it.
        world.time.device += 1001;
        deliver(world, 0);
      },
    ],
    [
      'the hours end',
      (world) => {
        // The new cutoff still lies ahead, but it is part of the eligibility key, and a changed
        // key ends the request.
        world.eligibility = { ...allowed, cutoffAt: NOW + 1 };
        world.privacyChanged();
      },
    ],
  ])('is void when %s', async (_case, happen) => {
    const { world, promise } = request();
    // Needs no wait: the subscription and the watch listener are in place as soon as the request
    // returns.
    happen(world);
    expect(await promise).toBeNull();
    expect(world.unsubscribed).toHaveBeenCalledTimes(1);
  });

  it('does not begin where nothing may be displayed', async () => {
    const { world, promise } = request({ eligibility: { ...getAttendanceSensingEligibility(), allowed: false } });
    expect(await promise).toBeNull();
    expect(world.watch).not.toHaveBeenCalled();
  });

  it('ends by itself, by wish, and with a watch that cannot start', async () => {
    expect(await request({ timeoutMs: 1 }).promise).toBeNull();
    const cancelled = request();
    cancelled.cancel();
    expect(await cancelled.promise).toBeNull();
    // The handle arrives after the cancellation and must still be removed, or the watch would run
    // on.
    await settled();
    expect(cancelled.world.removed).toHaveBeenCalledTimes(1);
    const { promise } = createPontajDisplayLocationRequest({
      location: {
        watch: () => {
          // Thrown directly, not as a rejected promise; the request has to turn this into null as
          // well.
          throw new Error('no permission');
        },
      },
      options: {},
      timeoutMs: 10_000,
      readEligibility: () => allowed,
      subscribe: () => () => undefined,
      now: () => NOW,
      deviceNow: () => NOW,
      elapsedNow: () => 0,
    });
    expect(await promise).toBeNull();
  });
});
