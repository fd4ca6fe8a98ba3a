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
}

/** Timers of any length. The engine's own are looked up at each call, so that a test's fake timers take part. */
export function createLongTimers(): LongTimers {
  const running = new Set<Timer>();

  const arm = (timer: Timer, left: number) => {
    running.add(timer);
    timer.left = left;
    timer.armedAt = performance.now();
    timer.current = globalThis.setTimeout(
      () => {
        if (left > LONGEST_DELAY) return arm(timer, left - LONGEST_DELAY);
        running.delete(timer);
        timer.fire();
      },
      Math.min(left, LONGEST_DELAY),
    );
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
      for (const timer of [...running]) {
        globalThis.clearTimeout(timer.current);
        arm(timer, Math.max(0, timer.left - (performance.now() - timer.armedAt) - ms));
      }
    },
  };
}
