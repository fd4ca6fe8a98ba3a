/*
 * Holds what the location and activity uploads have in common: reading a page of samples that may
 * be sent, and sending them. The Channel supplies storage, mutation and upload form, while the
 * pass supplies the owner and the request. Samples read here go to uploadSamples, which leaves
 * batching and splitting to the isolation loop and gives it callbacks for sending, marking and
 * advancing the lane. A batch counts as sent once its receipt covers each row.
 */
import type { LocationSample } from '@/database/asyncStorageDb';
import type { UnsyncedSampleScope } from '@/database/offlineV2';
import { canUploadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import {
  ensureAttendanceCaptureHistory,
  getAttendanceCaptureEligibility,
} from '@/services/attendanceCore/sensingPrivacy';
import { callAs } from '@/services/foundation/callAs';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { errorText } from '@/utils/errorText';
import { isSensorPrivacyHold, RAW_EVIDENCE_UNAVAILABLE } from '../failures';
import { advanceOwnedEvidencePage, assertEvidenceOwner, type Lane, readOwnedEvidencePage } from '../lanes';
import type { EvidenceSendPass } from '../sendPass';
import {
  assertSampleBatchReceiptCoversAllRows,
  isTelemetryIdentityFieldCompatibilityError,
  type SampleChannel,
} from './answers';
import { recordSampleDeadLetter } from './deadLetters';
import { getDynamicSampleBatchSize, type IsolationResult, syncSamplesWithIsolation } from './isolation';
import { type SampleUpload, stripServerFutureTelemetryIdentityFields } from './outbound';
import { sendSampleMutationWithRetry } from './retriedSend';

/** One stored sample is sent twice, as a position and as an activity: what tells the two uploads apart. */
export interface Channel {
  name: SampleChannel;
  lane: Lane;
  mutation: string;
  readUnsent(limit: number, companyId: string, page: UnsyncedSampleScope): Promise<LocationSample[]>;
  markSent(ids: string[], companyId: string): Promise<void>;
  toUpload(sample: LocationSample): SampleUpload;
}

const PAGE_SIZE = 200;

const keyOf = ({ timestamp, id }: LocationSample) => ({ at: timestamp, id });

async function keepSendable(samples: readonly LocationSample[]): Promise<LocationSample[]> {
  // Kept in the order of the samples, because the filter below finds each capture by its sample's
  // index.
  const captures = samples.map((sample) => ({
    companyId: sample.company_id,
    workerId: sample.worker_id,
    projectId: sample.project_id,
    at: sample.timestamp,
  }));
  // The eligibility lookup below is synchronous, so the history for these captures has to be in
  // place before it runs.
  await ensureAttendanceCaptureHistory(captures);
  return samples.filter(
    (sample, index) => canUploadRawEvidence(sample) && getAttendanceCaptureEligibility(captures[index]).allowed,
  );
}

/** The samples of the lane's next page that may leave the phone. */
export async function readSendableSamples(
  engine: OfflineSyncService,
  channel: Channel,
  { auth, assertCurrent }: EvidenceSendPass,
): Promise<LocationSample[]> {
  const { companyId, workerId } = auth;
  const isForeign = (sample: LocationSample) => sample.company_id !== companyId || sample.worker_id !== workerId;
  const page = await readOwnedEvidencePage<LocationSample>(engine, {
    lane: channel.lane,
    auth,
    limit: PAGE_SIZE,
    assertCurrent,
    read: (after) =>
      channel.readUnsent(PAGE_SIZE, companyId, {
        workerId,
        after: after && { timestamp: after.at, sampleId: after.id },
      }),
    key: keyOf,
    // A foreign sample makes the page count as eligible, so that it reaches the check below and
    // stops the pass instead of looking like a page with nothing to send.
    hasEligible: async (samples) => samples.some(isForeign) || (await keepSendable(samples)).length > 0,
  });
  if (page.some(isForeign)) throw new Error(`Cross-company ${channel.name} sample blocked before upload`);
  // The eligibility test above answers yes or no for the page as a whole, so the samples still
  // have to be filtered one by one.
  const sendable = await keepSendable(page);
  // Filtering awaits, and the owner may have changed meanwhile; the samples must not be handed on
  // under another sign-in.
  assertEvidenceOwner(engine, auth);
  return sendable;
}

export function uploadSamples(
  engine: OfflineSyncService,
  channel: Channel,
  pass: EvidenceSendPass,
  samples: readonly LocationSample[],
): Promise<IsolationResult> {
  const { auth } = pass;
  const markSent = (rows: LocationSample[]) =>
    channel.markSent(
      rows.map((row) => row.id),
      auth.companyId,
    );
  return syncSamplesWithIsolation(engine, {
    channel: channel.name,
    pass,
    items: samples,
    initialBatchSize: getDynamicSampleBatchSize(engine, samples.length),
    sendBatch: (rows) => sendBatch(channel, pass, rows),
    markBatchSynced: markSent,
    // The dead letter is written before the sample is marked sent. If writing fails, the sample
    // stays unsent; if marking fails, the entry is already there and a later failure updates it.
    // The owner is checked around the write because both steps act on that company's data.
    async markSingleDeadLetter(row, reason) {
      assertEvidenceOwner(engine, auth);
      await recordSampleDeadLetter(channel.name, auth.companyId, row.id, reason);
      assertEvidenceOwner(engine, auth);
      await markSent([row]);
    },
    // The count covers a prefix of the samples, so its last finished item sits one lower: after 40
    // items the lane moves to the key of samples[39].
    onExaminedPrefix: (count) => advanceOwnedEvidencePage(engine, channel.lane, auth, keyOf(samples[count - 1])),
  });
}

function sendBatch(channel: Channel, pass: EvidenceSendPass, rows: readonly LocationSample[]): Promise<void> {
  // Built once per batch, so every retry sends the same uploads.
  const uploads = rows.map(channel.toUpload);
  const call = async (samples: object[]) => {
    // Asked before each call, not once per batch, since a sample may stop being available while a
    // retry waits. One such row stops the whole batch.
    if (!rows.every(canUploadRawEvidence)) throw new Error(RAW_EVIDENCE_UNAVAILABLE);
    return pass.request(() => callAs(pass.auth, channel.mutation, { samples }));
  };
  return sendSampleMutationWithRetry(async () => {
    // A backend that refuses the newer identity fields gets the same rows once more without them.
    // A privacy hold or any other failure is passed on, as is a failure of that second call.
    const receipt = await call(uploads).catch((error) => {
      if (isSensorPrivacyHold(error) || !isTelemetryIdentityFieldCompatibilityError(errorText(error))) throw error;
      return call(stripServerFutureTelemetryIdentityFields(uploads));
    });
    // Checked inside the retried function, so an incomplete receipt fails the attempt just as a
    // rejected call does.
    assertSampleBatchReceiptCoversAllRows(channel.name, receipt, rows.length);
  }, pass);
}

/**
 * What ended the pass outranks the count of rows given up on. Without it, 3 failed activity rows
 * read "3 activity samples moved to dead-letter".
 */
export function errorOf({ name }: Channel, { fatalError, failed }: IsolationResult): string | undefined {
  return fatalError ?? (failed > 0 ? `${failed} ${name} samples moved to dead-letter` : undefined);
}
