/*
 * Reads a worker's visits from the phone's offline ledger page by page and reads them anew when
 * something relevant changes. A paged list holds the state and is given two functions: one fetches
 * a page together with the latest and the open entry, the other watches the tracking session, the
 * sync status, the app's return to the front and the change of day. Such news is gathered behind a
 * short timer, so that a burst causes one reload.
 */
import { appState } from '#platform/appState';
import { findOfflineV2Store } from '@/database/findLedger';
import type { AttendanceHistoryRow, AttendanceHistoryScope, OpenCanonicalSession } from '@/database/offlineV2';
import { PagedList } from '@/services/foundation/pagedList';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { onDayChange, romaniaToday } from '@/utils/dayChange';
import { addDaysToKey } from '@/utils/romaniaDay';
import { type TimerHandle, timers } from '@/utils/time';

/** The last thirty days, unless other days are named. */
export interface LocalHistoryScope extends AttendanceHistoryScope {
  fromDateKey?: string;
  throughDateKey?: string;
}

export interface LocalHistoryPage {
  rows: AttendanceHistoryRow[];
  /** Of any day. */
  latestEntry: AttendanceHistoryRow | null;
  /** Of any day. */
  activeEntry: OpenCanonicalSession | null;
  nextCursor: string | null;
}

const WINDOW_DAYS = 30;
const PAGE_SIZE = 50;
const RELOAD_DELAY_MS = 100;

/** What the phone's own ledger says of a worker's visits, newest first. */
export function createLocalAttendanceHistory(): PagedList<LocalHistoryScope, LocalHistoryPage> {
  return new PagedList({
    empty: { rows: [], latestEntry: null, activeEntry: null, nextCursor: null },
    read: readLocalHistoryPage,
    idOf: (row) => (row as AttendanceHistoryRow).localEntryId,
    unavailable: 'local_history_unavailable',
    watch: watchLedger,
  });
}

export async function readLocalHistoryPage(scope: LocalHistoryScope, cursor: string | null): Promise<LocalHistoryPage> {
  const { companyId, workerId, throughDateKey = romaniaToday() } = scope;
  // Without a first day the range reaches back from the last: through 2026-06-30 it starts at
  // 2026-05-31. If no day can be computed, it shrinks to the last day alone.
  const fromDateKey = scope.fromDateKey ?? (addDaysToKey(throughDateKey, -WINDOW_DAYS) || throughDateKey);
  const store = findOfflineV2Store();
  // Thrown rather than answered with an empty page, so that a missing ledger is not taken for a
  // worker without visits.
  if (!store) throw new Error('local_history_unavailable');
  // The latest and the open entry are asked for without the range, and again with each page. If
  // one of the three reads fails, there is no page.
  const [{ rows, nextCursor }, latestEntry, activeEntry] = await Promise.all([
    store.listAttendanceHistory({ companyId, workerId, fromDateKey, throughDateKey, pageSize: PAGE_SIZE, cursor }),
    store.getLatestAttendanceHistoryEntry({ companyId, workerId }),
    store.getOpenEntryForWorker(companyId, workerId),
  ]);
  const isOwn = (entry: AttendanceHistoryScope | null) =>
    !entry || (entry.companyId === companyId && entry.workerId === workerId);
  // A single entry of another company or worker rejects the whole page instead of being filtered
  // out; a missing latest or open entry passes.
  if (![...rows, latestEntry, activeEntry].every(isOwn)) throw new Error('local_history_scope_mismatch');
  return { rows, latestEntry, activeEntry, nextCursor };
}

export function watchLedger(reload: () => void): () => void {
  let timer: TimerHandle | null = null;
  // One change of the ledger is told in several ways at nearly the same time.
  const onChange = () => {
    // Later news does not postpone a waiting timer: changes at 0, 40 and 90 ms give one reload at
    // 100 ms. The timer is forgotten before the reload, so news that comes during it starts
    // another.
    timer ??= timers.setTimeout(() => {
      timer = null;
      reload();
    }, RELOAD_DELAY_MS);
  };
  // Each source has its own memory. With a shared one, the facts of the session and of the sync
  // would always differ from each other and cause reloads.
  const [noteSession, noteSync] = [whenOther(onChange), whenOther(onChange)];
  const stops = [
    timeTrackingService.subscribe((session) =>
      noteSession([session?.workerId, session?.offlineV2EntryId, session?.projectId, session?.checkInTime]),
    ),
    offlineSyncService.subscribe((status) =>
      noteSync([
        status.lastSyncAt,
        status.criticalPendingCount,
        status.offlineV2NeedsReviewCount,
        status.offlineV2DeadLetterCount,
      ]),
    ),
    offlineSyncService.takenFromCore.add(onChange),
    appState.subscribe((state) => {
      if (state === 'active') onChange();
    }),
    onDayChange(onChange),
  ];
  // The waiting timer is cleared too, else a reload could still come after the watching has ended.
  return () => {
    for (const stop of stops) stop();
    timers.clearTimeout(timer);
  };
}

/** Runs when what is noted differs from what was noted before; the first note is only remembered. */
function whenOther(run: () => void): (facts: unknown[]) => void {
  let noted: string | null = null;
  return (facts) => {
    // Compared as text, since every notice brings a new array. Within an array JSON writes
    // undefined as null, so a missing fact and a null one count as the same.
    const text = JSON.stringify(facts);
    const isOther = noted !== null && noted !== text;
    noted = text;
    if (isOther) run();
  };
}
