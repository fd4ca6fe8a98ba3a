import { createLongTimers } from '@/platform/clock/longTimers';
import { countFrom } from '@/platform/simulated/elapsedTime';
import type { PhoneState } from '@/platform/simulated/protocol';
import type { Keep } from './parts';

/** The one time that phone, native core and backend live in. It only moves ahead, as real time does. */
export class SimulatedTime {
  private readonly kept;
  private readonly timers = createLongTimers({ keepProcessAlive: false });
  private readonly listeners = new Set<() => void>();
  private readonly wallClockListeners = new Set<() => void>();
  private elapsed: () => number;
  private goesOn = false;

  readonly setTimeout = this.timers.setTimeout;
  readonly clearTimeout = this.timers.clearTimeout;
  readonly setInterval = this.timers.setInterval;
  readonly clearInterval = this.timers.clearInterval;

  constructor(keep: Keep, startsAt?: number) {
    const now = Date.now();
    const bootedAt = startsAt ?? now;
    this.kept = keep('time', { aheadMs: bootedAt - now, wallErrorMs: 0, bootCount: 1, bootedAt });
    // Written at once: the next process on this storage counts on from the same switching on.
    this.kept.change({});
    this.elapsed = countFrom(Math.max(0, this.now() - this.kept.value.bootedAt));
  }

  get state(): PhoneState['time'] {
    const { aheadMs, wallErrorMs, bootCount } = this.kept.value;
    const { goesOn: isSkipped } = this;
    return { aheadMs, wallErrorMs, bootCount, isSkipped, elapsedMs: this.elapsedRealtime(), toldAt: Date.now() };
  }

  /** The true time. */
  now(): number {
    return Date.now() + this.kept.value.aheadMs;
  }

  /** What the phone's clock shows. */
  wallClock(): number {
    return this.now() + this.kept.value.wallErrorMs;
  }

  /** Milliseconds since the phone was switched on. */
  elapsedRealtime(): number {
    return this.elapsed();
  }

  /** When the next timer is due; a moment at the least, so that time always moves. */
  nextDueIn(): number {
    return Math.max(1, Math.ceil(this.timers.nextDueIn()));
  }

  /** Answers what is left of so much time. Timers count in fractions of a millisecond, which `now` would cut off. */
  countDown(ms: number): () => number {
    const [began, aheadBefore] = [performance.now(), this.kept.value.aheadMs];
    return () => ms - (this.kept.value.aheadMs - aheadBefore) - (performance.now() - began);
  }

  /** Whoever skips more says that another step follows. */
  step(ms: number, goesOn = false): void {
    this.goesOn = goesOn;
    this.elapsed = countFrom(this.elapsed() + ms);
    this.kept.change({ aheadMs: this.kept.value.aheadMs + ms });
    this.tell();
    this.timers.skip(ms);
  }

  setWallError(wallErrorMs: number): void {
    this.kept.change({ wallErrorMs });
    this.tell();
    for (const listener of this.wallClockListeners) listener();
  }

  switchOn(): void {
    this.elapsed = countFrom(0);
    this.kept.change({ bootCount: this.kept.value.bootCount + 1, bootedAt: this.now() });
  }

  onChange(listener: () => void): void {
    this.listeners.add(listener);
  }

  onWallClockChange(listener: () => void): void {
    this.wallClockListeners.add(listener);
  }

  private tell(): void {
    for (const listener of this.listeners) listener();
  }
}
