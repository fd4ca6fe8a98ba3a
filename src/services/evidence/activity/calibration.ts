/*
 * Uploads the signed-in worker's unsent calibration samples in batches and marks each batch in the
 * local store once its upload has succeeded. One session is captured at the start and checked
 * again around every upload, so a change of worker ends the pass. A failure is returned together
 * with the number of samples already marked, so finished batches still count.
 */
import { hasModelTrainingAuthorization } from '@/services/attendanceCore/sensingPrivacy';
import { callAs } from '@/services/foundation/callAs';
import { resolveOutboundProjectId } from '@/services/foundation/outboundIdentity';
import { findOfflineSyncPartner } from '@/services/offlineSync/partners';
import { retryWithBackoff, withTimeout } from '@/services/offlineSync/timing';
import { captureCompleteSession } from '@/store/signedIn';
import { evidencePass, failureText, passResult } from '../failures';
import { OWNER_CHANGED } from '../lanes';
import { asBoolean, finite, inBatchesOf, pick } from '../values';
import type { StoredCalibrationSample } from './types';

const CHUNK_SIZE = 100;
const ATTEMPTS = 3;
const LONGEST_MESSAGE = 300;

const ALWAYS = ['timestamp', 'labeledActivity', 'labelSource', 'labelConfidence', 'phonePlacement', 'deviceModel'];
/**
 * Any falsy value is left out of the upload, so a confidence of 0 goes the same way as an empty
 * text.
 */
const WHEN_FILLED = [
  'mlPrediction',
  'mlConfidence',
  'deviceFamily',
  'androidVersion',
  'sensorAvailability',
  'powerMode',
  'backgroundState',
  'observerReference',
  'labelSetVersion',
  'reportSchemaVersion',
  'reviewStatus',
  'reviewReason',
  'reviewedBy',
  'reviewNotes',
  'expectedActivity',
  'observedActivity',
  'hardCaseTag',
];

/**
 * Only named members are copied, which keeps the owner ids out of the upload. The sensor window
 * travels as JSON text: `[[1]]` becomes '[[1]]'.
 */
function toCalibrationSampleUpload(sample: StoredCalibrationSample) {
  return {
    ...pick(sample, ALWAYS, (value) => value),
    ...pick(sample, WHEN_FILLED, (value) => value || undefined),
    ...pick(sample, ['actualSamplingHz', 'reviewedAt'], finite),
    ...pick(sample, ['isLowBatteryMode', 'reviewRequired'], asBoolean),
    sensorWindow: JSON.stringify(sample.sensorWindow),
    mobileRecordId: sample.id,
    projectId: resolveOutboundProjectId({ projectId: sample.projectId })?.projectId,
  };
}

export const syncCalibrationSamples = evidencePass('Calibration sync error', async () => {
  const source = findOfflineSyncPartner('calibrationDataService');
  const auth = captureCompleteSession();
  // Each of these conditions ends the pass quietly, with no error in the result.
  if (!hasModelTrainingAuthorization() || !source || !auth) return { synced: 0 };
  // Both ids must match, since samples of another worker may be waiting in the same store.
  const unsent = source
    .getUnsyncedSamples()
    .filter(({ companyId, workerId }) => companyId === auth.companyId && workerId === auth.workerId);
  const assertOwner = () => {
    if (!auth.isCurrent()) throw new Error(OWNER_CHANGED);
  };

  let synced = 0;
  try {
    for (const chunk of inBatchesOf(CHUNK_SIZE, unsent)) {
      const samples = chunk.map(toCalibrationSampleUpload);
      await retryWithBackoff(async () => {
        // Checked inside the retried function, so that a later attempt cannot go out after the
        // session has changed during the wait.
        assertOwner();
        await withTimeout(callAs(auth, 'calibrationSamples:bulkInsertWithSession', { samples }));
      }, ATTEMPTS);
      // The worker may have changed while the upload was under way. The batch then stays unmarked
      // and is not counted.
      assertOwner();
      await source.markSynced(chunk.map((sample) => sample.id));
      synced += chunk.length;
    }
    return { synced };
  } catch (error) {
    const message = failureText(error, 'Calibration sync failed').slice(0, LONGEST_MESSAGE);
    console.error('[OfflineSyncService] Calibration samples sync failed:', message);
    return passResult(synced, message);
  }
});
