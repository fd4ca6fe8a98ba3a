/*
 * Makes the office answer the ingest call with invalid_session while a worker checks in, then
 * lifts the fault and waits for his entry to become active. The journal of the office shows that
 * the calls were made.
 */
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const INGEST = 'attendanceMobileIngest:ingestBatch';
const { mihai } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { part } = phone;

test('whose hours are refused under a session that the server renews goes on, and they arrive later', async () => {
  phone.standOn(DEMONSTRATION.sites.aviatiei);
  await phone.beginShift(mihai);
  phone.office.addFault({ target: INGEST, fault: { do: 'fail', data: { code: 'invalid_session' } } });
  await part('tab-pontaj').click();
  await phone.page.getByText('Ești la Bloc de locuințe Aviației').first().waitFor();
  await part('check-in-btn').click();
  const refused = () => phone.office.readJournal().filter(({ name }) => name === INGEST);
  // More than one call means that the phone tried again after the first refusal.
  await until(() => expect(refused().length).toBeGreaterThan(1));
  await phone.pass(MINUTE);
  expect(await phone.page.getByText('Sesiune expirată').count()).toBe(0);

  phone.office.liftFault();
  await phone.entry(mihai, ({ operationalState }) => operationalState === 'active');
});
