/*
 * Runs the service against a simulated backend to check how a worker's configuration is fetched,
 * merged, stored and announced. Each test begins with a new service and a new sign-in, while the
 * backend, the phone's storage and the session store live on through the whole file. Faults on the
 * bootstrap address replace, fail or hold its answers, and `beforeEach` lifts whatever is left of
 * them. The tests about timing hold an answer back, change the session or the configuration, and
 * then let it go.
 */
import { type Backend, createBackend, DEMONSTRATION } from '@simulator/backend';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { notifications } from '#platform/notifications';
import { TRACKING_CONFIG } from '@/config/trackingConfig';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { sessionStoreStarted } from '@/services/attendanceCore/testing';
import { toastService } from '@/services/feedback/toastService';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { type AuthActions, useAuthStore } from '@/store/authStore';
import { mobileConfigService } from '../mobileConfigService';
import { getScopedPontajStorageKey, PontajModeService } from '.';

const { company, sites, workers } = DEMONSTRATION;
const BOOTSTRAP = '/api/mobile/bootstrap';

let backend: Backend;
let service: PontajModeService;
let refreshSession: jest.MockedFunction<AuthActions['refreshSession']>;
/**
 * Grows with each sign-in. The storage keys contain it, so a new sign-in finds nothing stored by
 * an earlier test, even for the same worker.
 */
let generation = 0;

/**
 * Signs in through the backend's own login, so the token is one that the backend knows and can
 * later revoke.
 */
async function signInAtBackend(workerId: string): Promise<string> {
  const response = await fetch(`${backend.address}/auth/worker/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({
      token: backend.controls.createSignInLink({ workerId }),
      deviceInfo: { deviceId: `phone of ${workerId}` },
    }),
  });
  return (await response.json()).sessionToken;
}

async function signIn(workerId: string): Promise<void> {
  const sessionToken = await signInAtBackend(workerId);
  generation += 1;
  // Worker, generation and token change in one step, after the token has arrived, so nobody sees
  // the new worker with the old token.
  useAuthStore.setState({
    user: { id: workerId, workerId, companyId: company, name: workerId, email: '', role: 'muncitor' },
    workerId,
    sessionGeneration: generation,
    sessionToken,
    isAuthenticated: true,
    needsReLogin: false,
    refreshSession,
  });
}

/**
 * Without `times` the fault stays in force until it is lifted.
 */
const answer = (body: unknown, status?: number) =>
  backend.controls.addFault({ target: BOOTSTRAP, fault: { do: 'answer', body, status } });
/**
 * Looks at the last three events alone, so a test has to ask right after the fetch it is about.
 */
const stages = () => criticalOperationTelemetryService.getRecentEvents(3).map(({ stage }) => stage);

beforeAll(async () => {
  await sessionStoreStarted();
  backend = await createBackend({ folder: newTemporaryPhoneFolder(), clock });
  process.env.EXPO_PUBLIC_CONVEX_URL = backend.address;
});
afterAll(() => backend.close());

beforeEach(async () => {
  backend.controls.liftFault();
  refreshSession = jest.fn(async () => false);
  service = new PontajModeService();
  await signIn(workers.ion);
});

/** The application is started anew on the same phone. */
async function restart(): Promise<void> {
  // The session generation stays the same, so the new service reads the storage keys that the
  // former one wrote.
  service = new PontajModeService();
  await service.initialize(workers.ion);
}

test('a worker keeps the published configuration through a restart without the backend', async () => {
  await service.initialize(workers.ion);
  const published = service.getConfig();
  expect(published).toMatchObject({
    mode: 'full_auto',
    autoCheckoutAfterMinutes: 720,
    siteSnapshot: [{ candidateId: sites.aviatiei }],
    privacyPolicy: { workerId: workers.ion },
    runtimeConfigHydration: 'resolved',
    runtimeOwner: { companyId: company, workerId: workers.ion, sessionGeneration: generation },
  });
  expect(mobileConfigService.isStale()).toBe(false);

  // A failed request and an unreadable body must end alike. The comparison includes the hydration
  // status, so a stored configuration counts as resolved without the backend.
  for (const fault of [{ do: 'fail' } as const, { do: 'answer', body: 'not json' } as const]) {
    backend.controls.addFault({ target: BOOTSTRAP, fault });
    await restart();
    expect(service.getConfig()).toEqual(published);
    backend.controls.liftFault();
  }
});

test('a worker of whom nobody can say anything is not taken for one in automatic mode', async () => {
  // The sign-in is new and nothing is stored under it, so with the backend failing neither source
  // can answer.
  backend.controls.addFault({ target: BOOTSTRAP, fault: { do: 'fail' } });
  await service.initialize(workers.ion);
  const owner = { companyId: company, workerId: workers.ion, sessionGeneration: generation };
  expect(service.getConfig().runtimeConfigHydration).toBe('unavailable');
  expect(service.isRuntimeConfigUnavailableFor(owner)).toBe(true);
  // A later generation makes the owner asked about a past one, and the answer turns false although
  // the configuration itself has not changed.
  useAuthStore.setState({ sessionGeneration: generation + 1 });
  expect(service.isRuntimeConfigUnavailableFor(owner)).toBe(false);

  useAuthStore.setState({ sessionGeneration: generation });
  backend.controls.liftFault();
  await service.refreshConfig();
  expect(service.getConfig().runtimeConfigHydration).toBe('resolved');
});

// In the second row the worker id is the same before and after, so the session generation alone
// shows that the answer is out of date.
test.each([
  ['another worker', workers.elena],
  ['the same worker anew', workers.ion],
])('an answer that comes after %s signed in changes nothing of anybody', async (_, next) => {
  await service.initialize(workers.ion);
  const before = service.getConfig();
  const update = jest.spyOn(mobileConfigService, 'updateFromServerResponse');
  // The backend holds the request until the next worker has signed in, which makes the order of
  // events certain.
  const held = backend.controls.addFault({ target: BOOTSTRAP, fault: { do: 'hold' } });
  const refreshing = service.refreshConfig();
  await signIn(next);
  backend.controls.liftFault({ id: held });
  await refreshing;
  expect(service.getConfig()).toEqual(before);
  expect(update).not.toHaveBeenCalled();
  // Without a worker id the key is built from the session signed in now, so null shows that
  // nothing was written for the newcomer.
  expect(await keyValue.getItem(getScopedPontajStorageKey('@pontaj_config'))).toBeNull();
  update.mockRestore();
});

test('a refusal that comes after the sign-out leaves the session signed out', async () => {
  await service.initialize(workers.ion);
  const held = backend.controls.addFault({ target: BOOTSTRAP, fault: { do: 'hold' } });
  // The revoked session makes the backend refuse the held request. The refusal arrives when the
  // store is already signed out, so it must neither renew the session nor ask for a new login.
  backend.controls.revokeSession({ workerId: workers.ion });
  const refreshing = service.refreshConfig();
  useAuthStore.setState({ user: null, workerId: null, sessionToken: null, isAuthenticated: false });
  backend.controls.liftFault({ id: held });
  await refreshing;
  expect(refreshSession).not.toHaveBeenCalled();
  expect(useAuthStore.getState()).toMatchObject({ needsReLogin: false, isAuthenticated: false });
});

test('the slower of two answers does not replace the newer one', async () => {
  await service.initialize(workers.ion);
  const slow = { success: true, config: { pontajMode: 'manual' } };
  // Lasts for one request: the first fetch is told 'manual', and the second gets the published
  // 'full_auto'.
  backend.controls.addFault({ target: BOOTSTRAP, fault: { do: 'answer', body: slow }, times: 1 });
  const { http } = jest.requireActual('#platform/http');
  const request = http.request;
  let release: () => void = () => undefined;
  // Holds back the first response after it has been received; later requests pass straight
  // through. The original function is kept beforehand, so that the mock does not call itself.
  jest.spyOn(http, 'request').mockImplementationOnce(async (asked) => {
    const response = await request(asked);
    await new Promise<void>((resolve) => {
      release = resolve;
    });
    return response;
  });
  const refreshing = service.refreshConfig();
  // A used-up fault leaves the list. Waiting for that makes sure that the first request has taken
  // the 'manual' answer before the second one is sent.
  while (backend.controls.listFaults().length > 0) await new Promise((resolve) => setTimeout(resolve, 5));
  await service.refreshConfig();
  release();
  await refreshing;
  expect(service.getConfig().mode).toBe('full_auto');
});

describe('a refused session', () => {
  test('is asked for once more with a token that came meanwhile', async () => {
    await service.initialize(workers.ion);
    // Another mode at the backend makes a successful repeat visible in the configuration.
    backend.change((db) => db.patch('workers', workers.ion, { attendanceMode: 'semi_auto' }));
    const { sessionToken } = useAuthStore.getState();
    useAuthStore.setState({ sessionToken: 'outdated' });
    const refreshing = service.refreshConfig();
    // The valid token is back before the refusal of the outdated one arrives, so the repeat can
    // use it without renewing the session.
    useAuthStore.setState({ sessionToken });
    await refreshing;
    expect(service.getConfig().mode).toBe('semi_auto');
    expect(refreshSession).not.toHaveBeenCalled();
    expect(stages()).toContain('bootstrap_stale_token_retry');
    // The backend is shared by the whole file, and later tests expect this worker in 'full_auto'.
    backend.change((db) => db.patch('workers', workers.ion, { attendanceMode: 'full_auto' }));
  });

  test.each([
    [true, 'resolved', 'bootstrap_session_refresh_recovered'],
    [false, 'unavailable', 'bootstrap_http_error'],
  ])(
    'is asked for once more where the server renews it (%s); else the refresh has said what follows',
    async (renewed, hydration, noted) => {
      // Just the first request is refused. After a renewal the repeat reaches the real bootstrap,
      // and without one there is no configuration to be had.
      backend.controls.addFault({ target: BOOTSTRAP, times: 1, fault: { do: 'answer', body: {}, status: 401 } });
      refreshSession.mockResolvedValue(renewed);
      await service.initialize(workers.ion);
      expect(refreshSession).toHaveBeenCalledTimes(1);
      // Even after a failed renewal the fetch leaves the login state alone, because that decision
      // belongs to `refreshSession`, which is a mock here.
      expect(useAuthStore.getState()).toMatchObject({ needsReLogin: false, isAuthenticated: true });
      expect(service.getConfig().runtimeConfigHydration).toBe(hydration);
      expect(stages()).toContain(noted);
    },
  );
});

test('a deployment that has switched the bootstrap off is asked for the configuration alone', async () => {
  // The fault stays in place, so the one site found below must have come by another route than the
  // bootstrap.
  answer({ status: 'disabled' });
  await service.initialize(workers.ion);
  expect(service.getConfig().siteSnapshot).toHaveLength(1);
});

// Three of the four bodies name the mode 'manual' or hold it as plain text, so one wrongly
// accepted would show against the 'full_auto' in force. The last is refused because its policy
// names another worker.
test.each<[string, unknown]>([
  ['without a configuration', { success: true }],
  ['that failed', { success: false, config: { pontajMode: 'manual' } }],
  ['whose configuration is no record', { success: true, config: 'manual' }],
  [
    'for another worker',
    {
      success: true,
      config: { pontajMode: 'manual' },
      runtimePolicy: {
        privacyPolicy: {
          version: 1,
          purpose: 'attendance_only',
          companyId: company,
          workerId: workers.elena,
          revision: 'r',
          issuedAt: 1,
          validUntil: 2,
          intervals: [],
        },
      },
    },
  ],
])('an answer %s leaves the configuration in force', async (_, body) => {
  await service.initialize(workers.ion);
  const before = service.getConfig();
  answer(body);
  await service.refreshConfig();
  // The same body is also handed over directly, as it would be by a caller that fetched it
  // elsewhere, and has to be turned down there too.
  expect(await service.applyServerPayload(body)).toBe(false);
  expect(service.getConfig()).toEqual(before);
  backend.controls.liftFault();
});

test('unusable values are passed over one by one, and the worker hears of another mode', async () => {
  const show = jest.spyOn(toastService, 'show');
  const setPontajMode = jest.fn();
  const told = jest.fn();
  service.setSeamlessTrackingRef({ setPontajMode });
  await service.initialize(workers.ion);
  // Registered after the start, so the calls counted below come from the two payloads and not from
  // the start itself.
  service.onConfigChange(told);

  // A radius of 10 is raised to 20, the text '60' leaves the 720 minutes in force, and 'shout'
  // leaves the former behaviour. The photo rule is still taken over, so one bad value does not
  // cost the others.
  const config = {
    geofenceRadius: 10,
    autoClockOutMinutes: '60',
    requirePhoto: true,
    outsideScheduleBehavior: 'shout',
  };
  await service.applyServerPayload({ success: true, config: { ...config, pontajMode: 'full_auto' } });
  expect(service.getConfig()).toMatchObject({
    geofenceRadius: 20,
    autoCheckoutAfterMinutes: 720,
    requirePhoto: true,
    outsideScheduleBehavior: 'flag_not_block',
  });
  // The mode was 'full_auto' before, so changes to other values alone bring no message.
  expect(show).not.toHaveBeenCalled();

  const operationalConfig = { activityMlEnabled: true, activityMlConfidenceThreshold: 140 };
  // Here the mode comes under `mode` instead of `pontajMode`. With `gpsRequired` the worker reads
  // 'Manual cu GPS', while the tracking partner is told plain 'manual'.
  await service.applyServerPayload({ success: true, config: { mode: 'manual', gpsRequired: true }, operationalConfig });
  expect(setPontajMode).toHaveBeenCalledWith('manual');
  expect(show).toHaveBeenCalledWith({
    type: 'info',
    message: 'Setari pontaj actualizate',
    description: 'Mod: Manual cu GPS',
    duration: 3000,
  });
  expect(told).toHaveBeenCalledTimes(2);
  // These settings are shared by the whole module, not held by the service, and a threshold of 140
  // is cut to 100.
  expect(TRACKING_CONFIG).toMatchObject({ enableMLClassification: true, mlConfidenceThreshold: 100 });
  show.mockRestore();
});

// Both rows turn the mode manual; `canSelfClock` decides whether the text sends him to the button
// or to the kiosk.
test.each([
  [true, 'De acum te pontezi manual', 'apasă tu butonul din Pontaj'],
  [false, 'De acum te pontează firma', 'pontează-te la chioșc sau spune-i responsabilului'],
])('made manual while he looks, he has a notice of it, and who clocks him (by himself: %s)', async (...expected) => {
  const [canSelfClock, title, body] = expected;
  phone.permissions.set('notifications', 'granted');
  phone.application.setState('active');
  const post = jest.spyOn(notifications.service()!, 'post');
  await service.initialize(workers.ion);
  // Gives the switch to 'manual' a different mode to start from.
  await service.setConfig({ mode: 'full_auto' });
  service.applyServerConfig({ mode: 'manual', canSelfClock });
  // `applyServerConfig` returns nothing to wait for, so the test polls until the notice has been
  // posted.
  await until(() => expect(post).toHaveBeenCalledTimes(1));
  expect(post.mock.calls[0]![0].content).toMatchObject({ title, body: expect.stringContaining(body) });
  post.mockRestore();
});

test('a start tells of the mode only when it is another than the phone had stored', async () => {
  const show = jest.spyOn(toastService, 'show');
  await service.initialize(workers.ion);
  // 'manual' is stored again before each of the three starts, so all of them compare with the same
  // mode.
  await service.setConfig({ mode: 'manual' });
  const startWith = async (answered: object) => {
    service = new PontajModeService();
    const starting = service.initialize(workers.ion);
    // The owner appears early in the start. Yielding one microtask at a time lets the answer in as
    // soon as that has happened.
    while (!service.getConfig().runtimeOwner) await Promise.resolve();
    // The home screen's own read can be faster than the phone's storage.
    service.applyServerConfig(answered);
    await starting;
  };
  await startWith({ mode: 'manual' });
  await service.setConfig({ mode: 'manual' });
  await startWith({ requirePhoto: true });
  expect(show).not.toHaveBeenCalled();
  await service.setConfig({ mode: 'manual' });
  await startWith({ mode: 'semi_auto' });
  // One message for three starts: the same mode and an answer without a mode stay silent, and
  // 'semi_auto' is announced.
  expect(show.mock.calls).toMatchObject([[{ description: 'Mod: Semi-automat' }]]);
  show.mockRestore();
});

test.each(['before the phone has read', 'after it has read'])(
  'at a first sign-in nothing was updated: an answer that comes %s what it keeps says nothing',
  async (when) => {
    const show = jest.spyOn(toastService, 'show');
    // The backend gives no configuration, and the new sign-in has none stored, so the mode applied
    // below is the first one known.
    answer({ error: 'busy' }, 500);
    const starting = service.initialize(workers.ion);
    if (when.startsWith('after')) await starting;
    else while (!service.getConfig().runtimeOwner) await Promise.resolve();
    service.applyServerConfig({ mode: 'semi_auto' });
    await starting;
    await service.setConfig({});
    expect(show).not.toHaveBeenCalled();
    // Now 'semi_auto' is known, so 'manual' is a real change and is announced once.
    service.applyServerConfig({ mode: 'manual' });
    expect(show).toHaveBeenCalledTimes(1);
    show.mockRestore();
    backend.controls.liftFault();
  },
);

test.each([500, 401])(
  'every step of a fetch is on record under one operation, also one that ends with %i',
  async (status) => {
    await service.initialize(workers.ion);
    answer({ error: 'busy' }, status);
    await service.refreshConfig();
    // The refresh is a mock that answers false, so a 401 leads to no second request and leaves the
    // same three stages as a 500. Sorting keeps the order of the events out of the comparison.
    expect(stages().sort()).toEqual(['bootstrap_http_error', 'request_sent', 'start']);
  },
);
