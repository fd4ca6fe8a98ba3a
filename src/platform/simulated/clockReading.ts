import { normalizeRawRetentionClock, type RawRetentionClock } from '@/utils/rawRetention';

/** The server's time at a moment that the phone can still count from. */
export interface ServerTimeAnchor {
  serverWallMs: number;
  elapsedMs: number;
  bootCount: number;
}

export interface ClockReading {
  /** Null until the server's time is known in this run of the phone. */
  trustedNow: number | null;
  /** How long ago the server's time was learnt. */
  anchorAge: number | null;
  retentionClock: RawRetentionClock;
}

/** Null where the server's time could not have been learnt at that moment. */
export function anchorAt(
  serverWallMs: number,
  elapsedMs: number,
  elapsedNow: number,
  bootCount: number,
): ServerTimeAnchor | null {
  const isPossible = serverWallMs > 0 && elapsedMs >= 0 && elapsedMs <= elapsedNow;
  return isPossible ? { serverWallMs, elapsedMs, bootCount } : null;
}

/** Needs nothing but its arguments, so that a browser can answer at once for a core in another process. */
export function readClocks(anchor: ServerTimeAnchor | null, elapsedMs: number, bootCount: number): ClockReading {
  const anchorAge = anchor?.bootCount === bootCount ? elapsedMs - anchor.elapsedMs : null;
  const trustedNow = anchorAge === null ? null : Math.round(anchor!.serverWallMs + anchorAge);
  return {
    trustedNow,
    anchorAge,
    retentionClock: normalizeRawRetentionClock({
      trustedNowUtc: trustedNow,
      bootCount,
      elapsedRealtimeMs: elapsedMs,
      timeTrust:
        trustedNow !== null ? 'trusted_server_anchor' : anchor ? 'uncertain_after_reboot' : 'device_wall_unanchored',
    }),
  };
}
