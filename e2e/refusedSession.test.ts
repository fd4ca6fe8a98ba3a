import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { mihai } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { part } = phone;

test('whoever has just signed in does not read that his session has expired', async () => {
  const dialog = phone.page.getByText('Sesiune expirată');
  phone.standOn(DEMONSTRATION.sites.aviatiei);
  await phone.beginShift(mihai);
  const refusal = { do: 'fail', data: { code: 'invalid_session' } } as const;
  phone.office.addFault({ target: 'attendanceMobileIngest:ingestBatch', fault: refusal });
  await part('tab-pontaj').click();
  await phone.page.getByText('Ești la Bloc de locuințe Aviației').first().waitFor();
  await part('check-in-btn').click();
  await dialog.waitFor();

  phone.office.liftFault();
  await phone.signIn(mihai);
  await part('home-ready-anchor').waitFor();
  await phone.pass(MINUTE);
  expect(await dialog.count()).toBe(0);
});
