import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { ion, vasile, elena } = DEMONSTRATION.workers;
const phone = phoneInBrowser();

/** The path of each file under src/app, with something in the place of its parameters. */
const ROUTES = readdirSync(join(__dirname, '../src/app'), { recursive: true, encoding: 'utf8' })
  .filter((file) => file.endsWith('.tsx') && !/_layout|\+not-found/.test(file))
  .map((file) => file.replace(/\.tsx$|\([a-z]+\)\/|index/g, ''))
  .map((path) => path.replace('[action]', 'status').replace('[token]', 'unknown'))
  .sort();
/** The others say something of their own. */
const LEADS_ON: Readonly<Record<string, RegExp>> = {
  'automation/status': /^\/automation(-|\/)status$/,
  'invite/unknown': /^\/magic-link$/,
  qa: /^\/(qa)?$/,
};
/** Draws nothing, to have the whole kit in the bundle. */
const EMPTY = 'ds-catalog';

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
    await page.waitForURL(({ pathname }) => (LEADS_ON[route] ?? new RegExp(`^/${route}$`)).test(pathname));
    // biome-ignore lint/performance/useDomNodeTextContent: what is hidden says nothing
    if (route !== EMPTY) await page.waitForFunction(() => document.body.innerText.trim() !== '');
    const broken = page.getByText(/^(Pagina nu există|A apărut o eroare|Problema persistă)$/).filter({ visible: true });
    if ((await broken.count()) > 0) note(await broken.first().innerText());
  }
  page.removeAllListeners('console');
  expect(faults).toEqual([]);
});
