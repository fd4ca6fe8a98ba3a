import { syncAttendanceContinuationsBeforeEvidence } from '@/services/attendanceMode/attendanceContinuationService';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { offlineSyncPartner } from '@/services/offlineSync/partners';
import { captureCompleteSession } from '@/store/signedIn';
import { evidencePass, passResult } from '../failures';
import { syncLocationSamplesToDirectArchive } from '../gpsArchive';
import { NO_OWNER } from '../lanes';
import { createEvidenceSendPass, evidencePassNow } from '../sendPass';
import { type Channel, errorOf, readSendableSamples, uploadSamples } from './channel';
import { resurrectSampleDeadLetters } from './deadLetters';
import { toLocationSampleUpload } from './outbound';

const LOCATION: Channel = {
  name: 'location',
  lane: 'legacy-location',
  mutation: 'locationSamples:bulkInsert',
  readUnsent: (...page) => offlineSyncPartner('offlineDb').getUnsyncedLocationSamples(...page),
  markSent: (...samples) => offlineSyncPartner('offlineDb').markLocationSamplesSynced(...samples),
  toUpload: toLocationSampleUpload,
};

/** Through the GPS archive; in plain batches on a phone without the ledger. */
export const syncLocationSamples = evidencePass(
  'Location sync error',
  async (engine: OfflineSyncService, forceCloseReason?: 'checkout') => {
    const startedAt = evidencePassNow();
    if (!(await syncAttendanceContinuationsBeforeEvidence())) return { synced: 0 };
    const store = engine.offlineV2Store;
    if (store) return syncLocationSamplesToDirectArchive(engine, store, forceCloseReason);

    const auth = captureCompleteSession();
    if (!auth) return passResult(0, NO_OWNER);
    const pass = createEvidenceSendPass(engine, auth, startedAt, LOCATION.lane);
    const samples = await readSendableSamples(engine, LOCATION, pass);
    if (samples.length === 0) return { synced: 0 };

    const outcome = await uploadSamples(engine, LOCATION, pass, samples);
    if (outcome.synced > 0 && outcome.failed === 0) await resurrectSampleDeadLetters('location');
    await engine.refreshActivitySamplesPendingCount();
    if (outcome.fatalError) await warnOfBacklog().catch(() => undefined);
    return passResult(outcome.synced, errorOf(LOCATION, outcome));
  },
);

async function warnOfBacklog(): Promise<void> {
  const { unsynced } = await offlineSyncPartner('offlineDb').getLocationSampleCount();
  console.warn(`[OfflineSyncService] ${unsynced} unsynced location samples pending retry on next sync cycle`);
}
