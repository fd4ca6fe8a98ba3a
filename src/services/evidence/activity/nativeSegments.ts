/*
 * Sends the native module's activity segments to the backend and tells the module how each one
 * fared. A page is read from the lane's cursor; rows of other owners are refused at once, and the
 * worker's eligible rows go to `syncActivitySegmentReceipts`, which calls back to acknowledge rows
 * and to advance the cursor. One captured session governs the whole pass and is checked again
 * after waits, so that nothing is settled under another worker.
 */
import { canUploadRawEvidence } from '@/database/offlineV2/rawEvidenceRetention';
import { syncAttendanceContinuationsBeforeEvidence } from '@/services/attendanceMode/attendanceContinuationService';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { findOfflineSyncPartner } from '@/services/offlineSync/partners';
import { type CompleteSession, captureCompleteSession } from '@/store/signedIn';
import { phoneTime } from '@/utils/time';
import { evidencePass, passResult, RAW_RETENTION_HOLD } from '../failures';
import { advanceOwnedEvidencePage, assertEvidenceOwner, NO_OWNER, readOwnedEvidencePage } from '../lanes';
import { createEvidenceSendPass, evidencePassNow } from '../sendPass';
import { cleanText } from '../values';
import {
  isOwnedBy,
  keyOfEntry,
  pageAfter,
  projectActivityPendingPageRow,
  resolveNativeActivityCompanyScope,
  workerOf,
} from './nativeRows';
import { syncActivitySegmentReceipts } from './segmentReceipts';
import { ensureSegmentHistory, maySendSegment, toNativeSegmentUpload } from './segmentUpload';
import type { ActivitySyncAck, NativeActivityPendingRow } from './types';

const LANE = 'native-activity-segment';
const PAGE_SIZE = 100;
/**
 * 15 minutes.
 */
const OTHER_OWNER_PAUSE_MS = 900_000;

/** What the module is told of a segment that is not the signed-in worker's; null for one that is. */
function refuseForeign(row: NativeActivityPendingRow, auth: CompleteSession): Omit<ActivitySyncAck, 'outboxId'> | null {
  // A missing or contradictory company fails the row, as no sign-in would settle it. A row that
  // clearly belongs to someone else is only put off, so it can still go when its owner is signed
  // in.
  const { companyId, errorCode } = resolveNativeActivityCompanyScope(row, row.payload);
  const later = { status: 'retrying', nextRetryAt: phoneTime.now() + OTHER_OWNER_PAUSE_MS } as const;
  if (errorCode) {
    return { status: 'failed', errorCode, errorMessage: 'Native activity segment has no trustworthy company scope' };
  }
  if (companyId !== auth.companyId) {
    const errorMessage = 'Native activity segment belongs to a different authenticated company';
    return { ...later, errorCode: 'activity_company_scope_not_authenticated', errorMessage };
  }
  // The payload's worker takes precedence over the row's. A blank id counts as none, so ' ' in
  // both places fails the row.
  const workerId = workerOf(row) ?? cleanText(row.workerId);
  if (!workerId) return { status: 'failed', errorCode: 'activity_worker_scope_missing' };
  return workerId === auth.workerId ? null : { ...later, errorCode: 'activity_worker_scope_not_authenticated' };
}

export const syncNativeActivityRecognitionSegments = evidencePass(
  'Native activity segment sync error',
  async (engine: OfflineSyncService) => {
    // Taken before the first wait, so the time spent on attendance continuations belongs to the
    // pass.
    const startedAt = evidencePassNow();
    const native = findOfflineSyncPartner('activityRecognitionCoreModule');
    if (!native || !(await syncAttendanceContinuationsBeforeEvidence())) return { synced: 0 };
    // Captured only after the continuations are through, so the pass starts with whoever is signed
    // in by then.
    const auth = captureCompleteSession();
    if (!auth) return passResult(0, NO_OWNER);
    const pass = createEvidenceSendPass(engine, auth, startedAt, LANE);
    const page = await readOwnedEvidencePage(engine, {
      lane: LANE,
      auth,
      limit: PAGE_SIZE,
      assertCurrent: pass.assertCurrent,
      read: (after) => native.listPendingActivitySegments(PAGE_SIZE, pageAfter(auth, after)),
      key: keyOfEntry,
      project: projectActivityPendingPageRow,
      async hasEligible(rows) {
        const spans = rows.map((row) => row.payload);
        // Must come before `maySendSegment`, which is asked without waiting. Foreign rows count as
        // eligible because they still need their refusal.
        await ensureSegmentHistory(auth, spans);
        return rows.some((row) => !isOwnedBy(row, auth) || maySendSegment(auth, row, row.payload));
      },
    });

    const kept: NativeActivityPendingRow[] = [];
    let firstRefusal: string | undefined;
    for (const row of page) {
      assertEvidenceOwner(engine, auth);
      // Skipped without an acknowledgement, so the module keeps its state for this row.
      if (!canUploadRawEvidence(row)) continue;
      const refusal = refuseForeign(row, auth);
      // A row that is the worker's own but may not be sent gets no acknowledgement either; it is
      // simply not kept.
      if (refusal) await native.ackActivitySync({ outboxId: row.outboxId, ...refusal });
      else if (maySendSegment(auth, row, row.payload)) kept.push(row);
      firstRefusal ??= refusal?.errorCode;
    }

    const { synced, error } = await syncActivitySegmentReceipts(engine, {
      rows: kept,
      toUpload: toNativeSegmentUpload,
      pass,
      attempts: (row) => row.retryCount ?? 0,
      async acknowledge(rows, { state, ...details }) {
        for (const row of rows) {
          // Every acknowledgement waits for the module, so session and retention are asked anew
          // for each row, not once per batch.
          pass.assertCurrent();
          if (!canUploadRawEvidence(row)) throw new Error(RAW_RETENTION_HOLD);
          const answer = await native.ackActivitySync({ outboxId: row.outboxId, status: state, ...details });
          // Anything but an explicit true counts as not stored, a missing answer included.
          if (answer?.acked !== true) throw new Error('activity_native_ack_not_persisted');
        }
      },
      // `count` is a length, not an index: after 3 examined rows the cursor moves to `kept[2]`. It
      // must be at least 1.
      onExaminedPrefix: (count) => advanceOwnedEvidencePage(engine, LANE, auth, keyOfEntry(kept[count - 1])),
    });
    // An upload error hides refusals; without one, the first refusal is reported even if all kept
    // rows were sent.
    return passResult(synced, error ?? firstRefusal);
  },
);
