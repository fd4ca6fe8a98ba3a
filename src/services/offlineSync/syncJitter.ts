import { fnv1a32 } from '@/utils/fnv1a';
import { MAX_SYNC_HERD_JITTER_MS } from '@/utils/syncConstants';

/**
 * A delay that differs between phones and stays the same on each, so that a fleet that starts at one moment
 * does not call the backend in the same second.
 */
export function deterministicSyncJitterMs(identity: string | null | undefined, baseIntervalMs: number): number {
  const text = typeof identity === 'string' ? identity.trim() : '';
  if (!text || !Number.isFinite(baseIntervalMs) || baseIntervalMs <= 0) return 0;
  const bound = Math.min(MAX_SYNC_HERD_JITTER_MS, Math.floor(baseIntervalMs / 10));
  return fnv1a32(text) % (bound + 1);
}
