/*
 * Exercises the headless site refresh against a simulated phone with its core, while the server
 * query and the evidence report are spied on. First the helpers that turn projects into work sites
 * are checked alone. The refresh is then run for its pause, for changed hours, for a duty that was
 * ended before the office planned anew, and for the cases in which it must leave the core as it
 * was. Each test of the refresh starts with a new phone, no sites, no stamp and a signed-in
 * worker, and may replace the phone or parts of its core through onBoard.
 */
import '@simulator/testing/coreOnBoard';
import { FAR_AWAY, MORNING, PhoneWithCore, SITE_A, WORKER, workingPhone } from '@simulator/testing/attendanceCore';
import type { AttendancePrivacyDutyStop } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { PontajModeService } from '@/services/attendanceMode/pontajModeService';
import { convex } from '@/services/foundation/convex';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { refreshSiteSnapshotHeadless } from './headlessSiteRefresh';
import { replaceAttendanceCorePartners } from './partners';
import {
  buildWorkSitesFromProjects,
  countProjectsMissingGeometry,
  includeProjectForAutoCheckIn,
  type ProjectWithLocation,
} from './projectWorkSites';
import { ModeServiceInMemory, onBoard, publishedPolicy, sessionStoreStarted, signIn, signOut } from './testing';

const STAMP = 'attendance_last_headless_site_refresh_at';
const HOUR = 3_600_000;
/**
 * Gives the corners (0,0), (1,1), (2,0) and (3,1), an outline for the project that is to have one.
 */
const square = [0, 1, 2, 3].map((lat) => ({ lat, lng: lat % 2 }));
/**
 * Sets neither a geofence nor a check-in mode, so each case states only the setting it is about.
 */
const project = (fields: Partial<ProjectWithLocation> = {}): ProjectWithLocation => ({
  _id: 'p1',
  name: 'Bloc',
  location: { lat: 0, lng: 0 },
  ...fields,
});

it.each<[string, Partial<ProjectWithLocation>, boolean]>([
  ['without a setting', {}, true],
  ['without a geofence', { geofenceEnabled: false }, false],
  ['for all, whatever the geofence', { geofenceEnabled: false, autoCheckInMode: 'all' }, true],
  ['for nobody', { autoCheckInMode: 'none' }, false],
  ['for this worker', { autoCheckInMode: 'specific', allowedWorkerIds: ['ana'] }, true],
  ['for others', { autoCheckInMode: 'specific', allowedWorkerIds: ['ion'] }, false],
])('admits a project %s', (_case, fields, isAdmitted) => {
  expect(includeProjectForAutoCheckIn(project(fields), 'ana')).toBe(isAdmitted);
});

it('makes sites of the admitted projects that have a place', () => {
  const projects = [
    project(),
    project({ _id: 'p2', location: { lat: 44, lng: 26, polygon: square } }),
    project({ _id: 'p3', location: { lat: 44 } }),
    project({ _id: 'p4', autoCheckInMode: 'none', location: null }),
  ];
  // Only p3 is counted, as it has no longitude. p4 has no place either, but it admits nobody and
  // so is not missed.
  expect(countProjectsMissingGeometry(projects, 'ana')).toBe(1);
  const sites = buildWorkSitesFromProjects(projects, 'ana');
  // p1 lies at 0, 0, which has to count as a place and not as an absent one. Without an outline
  // its radius is 300; p2, with one, gets 50.
  expect(sites.map(({ runtimeCandidateKey, radius }) => [runtimeCandidateKey, radius])).toEqual([
    ['p1:worksite', 300],
    ['p2:worksite', 50],
  ]);
});

describe('the refresh without a screen', () => {
  let phone: PhoneWithCore;
  let modeService: ModeServiceInMemory;
  const query = jest.spyOn(convex, 'query');
  const reported = jest.spyOn(releaseRuntimeEvidenceService, 'append').mockResolvedValue();
  // Fields given here replace whole top-level parts of the answer. The default has no config, so a
  // refresh with it sends sites but no hours.
  const answer = (fields: object = {}) => ({ status: 'ok', projects: { rows: [project()] }, ...fields }) as never;
  const sitesOfCore = async () => (await phone.module.exportDiagnostics()).siteCount;

  beforeAll(sessionStoreStarted);
  beforeEach(async () => {
    phone = new PhoneWithCore();
    onBoard.phone = phone;
    onBoard.replaced = {};
    modeService = new ModeServiceInMemory();
    replaceAttendanceCorePartners({ pontajModeService: modeService });
    await phone.module.configure(WORKER, []);
    await keyValue.removeItem(STAMP);
    signIn();
    // The reset removes an implementation that an earlier case has put in, such as one that signs
    // the worker out. The report is only cleared below, since its resolved value is set once for
    // the whole group.
    query.mockReset().mockResolvedValue(answer());
    reported.mockClear();
  });

  it('brings the worker’s sites to the core, once in six hours', async () => {
    expect(await refreshSiteSnapshotHeadless()).toBe('refreshed');
    expect(await sitesOfCore()).toBe(1);
    expect(await refreshSiteSnapshotHeadless()).toBe('throttled');
    // Force passes over the stamp that the first refresh has just written.
    expect(await refreshSiteSnapshotHeadless({ force: true })).toBe('refreshed');
    expect(query.mock.calls[0]).toEqual([
      'mobileSessionBootstrap:getMobileSessionBootstrapV2',
      { sessionToken: 'token-ana', projectLimit: 50, recentEntryLimit: 1 },
    ]);
  });

  it('brings hours that the office has changed at once: the core looks for nobody outside those it knows', async () => {
    const publish = async (revision: string, workerId = WORKER.workerId) => {
      // The same policy goes to the server's answer and to the mode service: the refresh compares
      // the latter's revision with the core's to decide whether the pause still holds.
      const privacyPolicy = { ...publishedPolicy([{ from: MORNING, to: MORNING + HOUR }]), revision, workerId };
      query.mockResolvedValue(answer({ config: { runtimePolicy: { privacyPolicy } } }));
      await modeService.setConfig({ privacyPolicy });
      const outcome = await refreshSiteSnapshotHeadless();
      return [outcome, (await phone.module.getUiProjection()).privacySensingPermission?.policyRevision];
    };
    expect(await publish('first')).toEqual(['refreshed', 'first']);
    // The stamp is fresh and both revisions are 'first', so the pause holds.
    expect(await publish('first')).toEqual(['throttled', 'first']);
    expect(await publish('longer')).toEqual(['refreshed', 'longer']);
    // The unknown revision breaks the pause, but the policy names another worker, so only the
    // sites are sent and the core stays with 'longer'.
    expect(await publish('of a colleague', 'ion')).toEqual(['refreshed', 'longer']);
  });

  describe('after the office has planned anew, with the application closed, a duty that its worker has ended', () => {
    const day = [{ from: MORNING, to: MORNING + 10 * HOUR }];
    const { companyId, workerId } = WORKER;

    // Leaves a worker on the site whose duty was stopped, then lets the office publish the same
    // hours under another duty id and refreshes. The callback decides what the core hears of the
    // stop before that.
    async function refreshAfterStop(end: (stop: AttendancePrivacyDutyStop) => Promise<unknown>, outcome = 'refreshed') {
      phone = await workingPhone(day);
      onBoard.phone = phone;
      phone.place = SITE_A as typeof FAR_AWAY;
      // Four of the ten hours are gone, so the core still has six in which it could check him in
      // again.
      phone.pass(4 * HOUR);
      const stop = { companyId, workerId, dutyId: 'duty-0', stoppedAt: clock.now() };
      await new PontajModeService().setConfig({ privacyPolicy: publishedPolicy(day), privacyDutyStop: stop });
      await end(stop);

      // A new instance stands for the application started again: the stop is not handed to it
      // here.
      replaceAttendanceCorePartners({ pontajModeService: new PontajModeService() });
      const { intervals, ...policy } = publishedPolicy(day);
      // The stop names 'duty-0' while the hours now carry 'anew', so comparing ids alone would
      // miss that this duty has ended.
      const privacyPolicy = { ...policy, intervals: intervals.map((one) => ({ ...one, dutyId: 'anew' })) };
      const { id: _id, latitude: lat, longitude: lng } = SITE_A;
      const projects = { rows: [project({ _id, location: { lat, lng } })] };
      query.mockResolvedValue(answer({ projects, config: { runtimePolicy: { privacyPolicy } } }));
      expect(await refreshSiteSnapshotHeadless()).toBe(outcome);
    }

    const openVisit = async () => (await phone.module.getUiProjection()).activeSession;

    it('checks him in no second time while he is still on the site', async () => {
      await refreshAfterStop(async (privacyDutyStop) => {
        // Here the core hears of both the stop and the checkout, so no visit is open and the
        // refresh may pass the stop on under the new plan.
        await phone.module.configure({ privacyDutyStop, preserveSiteCache: true }, []);
        await phone.module.submitManualFallback({ action: 'checkout', ...WORKER });
      });
      phone.pass(HOUR);
      expect(await openVisit()).toBeNull();
    });

    it('tells a core that refused it again at the next occasion, and he is checked in no second time', async () => {
      // Refuses only a configuration that carries a stop. Sites and hours therefore get through,
      // and the refresh fails at the later step.
      const configureJson = async (config: string, sites: string) =>
        'privacyDutyStop' in JSON.parse(config)
          ? { configured: false, reason: 'busy' }
          : phone.module.configure(JSON.parse(config), JSON.parse(sites));
      await refreshAfterStop(async (privacyDutyStop) => {
        await phone.module.configure({ privacyDutyStop, preserveSiteCache: true }, []);
        await phone.module.submitManualFallback({ action: 'checkout', ...WORKER });
        onBoard.replaced = { configureJson };
      }, 'failed');
      onBoard.replaced = {};
      // Not throttled although the last attempt was a moment ago: the stamp is written only after
      // the stop has been accepted.
      expect(await refreshSiteSnapshotHeadless()).toBe('refreshed');
      phone.pass(HOUR);
      expect(await openVisit()).toBeNull();
    });

    // With the visit still open the refresh holds the stop back, so that the core goes on looking
    // and can close the visit when he leaves.
    it('sees him leave when the core never heard that he had finished', async () => {
      await refreshAfterStop(async () => undefined);
      expect(await openVisit()).not.toBeNull();
      phone.place = FAR_AWAY;
      phone.pass(HOUR);
      expect(await openVisit()).toBeNull();
    });
  });

  // The pause is over at exactly six hours. A stamp one hour ahead still holds it, one 48 hours
  // ahead does not, and a negative or unreadable stamp counts as none.
  it.each<[string, () => string, string]>([
    ['five hours ago', () => String(clock.now() - 5 * HOUR), 'throttled'],
    ['six hours ago', () => String(clock.now() - 6 * HOUR), 'refreshed'],
    ['in the future', () => String(clock.now() + HOUR), 'throttled'],
    ['days ahead, by a clock that has been set right', () => String(clock.now() + 48 * HOUR), 'refreshed'],
    ['before time began', () => '-1', 'refreshed'],
    ['at no time', () => 'soon', 'refreshed'],
  ])('after one %s', async (_case, stamp, outcome) => {
    await keyValue.setItem(STAMP, stamp());
    expect(await refreshSiteSnapshotHeadless()).toBe(outcome);
  });

  it.each<[string, () => unknown, string]>([
    ['nobody is signed in', signOut, 'skipped_no_session'],
    [
      'the server ends the session',
      () => query.mockResolvedValue(answer({ status: 'expired' })),
      'skipped_unavailable',
    ],
    ['the answer has no projects', () => query.mockResolvedValue(answer({ projects: {} })), 'skipped_unavailable'],
    ['no project is left', () => query.mockResolvedValue(answer({ projects: { rows: [] } })), 'skipped_empty'],
    ['the server can’t be asked', () => query.mockRejectedValue(new Error('offline')), 'failed'],
    [
      'the core refuses',
      () => {
        // The core answers with a refusal instead of rejecting, so the refresh has to read the
        // answer to notice it.
        onBoard.replaced = { configureJson: async () => ({ configured: false, reason: 'restore_hold' }) };
      },
      'failed',
    ],
    [
      'the worker signs out meanwhile',
      () =>
        query.mockImplementation(async () => {
          // The session ends after the question has been sent, which only the check between the
          // answer and the configuration can catch.
          signOut();
          return answer();
        }),
      'skipped_no_session',
    ],
    [
      'another worker signs in meanwhile',
      () =>
        query.mockImplementation(async () => {
          signIn({ ...WORKER, workerId: 'ion' });
          return answer();
        }),
      'skipped_no_session',
    ],
  ])('changes nothing when %s', async (_case, arrange, outcome) => {
    arrange();
    expect(await refreshSiteSnapshotHeadless()).toBe(outcome);
    // Neither sites nor a stamp may be left behind, so the next occasion is free to try again at
    // once.
    expect([await sitesOfCore(), await keyValue.getItem(STAMP)]).toEqual([0, null]);
    // Only a failure is reported; the skipped outcomes are ordinary and stay silent.
    expect(reported).toHaveBeenCalledTimes(outcome === 'failed' ? 1 : 0);
  });
});
