/*
 * Offers the phone's stored copy of a worker's official entries as a paged list that reloads
 * itself. PagedList asks readMirrorPage for each page, and watchCopy tells it when to read again:
 * after another synchronisation or when the app comes to the front. Reading goes to the local
 * database only.
 */
import { appState } from '#platform/appState';
import { openOfflineV2Database } from '@/database/findLedger';
import {
  listOfficialAttendanceMirror,
  type OfficialAttendanceCursor,
  type OfficialAttendanceListing,
  type OfficialAttendanceRow,
} from '@/database/offlineV2/officialAttendanceMirrorRepository';
import { PagedList } from '@/services/foundation/pagedList';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { type OfficeMoment, officeTime } from '@/utils/time';

/** From thirty days ago until tomorrow, unless other times are given. */
export interface OfficialMirrorScope {
  companyId: string;
  workerId: string;
  from?: number;
  through?: number;
}

const DAY_MS = 86_400_000;
const WINDOW_MS = 30 * DAY_MS;
const UNAVAILABLE = 'official_display_unavailable';

/** The phone's copy of the worker's official entries, newest first. */
export function createOfficialAttendanceMirror(): PagedList<OfficialMirrorScope, OfficialAttendanceListing> {
  return new PagedList({
    empty: { rows: [], nextCursor: null, complete: false, verifiedAt: 0 },
    read: readMirrorPage,
    idOf: (row) => (row as OfficialAttendanceRow)._id,
    unavailable: UNAVAILABLE,
    watch: watchCopy,
  });
}

/** The copy changes with a synchronisation. */
function watchCopy(reload: () => void): () => void {
  // Undefined means that no status has been heard yet, which differs from null. The first status
  // only sets the mark: hearing 100, 100 and 200 reloads once, at 200.
  let lastSyncAt: number | null | undefined;
  const stops = [
    offlineSyncService.subscribe((status) => {
      const isOther = lastSyncAt !== undefined && lastSyncAt !== status.lastSyncAt;
      lastSyncAt = status.lastSyncAt;
      if (isOther) reload();
    }),
    appState.subscribe((state) => {
      if (state === 'active') reload();
    }),
  ];
  // Both subscriptions must be ended together, or a discarded list would go on reloading.
  return () => {
    for (const stop of stops) stop();
  };
}

export async function readMirrorPage(
  { companyId, workerId, from, through }: OfficialMirrorScope,
  cursor: OfficialAttendanceCursor | null,
): Promise<OfficialAttendanceListing> {
  const db = await openOfflineV2Database();
  if (!db) throw new Error(UNAVAILABLE);
  // The default window moves with the time of each read, unless the scope fixes its ends.
  const now: OfficeMoment = officeTime.now();
  const page = await listOfficialAttendanceMirror(
    db,
    { companyId, workerId },
    { from: from ?? now - WINDOW_MS, through: through ?? now + DAY_MS, cursor },
  );
  // One foreign row rejects the whole page, so another worker's hours are never shown in part.
  if (page.rows.some((row) => row.companyId !== companyId || row.workerId !== workerId)) {
    throw new Error('official_display_scope_mismatch');
  }
  return page;
}
