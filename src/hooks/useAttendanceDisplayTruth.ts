import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { todayOfDashboard } from '@/services/hours/homeDashboard';
import { type DisplayTimeEntry, mergeLocalEntries, withDisplayActiveEntry } from '@/services/hours/timeEntryDisplay';
import {
  type AttendanceDisplayTruth,
  deriveAttendanceDisplayTruth,
  type LocalAttendanceDisplaySnapshot,
} from '@/services/timeTracking/attendanceDisplayTruth';
import { followPresentAttendance, presentAttendance } from '@/services/timeTracking/presentAttendance';
import { phoneTime } from '@/utils/time';
import type { OfficeAccountView } from './hours/useOfficeAccount';
import { useSessionOwner } from './useSessionOwner';
import { useRomaniaToday, useTicking } from './useTicking';

interface AttendanceDisplayOptions {
  enabled?: boolean;
  /** Off for a screen that does not show the growing hours. */
  ticks?: boolean;
  /** What the older store has, on a phone without the ledger. */
  olderRows?: readonly object[];
}

interface AttendanceDisplay extends AttendanceDisplayTruth {
  /** All that phone and office know of his visits together, the newest first. */
  visits: DisplayTimeEntry[];
}

const NONE: never[] = [];

/**
 * Whether the worker is checked in, where, since when, and for how many hours today. Every screen that shows any of it
 * asks here: all of them then give the same answer from the same sources. The snapshot is that of the screen's own
 * `useLocalAttendanceHistory`, the account that of its `useOfficeAccount`.
 */
export function useAttendanceDisplayTruth(
  canonical: LocalAttendanceDisplaySnapshot | null,
  { account }: OfficeAccountView,
  { enabled = true, ticks = true, olderRows = NONE }: AttendanceDisplayOptions = {},
): AttendanceDisplay {
  const { companyId, workerId } = useSessionOwner();
  const { session, projection, isProjectionStale } = useStore(presentAttendance);
  useEffect(() => (enabled ? followPresentAttendance() : undefined), [enabled]);

  const today = useRomaniaToday();
  const served = account?.myTimeEntries ?? NONE;
  const older = canonical ? NONE : olderRows;
  const entries = useMemo(() => {
    if (!canonical) return mergeLocalEntries(served, older);
    const { rows, latestEntry } = canonical;
    const isListed = rows.some(({ localEntryId }) => localEntryId === latestEntry?.localEntryId);
    return mergeLocalEntries(served, isListed ? rows : [...rows, latestEntry]);
  }, [canonical, served, older]);

  const truth = deriveAttendanceDisplayTruth({
    canonical,
    entries,
    currentCompanyId: companyId,
    currentWorkerId: workerId,
    localActiveSession: session?.workerId === workerId ? session : null,
    nativeProjection: projection,
    nativeProjectionStale: isProjectionStale,
    server: account && todayOfDashboard(account, today),
  });
  // Drawn again each second for as long as the hours grow.
  useTicking(enabled && ticks && truth.runningSince !== null, () => Math.floor(phoneTime.now() / 1000));
  const open = JSON.stringify(truth.activeSession);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the session is a new record at every drawing
  const visits = useMemo(() => withDisplayActiveEntry(entries, truth.activeSession), [entries, open]);
  return { ...truth, visits };
}
