import type { Clock, TimerHandle } from './clock.types';

/** A longer delay would fire at once. */
const LONGEST_DELAY = 2 ** 31 - 1;

interface Timer {
  current?: ReturnType<typeof setTimeout>;
}

/** Looked up at each call, so that a test's fake timers take part. */
export const longTimers: Pick<Clock, 'setTimeout' | 'clearTimeout' | 'setInterval' | 'clearInterval'> = {
  setTimeout(run, delayMs) {
    const timer: Timer = {};
    const arm = (left: number) => {
      timer.current = globalThis.setTimeout(
        () => (left > LONGEST_DELAY ? arm(left - LONGEST_DELAY) : run()),
        Math.min(Math.max(0, left || 0), LONGEST_DELAY),
      );
    };
    arm(delayMs);
    return timer;
  },
  clearTimeout(handle: TimerHandle | null | undefined) {
    globalThis.clearTimeout((handle as Timer | null | undefined)?.current);
  },
  setInterval(run, everyMs) {
    return { current: globalThis.setInterval(run, Math.min(Math.max(1, everyMs || 1), LONGEST_DELAY)) } as Timer;
  },
  clearInterval(handle: TimerHandle | null | undefined) {
    globalThis.clearInterval((handle as Timer | null | undefined)?.current);
  },
};
