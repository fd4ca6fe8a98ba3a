import { MUTEX_ACQUISITION_TIMEOUT_MS } from '@/utils/syncConstants';
import { type TimerHandle, timers } from '@/utils/time';

interface Waiter {
  timer: TimerHandle;
  grant(): void;
}

/** Serves those who wait in the order in which they came; whoever waits too long gets no for an answer. */
export class FifoLock {
  private isHeld = false;
  private waiters: Waiter[] = [];

  get isLocked(): boolean {
    return this.isHeld;
  }

  /** True when the lock is held, and then the caller has to release it. */
  async acquire(): Promise<boolean> {
    if (!this.isHeld) {
      this.isHeld = true;
      return true;
    }
    return new Promise((answer) => {
      const waiter: Waiter = {
        timer: timers.setTimeout(() => {
          this.waiters = this.waiters.filter((other) => other !== waiter);
          answer(false);
        }, MUTEX_ACQUISITION_TIMEOUT_MS),
        grant: () => answer(true),
      };
      this.waiters.push(waiter);
    });
  }

  release(): void {
    const next = this.waiters.shift();
    if (next) {
      timers.clearTimeout(next.timer);
      next.grant();
    } else {
      this.isHeld = false;
    }
  }

  /** Frees the lock and forgets who waits: each of them gets its no when its time is over. */
  reset(): void {
    this.isHeld = false;
    this.waiters = [];
  }
}
