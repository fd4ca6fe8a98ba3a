/*
 * Sends commands from the office's panel to a signed-in worker and follows them to the notices on
 * his phone and back to the receipts on the panel. First comes a message over a working network,
 * then commands given while the phone is offline, one of which is cancelled. The order matters:
 * the phone must have its manifest and a push token before anything is sent.
 */
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { ion } = DEMONSTRATION.workers;
const phone = phoneInBrowser();

/**
 * Other notices of the application are left out by the prefix of their id.
 */
const tray = () =>
  phone.control.notifications
    .state()
    .shown.filter(({ content }) => String(content.data?.notificationId).startsWith('mobile-agent:'));

test('what the office sends from the panel reaches the worker, at once or with the first push on a network', async () => {
  phone.control.permissions.set('notifications', 'granted');
  await phone.signIn(ion);
  await until(() => expect(phone.office.readAgent({ workerId: ion }).hasManifest).toBe(true));
  await until(() => expect(phone.simulator.backend.change((db) => db.all('pushTokens'))).toHaveLength(1));

  const { page } = phone;
  await page.setViewportSize({ width: 1400, height: 1100 });
  await page.goto(phone.simulator.panelAddress);
  await page.getByRole('button', { name: 'The office' }).click();
  const card = page.getByRole('region', { name: 'Commands to the phone' });
  const send = async (label: string, text: string) => {
    await card.getByRole('combobox').selectOption({ label });
    await card.getByLabel('Text', { exact: true }).fill(text);
    await card.getByRole('button', { name: 'Send' }).click();
    await card.getByText(text).waitFor();
  };
  // Two exchanges at once bring a command's two receipts in either order.
  const succeeded = (count: number) =>
    card
      .getByText(/^(persisted, succeeded|succeeded, persisted)$/)
      .nth(count - 1)
      .waitFor();

  await send('A message', 'Mâine la 7');
  await succeeded(1);

  phone.control.network.disconnect();
  const wakesPhone = card.getByLabel('Wake the phone by a push');
  await wakesPhone.click();
  // Cancelled while the phone is offline, so it must not arrive: three commands succeed in all,
  // and the tray holds one "Mesaj nou", not two.
  await send('A message', 'Greșit');
  await card.getByRole('button', { name: 'Cancel' }).click();
  await send('Notice of a task', 'Zid la parter');
  // The phone has ended the application by then, or has not: only a push is sure to start it.
  phone.control.network.connect();
  // The second click sets the checkbox back, so this last command goes with a push. It also brings
  // the task's notice, which was left waiting.
  await wakesPhone.click();
  await send('Notice of a document', 'Fișa de instruire');
  await succeeded(3);
  expect(tray().map(({ content }) => content.title)).toEqual([
    'Mesaj nou',
    'Lucrare nouă: Zid la parter',
    'Document de confirmat',
  ]);

  // Opening the notice is reported to the office too, which the panel shows next.
  await phone.control.notifications.tap(tray()[0]!.identifier);
  await card.getByText('Opened a notice').waitFor();
  await page.getByRole('region', { name: 'The phone’s outboxes' }).getByText('6 done').waitFor();
});
