import { clock } from '#platform/clock';
import { type HttpClient, http } from '#platform/http';
import { readKeptServerTime, readUptime } from './uptime';

export * from './captureSkew';

/** By so much the time may be wrong that a slow phone or network learns. */
const DATE_REQUEST_TIMEOUT_MS = 15_000;

/** The server's wall time, tied to the clock that only moves forward while the phone runs. */
interface ServerTimeAnchor {
  serverWallMs: number;
  elapsedRealtimeMs: number;
}

export interface ServerTimeSources {
  now(): number;
  /** Null on a phone without such a clock: then no anchor is ever set. */
  elapsedRealtimeMs(): number | null;
  /** Null while nothing else on the phone knows the server's time. */
  keptServerTime(): number | null;
}

/** Knows how far the phone's wall clock is from the server's, also after the worker has changed it. */
export class ServerTimeOffsetService {
  private anchor: ServerTimeAnchor | null = null;
  private readonly sources: ServerTimeSources;

  constructor(sources: Partial<ServerTimeSources> = {}) {
    this.sources = {
      now: () => clock.now(),
      elapsedRealtimeMs: readUptime,
      keptServerTime: readKeptServerTime,
      ...sources,
    };
  }

  setServerTime(serverWallMs: number): boolean {
    const elapsedRealtimeMs = this.readElapsedTime();
    if (!Number.isFinite(serverWallMs) || serverWallMs <= 0 || elapsedRealtimeMs === null) return false;
    this.anchor = { serverWallMs, elapsedRealtimeMs };
    return true;
  }

  /** Positive while the phone's clock is behind the server's; null while unknown. */
  currentOffsetMs(): number | null {
    if (!this.anchor) return null;
    const elapsed = this.readElapsedTime();
    if (elapsed === null) return null;
    if (elapsed < this.anchor.elapsedRealtimeMs) {
      // That clock starts again with the phone, and the anchor says nothing any more.
      this.anchor = null;
      return null;
    }
    return this.anchor.serverWallMs + (elapsed - this.anchor.elapsedRealtimeMs) - this.sources.now();
  }

  /**
   * The same, or by what the core has kept where the application was started again without a network. It may stand beside a
   * time of attendance as its `device_clock_offset_ms` only where that was put by the clock of now (`visitClock.ts`): the
   * core tells of each other how wrong the clock was then.
   */
  likelyOffsetMs(): number | null {
    const offsetMs = this.currentOffsetMs();
    if (offsetMs !== null) return offsetMs;
    const serverNow = this.sources.keptServerTime();
    return serverNow === null ? null : serverNow - this.sources.now();
  }

  hasAnchor(): boolean {
    return this.currentOffsetMs() !== null;
  }

  correctedNow(): number {
    return this.sources.now() + (this.likelyOffsetMs() ?? 0);
  }

  /** True when the server's time was learned. Never fails. */
  async refreshFromServerDateHeader(
    url: string,
    client: HttpClient = http,
    timeoutMs = DATE_REQUEST_TIMEOUT_MS,
  ): Promise<boolean> {
    if (!url) return false;
    try {
      const askedAt = this.readElapsedTime();
      const { headers } = await client.request({ method: 'GET', url, timeoutMs });
      // Android may have let the process sleep over the answer, for hours: all attendance would be moved by as much.
      if (Number(this.readElapsedTime()) - Number(askedAt) > timeoutMs) return false;
      return this.setServerTime(Date.parse(headers.date ?? ''));
    } catch {
      return false;
    }
  }

  getAnchorForNativePush(): ServerTimeAnchor | null {
    return this.hasAnchor() && this.anchor ? { ...this.anchor } : null;
  }

  reset(): void {
    this.anchor = null;
  }

  private readElapsedTime(): number | null {
    const elapsed = this.sources.elapsedRealtimeMs();
    return Number.isFinite(elapsed) ? elapsed : null;
  }
}

export const serverTimeOffsetService = new ServerTimeOffsetService();
