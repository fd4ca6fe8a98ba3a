/*
 * Uploads the unsent incident envelopes that the diagnostics service holds for the signed-in
 * worker, at most one batch of 100 in a pass. Marking goes by key, so the keys of a batch are
 * checked before it is sent. The backend may accept a part: just the keys it names are marked, and
 * the others wait for a later pass. A final refusal marks the whole batch and notes it as
 * stranded, provided the session is still current.
 */
import { callAs } from '@/services/foundation/callAs';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { findOfflineSyncPartner } from '@/services/offlineSync/partners';
import { retryWithBackoff, withTimeout } from '@/services/offlineSync/timing';
import { captureCompleteSession } from '@/store/signedIn';
import { evidencePass, findFinalRefusal, noteStrandedBatch, passResult } from '../failures';
import { asRecord, cleanText } from '../values';

const BATCH_SIZE = 100;
const ATTEMPTS = 3;

/**
 * One duplicate or foreign key rejects the whole list: ['a', 'c'] is no subset of ['a', 'b']. An
 * empty list passes, so callers check the length themselves.
 */
function isDistinctSubset(keys: unknown, of: readonly string[]): keys is string[] {
  return Array.isArray(keys) && new Set(keys).size === keys.length && keys.every((key) => of.includes(key));
}

export const syncDiagnosticsIncidents = evidencePass(
  'Diagnostics incident sync error',
  async (engine: OfflineSyncService) => {
    const diagnostics = findOfflineSyncPartner('diagnosticsUploadService');
    const auth = captureCompleteSession();
    if (!diagnostics || !auth) return { synced: 0 };
    const { companyId, workerId } = auth;
    const owner = { companyId, workerId };
    const isScopeCurrent = () => auth.isCurrent();
    const assertOwner = () => {
      if (!isScopeCurrent()) throw new Error('diagnostics_incident_auth_scope_changed');
    };

    const { envelopes, localIncidentKeys } = await diagnostics.getUnsyncedEnvelopes(BATCH_SIZE, owner);
    assertOwner();
    if (envelopes.length === 0) return { synced: 0 };
    const keys = envelopes.map(({ incident }) => incident?.localIncidentKey);
    // Equal length together with a distinct subset means both lists hold the same keys, which also
    // rules out duplicates among the envelopes.
    if (
      !keys.every(cleanText) ||
      localIncidentKeys.length !== keys.length ||
      !isDistinctSubset(localIncidentKeys, keys)
    ) {
      throw new Error('diagnostics_incident_batch_identity_invalid');
    }
    // Taken before the call, so that marking compares with what was sent and not with a state
    // reached during the upload.
    const expectedSnapshots = Object.fromEntries(
      envelopes.map(({ incident }) => [incident.localIncidentKey, JSON.stringify(incident)]),
    );
    const markSent = (sent: string[]) => diagnostics.markSynced(sent, { expectedSnapshots, isScopeCurrent, owner });

    try {
      const accepted = await retryWithBackoff(async () => {
        assertOwner();
        const call = callAs(auth, 'mobileDiagnostics:bulkIngestIncidentEnvelopes', { envelopes });
        const answered = asRecord(await withTimeout(call))?.acceptedLocalIncidentKeys;
        if (isDistinctSubset(answered, keys) && answered.length > 0) return answered;
        // Thrown inside the retry, so an empty or foreign answer counts as a failed attempt.
        throw new Error('diagnostics_incident_batch_unacknowledged');
      }, ATTEMPTS);
      assertOwner();
      await markSent(accepted);
      // A session that changed while marking makes the pass fail instead of reporting a count.
      assertOwner();
      return { synced: accepted.length };
    } catch (error) {
      const refusal = findFinalRefusal(error);
      if (!refusal || !isScopeCurrent()) throw error;
      await markSent(keys).catch(() => undefined);
      // Marking takes time, so the session is checked once more before the note is written.
      if (isScopeCurrent()) await noteStrandedBatch(engine, 'diagnostics_envelopes', refusal, keys.length);
      return passResult(0, `stranded:${refusal.code}`);
    }
  },
);
