import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { withoutShadowed } from '@/services/hours/entryStatus';
import { todayOfDashboard } from '@/services/hours/homeDashboard';
import { mergeLocalEntries } from '@/services/hours/timeEntryDisplay';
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
  { enabled = true, ticks = true }: AttendanceDisplayOptions = {},
): AttendanceDisplayTruth {
  const { companyId, workerId } = useSessionOwner();
  const { session, projection, isProjectionStale } = useStore(presentAttendance);
  useEffect(() => (enabled ? followPresentAttendance() : undefined), [enabled]);

  const today = useRomaniaToday();
  const served = account?.myTimeEntries ?? NONE;
  const entries = useMemo(() => {
    const { rows, latestEntry } = canonical ?? { rows: NONE, latestEntry: null };
    const isListed = rows.some(({ localEntryId }) => localEntryId === latestEntry?.localEntryId);
    return mergeLocalEntries(withoutShadowed(served), isListed ? rows : [...rows, latestEntry]);
  }, [canonical, served]);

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
  return truth;
}
