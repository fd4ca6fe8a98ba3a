/*
 * Plays whole stories through the application's real bundle and checks them from three sides: what
 * the screen shows, what the phone holds, and what the backend has recorded. Each test gets a
 * phone and a backend of its own, with everything allowed, and fails afterwards if the phone has
 * collected any fault. Most steps go through the retrying helpers, because the application answers
 * in its own time. A test that is about a closed application kills it first, then moves time,
 * pushes or opens a link, and only then looks.
 */
import { BOOTSTRAP_QUERY } from '@/services/workerSession/mobileSessionBootstrap';
import { getMobileSessionBootstrapV2 } from '../backend/functions/mobileSessionBootstrap';
import { DEMONSTRATION, MINUTE, PhoneWithBundle } from './phone';

const { ion, mihai, vasile, elena } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;
const RENEWAL = 'POST /auth/worker/refresh';
let phone: PhoneWithBundle;

beforeEach(async () => {
  phone = await PhoneWithBundle.switchOn();
  phone.allowEverything();
});
afterEach(async () => {
  // Switching off comes before the check, so that a failed expectation leaves no phone or backend
  // running, and a fault raised while they shut down still counts.
  await phone.switchOff();
  expect([...phone.faults]).toEqual([]);
});

/**
 * The screen is looked up inside the check, on each attempt. While no application runs, that
 * lookup throws, which counts as "not yet"; after a crash the waiting ends with the faults as its
 * error.
 */
const sees = (text: string) => phone.until(() => expect(phone.screen.texts()).toContain(text));
const touch = (what: string) => phone.until(() => phone.screen.touch(what));
/**
 * Before a worker's first entry this gives undefined, despite its type. Inside a retried check
 * that fails like any other wrong value and is asked again.
 */
const visit = (workerId: string) => phone.backend.controls.listEntries({ workerId })[0]!;

test('no package is in the bundle in two forms', () => {
  expect(phone.bundle.packagesInTwoForms()).toEqual([]);
});

test('a worker signs in by his link, and his arrival is recorded and sent while the application is closed', async () => {
  await phone.signIn(ion);
  await phone.consent();
  await sees('Bună dimineața, Ion');
  await phone.untilCoreIsReady();

  // From here on nothing but the phone itself can notice the arrival. The clock began at 04:55Z,
  // five minutes before the shift, so twenty more minutes lead about a quarter of an hour into it.
  await phone.control.application.kill();
  phone.standOn(aviatiei);
  await phone.control.time.advance(20 * MINUTE);
  await phone.until(() => expect(visit(ion)).toMatchObject({ operationalState: 'active', projectId: aviatiei }));
  // Shows that the visit was recorded without a screen; opening the application any earlier would
  // prove nothing.
  expect(phone.control.application.hasScreen()).toBe(false);

  await phone.open();
  await sees('ÎN TURĂ · BLOC DE LOCUINȚE AVIAȚIEI');
});

test('the picture of the day comes whole once a start: the phone renews its session, of which that tells, only then', async () => {
  await phone.signIn(ion);
  await phone.consent();
  await sees('Bună dimineața, Ion');
  await phone.control.application.kill();

  // The number of the last journal entry divides what came before from this start. If it is 40,
  // only entries from 41 on count below.
  const { number: before } = phone.backend.controls.readJournal().at(-1)!;
  const pictures = jest.spyOn(getMobileSessionBootstrapV2, 'run');
  phone.backend.controls.addFault({ target: BOOTSTRAP_QUERY, fault: { do: 'delay', ms: 1000 }, times: 1 });
  await phone.open();
  const asked = () => phone.backend.controls.readJournal().flatMap(({ number, name }) => (number > before ? name : []));
  await phone.until(() => expect(asked()).toContain(RENEWAL));
  // indexOf answers -1 for a query that was never asked, and -1 is less than any position. Without
  // this line the comparison after it would pass for a missing query too.
  expect(asked().indexOf(BOOTSTRAP_QUERY)).toBeGreaterThan(-1);
  expect(asked().indexOf(BOOTSTRAP_QUERY)).toBeLessThan(asked().indexOf(RENEWAL));

  const isWhole = ({ value }: { value?: unknown }) => !JSON.stringify(value).includes('"unchanged":true');
  // "every" is true for an empty list, so this waits until an answer has come that says
  // "unchanged". Only then can the count of whole answers mean something.
  await phone.until(() => expect(pictures.mock.results.every(isWhole)).toBe(false));
  expect(pictures.mock.results.filter(isWhole)).toHaveLength(1);
});

test('a link that is tapped while the JavaScript of the application is still loaded signs its worker in, or opens its screen', async () => {
  // Read before the property is replaced: a getter that read phone.bundle.code would call itself
  // without end.
  const { code } = phone.bundle;
  let tap = () => phone.signIn(ion);
  // The phone reads this property just before it evaluates the bundle, when the engine stands but
  // none of the application's code has run. The getter therefore taps the link at exactly that
  // moment. It cannot wait for the tap, so the promise is let go.
  Object.defineProperty(phone.bundle, 'code', {
    get() {
      void tap();
      return code;
    },
  });
  await phone.open();
  await phone.consent();
  await sees('Bună dimineața, Ion');

  await phone.control.application.kill();
  // The getter calls whatever tap holds at the time, so the second start opens this link instead
  // of signing in again.
  tap = () => phone.openLink('kestrane://concedii');
  await phone.open();
  await sees('Concedii și absențe');
});

test('a page that starts the application has its list from the office at once', async () => {
  await phone.signIn(vasile);
  await phone.consent();
  await sees('Bună dimineața, Vasile');
  for (const [page, row] of [
    ['utilaje', 'Miniexcavator 3,5 t · EX-04'],
    ['verificare', 'Zidește peretele de la casa scării'],
  ]) {
    // With the application closed, openLink has to start it, so each page is the first that this
    // start shows.
    await phone.control.application.kill();
    await phone.openLink(`kestrane://${page}`);
    await sees(row!);
  }
});

test('no address opens anything on a kiosk, also where it starts the application, until the phone’s lock says that it is the manager', async () => {
  await phone.signIn(elena);
  await phone.consent();
  await sees('Bună dimineața, Elena');
  await phone.openLink('kestrane://kiosk');
  await sees('Selectați un proiect pentru acest kiosk:');
  await touch('Bloc de locuințe Aviației');
  await touch('Deschide chioșcul');
  await sees('Cod PIN');

  await phone.control.application.kill();
  await phone.openLink('kestrane://tracking-consent');
  await sees('Cod PIN');
  // Two links are now held back: one that started the application and one that reached it running.
  // Once the lock is opened they are asked about one by one, in the order in which they came.
  await phone.openLink('kestrane://concedii');
  phone.control.settings.setLock('opened');
  await phone.control.application.pressBack();
  await sees('Cineva l-a deschis cât timp telefonul era folosit la chioșc: kestrane://tracking-consent');
  await touch('Nu deschide');
  await sees('Cineva l-a deschis cât timp telefonul era folosit la chioșc: kestrane://concedii');
  await touch('Deschide');
  await sees('Concedii și absențe');
});

test('a push shows the worker what the office writes, while the application is closed', async () => {
  await phone.signIn(ion);
  await phone.consent();
  await phone.until(() => expect(phone.backend.controls.readAgent({ workerId: ion }).hasManifest).toBe(true));
  await phone.control.application.kill();

  // With push: false the message is left to the pushes below, so the test decides which kind
  // arrives and when.
  phone.backend.controls.sendAgentMessage({ workerId: ion, body: 'Mâine la 7', push: false });
  const shown = () => phone.control.notifications.state().shown.map(({ content }) => content.title);
  const data = { type: 'mobile_command_available' };
  // Android shows the first by itself, and holds the second back.
  await phone.control.notifications.push({ title: 'Anunț', data, priority: 'high' });
  await phone.control.notifications.push({ data });
  expect([phone.control.application.isRunning(), shown()]).toEqual([false, ['Anunț']]);
  // The same data as before, now with high priority: this one reaches the application, which shows
  // the message under a title of its own.
  await phone.control.notifications.push({ data, priority: 'high' });
  expect(shown()).toEqual(['Anunț', 'Mesaj nou']);
});

test('a push is followed at once by a phone in the pocket whose connection was lost meanwhile', async () => {
  await phone.signIn(ion);
  await phone.consent();
  await phone.until(() => expect(phone.backend.controls.readAgent({ workerId: ion }).hasManifest).toBe(true));
  const { application, network, notifications, time } = phone.control;
  // In the background the application goes on running, unlike after a kill, so it must recover its
  // own lost connection.
  application.setState('background');
  network.disconnect();
  await time.advance(MINUTE);
  network.connect();
  phone.backend.controls.sendAgentMessage({ workerId: ion, body: 'Mâine la 7', push: false });
  await notifications.push({ data: { type: 'mobile_command_available' }, priority: 'high' });
  // Not retried on purpose: the message has to be there by the time the push has been dealt with.
  expect(notifications.state().shown.map(({ content }) => content.title)).toContain('Mesaj nou');
});

test('a worker checks in and out by hand', async () => {
  await phone.signIn(mihai);
  await phone.consent();
  await phone.untilCoreIsReady();
  phone.standOn(aviatiei);
  await touch('tab-pontaj');
  await sees('Ești la Bloc de locuințe Aviației');
  await touch('check-in-btn');
  await touch('OK');
  await phone.until(() => expect(visit(mihai).operationalState).toBe('active'));

  await phone.control.time.advance(15 * MINUTE);
  // The finger goes down here and stays down until the confirmation is on the screen; only then is
  // it lifted.
  await phone.until(() => phone.screen.press('check-out-hold-btn'));
  await sees('Confirmare Check-out');
  phone.screen.release('check-out-hold-btn');
  await touch('Confirmă');
  await phone.until(() => expect(visit(mihai).operationalState).toBe('closed'));
});

test('a worker who refuses his position is told what that means, goes on by hand, and is then asked for notifications', async () => {
  // Takes back one of the permissions that were given before the test. Requests are answered with
  // "denied" from here to the end, which is also how the request for notifications becomes
  // countable as one refusal.
  phone.control.permissions.set('locationForeground', 'undetermined');
  phone.control.permissions.answerRequestsWith('denied');
  await phone.signIn(ion);
  await phone.consent();
  await touch('OK');
  await touch('permissions-enable-all-btn');
  await sees('Nu este activată încă. Încearcă din nou sau deschide setările telefonului.');

  phone.control.permissions.set('notifications', 'undetermined');
  await touch('Prefer pontaj manual');
  await touch('Retrage acordul');
  await sees('Bună dimineața, Ion');
  await phone.until(() => expect(phone.control.permissions.state().refusals.notifications).toBe(1));
});

test('the form of a press that found no position opens over the tab to which he went meanwhile', async () => {
  phone.control.position.place(null);
  await phone.signIn(mihai);
  await phone.consent();
  await sees('Bună dimineața, Mihai');
  await phone.untilCoreIsReady();
  await touch('tab-pontaj');
  await sees('Apasă pentru check-in');
  await touch('check-in-btn');
  await sees('Se încarcă...');
  // He leaves the tab while the position is still being looked for, so the form has to open over
  // another tab than the one he pressed on.
  await touch('tab-home');
  // Each attempt moves the phone's time on by half a second, so four attempts make two seconds of
  // searching, however fast the test itself runs.
  await phone.until(async () => {
    await phone.control.time.advance(500);
    expect(phone.screen.texts()).toContain('Alege locul de muncă');
  });
});
