/*
 * Compares a phone that holds a year of data with one that holds a day: first by what an hour
 * without uploads costs in statements, native calls and backend calls, then by the time of a
 * start. `openPhoneUsedFor` lays the data down while the application is ended and starts it
 * afterwards, so that it meets the data as stored. `countQuietHour` lets simulated hours pass
 * until one is quiet and reads the costs from the phone's call list and the backend's journal. The
 * hours are counted before `compare` starts the application again and again.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Browser } from 'playwright-core';
import { launchBrowser } from '../../e2e/browser';
import { compare, type Measure } from './compare';
import { HOUR } from './ledger';
import { layDownDays } from './usedPhone';
import { end, openWorkersPhone, owner, pass, start, type WorkersPhone } from './workersPhone';

/** Of GPS points, and of the ledger's copy. */
const UPLOADS = ['PUT /storage/put', 'POST /api/recovery/packs'];
/**
 * Other operations on the databases are counted among the native calls.
 */
const STATEMENTS = new Set(['exec', 'run', 'first', 'all']);

async function openPhoneUsedFor(days: number, browser: Browser, folder: string): Promise<WorkersPhone> {
  const phone = await openWorkersPhone(browser, { folder });
  const { simulator } = phone;
  await end(phone);
  await layDownDays(days, simulator, folder, owner);
  await start(phone);
  return phone;
}

/** What the first hour costs in which the phone has nothing left to hand in. */
async function countQuietHour(phone: WorkersPhone) {
  const { calls, simulator } = phone;
  for (;;) {
    // The journal goes on growing, so the hour is made up of the entries numbered after this one.
    const before = simulator.backend.controls.readJournal().at(-1)!.number;
    // Emptied in place, because the phone goes on adding to this same array; a new one would stay
    // empty.
    calls.length = 0;
    await pass(phone, HOUR);
    const journal = simulator.backend.controls.readJournal().filter(({ number }) => number > before);
    // An hour with an upload in it is thrown away and the next one counted, until one has none.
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
