/*
 * Drives the shared tracking service against a simulated phone whose native core can be swapped
 * out, call by call, through `onBoard.replaced`. The outer hooks stop the clock at MORNING, sign a
 * worker in and clear the callbacks; the inner hook then puts a fresh phone on board and hands it
 * two sites, so that order matters. `seamlessTracking` is one instance for the whole run, and what
 * it remembers of a worker carries over from test to test. Assertions therefore ask either the
 * service for what it believes or the phone's module for what the core holds.
 */
import '@simulator/testing/coreOnBoard';
import {
  HOUR,
  MORNING,
  type PhoneWithCore,
  SITE_A,
  SITE_B,
  WORKER,
  workingPhone,
} from '@simulator/testing/attendanceCore';
import * as authority from '@/services/attendanceCore/authoritySubmit';
import { onBoard, sessionStoreStarted, signIn, signOut } from '@/services/attendanceCore/testing';
import { useAuthStore } from '@/store/authStore';
import { SeamlessTimeTrackingService, seamlessTracking } from '.';

/**
 * Differs from WORKER in the worker id alone, so any separation seen between the two comes from
 * that id and not from the company.
 */
const ION = { ...WORKER, workerId: 'ion' };
/**
 * A boundary zone with an id of its own that points at SITE_A. Checking in to 'p-a' while this
 * zone is in the list puts the session on 'zone'.
 */
const START_ZONE = { ...SITE_B, id: 'zone', targetProjectId: SITE_A.id, role: 'boundary_start' as const };
const accepted = { success: true, accepted: true, persisted: true };

beforeAll(sessionStoreStarted);
beforeEach(() => {
  // `setImmediate` and `nextTick` stay real, so work queued through them still runs while the
  // clock stands still.
  jest.useFakeTimers({ now: MORNING, doNotFake: ['setImmediate', 'nextTick'] });
  signIn();
  // Drops the callbacks of the test before. With none installed a command counts as recorded,
  // which is why the plain `manualCheckIn` calls below succeed.
  seamlessTracking.setCallbacks();
});
afterEach(() => jest.useRealTimers());

// Stands ahead of the group below, whose hook puts a phone on board that nothing here takes off
// again.
it('is blocked without a native core', async () => {
  expect(await seamlessTracking.enable()).toBe(false);
  expect(seamlessTracking.getAutomationUiState()).toMatchObject({
    trackingEnabled: false,
    blockingReasonCode: 'attendance_core_unavailable',
    triageClass: 'general_tracking_health',
  });
  // Without a core the question is still answered, with 'unknown', and does not reject.
  expect((await seamlessTracking.checkCurrentLocation()).state).toBe('unknown');
});

describe('with a native core', () => {
  let phone: PhoneWithCore;
  // Read from the core's own diagnostics and not from the service, so it shows what was really
  // handed over.
  const sitesOfCore = async () => (await phone.module.exportDiagnostics()).sites?.map(({ id }) => id);

  beforeEach(async () => {
    phone = await workingPhone();
    onBoard.phone = phone;
    // Has to come before the sites are handed over: a rejecting `configureJson` left by another
    // test would make this hook fail.
    onBoard.replaced = {};
    await seamlessTracking.setWorkSites([SITE_A, SITE_B]);
  });

  it('hands the sites over, and keeps them while the next list is loading', async () => {
    expect(await sitesOfCore()).toEqual(['p-a', 'p-b']);
    // Empties the core behind the service's back. The two ids seen after the next call can
    // therefore only come from the service sending its kept list again.
    await phone.module.configure({}, []);
    await seamlessTracking.setWorkSites([], { preserveExistingOnEmpty: true, assignmentScopeStatus: 'loading' });
    expect(await sitesOfCore()).toEqual(['p-a', 'p-b']);
    expect(seamlessTracking.getState().assignmentScopeStatus).toBe('loading');
    // Here the two sides part: the core keeps its two sites while the service's own list becomes
    // empty.
    await seamlessTracking.setWorkSites([], { retainAcceptedNativeRuntime: true });
    expect([await sitesOfCore(), seamlessTracking.getSitesSnapshot()]).toEqual([['p-a', 'p-b'], []]);
    // Without any option an empty list is taken at its word and clears the core.
    await seamlessTracking.setWorkSites([]);
    expect(await sitesOfCore()).toEqual([]);
  });

  it('reports what the core thinks, and where it saw the worker', async () => {
    expect(await seamlessTracking.enable()).toBe(true);
    expect(await seamlessTracking.requestPermissions()).toBe(true);
    phone.place = SITE_A;
    phone.pass(HOUR);
    // `getAutomationUiState` is synchronous and cannot ask the core itself, so the health is
    // fetched first.
    await seamlessTracking.refreshTrackingHealthStateV2();
    expect(seamlessTracking.getAutomationUiState()).toMatchObject({
      trackingEnabled: true,
      siteSetFingerprint: 'p-a|p-b',
      isCheckedIn: false,
    });
    expect(await seamlessTracking.checkCurrentLocation()).toMatchObject({ state: 'inside', site: { id: 'p-a' } });
    // The envelope is left behind by the location check just made. Two candidates give
    // 'multi_nearby', although the worker stands clearly inside one of them.
    expect(seamlessTracking.getLastLocationDecisionEnvelope()).toMatchObject({
      selectedSiteId: 'p-a',
      siteCandidates: ['p-a', 'p-b'],
      topologyKind: 'multi_nearby',
    });
  });

  it('keeps its health when the core’s report is broken, and says so', async () => {
    // Kept for a comparison by identity at the end: a report that is turned down must not even
    // replace the object by an equal one.
    const before = await seamlessTracking.refreshTrackingHealthStateV2();
    onBoard.replaced = { getHealthSnapshot: async () => ({ effectiveState: 'blocked' }) };
    await expect(seamlessTracking.refreshTrackingHealthStateV2()).rejects.toThrow('native_health_snapshot_incomplete');
    expect(seamlessTracking.getTrackingHealthStateV2()).toBe(before);
  });

  it('tells the caller when the core refuses the sites', async () => {
    // Silences the expected error and records it; the refusal has to reach both the log and the
    // caller.
    const logged = jest.spyOn(console, 'error').mockImplementation();
    // Set after the hook has already configured the core, so just the call in this test is
    // refused.
    onBoard.replaced = { configureJson: () => Promise.reject(new Error('restore_hold')) };
    await expect(seamlessTracking.setWorkSites([SITE_A])).rejects.toThrow('restore_hold');
    expect(logged).toHaveBeenCalledWith('[SeamlessTracking] Native worksite configure failed:', expect.any(Error));
    logged.mockRestore();
  });

  it('takes the worker from check-in to check-out', async () => {
    const onAutoCheckOut = jest.fn(async () => true);
    seamlessTracking.setCallbacks({ onAutoCheckOut });
    await seamlessTracking.setWorkSites([START_ZONE, SITE_A]);
    expect(await seamlessTracking.manualCheckIn('unknown')).toMatchObject({ success: false, error: 'site_not_found' });
    // The id names the project, but the session lands on the zone that targets it, and the runtime
    // key joins zone id and role.
    expect(await seamlessTracking.manualCheckIn(SITE_A.id)).toEqual(accepted);
    expect(seamlessTracking.getState()).toMatchObject({
      currentSiteId: 'zone',
      currentRuntimeCandidateKey: 'zone:boundary_start',
      isManualCheckIn: true,
      attendanceState: 'checked_in',
    });
    // Moves the clock without running timers: 1.5 hours after MORNING, the session counts 1.5.
    jest.setSystemTime(MORNING + 1.5 * HOUR);
    expect(seamlessTracking.getCurrentSessionHours()).toBe(1.5);

    // Takes the session's zone out of the list. Check-out needs the site itself, so it is refused,
    // but the visit is not lost: once the zone is back, the next check-out succeeds with the full
    // 1.5 hours.
    await seamlessTracking.setWorkSites([SITE_A]);
    expect(await seamlessTracking.manualCheckOut()).toMatchObject({ error: 'no_current_site' });
    await seamlessTracking.setWorkSites([START_ZONE]);
    expect(await seamlessTracking.triggerScheduledCheckOut()).toEqual(accepted);
    expect(onAutoCheckOut).toHaveBeenCalledWith(START_ZONE, 1.5, {
      operationId: expect.stringMatching(/^manual_checkout_\d{13}_[0-9a-z]{6}$/),
      triggerReason: 'manual_checkout',
    });
    expect(seamlessTracking.getState()).toMatchObject({ checkInTime: null, attendanceState: 'idle' });
  });

  // Each row pairs what the callback answers with what the command must report. An explicit
  // `accepted: true` outweighs `success: false`, a refusal keeps its own error, and `false` or no
  // answer at all becomes 'scheduled_checkin_not_persisted'.
  it.each<[object | boolean | undefined, object]>([
    [{ success: false, accepted: true }, accepted],
    [
      { success: false, error: 'checkout_mode_blocked' },
      { success: false, error: 'checkout_mode_blocked' },
    ],
    [false, { accepted: false, error: 'scheduled_checkin_not_persisted' }],
    [undefined, { persisted: false, error: 'scheduled_checkin_not_persisted' }],
  ])('counts %j by what is on record', async (answer, expected) => {
    // Ends a visit that an earlier test may have left in the shared service. Its result does not
    // matter, since there may be none.
    await seamlessTracking.manualCheckOut();
    seamlessTracking.setCallbacks({ onAutoCheckIn: async () => answer });
    expect(await seamlessTracking.triggerScheduledCheckIn(SITE_B)).toMatchObject(expected);
    // He has yet to come, and the core will see him.
    expect(seamlessTracking.getState().checkInTime).toBeNull();
    // For one call the core is said not to decide attendance, so the service has to note the
    // check-in by itself; later calls reach the real function again.
    jest.spyOn(authority, 'isMobileNativeAttendanceAuthorityActive').mockReturnValueOnce(false);
    await seamlessTracking.triggerScheduledCheckIn(SITE_B);
    // Compares by identity: the first row alone holds the `accepted` object itself, so that row
    // expects 'p-b' and the other three expect null.
    expect(seamlessTracking.getState().currentSiteId).toBe(expected === accepted ? 'p-b' : null);
  });

  it('leaves the next worker neither sites nor hours of the one before', async () => {
    await seamlessTracking.manualCheckIn(SITE_A.id);
    // 'odd' is neither of the two known kinds and falls back to 'other_project'; the key is then
    // built from that kind and the attempted site.
    await seamlessTracking.noteSuppressedCheckInConflict({ attemptedSiteId: 'p-b', conflictInfo: { kind: 'odd' } });
    expect(seamlessTracking.getState().suppressedCheckInConflict).toMatchObject({
      kind: 'other_project',
      key: 'other_project:p-b',
    });
    signOut();
    await seamlessTracking.disable();
    signIn(ION);
    const { currentSiteId, checkInTime, suppressedCheckInConflict } = seamlessTracking.getState();
    expect([currentSiteId, checkInTime, suppressedCheckInConflict]).toEqual([null, null, null]);
    expect(seamlessTracking.getCurrentSessionHours()).toBe(0);
    expect(await seamlessTracking.triggerScheduledCheckOut()).toMatchObject({ error: 'no_current_site' });
    // The same option kept two sites in the first test of this group. Here there is nothing to
    // preserve, because those sites belonged to the worker before, and the core is emptied.
    await seamlessTracking.setWorkSites([], { preserveExistingOnEmpty: true });
    expect(await sitesOfCore()).toEqual([]);
  });

  it('keeps the hours of a worker who signs in again', async () => {
    await seamlessTracking.manualCheckIn(SITE_A.id);
    signOut();
    await seamlessTracking.disable();
    // Hidden, not wiped: the memory answers only while its owner is signed in. Anything remembered
    // in between would start from nothing and overwrite the visit.
    expect(seamlessTracking.getState().checkInTime).toBeNull();
    signIn();
    expect(seamlessTracking.getState()).toMatchObject({ currentSiteId: 'p-a', checkInTime: MORNING });
  });

  it('gives a late check-in to nobody else', async () => {
    await seamlessTracking.manualCheckOut();
    seamlessTracking.setCallbacks({
      // The worker changes while the check-in is still being recorded. The command still reports
      // success, because the record was made, but the time must not end up with the one now signed
      // in.
      onManualCheckIn: async () => {
        signIn(ION);
        return true;
      },
    });
    expect(await seamlessTracking.manualCheckIn()).toEqual(accepted);
    expect(seamlessTracking.getState().checkInTime).toBeNull();
  });

  describe('a worker who leaves the phone', () => {
    // Asks the core whether it still watches, whatever the service believes.
    const isWatched = async () => (await phone.module.getUiProjection()).trackingEnabled;
    /** What the session's changes set off has been done by then. */
    const settled = () => seamlessTracking.finishDisabling();

    beforeEach(async () => {
      expect(await seamlessTracking.enable()).toBe(true);
    });

    it('is not watched any more, at the latest when the core can be reached again', async () => {
      // The switch-off fails, so the core goes on watching after the sign-out; the first
      // expectation pins that down before the second attempt.
      onBoard.replaced = { disableAuto: () => Promise.reject(new Error('dead object')) };
      signOut();
      await settled();
      expect(await isWatched()).toBe(true);
      onBoard.replaced = {};
      // A new instance has none of the first one's fields, so it must find out by itself that
      // watching is still to be ended.
      const afterRestart = new SeamlessTimeTrackingService();
      await afterRestart.finishDisabling();
      expect(await isWatched()).toBe(false);
    });

    it('in the middle of a visit is watched until that is over, unless he did not want it', async () => {
      const visit = { workerId: WORKER.workerId, companyId: WORKER.companyId, projectId: SITE_A.id };
      // Goes straight to the core, so the visit exists there without a command through the
      // service.
      const come = () => phone.module.submitManualFallback({ action: 'checkin', ...visit });
      const goesOn = async () => {
        await settled();
        return isWatched();
      };
      await come();
      signOut();
      expect(await goesOn()).toBe(true);
      await phone.module.submitManualFallback({ action: 'checkout', ...visit });
      expect(await goesOn()).toBe(false);

      signIn();
      await seamlessTracking.enable();
      await come();
      // He switches tracking off himself, but the core cannot be reached and goes on. This time
      // the sign-out ends the watching although the visit is still running, unlike in the first
      // half.
      onBoard.replaced = { disableAuto: () => Promise.reject(new Error('dead object')) };
      await seamlessTracking.disable();
      onBoard.replaced = {};
      signOut();
      expect(await goesOn()).toBe(false);
    });

    it('and comes back before his visit is over is watched after it, too', async () => {
      const visit = { workerId: WORKER.workerId, companyId: WORKER.companyId, projectId: SITE_A.id };
      await phone.module.submitManualFallback({ action: 'checkin', ...visit });
      signOut();
      // A higher session generation marks a new sign-in of the same worker, and the switch-off
      // that was waiting for the end of his visit has to lapse.
      signIn({ ...WORKER, sessionGeneration: WORKER.sessionGeneration + 1 });
      await settled();
      await phone.module.submitManualFallback({ action: 'checkout', ...visit });
      await settled();
      expect(await isWatched()).toBe(true);
    });

    it.each([
      ['finds him signed in meanwhile', {}],
      ['does so while the core is silent', { getHealthSnapshot: () => Promise.reject(new Error('timeout')) }],
    ])('is not watched after his visit either when another process %s', async (_case, core) => {
      const visit = { workerId: WORKER.workerId, companyId: WORKER.companyId, projectId: SITE_A.id };
      await phone.module.submitManualFallback({ action: 'checkin', ...visit });
      // Leaves a switch-off waiting for the end of the visit. Unlike in the test above, the
      // sign-in that follows is given no higher session generation, and the order has to survive
      // it.
      await seamlessTracking.disable({ afterVisit: true });
      useAuthStore.setState({ isAuthenticated: false, needsReLogin: true });
      onBoard.replaced = core;
      signIn();
      useAuthStore.setState({ needsReLogin: false });
      await settled();
      // The core must answer again before it can be asked. The visit is still open at this point,
      // so he is still watched.
      onBoard.replaced = {};
      expect(await isWatched()).toBe(true);
      await phone.module.submitManualFallback({ action: 'checkout', ...visit });
      await settled();
      expect(await isWatched()).toBe(false);
    });

    // No visit is open in these cases, so a change of worker ends the watching at once, while a
    // worker who merely has to sign in again stays watched.
    it.each<[string, () => void, boolean]>([
      ['another one signs in', () => signIn(ION), false],
      [
        'he only has to sign in again',
        () => useAuthStore.setState({ isAuthenticated: false, needsReLogin: true }),
        true,
      ],
    ])('when %s', async (_case, change, watched) => {
      change();
      await settled();
      expect(await isWatched()).toBe(watched);
      useAuthStore.setState({ needsReLogin: false });
    });
  });

  it('is not on before the core has taken over', async () => {
    // The failure comes back as `false` and not as a rejection, and `isEnabled` must not run ahead
    // of the core.
    onBoard.replaced = { enableAuto: () => Promise.reject(new Error('dead object')) };
    expect(await seamlessTracking.enable()).toBe(false);
    expect(seamlessTracking.getState().isEnabled).toBe(false);
  });
});
