/*
 * Runs the closed-application path against a simulated phone with an attendance core. The helper
 * office plays one background run: it resets the mode service, applies a server payload and calls
 * followOfficeWhenClosed. Tests then move the phone, let time pass and look at the open visit, or
 * count calls of configureJson to see whether the core was told. Storage and phone are renewed
 * before each test, while within a test they persist from one run to the next.
 */
import '@simulator/testing/coreOnBoard';
import {
  FAR_AWAY,
  HOUR,
  MORNING,
  type PhoneWithCore,
  SITE_A,
  WORKER,
  workingPhone,
} from '@simulator/testing/attendanceCore';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { setServerAutoMockLocationGate } from '@/config/featureFlags';
import { onBoard, publishedPolicy, sessionStoreStarted, signIn } from '@/services/attendanceCore/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { useAuthStore } from '@/store/authStore';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { CONSENT_KEY, captureSession } from '@/store/signedIn';
import { seamlessTracking } from '../seamlessTimeTracking';
import { followOfficeWhenClosed } from './closedApplication';
import { TrackingInitialiser } from './initialise';

const { companyId, workerId } = WORKER;
/**
 * One duty of ten hours; the tests move through it with phone.pass, so the hours they pass must
 * stay within it.
 */
const day = [{ from: MORNING, to: MORNING + 10 * HOUR }];
const { id: _id, name, latitude: lat, longitude: lng, radius } = SITE_A;
const wakeCircle = { lat, lng, radius: 900 };
const project = { _id, name, companyId, location: { lat, lng, radius: radius!, wakeCircle } };

let phone: PhoneWithCore;
/**
 * Counts what the core is told and still hands the parsed configuration to the simulated module,
 * so the core really changes.
 */
const configureJson = jest.fn(async (config: string, sites: string) =>
  phone.module.configure(JSON.parse(config), JSON.parse(sites)),
);
const openVisit = async () => (await phone.module.getUiProjection()).activeSession;

/** As each background run, in a process of its own, learns it anew. */
async function office(says: { rows?: (typeof project)[]; pontajMode?: string; dutyId?: string } = {}) {
  const { rows = [project], pontajMode = 'full_auto', dutyId = 'duty-0' } = says;
  const { intervals, ...policy } = publishedPolicy(day);
  // The duty id also serves as the policy's revision, so a test that passes another dutyId
  // publishes a changed policy with the same hours.
  const privacyPolicy = { ...policy, revision: dutyId, intervals: intervals.map((one) => ({ ...one, dutyId })) };
  // The count follows the rows, so an empty list reads as an assignment to no site and not as a
  // list that failed to load.
  const strict = { strictAssignmentScopeForAutoAttendance: true, assignmentScopeCount: rows.length };
  const config = { success: true, config: { pontajMode }, ...strict, runtimePolicy: { privacyPolicy } };
  // Drops what the service holds in memory, as a new process would start without it.
  await pontajModeService.destroy();
  expect(await pontajModeService.applyServerPayload(config)).toBe(true);
  return followOfficeWhenClosed({ status: 'ok', projects: { rows }, schedule: null, config }, captureSession());
}

beforeAll(sessionStoreStarted);
beforeEach(async () => {
  // What one test noted as told to the core would otherwise keep the next test's first run silent.
  for (const key of await keyValue.getAllKeys()) await keyValue.removeItem(key);
  phone = await workingPhone(day);
  onBoard.phone = phone;
  onBoard.replaced = { configureJson };
  signIn();
  useAuthStore.setState({ hasTrackingConsent: true });
  // Clears the recorded calls but keeps the implementation that forwards to the module.
  configureJson.mockClear();
});

it('tells the core what has changed, and nothing else', async () => {
  const timesTold = async (...says: Parameters<typeof office>) => {
    expect(await office(...says)).toBe(true);
    return configureJson.mock.calls.length;
  };
  // The numbers are running totals: 1 and 1 means that the first run told the core and the second,
  // with nothing changed, did not.
  expect([await timesTold(), await timesTold()]).toEqual([1, 1]);
  // Moving the site by 0.01 degrees of latitude, about 1.1 km, raises the total to 2, and
  // repeating the same move leaves it there.
  const moved = { ...project, location: { ...project.location, lat: lat + 0.01 } };
  expect([await timesTold({ rows: [moved] }), await timesTold({ rows: [moved] })]).toEqual([2, 2]);
  expect((await phone.module.exportDiagnostics()).sites).toMatchObject([{ id: _id, latitude: lat + 0.01, wakeCircle }]);
  expect(await timesTold({ rows: [] })).toBe(3);
  expect((await phone.module.exportDiagnostics()).sites).toEqual([]);
  setServerAutoMockLocationGate(false);
  // The sites are still empty here, so the fourth call comes from the changed gate setting alone.
  expect([await timesTold({ rows: [] }), await timesTold({ rows: [] })]).toEqual([4, 4]);
  expect(JSON.parse(configureJson.mock.lastCall![0])).toMatchObject({ autoMockLocationGateEnabled: false });
  // The gate is module state that beforeEach does not reset, so it must be put back for the tests
  // that follow.
  setServerAutoMockLocationGate(null);
});

it('tells a core again that refused it', async () => {
  // Refuses once; the second run reaches the forwarding implementation. A refused configuration
  // must not be noted as told, or that second run would be skipped.
  configureJson.mockResolvedValueOnce({ configured: false, reason: 'restore_hold' } as never);
  const noted = jest.spyOn(releaseRuntimeEvidenceService, 'append');
  expect([await office(), await office()]).toEqual([false, true]);
  const failures = noted.mock.calls.filter(([{ event }]) => event === 'headless_site_refresh_failed');
  expect(failures).toHaveLength(1);
});

it('tells a core that served somebody else who has the phone now, as soon as he has chosen', async () => {
  await office();
  signIn({ ...WORKER, workerId: 'ion' });
  pontajModeService.applyServerConfig({ mode: 'full_auto' });
  const follow = () => followOfficeWhenClosed({ status: 'ok', projects: { rows: [project] } }, captureSession());
  const { trackingConsentAccepted } = useAuthStore.getState();
  // Null means that he has not chosen yet. The run then answers false without telling the core, so
  // the total stays at one call until the choice is restored.
  useAuthStore.setState({ trackingConsentAccepted: null });
  expect(await follow()).toBe(false);
  useAuthStore.setState({ trackingConsentAccepted });
  expect(await follow()).toBe(true);
  expect(configureJson.mock.calls.map(([config]) => JSON.parse(config).workerId)).toEqual([workerId, 'ion']);
});

it('leaves alone whoever refuses while the core is still being told', async () => {
  // Withdraws consent between the call and the configuration taking effect, the moment at which a
  // check made beforehand is already out of date.
  configureJson.mockImplementationOnce(async (config, sites) => {
    useAuthStore.setState({ hasTrackingConsent: false, trackingConsentAccepted: null });
    await seamlessTracking.disable();
    return phone.module.configure(JSON.parse(config), JSON.parse(sites));
  });
  expect(await office()).toBe(false);
  expect((await phone.module.getUiProjection()).trackingEnabled).toBe(false);
});

it.each([{ pontajMode: 'manual' }, { rows: [] }])('sees him off first whom it is to leave alone (%j)', async (says) => {
  phone.place = SITE_A as typeof FAR_AWAY;
  phone.pass(HOUR);
  expect(await openVisit()).not.toBeNull();
  // With a visit open the run answers false and leaves tracking able to see him leave. Once he is
  // away the visit ends, the next run answers true, and coming back opens no new one.
  expect(await office(says)).toBe(false);
  phone.place = FAR_AWAY;
  phone.pass(HOUR);
  expect([await openVisit(), await office(says)]).toEqual([null, true]);
  phone.place = SITE_A as typeof FAR_AWAY;
  phone.pass(HOUR);
  expect(await openVisit()).toBeNull();
});

it('sees him leave a site that he has been sent away from meanwhile', async () => {
  phone.place = SITE_A as typeof FAR_AWAY;
  phone.pass(HOUR);
  expect(await openVisit()).not.toBeNull();
  // 0.1 degrees of latitude is about 11 km, so the phone at the old site is well outside the new
  // one. The visit must survive the change of sites and end when he moves away.
  const elsewhere = { ...project, _id: 'elsewhere', location: { ...project.location, lat: lat + 0.1 } };
  await office({ rows: [elsewhere] });
  phone.pass(HOUR);
  expect(await openVisit()).not.toBeNull();
  phone.place = FAR_AWAY;
  phone.pass(HOUR);
  expect(await openVisit()).toBeNull();
});

it('records whoever agreed to it and closed the application at once', async () => {
  const { trackingConsentAccepted } = useAuthStore.getState();
  // The first run happens while consent is refused; the second must take up the new choice, which
  // is stored under CONSENT_KEY as well as set in the store.
  useAuthStore.setState({ trackingConsentAccepted: false });
  await office();
  useAuthStore.setState({ trackingConsentAccepted });
  await keyValue.setItem(CONSENT_KEY, JSON.stringify({ accepted: true }));
  expect(await office()).toBe(true);
  phone.place = SITE_A as typeof FAR_AWAY;
  phone.pass(HOUR);
  expect(await openVisit()).not.toBeNull();
});

it('records nobody at a kiosk, and its manager again once she has left it and closed the application at once', async () => {
  await noteKioskOpened();
  // Tracking is switched off along with opening the kiosk, so the last expectation shows that a
  // run after leaving it switches tracking on again.
  await seamlessTracking.disable();
  await office();
  phone.place = SITE_A as typeof FAR_AWAY;
  phone.pass(HOUR);
  expect(await openVisit()).toBeNull();
  await noteKioskLeft();
  await office();
  phone.pass(HOUR);
  expect(await openVisit()).not.toBeNull();
});

it('leaves the core to an application that is opened meanwhile', async () => {
  const opened = new TrackingInitialiser({} as never);
  // Keeps the opened application from doing work of its own, so that a call of configureJson could
  // come only from the background run.
  jest.spyOn(opened as unknown as { queue(): void }, 'queue').mockImplementation();
  let close = () => {};
  const getHealthSnapshot = async () => {
    // Opens the application while the run waits for the health snapshot, after its first look at
    // whether the core is looked after. The later check must notice it.
    close = opened.start();
    return phone.module.getHealthSnapshot();
  };
  onBoard.replaced = { configureJson, getHealthSnapshot };
  await office();
  close();
  expect(configureJson).not.toHaveBeenCalled();
});

describe('after the office has planned anew a duty that its worker has ended', () => {
  beforeEach(async () => {
    await office();
    phone.place = SITE_A as typeof FAR_AWAY;
    // Four of the ten hours have passed when he ends the duty, so there is time left in which a
    // second check-in could happen.
    phone.pass(4 * HOUR);
    const privacyDutyStop = { companyId, workerId, dutyId: 'duty-0', stoppedAt: clock.now() };
    await pontajModeService.setConfig({ privacyDutyStop });
  });

  it('the core checks him in no second time while he is still on the site', async () => {
    const { privacyDutyStop } = pontajModeService.getConfig();
    // Tells the core of the stop while keeping its sites, since the empty list would otherwise
    // stand for no sites. The checkout then ends the visit before the duty is planned anew.
    await phone.module.configure({ privacyDutyStop, preserveSiteCache: true }, []);
    await phone.module.submitManualFallback({ action: 'checkout', ...WORKER });
    expect(await office({ dutyId: 'anew' })).toBe(true);
    phone.pass(HOUR);
    expect(await openVisit()).toBeNull();
  });

  it('a core that never heard that he had finished sees him leave', async () => {
    // Here the stop is known to the mode service only. The new duty must not cut off the visit
    // that the core still holds; leaving the site ends it.
    expect(await office({ dutyId: 'anew' })).toBe(true);
    expect(await openVisit()).not.toBeNull();
    phone.place = FAR_AWAY;
    phone.pass(HOUR);
    expect(await openVisit()).toBeNull();
  });
});
