import { BROKEN, EMPTY_ROUTE, ROUTES, whereItLeads } from '@simulator/testing/routes';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { ion, vasile, elena } = DEMONSTRATION.workers;
const phone = phoneInBrowser();

beforeAll(async () => {
  phone.allowEverything();
  await phone.page.setViewportSize({ width: 360, height: 640 });
});

test.each([
  ['a worker', ion],
  ['a site chief', vasile],
  ['a manager', elena],
])('%s finds something on every route, and none breaks', async (_, workerId) => {
  const { page } = phone;
  await phone.handTo(workerId);
  await phone.consent();
  await page.getByTestId('home-ready-anchor').waitFor();

  const faults: string[] = [];
  let route = '';
  const note = (fault: string) => faults.push(`${route}: ${fault}`);
  page.on('pageerror', (error) => note(String(error)));
  page.on('console', (message) => {
    // The browser itself reports each refusal of the server.
    if (message.type() === 'error' && !message.text().startsWith('Failed to load resource')) note(message.text());
  });
  for (route of ROUTES) {
    await phone.openLink(`kestrane://${route}`);
    await page.waitForURL(({ pathname }) => whereItLeads(route).test(pathname));
    // biome-ignore lint/performance/useDomNodeTextContent: what is hidden says nothing
    if (route !== EMPTY_ROUTE) await page.waitForFunction(() => document.body.innerText.trim() !== '');
    const broken = page.getByText(BROKEN).filter({ visible: true });
    if ((await broken.count()) > 0) note(await broken.first().innerText());
  }
  page.removeAllListeners('console');
  expect(faults).toEqual([]);
});
