import nodeCrypto from 'node:crypto';
import { performance } from 'node:perf_hooks';
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import sqlcipher from '@journeyapps/sqlcipher';
import { createDice } from './dice';

interface Timer {
  at: number;
  every: number | null;
  run(): void;
}

export type HeldTime = ReturnType<typeof holdTime>;

/** A phone in a pocket wakes up so often, and then runs what came due. */
const STRIDE_MS = 30_000;
/** Messages within the process need a few turns of its loop. */
const TURNS = 4;
const QUIET_MS = 1;
const MOST_WORK_WHILE_QUIET_MS = 0.3;

/**
 * The one time of this process: its clocks and timers stand still until the test lets time pass, so that a run can be
 * repeated. To be called before anything is loaded that keeps time. Whoever needs the time after a kill hears of each step.
 */
export function holdTime(startAt: number, whenPassed?: (now: number) => void) {
  let now = startAt;
  const moveTo = (time: number) => {
    now = time;
    whenPassed?.(now);
  };
  let lastTimer = 0;
  const timers = new Map<number, Timer>();
  const databases = watchDatabases();
  const isStorageAtWork = () => databases.working > 0 || isFileAtWork();

  const start = (run: () => void, delayMs: number, isRepeated: boolean) => {
    const delay = Math.max(1, Math.ceil(delayMs) || 0);
    lastTimer += 1;
    const id = lastTimer;
    const handle = {
      ref: () => handle,
      unref: () => handle,
      hasRef: () => false,
      refresh() {
        timers.set(id, { at: now + delay, every: isRepeated ? delay : null, run });
        return handle;
      },
      [Symbol.toPrimitive]: () => id,
    };
    return handle.refresh();
  };
  const starting =
    (isRepeated: boolean) =>
    (run: (...args: unknown[]) => void, delayMs: number, ...args: unknown[]) =>
      start(() => run(...args), delayMs, isRepeated);
  const clear = (handle: unknown) => {
    if (handle !== null && handle !== undefined) timers.delete(Number(handle));
  };
  const RealDate = Date;
  class HeldDate extends RealDate {
    constructor(...args: unknown[]) {
      super(...((args.length > 0 ? args : [now]) as [number]));
    }

    static override now = () => now;
  }
  Object.assign(globalThis, {
    Date: HeldDate,
    setTimeout: starting(false),
    setInterval: starting(true),
    clearTimeout: clear,
    clearInterval: clear,
  });
  performance.now = () => now - startAt;

  /** Runs the next timer that is due by then, at its own time; false when there is none. */
  const runNext = (until: number): boolean => {
    let next: [id: number, timer: Timer] | null = null;
    for (const entry of timers) if (!next || entry[1].at < next[1].at) next = entry;
    if (!next || next[1].at > until) return false;
    const [id, timer] = next;
    moveTo(Math.max(now, timer.at));
    if (timer.every === null) timers.delete(id);
    else timers.set(id, { ...timer, at: now + timer.every });
    timer.run();
    return true;
  };
  /** Resolves when everything in this process only waits for time to pass. */
  const settled = async () => {
    for (let quietRounds = 0; quietRounds < 2; ) {
      const before = performance.eventLoopUtilization();
      await pause(QUIET_MS);
      const { active } = performance.eventLoopUtilization(before);
      quietRounds = !isStorageAtWork() && active < MOST_WORK_WHILE_QUIET_MS ? quietRounds + 1 : 0;
    }
  };
  const turns = async () => {
    for (let turn = 0; turn < TURNS; turn += 1) await nextTurn();
    if (isStorageAtWork()) await settled();
  };

  return {
    now: () => now,
    /** Calls back in the middle of the work: when so many more transactions have begun, and the last one is open. */
    inTransaction(count: number, run: () => void): void {
      databases.transactionsLeft = count;
      databases.whenOpen = run;
    },
    async pass(ms: number): Promise<void> {
      const end = now + ms;
      await settled();
      while (now < end) {
        moveTo(Math.min(end, now + STRIDE_MS));
        while (runNext(now)) await turns();
        await turns();
      }
    },
    /** Lets as much time pass as the work waits for. */
    async until<T>(work: Promise<T>): Promise<T> {
      let isDone = false;
      const end = () => {
        isDone = true;
      };
      work.then(end, end);
      await settled();
      while (!isDone) {
        if (!runNext(Number.POSITIVE_INFINITY))
          throw new Error('This never ends: no timer runs that it could wait for');
        await settled();
      }
      return await work;
    },
  };
}

/** Without this a busy machine lets a read run into its time limit, and the run is another one. */
function isFileAtWork(): boolean {
  return process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq') || name === 'CloseReq');
}

/** Databases work on threads of their own, which the process's loop does not show. */
function watchDatabases() {
  const databases = { working: 0, transactionsLeft: 0, whenOpen() {} };
  /** The last argument is called when the work is done. */
  const counted = (args: unknown[]) => {
    const done = args.at(-1) as (...answer: unknown[]) => void;
    databases.working += 1;
    return [
      ...args.slice(0, -1),
      function (this: unknown, ...answer: unknown[]) {
        databases.working -= 1;
        if (args[0] === 'BEGIN IMMEDIATE') {
          databases.transactionsLeft -= 1;
          if (databases.transactionsLeft === 0) databases.whenOpen();
        }
        done.apply(this, answer);
      },
    ];
  };
  // The binding's own members cannot be replaced where they stand, only hidden.
  const construct = (open: typeof sqlcipher.Database, args: unknown[]) => {
    const database = Reflect.construct(open, counted(args));
    for (const name of ['exec', 'run', 'get', 'all', 'close']) {
      const work = database[name];
      Object.defineProperty(database, name, { value: (...given: unknown[]) => work.apply(database, counted(given)) });
    }
    return database;
  };
  Object.assign(sqlcipher, { Database: new Proxy(sqlcipher.Database, { construct }) });
  return databases;
}

/** Ids, secrets and random delays are the same in every run. */
export function holdChance(seed: number): void {
  const dice = createDice(seed);
  const randomBytes = (length: number) => Buffer.from(Array.from({ length }, () => dice.below(256)));
  const randomUUID = () =>
    randomBytes(16)
      .toString('hex')
      .replace(/^(.{8})(.{4}).(.{3}).(.{3})(.{12})$/, '$1-$2-4$3-8$4-$5');
  Object.assign(nodeCrypto, { randomBytes, randomUUID });
  Math.random = () => dice.below(2 ** 32) / 2 ** 32;
}
