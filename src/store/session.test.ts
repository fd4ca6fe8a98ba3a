/*
 * Checks the whole life of a session against a simulated backend: sign-in, restore at a start,
 * refresh, expiry and sign-out. Most tests bring a session about, let the server, the network or
 * the storage misbehave, and then compare the running state with that of a second
 * startApplication. That second start usually happens without a network, so that it shows what was
 * stored and not what the server would add. Answers can be held back to play races between a
 * request and a change of session.
 */
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { http } from '#platform/http';
import { secureStore } from '#platform/secureStore';
import { createAuthStore } from './auth/createAuthStore';
import {
  readStoredCredentials,
  readStoredWorkerSessionSnapshot,
  storeCredentials,
  wipeCredentials,
} from './auth/credentials';
import {
  ANDREI,
  type Application,
  askedAgain,
  COMPANY,
  ION,
  openTexts,
  secureKeys,
  signIn,
  startApplication,
  withBackend,
  withSessionOf,
} from './testing';

const backend = withBackend();
const DAY = 86_400_000;

function answerWith(target: string, status: number, body: unknown, times?: number) {
  return backend().controls.addFault({ target, fault: { do: 'answer', status, body }, times });
}

function requestsTo(name: string): number {
  return backend()
    .controls.readJournal()
    .filter((entry) => entry.name === name).length;
}

/** The next answer of a path comes when the test says so. */
function holdAnswer(path: string, status: number, body: unknown) {
  // Kept from before the spy is set, so that requests to other paths still reach the simulated
  // backend.
  const send = http.request;
  const request = jest.spyOn(http, 'request');
  let release!: () => void;
  const released = new Promise<void>((resolve) => {
    // The executor of a promise runs at once, so release is assigned by the time it is handed out.
    release = resolve;
  });
  const isAwaited = new Promise<void>((reached) => {
    request.mockImplementation(async (sent) => {
      if (!sent.url.endsWith(path)) return send(sent);
      // Taken off with the first match: one request is held, and a repeated one goes to the
      // backend again.
      request.mockRestore();
      reached();
      await released;
      return {
        status,
        ok: status === 200,
        url: sent.url,
        headers: {},
        text: typeof body === 'string' ? body : JSON.stringify(body),
      };
    });
  });
  // A test that releases before the request is made gets the prepared answer without a wait; one
  // that awaits isAwaited first can act while the request is under way.
  return { isAwaited, release };
}

test('a session outlives the process, online and offline, and ends with the sign-out', async () => {
  const first = await withSessionOf(ION);
  const { sessionToken, sessionGeneration } = first.session();
  expect(sessionGeneration).toBe(1);
  const held = { isAuthenticated: true, isLoading: false, workerId: ION, sessionToken, sessionGeneration };

  expect((await startApplication()).session()).toMatchObject({
    ...held,
    authValidationStatus: 'verified_online',
    user: { id: ION, companyId: COMPANY, companyName: 'Casa Temeinică SRL', role: 'muncitor' },
  });
  phone.network.disconnect();
  const offline = await startApplication();
  // The same token and number as online, but marked as unverified, since the server has not
  // confirmed them.
  expect(offline.session()).toMatchObject({ ...held, authValidationStatus: 'offline_restored_unverified' });
  expect(await readStoredWorkerSessionSnapshot()).toEqual({
    sessionToken,
    companyId: COMPANY,
    workerId: ION,
    sessionGeneration: 1,
  });

  await offline.session().logout();
  expect(offline.session()).toMatchObject({ isAuthenticated: false, sessionToken: null, needsReLogin: false });
  expect((await startApplication()).session()).toMatchObject({ isAuthenticated: false, isLoading: false, user: null });
  // The token of the session left without a network waits for the server, and the count of
  // sessions outlives the sign-out. Everything else that was kept in the secure store is gone.
  expect(secureKeys().sort()).toEqual(['left_sessions', 'session_generation']);

  phone.network.connect();
  // The count went on from 1, although nobody was signed in between the two sessions.
  expect((await withSessionOf(ANDREI)).session().sessionGeneration).toBe(2);
  expect(openTexts()).not.toContain(sessionToken);
});

test('what is stored with a token is read once, but a token that changed behind this start’s back counts at once', async () => {
  await withSessionOf(ION);
  // Fills the memory, so that the spy below sees only what a second read still costs.
  await readStoredCredentials();
  const read = jest.spyOn(secureStore, 'getItem');
  expect((await readStoredCredentials()).worker_id).toBe(ION);
  // These two keys tell whether the remembered rest still holds. Here they do, so the worker is
  // not read again.
  expect(read.mock.calls.map(([key]) => key).sort()).toEqual(['session_change', 'session_token']);
  read.mockRestore();

  await secureStore.setItem('worker_id', ANDREI);
  // The worker was changed in the store directly, which the two watched keys would not reveal. The
  // new token makes the whole set be read afresh.
  await secureStore.setItem('session_token', 'of another start');
  expect(await readStoredCredentials()).toMatchObject({ session_token: 'of another start', worker_id: ANDREI });
  await wipeCredentials();
  expect(await readStoredCredentials()).toMatchObject({ session_token: null, worker_id: null });
});

test('an answer that breaks off in its body is a failure of the network, and ends no session', async () => {
  await withSessionOf(ION);
  backend().controls.addFault({ target: '/auth/worker/session', fault: { do: 'cut' } });
  expect((await startApplication()).session()).toMatchObject({
    isAuthenticated: true,
    needsReLogin: false,
    authValidationStatus: 'offline_restored_unverified',
  });
});

// Each case holds back the answer to a refresh or a restore, changes the session meanwhile and
// then lets the answer through. Whatever it says, acceptance or rejection, it concerns a session
// that is no longer there and must touch neither the state nor the storage.
describe('an answer that comes after the session has ended or changed', () => {
  const refresh = { path: '/auth/worker/refresh', start: (app: Application) => app.session().refreshSession() };
  const restore = { path: '/auth/worker/session', start: (app: Application) => app.session().loadStoredAuth() };
  const rotated = {
    success: true,
    sessionToken: 'renewed',
    worker: { _id: ION, companyId: COMPANY, name: 'Ion' },
    expiresAt: clock.now() + DAY,
  };

  const logout = (app: Application) => app.session().logout();
  const invalidate = (app: Application) => app.session().markSessionInvalid('worker_removed_from_server');
  const another = (app: Application) => signIn(app, ANDREI);

  // The last column names who is found at the next start: null after a sign-out or an
  // invalidation, Andrei after his sign-in.
  test.each([
    ['an accepted refresh', 'a sign-out', refresh, 200, rotated, logout, null],
    ['an accepted refresh', 'an invalidation', refresh, 200, rotated, invalidate, null],
    ['an accepted refresh', "another worker's sign-in", refresh, 200, rotated, another, ANDREI],
    ['a rejected refresh', 'a sign-out', refresh, 401, { error: 'session_expired' }, logout, null],
    ['a revoked refresh', "another worker's sign-in", refresh, 401, { error: 'session_revoked' }, another, ANDREI],
    ['a failed refresh', "another worker's sign-in", refresh, 500, { success: false }, another, ANDREI],
    [
      'a refresh on the legacy lane',
      "another worker's sign-in",
      refresh,
      403,
      { error: 'session_legacy_lane_detected' },
      another,
      ANDREI,
    ],
    ['an accepted restore', 'a sign-out', restore, 200, { valid: true, worker: rotated.worker }, logout, null],
    [
      'a revoked restore',
      "another worker's sign-in",
      restore,
      200,
      { valid: false, error: 'session_revoked' },
      another,
      ANDREI,
    ],
    [
      'a restore on the legacy lane',
      "another worker's sign-in",
      restore,
      401,
      { error: 'session_legacy_lane_detected' },
      another,
      ANDREI,
    ],
    ['a restore that cannot be read', 'a sign-out', restore, 500, 'broken', logout, null],
  ])('%s after %s changes nothing', async (_late, _event, { path, start }, status, body, event, expected) => {
    const app = await withSessionOf(ION);
    const answer = holdAnswer(path, status, body);
    const late = start(app);
    // The session may change only once the request is out. Earlier, the request would belong to
    // the new state and nothing would be late.
    await answer.isAwaited;
    await event(app);
    const after = app.session();
    answer.release();
    await late;

    // The loading flag is left out of the comparison, because a restore still has to settle it
    // when its answer is dropped.
    expect(app.session()).toEqual({ ...after, isLoading: false });
    // Without a network the next start shows whether the late answer has written anything to the
    // phone.
    phone.network.disconnect();
    const next = (await startApplication()).session();
    expect([next.workerId, next.user?.id ?? null]).toEqual([expected, expected]);
  });
});

describe('what the server says of a held session', () => {
  // Name and role differ from what the sign-in stored, so that it shows whether they were taken
  // over.
  const worker = { _id: ION, companyId: COMPANY, name: 'Ion Nou', role: 'sef_santier' };
  const gate = { upgradeRequired: true, minimumVersion: ' 2.1.0 ', message: 'Instalează versiunea nouă.' };
  // The worker stays on the phone but has to sign in again, unlike in signedOut, where user and
  // token are gone.
  const kept = { isAuthenticated: true, needsReLogin: true, workerId: ION };
  const signedOut = { isAuthenticated: false, needsReLogin: true, user: null, sessionToken: null, workerId: null };
  // An outdated build is no fault of the session: it stands and asks for no new sign-in, only for
  // an upgrade.
  const legacyLane = { isAuthenticated: true, needsReLogin: false, upgradeRequired: true, minimumVersion: null };

  // The accepted token arrives as ' renewed ' and the version as ' 2.1.0 '; both are trimmed. The
  // generation stays 1, as a renewal is no new sign-in, and the phone number survives because the
  // answer leaves it out. A worker without a company is ignored, even if the id is Andrei's. A
  // blank errorCode is passed over in favour of the reason.
  test.each<[string, number, unknown, boolean, object]>([
    [
      'accepts it and renews everything',
      200,
      {
        success: true,
        sessionToken: ' renewed ',
        expiresAt: 4e12,
        worker,
        company: { _id: COMPANY, name: 'Alfa' },
        ...gate,
      },
      true,
      {
        sessionToken: 'renewed',
        sessionExpiresAt: 4e12,
        authValidationStatus: 'verified_online',
        minimumVersion: '2.1.0',
        sessionGeneration: 1,
        user: { name: 'Ion Nou', role: 'sef_santier', companyName: 'Alfa', phone: '+40700000001' },
      },
    ],
    [
      'accepts it without a complete worker',
      200,
      { success: true, worker: { _id: ANDREI } },
      true,
      { workerId: ION, user: { id: ION, name: 'Ion Popescu' }, sessionExpiresAt: null, needsReLogin: false },
    ],
    ['asks for a new sign-in', 401, { error: 'session_superseded' }, false, kept],
    ['rejects without a code', 401, '', false, kept],
    ['has revoked it', 403, { errorCode: ' ', reason: 'session_revoked' }, false, { ...signedOut, isDismissed: false }],
    ['knows the worker in another company', 401, { code: 'company_mismatch' }, false, signedOut],
    ['puts the build on the legacy lane', 401, { error: 'session_legacy_lane_detected' }, false, legacyLane],
    ['says no without a reason', 200, { success: false }, false, kept],
  ])('a refresh where it %s', async (_case, status, body, isAccepted, expected) => {
    const app = await withSessionOf(ION);
    const answer = holdAnswer('/auth/worker/refresh', status, body);
    answer.release();
    expect(await app.session().refreshSession()).toBe(isAccepted);
    expect(app.session()).toMatchObject(expected);
    phone.network.disconnect();
    // Memory and storage have to agree on the outcome, so the new start may differ neither in
    // worker nor in token nor in the demand for an upgrade.
    const next = (await startApplication()).session();
    expect(next.workerId).toBe(app.session().workerId);
    expect(next.sessionToken).toBe(app.session().sessionToken);
    expect(next.upgradeRequired).toBe(app.session().upgradeRequired);
    // Whoever finds the phone keeps it away from the network.
    const isIn = ({ isAuthenticated, needsReLogin }: typeof next) => isAuthenticated && !needsReLogin;
    // Compares being signed in and not asked to sign in again as one thing: a restart without a
    // network must not lift a demand that the server has made.
    expect(isIn(next)).toBe(isIn(app.session()));
  });

  // A restore trusts a complete worker named by the server, even if it is another than the stored
  // one. A name that is an object and a role that is a number are ignored, and the stored values
  // stay. Where the answer gives no expiry, a number is still expected here, whereas a refresh
  // without one leaves null.
  test.each<[string, number, unknown, object]>([
    [
      'names another worker',
      200,
      { valid: true, worker: { ...worker, _id: ANDREI } },
      { workerId: ANDREI, needsReLogin: false },
    ],
    [
      'asks for a new sign-in',
      401,
      { valid: false, error: 'session_expired' },
      { ...kept, authValidationStatus: 'needs_relogin' },
    ],
    [
      'no longer knows the worker',
      200,
      { valid: false, error: 'worker_inactive' },
      { ...signedOut, isDismissed: true },
    ],
    ['puts the build on the legacy lane', 401, { error: 'session_legacy_lane_detected' }, legacyLane],
    ['rejects without a code', 401, '', { ...kept, authValidationStatus: 'needs_relogin' }],
    [
      'names him by what is no text',
      200,
      { valid: true, worker: { ...worker, name: { first: 'Ion' }, role: 7 } },
      { user: expect.objectContaining({ name: 'Ion Popescu', role: 'muncitor' }) },
    ],
    [
      'does not say until when it holds',
      200,
      { valid: true, worker },
      { needsReLogin: false, sessionExpiresAt: expect.any(Number) },
    ],
  ])('a restore where it %s', async (_case, status, body, expected) => {
    await withSessionOf(ION);
    holdAnswer('/auth/worker/session', status, body).release();
    const { session } = await startApplication();
    expect(session()).toMatchObject({ isLoading: false, ...expected });
    // Holds for the signed-out case as well, where both sides are null.
    expect(await secureStore.getItem('worker_id')).toBe(session().workerId);
    expect(await secureStore.getItem('session_generation')).toBe('1');
  });
});

// The first case carries session_revoked in its body, but a status of 500 makes it no verdict.
// Likewise a 403 counts only if its body can be read as an answer, whereas an empty 401 in the
// tables above does ask for a new sign-in.
test.each<[string, number, unknown]>([
  ['fails', 500, { success: false, valid: false, error: 'session_revoked' }],
  ['is too busy', 429, { success: false, error: 'rate_limited' }],
  ['is hidden by the page of a hotel’s network', 200, '<html>'],
  ['is hidden by one that refuses', 403, '<html>'],
])('a server that %s says nothing of a session: it stands, and is asked about again', async (_case, status, body) => {
  await withSessionOf(ION);
  // Lets the renewal that finally succeeds show as a different token, which the end of this test
  // waits for.
  backend().controls.rotateToken({ workerId: ION });
  for (const path of ['session', 'refresh']) answerWith(`/auth/worker/${path}`, status, body);
  const { session } = await startApplication();
  const standing = { isAuthenticated: true, isLoading: false, needsReLogin: false, workerId: ION };
  expect(session()).toMatchObject(standing);
  expect(await session().refreshSession()).toBe(false);
  expect(session()).toMatchObject(standing);

  const { sessionToken } = session();
  backend().controls.liftFault();
  // The test itself asks for nothing here: the application has to repeat the refused request on
  // its own within this minute.
  await phone.time.advance(60_000);
  await until(() => expect(session().sessionToken).not.toBe(sessionToken));
  expect(session()).toMatchObject({ ...standing, authValidationStatus: 'verified_online' });
});

describe('a sign-in', () => {
  // A known code gets a text of its own, an unknown one is shown as it came and serves as the code
  // too, and a missing one becomes unknown. Success without a token is still a failure.
  test.each([
    [{ success: false, error: 'token_expired' }, 'token_expired', 'Linkul de acces a expirat. Cere unul nou.'],
    [{ success: false, error: 'Firma e închisă' }, 'Firma e închisă', 'Firma e închisă'],
    [{ success: false }, 'unknown', 'Eroare la autentificare'],
    ['no JSON', 'invalid_response', 'Serverul a returnat un răspuns invalid. Încearcă din nou.'],
    [{ success: true }, 'invalid_session_token', 'Serverul nu a furnizat un token de sesiune valid.'],
  ])('answered with %j leaves the present session alone', async (body, errorCode, error) => {
    const app = await withSessionOf(ION);
    const before = app.session();
    const answer = holdAnswer('/auth/worker/login', 200, body);
    // One held answer serves both calls. Had the second sent a request of its own, it would have
    // reached the backend instead and got another result.
    const results = Promise.all([app.session().loginWithToken('link'), app.session().loginWithToken('link')]);
    await answer.isAwaited;
    answer.release();
    expect(await results).toEqual([
      { success: false, error, errorCode },
      { success: false, error, errorCode },
    ]);
    expect(app.session()).toEqual(before);
  });

  test.each([
    ['secureStore', 'session_generation'],
    ['secureStore', 'session_change'],
    ['secureStore', 'auth_user'],
    ['keyValue', '@auth_session_version_gate'],
  ] as const)('does not burn its link when the phone fails to write (%s, %s)', async (store, matching) => {
    const app = await withSessionOf(ION);
    const link = backend().controls.createSignInLink({ workerId: ANDREI });
    phone.storage.setFaults([{ store, operation: 'write', matching, effect: 'fail' }]);
    const signInAgain = () => app.session().loginWithToken(link, { takesOver: true });
    const first = await signInAgain();
    // Either outcome is allowed, depending on which write fails, but no mixture: a success belongs
    // to Andrei, and a failure leaves Ion where he was.
    expect(app.session().workerId).toBe(first.success ? ANDREI : ION);
    phone.storage.setFaults([]);
    // The link has to work a second time, since the failure lay with the phone.
    if (!first.success) expect(await signInAgain()).toMatchObject({ success: true });
    phone.network.disconnect();
    // Shows that worker and user were stored together, without the server filling a gap.
    expect((await startApplication()).session()).toMatchObject({ workerId: ANDREI, user: { id: ANDREI } });
  });

  test('whose answer got lost is repeated by the same link', async () => {
    const { session } = await startApplication();
    const link = backend().controls.createSignInLink({ workerId: ION });
    backend().controls.addFault({ target: '/auth/worker/login', times: 1, fault: { do: 'drop' } });
    expect(await session().loginWithToken(link)).toMatchObject({ success: false });
    expect(await session().loginWithToken(link)).toMatchObject({ success: true });
    // The token from the repeated sign-in has to be one that the server accepts.
    expect(await session().refreshSession()).toBe(true);
  });

  test.each([
    ['a backend that keeps such a link unused', true],
    ['a backend that exchanges whatever it is given', false],
  ])("by a colleague's link waits for the signed-in worker's word (%s)", async (_, isKept) => {
    const send = http.request;
    const request = jest.spyOn(http, 'request').mockImplementation((sent) => {
      // Dropping onlyForWorkerId from the body plays a backend that does not know this condition
      // and exchanges the link regardless.
      const { onlyForWorkerId, ...body } = JSON.parse(String(sent.body ?? '{}'));
      return send(isKept || !onlyForWorkerId ? sent : { ...sent, body: JSON.stringify(body) });
    });
    await withSessionOf(ION);
    const link = backend().controls.createSignInLink({ workerId: ANDREI });
    const isUsed = () => backend().change((db) => db.all('signInLinks').at(-1)!.usedAt !== null);

    // The link may itself have started the application, which does not know yet who is signed in.
    const session = createAuthStore().useAuthStore.getState;
    const asked = { success: false, errorCode: 'other_worker_signed_in' };
    const names = { signedIn: 'Ion Popescu', invited: 'Andrei Dumitru' };
    // This store has not loaded the stored session yet, so Ion's name cannot come from its state
    // and has to be found on the phone.
    expect(await session().loginWithToken(link)).toMatchObject({ ...asked, otherWorker: names });
    // The second kind of backend has used up the link by now. The question must be asked all the
    // same, and the later consent must succeed with this very link.
    expect(isUsed()).toBe(!isKept);
    await session().loadStoredAuth();
    // The exchange must not have cost Ion his session: it is restored, and the server confirms it.
    expect(session()).toMatchObject({ workerId: ION, authValidationStatus: 'verified_online' });

    expect(await session().loginWithToken(link)).toMatchObject(asked);
    expect(await session().loginWithToken(link, { takesOver: true })).toMatchObject({ success: true });
    expect(session()).toMatchObject({ workerId: ANDREI, user: { id: ANDREI } });
    request.mockRestore();
  });

  test('of another firm names both firms: the names may be the same', async () => {
    await withSessionOf(ION);
    const namesake = backend().change((db) => {
      // Id and creation time are left out of both copies, so that the database gives the firm and
      // the worker their own. What remains is a worker of the same name in another firm.
      const { _id, _creationTime, ...firm } = db.get('companies', COMPANY)!;
      const { _id: ion, _creationTime: at, ...worker } = db.get('workers', ION)!;
      const companyId = db.insert('companies', { ...firm, name: 'Zidarii Pricepuți SRL' })._id;
      return db.insert('workers', { ...worker, companyId })._id;
    });
    const link = backend().controls.createSignInLink({ workerId: namesake });
    const { otherWorker } = await createAuthStore().useAuthStore.getState().loginWithToken(link);
    // The firm is added to both names here, while two workers of one firm are told apart by name
    // alone, as in the test before.
    expect(otherWorker).toMatchObject({
      signedIn: 'Ion Popescu (Casa Temeinică SRL)',
      invited: 'Ion Popescu (Zidarii Pricepuți SRL)',
    });
  });

  test('of two workers at once leaves one of them whole', async () => {
    const app = await startApplication();
    const link = (workerId: string) => backend().controls.createSignInLink({ workerId });
    const takesOver = { takesOver: true };
    // Neither call waits for the other, and which one wins is left open. What counts is that
    // worker, user, token and number belong to the same sign-in, in memory and after a restart.
    await Promise.all([
      app.session().loginWithToken(link(ION), takesOver),
      app.session().loginWithToken(link(ANDREI), takesOver),
    ]);
    const { workerId, user, sessionToken, sessionGeneration } = app.session();
    expect(user?.id).toBe(workerId);
    phone.network.disconnect();
    const next = (await startApplication()).session();
    expect(next).toMatchObject({ workerId, sessionToken, sessionGeneration, user: { id: workerId } });
    // Both sign-ins went through, one after the other, and each took a number.
    expect(sessionGeneration).toBe(2);
  });

  test('keeps its number, and gives the next one, when the phone has forgotten the count', async () => {
    await withSessionOf(ION);
    await withSessionOf(ANDREI);
    await secureStore.deleteItem('session_generation');
    const { session } = await startApplication();
    // The number is stored with the session as well, so the lost count can be taken up from there:
    // 2 stays 2, and the next sign-in gets 3. Starting over at 1 would give two sessions the same
    // number.
    expect(session().sessionGeneration).toBe(2);
    expect((await withSessionOf(ION)).session().sessionGeneration).toBe(3);
  });

  // With nothing parked, the sign-in starts the synchronisation once. With two changes parked,
  // they are restored first and then sent by forceSync, and the usual start is left out, as it
  // would synchronise a second time.
  test.each([
    [0, ['sync after the sign-in']],
    [2, ['restore', 'sync now']],
  ])('synchronises once, with %i changes parked under an earlier session', async (parked, expected) => {
    const app = await startApplication();
    const steps: string[] = [];
    const note = (step: string) => async () => steps.push(step);
    app.partners.replace({
      offlineSyncService: {
        getExpiredTokenQueueCount: async () => parked,
        processExpiredTokenQueue: note('restore'),
        forceSync: note('sync now'),
        startAndForceSync: note('sync after the sign-in'),
        getPreservedWorkerBreakdown: async () => ({ hasForeignWorkerRows: false }),
      } as never,
    });
    await signIn(app, ION);
    expect(steps).toEqual(expected);
  });

  test('with an office account goes through a link of its own', async () => {
    const app = await startApplication();
    const email = 'ion@casa-temeinica.example';
    const password = backend().controls.resetOfficePassword({ workerId: ION, email });
    await expect(app.session().login(email, 'wrong')).rejects.toThrow('Credențiale invalide');
    await app.session().login(email, password);
    expect(app.session().workerId).toBe(ION);
    // The body claims success and brings a token, but the status and the error say otherwise. The
    // refusal has to win, with a text that the worker can read.
    answerWith('/auth/worker/review-login', 429, { success: true, token: 'x', error: 'rate_limited' });
    await expect(app.session().login(email, password)).rejects.toThrow(
      'Prea multe încercări. Încearcă din nou peste câteva minute.',
    );
  });
});

test('a session that could not be deleted is void at the next start, and gone at the one after', async () => {
  const app = await withSessionOf(ION);
  // Removing a key counts as a write for this fault, so the sign-out cannot get rid of the token.
  phone.storage.setFaults([{ store: 'secureStore', operation: 'write', matching: 'session_token', effect: 'fail' }]);
  await app.session().logout();
  expect(app.session().isAuthenticated).toBe(false);
  // Makes sure that the deletion has really failed; otherwise the rest would prove nothing.
  expect(await secureStore.getItem('session_token')).not.toBeNull();
  // The token is still in the store, but this process must not use it any more.
  expect(await app.session().refreshSession()).toBe(false);
  expect((await startApplication()).session()).toMatchObject({ isAuthenticated: false, isLoading: false });
  phone.storage.setFaults([]);
  // Writing works again, so this start can finish the deletion. The check of the keys afterwards
  // shows that it did.
  expect((await startApplication()).session().isAuthenticated).toBe(false);
  expect(secureKeys().sort()).toEqual(['left_sessions', 'session_generation']);
});

test('what earlier versions stored as the server told it breaks no screen at a start without a network', async () => {
  await withSessionOf(ION);
  const stored = JSON.parse((await readStoredCredentials()).auth_user!);
  // A name that is an object and a number for a phone would fail wherever a screen expects text.
  await storeCredentials({ auth_user: JSON.stringify({ ...stored, name: { first: 'Ion' }, phone: 7 }) });
  phone.network.disconnect();
  const { user } = (await startApplication()).session();
  // The unusable name is replaced by a general word and the unusable phone is dropped, while the
  // other fields stay as stored.
  expect(user).toEqual({ ...stored, name: 'Muncitor', phone: undefined });
});

// A user that cannot be read voids the session, but a missing worker_id is made good from the
// user.
test.each([
  ['a list as user', 'auth_user', '[]', null],
  ['a user that cannot be read', 'auth_user', '{', null],
  ['only the user naming the worker', 'worker_id', null, ION],
  ['blanks for a token', 'session_token', '  ', null],
])('a stored session with %s', async (_case, key, text, expected) => {
  await withSessionOf(ION);
  phone.network.disconnect();
  // A null in the table stands for a key that is missing, not for a stored text.
  if (text === null) await secureStore.deleteItem(key);
  else await secureStore.setItem(key, text);
  expect((await startApplication()).session()).toMatchObject({ isLoading: false, workerId: expected });
  // The start brings the store in line: worker_id is written again where the user named him and
  // removed where the user was unreadable. With a blank token it is left as it was.
  expect(await secureStore.getItem('worker_id')).toBe(key === 'session_token' ? ION : expected);
});

test.each<[string, boolean, object]>([
  ['signs its worker in once the server has named him', true, { isAuthenticated: true, workerId: ION }],
  [
    'asks for a new sign-in where nobody says whose it is',
    false,
    { isAuthenticated: false, sessionToken: null, needsReLogin: true },
  ],
])('a stored session that names no worker %s', async (_case, isOnline, expected) => {
  await withSessionOf(ION);
  // Only workerId is taken out; the other fields of the user stay, and none of them may be used in
  // its place.
  const { workerId, ...nameless } = JSON.parse((await readStoredCredentials()).auth_user!);
  await storeCredentials({ auth_user: JSON.stringify(nameless), worker_id: null });
  if (!isOnline) phone.network.disconnect();
  // Online the restore names the worker, and he is stored again. Offline nobody can, so the
  // session is given up and a new sign-in is asked for.
  expect((await startApplication()).session()).toMatchObject({ isLoading: false, ...expected });
  expect((await readStoredCredentials()).worker_id).toBe(isOnline ? workerId : null);
});

describe('an expiry', () => {
  beforeEach(() => {
    jest.spyOn(console, 'log').mockImplementation();
  });

  // Shared by the cases below, so each of them empties it before it begins.
  const warnings: number[] = [];

  async function expiringIn(days: number) {
    const app = await withSessionOf(ION);
    app.partners.replace({
      workerNotifications: {
        resetBadgeCount: () => undefined,
        scheduleTokenExpiryWarning: (left) => warnings.push(left),
      },
    });
    // The moment is fixed here, and every later renewal gets the same one. The expiry therefore
    // stays as far away as the case wants, even after checkTokenExpiry has renewed the session.
    answerWith('/auth/worker/refresh', 200, { success: true, expiresAt: clock.now() + days * DAY });
    await app.session().refreshSession();
    // Counted after the refresh that set the expiry, so that the test can subtract it.
    return { app, refreshes: requestsTo('POST /auth/worker/refresh') };
  }

  // At 7.5 days nothing happens, at 6.5 the session is renewed without a warning. At 4.6 the days
  // are rounded up and the worker is warned of 5; offline, no renewal reaches the server. At 0.2
  // he is warned of 1 and the session is renewed. Once it is over, there is neither.
  test.each([
    [7.5, true, [], 0],
    [6.5, true, [], 1],
    [4.6, false, [5], 0],
    [0.2, true, [1], 1],
    [-1, true, [], 0],
  ])('%d days away (online: %s)', async (days, isOnline, expected, renewals) => {
    warnings.length = 0;
    const { app, refreshes } = await expiringIn(days);
    if (!isOnline) phone.network.disconnect();
    await app.session().checkTokenExpiry();
    expect(requestsTo('POST /auth/worker/refresh') - refreshes).toBe(renewals);
    // Asked a second time so that a repeated warning would show: the list must still hold at most
    // one.
    await app.session().checkTokenExpiry();
    expect(warnings).toEqual(expected);
    expect(app.session().isTokenExpired()).toBe(days < 0);
  });
});

test('a start and every return to the application renew the session', async () => {
  await withSessionOf(ION);
  // Set up before the start, so that a request sent right away is not missed.
  const renewedAtStart = askedAgain('POST /auth/worker/refresh');
  const { start, useAuthStore } = createAuthStore();
  await start();
  await renewedAtStart;
  // A return while that renewal is still under way would share it.
  await useAuthStore.getState().refreshSession();
  const renewed = askedAgain('POST /auth/worker/refresh');
  // Coming back needs a state to come back from, so the application is sent to the background
  // first.
  phone.application.setState('background');
  phone.application.setState('active');
  await renewed;
});
