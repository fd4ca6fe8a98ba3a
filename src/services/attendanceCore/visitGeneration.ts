import type { OfflineV2Store, OpenCanonicalSession } from '@/database/offlineV2';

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
