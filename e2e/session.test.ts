/*
 * Follows workers from a sign-in link or a password through notice, consent, permissions and guide
 * to the home page, and checks that they stay signed in after restarts, without a network and with
 * a failing server. The tests share one phone, except the last group, which has its own. Tests
 * that use the firm's notice switch it on before signing in, because a hook switches it off ahead
 * of each test. Faults and network changes are set from the office and control side, while the
 * screen is read as the worker would read it.
 */
import { signInLink } from '@simulator/start';
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, andrei, vasile, mihai } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { part, button } = phone;

const shown = (words: string) => phone.page.getByText(words).first().waitFor();
const hasArrived = () => phone.page.getByTestId('home-ready-anchor').waitFor();

/** The firm either has a notice of its own, or leaves the choice to the plain form. */
const useNotice = (usesWorkerNotice: boolean) =>
  phone.simulator.backend.change((db) => db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice }));

/**
 * A negative life makes a link that has already expired; left out, the choice is the office's.
 */
const newLink = (workerId: string, livesMs?: number) =>
  signInLink(phone.office.createSignInLink({ workerId, livesMs }));

async function restart(): Promise<void> {
  await phone.kill();
  await phone.open();
}

/** The next worker takes the phone, whoever had it before. */
async function signInAnew(workerId: string): Promise<void> {
  await phone.kill();
  await phone.signIn(workerId);
}

/** The notice is longer once he has chosen: its end may then lie below what he signs. */
async function readToEnd(): Promise<void> {
  // The hint disappears once the end has been reached, so its absence is the sign that the notice
  // counts as read. It is scrolled to first because it may lie outside the screen.
  const request = phone.page.getByText('Butonul se activează după ce citești până la capăt.');
  await request.scrollIntoViewIfNeeded();
  await request.waitFor({ state: 'hidden' });
}

async function signWithFinger(): Promise<void> {
  const { mouse } = phone.page;
  const pad = part('firm-notice-signature');
  // Hovering brings the pad into view and waits until it stands still. The mouse below works with
  // raw coordinates, which would miss a pad that was measured earlier.
  await pad.hover();
  const { x, y, width, height } = (await pad.boundingBox())!;
  await mouse.move(x + 20, y + height / 2);
  await mouse.down();
  for (let step = 0; step <= 10; step += 1) {
    // Draws a zigzag of eleven points. On a pad 240 wide and 100 high, x goes from 20 to 220 in
    // steps of 20, while y changes between 70 on even steps and 30 on odd ones.
    await mouse.move(x + 20 + ((width - 40) * step) / 10, y + height * (step % 2 ? 0.3 : 0.7));
  }
  await mouse.up();
}

beforeEach(() => useNotice(false));
// Runs after a failed test as well, so one that stopped while offline does not leave the next
// without a network.
afterEach(() => phone.control.network.connect());

test('a link that does not work says what to do, and leads on', async () => {
  const used = phone.office.createSignInLink({ workerId: ion });
  const request = { method: 'POST', body: JSON.stringify({ token: used }) };
  // Spends the token outside the phone, and makes sure that it worked, so that the phone meets a
  // link that is really used.
  expect((await fetch(`${phone.simulator.address}/auth/worker/login`, request)).ok).toBe(true);

  // Used, expired and blank links each need their own hint; the last carries nothing but an
  // encoded space as its token.
  for (const [link, hint] of [
    [signInLink(used), 'Linkul a fost deja folosit. Cere un link nou de la administrator.'],
    [newLink(ion, -1), 'Linkul a expirat. Cere un link nou de la administrator.'],
    ['kestrane://invite/%20', 'Linkul e incomplet. Deschide din nou mesajul primit sau cere un link nou.'],
  ] as const) {
    await phone.openLink(link);
    await shown(hint);
  }
  await button('Mergi la conectare').click();
  await shown('Deschide linkul primit de la firmă. Intri fără parolă.');

  phone.control.network.disconnect();
  const link = newLink(ion);
  await phone.openLink(link);
  await shown('Nu s-a putut conecta la server. Verifică internetul și încearcă din nou.');
  phone.control.network.connect();
  // The attempt without a network must not have spent the link, as the same one has to work now.
  await button('Încearcă din nou').click();
  await part('tracking-consent-screen').waitFor();

  // Delivered twice, it is not refused as used.
  await Promise.all([phone.page.waitForURL(/token=/), phone.openLink(link)]);
  await phone.page.waitForURL(/tracking-consent/);

  // Some open the application by that message every morning.
  await phone.kill();
  await phone.pass(10 * MINUTE);
  await phone.openLink(link);
  // The link is long used by now, yet the phone still has his session and offers to go on with it
  // instead of refusing him.
  await button('Continuă ca Ion Popescu').click();
  await phone.page.waitForURL(/tracking-consent/);
});

test('a worker signs the notice, allows the phone what it needs, reads the guide and arrives, later without a network or a server that works', async () => {
  useNotice(true);
  await signInAnew(andrei);
  await readToEnd();
  await part('firm-notice-choice-work_phone').click();
  await signWithFinger();
  // Signing alone is not enough for a work phone: the agreement about the phone must be ticked
  // too, and the page says so.
  await shown('Bifează mai sus acordul');
  await part('firm-notice-phone-consent').click();
  await part('firm-notice-acknowledge').click();
  await part('permissions-screen').waitFor();
  // Looks at what the office received and not at the screen. The field is renamed because a module
  // may not bind a variable called arguments.
  const { name, arguments: sent } = phone.office.readJournal().findLast((entry) => /acknowledge/.test(entry.name))!;
  expect([name, sent]).toEqual([
    'POST /consent/worker/notice/acknowledge',
    expect.objectContaining({ choice: 'work_phone', phoneAccessConsent: true }),
  ]);

  await button('Activează: Locație').click();
  await shown('1 din 3 gata');
  await button('Activează: Funcționare în fundal').click();
  await shown('2 din 3 gata');
  // Two of the three steps are enough to go on.
  await button('Continuă').click();
  await shown('Pontajul merge singur');
  // Who has to press a button must not read that he need not.
  phone.simulator.backend.change((db) => db.patch('workers', andrei, { attendanceMode: 'manual' }));
  await shown('Ajungi la muncă — apasă butonul din Pontaj.');
  phone.simulator.backend.change((db) => db.patch('workers', andrei, { attendanceMode: 'scheduled_auto' }));
  await button('Am înțeles, începe').click();
  await hasArrived();

  phone.control.network.disconnect();
  await restart();
  await hasArrived();
  phone.control.network.connect();
  // The network is back but both session calls fail, which is another way to be left without an
  // answer than being offline.
  for (const name of ['session', 'refresh']) {
    phone.office.addFault({ target: `/auth/worker/${name}`, fault: { do: 'fail' } });
  }
  await restart();
  // Waits until the refresh has really been tried and has failed. Otherwise the home page could be
  // seen before the fault had any effect.
  await until(() => {
    const refresh = phone.office.readJournal().findLast(({ name }) => name === 'POST /auth/worker/refresh');
    expect(refresh?.outcome).toBe('fault: fail');
  });
  await hasArrived();
  phone.office.liftFault();
});

test('a notice that the firm replaces meanwhile is read and signed anew', async () => {
  useNotice(true);
  await signInAnew(ion);
  await readToEnd();
  await part('firm-notice-choice-no_app').click();
  await signWithFinger();
  phone.simulator.backend.change((db) => {
    // The new notice copies the last one without its id, so that it is stored as a row of its own
    // with the next version number.
    const { _id, ...notice } = db.all('notices').at(-1)!;
    db.insert('notices', {
      ...notice,
      title: 'Informare nouă',
      textSha256: 'f'.repeat(64),
      version: notice.version + 1,
    });
  });
  await part('firm-notice-acknowledge').scrollIntoViewIfNeeded();
  await part('firm-notice-acknowledge').click();
  await button('OK').click();
  await shown('Informare nouă');
  // A choice made for the old text must not carry over to the new one, and the button stays locked
  // until the worker has been through it again.
  expect(await part('firm-notice-choice-no_app').getAttribute('aria-checked')).toBe('false');
  expect(await part('firm-notice-acknowledge').isDisabled()).toBe(true);
});

test('a worker who agrees, but then refuses the phone its permissions, goes on with attendance by hand', async () => {
  const { permissions } = phone.control;
  permissions.answerRequestsWith('denied');
  permissions.set('locationForeground', 'undetermined');
  await signInAnew(ion);
  await part('consent-accept-btn').click();
  // Agreeing without ticking the box must be stopped with a message before consent is given
  // properly.
  await shown('Te rugăm să bifezi că ai înțeles înainte de a continua.');
  await button('OK').click();
  await phone.consent();
  await shown('Pentru Orvanta, avem nevoie de acces la locație. Poți activa din Setări.');
  await button('OK').click();

  // The office changes his token in the middle of the setup, and the steps that follow must still
  // go through.
  phone.office.rotateToken({ workerId: ion });
  await part('permissions-enable-all-btn').click();
  await shown('Mai are nevoie de atenție');
  // There is no way back from here, so the choice to record by hand is his way on.
  expect(await button('Înapoi').count()).toBe(0);
  await button('Prefer pontaj manual').click();
  await button('Retrage acordul').click();
  await hasArrived();
  // The choice must have been kept: after a restart he comes home and is not asked again.
  await restart();
  await hasArrived();
});

test('an office account is told what was wrong, and comes in by its password; without a network it can still decline', async () => {
  const email = 'vasile.munteanu@casa-temeinica.example';
  const password = phone.office.resetOfficePassword({ workerId: vasile, email });
  await phone.page.goto(`${phone.simulator.address}/login`);
  const signIn = async (typed: string) => {
    // The address is typed with a space on either side, and signing in must work all the same.
    await part('email-input').fill(` ${email} `);
    await part('password-input').fill(typed);
    await button('Conectare').click();
  };
  await signIn('wrong');
  await shown('Verifică email-ul și parola sau deschide linkul primit de la firmă.');
  // The right password without a network has to be reported as a connection problem, and not as a
  // wrong password like the attempt before it.
  phone.control.network.disconnect();
  await signIn(password);
  await shown('Nu s-a putut conecta la server. Verifică internetul și încearcă din nou.');
  phone.control.network.connect();
  await signIn(password);
  await part('tracking-consent-screen').waitFor();

  phone.control.network.disconnect();
  await part('consent-decline-btn').click();
  await hasArrived();
  // Still offline, so the refusal must have been kept on the phone itself.
  await restart();
  await hasArrived();
});

test('whoever has signed the notice stays at his tabs when an older answer about his choice comes last', async () => {
  // With all permissions granted beforehand, nothing stands between the signed notice and the home
  // page.
  phone.allowEverything();
  useNotice(true);
  await phone.signIn(mihai);
  await readToEnd();
  await part('firm-notice-choice-work_phone').click();
  await signWithFinger();
  await part('firm-notice-phone-consent').click();

  const target = '/consent/worker/check';
  const questions = () => phone.office.readJournal().filter(({ name }) => name === `POST ${target}`).length;
  let held: number | undefined;
  // His signature is on its way while the phone changes its network, and asks.
  await phone.page.route('**/notice/acknowledge', async (route) => {
    // Makes the question older than the signature but its answer later. The signature is held
    // back, the change of network brings out a question whose answer is put on hold, and once the
    // count has risen, say from 2 to 3, the signature may go on.
    const before = questions();
    held = phone.office.addFault({ target, fault: { do: 'hold' }, times: 1 });
    phone.control.network.set({ isConnected: true, isInternetReachable: true, type: 'cellular' });
    await until(() => expect(questions()).toBeGreaterThan(before));
    await route.continue();
  });
  await part('firm-notice-acknowledge').click();
  await hasArrived();
  // No newer answer makes up for it.
  phone.office.addFault({ target, fault: { do: 'fail' } });
  // Lets the old answer out, which still knows nothing of the signature. It must not bring the
  // notice back.
  phone.office.liftFault({ id: held });
  await phone.rest();
  expect(await part('firm-notice-screen').isVisible()).toBe(false);
  expect(await part('home-ready-anchor').isVisible()).toBe(true);
  phone.office.liftFault();
});

describe('whoever records by hand', () => {
  // These names hide the outer ones on purpose of scope: the hooks above keep working on the outer
  // phone, so this test sets the firm's notice itself.
  const phone = phoneInBrowser();
  const { part, button } = phone;
  const restart = async () => {
    await phone.kill();
    await phone.open();
  };

  test('is asked once where he is, goes on whatever he allows, and is led back only when his phone is to record him', async () => {
    const { permissions } = phone.control;
    phone.simulator.backend.change((db) => db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice: false }));
    await phone.signIn(mihai);
    await phone.consent();
    await button('OK').click();
    await part('permissions-enable-all-btn').waitFor();
    expect(await button('Continuă').count()).toBe(0);

    // Questions now stay open until the test answers them, which lets it look at the page in
    // between.
    permissions.answerRequestsWith('ask');
    await part('permissions-enable-all-btn').click();
    // Expects exactly one open question, so the background must not be asked about together with
    // the foreground or before it.
    const isAsked = (name: string) => until(() => expect(permissions.state().questions).toEqual([name]));
    await isAsked('locationForeground');
    permissions.answerQuestion('granted');
    await isAsked('locationBackground');
    expect(await button('Continuă').isDisabled()).toBe(true);
    // Set before the open question is answered, so that a further request would be refused at once
    // and not wait for an answer.
    permissions.answerRequestsWith('denied');
    permissions.answerQuestion('denied');
    // Refusing the background does not hold him up, since he records by hand.
    await button('Continuă').click();
    await button('Am înțeles, începe').click();
    await part('home-ready-anchor').waitFor();
    await restart();
    await part('home-ready-anchor').waitFor();

    // His phone is now to record him in part, and that makes the missing permission matter: after
    // the restart he lands on the permissions page, with no button to simply go on.
    phone.simulator.backend.change((db) => db.patch('workers', mihai, { attendanceMode: 'semi_auto' }));
    await restart();
    await part('permissions-manual-btn').waitFor();
    expect(await button('Continuă').count()).toBe(0);
  });
});
