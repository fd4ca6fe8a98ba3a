import { join } from 'node:path';
import { EMPTY_ROUTE, ON_THE_WAY, ROUTES, whereItLeads } from '@simulator/testing/routes';
import { until } from '@simulator/testing/until';
import { storageOf } from '@/platform/node/storageOf';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { ion, vasile } = DEMONSTRATION.workers;
const phone = phoneInBrowser();

const SECOND = 1000;
const TYPED = 'Scris pe jumătate';
/** They lead to another screen, or hold nobody's work. */
const LEADING = /^(qa|invite|automation|kiosk|magic-link|login|$)/;

beforeAll(() => phone.allowEverything());

const storedToken = () => storageOf(join(phone.folder, 'phone')).secureStore.getItem('session_token');

/** The worker looks at something else for a moment, as he does when he takes a photo, and has a new token when he is back. */
async function renewToken(workerId: string): Promise<void> {
  const earlier = await storedToken();
  phone.office.rotateToken({ workerId });
  phone.control.application.setState('background');
  phone.control.application.setState('active');
  await until(async () => expect([null, earlier]).not.toContain(await storedToken()));
}

/** Runs in the browser. A bar that says how far something has come is no sign of waiting. */
const isAtRest = () =>
  ![...document.querySelectorAll('[role=progressbar]:not([aria-valuenow])')].some(
    (one) =>
      one.checkVisibility({ visibilityProperty: true, opacityProperty: true }) &&
      !one.closest('[aria-hidden=true], [inert]'),
  );

/** Runs in the browser: writes into what is empty, and notes from now on what is taken from under the worker's hands. */
function beginSomething(typed: string): void {
  const isSeen = (element: Element) => element.checkVisibility({ visibilityProperty: true, opacityProperty: true });
  const nameOf = (element: HTMLElement) =>
    `${element.dataset.testid ?? element.getAttribute('aria-label') ?? element.tagName}: ${element.textContent.slice(0, 60)}`;
  const fields = [...document.querySelectorAll<HTMLInputElement>('input:not([type=file]), textarea')].filter(isSeen);
  for (const field of fields.filter(({ value, readOnly }) => !value && !readOnly)) {
    const prototype = field instanceof HTMLTextAreaElement ? HTMLTextAreaElement : HTMLInputElement;
    Object.getOwnPropertyDescriptor(prototype.prototype, 'value')!.set!.call(field, typed);
    field.dispatchEvent(new Event('input', { bubbles: true }));
  }
  const lost: string[] = [];
  // What nobody can press yet may go with what it waits for.
  const within = '[data-testid], [role]:not([aria-disabled=true]), input, textarea';
  const standing = new Set([...document.querySelectorAll<HTMLElement>(within)].filter(isSeen));
  const watch = new MutationObserver((changes) => {
    for (const { removedNodes, addedNodes } of changes) {
      for (const node of removedNodes) {
        if (!(node instanceof HTMLElement)) continue;
        const gone = [node, ...node.querySelectorAll<HTMLElement>('*')].filter((one) => standing.delete(one));
        lost.push(...gone.slice(0, 3).map((one) => `${nameOf(one)} was taken away`));
      }
      for (const node of addedNodes) {
        if (!(node instanceof HTMLElement)) continue;
        const isLoading = [node, ...node.querySelectorAll('*')].some((one) =>
          one.matches('[role=progressbar]:not([aria-valuenow])'),
        );
        if (isLoading) lost.push(`${nameOf(node)} is loaded again`);
      }
    }
  });
  watch.observe(document.body, { childList: true, subtree: true });
  Object.assign(window, {
    lost,
    readFields: () => fields.map(({ value }) => value),
    stopWatching: () => watch.disconnect(),
  });
}

/** Runs in the browser: the buttons of a screen that has failed to load something. */
const readRetries = () =>
  [...document.querySelectorAll('[role=button], button')]
    .filter((one) => one.checkVisibility({ visibilityProperty: true }) && !one.closest('[aria-hidden=true], [inert]'))
    .map((one) => one.textContent)
    .filter((label) => /încearcă|din nou/i.test(label));

test.each([
  ['a worker', ion],
  ['a site chief', vasile],
])('the token of %s is renewed on each screen, and nothing that he sees or makes changes', async (_, workerId) => {
  const { page } = phone;
  await phone.handTo(workerId);
  await phone.consent();
  await page.getByTestId('home-ready-anchor').waitFor();
  // What the first sync passes bring may change a screen, too.
  await phone.pass(10 * MINUTE);

  const open = async (route: string) => {
    await until(async () => {
      await phone.openLink(`kestrane://${route}`);
      await page.waitForURL(({ pathname }) => whereItLeads(route).test(pathname), { timeout: 15_000 });
    });
    for (const screen of ON_THE_WAY) await page.getByTestId(screen).waitFor({ state: 'detached' });
  };
  const faults: string[] = [];
  for (const route of ROUTES.filter((one) => !LEADING.test(one) && one !== EMPTY_ROUTE)) {
    await open(route);
    await phone.pass(SECOND);
    await page.waitForFunction(isAtRest);
    const retries = await page.evaluate(readRetries);
    await page.evaluate(beginSomething, TYPED);
    const written = await page.evaluate('readFields()');
    await renewToken(workerId);
    await phone.pass(SECOND);
    faults.push(...((await page.evaluate('lost')) as string[]).map((one) => `${route}: ${one}`));
    expect([route, await page.evaluate('readFields()')]).toEqual([route, written]);
    await page.evaluate('stopWatching()');

    // Once more, between his tap and the answers.
    await open('');
    await Promise.all([renewToken(workerId), open(route)]);
    await until(async () => expect([route, ...(await page.evaluate(readRetries))]).toEqual([route, ...retries]));
  }
  expect(faults).toEqual([]);
});
