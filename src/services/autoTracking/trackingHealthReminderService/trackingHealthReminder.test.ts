/*
 * Checks how findings about the native core become issue codes, and when the reminder service
 * turns those codes into notices and telemetry. A table feeds findings straight through
 * describeTrackingHealth, getIssueCodes and canAttemptSelfHeal. The later tests run a real service
 * against a simulated phone and a mocked core: each changes what the core answers, moves the fake
 * clock, then compares the posts, the tray and the recorded stages. The tests share the mocked
 * answer, the auth store, the tray and the stored diagnostics, so beforeEach sets these afresh,
 * and a test that changes consent or the kiosk puts it back itself.
 */
import { HOUR, MINUTE, MORNING, WORKER, workerConfiguration } from '@simulator/testing/attendanceCore';
import { phone } from '@simulator/testing/phone';
import { notifications } from '#platform/notifications';
import { BLOCKED_HEALTH_SNAPSHOT } from '@/services/attendanceCore/blockedState';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { useAuthStore } from '@/store/authStore';
import { noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { phoneTime } from '@/utils/time';
import { trackingDiagnosticSnapshotService } from '../trackingDiagnosticSnapshotService';
import { TrackingHealthReminderService } from '.';
import { canAttemptSelfHeal, describeTrackingHealth, getIssueCodes, type HealthFindings } from './healthCheck';
import { remindOfIssues, tellOfIssues } from './notices';

/**
 * The answer that yields no issue. Tests spread it and override only the fields they are about, so
 * an issue in a result comes from the override.
 */
const HEALTHY = {
  permissions: { foreground: true, background: true, precise: true },
  servicesEnabled: true,
  providerHealthy: true,
  pendingLane: 'idle',
  reasonCodes: [] as string[],
};

/** Null while the core does not answer. */
let mockHealth: object | null;
/**
 * Jest lifts the mock factory above the imports and lets it refer only to outside variables whose
 * names begin with "mock". Both are read when a method is called, by which time they have been
 * assigned.
 */
const mockSilence = BLOCKED_HEALTH_SNAPSHOT;
jest.mock('@/services/attendanceCore/module', () => ({
  isAttendanceCoreNativeAvailable: () => true,
  attendanceCoreModule: {
    // An unanswered question still resolves, with the blocked snapshot. The service recognises it
    // through isHealthUnknown and treats it as no answer.
    getHealthSnapshot: async () => mockHealth ?? mockSilence,
    getUiProjection: async () => ({}),
    setDisplayLanguage: async () => undefined,
  },
}));

/**
 * Null health stays null, which stands for a core that cannot be read. Any object, even an empty
 * one, is laid over HEALTHY.
 */
const findings = (health: object | null, diagnostics: object | null = null, projection = {}) =>
  ({ isNative: true, health: health && { ...HEALTHY, ...health }, projection, diagnostics }) as HealthFindings;
const asleep = { providerHealthy: false };

// Several rows belong in pairs. The reason no_worksites counts alone, but not beside a loaded
// count of 2. A sleeping core with 2 sites gives provider_inactive as well and may heal; without
// sites it gives one issue and may not. Stored reasons are ignored once the core has answered, and
// used when it has not: permission_precise_missing then becomes permission_drift, while the stray
// number 5 adds nothing. Rows without a last column expect that no healing is tried.
test.each<[name: string, HealthFindings, issues: string[], canHeal?: boolean]>([
  ['all is well', findings({}), []],
  ['no exact position', findings({ permissions: { foreground: true, background: true } }), ['permissions_missing']],
  [
    'several reasons, in the order in which the worker can put them right',
    findings({ reasonCodes: ['background_restricted', 'consent_missing', 'user_stopped_app_suspected'] }),
    ['permission_drift', 'user_stopped_app', 'battery_optimization_risk'],
  ],
  ['no work sites anywhere', findings({ reasonCodes: ['no_worksites'] }), ['no_worksites']],
  ['sites that the core still holds', findings({ reasonCodes: ['no_worksites'], worksitesLoaded: { count: 2 } }), []],
  ['location switched off', findings({ servicesEnabled: false }), ['location_services_disabled']],
  [
    'a core that sleeps although it has sites',
    findings(asleep, { runtimeWorksitesCount: 2 }),
    ['background_tracking_inactive', 'provider_inactive'],
    true,
  ],
  ['a core that sleeps without sites', findings(asleep), ['background_tracking_inactive']],
  [
    'a scope that calls itself something unknown',
    findings({ reasonCodes: ['provider_signal_stale'] }, { scopeTruth: 'odd', localGeofencedScopeCount: 1.9 }),
    ['provider_signal_stale'],
  ],
  ['what he has put right since', findings({}, { trackingHealthReasons: ['permission_background_missing'] }), []],
  [
    'a core that cannot be read',
    findings(null, { trackingHealthReasons: ['permission_precise_missing', 5] }),
    ['permissions_missing', 'permission_drift', 'background_tracking_inactive'],
  ],
])('%s', (_name, found, issues, canHeal = false) => {
  const snapshot = describeTrackingHealth(found);
  expect(getIssueCodes(snapshot)).toEqual(issues);
  expect(canAttemptSelfHeal(issues, snapshot)).toBe(canHeal);
});

describe('the worker', () => {
  let service: TrackingHealthReminderService;
  const events = jest.spyOn(criticalOperationTelemetryService, 'captureEvent');
  // The spy still calls through, so a post is both counted here and shown in the simulated tray.
  // The two differ: three posts of one type leave a single entry in the tray.
  const post = jest.spyOn(notifications.service()!, 'post');
  /** Each takes the place of the one before it. */
  const notices = () =>
    post.mock.calls.filter(([{ content }]) => content.data?.type === 'tracking_health_issue').length;
  const shownTypes = () => phone.notifications.state().shown.map(({ content }) => content.data?.type);
  const isTold = () => shownTypes().includes('tracking_health_issue');
  const stages = () => events.mock.calls.map(([{ stage, errorCode }]) => [stage, errorCode].filter(Boolean).join(' '));
  // The async form lets promise callbacks run between timers. A pass of 0 therefore finishes a
  // check that waits on promises alone, without reaching the next two-minute check.
  const pass = (ms: number) => jest.advanceTimersByTimeAsync(ms);
  const find = (...reasonCodes: string[]) => {
    mockHealth = { ...HEALTHY, reasonCodes };
  };
  // Read before publish replaces getConfig, so that each published policy is laid over the real
  // settings and not over an earlier mock.
  const settings = pontajModeService.getConfig();
  const publish = (from: number, to: number) => {
    const { privacyPolicy = null } = workerConfiguration([{ from, to }]);
    jest.spyOn(pontajModeService, 'getConfig').mockReturnValue({ ...settings, privacyPolicy });
  };

  beforeEach(async () => {
    jest.useFakeTimers({ now: MORNING });
    publish(MORNING, MORNING + 12 * HOUR);
    service = new TrackingHealthReminderService();
    // The service chains a catch onto what captureEvent returns, so after the reset it must again
    // give a promise; undefined would throw in the middle of a check.
    events.mockReset().mockResolvedValue({} as never);
    post.mockClear();
    phone.permissions.set('notifications', 'granted');
    phone.application.setState('background');
    for (const { identifier } of phone.notifications.state().shown) await phone.notifications.dismiss(identifier);
    // The service prefers a stored diagnostic snapshot to a fresh one, so worksites saved by one
    // test would decide the self-healing of the next.
    await trackingDiagnosticSnapshotService.clear();
    useAuthStore.setState({ isAuthenticated: true, workerId: WORKER.workerId, user: WORKER as never });
    find();
  });
  afterEach(async () => {
    service.stop();
    // Stopping only queues the removal of notices. It has to run while the fake timers are still
    // in place.
    await pass(0);
    jest.useRealTimers();
  });

  test('hears of each new set of issues at once, of a lasting one with its cure every half hour, and has each notice once', async () => {
    await service.start();
    await pass(0);
    expect([notices(), stages()]).toEqual([0, []]);

    find('consent_missing', 'user_stopped_app');
    await pass(2 * MINUTE);
    expect([notices(), stages()]).toEqual([1, ['tracking_health_issue_detected permission_drift']]);
    // The same two issues in another order have the same signature, so this is neither a new event
    // nor a reason to ring early.
    find('user_stopped_app', 'consent_missing');
    await pass(28 * MINUTE);
    expect(notices()).toBe(1);
    // The first notice came at minute 2, so the repeats fall at minutes 32 and 62. The clock now
    // stands at 64, which makes three notices but still one event.
    await pass(34 * MINUTE);
    expect([notices(), stages().length]).toEqual([3, 1]);
    expect(shownTypes()).toEqual(['tracking_health_issue']);

    find('user_stopped_app');
    await pass(2 * MINUTE);
    expect([notices(), stages().at(-1)]).toEqual([4, 'tracking_health_issue_detected user_stopped_app']);
    expect(shownTypes().length).toBe(1);
    find();
    await pass(4 * MINUTE);
    expect([notices(), stages().at(-1), stages().length]).toEqual([4, 'tracking_health_resolved', 3]);
    expect(shownTypes()).toEqual([]);
  });

  test('hears it in his published hours alone, also where he was reminded day and night before he came to his tabs', async () => {
    // Planned while the default hours still apply, because off duty no reminder is begun. The
    // start below has to cancel it.
    await remindOfIssues();
    publish(MORNING + 9 * HOUR, MORNING + 11 * HOUR);
    find('location_services_disabled', 'permission_background_missing');
    await service.start();
    post.mockClear();
    await pass(9 * HOUR - MINUTE);
    expect([post.mock.calls.length, phone.notifications.state().scheduled]).toEqual([0, []]);
    // The issue has been known since the start, so its signature is no longer new. It rings now
    // because the time of the last notice is set only on duty and still lies infinitely far back.
    await pass(3 * MINUTE);
    expect(notices()).toBe(1);
    // One notice every half hour in a window of two hours makes four. The checks go on long after
    // it closes, but post nothing.
    await pass(9 * HOUR);
    expect([post.mock.calls.length, notices()]).toEqual([4, 4]);
  });

  test('hears nothing of a core that misses a few questions, and is told to open the application when it stays silent', async () => {
    await service.start();
    await pass(0);
    mockHealth = null;
    await pass(20 * MINUTE);
    find();
    // A single answer ends the first silence, which had lasted 18 minutes. The next is counted
    // from minute 24, so at minute 50 it is 26 minutes old and still below the limit of 30.
    await pass(2 * MINUTE);
    mockHealth = null;
    await pass(28 * MINUTE);
    expect([notices(), isTold(), stages()]).toEqual([0, false, []]);
    // The check at minute 54 finds the silence exactly 30 minutes old, which is no longer short,
    // and so the worker is told.
    await pass(6 * MINUTE);
    expect(notices()).toBe(1);
    expect(phone.notifications.state().shown.at(-1)!.content.body).toMatch(/Deschide aplicația/);
  });

  test('hears nothing of a question that ran out of time while Android held the application still for hours', async () => {
    await service.start();
    await pass(0);
    // Taken out before the spy is set, so that the replacement calls the real clock and not
    // itself.
    const { monotonic } = phoneTime;
    const thawed = jest.spyOn(phoneTime, 'monotonic').mockImplementation(() => monotonic() + 180 * MINUTE);
    mockHealth = null;
    // The clock has jumped three hours, yet the silence starts with this first unanswered question
    // and is 0 minutes old. Counted from the last answer, it would already be over the limit.
    await pass(2 * MINUTE);
    find();
    await pass(2 * MINUTE);
    thawed.mockRestore();
    expect([notices(), stages()]).toEqual([0, []]);
  });

  test('hears nothing before a kiosk, where nobody is watched, and reads it once she has left it', async () => {
    await noteKioskOpened();
    find('permission_background_missing');
    await service.start();
    await pass(4 * MINUTE);
    expect([notices(), isTold()]).toEqual([0, false]);
    await noteKioskLeft();
    // The check at the kiosk cleared the signature, so the next periodic check takes the issue for
    // new and tells of it without waiting half an hour.
    await pass(2 * MINUTE);
    expect([notices(), isTold()]).toEqual([1, true]);
  });

  test('is not troubled while the core comes back by itself', async () => {
    mockHealth = { ...HEALTHY, ...asleep };
    // Without known sites a sleeping core is not eligible for self-healing, and the notice would
    // come at once.
    await trackingDiagnosticSnapshotService.saveFromDiagnosticState({ runtimeWorksitesCount: 2 });
    await service.start();
    await pass(600);
    // The core recovers halfway through the wait of 1.2 seconds, so the second look finds no
    // issues. Nothing had been reported before, which is why no resolved event follows.
    find();
    await pass(600);
    expect([notices(), isTold(), stages()]).toEqual([
      0,
      false,
      ['tracking_health_self_heal_attempt', 'tracking_health_self_heal_result'],
    ]);
    mockHealth = { ...HEALTHY, ...asleep };
    // Coming to the front asks for a check at once. The last attempt to heal is less than a minute
    // old, so none is made and the issue is told directly.
    phone.application.setState('active');
    await pass(0);
    expect([notices(), stages().at(-1)]).toEqual([1, 'tracking_health_issue_detected background_tracking_inactive']);
  });

  test('hears nothing of a core that falls silent while it is to come back by itself', async () => {
    mockHealth = { ...HEALTHY, ...asleep };
    await trackingDiagnosticSnapshotService.saveFromDiagnosticState({ runtimeWorksitesCount: 2 });
    await service.start();
    await pass(600);
    // The second look gets no answer. That silence has only just begun, so the check ends there
    // instead of telling of what it could not read.
    mockHealth = null;
    await pass(600);
    expect([notices(), isTold()]).toEqual([0, false]);
  });

  test('hears nothing of a core that has not yet been told of his consent', async () => {
    useAuthStore.setState({ trackingConsentAccepted: true });
    find('consent_missing');
    await service.start();
    // Only a check begun by the start gives the core this grace. The periodic one at minute 2
    // reports the missing consent even though the store says yes.
    await pass(MINUTE);
    expect([notices(), isTold()]).toEqual([0, false]);
    await pass(MINUTE);
    expect([notices(), isTold()]).toEqual([1, true]);
    useAuthStore.setState({ trackingConsentAccepted: null });
  });

  test('is not asked for permissions that would change nothing while he checks in by hand', async () => {
    useAuthStore.setState({ trackingConsentAccepted: false });
    find('consent_missing', 'permission_background_missing');
    await service.start();
    await pass(2 * MINUTE);
    expect([notices(), isTold(), stages()]).toEqual([0, false, []]);
    useAuthStore.setState({ trackingConsentAccepted: null });
  });

  // In the second case the choice goes back to null, which by itself could also mean not yet
  // known. The service acts on it because checksInByHand already holds.
  test.each([
    ['refused', { trackingConsentAccepted: false }],
    ['withdrawn his agreement to', { hasTrackingConsent: false, trackingConsentAccepted: null }],
  ])('is left alone as soon as he has %s automatic attendance', async (_, choice) => {
    useAuthStore.setState({ hasTrackingConsent: true, trackingConsentAccepted: true });
    find('permission_background_missing');
    await service.start();
    await pass(0);
    expect(isTold()).toBe(true);
    useAuthStore.setState(choice);
    await pass(0);
    expect([isTold(), shownTypes()]).toEqual([false, []]);
    // Longer than the half hour after which a lasting issue would ring again.
    await pass(40 * MINUTE);
    expect(isTold()).toBe(false);
    useAuthStore.setState({ hasTrackingConsent: null, trackingConsentAccepted: null });
  });

  test('is left alone after signing out, and after a stop in the middle of a check', async () => {
    find('user_stopped_app');
    await service.start();
    await pass(0);
    expect(isTold()).toBe(true);
    useAuthStore.setState({ isAuthenticated: false });
    await pass(2 * MINUTE);
    expect(isTold()).toBe(false);

    useAuthStore.setState({ isAuthenticated: true });
    service.stop();
    const before = notices();
    // The stop follows while the first check is still waiting. That check compares the count of
    // stops it began with and leaves before it posts.
    await service.start();
    service.stop();
    await pass(5 * MINUTE);
    expect([notices(), isTold()]).toEqual([before, false]);
  });

  test('finds with the notice what support needs', async () => {
    // The links keep the order of the issues, whereas the triage class comes from the permissions
    // although they stand second.
    await tellOfIssues(['no_worksites', 'permissions_missing']);
    expect(phone.notifications.state().shown[0]!.content).toMatchObject({
      title: 'Orvanta s-a oprit',
      data: {
        issues: ['no_worksites', 'permissions_missing'],
        runbookUrls: [expect.stringMatching(/#no-worksites$/), expect.stringMatching(/#permissions$/)],
        triage: { triageClass: 'permissions_blocking' },
      },
    });
  });
});
