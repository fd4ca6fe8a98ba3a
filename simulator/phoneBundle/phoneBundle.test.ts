import { DEMONSTRATION, PhoneWithBundle } from './phone';

const { ion } = DEMONSTRATION.workers;
let phone: PhoneWithBundle;

beforeAll(async () => {
  phone = await PhoneWithBundle.switchOn();
  phone.allowEverything();
});
afterEach(() => expect([...phone.faults]).toEqual([]));
afterAll(() => phone?.switchOff());

const home = () => phone.until(() => expect(phone.screen.texts()).toContain('Bună dimineața, Ion'));

test('no package is in the bundle in two forms', () => {
  expect(phone.bundle.packagesInTwoForms()).toEqual([]);
});

test('a worker signs in by his link, and is at home again after Android has ended the application', async () => {
  await phone.signIn(ion);
  await phone.until(() => phone.screen.touch('consent-read-checkbox'));
  await phone.until(() => phone.screen.touch('consent-accept-btn'));
  await home();

  await phone.control.application.kill();
  await phone.open();
  await home();
});
