import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { keyValue } from '#platform/keyValue';
import { secureStore } from '#platform/secureStore';
import { consentWithdrawalService } from '@/services/workerSession/consentWithdrawalService';
import { fetchWorkerNotice } from '@/services/workerSession/workerNoticeClient';
import { timers } from '@/utils/time';
import {
  ANDREI,
  type Application,
  askedAgain,
  COMPANY,
  ION,
  openTexts,
  signIn,
  startApplication,
  withBackend,
} from './testing';

const backend = withBackend();
const SESSION_CHANGED = 'Sesiunea s-a schimbat. Redeschide documentul sau autentifică-te din nou.';

/**
 * Reads the backend's own table, past the application; undefined means that the worker has no
 * record there.
 */
const serverConsent = (workerId: string) =>
  backend().change((db) => db.first('consents', (one) => one.workerId === workerId)?.state);

const useNotice = (usesWorkerNotice: boolean) =>
  backend().change((db) => void db.patch('companies', COMPANY, { usesWorkerNotice }));

/**
 * The default status of 200 lets a refusal arrive inside a successful HTTP reply, as
 * 'invalid_session' does in the tests below.
 */
const answerTo = (path: string, body: object, status = 200) =>
  backend().controls.addFault({ target: `/consent/worker/${path}`, fault: { do: 'answer', status, body } });

/**
 * Needs a connected phone, because an acceptance is refused without the server. The check inside
 * makes sure that a later refusal really has something to end.
 */
async function acceptedBy(workerId: string): Promise<Application> {
  const app = await startApplication();
  await signIn(app, workerId);
  await app.session().setTrackingConsent(true, '1.0');
  expect(app.session().trackingConsentAccepted).toBe(true);
  return app;
}

/**
 * Stands for a restart: nobody signs in, so the new application knows only what the phone stored
 * and, with a network, what the server answers.
 */
async function nextStart(): Promise<Application> {
  const app = await startApplication();
  await app.session().loadTrackingConsent();
  return app;
}

/**
 * Reads as answered and accepted: [true, true] is an acceptance, [true, false] a decline, [false,
 * null] an open question, and [null, null] a choice not yet loaded for this worker.
 */
const choiceOf = ({ session }: Application) => [session().hasTrackingConsent, session().trackingConsentAccepted];

// Some tests switch the notice on and most leave consents behind; either would change what the
// server answers in the next test.
beforeEach(() => {
  useNotice(false);
  backend().change((db) => {
    for (const { _id } of db.all('consents')) db.remove('consents', _id);
  });
});

test('an acceptance of which the server tells again stays as it was made: the native core would take a new one for news', async () => {
  await acceptedBy(ION);
  const made = await keyValue.getItem('@tracking_consent');
  // With the clock moved on, a record made anew with the current time would differ from the stored
  // text.
  await phone.time.advance(60_000);
  expect(choiceOf(await nextStart())).toEqual([true, true]);
  // Matching any string first rules out the empty case, in which null before and null after would
  // also be equal.
  expect([made, await keyValue.getItem('@tracking_consent')]).toEqual([expect.any(String), made]);
});

describe('a refusal made without network', () => {
  const refusals = {
    decline: (app: Application) => app.session().setTrackingConsent(false, '1.0'),
    withdraw: (app: Application) => app.session().clearTrackingConsent(),
  };

  // A decline is an answer and a withdrawal reopens the question, so the same loss of the
  // acceptance shows as two different pairs and as two states on the server.
  test.each([
    ['decline', [true, false], 'declined'],
    ['withdraw', [false, null], 'withdrawn'],
  ] as const)(
    '(%s) stands against the older acceptance of the server, which then learns of it',
    async (how, choice, known) => {
      const app = await acceptedBy(ION);
      phone.network.disconnect();
      await refusals[how](app);
      expect(choiceOf(app)).toEqual(choice);
      expect(openTexts()).not.toContain(app.session().sessionToken);

      phone.network.connect();
      // The server may still hold the older acceptance at this start, so the refusal has to win
      // before the flush as well as after it.
      expect(choiceOf(await nextStart())).toEqual(choice);
      await consentWithdrawalService.flushPending();
      expect(serverConsent(ION)).toBe(known);
      expect(choiceOf(await nextStart())).toEqual(choice);
    },
  );

  test.each(['decline', 'withdraw'] as const)('(%s) also stands when others used the phone meanwhile', async (how) => {
    const app = await acceptedBy(ION);
    phone.network.disconnect();
    await refusals[how](app);
    await app.session().logout();

    phone.network.connect();
    // Andrei's acceptance is made on the same phone, and neither his choice nor his session may
    // wipe out or take over what Ion refused.
    expect(choiceOf(await acceptedBy(ANDREI))).toEqual([true, true]);
    const again = await startApplication();
    await signIn(again, ION);
    await again.session().loadTrackingConsent();
    expect(again.session().trackingConsentAccepted).not.toBe(true);
    // The first flush names Ion and carries his new token, the second goes without either. A
    // decline also ends as 'withdrawn' here, unlike in the test above, and Andrei's acceptance
    // must stay untouched.
    await consentWithdrawalService.flushPending(again.session().sessionToken, undefined, {
      companyId: COMPANY,
      workerId: ION,
    });
    await consentWithdrawalService.flushPending();
    expect([serverConsent(ION), serverConsent(ANDREI)]).toEqual(['withdrawn', 'accepted']);
  });

  test('gives way to a newer acceptance, which it does not revoke later', async () => {
    const app = await acceptedBy(ION);
    phone.network.disconnect();
    await app.session().clearTrackingConsent();
    phone.network.connect();
    await app.session().setTrackingConsent(true, '1.0');
    // An answer of true with 'accepted' still on the server shows that the withdrawal made offline
    // was not carried out after the newer choice.
    expect(await consentWithdrawalService.flushPending()).toBe(true);
    expect(serverConsent(ION)).toBe('accepted');
    expect(choiceOf(await nextStart())).toEqual([true, true]);
  });
});

test('a refusal that cannot be stored still stops the tracking, and is reported', async () => {
  const app = await acceptedBy(ION);
  const stopped: string[] = [];
  // The partners are replaced by recorders, so the test sees both that they are told and in which
  // order: recognition first, then the tracking.
  app.partners.replace({
    masterTrackingService: { destroy: () => stopped.push('tracking') },
    activityRecognitionService: { onTrackingConsentChanged: (accepted) => stopped.push(`recognition: ${accepted}`) },
  });
  phone.storage.setFaults([
    { store: 'keyValue', operation: 'write', matching: '@tracking_consent', times: 1, effect: 'full' },
  ]);
  // The caller learns of the failed write through the rejection, but the state in memory has
  // already changed to a decline.
  await expect(app.session().setTrackingConsent(false, '1.0')).rejects.toThrow('full');
  expect(choiceOf(app)).toEqual([true, false]);
  expect(stopped).toEqual(['recognition: false', 'tracking']);
  // Without a network the next start cannot learn of the refusal from the server. The check
  // accepts a decline as well as an open question, but no acceptance.
  phone.network.disconnect();
  expect((await nextStart()).session().trackingConsentAccepted).not.toBe(true);
});

describe.each([
  ['declined', (app: Application) => app.session().setTrackingConsent(false, '1.0')],
  ['withdrawn', (app: Application) => app.session().clearTrackingConsent()],
])('consent that is %s', (known, refuse) => {
  // Without a count the fault lasts until setFaults([]) lifts it; with 1 a single write fails and
  // the later ones succeed. No key is given, so the fault can hit any entry of the key-value
  // store.
  test.each([
    ['on a full disk', undefined],
    ['with one failed write', 1],
  ])('offline %s holds, and reaches storage and the server when it can', async (_, times) => {
    const app = await acceptedBy(ION);
    phone.network.disconnect();
    phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full', times }]);
    await expect(refuse(app)).rejects.toThrow('full');
    // The obstacles go one at a time: first nothing is mended, then the network returns while the
    // storage fault is still set, then the storage works. The middle step matters most, as the
    // server can then repeat its old acceptance to a phone that may have stored no refusal.
    for (const mend of [() => undefined, () => phone.network.connect(), () => phone.storage.setFaults([])]) {
      mend();
      await app.session().loadTrackingConsent();
      expect(app.session().trackingConsentAccepted).not.toBe(true);
    }
    await consentWithdrawalService.flushPending();
    await consentWithdrawalService.flushPending();
    expect(serverConsent(ION)).toBe(known);
    // Offline again, so the last start shows what has reached the phone's own storage.
    phone.network.disconnect();
    expect((await nextStart()).session().trackingConsentAccepted).not.toBe(true);
  });

  test('online on a disk that stays full is not taken back by the next process', async () => {
    const app = await acceptedBy(ION);
    phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full' }]);
    await expect(refuse(app)).rejects.toThrow('full');
    // The call has already rejected because of the disk, so nothing is left to await and the
    // server is polled until the refusal arrives.
    await until(() => expect(serverConsent(ION)).toBe(known));
    phone.storage.setFaults([]);
    // The phone stored nothing while the disk was full, but this start is online and can hear of
    // the refusal from the server.
    expect((await nextStart()).session().trackingConsentAccepted).not.toBe(true);
  });

  test('and not stored gives way to a newer acceptance', async () => {
    const app = await acceptedBy(ION);
    phone.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full' }]);
    await expect(refuse(app)).rejects.toThrow('full');
    phone.storage.setFaults([]);
    // The acceptance is made in the same process that failed to store the refusal. Loading
    // afterwards shows that the refusal does not come back from memory.
    await app.session().setTrackingConsent(true, '1.0');
    await app.session().loadTrackingConsent();
    expect([app.session().trackingConsentAccepted, serverConsent(ION)]).toEqual([true, 'accepted']);
  });
});

test('a withdrawal that nobody answered revokes nothing that its worker accepts afterwards', async () => {
  const app = await acceptedBy(ION);
  const name = 'consent:withdrawWorkerTrackingConsent';
  // Counts the withdrawals in the backend's journal, which tells a withdrawal sent twice from one
  // sent once even where the final state is the same.
  const asked = () =>
    backend()
      .controls.readJournal()
      .filter((entry) => entry.name === name);
  const before = asked().length;
  backend().controls.addFault({ target: name, fault: { do: 'drop', lost: 'request' } });
  // Must be in place before the flush starts, or the timer that the flush sets would not be
  // recorded.
  const limits = jest.spyOn(timers, 'setTimeout');
  await app.session().clearTrackingConsent();
  const sent = consentWithdrawalService.flushPending();
  await until(() => expect(asked()).toHaveLength(before + 1));
  // Nobody waits the 15 seconds: the callback of the timer set with 15_000 ms is called by hand,
  // which ends the unanswered request and makes the flush answer false.
  limits.mock.calls.find(([, limitMs]) => limitMs === 15_000)![0]();
  expect(await sent).toBe(false);

  backend().controls.liftFault();
  await app.session().setTrackingConsent(true, '1.0');
  expect(await consentWithdrawalService.flushPending()).toBe(true);
  // One more call than before, not two: after the new acceptance the unanswered withdrawal is not
  // sent again.
  expect([asked().length, serverConsent(ION)]).toEqual([before + 1, 'accepted']);
});

test('a choice that is still being sent does not become the choice of the next worker', async () => {
  const app = await acceptedBy(ION);
  const held = backend().controls.addFault({ target: '/consent/worker/accept', fault: { do: 'hold' } });
  // The expectation is attached now and awaited later, because the promise may reject during the
  // next sign-in and would otherwise have no handler.
  const late = expect(app.session().setTrackingConsent(true, '1.0')).rejects.toThrow(SESSION_CHANGED);
  await signIn(app, ANDREI);
  backend().controls.liftFault({ id: held });
  await late;
  expect(choiceOf(app)).toEqual([null, null]);
  await app.session().loadTrackingConsent();
  // The entry may be missing or belong to Ion; it only must not name Andrei, who has chosen
  // nothing.
  expect(JSON.parse((await keyValue.getItem('@tracking_consent')) ?? '{}').owner?.workerId).not.toBe(ANDREI);
});

test('an old decline without owner stays with the worker who is replaced', async () => {
  const app = await startApplication();
  await signIn(app, ION);
  await keyValue.setItem('@tracking_consent', JSON.stringify({ accepted: false, timestamp: 1, version: '1.0' }));
  // The first write of the entry fails, so the sign-in has to get the owner into the record in
  // spite of that.
  phone.storage.setFaults([
    { store: 'keyValue', operation: 'write', matching: '@tracking_consent', times: 1, effect: 'fail' },
  ]);
  await signIn(app, ANDREI);
  // The record named nobody, so it goes to the worker who is leaving. Without an owner, Ion's
  // decline could be read as Andrei's.
  expect(JSON.parse((await keyValue.getItem('@tracking_consent'))!).owner).toEqual({
    companyId: COMPANY,
    workerId: ION,
  });
});

describe('what the server says when the consent is loaded', () => {
  // Writes the entry directly, past the store. With null as the owner the field is left out
  // altogether, which gives a record of the old form.
  const local = (accepted: boolean, owner: object | null = { companyId: COMPANY, workerId: ION }) =>
    keyValue.setItem(
      '@tracking_consent',
      JSON.stringify({ accepted, timestamp: 1, version: '1.0', ...(owner && { owner }) }),
    );
  // The flag is the text 'true' on purpose: the check at the end expects false, so only a real
  // boolean may allow sensing.
  const notice = (state: string) => ({ state, noticeId: 'n1', sensingAllowed: 'true' });

  // Each row gives the record on the phone, the answer of the server and the resulting pair. A
  // notice to acknowledge reopens a decline but leaves an acceptance alone, while requiresConsent
  // without a notice reopens even an acceptance. With an empty answer the phone's record decides,
  // and without an owner only a decline is believed.
  test.each<[string, () => Promise<void>, object, unknown[]]>([
    [
      'nothing new about a decline before the notice',
      () => local(false),
      { requiresConsent: true, notice: notice('not_published') },
      [true, false],
    ],
    [
      'a notice to acknowledge',
      () => local(false),
      { requiresConsent: true, notice: notice('needs_acknowledgment') },
      [false, null],
    ],
    [
      'a notice to acknowledge, to somebody who accepted',
      () => local(true),
      { requiresConsent: true, notice: notice('needs_acknowledgment') },
      [true, true],
    ],
    ['a new question to somebody who accepted', () => local(true), { requiresConsent: true }, [false, null]],
    [
      'an acceptance made elsewhere',
      () => local(false),
      { hasConsent: true, trackingAccepted: true, consentVersion: ' ' },
      [true, true],
    ],
    [
      'a choice that is no acceptance',
      async () => undefined,
      { hasConsent: true, trackingAccepted: 'true' },
      [true, false],
    ],
    [
      "nothing, beside another worker's record",
      () => local(true, { companyId: COMPANY, workerId: ANDREI }),
      {},
      [false, null],
    ],
    ['nothing, beside an old decline without owner', () => local(false, null), {}, [true, false]],
    ['nothing, beside an old acceptance without owner', () => local(true, null), {}, [false, null]],
  ])('%s', async (_case, store, answer, expected) => {
    const app = await startApplication();
    await signIn(app, ION);
    // Stored after the sign-in, because a sign-in can itself rewrite a record that has no owner.
    await store();
    backend().controls.addFault({ target: '/consent/worker/check', fault: { do: 'answer', body: answer } });
    await app.session().loadTrackingConsent();
    expect(choiceOf(app)).toEqual(expected);
    if ('notice' in answer) expect(app.session().workerNotice).toMatchObject({ noticeId: 'n1', sensingAllowed: false });
  });

  test('goes over no record that cannot be read', async () => {
    const app = await acceptedBy(ION);
    phone.network.disconnect();
    await app.session().setTrackingConsent(false, '1.0');
    phone.network.connect();
    // The server still has the acceptance while the decline on the phone cannot be read. Were the
    // entry overwritten at this point, the decline would be missing from the start that follows
    // the repair.
    phone.storage.setFaults([{ store: 'keyValue', operation: 'read', matching: '@tracking_consent', effect: 'fail' }]);
    expect((await nextStart()).session().trackingConsentAccepted).not.toBe(true);
    phone.storage.setFaults([]);
    expect(choiceOf(await nextStart())).toEqual([true, false]);
  });

  test('a notice that cannot be opened keeps nobody from his shift, and is asked for again', async () => {
    useNotice(true);
    await acceptedBy(ION);
    expect((await nextStart()).session().workerNotice?.state).toBe('needs_acknowledgment');
    phone.network.disconnect();
    const app = await nextStart();
    // Work needs an answered question and no notice waiting for acknowledgment; whether tracking
    // was accepted plays no part.
    const mayWork = () => choiceOf(app)[0] === true && app.session().workerNotice?.state !== 'needs_acknowledgment';
    expect(mayWork()).toBe(false);
    // Records a decline, so the shift can begin without tracking. Once the phone is online, the
    // next start finds the notice waiting and the question open again.
    await app.session().continueWithoutPublishedNotice();
    await app.session().loadTrackingConsent();
    expect(mayWork()).toBe(true);
    expect(app.session().trackingConsentAccepted).toBe(false);
    phone.network.connect();
    const online = await nextStart();
    expect(online.session().workerNotice?.state).toBe('needs_acknowledgment');
    expect(choiceOf(online)).toEqual([false, null]);
  });

  test('a decline before the notice is kept from the server, and from its older acceptance', async () => {
    const app = await acceptedBy(ION);
    await app.session().continueWithoutPublishedNotice();
    expect(choiceOf(await nextStart())).toEqual([true, false]);
    // Unlike an ordinary decline, this one is not sent. The server keeps 'accepted', and that
    // older acceptance does not override the phone either.
    expect(serverConsent(ION)).toBe('accepted');
  });
});

// The columns are the case, the disturbance, the message for the worker and whether he must sign
// in again. Only an ended session asks for that: the word 'invalid_session' alone is not enough
// while the backend still honours the session.
test.each<[string, () => unknown, string, boolean]>([
  [
    'under a session that has ended',
    () => backend().controls.expireSession({ workerId: ION }),
    'Sesiunea a expirat. Deschide din nou linkul primit prin SMS.',
    true,
  ],
  [
    'refused under a session that stands',
    () => answerTo('accept', { success: false, error: 'invalid_session' }),
    'Nu s-a putut porni Orvanta. Încearcă din nou peste câteva minute.',
    false,
  ],
  [
    'on which the server fails',
    () => answerTo('accept', {}, 500),
    'Nu s-a putut porni Orvanta. Încearcă din nou peste câteva minute.',
    false,
  ],
  [
    'without a network',
    () => phone.network.disconnect(),
    'Ai nevoie de internet ca să pornești Orvanta. Încearcă din nou când ai semnal.',
    false,
  ],
])('an acceptance %s stores nothing', async (_case, fail, message, needsReLogin) => {
  const app = await startApplication();
  await signIn(app, ION);
  // Comes after the sign-in, which needs a working server itself.
  fail();
  await expect(app.session().setTrackingConsent(true, '1.0')).rejects.toThrow(message);
  expect(app.session()).toMatchObject({ hasTrackingConsent: null, needsReLogin });
  expect(await keyValue.getItem('@tracking_consent')).toBeNull();
});

test('a choice counts also when the token is renewed while it is sent', async () => {
  const app = await startApplication();
  await signIn(app, ION);
  const held = backend().controls.addFault({ target: '/consent/worker/accept', fault: { do: 'hold' } });
  // Set up before the choice is made, so that the token is renewed only when the request is
  // already under way.
  const sent = askedAgain('POST /consent/worker/accept');
  const choosing = app.session().setTrackingConsent(true, '1.0');
  await sent;
  backend().controls.rotateToken({ workerId: ION });
  // A new token for the same worker is no change of owner, so the held choice still counts, in
  // contrast to the one overtaken by Andrei's sign-in.
  expect(await app.session().refreshSession()).toBe(true);
  backend().controls.liftFault({ id: held });
  await choosing;
  expect(choiceOf(app)).toEqual([true, true]);
});

test('a refused question about the consent asks for a new sign-in only where the session has ended', async () => {
  const app = await acceptedBy(ION);
  answerTo('check', { reason: 'invalid_session' });
  // The consent check reports an invalid session and the refresh fails once, so nothing proves
  // that the session has ended. The acceptance and the sign-in therefore stay until expireSession
  // really ends it.
  backend().controls.addFault({ target: '/auth/worker/refresh', fault: { do: 'fail' }, times: 1 });
  await app.session().loadTrackingConsent();
  expect([app.session().needsReLogin, ...choiceOf(app)]).toEqual([false, true, true]);
  backend().controls.expireSession({ workerId: ION });
  await app.session().loadTrackingConsent();
  expect([app.session().needsReLogin, ...choiceOf(app)]).toEqual([true, false, null]);
});

test("the firm's notice is acknowledged without the phone by those who do not use the application", async () => {
  useNotice(true);
  const app = await startApplication();
  const sessionToken = await signIn(app, ION);
  const { notice } = await fetchWorkerNotice(sessionToken);
  const acknowledgment = { ...notice!, choice: 'no_app', phoneAccessConsent: true, signatureSvg: '<svg/>' } as const;
  // The hash ties the acknowledgment to the text that was shown; with another hash it is rejected
  // and the valid one can still follow.
  await expect(
    app.session().acknowledgeWorkerNotice({ ...acknowledgment, textSha256: 'of another text' }),
  ).rejects.toMatchObject({ code: 'notice_text_mismatch' });
  expect(await app.session().acknowledgeWorkerNotice(acknowledgment)).toMatchObject({ state: 'acknowledged' });
  // Choosing 'no_app' acknowledges the notice and declines tracking at once, on the phone and on
  // the server.
  expect(choiceOf(app)).toEqual([true, false]);
  expect(serverConsent(ION)).toBe('declined');
  phone.network.disconnect();
  expect((await nextStart()).session().workerNotice).toMatchObject({ state: 'acknowledged', choice: 'no_app' });
});

test('withdrawals keep their tokens in the secure store', async () => {
  const app = await acceptedBy(ION);
  phone.network.disconnect();
  await app.session().clearTrackingConsent();
  const [{ id }] = JSON.parse((await keyValue.getItem('@consent_withdrawal_pending_v2'))!).entries;
  // The open entry leads to the token only through its id: the key is the prefix followed by the
  // id without hyphens, so 'a-b' would give 'consent_withdrawal_ab'.
  expect(await secureStore.getItem(`consent_withdrawal_${id.replaceAll('-', '')}`)).toBe(app.session().sessionToken);
});
