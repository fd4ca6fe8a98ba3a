/*
 * Drives the simulator's panel, which shows the application in a frame beside buttons for the
 * phone. The tests share one phone and run in order: the back key's test needs the sign-in screen,
 * so the test that signs a worker in comes last. One test opens a page of another origin to see
 * that the panel's controls stay closed to it.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const phone = phoneInBrowser();

test('the panel shows the phone with the application on it, and can kill it and open it again', async () => {
  const { page, simulator, control } = phone;
  await page.setViewportSize({ width: 1400, height: 900 });
  await page.goto(simulator.panelAddress);
  const screen = page.frameLocator('iframe[title=Orvanta]');
  const application = screen.locator('#root > *').first();
  await application.waitFor();

  await page.getByRole('button', { name: 'Kill' }).click();
  // After a kill the frame shows this link in place of the application.
  await screen.getByRole('link', { name: 'Open Orvanta' }).waitFor();
  expect(control.application.isRunning()).toBe(false);
  await page.getByRole('button', { name: 'Open', exact: true }).click();
  await application.waitFor();
  expect(control.application.isRunning()).toBe(true);
});

test('no page of another origin can do what the panel can', async () => {
  const elsewhere = createServer((_, response) => response.setHeader('Content-Type', 'text/html').end('<p>hello'));
  // Port 0 lets the system choose a free one. A different port is enough to make another origin.
  await new Promise<void>((listening) => elsewhere.listen(0, '127.0.0.1', listening));
  const stranger = await phone.browser.newPage();
  await stranger.goto(`http://127.0.0.1:${(elsewhere.address() as AddressInfo).port}`);
  const { panelAddress, address } = phone.simulator;

  const refusals = await stranger.evaluate(
    async ([panel, origin]) => {
      // Turns an attempt into a plain answer: true where it failed, false where it went through.
      const isRefused = (attempt: Promise<unknown>) =>
        attempt.then(
          () => false,
          () => true,
        );
      // Browsers let a page open a socket to another origin, so it is the server that has to turn
      // this one down.
      const connecting = new Promise((open, fail) => {
        const socket = new WebSocket(`${origin!.replace('http', 'ws')}/phone/panel`);
        socket.onopen = open;
        socket.onerror = fail;
      });
      const fault = JSON.stringify({ target: 'workers:getMe', fault: { do: 'hide' } });
      // In this mode the browser sends the request but hides the answer, so the page cannot tell
      // whether it worked. That is why the list of faults is checked afterwards.
      await fetch(`${origin}/control/addFault`, { method: 'POST', mode: 'no-cors', body: fault });
      const frame = Object.assign(document.createElement('iframe'), { src: panel });
      // Listened for before the frame is added, so the event cannot be missed. A frame that was
      // refused also reports that it has loaded, with the browser's error page in it.
      const loaded = new Promise((done) => frame.addEventListener('load', done));
      document.body.append(frame);
      await loaded;
      // Without the server's leave a page may not read an answer from another origin, and the
      // fetch fails.
      return [await isRefused(connecting), await isRefused(fetch(`${origin}/panel/ledger`))];
    },
    [panelAddress, address],
  );
  expect(refusals).toEqual([true, true]);
  expect(phone.office.listFaults()).toEqual([]);
  expect(stranger.frames()[1]!.url()).toMatch(/^chrome-error:/);
  await stranger.close();
  // Connections that are kept alive would hold up the closing of the server.
  elsewhere.closeAllConnections();
  elsewhere.close();
});

test('the back key goes back through the screens, and then leaves the application', async () => {
  const { page, simulator } = phone;
  await page.goto(simulator.panelAddress);
  const screen = page.frameLocator('iframe[title=Orvanta]');
  const signIn = screen.getByText('Ești muncitor?');
  await signIn.waitFor();
  await page.getByRole('button', { name: 'The phone', exact: true }).click();
  // Puts a second screen over the sign-in, so that the back key has somewhere to go back to.
  await page.getByRole('textbox', { name: 'Link' }).fill('kestrane://terms');
  await page.getByRole('button', { name: 'Open the link' }).click();
  await signIn.waitFor({ state: 'hidden' });

  const backKey = page.getByRole('button', { name: 'Press the back key' });
  await backKey.click();
  await signIn.waitFor();
  // The first press closed a screen and left the application in front; the second finds none to go
  // back to.
  expect(phone.control.application.state()).toBe('active');
  await backKey.click();
  await page.getByRole('dialog', { name: 'Orvanta is in the background' }).waitFor();
});

test('the panel stays with the worker whose phone is replaced', async () => {
  const { page, simulator } = phone;
  phone.allowEverything();
  await page.goto(simulator.panelAddress);
  await phone.signIn(DEMONSTRATION.workers.vasile);
  const screen = page.frameLocator('iframe[title=Orvanta]');
  // Clicked through the frame, since the phone's own helper for consent looks in the outer page,
  // which is the panel here.
  await screen.getByTestId('consent-read-checkbox').click();
  await screen.getByTestId('consent-accept-btn').click();
  const vasile = page.getByRole('button', { name: 'Vasile Munteanu', pressed: true });
  await vasile.waitFor();

  await page.getByRole('button', { name: 'The phone', exact: true }).click();
  await page.getByRole('button', { name: 'Replace the phone' }).click();
  await page.getByRole('button', { name: 'The day', exact: true }).click();
  await page.getByText('Nobody is configured').waitFor();
  // Checked once the panel shows the new phone's empty state, so it is not the selection from
  // before the replacement that is seen.
  expect(await vasile.isVisible()).toBe(true);
});
