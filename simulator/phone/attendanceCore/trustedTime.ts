import { normalizeRawRetentionClock, type RawRetentionClock } from '../../../src/services/attendanceCore/rawRetention';
import type { Cell, Journal } from './journal';
import type { Surroundings } from './surroundings';

interface ServerTimeAnchor {
  serverWallMs: number;
  elapsedMs: number;
  bootCount: number;
}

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

  setAnchor(serverWallMs: number, elapsedMs: number): void {
    if (!(serverWallMs > 0) || !(elapsedMs >= 0) || elapsedMs > this.elapsed()) return;
    this.anchor.set({ serverWallMs, elapsedMs, bootCount: this.surroundings.bootCount() });
  }

  elapsed(): number {
    return Math.round(this.surroundings.clock.elapsedRealtime());
  }

  /** Null until the server's time is known in this run of the phone. */
  now(): number | null {
    const anchor = this.anchor.get();
    if (anchor?.bootCount !== this.surroundings.bootCount()) return null;
    return Math.round(anchor.serverWallMs + this.elapsed() - anchor.elapsedMs);
  }

  trust(): RawRetentionClock['timeTrust'] {
    if (this.now() !== null) return 'trusted_server_anchor';
    return this.anchor.get() ? 'uncertain_after_reboot' : 'device_wall_unanchored';
  }

  /** The present moment, or one that lies this long ago. */
  moment(ageMs = 0): Moment {
    return {
      at: Math.round((this.now() ?? this.surroundings.clock.wallClock()) - ageMs),
      elapsedMs: Math.max(0, this.elapsed() - Math.round(ageMs)),
      bootCount: this.surroundings.bootCount(),
      timeTrust: this.trust(),
    };
  }

  retentionClock(): RawRetentionClock {
    return normalizeRawRetentionClock({
      trustedNowUtc: this.now(),
      bootCount: this.surroundings.bootCount(),
      elapsedRealtimeMs: this.elapsed(),
      timeTrust: this.trust(),
    });
  }

  /** By how much the phone's clock is ahead of the server's, where that is known. */
  deviceClockOffset(): number | null {
    const now = this.now();
    return now === null ? null : Math.round(this.surroundings.clock.wallClock() - now);
  }

  anchorAge(): number | null {
    return this.now() === null ? null : this.elapsed() - this.anchor.get()!.elapsedMs;
  }
}
