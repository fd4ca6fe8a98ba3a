/*
 * Times how long a keystroke takes in the reply field of a conversation, once above a long thread
 * and once above a short one. `writeThread` puts the messages into the backend; `showConversation`
 * signs a phone in, opens the thread and pages back until its oldest message is drawn, and only
 * then hands `compare` something to run. The typing itself is the script in TYPING, so one run
 * covers KEYSTROKES letters and the result is divided by that number at the end. The two
 * simulators keep their data in separate subfolders of one temporary folder, which is removed
 * after both are closed.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser } from 'playwright-core';
import { launchBrowser } from '../../e2e/browser';
import { addMessage, threadFor } from '../backend/rules/agent/threads';
import { DEMONSTRATION, type Simulator, signInLink, startSimulator } from '../start';
import { compare, type Measure } from './compare';

const workerId = DEMONSTRATION.workers.mihai;
/**
 * The paging in `showConversation` counts on the screen adding this many messages at each press. A
 * wrong figure would make it wait for a message that is not there yet, or press too few times.
 */
const MESSAGES_A_PAGE = 100;
const KEYSTROKES = 10;

/** Inside the page, so that the way to the browser is not counted. Each lasts until its draft is stored and laid out. */
const TYPING = `(async () => {
  const composer = document.querySelector('[data-testid=conversation-screen]').lastElementChild;
  composer.querySelector('textarea').focus();
  for (let typed = 0; typed < ${KEYSTROKES}; typed += 1) {
    await new Promise((stored) => {
      const watch = new MutationObserver(() => {
        composer.getBoundingClientRect();
        if (composer.textContent.includes('Ciornă salvată')) stored(watch.disconnect());
      });
      watch.observe(composer, { subtree: true, childList: true, characterData: true });
      document.execCommand('insertText', false, 'a');
    });
  }
})()`;

/**
 * Number 1 is the newest message and number `count` the oldest, as `createdAt` goes back by `age`
 * milliseconds. The paging relies on this order to know which text appears next.
 */
function writeThread({ backend, phone }: Simulator, count: number): string {
  return backend.change((db) => {
    db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice: false });
    const thread = threadFor(db, db.get('workers', workerId)!, { destination: 'office' });
    const sent = { direction: 'outbound', authorKind: 'supervisor', intent: 'message', status: 'seen' } as const;
    for (let age = 1; age <= count; age += 1) {
      addMessage(db, thread, { ...sent, mediaKind: 'text', body: `Mesajul ${age}`, createdAt: phone.time.now() - age });
    }
    return thread._id;
  });
}

async function showConversation(browser: Browser, simulator: Simulator, count: number) {
  const threadId = writeThread(simulator, count);
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
  simulator.phone.application.openLink(signInLink(simulator.backend.controls.createSignInLink({ workerId })));
  await page.goto(simulator.address);
  await page.getByTestId('consent-read-checkbox').click();
  await page.getByTestId('consent-accept-btn').click();
  await page.getByTestId('consent-accept-btn').waitFor({ state: 'hidden' });
  await page.goto(`${simulator.address}/conversatie?threadId=${threadId}`);
  // With 500 messages it presses four times, at 100, 200, 300 and 400 shown, and waits for
  // messages 101, 201, 301 and 401 before it presses again. With 10 it does not press at all.
  for (let shown = MESSAGES_A_PAGE; shown < count; shown += MESSAGES_A_PAGE) {
    await page.getByRole('button', { name: 'Mesaje mai vechi' }).click();
    await page.getByText(`Mesajul ${shown + 1}`, { exact: true }).waitFor();
  }
  await page.getByText(`Mesajul ${count}`, { exact: true }).waitFor();
  // A first draft is stored before the timing, so that the timed letters are added to a draft that
  // exists already.
  await page.getByLabel('Răspuns pentru coordonator').fill('a');
  await page.getByText('Ciornă salvată').waitFor();
  // Nothing clears the field between runs: each one adds its letters to the same draft.
  return { run: () => page.evaluate(TYPING) };
}

/** The only measure that draws a screen: it runs in Chromium, on two phones. */
export async function measureKeystroke(): Promise<Measure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-bench-'));
  const browser = await launchBrowser();
  const long = await startSimulator({ folder: join(folder, 'long') });
  const short = await startSimulator({ folder: join(folder, 'short') });
  try {
    const { measured, reference } = await compare(
      await showConversation(browser, long, 500),
      await showConversation(browser, short, 10),
      30,
    );
    // A run of 200 ms is 20 ms a keystroke. Both sides are divided alike, so their ratio stays
    // what `compare` found.
    const times = { measured: measured / KEYSTROKES, reference: reference / KEYSTROKES };
    const name = 'A keystroke with 500 messages on the screen';
    return [{ name, referenceName: 'with 10', ...times, unit: 'ms', goal: 1.5 }];
  } finally {
    await browser.close();
    await Promise.all([long.close(), short.close()]);
    rmSync(folder, { recursive: true });
  }
}
