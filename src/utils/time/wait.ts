import { clock } from '#platform/clock';
import { readUptime } from './uptime';

/** A wait as it is kept. A stored stamp with a length is one, too. */
export interface Wait {
  /** By the phone's clock. */
  since: number;
  lengthMs: number;
  /** How long the phone had been on; null or absent where that is not known. */
  uptime?: number | null;
}

export const startWait = (lengthMs: number): Wait => ({ since: clock.now(), lengthMs, uptime: readUptime() });

/**
 * A beginning that lies ahead was stamped before the clock was set back. By a little, it still counts: clocks are put
 * right by minutes all the time. By more than the length, the wait is over.
 */
function passedOf({ since, uptime }: Wait, now: number): number {
  const running = typeof uptime === 'number' ? readUptime() : null;
  // The phone has been switched off meanwhile where it has run for less than before.
  if (running === null || running < uptime!) return Math.abs(now - since);
  return Math.max(now - since, running - uptime!);
}

/** How long it still lasts. Where the phone tells its uptime, setting the clock makes no wait longer. */
export const leftOfWait = (wait: Wait, now = clock.now()) => Math.max(0, wait.lengthMs - passedOf(wait, now));

/** Also true for a wait that never began. */
export const isWaitOver = (wait: Wait | null | undefined, now = clock.now()) => !wait || leftOfWait(wait, now) === 0;

/**
 * How long a wait still lasts of which only the end was stored. One that would take longer than any such wait was begun
 * before the clock was set back, and is over.
 */
export function leftUntil(end: number, longestMs: number, now: number = clock.now()): number {
  return end - now > longestMs ? 0 : Math.max(0, end - now);
}

/** What must not end sooner because somebody sets the phone's clock. It stands still while the phone is off. */
export interface Lock {
  /** Goes on below zero: so long ago has it ended. */
  leftMs: number;
  /** When that was so. */
  at: Omit<Wait, 'lengthMs'>;
}

export const startLock = (leftMs: number): Lock => ({ leftMs, at: { since: clock.now(), uptime: readUptime() } });

/** The lock as it stands. To be kept in place of the given one after each start: the phone may have been off. */
export function lockNow({ leftMs, at }: Lock): Lock {
  const now = startLock(leftMs);
  const [before, running] = [at.uptime ?? null, now.at.uptime ?? null];
  const hasUptime = before !== null && running !== null;
  const passed = hasUptime ? (running < before ? 0 : running - before) : Math.max(0, now.at.since - at.since);
  return { ...now, leftMs: leftMs - passed };
}
