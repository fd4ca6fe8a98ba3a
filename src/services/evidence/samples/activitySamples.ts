/*
 * Runs one pass that uploads stored samples as activity evidence. Attendance continuations go
 * first; then a session is captured, a page of samples is read, and those with nothing to link
 * them are marked sent without an upload. The linked rest goes through the shared channel code,
 * for which ACTIVITY supplies the storage calls, the mutation and the upload form. Skipped and
 * uploaded samples make up one total.
 */
import type { LocationSample } from '@/database/asyncStorageDb';
import { syncAttendanceContinuationsBeforeEvidence } from '@/services/attendanceMode/attendanceContinuationService';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { offlineSyncPartner } from '@/services/offlineSync/partners';
import { safeMessageOf } from '@/services/offlineSync/reporting';
import { captureCompleteSession } from '@/store/signedIn';
import { evidencePass, passResult } from '../failures';
import { NO_OWNER } from '../lanes';
import { createEvidenceSendPass, evidencePassNow } from '../sendPass';
import { type Channel, errorOf, readSendableSamples, uploadSamples } from './channel';
import { toActivitySampleUpload } from './outbound';

const ACTIVITY: Channel = {
  name: 'activity',
  lane: 'legacy-activity',
  mutation: 'activityTracking:batchSyncActivitySamples',
  readUnsent: (...page) => offlineSyncPartner('offlineDb').getUnsyncedActivitySamples(...page),
  markSent: (...samples) => offlineSyncPartner('offlineDb').markActivitySamplesSynced(...samples),
  toUpload(sample) {
    // The sample is still uploaded; its missing project is merely noted. This runs whenever a
    // batch is built, so a sample sent again in a smaller batch is noted again.
    if (sample.time_entry_id && !sample.project_id) noteMissingProject(sample);
    return toActivitySampleUpload(sample);
  },
};

/**
 * One of the four links is enough. The test is for truthiness, so an empty string counts as no
 * link.
 */
const isLinked = (sample: LocationSample) =>
  Boolean(sample.project_id || sample.time_entry_id || sample.operation_id || sample.session_id);

export const syncActivitySnapshots = evidencePass('Activity sync error', async (engine: OfflineSyncService) => {
  // Taken before the continuations are synced, so the start handed to the pass includes that wait.
  const startedAt = evidencePassNow();
  // If the continuations did not get through, the pass ends quietly with nothing synced and no
  // error, before any sample is read.
  if (!(await syncAttendanceContinuationsBeforeEvidence())) return { synced: 0 };
  const auth = captureCompleteSession();
  if (!auth) return passResult(0, NO_OWNER);
  const pass = createEvidenceSendPass(engine, auth, startedAt, ACTIVITY.lane);

  const samples = await readSendableSamples(engine, ACTIVITY, pass);
  const unlinkedIds = samples.filter((sample) => !isLinked(sample)).map((sample) => sample.id);
  // Marking precedes the upload, and its count is added to the result: 3 skipped and 40 uploaded
  // samples are reported as 43 synced.
  const skipped = await markUnlinkableActivitySamplesSkipped(auth.companyId, unlinkedIds);
  const outcome = await uploadSamples(engine, ACTIVITY, pass, samples.filter(isLinked));
  return passResult(skipped + outcome.synced, errorOf(ACTIVITY, outcome));
});

/** The backend could file such a sample under nothing. Answers how many were marked. */
async function markUnlinkableActivitySamplesSkipped(companyId: string, sampleIds: string[]): Promise<number> {
  if (sampleIds.length === 0) return 0;
  try {
    await ACTIVITY.markSent(sampleIds, companyId);
    return sampleIds.length;
  } catch (error) {
    // A failed mark must not stop the linked samples, so it is logged and counted as 0, and the
    // upload goes ahead.
    const failure = safeMessageOf(error);
    console.warn('[OfflineSyncService] Failed to mark unlinkable activity samples as skipped locally:', failure);
    return 0;
  }
}

/**
 * Nothing waits for this event, and its rejection is swallowed, so telemetry that fails cannot
 * fail the upload.
 */
function noteMissingProject(sample: LocationSample): void {
  criticalOperationTelemetryService
    .captureEvent({
      operationType: 'sync',
      mutation: 'offlineSyncService.syncActivitySnapshots',
      stage: 'activity_snapshot_project_omitted_outside_active_site',
      outcome: 'info',
      workerId: sample.worker_id,
      metadata: { localSampleId: sample.id, timeEntryId: sample.time_entry_id },
    })
    .catch(() => undefined);
}
