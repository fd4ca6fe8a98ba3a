import type { Page } from 'playwright-core';

/** Where the built toolkit tells the phone's letter size and sets a text's style. In a browser it knows of no other than 1. */
const IN_TOOLKIT = [
  [/fontScale:1\b/g, 'fontScale:letterSize'],
  [/textMultiLine,(\w+)\.style,/, 'textMultiLine,$1.style,enlarged($1),'],
] as const;

/** Runs in the browser, before the application. */
function enlargeTexts(): void {
  const flat = (style: unknown): Record<string, unknown> =>
    Array.isArray(style) ? Object.assign({}, ...style.map(flat)) : ((style || {}) as Record<string, unknown>);
  const enlarged = (text: { style?: unknown; allowFontScaling?: boolean; maxFontSizeMultiplier?: number }) => {
    const { letterSize } = phone;
    phone.drawnSize = letterSize;
    const factor = text.allowFontScaling === false ? 1 : Math.min(letterSize, text.maxFontSizeMultiplier || letterSize);
    const sizes = Object.entries(flat(text.style)).filter(([name]) => ['fontSize', 'lineHeight'].includes(name));
    return Object.fromEntries(sizes.map(([name, size]) => [name, Number(size) * factor]));
  };
  const phone = Object.assign(globalThis, { letterSize: 1, drawnSize: 0, enlarged });
}

/** Lets tests set the letter size that the worker has chosen in his phone's settings, from the next start on. */
export async function offerLetterSizes(page: Page): Promise<void> {
  await page.addInitScript(enlargeTexts);
  await page.route('**/index-*.js', async (route) => {
    const response = await route.fetch();
    let body = await response.text();
    for (const [place, ours] of IN_TOOLKIT) body = body.replace(place, ours);
    await route.fulfill({ response, body });
  });
}

/** Answers when the application has drawn its texts anew. */
export async function setLetterSize(page: Page, size: number): Promise<void> {
  await page.evaluate((letterSize) => {
    Object.assign(globalThis, { letterSize });
    visualViewport?.dispatchEvent(new Event('resize'));
  }, size);
  await page.waitForFunction((letterSize) => Reflect.get(globalThis, 'drawnSize') === letterSize, size);
}
