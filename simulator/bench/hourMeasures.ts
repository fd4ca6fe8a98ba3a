import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { launchBrowser } from '../../e2e/browser';
import { DEMONSTRATION } from '../start';
import { standOn } from '../testing/workersPhone';
import type { Measure } from './compare';
import { HOUR } from './ledger';
import { countStorageUse, readStorageUse } from './storageUse';
import { end, MINUTE, openWorkersPhone, owner, pass, start, type WorkersPhone } from './workersPhone';

/** A Tuesday: what an hour costs must not depend on the day on which it is counted. */
const STARTS_AT = Date.parse('2026-06-16T02:30Z');
/** As long as nothing is stored and nobody calls, a process that was woken has ended its work. */
const QUIET_MS = 500;

const KINDS = ['backend calls', 'statements', 'commits', 'MB of the ledger', 'key-value reads', 'key-value writes'];
type Counts = readonly number[];

interface CountedHour {
  name: string;
  /** In December 2026. */
  before: Counts;
  /** How much of that it may cost now. Whatever is not named may only not grow. */
  goals: Partial<Record<(typeof KINDS)[number], number>>;
}

const MAY_NOT_GROW = 1.25;

const HOURS: readonly CountedHour[] = [
  // A pass that finds nothing new commits two notes, which have to outlive the process: when the copy of the official
  // entries was last whole, and how far the server's copy of the ledger is checked.
  { name: 'off shift, with the screen on', before: [142, 4425, 138, 1.1, 820, 189], goals: { commits: 0.5 } },
  // Its writes were counted again for the same application, once the simulated phone no longer broke them off halfway.
  {
    name: 'on site, with the screen on',
    before: [361, 9790, 829, 42, 1563, 1850],
    goals: { 'backend calls': 0.67, 'MB of the ledger': 0.5 },
  },
  { name: 'on site, in the background', before: [281, 7143, 489, 19, 983, 640], goals: {} },
  { name: 'on site, closed', before: [116, 2000, 200, 9, 400, 100], goals: { 'key-value writes': 1.6 } },
];

/** Minute by minute, so that each wake finds the application closed. */
async function passClosed({ simulator }: WorkersPhone, ms: number, look: () => Counts): Promise<void> {
  for (let passed = 0; passed < ms; passed += MINUTE) {
    await simulator.phone.time.advance(MINUTE);
    for (let seen = ''; seen !== String(look()); await wait(QUIET_MS)) seen = String(look());
  }
}

async function countHours(folder: string, workers: WorkersPhone): Promise<Counts[]> {
  const { phone, backend } = workers.simulator;
  const look = (): Counts => {
    const use = readStorageUse(join(folder, 'phone'));
    const { statements, commits, ledgerBytes, keyValueReads, keyValueWrites } = use;
    const calls = backend.controls.readJournal().at(-1)!.number;
    return [calls, statements, commits, ledgerBytes / 1e6, keyValueReads, keyValueWrites];
  };
  const countHour = async (letPass: (ms: number) => Promise<void>): Promise<Counts> => {
    const before = look();
    await letPass(HOUR);
    return look().map((count, index) => count - before[index]!);
  };
  const openFor = (ms: number) => pass(workers, ms);

  await openFor(HOUR);
  const offShift = await countHour(openFor);

  // The night passes without the core, which would wake the application four times an hour.
  phone.attendanceCore.setInstalled(false);
  await end(workers);
  await phone.time.advance(backend.controls.nextShift(owner)! - phone.time.now());
  phone.attendanceCore.setInstalled(true);
  await start(workers);
  standOn(phone, backend, DEMONSTRATION.sites.aviatiei);
  await openFor(HOUR / 2);
  const onSite = await countHour(openFor);

  phone.application.setState('background');
  await openFor(10 * MINUTE);
  const inBackground = await countHour(openFor);

  await end(workers);
  const closedFor = (ms: number) => passClosed(workers, ms, look);
  // The core wakes the application at once, and then four times an hour. From between two runs an hour always holds four.
  await closedFor(7 * MINUTE);
  return [offShift, onSite, inBackground, await countHour(closedFor)];
}

/** Counts and bytes, which hardly depend on the machine. */
export async function measureHours(): Promise<Measure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-bench-'));
  const stopCounting = countStorageUse(join(folder, 'phone'));
  const browser = await launchBrowser();
  const headlessApplication = './simulator/bench/countedApplication.scenario';
  const workers = await openWorkersPhone(browser, { folder, startsAt: STARTS_AT, headlessApplication });
  try {
    const hours = await countHours(folder, workers);
    return HOURS.flatMap(({ name, before, goals }, hour) =>
      KINDS.map((kind, index) => ({
        name: `An hour ${name}: ${kind}`,
        referenceName: 'in December 2026',
        measured: Number(hours[hour]![index]!.toPrecision(3)),
        reference: before[index]!,
        unit: '' as const,
        goal: goals[kind] ?? MAY_NOT_GROW,
      })),
    );
  } finally {
    await browser.close();
    await workers.simulator.close();
    stopCounting();
    rmSync(folder, { recursive: true });
  }
}
