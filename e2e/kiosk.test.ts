/*
 * Turns a manager's phone into a shared kiosk at a site, where workers check in and out by card or
 * PIN, mostly without a network. The tests form one story on one phone: who is present, what is
 * unsent and which PINs exist carry over from test to test, so they cannot be reordered or run
 * alone. Screens are checked through the page, and what arrived through `phone.office`. Near the
 * end the kiosk also has to hold against notices, links and the loss of the manager's session,
 * until she closes it.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { signInLink } from '@simulator/start';
import { ROUTES } from '@simulator/testing/routes';
import { until } from '@simulator/testing/until';
import { offerLetterSizes, setLetterSize } from './letterSize';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, vasile, mihai, elena } = DEMONSTRATION.workers;
/**
 * Used as a PIN for two people and later searched for in the phone's files, so it should not occur
 * there for another reason.
 */
const SIX_DIGITS = '905517';
const phone = phoneInBrowser({ hasTouch: true });
const { button } = phone;

const text = (words: string | RegExp) => phone.page.getByText(words).filter({ visible: true }).first();
const tab = (name: string) => phone.page.getByRole('tab', { name, exact: true });
const result = () => phone.page.getByTestId('kiosk-result');
const atKiosk = () => phone.office.listEntries().filter(({ source }) => source === 'kiosk');

async function openKiosk() {
  await phone.page.getByTestId('home-ready-anchor').waitFor();
  await phone.openLink('kestrane://kiosk');
}

/**
 * No link is opened after the kill: the phone has to come back as a kiosk by itself.
 */
async function restart() {
  await phone.kill();
  await phone.open();
  await tab('Cod PIN').waitFor();
}

/**
 * An answer must appear and be gone again after three seconds of the phone's time. Returning only
 * then keeps it from covering the next worker's input.
 */
async function expectResult(words: string | RegExp) {
  await result().getByText(words).waitFor();
  await phone.pass(3000);
  await result().waitFor({ state: 'detached' });
}

async function showCard(workerId: string) {
  const { nfcCardUid } = phone.office.listKioskCredentials().find((one) => one.workerId === workerId)!;
  await tab('Card NFC').click();
  await button('Apasă și apropie cardul NFC').click();
  // The card is held out again and again until the simulated reader takes it, since the press may
  // not have started the reading yet.
  await until(() => expect(phone.control.nfc.hold(nfcCardUid!)).toBe(true));
}

async function typePin(name: string, pin: string) {
  await tab('Cod PIN').click();
  await button(new RegExp(`^${name}`)).click();
  for (const digit of pin) {
    await button(digit).click();
    // Longer than the pause that ends a PIN of unknown length.
    await phone.pass(300);
  }
}

beforeAll(() => offerLetterSizes(phone.page));

/**
 * Set in the first test and compared much later: checking others in on her phone must add nothing
 * to the manager's own entries.
 */
let entriesOfManager: unknown;

test('a manager makes the phone the kiosk of a site', async () => {
  phone.office.setKioskPin({ workerId: mihai, pin: SIX_DIGITS });
  phone.office.publishShift({
    workerId: elena,
    projectId: DEMONSTRATION.sites.titan,
    weekdays: [1, 2, 3, 4, 5],
    startTime: '08:00',
    endTime: '17:00',
  });
  for (const name of ['Hala Unu', 'Hala Doi']) {
    const projectId = phone.simulator.backend.change((db) => {
      // A copy of an existing site without its id and creation time, which the database gives to
      // each new row itself.
      const { _id, _creationTime, ...titan } = db.get('projects', DEMONSTRATION.sites.titan)!;
      return db.insert('projects', { ...titan, name })._id;
    });
    phone.office.publishShift({ workerId: elena, projectId, weekdays: [6], startTime: '08:00', endTime: '12:00' });
  }
  await phone.beginShift(elena);
  entriesOfManager = phone.office.listEntries({ workerId: elena });
  await openKiosk();
  // His finger slips, or the kiosk moves on with the firm.
  await button(/^Reabilitare școală Titan/).click();
  // Twice, to be sure, where the last of the sites comes under the finger.
  const choose = button('Alege locul de muncă');
  // A trial tap waits until the button can be tapped and scrolls it into view, but does not press.
  // The position read next is therefore the final one.
  await choose.tap({ trial: true });
  const { x, y } = (await choose.boundingBox())!;
  // The second press goes to a fixed point, because the button is gone by then and a site may lie
  // there. Choosing that site by accident would break the step that follows.
  await phone.pressTwice(choose, { afterMs: 50, at: { x: x + 100, y: y + 10 } });
  await button(/^Bloc de locuințe Aviației/).click();
  // Cut before the kiosk opens for the first time, so no names have been received and the empty
  // list must explain itself.
  phone.control.network.disconnect();
  await button('Deschide chioșcul').click();
  await tab('Cod PIN').click();
  await text('Încă niciun nume. Apar cei cu PIN, când telefonul are internet.').waitFor();
  phone.control.network.connect();
  await button('Mihai Radu').waitFor();
});

test('the names stay under the finger when the network goes', async () => {
  const placeOfName = async () => (await button('Mihai Radu').boundingBox())?.y;
  const before = await placeOfName();
  phone.control.network.disconnect();
  // The offline notice must be on the screen before the second measurement, as it is what could
  // push the names down.
  await text('Mod offline').waitFor();
  expect(await placeOfName()).toBe(before);
});

test('three workers check in offline, by card and PIN, with a kill in between', async () => {
  await showCard(ion);
  await expectResult('Check-in reușit!');
  await typePin('Mihai', SIX_DIGITS);
  await expectResult('Check-in reușit!');
  await restart();
  await text('Mod offline').waitFor();
  // Both check-ins were made before the kill, so this number can only come from what the phone
  // stored.
  await text('2 pontaje nesincronizate').waitFor();
  await typePin('Vasile', '3456');
  await expectResult('Check-in reușit!');
  await text('3 prezenți').waitFor();
  await text('3 pontaje nesincronizate').waitFor();
});

test('the first tap after an answer counts', async () => {
  await typePin('Vasile', '9999');
  await result().getByText('PIN invalid').waitFor();
  // Measured while the answer is still shown. The later tap goes to the bare coordinates, without
  // the waiting that a locator would do, so a key that is not ready yet would lose it.
  const { x, y } = (await button('3').boundingBox())!;
  await phone.pass(3000);
  await result().waitFor({ state: 'detached' });
  await phone.page.touchscreen.tap(x + 10, y + 10);
  await phone.part('kiosk-digit').waitFor();
  // Drops the digit just typed, so that the next PIN starts empty.
  await tab('Cod PIN').click();
});

test('what has not been sent leaves two thirds of a small phone to the names, also in large letters', async () => {
  const { page } = phone;
  const usual = page.viewportSize()!;
  await page.setViewportSize({ width: 360, height: 640 });
  await setLetterSize(page, 1.3);
  const { y } = (await text('Mod offline').boundingBox())!;
  // 640 × 2 / 3 is about 427, so the notice has to begin below that, even with letters 1.3 times
  // as large.
  expect(y).toBeGreaterThan((640 * 2) / 3);
  await setLetterSize(page, 1);
  await page.setViewportSize(usual);
});

test('they check out, still offline', async () => {
  // Sooner they would be asked whether they leave already.
  await phone.pass(5 * MINUTE);
  // He came by card and leaves by PIN, and `vasile` does it the other way round: a visit belongs
  // to the worker, not to the means he used.
  await typePin('Ion', '1234');
  await expectResult(/^La chioșc: \d\d:\d\d–\d\d:\d\d$/);
  await showCard(vasile);
  await expectResult('Check-out reușit!');
  await typePin('Mihai', SIX_DIGITS);
  await expectResult('Check-out reușit!');
  expect(atKiosk()).toEqual([]);
});

test('back online each has exactly his own entry, the manager has none, and no PIN lies in the clear', async () => {
  phone.control.network.connect();
  // Exactly three entries, each already closed. An arrival and its departure must end up in one
  // entry, although they were sent together.
  await until(() =>
    expect(atKiosk().map(({ operationalState }) => operationalState)).toEqual(['closed', 'closed', 'closed']),
  );
  // 0.02 hours are 72 seconds, and five minutes lay between arriving and leaving. Entries timed by
  // the moment of sending would be shorter than that.
  expect(atKiosk().map(({ workerId, hoursWorked }) => [workerId, hoursWorked! >= 0.02])).toEqual([
    [vasile, true],
    [mihai, true],
    [ion, true],
  ]);
  expect(phone.office.listEntries({ workerId: elena })).toEqual(entriesOfManager);
  await text('nesincronizat').waitFor({ state: 'detached' });

  // Looks through the files in the phone's folder, except paths that contain `backend` and
  // temporary files.
  const files = readdirSync(phone.folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map(({ parentPath, name }) => join(parentPath, name))
    .filter((path) => !path.includes('backend') && !path.endsWith('.tmp'));
  // A character that is no letter, digit or underscore must stand on both sides, so the digits
  // inside a longer number do not count. Reading as latin1 turns each byte into one character, so
  // binary files can be searched too.
  const inTheClear = new RegExp(`\\W${SIX_DIGITS}\\W`);
  expect(files.filter((path) => inTheClear.test(readFileSync(path, 'latin1')))).toEqual([]);
  expect(JSON.stringify(phone.office.readJournal())).not.toMatch(inTheClear);
});

test('another tab ends the wait for a card, and five wrong PINs lock a worker out over a restart', async () => {
  await tab('Card NFC').click();
  await button('Apasă și apropie cardul NFC').click();
  await until(() => expect(phone.control.nfc.state().isWaiting).toBe(true));
  // The first round already opens the PIN tab and so ends the wait for a card, which is checked
  // after the loop.
  for (let tries = 0; tries < 5; tries += 1) {
    await typePin('Ion', '9999');
    await expectResult('PIN invalid');
  }
  expect(phone.control.nfc.state().isWaiting).toBe(false);
  await restart();
  // This PIN was right when he checked out. Being refused after a restart shows that the failed
  // tries are kept in storage.
  await typePin('Ion', '1234');
  await expectResult(/^Prea multe încercări/);
});

test('a worker whom the office takes off the site leaves the keypad', async () => {
  // Two digits only, so the keypad is still open under his name when the office changes the
  // shifts.
  await typePin('Mihai', '90');
  const [shift] = phone.office.listShifts({ workerId: mihai });
  phone.office.withdrawShift({ shiftId: shift!._id });
  phone.office.withdrawShift({ shiftId: shift!._id });
  await text('Selectați numele dvs.:').waitFor();
  await button('Mihai Radu').waitFor({ state: 'detached' });
});

test('a notice that is tapped at the kiosk waits, and its manager reads it when he has left', async () => {
  const { page, control, office } = phone;
  // She needs a PIN to leave the kiosk, and the shift at this site puts her name on its list.
  office.setKioskPin({ workerId: elena, pin: SIX_DIGITS });
  const { aviatiei: projectId } = DEMONSTRATION.sites;
  office.publishShift({ workerId: elena, projectId, weekdays: [6], startTime: '08:00', endTime: '12:00' });
  phone.approveLeave(elena);
  const notice = () => control.notifications.state().shown.find(({ content }) => /concediu/.test(content.title));
  await until(() => expect(notice()).toBeDefined());
  await phone.kill();
  // Tapped while the application is dead, so the notice is what starts it. The kiosk must still
  // come first and keep the notice for later.
  control.notifications.tap(notice()!.identifier);
  await phone.open();
  await tab('Cod PIN').click();
  await button(/^Elena/).waitFor();
  await control.application.pressBack();
  // Typed directly and not through `typePin`, because leaving asks for the manager's PIN without a
  // choice of names.
  for (const digit of SIX_DIGITS) await button(digit).click();
  await button('Deschide').click();
  await page.getByRole('heading', { name: 'Concedii și absențe' }).waitFor();
});

test('whoever opens the kiosk reads its site right above the green button, also a long name on a small phone', async () => {
  const { page } = phone;
  const name = 'Reabilitare termică și consolidare, bloc de locuințe Șoseaua Pantelimon nr. 245, scara B';
  // Written straight into the database, and the site keeps this name for the rest of the file.
  phone.simulator.backend.change((db) => db.patch('projects', DEMONSTRATION.sites.aviatiei, { name }));
  const usual = page.viewportSize()!;
  await page.setViewportSize({ width: 360, height: 640 });
  await phone.openLink('kestrane://kiosk');
  await button('Alege locul de muncă').click();
  await button(new RegExp(`^${name}`)).click();
  const open = button('Deschide chioșcul');
  await open.waitFor();
  const shown = [text(/^Ca să ieși/), text(name), open];
  // Measured together, so that the three boxes belong to the same layout. The order must be
  // explanation, site, button, with the button ending above the lower edge at 640.
  const [before, site, green] = await Promise.all(shown.map(async (one) => (await one.boundingBox())!));
  expect(site!.y).toBeGreaterThan(before!.y);
  expect(green!.y).toBeGreaterThan(site!.y);
  expect(green!.y + green!.height).toBeLessThan(640);
  await page.setViewportSize(usual);
});

test('a kiosk goes on when the office ends its manager’s session, and shows the sign-in form to nobody but her', async () => {
  await phone.kill();
  await phone.openLink('kestrane://kiosk');
  await button('Deschide chioșcul').click();
  await tab('Cod PIN').waitFor();
  const { backend } = phone.simulator;
  // She loses her role and then her session, yet her PIN must still open the way out of the kiosk
  // below.
  backend.change((db) => db.patch('workers', elena, { role: 'muncitor' }));
  phone.office.revokeSession({ workerId: elena });
  const mustSignIn = () => text(/^Responsabilul trebuie să intre din nou în cont/).waitFor();
  await mustSignIn();

  // Collects the path of each navigation from here on, so a screen that appears only for a moment
  // is caught as well.
  const shown = new Set<string>();
  phone.page.on('framenavigated', (frame) => shown.add(new URL(frame.url()).pathname));
  const token = phone.office.createSignInLink({ workerId: ion });
  // Tries each known route and a sign-in link made for a worker, both before and after a restart.
  const links = [...ROUTES.map((route) => `kestrane://${route}`), signInLink(token)];
  for (const link of links) await phone.openLink(link);
  await restart();
  await mustSignIn();
  for (const link of links) await phone.openLink(link);
  await phone.pass(5 * MINUTE);
  // Workers must still be able to check in while the manager's session is gone.
  await typePin('Vasile', '3456');
  await expectResult('Check-in reușit!');
  // A start shows the entry route, and the kiosk above the tabs.
  expect([...shown].filter((path) => !['/', '/kiosk', '/closed.html'].includes(path))).toEqual([]);

  await button('Autentificare').click();
  for (const digit of SIX_DIGITS) await button(digit).click();
  // Before closing, she is told that somebody is still checked in at the kiosk.
  await text('1 prezent: Vasile Munteanu.').waitFor();
  await button('Închide chioșcul').click();
  // Opened links may have left questions behind. Each one is refused until none is visible, and
  // waiting for either the question or the sign-in form keeps the loop from stopping too early.
  for (;;) {
    const refuse = button('Nu deschide');
    await phone.part('login-screen').or(refuse).first().waitFor();
    if (!(await refuse.isVisible())) break;
    await refuse.click();
  }
  await phone.part('login-screen').waitFor();
});
