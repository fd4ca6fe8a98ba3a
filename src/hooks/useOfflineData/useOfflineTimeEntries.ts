/*
 * Builds the list of a worker's visits and tells whether he is checked in, from one of two stores
 * on the phone and the server's entries of the day. Where the local history is available, its rows
 * are merged with the official ones; elsewhere an older store is combined with the live entries.
 * The same choice decides what is reloaded after a check-in, a check-out or a refresh. Recording
 * comes first and the reload follows, so a reload that fails does not turn a saved visit into an
 * error.
 */
import { useCallback, useEffect, useMemo, useState } from 'react';
import { useStore } from 'zustand';
import { mergeOfficialAttendanceDisplayRows } from '@/services/hours/officialAttendance';
import {
  findEntryOfToday,
  recordCheckIn,
  recordCheckOut,
  StoredTimeEntries,
  showStoredTimeEntries,
} from '@/services/hours/offlineTimeEntries';
import { type DisplayTimeEntry, mergeLocalEntries } from '@/services/hours/timeEntryDisplay';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { deriveAttendanceDisplayTruth } from '@/services/timeTracking/attendanceDisplayTruth';
import { type LocalAttendanceHistoryView, useLocalAttendanceHistory } from '../useLocalAttendanceHistory';
import { type OfficialAttendanceMirrorView, useOfficialAttendanceMirror } from '../useOfficialAttendanceMirror';
import { usePhoneIsOnline } from '../usePhoneIsOnline';
import { useServerDay } from '../useServerDay';
import { useSessionOwner } from '../useSessionOwner';
import { useRomaniaToday } from '../useTicking';

export interface OfflineTimeEntriesView {
  timeEntries: DisplayTimeEntry[];
  isLoading: boolean;
  isOnline: boolean;
  /** The open visit, else the newest one. */
  todayEntry: DisplayTimeEntry | null;
  /** The same, but none while no worker is asked for. */
  myEntry: DisplayTimeEntry | null;
  isCheckedIn: boolean;
  /** Answers the id of what was saved. */
  checkIn(workerId: string, projectId: string, location?: string | null, notes?: string | null): Promise<string>;
  checkOut(entryId: string, location?: string | null, notes?: string | null): Promise<void>;
  refresh(): Promise<void>;
  triggerSync(): void;
  localHistory: LocalAttendanceHistoryView;
  officialDisplay: OfficialAttendanceMirrorView;
}

/**
 * One shared array, because `live` is a dependency of a memo and an effect. A literal written in
 * the render would be a new value each time and would run both again.
 */
const NONE: never[] = [];

/** The worker's visits as server and phone know them together. */
export function useOfflineTimeEntries({
  workerId = null,
  enabled = true,
}: {
  workerId?: string | null;
  enabled?: boolean;
} = {}): OfflineTimeEntriesView {
  const owner = useSessionOwner();
  const isOnline = usePhoneIsOnline();
  const localHistory = useLocalAttendanceHistory({ workerId, enabled });
  const officialDisplay = useOfficialAttendanceMirror({ workerId, enabled });
  const hasLedger = localHistory.available;
  const served = useServerDay(enabled);
  // Offline, entries that were served earlier are left out, and the phone's own rows have to carry
  // the list.
  const live = (isOnline && served.entries) || NONE;
  const stored = useStoredEntries(enabled && !hasLedger, workerId, live);

  // The worker asked for comes before the signed-in one, while the company is that of the session.
  const [companyId, shownWorkerId] = [owner.companyId ?? '', workerId ?? owner.workerId ?? ''];
  const isHistoryShown = localHistory.enabled;
  // The official rows are made first, from the mirror and the live entries, and the phone's rows
  // are merged into that result. A history that is available but not enabled gives an empty list
  // and does not fall back to the older store.
  const timeEntries = useMemo(() => {
    if (!hasLedger) return showStoredTimeEntries(stored.rows, live);
    if (!isHistoryShown) return NONE;
    const official = mergeOfficialAttendanceDisplayRows(officialDisplay.rows, live, {
      companyId,
      workerId: shownWorkerId,
    });
    return mergeLocalEntries(official, localHistory.rows);
  }, [hasLedger, isHistoryShown, stored.rows, live, officialDisplay.rows, localHistory.rows, companyId, shownWorkerId]);

  const { displaySnapshot } = localHistory;
  const readHistory = displaySnapshot?.readState === 'ready' ? displaySnapshot : null;
  // Three cases are kept apart: undefined without the ledger, null while its snapshot is not
  // ready, and the snapshot once it is.
  const history = hasLedger ? readHistory : undefined;
  const sources = { workerId, entries: timeEntries, presences: served.presences, history } as const;
  const myEntry = findEntryOfToday(sources);
  // With a worker asked for, a null from findEntryOfToday stays null. Without one the first row is
  // taken: of [A, B] that is A.
  const todayEntry = workerId ? myEntry : (timeEntries[0] ?? null);
  const { isCheckedIn } = deriveAttendanceDisplayTruth({
    canonical: displaySnapshot,
    // Of whom only the presence of today is known, that one is an entry, too.
    entries: todayEntry ? [todayEntry, ...timeEntries] : timeEntries,
    currentCompanyId: companyId,
    currentWorkerId: shownWorkerId,
  });
  // useRecording is called inside this object, but unconditionally and after the other hooks, so
  // the order of hooks stays the same in each render.
  return {
    timeEntries,
    isLoading: hasLedger ? localHistory.isLoading : stored.isLoading && served.entries === undefined,
    isOnline,
    todayEntry,
    myEntry,
    isCheckedIn,
    ...useRecording(hasLedger ? localHistory.refresh : null, stored.kept),
    localHistory,
    officialDisplay,
  };
}

/** The older store, on a phone without the ledger. */
function useStoredEntries(enabled: boolean, workerId: string | null, live: DisplayTimeEntry[]) {
  const [kept] = useState(() => new StoredTimeEntries());
  const today = useRomaniaToday();
  // biome-ignore lint/correctness/useExhaustiveDependencies: another worker and another day have other entries
  useEffect(() => (enabled ? kept.show() : undefined), [kept, enabled, workerId, today]);
  // An empty list is not handed to the store, so going offline, which makes `live` empty, does not
  // touch what it keeps.
  useEffect(() => {
    if (enabled && live.length > 0) void kept.keep(live);
  }, [kept, enabled, live]);
  return { kept, ...useStore(kept.store) };
}

function useRecording(refreshHistory: (() => Promise<void>) | null, stored: StoredTimeEntries) {
  const reload = useCallback(() => (refreshHistory ? refreshHistory() : stored.reload()), [refreshHistory, stored]);
  // The visit is saved by the time this runs. The catch turns a failed reload into a warning, so
  // that the caller still gets his answer and does not record the visit a second time.
  const reloadAfter = useCallback(
    (action: string) =>
      reload().catch((error) =>
        console.warn(`[useOfflineTimeEntries] ${action} refresh failed after local save:`, error),
      ),
    [reload],
  );
  const checkIn = useCallback<OfflineTimeEntriesView['checkIn']>(
    async (...visit) => {
      // If recording itself fails, the error goes to the caller, and neither the reload nor the
      // log line is reached.
      const id = await recordCheckIn(...visit);
      await reloadAfter('Check-in');
      console.log('[useOfflineTimeEntries] Check-in saved locally:', id);
      return id;
    },
    [reloadAfter],
  );
  const checkOut = useCallback<OfflineTimeEntriesView['checkOut']>(
    async (...visit) => {
      await recordCheckOut(...visit);
      await reloadAfter('Check-out');
      console.log('[useOfflineTimeEntries] Check-out saved locally');
    },
    [reloadAfter],
  );
  // Syncs before it reloads, so that the reload reads what the sync brought. Unlike after a
  // check-in, an error is passed on here, and the loading flag is cleared either way.
  const refresh = useCallback(async () => {
    stored.setLoading(true);
    try {
      await offlineSyncService.forceSync();
      await reload();
    } finally {
      stored.setLoading(false);
    }
  }, [reload, stored]);
  return { checkIn, checkOut, refresh, triggerSync };
}

/**
 * Returns at once without waiting for the sync. A failure is only logged, as nobody holds the
 * promise.
 */
function triggerSync(): void {
  offlineSyncService
    .forceSync()
    .catch((error) => console.warn('[useOfflineTimeEntries] Background sync failed:', error));
}
