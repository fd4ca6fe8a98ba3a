/*
 * Follows a notice about approved leave from the office into the open application, the phone's
 * tray and a start from the closed application. Then the phone passes to another worker, who must
 * find neither the entry in the list nor the notice in the tray.
 */
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { ion, andrei } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { button } = phone;

const heading = (name: string) => phone.page.getByRole('heading', { name, exact: true });
const tray = () => phone.control.notifications.state().shown;

/**
 * Compares the whole tray, in order. Without titles it waits for the tray to be empty.
 */
const inTray = (...titles: string[]) => until(() => expect(tray().map(({ content }) => content.title)).toEqual(titles));

async function signIn(workerId: string): Promise<void> {
  await phone.signIn(workerId);
  await phone.consent();
  await phone.page.getByTestId('home-ready-anchor').waitFor();
}

test('a worker hears of a decision, opens it from the closed application, and leaves nothing to the next one', async () => {
  phone.allowEverything();
  await signIn(ion);
  await button('Notificări').click();
  await phone.page.getByText('Nicio notificare nouă').waitFor();
  phone.approveLeave(ion);
  await phone.page.getByText('Cererea ta de concediu a fost aprobată').filter({ visible: true }).waitFor();
  await inTray('Cererea ta de concediu a fost aprobată');

  await phone.kill();
  // Tapped while the application is closed: the start that follows must still lead to the leave
  // screen.
  phone.control.notifications.tap(tray()[0]!.identifier);
  await phone.open();
  await heading('Concedii și absențe').waitFor();

  phone.approveLeave(ion);
  // One title although leave was approved twice: the notice tapped before is gone from the tray.
  await inTray('Cererea ta de concediu a fost aprobată');
  await phone.kill();
  await signIn(andrei);
  await button('Notificări').click();
  await phone.page.getByText('Nicio notificare nouă').waitFor();
  await inTray();
});
