/*
 * Plays the scenarios through links on a simulated phone and checks the recorded verdict as well
 * as what is left behind. The state that lookAround reports is compared with an earlier one or
 * with NOTHING_OPEN. Manager and watched sites are set up once for all tests, so a test that
 * changes them has to put them back. The tests with a visit open depend on their order: the first
 * opens the visit that later ones use and finally close. Failures are forced by replacing single
 * methods or by storage faults.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { attendanceCore } from '#platform/attendanceCore';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { signIn } from '@/services/attendanceCore/testing';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { qaRunStore } from '@/services/diagnostics/qaRunStore';
import { runContextService } from '@/services/diagnostics/runContext/runContextService';
import { alertService } from '@/services/feedback/alertService';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { startupIntegrityScannerService } from '@/services/sessionAuthority/startupIntegrityScannerService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import {
  isQaRootDiagnosticsEnabled,
  QA_ATTENDANCE_SCENARIO_RESULT_KEY_PREFIX,
  qaScenarioService,
  undoLeftovers,
} from '.';
import { resolveQaManualAttendanceIdentity } from './manualAttendance';
import {
  become,
  lastResult,
  linkTo,
  lookAround,
  MINUTE,
  run,
  SITE_A,
  SITE_B,
  SITES,
  startAsManager,
  WORKER,
  watchSites,
} from './testing';

const AT_A = `&projectId=${SITE_A.id}&projectName=Bloc`;
/**
 * Includes the full list of real sites, so a scenario that swapped the list must have restored it
 * and not merely closed its session.
 */
const NOTHING_OPEN = { shown: null, pointer: null, native: [], siteIds: SITES.map(({ id }) => id) };

const verdictOf = async (scenario: string, query = '') => {
  const { status, reason } = await run(scenario, query);
  return [status, reason];
};

beforeAll(async () => {
  for (const method of ['log', 'info', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
  await startAsManager();
  await watchSites();
});
// Faults and mocks go after each test, so one that breaks off midway does not spoil the next.
// Restoring the mocks also brings the real console back, which is why it is silenced again here.
afterEach(() => {
  phone.storage.setFaults([]);
  jest.restoreAllMocks();
  for (const method of ['log', 'info', 'warn', 'error'] as const) jest.spyOn(console, method).mockImplementation();
});

describe('on a phone in use', () => {
  // In a production environment a link needs the release flag and a manager or admin; the tests of
  // this group rely on that.
  beforeEach(() => phone.device.set({ environmentName: 'production' }));
  afterEach(() => {
    phone.device.set({ environmentName: 'development' });
    become('manager');
  });

  // The flag is trimmed and compared in lower case, so " On " counts. Of a repeated flag one value
  // that is on suffices, here the second. The last three rows show that the flag does not help any
  // other role.
  test.each([
    ['manager', '&qa_release=1', true],
    ['admin', '&qa_release= On ', true],
    ['manager', '&qa_release=0&qa_release=1', true],
    ['manager', '', false],
    ['muncitor', '&qa_release=1', false],
    ['sef_santier', '&qa_release=1', false],
    ['', '&qa_release=1', false],
  ])('a link that a %s opens with "%s" may act: %s', async (role, flag, isAllowed) => {
    become(role);
    expect(isQaRootDiagnosticsEnabled(linkTo('attendance_manual_checkin', AT_A + flag))).toBe(isAllowed);
    // Text without a usable link must give a plain false and not throw.
    expect([isQaRootDiagnosticsEnabled(''), isQaRootDiagnosticsEnabled('no link')]).toEqual([false, false]);
  });

  test('a manager is asked by name first, and whoever says no, or is no manager any more, has nothing run', async () => {
    const before = await lookAround();
    // The answer is the index of the button: 0 declines, 1 agrees.
    const ask = jest.spyOn(alertService, 'show').mockResolvedValueOnce(0);
    const url = linkTo('attendance_forensic_export', '&qa_release=1');
    expect(await qaScenarioService.maybeHandleUrl(url)).toBe(false);
    expect(ask.mock.calls[0]![0]).toMatchObject({
      title: 'Rulezi testul „Export de date tehnice”?',
      message: expect.stringContaining('attendance_forensic_export'),
    });
    // The role changes while the question is on the screen. The answer is yes, and the link must
    // still be turned down, so the role has to be checked again after the answer.
    ask.mockImplementationOnce(async () => {
      become('muncitor');
      return 1;
    });
    expect(await qaScenarioService.maybeHandleUrl(url)).toBe(false);
    // Three traces are ruled out: a changed state, a stored result and a manifest for the run.
    expect([await lookAround(), await lastResult(), await qaRunStore.readManifest('r1')]).toEqual([before, null, null]);
  });

  test('nothing that writes attendance runs, and nothing at all on an open kiosk, though a manager would agree', async () => {
    const before = await lookAround();
    // The manager would agree to everything, so a refusal below cannot come from the answer.
    const ask = jest.spyOn(alertService, 'show').mockResolvedValue(1);
    const follow = (id: string) => qaScenarioService.maybeHandleUrl(linkTo(id, `${AT_A}&qa_release=1`));
    const writing = ['manual_checkin', 'manual_checkout', 'conflict', 'server_bootstrap', 'foreign_projection'];
    for (const id of writing) expect(await follow(`attendance_${id}`)).toBe(false);
    expect(await follow('repair_authority_convergence')).toBe(false);

    await noteKioskOpened();
    expect(await follow('attendance_migration_guard')).toBe(false);
    await noteKioskLeft();
    // No question may have been shown, which means the refusals come before it. This is compared
    // before the last link, which is allowed to run.
    expect([await lookAround(), ask.mock.calls]).toEqual([before, []]);
    // The same link that was refused a moment ago runs once the kiosk is left, so the kiosk was
    // the cause.
    expect(await follow('attendance_migration_guard')).toBe(true);
  });

  test('what one manager agreed to does not run for the next one, who signed in while another link was at work', async () => {
    jest.spyOn(alertService, 'show').mockResolvedValue(1);
    const { user } = useAuthStore.getState();
    // Assigned inside the Promise constructor, which runs its callback at once; the compiler
    // cannot see that, hence the exclamation mark.
    let finish!: (run: null) => void;
    const atWork = new Promise<null>((resolve) => {
      finish = resolve;
    });
    // Holds the earlier link at its first step, so that the agreed one has to wait behind it until
    // finish is called.
    jest.spyOn(runContextService, 'ensureRunForUrl').mockReturnValueOnce(atWork);
    const earlier = qaScenarioService.openRun(linkTo('attendance_migration_guard'), 'qa_deep_link');
    const agreed = qaScenarioService.maybeHandleUrl(linkTo('attendance_migration_guard', '&qa_release=1'));
    // Lets the promise callbacks that are already due run, so the question is answered before the
    // user changes.
    await new Promise((resolve) => setImmediate(resolve));
    // Still a manager, but with another id: the role alone must not be enough to carry the
    // agreement over.
    useAuthStore.setState({ user: { ...user!, id: 'elena' } });
    finish(null);
    await earlier;
    expect(await agreed).toBe(false);
    useAuthStore.setState({ user });
  });

  test('a build that is made for being driven by links asks nobody', async () => {
    const ask = jest.spyOn(alertService, 'show');
    process.env.EXPO_PUBLIC_AUTOMATION_HARNESS = 'on';
    expect(await verdictOf('attendance_migration_guard', '&qa_release=1')).toEqual([
      'pass',
      'migration_guards_blocked',
    ]);
    // Deleted rather than set to undefined, because process.env would turn that into the text
    // "undefined".
    delete process.env.EXPO_PUBLIC_AUTOMATION_HARNESS;
    expect(ask).not.toHaveBeenCalled();
  });

  test('no link agrees in the place of a person, nor asks for what does not exist', async () => {
    const ask = jest.spyOn(alertService, 'show').mockResolvedValue(1);
    const consent = jest.spyOn(useAuthStore.getState(), 'setTrackingConsent');
    for (const query of ['attendance_support_surface&surface=consent_granted', 'unknown']) {
      expect(await qaScenarioService.maybeHandleUrl(linkTo(query, '&qa_release=1'))).toBe(false);
    }
    // Neither the question nor the consent setter may be called, so both links are dropped before
    // anyone is asked.
    expect([ask, consent].map(({ mock }) => mock.calls)).toEqual([[], []]);
  });
});

// The expected lists follow the order of the properties in the returned object. "p:worksite"
// yields the project "p", while "p:boundary_start" yields none although the site id is kept. In
// the last row siteName wins for the site and targetProjectName for the project, and the final
// value is null, because a bare project id was given.
test.each([
  [{ projectId: 'p:worksite', projectName: 'P' }, ['p:worksite', 'p', 'P', 'P', 'p:worksite']],
  [{ projectId: 'p:boundary_start', projectName: 'P' }, ['p:boundary_start', null, 'P', 'P', 'p:boundary_start']],
  [{ siteId: 's', targetProjectId: 't', targetProjectName: 'T' }, ['s', 't', 'T', 'T', 's']],
  [{ projectId: 'p', siteName: 'S', projectName: 'P', targetProjectName: 'T' }, ['p', 'p', 'S', 'T', null]],
])('the site and the project of %j', (given, expected) => {
  expect(Object.values(resolveQaManualAttendanceIdentity(given))).toEqual(expected);
});

test('what is invented passes, and leaves nothing', async () => {
  const planted = '&foreignWorkerId=dan';
  // The invented session must show in the result as taken over, and be gone by the time lookAround
  // is called. Only both together prove that it was applied and then removed.
  expect(await run('attendance_server_bootstrap', AT_A)).toMatchObject({
    reason: 'server_bootstrap_applied',
    localSessionAfter: { projectId: SITE_A.id },
    syntheticServerEntry: { _id: expect.stringMatching(/^qa_server_bootstrap_\d+$/) },
  });
  expect(await lookAround()).toMatchObject({ ...NOTHING_OPEN, entries: [], sessions: [], outbox: [] });
  expect(await run('attendance_foreign_projection', AT_A + planted)).toMatchObject({
    reason: 'foreign_projection_rejected_as_stale',
    diagnosticSummary: { foreignWorkerId: 'dan', adoptResult: { adopted: true } },
  });
  // A session planted for the worker who is signed in would not be foreign, so this request is
  // refused.
  expect(await verdictOf('attendance_foreign_projection', `${AT_A}&foreignWorkerId=${WORKER.workerId}`)).toEqual([
    'fail',
    'foreign_worker_is_signed_in',
  ]);
  expect(await lookAround()).toMatchObject({ ...NOTHING_OPEN, entries: [], outbox: [] });
});

test('a planted session goes also when the scenario breaks off', async () => {
  // The real method is taken before the spy replaces it; calling it through the module inside the
  // mock would call the mock again.
  const plant = attendanceCoreModule.adoptLocalSession;
  jest.spyOn(attendanceCoreModule, 'adoptLocalSession').mockImplementation(async (adoption) => {
    // The session is really planted before the error is thrown, so there is something to clean up
    // after the failure.
    await plant(adoption);
    throw new Error('dead object');
  });
  expect(await verdictOf('attendance_foreign_projection', AT_A)).toEqual(['fail', 'dead object']);
  expect(await lookAround()).toMatchObject(NOTHING_OPEN);
});

test('a planted session that the core keeps fails the scenario, whatever the core calls the time of arrival', async () => {
  const project = attendanceCoreModule.getUiProjection;
  // The projection still shows the session but without its time of arrival, so recognising the
  // planted one cannot hinge on that field.
  jest.spyOn(attendanceCoreModule, 'getUiProjection').mockImplementation(async () => {
    const { activeSession, ...projection } = await project();
    return { ...projection, activeSession: activeSession && { ...activeSession, checkInTs: null } };
  });
  // Both ways of removing the session now answer that nothing was done. The scenario must then
  // fail even if its own checks passed.
  jest.spyOn(attendanceCoreModule, 'reconcileCanonicalSession').mockResolvedValue({ applied: false });
  jest.spyOn(attendanceCoreModule, 'clearStaleProjection').mockResolvedValue({ cleared: false });
  expect(await verdictOf('attendance_foreign_projection', AT_A)).toEqual(['fail', 'qa_cleanup_failed']);
  // With the real methods back, the leftover can be removed by a later call, which shows that a
  // failed cleanup is not forgotten.
  jest.restoreAllMocks();
  await undoLeftovers();
  expect(await lookAround()).toMatchObject(NOTHING_OPEN);
});

test('of a planted session the core’s own end goes too, and nothing that the worker did himself', async () => {
  const plant = attendanceCoreModule.adoptLocalSession;
  const ack = jest.spyOn(attendanceCoreModule, 'ackAttendanceOutboxResult').mockResolvedValue({ acked: true });
  jest.spyOn(attendanceCoreModule, 'adoptLocalSession').mockImplementation(async (adoption) => {
    // Two ended visits of the same worker at the same site that differ only in arrival: one has
    // the time of the planted session, the other is MINUTE later and stands for the worker's own.
    const rows = [adoption.checkInTs, adoption.checkInTs + MINUTE].map((checkInTs) => ({
      outboxId: `ended-${checkInTs}`,
      operationId: `ended-${checkInTs}`,
      state: 'pending',
      payload: { action: 'checkout', workerId: 'dan', projectId: SITE_A.id, checkInTs, checkOutTs: clock.now() },
    }));
    jest.spyOn(attendanceCoreModule, 'listUnresolvedAttendanceOutbox').mockResolvedValue(rows as never);
    return plant(adoption);
  });
  await run('attendance_foreign_projection', `${AT_A}&foreignWorkerId=dan&checkInTs=1750000000000`);
  // Exactly one acknowledgement, for 1750000000000. The later row must stay in the outbox, or a
  // real check-out would be lost.
  expect(ack.mock.calls).toMatchObject([[{ outboxId: 'ended-1750000000000', status: 'done' }]]);
});

describe('with a visit open', () => {
  test('one check-in gives one visit, and its run a verdict with artifacts', async () => {
    expect(await verdictOf('attendance_manual_checkin', AT_A)).toEqual(['pass', 'checkin_committed']);
    expect(await verdictOf('attendance_manual_checkin', AT_A)).toEqual(['pass', 'already_active']);
    // Still a single row after two check-ins: the second found the visit open and wrote nothing.
    expect((await lookAround()).outbox).toEqual([{ event_type: 'checkin_create', project_id: SITE_A.id }]);
    // Another site while A is open, with a token in the link that must not reach the stored
    // record.
    const elsewhere = `&projectId=${SITE_B.id}&projectName=B&token=s3cret`;
    expect(await run('attendance_manual_checkin', elsewhere)).toMatchObject({
      reason: 'different_local_session_already_active',
      rawUrl: expect.stringContaining('token=[REDACTED]'),
    });
    expect(await qaRunStore.readManifest('r1')).toMatchObject({
      status: 'fail',
      artifactExport: { status: 'written' },
    });
    expect(await keyValue.getItem(`${QA_ATTENDANCE_SCENARIO_RESULT_KEY_PREFIX}r1`)).toContain('"runId":"r1"');
  });

  // The runs must not mix although the links start together: each manifest has to carry the
  // outcome of its own link. The third opens a run without playing a scenario, so it stays active.
  test('two links at once each get their own verdict', async () => {
    await Promise.all([
      qaScenarioService.maybeHandleUrl('kestrane://qa?qa_scenario=attendance_migration_guard&runId=first'),
      qaScenarioService.maybeHandleUrl('kestrane://qa?qa_scenario=attendance_server_bootstrap&runId=second'),
      qaScenarioService.openRun('kestrane://qa?qa_scenario=x&runId=third', 'qa_deep_link'),
    ]);
    const manifests = await Promise.all(['first', 'second', 'third'].map((id) => qaRunStore.readManifest(id)));
    expect(manifests.map((manifest) => manifest?.status)).toEqual(['pass', 'fail', 'active']);
    // Ends the third run, which would otherwise still be the active one for the tests that follow.
    await runContextService.completeRun({ status: 'fail', source: 'test' });
  });

  test('a contradiction of the server is noticed, and changes nothing', async () => {
    const before = await lookAround();
    // The link names the very project that is open, which would be no contradiction. The invented
    // entry therefore gets a project id of its own.
    expect(await run('attendance_conflict', `&serverProjectId=${SITE_A.id}`)).toMatchObject({
      reason: 'local_authority_preserved',
      localPreserved: true,
      syntheticServerEntry: { projectId: expect.stringMatching(/^qa_server_conflict_\d+$/) },
    });
    expect(timeTrackingService.getAuthoritySnapshot().conflicts).toEqual([]);
    expect(await lookAround()).toEqual(before);
  });

  test('too many sites leave the open one watched, and the real ones come back whole', async () => {
    // Asks the core directly for what the scenario overrides, including the position and the
    // version, so an incomplete restoration shows up.
    const runtime = async () => {
      const { configSnapshot, sites } = await attendanceCore.module()!.exportDiagnostics();
      const { lastKnownLatitude, version, autoEnabled, consentEnabled } = configSnapshot;
      return { lastKnownLatitude, version, autoEnabled, consentEnabled, sites };
    };
    const before = await runtime();
    // The visit and 129 fillers make 130 sites; 100 are armed, which leaves 30 out.
    expect(await run('attendance_overflow_ranking')).toMatchObject({
      reason: 'overflow_current_site_armed',
      diagnosticSummary: { siteCount: 130, armedCount: 100, omittedCandidateCount: 30 },
    });
    expect(await runtime()).toEqual(before);

    const configure = attendanceCoreModule.configure;
    // The first call, which crowds the core, goes through; the second, which should bring the real
    // sites back, is rejected. The failed cleanup then outweighs a scenario that did its work.
    jest
      .spyOn(attendanceCoreModule, 'configure')
      .mockImplementationOnce(configure)
      .mockRejectedValueOnce(new Error('dead object'));
    expect(await verdictOf('attendance_overflow_ranking')).toEqual(['fail', 'qa_cleanup_failed']);
    // The next link puts right what the last one could not.
    await run('attendance_migration_guard');
    expect(await runtime()).toEqual(before);
  });

  // These surfaces replace the site list, so with a visit open they must refuse before touching
  // it.
  test.each(['scope_assignment_empty', 'scope_missing_geometry', 'scope_loading_local_scope'])(
    '%s does not take the open visit’s site from the core',
    async (surface) => {
      phone.application.setState('active');
      const before = await lookAround();
      const reason = 'local_session_present_before_scope_surface';
      expect(await verdictOf('attendance_support_surface', `&surface=${surface}`)).toEqual(['fail', reason]);
      expect(await lookAround()).toEqual(before);
    },
  );

  test('a core that no longer says how it watches proves nothing with what it said before', async () => {
    const exportDiagnostics = attendanceCoreModule.exportDiagnostics;
    const told = await exportDiagnostics();
    // Everything is current except the records, which are frozen at what was said before. The
    // overflow is still found through the count of 130, but no record is new, so no site counts as
    // armed. That is why the reason is not "overflow_not_detected".
    jest.spyOn(attendanceCoreModule, 'exportDiagnostics').mockImplementation(async () => ({
      ...(await exportDiagnostics()),
      recentDiagnostics: told.recentDiagnostics,
    }));
    expect(await verdictOf('attendance_overflow_ranking')).toEqual(['fail', 'current_site_not_armed_under_overflow']);
  });

  test('a check-out counts once the visit is closed', async () => {
    // First case: the core turns the check-out down, and the visit stays open.
    jest.spyOn(attendanceCoreModule, 'submitManualFallback').mockResolvedValueOnce({ accepted: false });
    expect(await verdictOf('attendance_manual_checkout')).toEqual(['fail', 'manual_checkout_failed']);
    // Second case: the core accepts, but the first transfer to the local ledger moves nothing. The
    // local session is still there, so the scenario must not claim success.
    const materialise = jest
      .spyOn(offlineSyncService, 'materializeAttendanceCoreOutboxToLocal')
      .mockResolvedValueOnce({ pushed: 0, errors: [], deferred: false, deferredReason: null, rowResults: [] });
    expect(await run('attendance_manual_checkout')).toMatchObject({
      status: 'fail',
      reason: 'native_materialization_timeout',
      localPreserved: true,
    });
    materialise.mockRestore();
    // The check-out that was waiting in the core is now transferred by hand, so the next link
    // finds no session and passes without doing anything.
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25, { deferToStartupRecovery: false });
    expect(await verdictOf('attendance_manual_checkout')).toEqual(['pass', 'no_local_session']);
    // The array must match in length too: the repeated attempts left one check-in and one
    // check-out, and no duplicates.
    expect((await lookAround()).outbox).toMatchObject([
      { event_type: 'checkin_create' },
      { event_type: 'checkout_update' },
    ]);
  });

  test('a check-in that the ledger cannot take fails, and is still there', async () => {
    await phone.time.advance(MINUTE);
    const { length: earlier } = (await lookAround()).outbox;
    // Only writes that insert into time_entries_v2 fail; the core itself still accepts the
    // check-in.
    phone.storage.setFaults([
      { store: 'databases', operation: 'write', matching: 'INTO time_entries_v2', effect: 'fail' },
    ]);
    expect(await verdictOf('attendance_manual_checkin', AT_A)).toEqual(['fail', 'native_materialization_timeout']);
    phone.storage.setFaults([]);
    // With the fault gone, the check-in that was reported as failed turns up as the open visit. A
    // second attempt must find it and not add another, hence one more row than before.
    expect(await verdictOf('attendance_manual_checkin', AT_A)).toEqual(['pass', 'already_active']);
    expect((await lookAround()).outbox).toHaveLength(earlier + 1);
    // Closes the visit again, because the tests below expect nothing to be open.
    expect(await verdictOf('attendance_manual_checkout')).toEqual(['pass', 'manual_checkout_applied']);
  });
});

test('whoever has come to work since a session was planted for him keeps his own', async () => {
  // With the projection unreadable and the clearing broken, the session planted for "dan" cannot
  // be removed and remains as a leftover.
  jest.spyOn(attendanceCoreModule, 'getUiProjection').mockRejectedValue(new Error('dead object'));
  jest.spyOn(attendanceCoreModule, 'clearStaleProjection').mockRejectedValue(new Error('dead object'));
  expect((await run('attendance_foreign_projection', `${AT_A}&foreignWorkerId=dan`)).status).toBe('fail');
  jest.restoreAllMocks();
  const dan = { ...WORKER, workerId: 'dan' };
  // The worker for whom the session was planted now really signs in and checks in at the same
  // site, so worker and project no longer tell the two sessions apart.
  signIn(dan);
  await watchSites(dan);
  await attendanceCoreModule.submitManualFallback({ action: 'checkin', projectId: SITE_A.id });
  // The cleanup is tried twice: while his check-in waits in the core, and after it has been
  // transferred to the local ledger. In both states his visit must survive.
  for (const state of ['waiting', 'taken over']) {
    await undoLeftovers();
    expect([state, (await lookAround()).shown]).toEqual([state, SITE_A.id]);
    await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25, { deferToStartupRecovery: false });
  }
  become('manager');
  jest.spyOn(console, 'info').mockImplementation();
  // While the leftover cannot be settled, a following scenario reports this as its failure.
  expect(await verdictOf('attendance_overflow_ranking')).toEqual(['fail', 'qa_cleanup_failed']);
  // His own check-out ends the visit, after which the cleanup leaves nothing shown.
  await attendanceCoreModule.submitManualFallback({ action: 'checkout' });
  await offlineSyncService.materializeAttendanceCoreOutboxToLocal(25, { deferToStartupRecovery: false });
  await undoLeftovers();
  expect((await lookAround()).shown).toBeNull();
  // Signs the usual worker in again and restores role and sites for the remaining tests.
  signIn();
  become('manager');
  await watchSites();
});

const silentCore = () => jest.spyOn(attendanceCoreModule, 'submitManualFallback').mockRejectedValue(new Error('gone'));

// Each row names a scenario, its query, the expected reason and a function that breaks one thing
// just before the run. In the migration row the first probe is blocked and the second is not, so
// one good answer out of two must not pass. The row with the empty companyId changes the store and
// not a mock, so restoring the mocks would not undo it.
test.each<[string, string, string, () => unknown]>([
  ['attendance_manual_checkin', AT_A, 'native_manual_checkin_failed', silentCore],
  [
    'attendance_manual_checkin',
    AT_A,
    'checkin_failed',
    () => jest.spyOn(pontajModeService, 'getConfig').mockReturnValue({ canSelfClock: false } as never),
  ],
  [
    'attendance_server_bootstrap',
    AT_A,
    'server_bootstrap_not_applied',
    () => useAuthStore.setState(({ user }) => ({ user: { ...user!, companyId: '' } })),
  ],
  [
    'attendance_foreign_projection',
    AT_A,
    'foreign_projection_not_detected',
    () => jest.spyOn(attendanceCoreModule, 'adoptLocalSession').mockResolvedValue({ adopted: false }),
  ],
  [
    'repair_authority_convergence',
    '',
    'authority_convergence_stalled',
    () =>
      jest.spyOn(startupIntegrityScannerService, 'runConvergencePass').mockImplementation(async () => ({
        scannedAt: clock.now() - 1000,
        durationMs: 1,
        activeSessionDetected: false,
        issues: [],
        repaired: false,
        convergenceStage: 'finalize',
        stallClass: null,
      })),
  ],
  [
    'attendance_support_surface',
    '&surface=manager_confirmation',
    'policy_violation_not_stored',
    () =>
      phone.storage.setFaults([
        { store: 'databases', operation: 'write', matching: 'policy_violations', effect: 'fail' },
      ]),
  ],
  [
    'attendance_migration_guard',
    '',
    'migration_guard_probe_failed',
    () =>
      jest
        .spyOn(attendanceCoreModule, 'debugProbeMigrationGuard')
        .mockResolvedValueOnce({ supported: true, blocked: true })
        .mockResolvedValueOnce({ supported: true, blocked: false }),
  ],
  [
    'attendance_forensic_export',
    '',
    'attendance_forensic_export_failed',
    () =>
      jest.spyOn(attendanceCoreModule, 'exportForensicSnapshotToExternalFiles').mockResolvedValue({ exported: false }),
  ],
])('%s%s fails with "%s"', async (scenario, query, reason, breakIt) => {
  // Kept because a row may replace the user; it is put back before the state is compared.
  const { user } = useAuthStore.getState();
  breakIt();
  expect(await verdictOf(scenario, query)).toEqual(['fail', reason]);
  useAuthStore.setState({ user });
  phone.storage.setFaults([]);
  jest.restoreAllMocks();
  // A scenario that fails owes the same tidiness as one that passes.
  expect(await lookAround()).toMatchObject(NOTHING_OPEN);
});

// The first two surfaces empty the site list, the third shows one invented site. Unlike the other
// scenarios, they leave their state in place after the verdict so that it can be looked at.
test.each([
  ['scope_assignment_empty', 'scope_confirmed_empty', []],
  ['scope_missing_geometry', 'scope_confirmed_empty', []],
  ['scope_loading_local_scope', 'scope_loading_preserved_local_scope', [expect.stringMatching(/^qa_support_site_/)]],
])('%s shows until the application leaves the screen', async (surface, reason, siteIds) => {
  phone.application.setState('active');
  expect(await verdictOf('attendance_support_surface', `&surface=${surface}`)).toEqual(['pass', reason]);
  expect((await lookAround()).siteIds).toEqual(siteIds);
  // Leaving the screen is the signal to clean up. Nothing here can await that work, so the state
  // is polled until the real sites are back.
  phone.application.setState('background');
  await until(async () => expect(await lookAround()).toMatchObject(NOTHING_OPEN));
  phone.application.setState('active');
});

// These surfaces need no visit and no query beyond their own name; the reason tells which state
// was reached.
test.each([
  ['battery_prompt_reset', 'battery_optimization_prompt_eligible'],
  ['battery_whitelisted', 'battery_optimization_whitelisted'],
  ['warn_plus_ack_contract', 'warn_plus_ack_alert_emitted'],
  ['consent_missing', 'tracking_consent_cleared'],
])('%s passes', async (surface, reason) => {
  expect(await verdictOf('attendance_support_surface', `&surface=${surface}`)).toEqual(['pass', reason]);
});
