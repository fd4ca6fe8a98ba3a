import type { VisitRecord } from '@/database/offlineV2/sameVisit';
import { trimmedOrNull } from '@/utils/plainData';

/** Who still knew a visit that the ledger lacks. */
export type AdoptionOrigin = 'native_projection' | 'native_outbox' | 'async_storage';

/** The same visit always gives the same ids, so that the server counts a repeated adoption once. */
export function buildOfflineV2RecoveryIdentity(visit: VisitRecord, origin: AdoptionOrigin) {
  const { workerId, projectId, checkInTs } = visit;
  const sessionId = trimmedOrNull(visit.sessionId);
  const entryId = trimmedOrNull(visit.entryId);
  const name = sessionId ?? entryId ?? `${workerId}_${projectId}_${Math.trunc(Number(checkInTs))}`;
  const operationId = `recover_local_${origin}_${name}`;
  return { sessionId, entryId, operationId, idempotencyKey: operationId };
}
