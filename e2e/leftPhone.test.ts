/*
 * Lets two workers and a manager with a kiosk use one phone in turn, then searches the files of
 * its storage for anything that tells of them. What to search for is gathered in two sets, ids and
 * secrets: most of it from the office before the tests, and session tokens just before a worker
 * signs out. findInTheClear goes through the storage with these sets and with the exceptions that
 * are allowed to stay. The later tests need what the first leaves behind: a draft and a recorded
 * quantity must come back to the workers who wrote them.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { until } from '@simulator/testing/until';
import { storageOf } from '@/platform/node/storageOf';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, vasile, elena } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;
const phone = phoneInBrowser();
const { part, button } = phone;
/**
 * A function, so that the phone's folder is read when it is needed and not while the module loads.
 */
const storage = () => join(phone.folder, 'phone');
const shown = (words: string) => phone.page.getByText(words).first().waitFor();

const SIGN_IN = 'Deschide linkul primit de la firmă. Intri fără parolă.';
const MESSAGE = 'Mâine începem la șapte';
const DRAFT = 'Vin mai târziu, am fost la doctor';
/** How every photo of a camera begins. */
const PHOTO = Buffer.from('ffd8ffe0', 'hex');

/** What may tell of somebody on a phone that everybody has left, and why. */
const MAY_STAY: [place: RegExp, what: 'anything' | 'ids' | 'ids in its name', why: string][] = [
  [
    /^(attendance|activity)Core\//,
    'anything',
    'the native modules keep stores of their own, which the application cannot seal',
  ],
  [/^phone\//, 'anything', 'is what Android knows by itself, as its last position'],
  [/^secure\//, 'anything', 'stands for the keystore, which gives nothing away'],
  [/^documents\/diagnostics\//, 'ids', 'is there to be examined on a phone in the field'],
  [/^keyValue\//, 'ids in its name', 'a sealed text waits under the id of the worker who is to find it again'],
];

/**
 * Kept apart from the secrets because some places may hold an id but no name, number, message or
 * token.
 */
const ids = new Set<string>();
const secrets = new Set<string>([MESSAGE, DRAFT]);

const answer = () => phone.page.getByLabel('Răspuns pentru coordonator').filter({ visible: true });

async function openConversation(): Promise<void> {
  phone.office.answerWorker({ workerId: ion, kind: 'text', body: MESSAGE });
  const notice = () => phone.control.notifications.state().shown.find(({ content }) => content.body === MESSAGE);
  // The notification is found by the message's text and may take a moment to arrive, so it is
  // tapped only once it is there.
  await until(() => expect(notice()).toBeDefined());
  phone.control.notifications.tap(notice()!.identifier);
}

/** One of his task and one of a delivery note, which the office has, and one that nobody asks for after a kill. */
async function takePhotos(): Promise<void> {
  phone.office.createTask({ workerId: ion, projectId: aviatiei, title: 'Zid la parter' });
  await phone.openPath('/teren');
  await phone.press(/^Zid la parter/);
  await phone.press('Accept lucrarea');
  await phone.press('Încep lucrul');
  await phone.press('Fă o poză');
  await phone.page.getByLabel('Poză trimisă').waitFor();
  await phone.openPath('/materiale');
  await phone.press(/^Am primit comanda de la /);
  await phone.press('Fotografiază avizul');
  await shown('Avizul e fotografiat · refă poza');
  // Taken last, because startAnew kills the application next and so leaves this picture without
  // anyone who waits for it.
  await phone.control.camera.leavePicture();
}

/** It waits on the phone, with its photos. */
async function recordOffline(): Promise<void> {
  await phone.openPath('/cantitati');
  // The line of work must be on the screen before the network goes.
  await button(/^01\.02 /).waitFor();
  phone.control.network.disconnect();
  const amount = phone.page.getByLabel(/^Cantitatea în/);
  // The list may be put in another order just then, and a press miss its line.
  await until(async () => {
    // A failed press is no error by itself: the line may have moved, or the form may already be
    // open from an earlier round. Whether the field for the amount appears decides if there is
    // another try.
    await button(/^01\.02 /)
      .last()
      .click({ timeout: 5000 })
      .catch(() => undefined);
    await amount.waitFor({ timeout: 5000 });
  });
  await amount.fill('3');
  await phone.press('Fă o poză');
  await button('Scoate poza 1').waitFor();
  await phone.press('Salvează cantitatea');
  await shown('Salvată pe telefon. Pleacă singură când ai semnal.');
  await phone.open();
}

async function startAnew(): Promise<void> {
  await phone.kill();
  await phone.open();
  await part('home-ready-anchor').waitFor();
}

async function signOut(): Promise<void> {
  // Read before signing out, while the token is still in the store, so that the search can later
  // look for this very text.
  secrets.add((await storageOf(storage()).secureStore.getItem('session_token'))!);
  await part('tab-profile').click();
  await button('Ies din cont').click();
  // The first button of this name asks, and this one in the question confirms.
  await phone.press('Ies din cont');
  await shown(SIGN_IN);
}

/** What whoever copies the phone's storage can read there of anybody, but for what may stay. */
function findInTheClear(): string[] {
  const files = readdirSync(storage(), { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.flatMap(({ parentPath, name }) => {
    const path = join(parentPath, name);
    // Names on the disk are encoded, so they are decoded before the patterns and the searched
    // texts are compared with them.
    const place = decodeURIComponent(relative(storage(), path));
    // The first pattern that fits decides. A place that fits none may hold nothing at all.
    const allowed = MAY_STAY.find(([pattern]) => pattern.test(place))?.[1];
    if (allowed === 'anything') return [];
    const bytes = readFileSync(path);
    const content = bytes.toString('utf8');
    const isFound = (text: string) => place.includes(text) || content.includes(text);
    // A file under keyValue/ whose name holds a worker's id passes, but the same id in its content
    // is reported. A secret is reported in either place.
    const isNamed = (id: string) => (allowed !== 'ids in its name' && place.includes(id)) || content.includes(id);
    const found = [...[...secrets].filter(isFound), ...(allowed === 'ids' ? [] : [...ids].filter(isNamed))];
    // One line for each find, such as the place followed by a photo, so that a failed test names
    // the file and what lies in it.
    return [...found, ...(bytes.includes(PHOTO) ? ['a photo'] : [])].map((what) => `${place}: ${what}`);
  });
}

beforeAll(() => {
  phone.control.permissions.set('camera', 'granted');
  const { backend } = phone.simulator;
  for (const worker of backend.change((db) => db.all('workers'))) {
    ids.add(worker._id);
    secrets.add(worker.name).add(worker.phone!);
  }
  for (const { nfcCardUid } of phone.office.listKioskCredentials()) if (nfcCardUid) secrets.add(nfcCardUid);
  // As text a coordinate looks as it does in JSON, which is the form a stored position would have
  // in a file.
  for (const { location } of phone.office.listProjects()) secrets.add(String(location.lat)).add(String(location.lng));
});

test('whoever copies a phone that two workers and a kiosk have left reads nothing of anybody', async () => {
  await phone.beginShift(ion);
  phone.standOn(aviatiei);
  await phone.pass(10 * MINUTE);
  await phone.entry(ion, ({ operationalState }) => operationalState === 'active');
  await openConversation();
  await answer().fill(DRAFT);
  // The draft must first be found readable. This shows that it has reached the storage and that
  // the search can see it, without which the empty result at the end would prove little.
  await until(() => expect(findInTheClear()).toContainEqual(expect.stringContaining(DRAFT)));
  await takePhotos();
  await startAnew();
  phone.leave();
  await phone.pass(15 * MINUTE);
  // His shift has to be closed before he signs out, after he has left the site.
  await phone.entry(ion, ({ operationalState }) => operationalState === 'closed');
  await signOut();

  await phone.signIn(vasile);
  await phone.acceptNotices();
  await recordOffline();
  // He signs out while still offline, so the quantity and its photo cannot have been sent and must
  // stay on the phone.
  await signOut();
  phone.control.network.connect();

  await phone.signIn(elena);
  await phone.acceptNotices();
  await phone.openLink('kestrane://kiosk');
  await phone.press(/^Bloc de locuințe Aviației/);
  await button('Deschide chioșcul').click();
  await phone.page.getByRole('tab', { name: 'Cod PIN', exact: true }).click();
  await button(/^Vasile/).click();
  for (const digit of '3456') {
    await button(digit).click();
    await phone.pass(300);
  }
  await shown('Check-in reușit!');
  await phone.pass(3000);
  await part('kiosk-result').waitFor({ state: 'detached' });
  // Checked while the kiosk is open and has just taken a PIN. Other finds are let through here,
  // since the manager is still signed in.
  expect(findInTheClear().filter((found) => found.includes('kiosk') || found.includes('nfc'))).toEqual([]);
  await phone.control.application.pressBack();
  await shown('Închizi chioșcul?');
  // The kiosk is left by signing out, without a PIN.
  await phone.press('Ies din cont');
  await shown(SIGN_IN);
  // Repeated, because the clearing may still be going on when the sign-in page appears.
  await until(() => expect(findInTheClear()).toEqual([]));
});

test('what a worker had begun to write is there when he comes back', async () => {
  await phone.signIn(ion);
  await part('home-ready-anchor').waitFor();
  await openConversation();
  // The field may appear before its draft is back in it, so its value is read until they agree.
  await until(async () => expect(await answer().inputValue()).toBe(DRAFT));
});

test('a quantity that waited sealed arrives with its photo when the chief comes back', async () => {
  await phone.handTo(vasile);
  const recorded = () =>
    phone.office.listSiteQuantities({ projectId: aviatiei }).find((one) => one.lineCode === '01.02');
  await until(() => expect(recorded()?.photoUrls).toHaveLength(1));
  const photo = await fetch(recorded()!.photoUrls[0]!);
  // The photo that the office received must begin with the bytes of a plain picture again, so what
  // arrived is not its sealed form.
  expect(Buffer.from(await photo.arrayBuffer()).subarray(0, PHOTO.length)).toEqual(PHOTO);
});
