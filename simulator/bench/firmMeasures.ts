/*
 * Counts what a chief's phone loads, mounts and executes in a large firm and in a small one.
 * `countFirm` opens a phone on a backend filled by `growFirm`, counts the characters that arrive
 * over its sockets at a start and after one announcement, and then lets `countPages` walk through
 * two pages, counting elements and, with Chromium's profiler, function calls. The steps build on
 * each other: the socket listeners must be there before the start, and each page is used in the
 * state that the step before left. `measureFirm` pairs the results of the two firms by the keys of
 * NAMES.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser, CDPSession, Locator, Page } from 'playwright-core';
import { launchBrowser } from '../../e2e/browser';
import { DEMONSTRATION } from '../start';
import type { Measure } from './compare';
import { type Firm, growFirm } from './largeFirm';
import { end, openWorkersPhone, start, untilQuiet, type WorkersPhone } from './workersPhone';

/**
 * The texts in NAMES repeat these figures, and 600 requests are these 60 sites with ten each, so
 * they have to change together.
 */
const LARGE: Firm = { people: 400, sites: 60, days: 400 };
const SMALL: Firm = { people: 10, sites: 2, days: 60 };
const LETTERS = 10;
/** What a phone follows from morning till evening. */
const FOLLOWED = [
  'mobileSessionBootstrap:getMobileSessionBootstrapV2',
  'materialRequests:listForSession',
  'workerAnnouncements:listForSession',
];

interface Inspected {
  phone: WorkersPhone;
  inspector: CDPSession;
}

const countElements = (page: Page) => page.evaluate<number>('document.querySelectorAll("*").length');

/** The characters of the lists that have come from the backend since. */
function countLoaded(page: Page): () => number {
  // An answer carries only the number of its query. The path is learnt from the frame that asked
  // for it and remembered under that number.
  const names = new Map<number, string>();
  let characters = 0;
  page.on('websocket', (socket) => {
    // The socket under /phone is left out, so that only the other connections count.
    if (new URL(socket.url()).pathname.startsWith('/phone')) return;
    socket.on('framesent', ({ payload }) => {
      const { modifications = [] } = JSON.parse(String(payload));
      // A modification without a path names no query and leaves the map as it is.
      for (const { queryId, udfPath } of modifications) if (udfPath) names.set(queryId, udfPath);
    });
    socket.on('framereceived', ({ payload }) => {
      const { modifications = [] } = JSON.parse(String(payload));
      for (const { queryId, value } of modifications) {
        // An answer without a value counts as `null`, which is four characters. Queries that are
        // not in FOLLOWED add nothing.
        if (FOLLOWED.includes(names.get(queryId) ?? '')) characters += JSON.stringify(value ?? null).length;
      }
    });
  });
  // Reading also sets the count back to zero, so each read covers only what came since the one
  // before.
  return () => {
    const loaded = characters;
    characters = 0;
    return loaded;
  };
}

/** What drawing costs an engine that compiles nothing: a count, as a time would depend on the machine. */
async function countCalls({ phone, inspector }: Inspected, work: () => Promise<unknown>): Promise<number> {
  // Quiet is awaited on both sides of the work: before it, so that earlier drawing is not counted,
  // and after it, so that everything the work set off is.
  await untilQuiet(phone);
  await inspector.send('Profiler.startPreciseCoverage', { callCount: true });
  await work();
  await untilQuiet(phone);
  const { result } = await inspector.send('Profiler.takePreciseCoverage');
  await inspector.send('Profiler.stopPreciseCoverage');
  // The first range of a function spans all of it and carries its number of calls. Two functions
  // called 3 and 5 times make 8.
  return result.flatMap(({ functions }) => functions).reduce((sum, { ranges }) => sum + ranges[0]!.count, 0);
}

async function countLetter(inspected: Inspected, field: Locator): Promise<number> {
  // The first letter is typed outside the count, so the step from an empty field to a filled one
  // is not part of the average.
  await field.fill('a');
  const calls = await countCalls(inspected, () => field.pressSequentially('b'.repeat(LETTERS)));
  // 1,234 calls for ten letters are reported as 123 for one.
  return Math.round(calls / LETTERS);
}

async function countPages(phone: WorkersPhone) {
  const { page, simulator } = phone;
  const inspected = { phone, inspector: await page.context().newCDPSession(page) };
  await inspected.inspector.send('Profiler.enable');
  // Many requests show a button of the same name, so the first one is pressed.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
  const open = async (path: string) => {
    await end(phone);
    await page.goto(simulator.address + path);
    await untilQuiet(phone);
  };
  await open('/materiale');
  await page.getByText(/^De aprobat/).waitFor();
  // Counted before the approval, which changes what the page shows.
  const materials = await countElements(page);
  const approval = await countCalls(inspected, async () => {
    await press('Aprobă');
    await page.getByText(/^Aprobată/).waitFor();
  });
  await press('Respinge');
  const reason = await countLetter(inspected, page.getByLabel('Motivul respingerii'));
  await press('Cerere nouă de materiale');
  const request = await countLetter(inspected, page.getByLabel('Cantitate', { exact: true }));

  await open(`/utilaj-sef?equipmentId=${DEMONSTRATION.machines.excavator}`);
  await press('Mai multe');
  await press('Predă altcuiva');
  const handover = await countElements(page);
  const note = await countLetter(inspected, page.getByLabel('Motivul'));
  return { materials, reason, approval, request, handover, note };
}

async function countFirm(browser: Browser, folder: string, firm: Firm) {
  const phone = await openWorkersPhone(
    browser,
    { folder },
    {
      workerId: DEMONSTRATION.workers.vasile,
      furnish: ({ backend, phone: { time } }) => backend.change((db) => growFirm(db, time.now(), firm)),
    },
  );
  const { simulator, page } = phone;
  try {
    // The phone arrives here with its application running. It is ended first because the listeners
    // see only sockets that are opened after them.
    await end(phone);
    const loaded = countLoaded(page);
    await start(phone);
    await untilQuiet(phone);
    // This read empties the counter, which leaves the next one with the announcement alone.
    const atStart = loaded();
    const { company: companyId } = DEMONSTRATION;
    simulator.backend.change((db) => db.insert('announcements', { companyId, title: 'Ședință', body: 'La 12:00.' }));
    await untilQuiet(phone);
    // The properties are evaluated in order: the counter is read before `countPages` opens pages
    // that load more.
    return { atStart, announcement: loaded(), ...(await countPages(phone)) };
  } finally {
    await simulator.close();
  }
}

/**
 * The type demands a text for each count that `countFirm` returns, so a new count does not compile
 * without one. The order here is the order of the results.
 */
const NAMES: Record<keyof Awaited<ReturnType<typeof countFirm>>, string> = {
  atStart: 'What a chief follows all day, at a start after 400 days: characters',
  announcement: 'One more announcement after 400 days: characters',
  materials: 'A page of 600 requests for material: elements',
  approval: 'An approval on it: function calls',
  reason: 'A letter of the reason for a refusal on it: function calls',
  request: 'A letter of a request over it, for one of 60 sites: function calls',
  handover: 'A machine handed to one of 400 people: elements',
  note: 'A letter beside their names: function calls',
};

/** What a page mounts, draws and loads must not grow with what nobody sees of it. */
export async function measureFirm(): Promise<Measure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-bench-'));
  const browser = await launchBrowser();
  try {
    const large = await countFirm(browser, join(folder, 'large'), LARGE);
    const small = await countFirm(browser, join(folder, 'small'), SMALL);
    return (Object.keys(NAMES) as (keyof typeof NAMES)[]).map((kind) => ({
      name: NAMES[kind],
      referenceName: 'after 60 in a small firm',
      measured: large[kind],
      reference: small[kind],
      unit: '',
      goal: 2,
    }));
  } finally {
    await browser.close();
    rmSync(folder, { recursive: true });
  }
}
