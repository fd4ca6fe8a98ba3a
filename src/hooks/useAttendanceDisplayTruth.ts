import { useEffect, useMemo } from 'react';
import { useStore } from 'zustand';
import { withoutShadowed } from '@/services/hours/entryStatus';
import { mergeLocalEntries } from '@/services/hours/timeEntryDisplay';
import {
  type AttendanceDisplayTruth,
  deriveAttendanceDisplayTruth,
  type LocalAttendanceDisplaySnapshot,
} from '@/services/timeTracking/attendanceDisplayTruth';
import { followPresentAttendance, presentAttendance } from '@/services/timeTracking/presentAttendance';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { useMobileSessionBootstrap } from './useMobileSessionBootstrap';
import { useSessionOwner } from './useSessionOwner';
import { useRomaniaToday, useTicking } from './useTicking';

interface AttendanceDisplayOptions {
  enabled?: boolean;
  /** Off for a screen that does not show the growing hours. */
  ticks?: boolean;
  /** What the server once said of today, and of the visits; counts until it answers again. */
  remembered?: { todayHours: number; entries: readonly object[] } | null;
}

/**
 * Whether the worker is checked in, where, since when, and for how many hours today. Every screen that shows any of it
 * asks here: all of them then give the same answer from the same sources. The snapshot is that of the screen's own
 * `useLocalAttendanceHistory`.
 */
export function useAttendanceDisplayTruth(
  canonical: LocalAttendanceDisplaySnapshot | null,
  { enabled = true, ticks = true, remembered = null }: AttendanceDisplayOptions = {},
): AttendanceDisplayTruth {
  const { companyId, workerId } = useSessionOwner();
  const { session, projection, isProjectionStale } = useStore(presentAttendance);
  useEffect(() => (enabled ? followPresentAttendance() : undefined), [enabled]);

  const today = useRomaniaToday();
  const { myStats, myTimeEntries, bootstrap } = useMobileSessionBootstrap({ enabled });
  // Nothing tells the server's answer that another day has begun.
  const isOfToday = !bootstrap?.generatedAt || toRomaniaDateKey(bootstrap.generatedAt) === today;
  const todayHours = isOfToday ? myStats?.todayHours : 0;
  const served = remembered ? remembered.entries : myTimeEntries;
  const entries = useMemo(() => {
    if (!canonical) return null;
    const { rows, latestEntry } = canonical;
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
    server: myStats ? { isCheckedIn: myStats.isCheckedIn, todayHours } : remembered,
  });
  // Drawn again each second for as long as the hours grow.
  useTicking(enabled && ticks && truth.runningSince !== null, () => Math.floor(phoneTime.now() / 1000));
  return truth;
}
