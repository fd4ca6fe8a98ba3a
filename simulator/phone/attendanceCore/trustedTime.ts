import { anchorAt, type ClockReading, readClocks, type ServerTimeAnchor } from '@/platform/simulated/clockReading';
import type { RawRetentionClock } from '@/utils/rawRetention';
import { MAX_TRUSTED_SKEW_MS } from '@/utils/time/captureSkew';
import type { Cell, Journal } from './journal';
import type { Surroundings } from './surroundings';

/** A moment, with what is needed to judge it later. */
export interface Moment {
  at: number;
  elapsedMs: number;
  bootCount: number;
  timeTrust: RawRetentionClock['timeTrust'];
}

/** Time that the worker cannot change: the server's, carried on by the time since the phone was switched on. */
export class TrustedTime {
  private readonly anchor: Cell<ServerTimeAnchor | null>;

  constructor(
    private readonly surroundings: Surroundings,
    journal: Journal,
  ) {
    this.anchor = journal.cell<ServerTimeAnchor | null>('serverTimeAnchor', null);
  }

  getAnchor(): ServerTimeAnchor | null {
    return this.anchor.get();
  }

  setAnchor(serverWallMs: number, elapsedMs: number): void {
    const anchor = anchorAt(serverWallMs, elapsedMs, this.elapsed(), this.surroundings.bootCount());
    if (anchor) this.anchor.set(anchor);
  }

  elapsed(): number {
    return Math.round(this.surroundings.clock.elapsedRealtime());
  }

  now(): number | null {
    return this.read().trustedNow;
  }

  anchorAge(): number | null {
    return this.read().anchorAge;
  }

  retentionClock(): RawRetentionClock {
    return this.read().retentionClock;
  }

  /** The present moment, or one that lies this long ago. */
  moment(ageMs = 0): Moment {
    const { trustedNow, retentionClock } = this.read();
    return {
      at: Math.round((trustedNow ?? this.surroundings.clock.wallClock()) - ageMs),
      elapsedMs: Math.max(0, this.elapsed() - Math.round(ageMs)),
      bootCount: this.surroundings.bootCount(),
      timeTrust: retentionClock.timeTrust,
    };
  }

  /** A moment that has been noted down, by trusted time where there is one. */
  momentAt(at: number): Moment {
    return this.moment(Math.max(0, (this.now() ?? at) - at));
  }

  /**
   * What turns a time of the phone's clock into the server's; null while that is unknown. 0 where the application would
   * not trust so great a difference: such a clock is not used at all.
   */
  deviceClockOffset(): number | null {
    const now = this.now();
    if (now === null) return null;
    const offset = Math.round(now - this.surroundings.clock.wallClock());
    return Math.abs(offset) > MAX_TRUSTED_SKEW_MS ? 0 : offset;
  }

  private read(): ClockReading {
    return readClocks(this.anchor.get(), this.elapsed(), this.surroundings.bootCount());
  }
}
