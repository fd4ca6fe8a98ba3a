/*
 * Inserts location samples and holds refused rows in two memory lists: a limited queue, and an
 * overflow that refills it after each retry. `store` tries a new row at once, while `retry` goes
 * through the queue. Rows still in these lists are lost when the process ends.
 */
import { type NewLocationSample, offlineDb } from '@/database/asyncStorageDb';
import { isRawEvidenceExpired } from '@/database/offlineV2/rawEvidenceRetention';
import { getAttendanceLocalCaptureEligibility } from '@/services/attendanceCore/sensingPrivacy';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { MAX_FAILED_SAMPLES_QUEUE } from '@/utils/syncConstants';
import { pushBounded } from '../signal';

const MOST_OVERFLOW = 500;

/**
 * Asks about the moment the row was sampled, not the moment of the retry.
 */
function mayBeKept({ company_id, worker_id, project_id, timestamp }: NewLocationSample): boolean {
  const scope = { companyId: company_id, workerId: worker_id, projectId: project_id };
  return getAttendanceLocalCaptureEligibility({ ...scope, at: timestamp }).allowed;
}

/** Stores sample rows, and keeps in memory those that the storage refuses. */
export class SampleWriter {
  private failedSampleQueue: NewLocationSample[] = [];
  private readonly overflowSampleBuffer: NewLocationSample[] = [];

  async store(row: NewLocationSample): Promise<void> {
    try {
      await offlineDb.insertLocationSample(row);
    } catch (error) {
      console.error('[ActivityCollection] Failed to persist sample, queued for retry:', error);
      this.keep(row);
    }
  }

  /** Takes the whole queue at once, so that two samples never retry one row. */
  async retry(): Promise<void> {
    // Expired rows are dropped here. Rows that are not permitted, or are refused again, return
    // through `keep` for a later round.
    for (const row of this.failedSampleQueue.splice(0)) {
      if (isRawEvidenceExpired(row)) continue;
      if (mayBeKept(row)) await offlineDb.insertLocationSample(row).catch(() => this.keep(row));
      else this.keep(row);
    }
    // Free places go to the front of the overflow: with three free, its first three rows move over
    // and wait for the next retry.
    const room = MAX_FAILED_SAMPLES_QUEUE - this.failedSampleQueue.length;
    this.failedSampleQueue.push(...this.overflowSampleBuffer.splice(0, room));
  }

  private keep(row: NewLocationSample): void {
    if (this.failedSampleQueue.length < MAX_FAILED_SAMPLES_QUEUE) {
      this.failedSampleQueue.push(row);
      return;
    }
    pushBounded(this.overflowSampleBuffer, row, MOST_OVERFLOW);
    errorReportingService.captureWarning(
      `[ActivityCollection] Failed sample queue full (${MAX_FAILED_SAMPLES_QUEUE}), persisted overflow in memory`,
      { overflowCount: this.overflowSampleBuffer.length },
    );
  }
}
