/*
 * Taps twice in quick succession on buttons that give way to another one, and checks that the
 * second tap does not set off what has appeared beneath the finger. Each case describes how to
 * reach the page, what to press, what comes next and how to tell that nothing more happened. A
 * table pairs the cases with both delays, and all of it runs on one phone, so what a case leaves
 * behind is still there for those that follow. A separate test makes sure that quick taps which
 * are meant still count.
 */
import { join } from 'node:path';
import { createRequest } from '@simulator/backend/rules/materials/requests';
import { createKeyValueStore } from '@/platform/keyValue/keyValue.node';
import { GUIDE_SEEN_KEY } from '@/services/workerSession/guideSeen';
import { DEMONSTRATION, MINUTE, phoneInBrowser } from './phone';

const { company: companyId, workers, sites } = DEMONSTRATION;
const { mihai, vasile, ion } = workers;
const { aviatiei: projectId } = sites;
const phone = phoneInBrowser({ hasTouch: true });
const { press, button, field, part } = phone;
/**
 * Opened on the phone's own folder, so a case can clear or read a stored value without going
 * through the application.
 */
const keyValue = createKeyValueStore(() => join(phone.folder, 'phone', 'keyValue'));

/** As soon as a finger can, and when most people tap again. */
const DELAYS = [50, 400];
const isChosen = (name: string | RegExp) =>
  phone.page.getByRole('radio', { name, exact: true, checked: true }).waitFor();

/** A page that still fills moves away from a mouse that presses. */
async function openPath(path: string): Promise<void> {
  await phone.openPath(path);
  await phone.rest();
}

async function openArticles(): Promise<void> {
  await openPath('/cantitati');
  // One that was begun stands open.
  const another = button('Alege alt articol');
  // Waits for whichever of the two the page shows, since checking for the button at once could
  // come before the page has filled.
  await another
    .or(button(/^01\.03 /))
    .first()
    .waitFor();
  if (await another.isVisible()) await another.click();
}

interface Case {
  /**
   * Must bear repeating: a case that comes by chance opens its page twice in a test, once to
   * measure and once to tap, which makes four times over both delays.
   */
  open(): Promise<unknown>;
  pressed: string | RegExp;
  /** What comes under the finger. */
  next: string;
  is?: 'radio' | 'checkbox';
  /** Where it does so only by chance, he taps at the place where it will lie. */
  isByChance?: true;
  /** What the second tap would have changed. */
  expectUntouched(): unknown;
}

/** Each day can be asked for once. */
let freeDay = 17;

const CASES: Record<string, Case> = {
  'opens the requests for material, and approves none': {
    async open() {
      phone.simulator.backend.change((db) => {
        // Earlier rounds leave their requests behind. Clearing them makes the one created below
        // the only one, as the check on a list of one needs.
        for (const { _id } of db.all('materialRequests')) db.remove('materialRequests', _id);
        const now = phone.control.time.now();
        const items = [{ materialName: 'Lavabilă', quantityMilli: 1000, unit: 'l' }];
        const asked = { companyId, workerId: ion, projectId, urgency: 'normal', createdAt: now, items } as const;
        createRequest({ db, now }, asked);
      });
      await openPath('/teren');
    },
    pressed: 'Cere materiale',
    next: 'Aprobă',
    isByChance: true,
    expectUntouched: () => expect(phone.office.readMaterials().requests).toMatchObject([{ status: 'pending' }]),
  },
  'opens his leave, and chooses no other kind': {
    open: () => openPath('/profile'),
    pressed: 'Concediile mele',
    next: 'Concediu medical',
    is: 'radio',
    isByChance: true,
    // The kind chosen by default must still be the one that is ticked.
    expectUntouched: () => isChosen('Concediu de odihnă'),
  },
  'opens an article, and chooses no other day': {
    open: openArticles,
    pressed: /^01\.03 /,
    next: 'Ziua ieri',
    is: 'radio',
    isByChance: true,
    expectUntouched: () => isChosen('Ziua azi'),
  },
  'sends a request for leave, and changes nothing in the next one': {
    async open() {
      await openPath('/concedii');
      // Measuring the spot also sends a request, so each opening needs a fresh day: the four
      // openings take 18, 19, 20 and 21. Both ends get the same day, which asks for a single day
      // of leave.
      freeDay += 1;
      for (const end of [/^Prima zi/, /^Ultima zi/]) {
        await button(end).click();
        await button(new RegExp(`^${freeDay} \\S+ \\d{4}$`)).click();
      }
    },
    pressed: 'Trimite cererea',
    next: 'Concediu medical',
    is: 'radio',
    isByChance: true,
    expectUntouched: () => isChosen('Concediu de odihnă'),
  },
  'opens his task, and ticks no step': {
    open: () => openPath('/teren'),
    pressed: /^Zid la parter/,
    next: 'Colțul e drept',
    is: 'checkbox',
    isByChance: true,
    expectUntouched: async () => expect(await phone.page.getByRole('checkbox', { checked: true }).count()).toBe(0),
  },
  'comes to the guide, and can read it': {
    async open() {
      // Without this the guide might count as read already, and the check for an empty value would
      // fail for the wrong reason.
      await keyValue.removeItem(GUIDE_SEEN_KEY);
      await openPath('/permissions-setup');
    },
    pressed: 'Continuă',
    next: 'Am înțeles, începe',
    expectUntouched: async () => {
      expect(await keyValue.getItem(GUIDE_SEEN_KEY)).toBeNull();
      expect(await button('Am înțeles, începe').isVisible()).toBe(true);
    },
  },
  'chooses another kind of complaint, and sends none': {
    async open() {
      await openPath('/calendar');
      await part(/^day-2026-06-09-/).click();
      await press('Ceva nu e corect? Contestă ziua');
      // One that was begun opens where he left it.
      const back = button('Schimbă ziua sau problema');
      await button(/^Ore lipsă\./)
        .or(back)
        .first()
        .waitFor();
      // After an earlier round the page opens on the description instead of the list of kinds, so
      // the kind is picked only when the way back is not yet shown.
      if (!(await back.isVisible())) await press(/^Ore lipsă\./);
      await field('Descrie problema').fill('Am rămas la turnare');
      await back.click();
    },
    pressed: /^Ore suplimentare\./,
    next: 'Trimite contestația',
    isByChance: true,
    expectUntouched: () => expect(phone.office.listDisputes({ workerId: vasile })).toEqual([]),
  },
  'takes a photo away, and keeps the next one': {
    async open() {
      await openArticles();
      await press(/^01\.02 /);
      // Fills up to three photos and adds just those that are missing, because an earlier round
      // may have left two.
      for (const photo of [1, 2, 3].map((place) => button(`Scoate poza ${place}`))) {
        if (!(await photo.isVisible())) await press('Alege din galerie');
        await photo.waitFor();
      }
    },
    pressed: 'Scoate poza 1',
    next: 'Scoate poza 1',
    // One tap leaves two of the three photos, and the next one moves up to be number 1. A second
    // tap that counted would leave a single photo, and there would be no number 2 to wait for.
    expectUntouched: () => button('Scoate poza 2').waitFor(),
  },
};

beforeAll(async () => {
  const { office, simulator } = phone;
  // The old shifts go first, so that the five-minute shift published below is the one his day is
  // judged by.
  for (const { _id } of office.listShifts({ workerId: mihai })) {
    simulator.backend.change((db) => db.remove('assignments', _id));
  }
  const everyDay = [0, 1, 2, 3, 4, 5, 6];
  office.publishShift({ workerId: mihai, projectId, weekdays: everyDay, startTime: '07:00', endTime: '07:05' });
  phone.standOn(projectId);
  await phone.beginShift(mihai);
});

test.each(DELAYS)('whoever goes on after his hours has not ended them %d ms later', async (afterMs) => {
  await phone.passUntilShift(mihai);
  await part('tab-pontaj').click();
  await part('check-in-btn').click();
  await phone.waitForCheckIn('Check-in reușit!');
  await press('OK');
  // Longer than the five-minute shift, so his hours are over and the page asks whether he goes on.
  await phone.pass(20 * MINUTE);
  // A trial tap waits until the button can be tapped and does not tap it, so the box is measured
  // once the button has settled.
  await button('Confirmă').tap({ trial: true });
  // The text above it becomes a line shorter.
  const { x, y } = (await button('Confirmă').boundingBox())!;
  await phone.pressTwice(button('Confirmă'), { afterMs, next: 'Am terminat', at: { x: x + 20, y: y + 10 } });
  await phone.pass(MINUTE);
  await phone.rest();
  expect(phone.office.listEntries({ workerId: mihai })[0]!.checkOut).toBeUndefined();
  // Now he does mean it. This also ends his attendance, so the run with the next delay can check
  // in again.
  await press('Am terminat');
  await part('check-in-btn').waitFor();
});

describe('a site chief', () => {
  beforeAll(async () => {
    const steps = ['Rosturile sunt pline', 'Molozul e strâns', 'Colțul e drept'];
    phone.office.createTask({ workerId: vasile, projectId, title: 'Zid la parter', steps });
    await phone.handTo(vasile);
    await phone.consent();
    await openPath('/teren');
    await press(/^Zid la parter/);
    // The task has to be accepted and begun before the cases run, since one of them opens it and
    // looks at its steps.
    await press('Accept lucrarea');
    await press('Încep lucrul');
    await button('Trimit spre verificare').waitFor();
  });

  test('loses no tap that he means', async () => {
    await openPath('/profile');
    await button('Concediile mele').tap();
    await button('Înapoi').tap();
    await phone.tapAsItComes('[data-testid=tab-home]');
    await part('home-quantities-door').tap();
    await button(/^01\.03 /).tap();
    const days = ['Ziua azi', 'Ziua ieri'].map((name) => phone.page.getByRole('radio', { name, exact: true }));
    // Both places are measured beforehand, so that nothing slows the second tap down.
    const [today, yesterday] = await Promise.all(days.map(async (day) => (await day.boundingBox())!));
    // A few points apart.
    await phone.page.touchscreen.tap(today!.x + today!.width - 8, today!.y + 20);
    // The first tap lies 8 inside the right edge of one day and this one 8 inside the left edge of
    // the other, 16 apart plus any gap. It must still count as a tap of its own.
    await phone.page.touchscreen.tap(yesterday!.x + 8, yesterday!.y + 20);
    await isChosen('Ziua ieri');
    await days[0]!.tap();
    await isChosen('Ziua azi');
  });

  /** Whoever has scrolled the page so taps where the other button will lie. */
  async function findSpot({ open, pressed, next, is }: Case) {
    await open();
    // Presses once for real to learn where the next button comes to lie, and returns its middle: a
    // button at x 100 that is 60 wide gives 130. The caller has to open the page again afterwards.
    await press(pressed);
    const other = phone.page.getByRole(is ?? 'button', { name: next, exact: true }).first();
    await other.waitFor();
    await phone.rest();
    const { x, y, width, height } = (await other.boundingBox())!;
    return { x: x + width / 2, y: y + height / 2 };
  }

  // Eight cases with two delays each make sixteen tests.
  const table = Object.entries(CASES).flatMap(([what, one]) => DELAYS.map((afterMs) => ({ what, afterMs, one })));
  test.each(table)('who taps twice $what ($afterMs ms later)', async ({ afterMs, one }) => {
    // Without a measured spot the value is undefined, and the place of the second tap is left to
    // the helper.
    const at = one.isByChance && (await findSpot(one));
    await one.open();
    await phone.rest();
    await phone.pressTwice(button(one.pressed), { afterMs, next: one.next, at });
    // Lets the page settle first, since a second tap that did count might show its effect late.
    await phone.rest();
    await one.expectUntouched();
  });
});
