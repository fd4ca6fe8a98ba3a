import type { OfflineV2Store, OpenCanonicalSession } from '@/database/offlineV2';
import { findVisitGeneration } from '@/services/attendanceCore/visitGeneration';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import { generateOperationId } from '@/services/foundation/reliability/operationId';

/** A visit that lasts longer was forgotten, or a clock was wrong. */
export const longestShiftMs = () => mobileConfigService.getOperationalConfig().maxShiftDurationMs;

/**
 * Leaves the end of a forgotten visit to the office, as the native core does on the phones that have one: to end it when
 * the worker remembers it would pay the night. Answers the interruption's operation, or null for any other visit.
 */
export async function interruptForgottenVisit(
  store: OfflineV2Store,
  visit: OpenCanonicalSession,
  checkOutTs: number,
): Promise<string | null> {
  const { companyId, workerId, projectId, entryId, sessionId, checkInTs, localRevision } = visit;
  const interruptedAt = checkInTs + longestShiftMs();
  if (checkOutTs <= interruptedAt) return null;
  if (visit.interruptionOperationId) return visit.interruptionOperationId;
  const operationId = generateOperationId('interruption');
  const checkIn = await findVisitGeneration(store, visit, null);
  await store.commitSessionInterruption({
    companyId,
    workerId,
    projectId,
    entryId,
    sessionId,
    checkInTs,
    interruptedAt,
    interruptionReason: 'max_shift_timeout',
    operationId,
    idempotencyKey: operationId,
    expectedLocalRevision: localRevision,
    sessionGeneration: checkIn?.sessionGeneration ?? null,
  });
  return operationId;
}
