export type TimerHandle = object;

export interface Clock {
  /** The phone's wall clock, in milliseconds since 1970. The worker can set it wrong. */
  now(): number;
  /** Milliseconds that never jump while the process lives. */
  monotonic(): number;
  /** Delays of any length. In the background Android stops them, time limits included, unless a background task runs. */
  setTimeout(run: () => void, delayMs: number): TimerHandle;
  clearTimeout(handle: TimerHandle | null | undefined): void;
  setInterval(run: () => void, everyMs: number): TimerHandle;
  clearInterval(handle: TimerHandle | null | undefined): void;
}
