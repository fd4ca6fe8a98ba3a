import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import type { MessageFromPhone, MessageToPhone } from '@/platform/simulated/protocol';
import { decode } from '@/platform/simulated/wire';
import { launchBrowser } from '../../e2e/browser';
import { DEMONSTRATION, type Simulator, signInLink, startSimulator } from '../start';
import { compare, type Measure } from './compare';
import { HOUR } from './ledger';
import { layDownDays } from './usedPhone';

const owner = { companyId: DEMONSTRATION.company, workerId: DEMONSTRATION.workers.ion };
const MINUTE = 60_000;
const PATIENCE_MS = 120_000;
/** Of GPS points, and of the ledger's copy. */
const UPLOADS = ['PUT /storage/put', 'POST /api/recovery/packs'];
/** Inside the page: a busy one takes longer to be idle. */
const WHEN_IDLE = 'new Promise((idle) => setTimeout(() => requestIdleCallback(idle), 50))';
const STATEMENTS = new Set(['exec', 'run', 'first', 'all']);

type Call = Extract<MessageToPhone, { call: number }>;

interface UsedPhone {
  simulator: Simulator;
  page: Page;
  /** What the application has asked of its phone. */
  calls: Call[];
  /** Statements that still run. */
  unanswered: Set<number>;
  /** Everything that came from the application or went to it. */
  events: number;
}

function follow(phone: UsedPhone): void {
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
  backend.change((db) => db.patch('companies', owner.companyId, { usesWorkerNotice: false }));
  for (const name of ['notifications', 'locationForeground', 'locationBackground'] as const) {
    phone.permissions.set(name, 'granted');
  }
  phone.permissions.setExactAlarms(true);
  phone.permissions.setBatteryOptimized(false);
  phone.permissions.setPausesUnusedApp(false);
  phone.attendanceCore.setInstalled(false);
  await phone.time.advance(backend.controls.nextShift(owner)! + 13 * HOUR - phone.time.now());
  phone.attendanceCore.setInstalled(true);
}

async function signIn({ phone, backend, address }: Simulator, page: Page): Promise<void> {
  phone.application.openLink(signInLink(backend.controls.createSignInLink(owner)));
  await page.goto(address);
  await page.getByTestId('consent-read-checkbox').click();
  await page.getByTestId('consent-accept-btn').click();
  const home = page.getByTestId('home-ready-anchor');
  while (!(await home.isVisible())) {
    const next = page.getByRole('button', { name: /^(OK|Continuă|Am înțeles, începe)$/ }).last();
    await next.click({ timeout: 500 }).catch(() => undefined);
  }
}

async function openPhoneUsedFor(days: number, browser: Browser, folder: string): Promise<UsedPhone> {
  const simulator = await startSimulator({ folder });
  await prepare(simulator);
  const page = await browser.newPage({ viewport: { width: 390, height: 844 } });
  page.setDefaultTimeout(PATIENCE_MS);
  const phone: UsedPhone = { simulator, page, calls: [], unanswered: new Set(), events: 0 };
  follow(phone);
  await signIn(simulator, page);
  await pass(phone, 3 * MINUTE);
  await simulator.phone.application.kill();
  await layDownDays(days, simulator, folder, owner);
  await start(phone);
  return phone;
}

/** Until the home screen tells the hours of the day. */
async function start({ simulator, page }: UsedPhone): Promise<void> {
  await page.goto(simulator.address);
  await page.getByTestId('home-ready-anchor').waitFor();
  await page.getByText('citim datele salvate pe telefon').waitFor({ state: 'hidden' });
}

/**
 * Minute by minute, each of which the application follows to its end, however busy the machine is. What it repeats more
 * often happens once a minute, on every phone alike.
 */
async function pass(phone: UsedPhone, ms: number): Promise<void> {
  const { time } = phone.simulator.phone;
  for (const end = time.now() + ms; time.now() < end; ) {
    await time.advance(Math.min(MINUTE, end - time.now()));
    for (let seen = -1; seen !== phone.events || phone.unanswered.size > 0; ) {
      seen = phone.events;
      await phone.page.evaluate(WHEN_IDLE);
    }
  }
}

/** What the first hour costs in which the phone has nothing left to hand in. */
async function countQuietHour(phone: UsedPhone) {
  const { calls, simulator } = phone;
  for (;;) {
    const before = simulator.backend.controls.readJournal().at(-1)!.number;
    calls.length = 0;
    await pass(phone, HOUR);
    const journal = simulator.backend.controls.readJournal().filter(({ number }) => number > before);
    if (journal.some(({ name }) => UPLOADS.includes(name))) continue;
    const statements = calls.filter(({ service, operation }) => service === 'databases' && STATEMENTS.has(operation));
    return {
      statements: statements.length,
      'native calls': calls.length - statements.length,
      'backend calls': journal.length,
    };
  }
}

/** A year's data against a day's, on two phones in Chromium. */
export async function measureHome(): Promise<Measure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-bench-'));
  const browser = await launchBrowser();
  const open = (days: number) => openPhoneUsedFor(days, browser, join(folder, `${days}`));
  const [year, day] = await Promise.all([open(365), open(1)]);
  try {
    const [ofYear, ofDay] = await Promise.all([countQuietHour(year), countQuietHour(day)]);
    const counts = (['statements', 'native calls', 'backend calls'] as const).map((kind) => ({
      name: `A quiet hour on the home screen with a year's data: ${kind}`,
      referenceName: "with a day's",
      measured: ofYear[kind],
      reference: ofDay[kind],
      unit: '' as const,
      goal: 1.1,
    }));
    const times = await compare({ run: () => start(year) }, { run: () => start(day) }, 10);
    const name = "From the start to the home screen with a year's data";
    return [...counts, { name, referenceName: "with a day's", ...times, unit: 'ms', goal: 1.2 }];
  } finally {
    await browser.close();
    await Promise.all([year.simulator.close(), day.simulator.close()]);
    rmSync(folder, { recursive: true });
  }
}
