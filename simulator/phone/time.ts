import { createLongTimers } from '../../src/platform/longTimers';
import type { Kept } from './kept';

export interface SimulatedTimeState {
  aheadMs: number;
  /** By how much the phone's own wall clock is wrong. */
  wallErrorMs: number;
}

/** The one time that phone, native core and backend live in. It only moves ahead, as real time does. */
export class SimulatedTime {
  private readonly timers = createLongTimers();
  private readonly listeners = new Set<() => void>();

  readonly setTimeout = this.timers.setTimeout;
  readonly clearTimeout = this.timers.clearTimeout;
  readonly setInterval = this.timers.setInterval;
  readonly clearInterval = this.timers.clearInterval;

  constructor(private readonly kept: Kept<SimulatedTimeState>) {}

  get state(): SimulatedTimeState {
    return this.kept.value;
  }

  /** The true time. */
  now(): number {
    return Date.now() + this.kept.value.aheadMs;
  }

  /** What the phone's clock shows. */
  wallClock(): number {
    return this.now() + this.kept.value.wallErrorMs;
  }

  advance(ms: number): void {
    if (!(ms >= 0)) throw new Error('Time only moves ahead');
    this.kept.change({ aheadMs: this.kept.value.aheadMs + ms });
    this.tell();
    this.timers.skip(ms);
  }

  setWallError(wallErrorMs: number): void {
    this.kept.change({ wallErrorMs });
    this.tell();
  }

  onChange(listener: () => void): void {
    this.listeners.add(listener);
  }

  private tell(): void {
    for (const listener of this.listeners) listener();
  }
}
