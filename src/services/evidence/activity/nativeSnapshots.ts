/*
 * Copies the native module's activity snapshots into the phone's own sample store; uploading them
 * is left to another pass. A page is read, the attendance history it depends on is loaded, and the
 * worker's eligible rows are written together. Only then are the rows gone through in page order
 * and acknowledged: done after a successful write, retrying after a failed one, failed when the
 * company cannot be settled. The session captured at the start is checked before each
 * acknowledgement.
 */
import { canReadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import {
  ensureAttendanceCaptureHistory,
  getAttendanceCaptureEligibility,
  getAttendanceCaptureRangeEligibility,
} from '@/services/attendanceCore/sensingPrivacy';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { findOfflineSyncPartner, offlineSyncPartner } from '@/services/offlineSync/partners';
import { captureCompleteSession } from '@/store/signedIn';
import { phoneTime } from '@/utils/time';
import { evidencePass, failureText, passResult } from '../failures';
import { assertEvidenceOwner, NO_OWNER, readOwnedEvidencePage } from '../lanes';
import { cleanText } from '../values';
import {
  isOwnedBy,
  keyOfEntry,
  pageAfter,
  projectActivityPendingPageRow,
  resolveNativeActivityCompanyScope,
  workerOf,
} from './nativeRows';
import { rawCaptureOf, toSnapshotSample } from './snapshotSample';
import type { ActivitySyncAck, NativeActivityPendingRow } from './types';

const PAGE_SIZE = 200;
const RETRY_AFTER_MS = 60_000;
const LONGEST_MESSAGE = 300;

/** Whose the snapshot is, its window, and the single moments that it tells of. */
function sensingOf(row: NativeActivityPendingRow) {
  // Without window bounds both ends fall back to `generatedAt`. For a window from t to t + 5000
  // with a fix at t + 1000, the moments are t + 5000 and t + 1000.
  const { windowStart, windowEnd, generatedAt, projectId } = row.payload;
  const { companyId } = resolveNativeActivityCompanyScope(row, row.payload);
  const capture = rawCaptureOf(row);
  return {
    scope: { companyId, workerId: workerOf(row), projectId: cleanText(projectId) },
    from: Number(windowStart ?? generatedAt),
    to: Number(windowEnd ?? generatedAt),
    moments: [Number(generatedAt), ...(capture ? [capture.timestamp] : [])],
  };
}

/**
 * Asks for up to four times per row: both ends of the window, the time of generation and that of
 * the fix. These are the times that `mayBeKept` judges by.
 */
function ensureHistory(rows: readonly NativeActivityPendingRow[]): Promise<void> {
  return ensureAttendanceCaptureHistory(
    rows
      .map(sensingOf)
      .flatMap(({ scope, from, to, moments }) => [from, to, ...moments].map((at) => ({ ...scope, at }))),
  );
}

/**
 * Answers without waiting, so `ensureHistory` must have run for the row. The range leaves out its
 * end, but `generatedAt` and the fix are checked singly, so a fix taken outside the window cannot
 * slip in with an allowed window.
 */
function mayBeKept(row: NativeActivityPendingRow): boolean {
  const { scope, from, to, moments } = sensingOf(row);
  return (
    canReadRawEvidence(row) &&
    getAttendanceCaptureRangeEligibility({ ...scope, from, to, exclusiveEnd: true }).allowed &&
    moments.every((at) => getAttendanceCaptureEligibility({ ...scope, at }).allowed)
  );
}

/** Moves the native module's snapshots into the phone's samples. */
export const materializeNativeActivitySnapshots = evidencePass(
  'Native activity snapshot materialization error',
  async (engine: OfflineSyncService) => {
    const native = findOfflineSyncPartner('activityRecognitionCoreModule');
    if (!native) return { synced: 0 };
    const auth = captureCompleteSession();
    if (!auth) return passResult(0, NO_OWNER);
    const rows = await readOwnedEvidencePage(engine, {
      lane: 'native-activity-snapshot',
      auth,
      limit: PAGE_SIZE,
      read: (after) => native.listPendingActivitySnapshots(PAGE_SIZE, pageAfter(auth, after)),
      key: keyOfEntry,
      project: projectActivityPendingPageRow,
      async hasEligible(page) {
        // History first, since the next line judges the rows by it.
        await ensureHistory(page);
        return page.some((row) => !isOwnedBy(row, auth) || mayBeKept(row));
      },
    });

    // The check sits directly before the call, because writes and earlier acknowledgements have
    // taken time in which the worker may have changed.
    const tell = ({ outboxId }: NativeActivityPendingRow, outcome: Omit<ActivitySyncAck, 'outboxId'>) => {
      assertEvidenceOwner(engine, auth);
      return native.ackActivitySync({ outboxId, ...outcome });
    };
    assertEvidenceOwner(engine, auth);
    const companyProblemOf = (row: NativeActivityPendingRow) =>
      resolveNativeActivityCompanyScope(row, row.payload).errorCode;
    const kept = rows.filter((row) => !companyProblemOf(row) && isOwnedBy(row, auth) && mayBeKept(row));
    // All at once, so that they are written at once.
    const { insertLocationSampleDurably } = offlineSyncPartner('offlineDb');
    // `allSettled` lets the other writes finish when one fails, and it keeps the order of `kept`,
    // on which the lookup below relies.
    const written = await Promise.allSettled(
      kept.map((row) => insertLocationSampleDurably(toSnapshotSample(row, auth))),
    );

    const errors: string[] = [];
    let synced = 0;
    for (const row of rows) {
      assertEvidenceOwner(engine, auth);
      // Asked again after the writes, as retention may have run out in the meantime.
      if (!canReadRawEvidence(row)) continue;
      const errorCode = companyProblemOf(row);
      // A row that was not kept has index -1 and so no outcome. Unless its company is at fault, it
      // gets no acknowledgement and stays with the module.
      const outcome = written[kept.indexOf(row)];
      if (errorCode) {
        const errorMessage = 'Native activity snapshot has no trustworthy company scope';
        await tell(row, { status: 'failed', errorCode, errorMessage });
        errors.push(errorCode);
      } else if (outcome) {
        try {
          // Rethrown so that a failed write and a failed 'done' share one retry path. After a
          // change of session, the `tell` in the catch block throws as well, which ends the pass
          // instead of marking the row.
          if (outcome.status === 'rejected') throw outcome.reason;
          await tell(row, { status: 'done' });
          synced += 1;
        } catch (error) {
          const message = failureText(error, 'Native activity snapshot materialization failed');
          await tell(row, {
            status: 'retrying',
            errorCode: 'activity_snapshot_materialization_failed',
            errorMessage: message.slice(0, LONGEST_MESSAGE),
            nextRetryAt: phoneTime.now() + RETRY_AFTER_MS,
          });
          errors.push(message);
        }
      }
    }
    // The result carries only the first error, though later rows were still processed.
    return passResult(synced, errors[0]);
  },
);
