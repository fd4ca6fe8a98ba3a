import {
  anchorAt,
  type ClockReading,
  readClocks,
  type ServerTimeAnchor,
} from '../../../src/platform/simulated/clockReading';
import type { RawRetentionClock } from '../../../src/services/attendanceCore/rawRetention';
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

  /** By how much the phone's clock is ahead of the server's, where that is known. */
  deviceClockOffset(): number | null {
    const now = this.now();
    return now === null ? null : Math.round(this.surroundings.clock.wallClock() - now);
  }

  private read(): ClockReading {
    return readClocks(this.anchor.get(), this.elapsed(), this.surroundings.bootCount());
  }
}
