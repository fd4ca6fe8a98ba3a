import type { MediaKind } from '@/database/mobileAgentV1';

/** Media never takes the room that attendance needs. */
export const MOBILE_AGENT_MEDIA_ATTENDANCE_RESERVE_BYTES = 256 * 1024 * 1024;
export const MOBILE_AGENT_MEDIA_ENCRYPTION_OVERHEAD_BYTES = 32;

export const MAX_MEDIA_BYTES: Record<MediaKind, number> = { voice: 5 * 1024 * 1024, photo: 8 * 1024 * 1024 };

/** Long enough for a photo on a weak link; with the calls before and after it, shorter than the row's lease. */
export const MEDIA_TRANSFER_LIMIT_MS = 200_000;

export type FreeSpace = () => Promise<number | null> | number | null;

/** A phone that cannot tell counts as having room. */
export async function hasRoomFor(byteLength: number, freeSpace: FreeSpace): Promise<boolean> {
  const free = await (async () => freeSpace())().catch(() => null);
  if (free === null || !Number.isFinite(free)) return true;
  return (
    free >= MOBILE_AGENT_MEDIA_ATTENDANCE_RESERVE_BYTES + byteLength + MOBILE_AGENT_MEDIA_ENCRYPTION_OVERHEAD_BYTES
  );
}
