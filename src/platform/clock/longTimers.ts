import type { Clock } from './clock.types';

/** A longer delay would fire at once. */
const LONGEST_DELAY = 2 ** 31 - 1;

interface Timer {
  fire(): void;
  left: number;
  armedAt: number;
  current?: ReturnType<typeof setTimeout>;
}

export interface LongTimers extends Pick<Clock, 'setTimeout' | 'clearTimeout' | 'setInterval' | 'clearInterval'> {
  /** Lets the running timers come due earlier, as if this time had passed. */
  skip(ms: number): void;
  /** Infinity when no timer runs. */
  nextDueIn(): number;
}

/** Timers of any length. The engine's own are looked up at each call, so that a test's fake timers take part. */
export function createLongTimers({ keepProcessAlive = true } = {}): LongTimers {
  const running = new Set<Timer>();

  const arm = (timer: Timer, left: number) => {
    running.add(timer);
    timer.left = left;
    timer.armedAt = performance.now();
    timer.current = globalThis.setTimeout(
      () => {
        if (left > LONGEST_DELAY) return arm(timer, left - LONGEST_DELAY);
        fireIfRunning(timer);
      },
      Math.min(left, LONGEST_DELAY),
    );
    if (!keepProcessAlive) (timer.current as { unref?(): void }).unref?.();
  };
  const leftOf = (timer: Timer) => timer.left - (performance.now() - timer.armedAt);
  const fireIfRunning = (timer: Timer) => {
    if (running.delete(timer)) timer.fire();
  };
  const start = (fire: () => void, delayMs: number) => {
    const timer: Timer = { fire, left: 0, armedAt: 0 };
    arm(timer, delayMs);
    return timer;
  };
  const clear = (handle: object | null | undefined) => {
    const timer = handle as Timer | null | undefined;
    if (!timer) return;
    running.delete(timer);
    globalThis.clearTimeout(timer.current);
  };

  return {
    setTimeout: (run, delayMs) => start(run, Math.max(0, delayMs || 0)),
    clearTimeout: clear,
    setInterval(run, everyMs) {
      const every = Math.max(1, everyMs || 1);
      const timer = start(() => {
        arm(timer, every);
        run();
      }, every);
      return timer;
    },
    clearInterval: clear,
    skip(ms) {
      const due = [...running].map((timer) => ({ timer, left: leftOf(timer) - ms })).sort((a, b) => a.left - b.left);
      for (const { timer, left } of due) {
        globalThis.clearTimeout(timer.current);
        if (left > 0) arm(timer, left);
        else void Promise.resolve(timer).then(fireIfRunning);
      }
    },
    nextDueIn: () => Math.min(...[...running].map(leftOf)),
  };
}
