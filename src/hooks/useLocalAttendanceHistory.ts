import { useMemo } from 'react';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import type { ReadState } from '@/services/foundation/readState';
import { createLocalAttendanceHistory, type LocalHistoryPage } from '@/services/hours/localAttendanceHistory';
import type { LocalAttendanceDisplaySnapshot } from '@/services/timeTracking/attendanceDisplayTruth';
import { romaniaToday } from '@/utils/dayChange';
import { getRomaniaWeekDayKeys } from '@/utils/romaniaDay';
import type { HoursCompleteness } from '@/utils/workerWeekStats';
import { useFollowedList } from './useFollowedList';
import { useSessionOwner } from './useSessionOwner';

export interface LocalAttendanceHistoryOptions {
  /** Only the signed-in worker's history can be read. */
  workerId?: string | null;
  enabled?: boolean;
  /** First and last Romania day; the last thirty days when absent. */
  fromDateKey?: string;
  throughDateKey?: string;
}

export interface LocalAttendanceHistoryView extends LocalHistoryPage {
  state: ReadState;
  /** This phone keeps the attendance ledger. */
  available: boolean;
  enabled: boolean;
  isLoading: boolean;
  /** Whether all days that were asked for are in the list. */
  coverage: HoursCompleteness;
  /** For the attendance display truth; null without the ledger. */
  displaySnapshot: LocalAttendanceDisplaySnapshot | null;
  refresh(): Promise<void>;
  loadMore(): Promise<void>;
}

/** The signed-in worker's visits as this phone recorded them, kept up to date while the screen shows them. */
export function useLocalAttendanceHistory({
  workerId: requested,
  enabled: wanted = true,
  fromDateKey,
  throughDateKey,
}: LocalAttendanceHistoryOptions = {}): LocalAttendanceHistoryView {
  const { companyId, workerId } = useSessionOwner();
  const available = isOfflineV2Enabled();
  const isOwn = (requested ?? workerId) === workerId;
  const scope =
    wanted && available && isOwn && companyId && workerId ? { companyId, workerId, fromDateKey, throughDateKey } : null;
  const { page, state, isReading, refresh, loadMore } = useFollowedList(createLocalAttendanceHistory, scope);

  const enabled = scope !== null;
  const isRead = state === 'ready';
  const coverage = isRead && !page.nextCursor ? 'complete' : 'partial';
  // Newest first: what is still to be loaded are older days.
  const [monday] = getRomaniaWeekDayKeys(romaniaToday());
  const reachesPastWeek = isRead && page.rows.length > 0 && page.rows.at(-1)!.date < monday!;
  const coverageOfWeek = reachesPastWeek ? 'complete' : coverage;
  const displaySnapshot = useMemo<LocalAttendanceDisplaySnapshot | null>(
    () => (available ? { ...page, readState: state, coverage: coverageOfWeek } : null),
    [available, page, state, coverageOfWeek],
  );
  return {
    ...page,
    state,
    available,
    enabled,
    isLoading: enabled && (isReading || state === 'loading'),
    coverage,
    displaySnapshot,
    refresh,
    loadMore,
  };
}
