import { signInLink } from '@simulator/start';
import { DEMONSTRATION, HOUR, MINUTE, phoneInBrowser } from './phone';

const { ion, andrei } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { part, button } = phone;

test('opened in mid-shift asks first and names the visit; a no leaves the visit and the link as they were', async () => {
  const shown = (words: string | RegExp) => phone.page.getByText(words).first().waitFor();
  const isOpen = ({ operationalState }: { operationalState?: string }) => operationalState === 'active';
  await phone.beginShift(ion);
  phone.standOn(DEMONSTRATION.sites.aviatiei);
  await phone.pass(10 * MINUTE);
  await phone.entry(ion, isOpen);

  const link = signInLink(phone.office.createSignInLink({ workerId: andrei }));
  await phone.openLink(link);
  await shown('Linkul este pentru Andrei Dumitru');
  await shown(/^Ion Popescu e în tură la .+, din \d\d:\d\d\. Încheie tura înainte/);
  await button('Continuă ca Ion Popescu').click();
  await part('home-ready-anchor').waitFor();
  await phone.entry(ion, isOpen);

  // Also where the link itself starts the application.
  await phone.kill();
  await phone.openLink(link);
  await button('Schimbă contul pe Andrei Dumitru').click();
  await part('tracking-consent-screen').waitFor();
});

test('after a yes the visit stays its worker’s: a colleague inherits nothing, and it ends once he himself has left', async () => {
  const today = (workerId: string) =>
    phone.office.listEntries({ workerId }).filter(({ checkIn }) => checkIn > phone.control.time.now() - 6 * HOUR);
  const [visit] = today(ion);
  await phone.acceptNotices();
  await phone.pass(20 * MINUTE);
  expect([today(andrei), today(ion)]).toEqual([[], [visit]]);

  await phone.signIn(ion);
  await part('home-ready-anchor').waitFor();
  const isWatched = async () =>
    expect((await phone.control.attendanceCore.projection())?.activeSession?.workerId).toBe(ion);
  await phone.passUntil(isWatched);
  phone.leave();
  await phone.passUntil(() => expect(today(ion)).toMatchObject([{ operationalState: 'closed' }]));
  expect([today(andrei), today(ion)[0]!.checkIn]).toEqual([[], visit!.checkIn]);
});
