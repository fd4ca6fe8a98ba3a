/*
 * Gives the application timers that wait while mayFire says no. A timer is in running until it
 * comes due; if it may not fire then, its function is put in heldBack under the same id, and
 * resume runs it later.
 */
import type { Clock, TimerHandle } from '@/platform/clock/clock.types';

const FRAME_MS = 16;

export type Timers = ReturnType<typeof createTimers>;

/** Android fires no timer in the background, unless a headless task runs. What came due meanwhile fires afterwards. */
export function createTimers(clock: Clock, mayFire: () => boolean) {
  const running = new Map<number, TimerHandle>();
  const heldBack = new Map<number, () => void>();
  let last = 0;

  const start = (isRepeated: boolean, run: () => void, delayMs: number): number => {
    last += 1;
    const id = last;
    const arm = () => running.set(id, clock.setTimeout(fire, isRepeated ? Math.max(1, delayMs) : delayMs));
    const fire = () => {
      if (!mayFire()) return void heldBack.set(id, fire);
      // Armed again before the work runs, so that an interval can clear itself from within.
      if (isRepeated) arm();
      else running.delete(id);
      run();
    };
    arm();
    return id;
  };

  return {
    setTimeout: (run: () => void, delayMs = 0) => start(false, run, delayMs),
    setInterval: (run: () => void, delayMs = 0) => start(true, run, delayMs),
    clear(id: number) {
      clock.clearTimeout(running.get(id));
      running.delete(id);
      heldBack.delete(id);
    },
    requestFrame: (run: (now: number) => void) => start(false, () => run(clock.monotonic()), FRAME_MS),
    /** To be told whenever timers may fire again. */
    resume() {
      // Copied and emptied first, because a timer that still may not fire puts itself back into
      // the map.
      const due = [...heldBack.values()];
      heldBack.clear();
      for (const fire of due) fire();
    },
  };
}
