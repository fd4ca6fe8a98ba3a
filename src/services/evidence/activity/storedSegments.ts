/*
 * Uploads one page of the segments stored on the phone per call and remembers how far it got.
 * `readPage` reads from the lane's saved position, the receipt run sends the eligible rows, and
 * its callbacks write the outcomes back and advance the lane. Positions are offsets into a list
 * that can change, so the list's revision travels with each one and is checked before the lane
 * moves.
 */
import type { ActivitySegmentPage } from '@/database/asyncStorageDb';
import { findOfflineDbPartner } from '@/database/asyncStorageDb/partners';
import { syncAttendanceContinuationsBeforeEvidence } from '@/services/attendanceMode/attendanceContinuationService';
import type { OfflineSyncService } from '@/services/offlineSync/offlineSyncService';
import { offlineSyncPartner } from '@/services/offlineSync/partners';
import { type CompleteSession, captureCompleteSession } from '@/store/signedIn';
import { evidencePass, passResult } from '../failures';
import { advanceOwnedEvidencePage, assertEvidenceOwner, findLaneScan, readOwnedEvidencePage, rewind } from '../lanes';
import { createEvidenceSendPass, type EvidenceSendPass, evidencePassNow } from '../sendPass';
import { syncActivitySegmentReceipts } from './segmentReceipts';
import { ensureSegmentHistory, maySendSegment, toSegmentUpload } from './segmentUpload';
import type { StoredActivitySegment } from './types';

type Slot = ActivitySegmentPage['rows'][number];
type FilledSlot = Slot & { segment: StoredActivitySegment };

const LANE = 'js-activity-segment';
const PAGE_SIZE = 100;

/** The store is a list, read by position; a position holds for one revision of the list. */
const keyOf = ({ after }: Slot) => ({ at: after.offset, id: String(after.revision) });

function maySend(auth: CompleteSession, { segment }: FilledSlot): boolean {
  // A segment stored without a company counts as the signed-in company's; the worker must match
  // exactly.
  const isOwned = segment.workerId === auth.workerId && (segment.companyId ?? auth.companyId) === auth.companyId;
  return isOwned && maySendSegment(auth, segment, segment);
}

function readPage(engine: OfflineSyncService, { auth, assertCurrent }: EvidenceSendPass): Promise<FilledSlot[]> {
  return readOwnedEvidencePage<Slot, FilledSlot>(engine, {
    lane: LANE,
    auth,
    limit: PAGE_SIZE,
    assertCurrent,
    // Undoes `keyOf`: a saved key with `at` 40 and `id` '7' asks for offset 40 of revision 7.
    async read(after) {
      const { rows, reset } = await offlineSyncPartner('offlineDb').getUnsyncedActivitySegmentsPage({
        companyId: auth.companyId,
        workerId: auth.workerId,
        limit: PAGE_SIZE,
        after: after && { revision: Number(after.id), offset: after.at },
      });
      // The owner is checked again after the wait, before the lane's scan is touched.
      assertEvidenceOwner(engine, auth);
      // After a reset the saved offset no longer fits the list, so the lane is rewound.
      if (reset) rewind(findLaneScan(engine, LANE, auth));
      return rows;
    },
    key: keyOf,
    // Slots without a segment are dropped here, which is what makes the cast hold.
    project: (slot) => (slot.segment ? (slot as FilledSlot) : null),
    async hasEligible(slots) {
      const segments = slots.map((slot) => slot.segment);
      // Must finish before `maySend`, which reads capture eligibility without waiting.
      await ensureSegmentHistory(auth, segments);
      return slots.some((slot) => maySend(auth, slot));
    },
  });
}

/** Sends the segments that the application itself recorded. */
export const syncActivitySegments = evidencePass('Segment sync error', async (engine: OfflineSyncService) => {
  // Taken before the waits below, so the pass is dated from the start of the call.
  const startedAt = evidencePassNow();
  if (!findOfflineDbPartner('activitySegmentService')) return { synced: 0 };
  // Attendance continuations go first; if they are not through, the segments wait and no error is
  // reported.
  if (!(await syncAttendanceContinuationsBeforeEvidence())) return { synced: 0 };
  const auth = captureCompleteSession();
  if (!auth) return passResult(0, 'activity_auth_scope_unavailable');
  const pass = createEvidenceSendPass(engine, auth, startedAt, LANE);
  // One eligible slot is enough for a page, so the others have to be filtered out here.
  const slots = (await readPage(engine, pass)).filter((slot) => maySend(auth, slot));

  const offlineDb = offlineSyncPartner('offlineDb');
  const { synced, error } = await syncActivitySegmentReceipts(engine, {
    rows: slots.map((slot) => slot.segment),
    toUpload: toSegmentUpload,
    pass,
    attempts: (segment) => segment.syncAttempts ?? 0,
    acknowledge(segments, outcome) {
      const ids = segments.map((segment) => segment.id);
      return outcome.state === 'done'
        ? offlineDb.markActivitySegmentsSynced(ids)
        : offlineDb.markActivitySegmentsSyncResult(ids, outcome);
    },
    onExaminedPrefix(count) {
      // The count starts at 1, so the last finished row has index `count - 1`.
      const slot = slots[count - 1];
      // If the list changed meanwhile, the offset may point at another segment. The scan is
      // dropped and the error keeps the lane from advancing.
      if (!offlineDb.isActivitySegmentPageCurrent(slot.after.revision)) {
        engine.evidencePageScans.delete(LANE);
        throw new Error('activity_segment_page_changed');
      }
      advanceOwnedEvidencePage(engine, LANE, auth, keyOf(slot));
    },
  });
  return passResult(synced, error);
});
