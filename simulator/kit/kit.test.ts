/*
 * Drives the kit's page in a real browser and checks how its pieces answer to mouse, finger,
 * keyboard, a change of language and the wish for less motion. The kit server and the browser are
 * started once for all tests, while openKit gives each test a fresh page and stores it in the
 * shared `page`. The helpers read that variable, so they work only after openKit has run, and two
 * tests must not run at the same time. Gestures go through drag, which lets restingBox wait until
 * the piece stands still before it presses.
 */
import type { Browser, Locator, Page } from 'playwright-core';
import { launchBrowser } from '../../e2e/browser';
import { until } from '../testing/until';
import { createKitServer, type KitServer } from './server';

let kit: KitServer;
let browser: Browser;

beforeAll(async () => {
  [kit, browser] = await Promise.all([createKitServer(), launchBrowser()]);
});
afterAll(async () => {
  // The browser goes first, and with it any page that is still connected to the kit.
  await browser.close();
  await kit.close();
});

let page: Page;
// Closes only the page that `page` holds at the end. A test that calls openKit twice has to close
// the first page itself.
afterEach(() => page.close());

async function openKit(
  reducedMotion: 'reduce' | 'no-preference' = 'no-preference',
  device: { hasTouch?: boolean } = {},
): Promise<void> {
  page = await browser.newPage({ viewport: { width: 390, height: 844 }, reducedMotion, ...device });
  page.setDefaultTimeout(180_000);
  await page.goto(kit.address);
  // The script connects to the phone and loads the pieces after the page has arrived, so goto
  // alone can return before anything is drawn.
  await page.locator('#windows').waitFor();
}

/**
 * Without `exact`, "Foaie" would also match "Foaie cu formular", and a click on two matches fails.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true });

/** On a busy machine a piece on its way can stand still for longer than any time that one would wait. */
const passFrames = () =>
  page.evaluate(
    () =>
      new Promise<void>((resolve) => {
        // The first call comes at once and takes this to 5, the seventh takes it to -1 and
        // resolves, so six animation frames pass.
        let left = 6;
        const next = () => {
          left -= 1;
          if (left < 0) resolve();
          else requestAnimationFrame(next);
        };
        next();
      }),
  );

/** The place of a piece that has come to rest after its way onto the screen. */
async function restingBox(piece: Locator) {
  let box = await piece.boundingBox();
  await until(async () => {
    // `box` lives outside the callback, so each round compares with the one before. A piece that
    // had no box at first needs one more round, because its first real box differs from null.
    const before = box;
    await passFrames();
    box = await piece.boundingBox();
    expect(box).not.toBeNull();
    expect(box).toEqual(before);
  });
  return box!;
}

/**
 * Presses at the middle of the piece and moves in equal steps: 160 px in 12 steps are about 13 px
 * every 16 ms. With one step, the page sees the whole distance in a single move.
 */
async function drag(on: Locator, by: { x: number; y: number }, steps = 12): Promise<void> {
  const box = await restingBox(on);
  const start = { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  // Unlike a plain move, it waits until nothing lies above: for a moment, a window that opens catches all touches.
  await on.hover();
  await page.mouse.down();
  for (let step = 1; step <= steps; step += 1) {
    await page.mouse.move(start.x + (by.x * step) / steps, start.y + (by.y * step) / steps);
    await page.waitForTimeout(16);
  }
  // A hand that rests before it lets go has no speed left.
  await page.waitForTimeout(200);
  // Sends the end position once more, since the pause alone tells the page nothing about a hand at
  // rest.
  await page.mouse.move(start.x + by.x, start.y + by.y);
  await page.mouse.up();
}

test.each(['no-preference', 'reduce'] as const)(
  'a sheet is pulled away, not nudged away (motion: %s)',
  async (motion) => {
    await openKit(motion);
    await button('Foaie').click();
    const title = page.getByRole('heading', { name: 'Ziua de ieri' });
    await title.waitFor();
    await drag(title, { x: 0, y: 60 });
    // Had the 60 px closed the sheet, its title would have no box here and the test would fail.
    // The second pull also has to begin from the place of rest.
    await restingBox(title);
    await drag(title, { x: 0, y: 160 });
    await title.waitFor({ state: 'detached' });
  },
);

test('a sheet is pulled away on a phone so slow that it sees the whole way at once', async () => {
  await openKit();
  await button('Foaie').click();
  const title = page.getByRole('heading', { name: 'Ziua de ieri' });
  await drag(title, { x: 0, y: 160 }, 1);
  await title.waitFor({ state: 'detached' });
});

test('a question lies above the sheet that asks it, and Escape answers only the question', async () => {
  await openKit();
  await button('Foaie cu formular').click();
  const field = page.getByRole('textbox', { name: 'Prima zi' });
  // This text is the witness: if it is still there after Escape, the key has closed the question
  // and not the form beneath.
  await field.fill('5 mai');
  // Takes the last match in document order, as a click on a locator with several matches would
  // fail.
  await button('Închide').last().click();
  const question = page.getByRole('heading', { name: 'Renunți la cerere?' });
  // It is a dialog, and hears the key, once it has faded in.
  await page.getByRole('dialog').filter({ has: question }).waitFor();
  await page.keyboard.press('Escape');
  await question.waitFor({ state: 'detached' });
  expect(await field.inputValue()).toBe('5 mai');
  // The same way again, but now the question is answered with yes, and the form has to go.
  await button('Închide').last().click();
  await button('Renunță').click();
  await field.waitFor({ state: 'detached' });
});

test.each(['no-preference', 'reduce'] as const)(
  'a sheet that was pulled and is kept stands in its place again (motion: %s)',
  async (motion) => {
    await openKit(motion);
    await button('Foaie cu formular').click();
    const title = page.getByRole('heading', { name: 'Cerere de concediu' });
    const { y } = await restingBox(title);
    await drag(title, { x: 0, y: 160 });
    await page.getByRole('heading', { name: 'Renunți la cerere?' }).waitFor();
    await button('Anulează').last().click();
    // A precision of 0 allows less than half a pixel of difference. While the title has no box,
    // the value is undefined and the check fails instead of passing by chance.
    await until(async () => expect((await title.boundingBox())?.y).toBeCloseTo(y, 0));
  },
);

test('the next page of a dialog can be pulled away, however far the one before it was scrolled', async () => {
  await openKit();
  await button('Fereastră mare').click();
  const next = button('Mai departe');
  // This scrolls the first page of the dialog down to its button. The second page must not inherit
  // that position, or the pull would not move the dialog.
  await next.scrollIntoViewIfNeeded();
  await next.click();
  await page.getByText('Str. Fabricii 12, Cluj-Napoca').waitFor();
  const title = page.getByRole('heading', { name: 'Șantier Nord' });
  await drag(title, { x: 0, y: 160 });
  await title.waitFor({ state: 'detached' });
});

test('a toast springs back from a small push and flies out from a large one', async () => {
  await openKit();
  await button('info').click();
  const toast = page.getByRole('alert').filter({ hasText: 'Ești fără internet' });
  await toast.waitFor();
  const text = toast.getByText('Ești fără internet');
  await drag(text, { x: 60, y: 0 });
  // At rest the toast's left edge is 16 px from the edge of the screen, so this waits until the 60
  // px of the push are undone.
  await until(async () => expect(Math.round((await toast.boundingBox())!.x)).toBe(16));
  await drag(text, { x: 160, y: 0 });
  await toast.waitFor({ state: 'detached' });
});

describe('the button that ends a shift', () => {
  // `exact` keeps the count 1 from matching a text that ends in 10.
  const ended = (times: number) => page.getByText(`Ture încheiate: ${times}`, { exact: true });

  // The point is relative to the visible part of the page, so it holds only until the page scrolls
  // again.
  async function pointAtButton(): Promise<{ x: number; y: number }> {
    const stop = page.getByTestId('check-out-hold-btn');
    await stop.scrollIntoViewIfNeeded();
    const box = (await stop.boundingBox())!;
    return { x: box.x + box.width / 2, y: box.y + box.height / 2 };
  }

  test('listens to a mouse that stays, not to one that leaves or a page that scrolls', async () => {
    await openKit();
    const { x, y } = await pointAtButton();
    await page.mouse.move(x, y);
    await page.mouse.down();
    // The mouse button is down for 300 + 1700 = 2000 ms in all, but the pointer leaves after the
    // first 300 ms, and coming back later must not complete that hold.
    await page.waitForTimeout(300);
    await page.mouse.move(x, y + 120);
    await page.waitForTimeout(1700);
    await page.mouse.up();
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.waitForTimeout(300);
    // Here the pointer stays where it is and the page moves under it, by no more than 8 px.
    await page.mouse.wheel(0, 8);
    await page.waitForTimeout(1700);
    await page.mouse.up();
    // isVisible answers at once without waiting, which is enough here because both holds are long
    // over.
    expect(await ended(0).isVisible()).toBe(true);

    // The wheel may have moved the button, so its place is measured again.
    const again = await pointAtButton();
    await page.mouse.move(again.x, again.y);
    await page.mouse.down();
    await ended(1).waitFor();
    // Holding on after the shift has ended must not end a second one.
    await page.waitForTimeout(1700);
    await page.mouse.up();
    expect(await ended(1).isVisible()).toBe(true);
  });

  test('listens to a finger that stays, and lets a browser open no menu under it', async () => {
    await openKit('reduce', { hasTouch: true });
    const { x, y } = await pointAtButton();
    // Playwright's own touchscreen can only tap. A finger that stays down or moves has to be sent
    // through the browser's debugging protocol.
    const finger = await page.context().newCDPSession(page);
    const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', points: { x: number; y: number }[]) =>
      finger.send('Input.dispatchTouchEvent', { type, touchPoints: points });
    await touch('touchStart', [{ x, y }]);
    await page.waitForTimeout(300);
    await touch('touchMove', [{ x, y: y + 120 }]);
    await page.waitForTimeout(1700);
    // An empty list means that no finger is left on the screen.
    await touch('touchEnd', []);
    expect(await ended(0).isVisible()).toBe(true);

    const again = await pointAtButton();
    await touch('touchStart', [again]);
    await page.waitForTimeout(600);
    // A browser raises this event on a long press. It comes here in the middle of the hold, which
    // has to go on and count all the same.
    await page.getByTestId('check-out-hold-btn').dispatchEvent('contextmenu');
    await ended(1).waitFor();
    await touch('touchEnd', []);
  });
});

test('the language changes everywhere at once and stays after a restart', async () => {
  await openKit();
  await button('EN').click();
  await button('Rețea').click();
  await page.getByText('Could not connect to the server. Check your internet connection.').waitFor();
  await page.reload();
  await button('RO').click();
  await button('EN').waitFor();
});

test('an exported animation plays, and shows its middle to those who want less motion', async () => {
  const size = async () => (await page.getByTestId('animation').locator('path').boundingBox())!.width;
  await openKit();
  const first = await size();
  // The width of the drawn path stands for the progress of the animation: a change of more than 3
  // px shows that it plays.
  await until(async () => expect(Math.abs((await size()) - first)).toBeGreaterThan(3));
  // The next openKit overwrites `page`, and afterEach would then close only the second one.
  await page.close();

  await openKit('reduce');
  await until(async () => expect(await size()).toBeCloseTo(56, 0));
});
