import type { Browser, Page } from 'playwright-core';
import type { MessageFromPhone, MessageToPhone } from '@/platform/simulated/protocol';
import { decode } from '@/platform/simulated/wire';
import { DEMONSTRATION, type Simulator, type SimulatorOptions, signInLink, startSimulator } from '../start';
import { allowEverything } from '../testing/workersPhone';
import { HOUR } from './ledger';

export const owner = { companyId: DEMONSTRATION.company, workerId: DEMONSTRATION.workers.ion };
export const MINUTE = 60_000;
const PATIENCE_MS = 120_000;
/** Inside the page: a busy one takes longer to be idle. */
const WHEN_IDLE = 'new Promise((idle) => setTimeout(() => requestIdleCallback(idle), 50))';

type Call = Extract<MessageToPhone, { call: number }>;

export interface WorkersPhone {
  simulator: Simulator;
  page: Page;
  /** What the application has asked of its phone. */
  calls: Call[];
  /** Statements that still run. */
  unanswered: Set<number>;
  /** Everything that came from the application or went to it. */
  events: number;
}

function follow(phone: WorkersPhone): void {
  const { page, calls, unanswered } = phone;
  const note = () => {
    phone.events += 1;
  };
  page.on('request', note);
  page.on('requestfinished', note);
  page.on('requestfailed', note);
  page.on('websocket', (socket) => {
    socket.on('framesent', note);
    socket.on('framereceived', note);
    if (!new URL(socket.url()).pathname.startsWith('/phone')) return;
    unanswered.clear();
    socket.on('framesent', ({ payload }) => {
      const message = decode<MessageToPhone>(String(payload));
      if (!('call' in message)) return;
      calls.push(message);
      if (message.service === 'databases') unanswered.add(message.call);
    });
    socket.on('framereceived', ({ payload }) => {
      const message = decode<MessageFromPhone>(String(payload));
      if ('reply' in message) unanswered.delete(message.reply);
    });
  });
}

/** The worker's evening: at home, on a phone that allows everything. */
async function prepare({ phone, backend }: Simulator): Promise<void> {
  allowEverything(phone, backend);
  phone.attendanceCore.setInstalled(false);
  await phone.time.advance(backend.controls.nextShift(owner)! + 13 * HOUR - phone.time.now());
  phone.attendanceCore.setInstalled(true);
}

async function signIn({ phone, backend, address }: Simulator, page: Page, workerId: string): Promise<void> {
  phone.application.openLink(signInLink(backend.controls.createSignInLink({ workerId })));
  await page.goto(address);
  await page.getByTestId('consent-read-checkbox').click();
  await page.getByTestId('consent-accept-btn').click();
  const home = page.getByTestId('home-ready-anchor');
  while (!(await home.isVisible())) {
    const next = page.getByRole('button', { name: /^(OK|Continuă|Am înțeles, începe)$/ }).last();
    await next.click({ timeout: 500 }).catch(() => undefined);
  }
}

interface Beginning {
  workerId?: string;
  /** What is to be there before he signs in. */
  furnish?(simulator: Simulator): void;
}

/** Of a worker who has just signed in for the first time. */
export async function openWorkersPhone(
  browser: Browser,
  options: SimulatorOptions,
  { workerId = owner.workerId, furnish }: Beginning = {},
): Promise<WorkersPhone> {
  const simulator = await startSimulator(options);
  await prepare(simulator);
  furnish?.(simulator);
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
  page.setDefaultTimeout(PATIENCE_MS);
  const phone: WorkersPhone = { simulator, page, calls: [], unanswered: new Set(), events: 0 };
  follow(phone);
  await signIn(simulator, page, workerId);
  await pass(phone, 3 * MINUTE);
  return phone;
}

/** Ends the application, until its page has gone too: still leaving, it would break off the next start. */
export async function end({ simulator, page }: WorkersPhone): Promise<void> {
  await simulator.phone.application.kill();
  await page.waitForURL('**/closed.html');
}

/** Until the home screen tells the hours of the day. */
export async function start({ simulator, page }: WorkersPhone): Promise<void> {
  await page.goto(simulator.address);
  await page.getByTestId('home-ready-anchor').waitFor();
  await page.getByText('citim datele salvate pe telefon').waitFor({ state: 'hidden' });
}

/**
 * Minute by minute, each of which the application follows to its end, however busy the machine is. What it repeats more
 * often happens once a minute, on every phone alike.
 */
export async function pass(phone: WorkersPhone, ms: number): Promise<void> {
  const { time } = phone.simulator.phone;
  for (const end = time.now() + ms; time.now() < end; ) {
    await time.advance(Math.min(MINUTE, end - time.now()));
    await untilQuiet(phone);
  }
}

/** Until the application has nothing under way. */
export async function untilQuiet(phone: WorkersPhone): Promise<void> {
  for (let seen = -1; seen !== phone.events || phone.unanswered.size > 0; ) {
    seen = phone.events;
    await phone.page.evaluate(WHEN_IDLE);
  }
}
