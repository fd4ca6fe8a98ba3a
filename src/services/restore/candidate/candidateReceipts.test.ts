/*
 * Plays a whole restore in which the old phone's hours reach the server late and end up waiting
 * for the office. A candidate is built first and its outbox rows are sent as operations
 * afterwards, so the candidate's own ledger knows nothing of the server's answer. Confirming it
 * twice shows that waiting operations stay in review at no further charge. After the reviews are
 * resolved, a third confirmation settles them and the seal can complete.
 */
import { DEMONSTRATION } from '@simulator/backend/demonstration/ids';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { convex } from '@/services/foundation/convex';
import { capturedReceiptOperation } from '@/services/offlineSync/attendanceReceiptChecks';
import { replaceOfflineSyncPartners } from '@/services/offlineSync/partners';
import { COMPANY, HOUR, ION } from '@/services/offlineSync/testing';
import { connectAttendanceRecords } from '@/startup/attendanceRecords';
import { useAuthStore } from '@/store/authStore';
import { withRestores } from '../testing';
import { buildCandidate, confirmCandidate, sealCandidate } from '../testing/candidate';

const world = withRestores();
beforeAll(() => replaceOfflineSyncPartners(connectAttendanceRecords()));

test('hours that the old phone sent after all, and that wait for the office, are restored once it has decided', async () => {
  await world.liveOnOldPhone([{ by: 'core', hoursAgo: 9, hours: 5.3 }]);
  const candidate = await buildCandidate(world, await world.approvedRestore());
  const rows = await candidate.database.all<StoredRow>('SELECT * FROM outbox_v2 ORDER BY created_at');
  const operations = rows.map((row) => capturedReceiptOperation(row, candidate.scope));
  const { controls } = world.backend();
  const checkIn = Date.now() - 10 * HOUR;
  // An entry already open since an hour before the visit began stands in the way, and both
  // operations of the visit end in review.
  controls.openEntry({ workerId: ION, projectId: DEMONSTRATION.sites.aviatiei, checkIn });
  const { sessionToken } = useAuthStore.getState();
  await convex.mutation('attendanceMobileIngest:ingestBatch', { sessionToken, companyId: COMPANY, operations });

  expect(await confirmCandidate(candidate)).toMatchObject({ phase: 'checked', review: 2 });
  const { chargedBytes } = (await candidate.staging.read(candidate.scope))!;
  expect(await confirmCandidate(candidate)).toMatchObject({ phase: 'checked', review: 2 });
  // The receipts are already on record, so asking again replaces them and charges nothing more.
  expect((await candidate.staging.read(candidate.scope))!.chargedBytes).toBe(chargedBytes);

  for (const { _id: receiptId } of controls.listReviews()) {
    controls.resolveReview({ receiptId, decision: 'adopt_phone' });
  }
  expect(await confirmCandidate(candidate)).toMatchObject({ review: 0, resolved_by_review: 2 });
  expect(await sealCandidate(candidate)).toMatchObject({ phase: 'checked', review: 0 });
});
