/*
 * Uploads the current runtime health snapshot of the signed-in worker. The outbox counts are
 * gathered first and handed to the diagnostics service, which builds the snapshot. When the
 * feature flag is on, a snapshot that tells nothing new is held back, and one that was uploaded is
 * recorded for the next comparison. The session is checked again between these steps, so that a
 * change of worker ends the pass with an error.
 */
import { isAttendanceHealthExtEnabled } from '@/config/featureFlags';
import { callAs } from '@/services/foundation/callAs';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { getOutboxActiveCount } from '@/services/offlineSync/outboxCounts';
import { findOfflineSyncPartner } from '@/services/offlineSync/partners';
import { retryWithBackoff, withTimeout } from '@/services/offlineSync/timing';
import { type CompleteSession, captureCompleteSession } from '@/store/signedIn';
import { evidencePass } from '../failures';
import { assertStillSignedIn } from '../ownedDiagnostics';
import { asRecord } from '../values';
import { recordRuntimeHealthUpload, shouldCoalesceRuntimeHealthUpload } from './coalescing';
import type { RuntimeSyncSummary } from './types';

const ATTEMPTS = 3;

async function summarizeSync(engine: OfflineSyncService, auth: CompleteSession): Promise<RuntimeSyncSummary> {
  // Without a store, or when reading fails, the summary carries just the online state. The counts
  // are then absent, which is different from 0.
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
    const auth = captureCompleteSession();
    if (!diagnostics || !auth) return { synced: 0 };
    const summary = await summarizeSync(engine, auth);
    assertStillSignedIn(auth);
    const snapshot = await diagnostics.getRuntimeHealthSnapshot(summary, auth);
    // Read once, so that the check before the upload and the record after it follow the same
    // setting within a pass.
    const coalesces = isAttendanceHealthExtEnabled();
    const isKnown = coalesces && (await shouldCoalesceRuntimeHealthUpload(snapshot));
    assertStillSignedIn(auth);
    if (isKnown) return { synced: 0 };

    await retryWithBackoff(async () => {
      assertStillSignedIn(auth);
      const answer = asRecord(await withTimeout(callAs(auth, 'mobileRuntimeHealth:upsertLatest', { snapshot })));
      // A snapshot with counters needs an explicit confirmation that they were stored; for one
      // without them any answer will do.
      if (snapshot.nativeRuntimeCounterObservation && answer?.nativeRuntimeCounterObservationStored !== true) {
        throw new Error('native_runtime_counter_observation_unacknowledged');
      }
    }, ATTEMPTS);
    assertStillSignedIn(auth);
    // Reached after a successful upload alone. When the attempts run out, nothing is recorded and
    // the next pass is free to send the same snapshot.
    if (coalesces) await recordRuntimeHealthUpload(snapshot);
    return { synced: 1 };
  },
);
