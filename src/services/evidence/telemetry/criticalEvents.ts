import { convex } from '@/services/foundation/convex';
import type { CriticalOperationEvent } from '@/services/foundation/reliability/criticalEvents';
import { criticalOperationTelemetryService as journal } from '@/services/foundation/reliability/criticalTelemetry';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { readSessionToken } from '@/services/offlineSync/session';
import { retryWithBackoff, withTimeout } from '@/services/offlineSync/timing';
import { isSignedIn, readSignedInWorker } from '@/store/signedIn';
import { evidencePass, findFinalRefusal, noteStrandedBatch, passResult, SESSION_TOKEN_GONE } from '../failures';
import { asRecord } from '../values';

const BATCH_SIZE = 100;
const ATTEMPTS = 3;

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

function confirmsAll(receipt: unknown, count: number): boolean {
  const { atomicBatchVersion, synced, total, errors = [] } = asRecord(receipt) ?? {};
  return atomicBatchVersion === 1 && synced === count && total === count && Array.isArray(errors) && !errors.length;
}

/** Goes by company and worker alone: a renewed token does not stop it. */
export const syncCriticalOperationTelemetry = evidencePass(
  'Critical telemetry sync error',
  async (engine: OfflineSyncService) => {
    await journal.initialize();
    const owner = readSignedInWorker();
    const unsent = owner ? journal.getUnsyncedEvents(BATCH_SIZE, owner) : [];
    if (unsent.length === 0 || !readSessionToken()) return { synced: 0 };
    const ids = unsent.map((event) => event.id);
    const events = unsent.map(toUpload);
    const assertOwner = () => {
      if (!isSignedIn(owner)) throw new Error('critical_telemetry_auth_scope_changed');
    };

    try {
      const receipt = await retryWithBackoff(async () => {
        assertOwner();
        const sessionToken = readSessionToken();
        if (!sessionToken) throw new Error(SESSION_TOKEN_GONE);
        const args = { sessionToken, events };
        return withTimeout(convex.mutation('activityTracking:bulkIngestCriticalOperationEvents', args));
      }, ATTEMPTS);
      assertOwner();
      if (!confirmsAll(receipt, ids.length)) return passResult(0, 'critical_telemetry_batch_unacknowledged');
      await journal.markSynced(ids);
      return { synced: ids.length };
    } catch (error) {
      const refusal = findFinalRefusal(error);
      if (!refusal || !isSignedIn(owner)) throw error;
      await journal.markSynced(ids).catch(() => undefined);
      await noteStrandedBatch(engine, 'critical_events', refusal, ids.length);
      return passResult(0, `stranded:${refusal.code}`);
    }
  },
);
