/*
 * Sends the signed-in worker's unsent critical events to the backend, at most one batch of 100 in
 * a pass. The session is captured once and checked before each attempt and again after the answer,
 * so that a batch is not marked under another sign-in. Events are marked as synced after a full
 * confirmation or after a final refusal, which is also noted as a stranded batch. After any other
 * outcome they stay unsent for a later pass.
 */
import { callAs } from '@/services/foundation/callAs';
import type { CriticalOperationEvent } from '@/services/foundation/reliability/criticalEvents';
import { criticalOperationTelemetryService as journal } from '@/services/foundation/reliability/criticalTelemetry';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { retryWithBackoff, withTimeout } from '@/services/offlineSync/timing';
import { captureCompleteSession } from '@/store/signedIn';
import { evidencePass, findFinalRefusal, noteStrandedBatch, passResult } from '../failures';
import { asRecord } from '../values';

const BATCH_SIZE = 100;
const ATTEMPTS = 3;

/**
 * Empty strings become undefined as well as null. The event's own id goes along, so a repeated
 * attempt carries the same mobileRecordId.
 */
function toUpload(event: CriticalOperationEvent) {
  const { timestamp, operationId, operationType, mutation, stage, outcome } = event;
  return {
    timestamp,
    operationId,
    operationType,
    mutation,
    stage,
    outcome,
    errorCode: event.errorCode || undefined,
    fallbackStep: event.fallbackStep || undefined,
    projectId: event.projectId || undefined,
    metadataJson: event.metadata ? JSON.stringify(event.metadata) : undefined,
    mobileRecordId: event.id,
  };
}

/**
 * The batch counts as a whole: for 2 events, a receipt with synced 1 and total 2 confirms nothing.
 * Missing errors pass as an empty list, but null does not.
 */
function confirmsAll(receipt: unknown, count: number): boolean {
  const { atomicBatchVersion, synced, total, errors = [] } = asRecord(receipt) ?? {};
  return atomicBatchVersion === 1 && synced === count && total === count && Array.isArray(errors) && !errors.length;
}

export const syncCriticalOperationTelemetry = evidencePass(
  'Critical telemetry sync error',
  async (engine: OfflineSyncService) => {
    await journal.initialize();
    const auth = captureCompleteSession();
    const unsent = auth ? journal.getUnsyncedEvents(BATCH_SIZE, auth) : [];
    if (!auth || unsent.length === 0) return { synced: 0 };
    const ids = unsent.map((event) => event.id);
    const events = unsent.map(toUpload);
    const assertOwner = () => {
      if (!auth.isCurrent()) throw new Error('critical_telemetry_auth_scope_changed');
    };

    try {
      const receipt = await retryWithBackoff(async () => {
        assertOwner();
        return withTimeout(callAs(auth, 'activityTracking:bulkIngestCriticalOperationEvents', { events }));
      }, ATTEMPTS);
      assertOwner();
      // This check stands outside the retry, so an incomplete receipt ends the pass without
      // another attempt and without marking anything.
      if (!confirmsAll(receipt, ids.length)) return passResult(0, 'critical_telemetry_batch_unacknowledged');
      await journal.markSynced(ids);
      return { synced: ids.length };
    } catch (error) {
      const refusal = findFinalRefusal(error);
      if (!refusal || !auth.isCurrent()) throw error;
      // Marking a refused batch keeps it from being picked up again ahead of newer events. A
      // failure to mark is swallowed so that the note below is still written.
      await journal.markSynced(ids).catch(() => undefined);
      await noteStrandedBatch(engine, 'critical_events', refusal, ids.length);
      return passResult(0, `stranded:${refusal.code}`);
    }
  },
);
