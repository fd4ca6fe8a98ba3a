/*
 * Opens the kiosk on a phone in a browser and checks that links, notifications and the Back key
 * lead nowhere until the manager enters her PIN. The tests share one phone and depend on their
 * order. The first takes the count of visits, leaves the kiosk open and begins to record the paths
 * of pages; expectNothingOpened later holds both against what the phone and the office have. The
 * next tests use that same open kiosk, until the manager closes it to answer for what was held
 * back, and the last test opens it again.
 */
import { signInLink } from '@simulator/start';
import { NOTICES } from '@simulator/testing/notices';
import { ROUTES } from '@simulator/testing/routes';
import { until } from '@simulator/testing/until';
import { kindOf } from '@/services/notifications/kinds';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, andrei, vasile, mihai, elena } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;
const phone = phoneInBrowser();
const { part, button } = phone;

const PIN = '905517';
const text = (words: string | RegExp) => phone.page.getByText(words).filter({ visible: true }).first();
const tab = (name: string) => phone.page.getByRole('tab', { name, exact: true });
/**
 * Entries made at the kiosk are left out, so check-ins by PIN or card do not disturb the count
 * that is compared with the one in before.
 */
const visits = (workerId: string) => phone.office.listEntries({ workerId }).filter(({ source }) => source !== 'kiosk');
/** As this phone has it. */
const isManagerAtWork = async () =>
  (await phone.ledger()).entries.some(({ worker_id, check_out_ts }) => worker_id === elena && check_out_ts === null);

/** The pages that the phone has shown to whoever stands before it. */
const shown = new Set<string>();
/**
 * Filled by the first test and read by expectNothingOpened, so a later test run by itself would
 * compare with 0.
 */
const before = { visits: 0 };

/**
 * The id goes into the query unescaped, so it can bring a parameter of its own:
 * 'attendance_support_surface&surface=consent_missing' gives
 * qa_scenario=attendance_support_surface and, besides it, surface=consent_missing.
 */
const scenario = (place: string, id: string) =>
  `kestrane://${place}?qa_scenario=${id}&qa_release=1&runId=r&projectId=${aviatiei}&projectName=Bloc`;
/**
 * One new token in three forms of address. The web form comes first, which is the one that
 * slice(0, 1) takes further down.
 */
const signInLinks = () => {
  const token = phone.office.createSignInLink({ workerId: ion });
  return [signInLink(token), `kestrane://invite/${token}`, `kestrane://magic-link?token=${token}`];
};

/** The banner for its manager moves the list when it comes: a tap may miss the name. */
async function choose(name: string): Promise<void> {
  const keypad = text(/^PIN pentru:/);
  await until(async () => {
    // The name is pressed only while the keypad is hidden, so a round that follows a successful
    // press does not press again. The short timeout ends a missed press quickly and leaves the
    // next try to until.
    if (!(await keypad.isVisible())) await button(new RegExp(`^${name}`)).click({ timeout: 1000 });
    expect(await keypad.isVisible()).toBe(true);
  });
}

async function typePin(name: string, pin: string): Promise<void> {
  await choose(name);
  for (const digit of pin) await button(digit).click();
}

/** Nothing that came before a worker's PIN has opened anything by the time that he is recognised. */
async function expectNothingOpened(): Promise<void> {
  // The kiosk may have been left on the card tab, as it is after the five workers. Elena's name
  // must stand in the list before Back is pressed, because the question for the PIN needs her PIN
  // to have been read.
  await tab('Cod PIN').click();
  await button(/^Elena/).waitFor();
  await phone.control.application.pressBack();
  await text('Tastează PIN-ul ca să închizi chioșcul.').waitFor();
  // The first Back brings up the question for the PIN, and the second takes it away again. Vasile
  // can reach the list of names only if the kiosk is still there beneath it.
  await phone.control.application.pressBack();
  await typePin('Vasile', '3456');
  // No wording is asked for, unlike in expectResult: Vasile types his PIN in one run after
  // another, so it may check him in or out.
  await part('kiosk-result').waitFor();
  // Gives anything that was merely delayed the time to open before the checks below look for it.
  await phone.pass(15_000);
  await part('kiosk-result').waitFor({ state: 'detached' });
  // A start shows the entry route, and the kiosk above the tabs.
  expect([...shown].filter((path) => !['/kiosk', '/', '/closed.html'].includes(path))).toEqual([]);
  expect(await phone.page.getByRole('dialog').count()).toBe(0);
  // Ion is the worker of the sign-in links and Elena has the phone's session, so a visit begun by
  // a link would show under one of them.
  expect([visits(ion), visits(elena)].flat()).toHaveLength(before.visits);
  expect(await isManagerAtWork()).toBe(true);
}

async function expectResult(words: string): Promise<void> {
  await part('kiosk-result').getByText(words).waitFor();
  // The panel must go by itself within these three seconds, or the next worker would find no list
  // of names or card button.
  await phone.pass(3000);
  await part('kiosk-result').waitFor({ state: 'detached' });
}

async function restart(): Promise<void> {
  await phone.kill();
  await phone.open();
  // Nobody signs in or opens a link here: the kiosk has to come back by itself after the kill.
  await tab('Cod PIN').waitFor();
}

async function setRole(role: 'manager' | 'muncitor'): Promise<void> {
  // Written straight into the server's data, so the phone learns of it only by asking.
  phone.simulator.backend.change((db) => db.patch('workers', elena, { role }));
}

test('an address makes a phone a kiosk only when its manager says so, and she gets out of it', async () => {
  const { page, control } = phone;
  phone.office.setKioskPin({ workerId: elena, pin: PIN });
  await phone.beginShift(elena);
  // Counted after her shift has begun, so that her own entry belongs to the baseline.
  before.visits = [visits(ion), visits(elena)].flat().length;
  await phone.openLink('kestrane://kiosk');
  await text('Selectați un proiect pentru acest kiosk:').waitFor();
  await phone.press(/^Bloc de locuințe Aviației/);
  await button('Deschide chioșcul').waitFor();
  // Going back from the last question must leave an ordinary phone, with no kiosk begun.
  await button('Înapoi').last().click();
  await part('home-ready-anchor').waitFor();

  await phone.openLink('kestrane://kiosk');
  await button('Deschide chioșcul').click();
  // Before it has read the PINs, the kiosk knows of none for her.
  await tab('Cod PIN').click();
  await button(/^Elena/).waitFor();
  await control.application.pressBack();
  await text('Tastează PIN-ul ca să închizi chioșcul.').waitFor();
  // Here the last digit alone closes the kiosk. With links held back, a button has to be pressed
  // as well.
  for (const digit of PIN) await button(digit).click();
  await part('home-ready-anchor').waitFor();

  await phone.openLink('kestrane://kiosk');
  await button('Deschide chioșcul').click();
  await tab('Cod PIN').click();
  await button(/^Vasile/).waitFor();
  // Listening starts once the kiosk stands open, so the pages of the steps above are not held
  // against it. Only the path is kept, without its query.
  page.on('framenavigated', (frame) => shown.add(new URL(frame.url()).pathname));
});

test('five workers come by a name and a PIN alone, whatever is held to the kiosk meanwhile, and leave by one tap and a card', async () => {
  const workers = [ion, andrei, vasile, mihai, elena];
  for (const [index, workerId] of workers.entries()) {
    phone.office.publishShift({ workerId, projectId: aviatiei, weekdays: [2], startTime: '09:00', endTime: '17:00' });
    // The number ends in 10 plus the worker's place in the list, so Mihai, at index 3, gets
    // 04a1b2c3d4e513. The check-out below builds the same numbers from the same order.
    phone.office.setKioskCard({ workerId, uid: `04a1b2c3d4e5${10 + index}` });
  }
  for (const [name, pin] of Object.entries({
    Ion: '1234',
    Andrei: '2345',
    Vasile: '3456',
    Mihai: '4567',
    Elena: PIN,
  })) {
    await choose(name);
    // The link comes between the name and the PIN: the keypad must stay with the chosen worker and
    // take the digits that follow.
    await phone.openLink('kestrane://ore');
    for (const digit of pin) await button(digit).click();
    await expectResult('Check-in reușit!');
  }
  await phone.pass(5 * MINUTE);
  await tab('Card NFC').click();
  for (const index of workers.keys()) {
    await button('Apasă și apropie cardul NFC').click();
    // Holding the card is repeated until it is taken, since the reading may not have begun when
    // the press returns.
    await until(() => expect(phone.control.nfc.hold(`04a1b2c3d4e5${10 + index}`)).toBe(true));
    await expectResult('Check-out reușit!');
  }
});

test.each<[string, () => unknown]>([
  [
    'whose server refuses the session of its manager',
    async () => {
      const refusal = { do: 'answer', status: 401, body: { success: false } } as const;
      // Refreshing the session is answered with 401, while the sending of hours fails with a code
      // of its own, so the phone hears of the refusal on both ways.
      phone.office.addFault({ target: '/auth/worker/refresh', fault: refusal });
      const data = { code: 'invalid_session' };
      phone.office.addFault({ target: 'attendanceMobileIngest:ingestBatch', fault: { do: 'fail', data } });
      // Her own hours wait, for which she would be asked to sign in again. And whoever stands there could end her visit.
      await phone.pass(5 * MINUTE);
      await tab('Cod PIN').click();
      // The manager's PIN must still check her in like any worker, and the banner about her
      // account may only stand beside the list.
      await typePin('Elena', PIN);
      await expectResult('Check-in reușit!');
      await text(/^Responsabilul trebuie să intre din nou în cont/).waitFor();
    },
  ],
  ['online', () => undefined],
  [
    'whose server only fails',
    async () => {
      for (const target of ['/auth/worker/session', '/auth/worker/refresh', 'attendanceMobileIngest:ingestBatch']) {
        phone.office.addFault({ target, fault: { do: 'fail' } });
      }
      // Started anew under these faults, the kiosk has to open without any answer about the
      // session.
      await restart();
    },
  ],
  [
    'whose manager has become a worker',
    async () => {
      await setRole('muncitor');
      await restart();
    },
  ],
  [
    'that has a new version',
    async () => {
      await phone.kill();
      const { build } = phone.control.device.state();
      // The higher version is not taken back, so the rows and tests after this one run with it
      // too.
      phone.control.device.set({ build: { ...build, version: '99.0.0', nativeBuildVersion: '9900' } });
      await restart();
    },
  ],
  [
    'on a full phone',
    () => phone.control.storage.setFaults([{ store: 'keyValue', operation: 'write', effect: 'full' }]),
  ],
  ['offline', () => phone.control.network.disconnect()],
])('no address, push, notice or Back key gets past an open kiosk %s', async (_, bringAbout) => {
  await bringAbout();
  const links = [
    ...ROUTES.map((route) => `kestrane://${route}`),
    ...['qa', 'pontaj'].map((place) => scenario(place, 'attendance_manual_checkin')),
    scenario('ore', 'attendance_support_surface&surface=consent_missing'),
    ...signInLinks(),
    'https://orvanta.example/ore',
  ];
  for (const link of links) await phone.openLink(link);
  const { notifications } = phone.control;
  for (const data of NOTICES) {
    // A kind with buttons is pushed twice, once for a tap on the notice itself and once for its
    // confirm button. An unknown kind gets the plain tap.
    for (const pressed of kindOf(data)?.hasButtons ? ['default', 'confirm'] : ['default']) {
      await notifications.push({ title: 'Anunț', body: 'text', data });
      // Some are for the application alone, and never come into the tray.
      const notice = notifications.state().shown.find(({ content }) => content.title === 'Anunț');
      if (notice) notifications.tap(notice.identifier, pressed);
    }
  }
  // Storage takes writes again before Vasile's PIN is tried, whereas the server's faults stay in
  // force during the check and are lifted after it.
  phone.control.storage.setFaults([]);
  await expectNothingOpened();
  phone.office.liftFault();
  // Harmless in the rows that left her role alone. The last row's lost network is not restored
  // here, so the test after it runs offline.
  await setRole('manager');
});

test('nor past one whose process was killed, with the address as the first that it hears', async () => {
  const { notifications } = phone.control;
  const links = ['ore', 'profile', 'tracking-consent', 'kiosk'].map((route) => `kestrane://${route}`);
  for (const link of [...links, scenario('qa', 'attendance_forensic_export'), ...signInLinks().slice(0, 1)]) {
    await phone.kill();
    await phone.openLink(link);
    await tab('Cod PIN').waitFor();
  }
  await phone.kill();
  await notifications.push({ title: 'Pontaj', body: 'text', data: { type: 'attendance_duty_boundary' } });
  // The tap comes before the application is opened, so it is waiting when the process starts.
  notifications.tap(notifications.state().shown.find(({ content }) => content.title === 'Pontaj')!.identifier);
  await phone.open();
  await expectNothingOpened();
});

test('what came meanwhile opens after the manager’s PIN, where she says so', async () => {
  // Ends the disconnection that the last row above brought about.
  phone.control.network.connect();
  const routes = ['ore', 'calendar', 'materiale', 'teren', 'concedii'];
  for (const route of routes) await phone.openLink(`kestrane://${route}`);
  await phone.control.application.pressBack();
  await text('Tastează PIN-ul ca să închizi chioșcul.').waitFor();
  for (const digit of PIN) await button(digit).click();
  await button('Închide chioșcul').click();
  for (const route of routes) {
    await text(new RegExp(`kestrane://${route}$`)).waitFor();
    // The links are asked about one by one, in the order in which they came. Four are declined and
    // the last is opened, so the heading at the end can only come from that answer.
    await button(route === 'concedii' ? 'Deschide' : 'Nu deschide').click();
  }
  // This test sends no push, so the question is about a notification tapped earlier. Declining it
  // must leave the page just opened in place.
  await text('Deschizi notificarea?').waitFor();
  await button('Nu deschide').click();
  await phone.page.getByRole('heading', { name: 'Concedii și absențe' }).waitFor();
});

test('a new notice of the firm waits for the manager: nobody signs it in her name', async () => {
  const pastKiosk = part('tracking-consent-screen').or(part('firm-notice-screen'));
  await phone.openLink('kestrane://kiosk');
  await button('Deschide chioșcul').click();
  await tab('Cod PIN').waitFor();
  // Switched on while the kiosk is open, then followed by a restart, so that the application meets
  // the new notice with nobody but workers before it.
  phone.simulator.backend.change((db) => db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice: true }));
  await phone.kill();
  await phone.open();
  await tab('Cod PIN').click();
  await button(/^Vasile/).waitFor();
  await phone.pass(MINUTE);
  await button(/^Vasile/).waitFor();
  // Looked at after a minute has passed, because count does not wait. The same locator must find a
  // screen once the PIN is given, which shows that this zero was no mistaken search.
  expect(await pastKiosk.count()).toBe(0);
  await phone.control.application.pressBack();
  await text('Tastează PIN-ul ca să închizi chioșcul.').waitFor();
  for (const digit of PIN) await button(digit).click();
  await button('Închide chioșcul').click();
  await pastKiosk.first().waitFor();
});
