import { isAttendanceHealthExtEnabled } from '@/config/featureFlags';
import { convex } from '@/services/foundation/convex';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { getOutboxActiveCount } from '@/services/offlineSync/outboxCounts';
import { findOfflineSyncPartner } from '@/services/offlineSync/partners';
import { retryWithBackoff, withTimeout } from '@/services/offlineSync/timing';
import { evidencePass } from '../failures';
import { assertDiagnosticsAuthCurrent, captureDiagnosticsAuth, type OwnerScope } from '../ownerScope';
import { asRecord } from '../values';
import { recordRuntimeHealthUpload, shouldCoalesceRuntimeHealthUpload } from './coalescing';
import type { RuntimeSyncSummary } from './types';

const ATTEMPTS = 3;

async function summarizeSync(engine: OfflineSyncService, auth: OwnerScope): Promise<RuntimeSyncSummary> {
  const counts = await engine.offlineV2Store?.getOutboxCountsForWorker(auth.companyId, auth.workerId).catch(() => null);
  const syncTruthCode = engine.status.isOnline ? 'online' : 'offline';
  if (!counts) return { syncTruthCode };
  const queueDepth = getOutboxActiveCount(counts);
  return { queueDepth, failedItems: counts.deadLetter, pendingAttendanceOutboxDepth: queueDepth, syncTruthCode };
}

export const syncRuntimeHealthSnapshot = evidencePass(
  'Runtime health sync error',
  async (engine: OfflineSyncService) => {
    const diagnostics = findOfflineSyncPartner('diagnosticsUploadService');
    const auth = captureDiagnosticsAuth();
    if (!diagnostics || !auth) return { synced: 0 };
    const summary = await summarizeSync(engine, auth);
    assertDiagnosticsAuthCurrent(auth);
    const snapshot = await diagnostics.getRuntimeHealthSnapshot(summary, auth);
    const coalesces = isAttendanceHealthExtEnabled();
    const isKnown = coalesces && (await shouldCoalesceRuntimeHealthUpload(snapshot));
    assertDiagnosticsAuthCurrent(auth);
    if (isKnown) return { synced: 0 };

    await retryWithBackoff(async () => {
      assertDiagnosticsAuthCurrent(auth);
      const args = { sessionToken: auth.token(), snapshot };
      const answer = asRecord(await withTimeout(convex.mutation('mobileRuntimeHealth:upsertLatest', args)));
      if (snapshot.nativeRuntimeCounterObservation && answer?.nativeRuntimeCounterObservationStored !== true) {
        throw new Error('native_runtime_counter_observation_unacknowledged');
      }
    }, ATTEMPTS);
    assertDiagnosticsAuthCurrent(auth);
    if (coalesces) await recordRuntimeHealthUpload(snapshot);
    return { synced: 1 };
  },
);
