import { hasModelTrainingAuthorization } from '@/services/attendanceCore/sensingPrivacy';
import { convex } from '@/services/foundation/convex';
import { resolveOutboundProjectId } from '@/services/foundation/outboundIdentity';
import { findOfflineSyncPartner } from '@/services/offlineSync/partners';
import { readSessionToken } from '@/services/offlineSync/session';
import { retryWithBackoff, withTimeout } from '@/services/offlineSync/timing';
import { isSignedIn, readSignedInWorker } from '@/store/signedIn';
import { evidencePass, failureText, passResult, SESSION_TOKEN_GONE } from '../failures';
import { OWNER_CHANGED } from '../lanes';
import { asBoolean, finite, inBatchesOf, pick } from '../values';
import type { StoredCalibrationSample } from './types';

const CHUNK_SIZE = 100;
const ATTEMPTS = 3;
const LONGEST_MESSAGE = 300;

const ALWAYS = ['timestamp', 'labeledActivity', 'labelSource', 'labelConfidence', 'phonePlacement', 'deviceModel'];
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
  const owner = readSignedInWorker();
  if (!hasModelTrainingAuthorization() || !source || !owner) return { synced: 0 };
  const unsent = source
    .getUnsyncedSamples()
    .filter(({ companyId, workerId }) => companyId === owner.companyId && workerId === owner.workerId);
  if (unsent.length > 0 && !readSessionToken()) return passResult(0, 'No session token for calibration sync');
  const assertOwner = () => {
    if (!isSignedIn(owner)) throw new Error(OWNER_CHANGED);
  };

  let synced = 0;
  try {
    for (const chunk of inBatchesOf(CHUNK_SIZE, unsent)) {
      const samples = chunk.map(toCalibrationSampleUpload);
      await retryWithBackoff(async () => {
        assertOwner();
        const sessionToken = readSessionToken();
        if (!sessionToken) throw new Error(SESSION_TOKEN_GONE);
        await withTimeout(convex.mutation('calibrationSamples:bulkInsertWithSession', { sessionToken, samples }));
      }, ATTEMPTS);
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
