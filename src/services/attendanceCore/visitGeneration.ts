import type { OfflineV2Store, OpenCanonicalSession } from '@/database/offlineV2';
import { toRomaniaDateKey } from '@/utils/romaniaDay';

const NIGHT_SHIFT_MS = 8 * 3_600_000;

/**
 * The sign-in under which a visit goes on: that of its check-in. A visit that the office or another phone opened has no
 * check-in here, and no generation. Null when the core names another one, or nothing says how the visit began.
 */
export async function findVisitGeneration(
  store: Pick<OfflineV2Store, 'getCheckInOutboxForEntry'>,
  { companyId, workerId, entryId, sessionId, serverEntryId }: OpenCanonicalSession,
  named: number | null,
): Promise<{ sessionGeneration: number | null } | null> {
  const checkIn = await store.getCheckInOutboxForEntry(companyId, workerId, entryId, sessionId);
  if (!checkIn) return serverEntryId ? { sessionGeneration: null } : null;
  const { sessionGeneration } = checkIn;
  return named === null || named === sessionGeneration ? { sessionGeneration } : null;
}

/**
 * The worker had come by the kiosk, and the core noticed him later. Left waiting, its row would become a second visit of
 * the same hours as soon as the first one ends.
 */
export async function isArrivalDuring(
  store: Pick<OfflineV2Store, 'getCheckInOutboxForEntry'>,
  { companyId, workerId, entryId, sessionId, projectId, checkInTs }: OpenCanonicalSession,
  arrival: { projectId?: string | null; checkInTs?: number | null },
): Promise<boolean> {
  const laterMs = Number(arrival.checkInTs) - checkInTs;
  const isSameShift = laterMs < NIGHT_SHIFT_MS || toRomaniaDateKey(arrival.checkInTs) === toRomaniaDateKey(checkInTs);
  if (arrival.projectId !== projectId || !isSameShift || !(laterMs >= 0)) return false;
  return (await store.getCheckInOutboxForEntry(companyId, workerId, entryId, sessionId)) === null;
}
