import type { Page } from 'playwright-core';

/** Runs in the browser, from before the application's start. */
function noteWhatIsSaid(): void {
  const said = new Set<string>();
  const isShown = (element: Element) =>
    element.checkVisibility({ visibilityProperty: true, opacityProperty: true }) &&
    !element.closest('[aria-hidden=true], [inert]');
  const readNow = () =>
    [...document.querySelectorAll('[dir=auto]')].flatMap((element) => {
      const words = element.children.length === 0 && element.textContent.replace(/\s+/g, ' ').trim();
      return words && isShown(element) ? [`${location.pathname}: ${words}`] : [];
    });
  const note = () => {
    for (const line of readNow()) said.add(line);
  };
  Object.assign(globalThis, { readWhatIsSaid: () => ({ ever: [...said], now: readNow() }) });
  const follow = () =>
    new MutationObserver(note).observe(document, { subtree: true, childList: true, characterData: true });
  document.addEventListener('DOMContentLoaded', follow);
}

/** Keeps whatever each page says, be it for a moment, from the application's next start on. */
export const followWhatIsSaid = (page: Page) => page.addInitScript(noteWhatIsSaid);

/** Since the application was started, and at this moment; each line behind the path of its page. */
export const readWhatIsSaid = (page: Page) =>
  page.evaluate(() =>
    (globalThis as unknown as { readWhatIsSaid(): Record<'ever' | 'now', string[]> }).readWhatIsSaid(),
  );

export const wordsOf = (line: string) => line.slice(line.indexOf(': ') + 2);
