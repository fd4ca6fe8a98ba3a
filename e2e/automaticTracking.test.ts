import { DEMONSTRATION, HOUR, MINUTE, phoneInBrowser } from './phone';

const { ion } = DEMONSTRATION.workers;
const phone = phoneInBrowser();

const part = (id: string) => phone.page.getByTestId(id);
const button = (name: string) => phone.page.getByRole('button', { name, exact: true });
const hasArrived = () => phone.page.getByRole('heading', { name: 'Acasă', exact: true }).waitFor();

/** Waits for the native core to know the worker and to be allowed everything that it needs. */
async function watched(): Promise<void> {
  while (!(await phone.control.attendanceCore.projection())?.trackingEnabled) await phone.page.waitForTimeout(50);
}

test('a day at work is recorded without a button, while the application is closed as well', async () => {
  phone.simulator.backend.change((db) => db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice: false }));
  // Until then the phone lies in its box: nothing of it wakes.
  phone.control.attendanceCore.setInstalled(false);
  await phone.passUntilShift(ion);
  phone.control.attendanceCore.setInstalled(true);

  await phone.signIn(ion);
  await part('consent-read-checkbox').click();
  await part('consent-accept-btn').click();
  await button('OK').click();
  await part('permissions-enable-all-btn').click();
  await button('Reîncearcă: Funcționare în fundal').click();
  await button('Continuă').click();
  await button('Am înțeles, începe').click();
  await hasArrived();
  await phone.pass(10_000);
  await watched();

  await phone.kill();
  phone.standOn(DEMONSTRATION.sites.aviatiei);
  const arrivedAt = phone.control.time.now();
  await phone.pass(20 * MINUTE);
  await phone.open();
  await hasArrived();
  const { _id } = await phone.entry(ion, ({ operationalState }) => operationalState === 'active');

  await phone.pass(2 * HOUR);
  phone.leave();
  const leftAt = phone.control.time.now();
  await phone.pass(10 * MINUTE);
  const { checkIn, checkOut } = await phone.entry(ion, (entry) => entry._id === _id && entry.checkOut !== undefined);
  expect(Math.abs(checkIn - arrivedAt)).toBeLessThan(MINUTE);
  expect(Math.abs(checkOut! - leftAt)).toBeLessThan(MINUTE);
});
