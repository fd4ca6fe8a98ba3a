/*
 * Checks by measured positions that a small screen hides nothing a worker should read before
 * pressing. SHEETS gives each sheet its page, the steps that lead to its button and the button's
 * name; the first test walks through that table and measures with findUnread at several letter
 * sizes and heights. The later tests measure a catalogue offer above the keyboard and a permission
 * that must scroll into view. They share one phone, which beforeAll hands to Ion with consent
 * given, so letter size, window and permissions carry over from test to test.
 */
import { until } from '@simulator/testing/until';
import { offerLetterSizes, setLetterSize } from './letterSize';
import { DEMONSTRATION, phoneInBrowser } from './phone';

const { ion } = DEMONSTRATION.workers;
const phone = phoneInBrowser();
const { button, press, field, openPath } = phone;

const WIDTH = 360;
/** The smallest screen, and what the keyboard leaves of it. */
const HEIGHTS = [640, 370];
/** The usual letters, the largest of most phones, and the largest of all. */
const LETTER_SIZES = [1, 1.3, 2];

interface Sheet {
  path: string;
  /** The way to it, with all that the button needs. */
  open(): Promise<unknown>;
  sends: string;
  /** What need not be read before. */
  below?: string[];
}

const materials = { path: '/materiale' };
const site = { path: `/projects?projectId=${DEMONSTRATION.sites.aviatiei}` };

const SHEETS: Record<string, Sheet> = {
  'request for material': {
    ...materials,
    async open() {
      await press('Cerere nouă de materiale');
      await field('Ce material?').fill('nisip');
      await field('Cantitate').fill('3');
    },
    sends: 'Trimite cererea de materiale',
    below: ['Se trimite singură când ai net. Vezi statusul aici.'],
  },
  'used material': {
    ...materials,
    async open() {
      await press('Am folosit material');
      await field('Ce material?').fill('cim');
      await press('Alege Ciment 42,5 R');
      await field('Cantitatea folosită').fill('2,5');
    },
    sends: 'Salvează ce am folosit',
  },
  'delivery at the gate': {
    ...materials,
    open: () => press(/^Am primit comanda de la/),
    sends: 'Confirm ce a venit',
  },
  'receipt of a request': {
    ...materials,
    open: () => press('Confirmă primirea'),
    sends: 'Confirmă cantitățile primite',
  },
  dispute: {
    path: '/calendar',
    async open() {
      await phone.page.getByTestId(/^day-2026-06-09-/).click();
      await press('Ceva nu e corect? Contestă ziua');
      await press(/^Ore lipsă\./);
      await field('Descrie problema').fill('Am rămas la turnare');
    },
    sends: 'Trimite contestația',
  },
  'task before its start': { ...site, open: () => press(/^Verifică schela/), sends: 'Începe lucrarea' },
  'task’s report': {
    ...site,
    async open() {
      await press(/^Montează cofrajul/);
      await press('Pregătește raportul');
    },
    sends: 'Trimite spre verificare',
  },
  'withdrawal of the consent': {
    path: '/privacy',
    open: () => press('Retrage consimțământul'),
    sends: 'Retrage acordul',
    below: ['Anulează'],
  },
};

/** Runs in the browser: the texts and fields of its sheet that do not stand above the button, from wherever it is seen. */
function findUnread(button: Element): string[] {
  // Both edges are measured from the top of the window, so scrolling does not disturb the
  // comparison: with the button's top at 560, a field ending at 548 counts as read and one ending
  // at 572 is reported.
  const { top } = button.getBoundingClientRect();
  // Throws if the button is in no modal, so a match on the page beneath cannot pass unnoticed. The
  // button's own label is left out, as it would end below the button's top.
  return [...button.closest('[aria-modal=true]')!.querySelectorAll<HTMLElement>('[dir=auto], input, textarea')]
    .filter((part) => !button.contains(part) && part.getBoundingClientRect().bottom > top)
    .map((part) => part.getAttribute('aria-label') ?? part.textContent);
}

beforeAll(async () => {
  phone.allowEverything();
  // The row 'receipt of a request' needs something delivered to confirm, so Ion must have a
  // request in the demonstration data.
  const request = phone.office.readMaterials().requests.find(({ workerId }) => workerId === ion)!;
  phone.office.decideMaterialRequest({ requestId: request._id, status: 'delivered' });
  await offerLetterSizes(phone.page);
  await phone.handTo(ion);
  await phone.consent();
  await phone.part('home-ready-anchor').waitFor();
});

test.each(Object.entries(SHEETS))('whoever sees the button of a %s has seen what it sends', async (_name, sheet) => {
  const { page } = phone;
  await page.setViewportSize({ width: WIDTH, height: HEIGHTS[0]! });
  await openPath(sheet.path);
  await sheet.open();
  const send = button(sheet.sends).last();
  for (const size of LETTER_SIZES) {
    await setLetterSize(page, size);
    for (const height of HEIGHTS) {
      await page.setViewportSize({ width: WIDTH, height });
      // Size and height stand on both sides so that a failure names the combination; the list of
      // unread parts must match below exactly, order included.
      const seen = { size, height, unread: sheet.below ?? [] };
      await until(async () => expect({ ...seen, unread: await send.evaluate(findUnread) }).toEqual(seen));
    }
  }
});

test.each([
  ['request for material', 'Cerere nouă de materiale'],
  ['used material', 'Am folosit material'],
])('whoever types into a %s above the keyboard sees what the catalogue offers', async (_name, opens) => {
  const { page } = phone;
  await setLetterSize(page, 1);
  await page.setViewportSize({ width: WIDTH, height: HEIGHTS[0]! });
  await openPath('/materiale');
  await press(opens);
  // Puts the cursor into the field while the window is still tall; the shrinking afterwards stands
  // for the keyboard coming up.
  await field('Ce material?').fill('');
  await page.setViewportSize({ width: WIDTH, height: HEIGHTS[1]! });
  await field('Ce material?').pressSequentially('cim');
  const offer = button('Alege Ciment 42,5 R');
  await until(async () => {
    // An offer that is not visible has no box; the destructuring then throws and until tries
    // again.
    const { y, height } = (await offer.boundingBox())!;
    expect(y + height).toBeLessThan(HEIGHTS[1]!);
  });
});

test('"2 din 3 gata" leads to what the phone has still to allow', async () => {
  const { page, control, part } = phone;
  // One refusal among the three is what makes the page say 2 of 3.
  control.permissions.set('notifications', 'denied');
  await page.setViewportSize({ width: WIDTH, height: HEIGHTS[0]! });
  await setLetterSize(page, 1);
  await openPath('/permissions-setup');
  const edges = async () => {
    const missing = await button('Activează: Notificări și opțiuni').boundingBox();
    return [missing!.y + missing!.height, (await part('permissions-continue-btn').boundingBox())!.y] as const;
  };
  const [bottom, top] = await edges();
  // Proves that the missing permission starts hidden behind the button; otherwise the last
  // comparison would hold without any scrolling.
  expect(bottom).toBeGreaterThan(top);
  await press('2 din 3 gata');
  await until(async () => {
    const [bottom, top] = await edges();
    expect(bottom).toBeLessThan(top);
  });
});
