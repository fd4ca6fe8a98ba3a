import { functions } from '@simulator/backend/functions';
import { ON_THE_WAY, ROUTES, whereItLeads } from '@simulator/testing/routes';
import { until } from '@simulator/testing/until';
import { DEMONSTRATION, phoneInBrowser } from './phone';

/** The chief of a site has a worker's lists, and some of his own. */
const { vasile } = DEMONSTRATION.workers;
const phone = phoneInBrowser();

/** How a page says that there is none, or nothing left to do. */
const NONE = [
  /^0\b(?!:)|\(0\)|· 0$/,
  /^Nici(o|un|una) |^Nimic |^Încă (nu ai|nicio) |^Nu (ai|sunt|există|s-au găsit|apar|ești trecut) |fără nicio/,
  /nu are (încă )?un |vor apărea aici|este liberă|nu mai e(ste)? (activ|disponibil)|\bsunt la zi\b/,
];

/** Said of what the phone itself keeps, and has read; or of no list at all. */
const KNOWN = [
  // His own attendance: the ledger has no visit of today.
  '0 min',
  'Nu sunt pontaje blocate',
  'Nu apar înregistrări blocate în lista disponibilă. Starea trimiterii se vede în Ore.',
  'Nimic în afara programului tău',
  'Nu ești conectat la internet acum.',
  // Nobody has named any: the route is opened without one.
  'Elementul nu mai este activ',
];

/** Runs in the browser, from before the application's start: keeps whatever each page says, be it for a moment. */
function noteWhatIsSaid(): void {
  const said = new Set<string>();
  Object.assign(globalThis, { said });
  const isShown = (element: Element) =>
    element.checkVisibility({ visibilityProperty: true, opacityProperty: true }) &&
    !element.closest('[aria-hidden=true], [inert]');
  const note = () => {
    for (const element of document.querySelectorAll('[dir=auto]')) {
      const words = element.children.length === 0 && element.textContent.trim();
      if (words && isShown(element)) said.add(`${location.pathname}: ${words}`);
    }
  };
  const follow = () =>
    new MutationObserver(note).observe(document, { subtree: true, childList: true, characterData: true });
  document.addEventListener('DOMContentLoaded', follow);
}

const loseAll = (targets: readonly string[]) => {
  for (const target of targets) phone.office.addFault({ target, fault: { do: 'drop', lost: 'request' } });
};

const NETWORKS = {
  'without a network': { cut: () => phone.control.network.disconnect(), waitMs: 1000 },
  'on a network that lets nothing through': { cut: () => loseAll(['*']), waitMs: 20_000 },
};

async function openEveryPage(network: keyof typeof NETWORKS): Promise<string[]> {
  const { cut, waitMs } = NETWORKS[network];
  await phone.kill();
  cut();
  await phone.open();
  await phone.part('home-ready-anchor').waitFor();
  for (const route of ROUTES) {
    await until(async () => {
      await phone.openLink(`kestrane://${route}`);
      await phone.page.waitForURL(({ pathname }) => whereItLeads(route).test(pathname), { timeout: 15_000 });
    });
    for (const screen of ON_THE_WAY) await phone.part(screen).waitFor({ state: 'detached' });
    await phone.pass(waitMs);
  }
  const said = await phone.page.evaluate(() => [...(globalThis as unknown as { said: Set<string> }).said]);
  phone.control.network.connect();
  phone.office.liftFault();
  return said;
}

beforeAll(async () => {
  phone.allowEverything();
  await phone.page.addInitScript(noteWhatIsSaid);
  // Nothing but his sign-in comes through.
  loseAll(Object.keys(functions));
  await phone.handTo(vasile);
  await phone.consent();
  await phone.part('home-ready-anchor').waitFor();
});

function testEveryPage(known: readonly string[]): void {
  test.each(Object.keys(NETWORKS) as (keyof typeof NETWORKS)[])(
    'says "none" only of what it has read, %s',
    async (network) => {
      const said = await openEveryPage(network);
      expect(said.length).toBeGreaterThan(300);
      const isFalse = (line: string) => {
        const words = line.slice(line.indexOf(': ') + 2);
        return NONE.some((none) => none.test(words)) && !known.includes(words);
      };
      expect(said.filter(isFalse)).toEqual([]);
    },
  );
}

describe('a phone that has none of his data', () => testEveryPage(KNOWN));

describe('a phone that has a week of his data', () => {
  beforeAll(async () => {
    phone.office.liftFault();
    await phone.kill();
    await phone.open();
    await phone.part('home-ready-anchor').waitFor();
    await phone.openPath('/ore');
    await phone.part('hours-row').nth(4).waitFor();
    await phone.pass(60_000);
  });

  // The office has told him of everything that there is, and the phone remembers.
  testEveryPage([...KNOWN, 'Nicio notificare nouă']);

  test('lets him name his sites in a dispute without a network', async () => {
    await phone.kill();
    phone.control.network.disconnect();
    await phone.openLink('kestrane://ore');
    await phone.part('hours-row').first().click();
    await phone.press('Contestă această zi');
    await phone.press(/^Locație greșită\./);
    await phone.page.getByRole('radio', { name: /Aviației/ }).waitFor();
  });

  test.each([
    ['/calendar', 'Actualizează istoricul', 'secureTimeEntries:getMyMonthEntriesPageForSession'],
    ['/verificare', 'Încearcă din nou', 'tasks:listSiteReviewQueueForSession'],
  ])('asks again at a press on %s when nobody has answered', async (path, button, name) => {
    phone.control.network.connect();
    loseAll(['*']);
    await phone.openPath(path);
    await phone.pass(25_000);
    await phone.button(button).waitFor();
    const asked = () => phone.office.readJournal().filter((entry) => entry.name === name).length;
    const before = asked();
    await phone.press(button);
    await until(() => expect(asked()).toBeGreaterThan(before));
    phone.office.liftFault();
  });
});
