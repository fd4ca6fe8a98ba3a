import type { Clock } from '../clock/clock.types';
import { createLongTimers } from '../clock/longTimers';
import type { PhoneState } from './protocol';

/** Whoever waits for them holds the process by other means: a phone's connection, a test's limit. */
const timers = createLongTimers({ keepProcessAlive: false });
let time: Pick<PhoneState['time'], 'aheadMs' | 'wallErrorMs'> = { aheadMs: 0, wallErrorMs: 0 };
let skippedMs = 0;

/** When the simulated time moves ahead, it is as if that time had passed: due timers fire. */
export function followPhoneTime(next: PhoneState['time']): void {
  const passed = next.aheadMs - time.aheadMs;
  time = next;
  if (passed <= 0) return;
  skippedMs += passed;
  timers.skip(passed);
}

export const simulatedClock: Clock = {
  now: () => Date.now() + time.aheadMs + time.wallErrorMs,
  monotonic: () => performance.now() + skippedMs,
  setTimeout: timers.setTimeout,
  clearTimeout: timers.clearTimeout,
  setInterval: timers.setInterval,
  clearInterval: timers.clearInterval,
};
