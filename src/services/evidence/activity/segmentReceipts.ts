/*
 * Uploads rows in chunks and has the caller store what became of them. `run` works through a queue
 * of chunks in row order; `deliver` sends one and passes the receipt to `settle`, or the exception
 * to `afterFailure`. A stop reason ends the run with the remaining chunks unsent. Outcomes are
 * stored before `finish` moves the examined prefix, so the prefix is an unbroken count from the
 * first row.
 */
import { canUploadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import { extractSampleRejectVerdict } from '@/services/attendanceCore/payloads/sampleRejectVerdict';
import { callAs } from '@/services/foundation/callAs';
import { EvidencePassStopped } from '@/services/offlineSync/errors';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { errorText } from '@/utils/errorText';
import { groupBy } from '@/utils/groupBy';
import { isRecord } from '@/utils/plainData';
import type { RawRetentionEnvelope } from '@/utils/rawRetention';
import { phoneTime } from '@/utils/time';
import {
  findFinalRefusal,
  isSensorPrivacyHold,
  isTypedSensorPrivacyHold,
  localAckFailure,
  RAW_RETENTION_HOLD,
  SENSOR_PRIVACY_HOLD,
} from '../failures';
import { type EvidenceSendPass, stopOr } from '../sendPass';
import { asRecord, cleanText, inBatchesOf } from '../values';
import type { ActivitySegmentUpload } from './segmentUpload';

type Retained = Partial<RawRetentionEnvelope>;

export interface SegmentSyncOutcome {
  state: 'done' | 'retrying' | 'failed';
  errorCode?: string;
  nextRetryAt?: number;
}

export interface SegmentReceiptOptions<Row> {
  rows: readonly Row[];
  toUpload(row: Row): ActivitySegmentUpload;
  pass: EvidenceSendPass;
  attempts(row: Row): number;
  /** Rejects when the outcome could not be stored. */
  acknowledge(rows: Row[], outcome: SegmentSyncOutcome): Promise<void>;
  /** The first so many rows are finished with. */
  onExaminedPrefix(count: number): void;
}

export interface SegmentReceiptRunResult {
  synced: number;
  /**
   * Accepted, refused and privacy-held rows count here, so it can exceed `synced`: 97 accepted and
   * 3 refused out of 100 give 97 and 100.
   */
  examinedPrefixCount: number;
  privacyHeldCount: number;
  error?: string;
}

const CHUNK_SIZE = 100;
const RECEIPT_MISMATCH = 'activity_segment_receipt_mismatch';

/** Sends segments and settles each by its own item of the receipt. */
export function syncActivitySegmentReceipts<Row extends Retained>(
  engine: OfflineSyncService,
  options: SegmentReceiptOptions<Row>,
): Promise<SegmentReceiptRunResult> {
  return new SegmentRun(engine, options).run();
}

class SegmentRun<Row extends Retained> {
  private readonly counts = { synced: 0, examinedPrefixCount: 0, privacyHeldCount: 0 };
  /**
   * A queue that `run` takes from the front and `hold` may refill at the front.
   */
  private readonly chunks: Row[][];
  private firstRefusal: string | undefined;

  constructor(
    private readonly engine: OfflineSyncService,
    private readonly options: SegmentReceiptOptions<Row>,
  ) {
    // 250 rows become chunks of 100, 100 and 50, or 250 chunks of one when the pass isolates
    // singles.
    this.chunks = inBatchesOf(options.pass.isolateSingles ? 1 : CHUNK_SIZE, options.rows);
  }

  async run(): Promise<SegmentReceiptRunResult> {
    let stop: string | null = null;
    while (!stop && this.chunks.length > 0) stop = await this.deliver(this.chunks.shift()!);
    // A stop outranks a refusal, and a refusal outranks a hold. The counts are returned beside the
    // error, so an error does not mean that nothing was synced.
    const error = stop ?? this.firstRefusal ?? (this.counts.privacyHeldCount > 0 ? SENSOR_PRIVACY_HOLD : undefined);
    return { ...this.counts, ...(error && { error }) };
  }

  /** Answers why the run ends, or null. */
  private async deliver(chunk: Row[]): Promise<string | null> {
    const { pass, toUpload } = this.options;
    // A single row that may not be uploaded keeps the whole chunk from being sent and ends the
    // run.
    if (!chunk.every(canUploadRawEvidence)) return RAW_RETENTION_HOLD;
    let refusals: (string | null)[];
    try {
      // `toUpload` runs inside the try too, so a row that cannot be converted is handled like a
      // failed request.
      refusals = await sendSegments(pass, chunk.map(toUpload));
    } catch (error) {
      return this.afterFailure(chunk, stopOr(pass, error));
    }
    // Permission can lapse while the request is awaited. Nothing is acknowledged then, and if the
    // rows are sent again a `duplicate` status still settles them.
    if (!chunk.every(canUploadRawEvidence)) return RAW_RETENTION_HOLD;
    return this.settle(chunk, refusals).then(() => null, localAckFailure);
  }

  private async settle(chunk: Row[], refusals: (string | null)[]): Promise<void> {
    // Refusals line up with rows by place. Answers of null, x, null, x make two groups, hence two
    // acknowledgements instead of four.
    const byRefusal = groupBy(chunk, (row) => refusals[chunk.indexOf(row)]);
    const accepted = byRefusal.get(null) ?? [];
    await this.acknowledge(accepted, { state: 'done' });
    // Counted only after the acknowledgement resolved, so a failed store adds nothing.
    this.counts.synced += accepted.length;
    for (const [errorCode, rows] of byRefusal) {
      if (errorCode === null) continue;
      await this.acknowledge(rows, { state: 'failed', errorCode });
      // Only the first code is kept for the result; refused rows do not stop the chunks that
      // follow.
      this.firstRefusal ??= errorCode;
    }
    this.finish(chunk);
  }

  /**
   * The order of the checks matters. A typed privacy hold lets the run go on, an untyped one ends
   * it without acknowledging any row, and what is left is either given up or postponed.
   */
  private async afterFailure(chunk: Row[], error: unknown): Promise<string | null> {
    if (error instanceof EvidencePassStopped) return error.reason;
    if (isTypedSensorPrivacyHold(error)) {
      this.hold(chunk);
      return null;
    }
    if (isSensorPrivacyHold(error)) return SENSOR_PRIVACY_HOLD;

    const unnamed = errorText(error) === RECEIPT_MISMATCH ? RECEIPT_MISMATCH : 'activity_segment_upload_retry';
    const errorCode = extractSampleRejectVerdict(error).code ?? unnamed;
    // `batch_too_large` is postponed even if it reads as a final refusal, so its rows are not
    // marked failed.
    const isFinal = findFinalRefusal(error) !== null && errorCode !== 'batch_too_large';
    const noted = isFinal ? this.giveUp(chunk, errorCode) : this.postpone(chunk, errorCode);
    // Even after the outcome is stored the code is returned as a stop, so one failed request ends
    // the run.
    return noted.then(() => errorCode, localAckFailure);
  }

  /**
   * A hold on several rows does not tell which one caused it, so they are queued again one by one,
   * ahead of the rest to keep row order: a held chunk of 3 before one of 100 becomes 1, 1, 1, 100.
   * A row held alone is passed over with no acknowledgement.
   */
  private hold(chunk: Row[]): void {
    if (chunk.length > 1) {
      this.options.pass.noteBatchHold();
      this.chunks.unshift(...inBatchesOf(1, chunk));
    } else {
      this.counts.privacyHeldCount += 1;
      this.finish(chunk);
    }
  }

  private async giveUp(chunk: Row[], errorCode: string): Promise<void> {
    await this.acknowledge(chunk, { state: 'failed', errorCode });
    this.finish(chunk);
  }

  /**
   * Rows are grouped by earlier attempts because the delay depends on them: attempts 0, 0 and 3
   * need two acknowledgements. `finish` is not called, so the examined prefix stays in front of
   * these rows.
   */
  private async postpone(chunk: Row[], errorCode: string): Promise<void> {
    for (const [attempts, rows] of groupBy(chunk, this.options.attempts)) {
      const nextRetryAt = phoneTime.now() + this.engine.getOfflineV2RetryDelayMs(attempts);
      await this.acknowledge(rows, { state: 'retrying', errorCode, nextRetryAt });
    }
  }

  /**
   * The pass is checked before the write and again after it, since it may end while the write is
   * awaited; the caller then neither counts the rows nor moves the prefix.
   */
  private async acknowledge(rows: Row[], outcome: SegmentSyncOutcome): Promise<void> {
    if (rows.length === 0) return;
    this.options.pass.assertCurrent();
    if (!rows.every(canUploadRawEvidence)) throw new Error(RAW_RETENTION_HOLD);
    await this.options.acknowledge(rows, outcome);
    this.options.pass.assertCurrent();
  }

  private finish(rows: Row[]): void {
    this.options.pass.assertCurrent();
    this.counts.examinedPrefixCount += rows.length;
    // Reports the running total, not the size of this chunk: chunks of 100 and 50 report 100, then
    // 150.
    this.options.onExaminedPrefix(this.counts.examinedPrefixCount);
  }
}

/** For each segment the code with which it was refused, or null when the backend has it. */
async function sendSegments(pass: EvidenceSendPass, segments: ActivitySegmentUpload[]): Promise<(string | null)[]> {
  const args = { receiptMode: 'per_item_v1', segments };
  const receipt = await pass.request(() => callAs(pass.auth, 'activitySegments:bulkInsertWithSession', args));
  const items = isRecord(receipt) && receipt.contractVersion === 1 ? receipt.items : null;
  if (!Array.isArray(items) || items.length !== segments.length) throw new Error(RECEIPT_MISMATCH);
  return items.map((item, place) => {
    const { index, mobileRecordId, status, serverSegmentId, errorCode } = asRecord(item) ?? {};
    // Place and record id must both agree, so a reordered receipt cannot settle the wrong row.
    if (index === place && mobileRecordId === segments[place].mobileRecordId) {
      if ((status === 'accepted' || status === 'duplicate') && cleanText(serverSegmentId)) return null;
      const refusal = (status === 'rejected_permanent' || status === 'needs_review') && cleanText(errorCode);
      if (refusal) return refusal;
    }
    // Reached by a wrong place or id, an unknown status, an acceptance without a server id or a
    // refusal without a code. One such item discards the receipt for the whole chunk.
    throw new Error(RECEIPT_MISMATCH);
  });
}
