import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Ledger } from '@simulator/panel/ledger';
import { DEMONSTRATION, type Simulator, signInLink, startSimulator } from '@simulator/start';
import { PATIENCE_MS, until } from '@simulator/testing/until';
import { allowEverything, standOn } from '@simulator/testing/workersPhone';
import type { Browser, BrowserContextOptions, Locator, Page } from 'playwright-core';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { storageOf } from '@/platform/node/storageOf';
import { createTrailFolder } from '@/platform/node/trailFolder';
import type { PermissionName } from '@/platform/permissions/permissions.types';
import { readStoredRun, type StartupTraceEntry } from '@/services/foundation/startupCrashLogger/storedRuns';
import { launchBrowser } from './browser';

export { DEMONSTRATION };

type Entry = ReturnType<Simulator['backend']['controls']['listEntries']>[number];

export const MINUTE = 60_000;
export const HOUR = 60 * MINUTE;

/**
 * A Tuesday, two hours before the first shift: a test must not depend on the day on which it runs. What the application
 * does on others, such as a month's last evening, is seen with ORVANTA_TEST_TIME=2026-12-31T21:55Z.
 */
const STARTS_AT = Date.parse(process.env.ORVANTA_TEST_TIME ?? '2026-06-16T02:30Z');

/** A few kilometres from every site. */
export const AWAY = { latitude: 44.3612, longitude: 26.0234 };

const SCREEN = { width: 390, height: 844 };
/** Of a second tap, on a busy machine. */
const LATE_BY_MS = 50;
const LOOK_AGAIN_MS = 50;
/** In turns, since a busy machine can sleep through a pause. */
const LOOKS_AT_REST = 10;
/** Of a phone that never rests. */
const LONGEST_ROUND_MS = 15_000;

/**
 * A phone of its own for the test file, with the application in a browser and a backend behind it:
 *
 *     const phone = phoneInBrowser();
 *
 *     test('an arrival is written down', async () => {
 *       await phone.signIn(DEMONSTRATION.workers.ion);
 *       await phone.passUntilShift(DEMONSTRATION.workers.ion);
 *       phone.standOn(DEMONSTRATION.sites.aviatiei);
 *       await phone.pass(10 * MINUTE);
 *       await phone.entry(DEMONSTRATION.workers.ion, ({ operationalState }) => operationalState === 'active');
 *       await expect(phone.page.getByText('Pe șantier')).toBeVisible();
 *     });
 */
export function phoneInBrowser(device: Device = {}): BrowserPhone {
  const phone = new BrowserPhone(device);
  beforeAll(async () => {
    await phone.switchOn();
    Object.assign(globalThis, { tellWhatPhoneShows: phone.tellWhatItShows });
  });
  afterAll(() => phone.switchOff());
  return phone;
}

/** With `hasTouch` it can be tapped by a finger. A mouse presses it all the same. */
type Device = Pick<BrowserContextOptions, 'hasTouch'>;

interface SecondTap {
  afterMs: number;
  /** The name of the other button, where several come one after the other. */
  next?: string;
  /** Where on the screen he taps, and has scrolled the button to. */
  at?: { x: number; y: number };
}

export class BrowserPhone {
  simulator!: Simulator;
  browser!: Browser;
  /** The application's screen. */
  page!: Page;
  /** What the phone and the backend keep. */
  readonly folder = newTemporaryPhoneFolder();

  constructor(private readonly device: Device) {}

  async switchOn(): Promise<void> {
    const starting = startSimulator({ folder: this.folder, startsAt: STARTS_AT });
    [this.simulator, this.browser] = await Promise.all([starting, launchBrowser()]);
    this.page = await this.browser.newPage({ viewport: SCREEN, ...this.device });
    this.page.setDefaultTimeout(PATIENCE_MS);
    this.page.on('pageerror', (error) => console.error(error));
  }

  async switchOff(): Promise<void> {
    await this.browser?.close();
    await this.simulator?.close();
  }

  /** For the one who reads why a test failed. */
  readonly tellWhatItShows = async (during: string): Promise<void> => {
    const shown = await this.page.locator('body').innerText({ timeout: 10_000 }).catch(String);
    const requests = this.office.readJournal().slice(-10);
    const lines = requests.map(({ name, outcome }) => `${name}: ${outcome}`);
    const visits = await this.ledger().then(({ entries }) => JSON.stringify(entries.slice(0, 3), null, 2), String);
    process.stderr.write(
      `\nThe phone's screen when "${during}" failed:\n${shown}\n\nLast requests:\n${lines.join('\n')}\n\nNewest visits on the phone:\n${visits}\n`,
    );
  };

  readonly part = (testId: string | RegExp) => this.page.getByTestId(testId);
  readonly button = (name: string | RegExp) => this.page.getByRole('button', { name, exact: true });
  readonly field = (name: string) => this.page.getByRole('textbox', { name, exact: true });
  /** Of buttons that are called the same, the one on top. */
  readonly press = (name: string | RegExp) => this.button(name).last().click();
  /**
   * By a finger, as whoever wants to be sure does: the second tap falls where the first one did, so long after another
   * button has come there. On a machine that is too busy for that he taps once: later, he would mean the other one.
   */
  async pressTwice(button: Locator, { afterMs, next, at }: SecondTap): Promise<void> {
    await button.tap({ trial: true });
    const taps = await button.evaluateHandle(
      (pressed, { at, next, afterMs, lateByMs, patienceMs }) => {
        const { left, top, width, height } = pressed.getBoundingClientRect();
        const { x, y } = at ?? { x: left + width / 2, y: top + height / 2 };
        const underFinger = () => document.elementFromPoint(x, y);
        for (let box = pressed.parentElement; box && !pressed.contains(underFinger()); box = box.parentElement)
          box.scrollTop += top + height / 2 - y;
        if (!pressed.contains(underFinger())) throw new Error('The button cannot be scrolled to where he taps');

        // Icons are letters of a font of their own.
        const nameOf = (control: Element) =>
          (control.getAttribute('aria-label') ?? control.textContent).replace(/\p{Co}/gu, '');
        const before = nameOf(pressed);
        const hasChanged = () => {
          // No key leads to a button that rests.
          const control = underFinger()?.closest('[tabindex="0"]');
          if (!control || (control === pressed && nameOf(control) === before)) return false;
          return next === undefined || nameOf(control) === next;
        };
        const second = new Promise<void>((done, fail) => {
          const tap = (cameAt: number) => {
            const finger = { pointerType: 'touch', clientX: x, clientY: y, bubbles: true, cancelable: true };
            const isLate = performance.now() - cameAt > afterMs + lateByMs;
            if (!isLate) underFinger()?.dispatchEvent(new PointerEvent('click', finger));
            done();
          };
          const look = () => {
            if (!hasChanged()) return;
            changes.disconnect();
            document.removeEventListener('scroll', look, true);
            setTimeout(tap, afterMs, performance.now());
          };
          const changes = new MutationObserver(look);
          changes.observe(document, { attributes: true, characterData: true, childList: true, subtree: true });
          document.addEventListener('scroll', look, true);
          setTimeout(() => fail(new Error(`Nothing came in place of "${before}"`)), patienceMs);
        });
        // It may fail before anybody awaits it.
        second.catch(() => undefined);
        return { x, y, second };
      },
      { at, next, afterMs, lateByMs: LATE_BY_MS, patienceMs: PATIENCE_MS },
    );
    const { x, y } = await taps.evaluate(({ x, y }) => ({ x, y }));
    await this.page.touchscreen.tap(x, y);
    await taps.evaluate(({ second }) => second);
  }

  /** By a finger, in the moment in which he sees it: what lies above it by then takes the tap. */
  readonly tapAsItComes = (selector: string) =>
    this.page.waitForFunction((wanted) => {
      const button = [...document.querySelectorAll(wanted)].find(
        (one) => one.checkVisibility() && !one.closest('[aria-hidden=true], [inert]'),
      );
      if (!button) return false;
      const { left, top, width, height } = button.getBoundingClientRect();
      const [clientX, clientY] = [left + width / 2, top + height / 2];
      const finger = { pointerType: 'touch', clientX, clientY, bubbles: true, cancelable: true };
      return document.elementFromPoint(clientX, clientY)?.dispatchEvent(new PointerEvent('click', finger));
    }, selector);

  /** As if its address had been typed. */
  readonly openPath = (path: string) => this.page.goto(this.simulator.address + path);

  /** What the worker, the surroundings or Android do: network, permissions, notifications ... */
  get control() {
    return this.simulator.phone;
  }

  /** What the office does, and what goes wrong on the way there. */
  get office() {
    return this.simulator.backend.controls;
  }

  /** Starts the application, or starts it anew. */
  async open(): Promise<void> {
    await this.page.goto(this.simulator.address);
  }

  /** Ends the application's process at once, whatever it is doing. */
  async kill(): Promise<void> {
    await this.control.application.kill();
    await this.page.waitForURL('**/closed.html');
  }

  /** Opens a link of the application's own, and with it the application where that is closed. */
  async openLink(url: string): Promise<void> {
    const isOpen = this.page.url().startsWith(this.simulator.address) && !this.page.url().endsWith('/closed.html');
    // A process without a screen would take the link with it when the page replaces it.
    if (!isOpen) await this.control.application.kill();
    this.control.application.openLink(url);
    if (!isOpen) await this.open();
  }

  /** What the application has stored by now, and would still have after its end. */
  keptTexts(): string {
    const folder = join(this.folder, 'phone', 'keyValue');
    return readdirSync(folder)
      .map((name) => readFileSync(join(folder, name), 'utf8'))
      .join();
  }

  allowEverything(...more: PermissionName[]): void {
    allowEverything(this.control, this.simulator.backend, more);
  }

  /** By a link; whoever has the phone agrees. */
  async signIn(workerId: string): Promise<void> {
    const { secureStore } = storageOf(join(this.folder, 'phone'));
    const earlier = await secureStore.getItem('session_token');
    await this.openLink(signInLink(this.office.createSignInLink({ workerId })));
    const agree = this.part('magic-link-take-over-btn');
    await until(async () => {
      if (await agree.isVisible()) await agree.click({ timeout: 1000 }).catch(() => undefined);
      expect(await secureStore.getItem('worker_id')).toBe(workerId);
      expect([null, earlier]).not.toContain(await secureStore.getItem('session_token'));
    });
  }

  /** Signs a worker in and waits until he sees it: the tabs of the one before him look the same. */
  async handTo(workerId: string): Promise<void> {
    await this.signIn(workerId);
    await this.page.getByTestId('consent-read-checkbox').or(this.page.getByTestId('tab-home')).first().waitFor();
  }

  async consent(): Promise<void> {
    await this.part('consent-read-checkbox').click();
    await this.part('consent-accept-btn').click();
  }

  /** What a worker who is new to this phone reads and accepts before he comes to his home screen. */
  async acceptNotices(): Promise<void> {
    await this.consent();
    await until(async () => {
      const next = this.page.getByRole('button', { name: /^(OK|Continuă|Am înțeles, începe)$/ }).last();
      await next.click({ timeout: 500 }).catch(() => undefined);
      expect(await this.page.getByTestId('home-ready-anchor').isVisible()).toBe(true);
    });
  }

  /** A worker's first morning, until the native core knows him and is allowed everything that it needs. */
  async beginShift(workerId: string): Promise<void> {
    const { part, button } = this;
    this.simulator.backend.change((db) => db.patch('companies', DEMONSTRATION.company, { usesWorkerNotice: false }));
    // Until then the phone lies in its box: nothing of it wakes.
    this.control.attendanceCore.setInstalled(false);
    await this.passUntilShift(workerId);
    this.control.attendanceCore.setInstalled(true);

    await this.signIn(workerId);
    await this.consent();
    await button('OK').click();
    await part('permissions-enable-all-btn').click();
    await button('Continuă').click();
    await button('Am înțeles, începe').click();
    await part('home-ready-anchor').waitFor();
    await this.pass(12_000);
    // The tabs have asked the core about battery saving by then. Time that is skipped meanwhile would make its answer late.
    await until(() => expect(this.lastStart().map(({ stage }) => stage)).toContain('tabs_init_services_done'));
    const isAutomatic = this.simulator.backend.change(
      (db) => db.get('workers', workerId)?.attendanceMode === 'full_auto',
    );
    // Nothing blocks the core a moment before it is switched on, and a kill in between would leave it off.
    const isReady = async () => {
      const projection = await this.control.attendanceCore.projection();
      return projection?.blockingReasonCode === null && (projection.trackingEnabled || !isAutomatic);
    };
    while (!(await isReady())) await this.page.waitForTimeout(LOOK_AGAIN_MS);
  }

  standOn(siteId: string): void {
    standOn(this.control, this.simulator.backend, siteId);
  }

  leave(): void {
    this.control.position.place(AWAY);
  }

  /** On a busy machine the core needs longer than a worker is kept waiting. He reads so, and his visit comes all the same. */
  async waitForCheckIn(confirmation: string): Promise<void> {
    const told = this.page.getByText(confirmation).first();
    await told.or(this.page.getByText('Acțiune în așteptare')).first().waitFor();
    if (!(await told.isVisible())) await this.part('checked-in-status').waitFor();
  }

  /** The worker gets a notice of it. */
  approveLeave(workerId: string): void {
    this.simulator.backend.change((db) =>
      db.insert('absences', {
        companyId: DEMONSTRATION.company,
        workerId,
        type: 'CO',
        startDate: Date.UTC(2026, 6, 1, 12),
        endDate: Date.UTC(2026, 6, 5, 12),
        days: 5,
        revision: 1,
        status: 'approved',
        requestSource: 'worker_app',
      }),
    );
  }

  /** Lets time pass, with everything that comes due on the way. */
  pass(ms: number): Promise<void> {
    return this.control.time.advance(ms);
  }

  /**
   * Skips one step after another until the check no longer throws. In between the phone has real time for what is under way:
   * a skipped minute also uses up the time limits of all requests. Once it rests, only more time can bring what is awaited.
   */
  async passUntil(check: () => unknown, stepMs = MINUTE): Promise<void> {
    await until(async () => {
      await this.pass(stepMs);
      const end = performance.now() + LONGEST_ROUND_MS;
      let before: number | null = null;
      for (let looksAtRest = 0; ; looksAtRest += 1) {
        const isOver = looksAtRest >= LOOKS_AT_REST || performance.now() > end;
        try {
          return void (await check());
        } catch (complaint) {
          if (isOver) throw complaint;
        }
        await this.page.waitForTimeout(LOOK_AGAIN_MS);
        const progress = await this.control.application.progress();
        if (progress === null || progress !== before) looksAtRest = 0;
        before = progress;
      }
    }, 2 * PATIENCE_MS);
  }

  /** Until nothing is under way any more. */
  async rest(): Promise<void> {
    const end = performance.now() + LONGEST_ROUND_MS;
    let before: number | null = null;
    for (let looksAtRest = 0; looksAtRest < LOOKS_AT_REST && performance.now() < end; looksAtRest += 1) {
      await this.page.waitForTimeout(LOOK_AGAIN_MS);
      const progress = await this.control.application.progress();
      if (progress === null || progress !== before) looksAtRest = 0;
      before = progress;
    }
  }

  /** Wakes the application for its background work until the check no longer throws. */
  async wakeUntil(check: () => unknown): Promise<void> {
    await until(async () => {
      await this.control.application.wake('AttendanceCoreSyncTask', {});
      await check();
    }, 2 * PATIENCE_MS);
  }

  /** To five minutes before the worker's next shift. */
  async passUntilShift(workerId: string): Promise<void> {
    const startsAt = this.office.nextShift({ workerId });
    if (startsAt === null) throw new Error(`${workerId} has no shift this week`);
    await this.pass(startsAt - 5 * MINUTE - this.control.time.now());
  }

  /** What the application has noted since it was started. */
  lastStart(): StartupTraceEntry[] {
    const trail = createTrailFolder(() => join(this.folder, 'phone/startupTrail'));
    return readStoredRun(trail.previousRuns().at(-1) ?? []).entries;
  }

  /** What the application holds of attendance, as the panel shows it. */
  async ledger(): Promise<Ledger> {
    return (await fetch(`${this.simulator.panelAddress}/ledger`)).json() as Promise<Ledger>;
  }

  /**
   * Waits for the backend to hold such an entry. Skipped time may have used up the time limits on its way there: then the
   * phone's next look brings it, a minute later.
   */
  async entry(workerId: string, isIt: (entry: Entry) => boolean = () => true): Promise<Entry> {
    let found: Entry | undefined;
    const look = () => {
      const entries = this.office.listEntries({ workerId });
      found = entries.find(isIt);
      if (!found) throw new Error(`No such entry of ${workerId}; the newest is ${JSON.stringify(entries[0])}`);
    };
    await until(look, PATIENCE_MS / 2).catch(async () => {
      await this.pass(MINUTE);
      await until(look, PATIENCE_MS / 2);
    });
    return found!;
  }
}
