import { timeOf } from '@simulator/panel/page/format';
import { BROKEN, EMPTY_ROUTE, ON_THE_WAY, ROUTES, whereItLeads } from '@simulator/testing/routes';
import { until } from '@simulator/testing/until';
import { offerLetterSizes, setLetterSize } from './letterSize';
import { DEMONSTRATION, HOUR, MINUTE, phoneInBrowser } from './phone';
import { followWhatIsSaid, readWhatIsSaid, wordsOf } from './said';

const { ion, andrei, vasile, elena } = DEMONSTRATION.workers;
const { aviatiei } = DEMONSTRATION.sites;
const phone = phoneInBrowser();

const SMALLEST = { width: 360, height: 640 };
/** The usual letters, and the largest of most phones. */
const LETTER_SIZES = [1, 1.3];

beforeAll(async () => {
  phone.allowEverything();
  await phone.page.setViewportSize(SMALLEST);
  await offerLetterSizes(phone.page);
});

/** A list has two lines for what an entry is about. */
const EXCERPTS = [
  'Balustrada provizorie a fost scoasă pentru transportul cărămizii.',
  'Stâlpii S4–S9 și grinda de pe axa C. Betonul vine poimâine dimineață.',
];

/** Runs in the browser: the texts whose end is missing, and those with a word that goes on in the next line. */
function findCutTexts(excerpts: string[]): string[] {
  const texts = [...document.querySelectorAll<HTMLElement>('[dir=auto]')].filter(
    (text) => text.checkVisibility({ visibilityProperty: true }) && !text.closest('[aria-hidden=true], [inert]'),
  );
  const isCut = (text: HTMLElement) =>
    getComputedStyle(text).overflow !== 'visible' &&
    (text.scrollWidth > text.clientWidth + 1 || text.scrollHeight > text.clientHeight + 1);
  const range = document.createRange();
  const isBroken = (text: HTMLElement) =>
    [...text.childNodes].some((part) =>
      [...(part.nodeValue ?? '').matchAll(/\p{L}+/gu)].some(({ 0: word, index }) => {
        range.setStart(part, index);
        range.setEnd(part, index + word.length);
        return new Set([...range.getClientRects()].map(({ top }) => top)).size > 1;
      }),
    );
  return texts
    .filter((text) => !excerpts.includes(text.textContent))
    .flatMap((text) =>
      [isCut(text) && 'cut off', isBroken(text) && 'broken in a word']
        .filter(Boolean)
        .map((fault) => `"${text.textContent}" is ${fault}`),
    );
}

/** Runs in the browser: the controls that say nothing to a screen reader, and those that no finger can come to or hit. */
function findLostControls(): string[] {
  const isSeen = (control: Element) => control.checkVisibility({ visibilityProperty: true, opacityProperty: true });
  const nameOf = (control: HTMLElement) => {
    const labels = (control.getAttribute('aria-labelledby') ?? '').split(' ').map((id) => document.getElementById(id));
    // biome-ignore lint/performance/useDomNodeTextContent: what is hidden says nothing
    const written = [control, ...labels].map((element) => element?.innerText ?? '').join(' ');
    const given = ['aria-label', 'placeholder', 'alt', 'title'].map((name) => control.getAttribute(name) ?? '');
    // Icons are letters of a font of their own.
    return [...given, written.replace(/\p{Co}/gu, '')].join(' ').trim();
  };
  const isInReach = (control: HTMLElement) => {
    control.scrollIntoView({ block: 'center', behavior: 'instant' });
    // A script moves also what no finger can.
    for (let box = control.parentElement; box; box = box.parentElement) {
      if (box.scrollLeft > 0 && !/auto|scroll/.test(getComputedStyle(box).overflowX)) return false;
    }
    const { left, top, width, height } = control.getBoundingClientRect();
    const hit = document.elementFromPoint(left + width / 2, top + height / 2);
    return hit !== null && (control.contains(hit) || hit.contains(control));
  };
  const roles = ['button', 'link', 'checkbox', 'radio', 'switch', 'tab'].map((role) => `[role=${role}]`);
  // What lies behind an open sheet or an earlier screen is nobody's control now.
  const controls = [...document.querySelectorAll<HTMLElement>([...roles, 'a', 'input', 'textarea'].join())].filter(
    (control) => isSeen(control) && !control.closest('[aria-hidden=true], [inert]'),
  );
  const lost = controls.flatMap((control) => {
    const name = nameOf(control);
    if (!name) return [`a control without a name: ${control.outerHTML.slice(0, 200)}`];
    const { width, height } = control.getBoundingClientRect();
    if (Math.min(width, height) < 44) return [`"${name}" is only ${width} × ${height} large`];
    return isInReach(control) ? [] : [`"${name}" is out of reach`];
  });
  // The page stands at its last control now.
  const wayBack = controls.find((control) => nameOf(control) === 'Înapoi');
  if (wayBack && wayBack.getBoundingClientRect().bottom <= 0) lost.push('the way back has scrolled away');
  return lost;
}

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
    // A browser that is still busy with where the last screen has moved on to may go back there.
    await until(async () => {
      await phone.openLink(`kestrane://${route}`);
      await page.waitForURL(({ pathname }) => whereItLeads(route).test(pathname), { timeout: 15_000 });
    });
    for (const screen of ON_THE_WAY) await page.getByTestId(screen).waitFor({ state: 'detached' });
    // biome-ignore lint/performance/useDomNodeTextContent: what is hidden says nothing
    if (route !== EMPTY_ROUTE) await page.waitForFunction(() => document.body.innerText.trim() !== '');
    const broken = page.getByText(BROKEN).filter({ visible: true });
    if ((await broken.count()) > 0) note(await broken.first().innerText());
    for (const size of LETTER_SIZES) {
      await setLetterSize(page, size);
      // A screen that still slides in covers its neighbour's buttons, or its own are on their way.
      let lost: string[] = [];
      await until(async () => {
        lost = [...(await page.evaluate(findLostControls)), ...(await page.evaluate(findCutTexts, EXCERPTS))];
        expect(lost).toEqual([]);
      }).catch((error) => {
        for (const fault of lost.length > 0 ? lost : [String(error)]) note(`with letters × ${size}, ${fault}`);
      });
    }
    await setLetterSize(page, 1);
  }
  page.removeAllListeners('console');
  expect(faults).toEqual([]);
});

/**
 * What three screens say of today's hours, the seconds and the wording left out. Behind another one each of them stands
 * still, and is read only once it has caught up with the newest visit.
 */
async function readTodaysHours(homeSays: RegExp, newestSince: string) {
  const { page, part } = phone;
  /** A dash is what a screen says while it still reads. */
  const spoken = async (label: RegExp) => {
    const found = page.getByLabel(label).filter({ visible: true }).first();
    return label.exec((await found.getAttribute('aria-label'))!)![1];
  };
  await phone.openLink('kestrane://');
  const home = { hours: await spoken(homeSays), words: await part('home-hero').innerText() };
  await phone.openLink('kestrane://ore');
  await part('hours-row').filter({ hasText: newestSince }).first().waitFor();
  const rows = (await part('hours-row').allInnerTexts()).filter((row) => row.startsWith('AZI'));
  await phone.openLink('kestrane://calendar');
  const calendar = await spoken(/^Azi · (?:telefon|în tură): (\d.*)$/);
  return { home, rows, calendar };
}

test('home, attendance, "Ore" and the calendar tell the same of the same hours, and the shift can be ended at once', async () => {
  const { page, part } = phone;
  await phone.handTo(ion);
  await part('home-ready-anchor').waitFor();
  await phone.passUntilShift(ion);
  const visit = async (isIt: (entry: { checkOut?: number }) => boolean) => phone.entry(ion, isIt);
  phone.standOn(aviatiei);
  await phone.pass(10 * MINUTE);
  const { checkIn } = await visit(({ checkOut }) => !checkOut);
  await phone.pass(HOUR);
  phone.leave();
  await phone.passUntil(
    () => expect(phone.office.listEntries({ workerId: ion })[0]?.checkOut).toBeTruthy(),
    5 * MINUTE,
  );
  await until(async () => {
    const { home, rows, calendar } = await readTodaysHours(/^ZI ÎNCHEIATĂ.*Ore azi: (\d.*)$/, timeOf(checkIn));
    expect([calendar, ...rows]).toEqual([home.hours, expect.stringContaining(home.hours!)]);
  });

  await phone.pass(30 * MINUTE);
  phone.standOn(aviatiei);
  await phone.pass(20 * MINUTE);
  const again = await visit(({ checkOut }) => !checkOut);
  await until(async () => {
    const { home, rows, calendar } = await readTodaysHours(/^ÎN TURĂ.*Ore azi: (\d.*)$/, timeOf(again.checkIn));
    expect(calendar).toBe(home.hours);
    expect(home.words).toContain(`de la ${timeOf(checkIn)}`);
    expect(rows[0]).toContain(timeOf(again.checkIn));
  });

  await phone.openLink('kestrane://pontaj');
  await until(async () => expect(await part('pontaj-screen').innerText()).toContain(`din ${timeOf(again.checkIn)}`));
  const [stop, tabs] = [part('check-out-hold-btn'), page.getByRole('tablist').filter({ visible: true })];
  const [button, bar] = [(await stop.boundingBox())!, (await tabs.boundingBox())!];
  expect(button.y + button.height).toBeLessThanOrEqual(bar.y);
});

describe('a slow phone whose application was closed', () => {
  const slowPhone = phoneInBrowser();
  const SLOWDOWN = 2;

  /** They tell a worker nothing of his own, or ask him until it is known what he has answered. */
  const TELLS_NOTHING =
    /^(auto|calibration|debug|ds-|invite|kiosk|login|magic-|notice-|onboarding-|permissions-|privacy|qa|replay|terms|tracking-)/;

  /** What may give way to what was read meanwhile: it was true. */
  const TRUE_MEANWHILE = [
    /(…|\.\.\.|—)$|^(verificăm|citim|pregătim|identificăm) /i,
    /^(Conversațiile tale|Alege locația|Luna · aprobate parțial)$/,
  ];

  test('says on no page for a moment what is not so', async () => {
    const { page } = slowPhone;
    slowPhone.allowEverything();
    await slowPhone.handTo(andrei);
    await slowPhone.consent();
    await slowPhone.part('home-ready-anchor').waitFor();
    // With what the office has told him: its answer is remembered.
    await slowPhone.pass(MINUTE);
    await followWhatIsSaid(page);
    const processor = await page.context().newCDPSession(page);
    await processor.send('Emulation.setCPUThrottlingRate', { rate: SLOWDOWN });
    const takenBack: string[] = [];
    for (const route of new Set(ROUTES.filter((one) => !TELLS_NOTHING.test(one)))) {
      await slowPhone.openPath(`/${route}`);
      await slowPhone.rest();
      const { ever, now } = await readWhatIsSaid(page);
      const stands = now.map(wordsOf);
      const isTrue = (words: string) =>
        stands.some((present) => present.startsWith(words)) || TRUE_MEANWHILE.some((one) => one.test(words));
      takenBack.push(...ever.filter((line) => !isTrue(wordsOf(line))));
    }
    expect(takenBack).toEqual([]);
  });
});
