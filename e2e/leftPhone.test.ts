import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { until } from '@simulator/testing/until';
import { storageOf } from '@/platform/node/storageOf';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, andrei, elena } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { part, button } = phone;
const storage = () => join(phone.folder, 'phone');
const shown = (words: string) => phone.page.getByText(words).first().waitFor();

const SIGN_IN = 'Deschide linkul primit de la firmă. Intri fără parolă.';
const MESSAGE = 'Mâine începem la șapte';
const DRAFT = 'Vin mai târziu, am fost la doctor';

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

const ids = new Set<string>();
const secrets = new Set<string>([MESSAGE, DRAFT]);

const answer = () => phone.page.getByLabel('Răspuns pentru coordonator').filter({ visible: true });

async function openConversation(): Promise<void> {
  phone.office.answerWorker({ workerId: ion, kind: 'text', body: MESSAGE });
  const notice = () => phone.control.notifications.state().shown.find(({ content }) => content.body === MESSAGE);
  await until(() => expect(notice()).toBeDefined());
  phone.control.notifications.tap(notice()!.identifier);
}

async function startAnew(): Promise<void> {
  await phone.kill();
  await phone.open();
  await part('home-ready-anchor').waitFor();
}

async function signOut(): Promise<void> {
  secrets.add((await storageOf(storage()).secureStore.getItem('session_token'))!);
  await part('tab-profile').click();
  await button('Ies din cont').click();
  await phone.press('Ies din cont');
  await shown(SIGN_IN);
}

/** What whoever copies the phone's storage can read there of anybody, but for what may stay. */
function findInTheClear(): string[] {
  const files = readdirSync(storage(), { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  return files.flatMap(({ parentPath, name }) => {
    const path = join(parentPath, name);
    const place = decodeURIComponent(relative(storage(), path));
    const allowed = MAY_STAY.find(([pattern]) => pattern.test(place))?.[1];
    if (allowed === 'anything') return [];
    const content = readFileSync(path, 'utf8');
    const isFound = (text: string) => place.includes(text) || content.includes(text);
    const isNamed = (id: string) => (allowed !== 'ids in its name' && place.includes(id)) || content.includes(id);
    const found = [...[...secrets].filter(isFound), ...(allowed === 'ids' ? [] : [...ids].filter(isNamed))];
    return found.map((text) => `${place}: ${text}`);
  });
}

beforeAll(() => {
  const { backend } = phone.simulator;
  for (const worker of backend.change((db) => db.all('workers'))) {
    ids.add(worker._id);
    secrets.add(worker.name).add(worker.phone!);
  }
  for (const { nfcCardUid } of phone.office.listKioskCredentials()) if (nfcCardUid) secrets.add(nfcCardUid);
  for (const { location } of phone.office.listProjects()) secrets.add(String(location.lat)).add(String(location.lng));
});

test('whoever copies a phone that two workers and a kiosk have left reads nothing of anybody', async () => {
  await phone.beginShift(ion);
  phone.standOn(DEMONSTRATION.sites.aviatiei);
  await phone.pass(10 * MINUTE);
  await phone.entry(ion, ({ operationalState }) => operationalState === 'active');
  await openConversation();
  await answer().fill(DRAFT);
  await until(() => expect(findInTheClear()).toContainEqual(expect.stringContaining(DRAFT)));
  await startAnew();
  phone.leave();
  await phone.pass(15 * MINUTE);
  await phone.entry(ion, ({ operationalState }) => operationalState === 'closed');
  await signOut();

  await phone.signIn(andrei);
  await phone.acceptNotices();
  phone.control.network.disconnect();
  await signOut();
  phone.control.network.connect();

  await phone.signIn(elena);
  await phone.acceptNotices();
  await phone.openLink('kestrane://kiosk');
  await phone.press(/^Bloc de locuințe Aviației/);
  await phone.page.getByRole('tab', { name: 'Cod PIN', exact: true }).click();
  await button(/^Vasile/).click();
  for (const digit of '3456') {
    await button(digit).click();
    await phone.pass(300);
  }
  await shown('Check-in reușit!');
  await phone.pass(3000);
  await part('kiosk-result').waitFor({ state: 'detached' });
  expect(findInTheClear().filter((found) => found.includes('kiosk') || found.includes('nfc'))).toEqual([]);
  await phone.control.application.pressBack();
  await shown('Închizi chioșcul?');
  await phone.press('Ies din cont');
  await shown(SIGN_IN);
  await until(() => expect(findInTheClear()).toEqual([]));
});

test('what a worker had begun to write is there when he comes back', async () => {
  await phone.signIn(ion);
  await part('home-ready-anchor').waitFor();
  await openConversation();
  await until(async () => expect(await answer().inputValue()).toBe(DRAFT));
});
