import type { AttendancePresence } from '@/services/hours/offlineTimeEntries';
import type { DisplayTimeEntry } from '@/services/hours/timeEntryDisplay';
import { useOwnQuery } from './useLiveQuery';
import { useHasToken } from './useSessionOwner';

/** Today's entries and presence as the server sees them; undefined while it has not answered. */
export function useServerDay(enabled: boolean): {
  entries: DisplayTimeEntry[] | undefined;
  presences: AttendancePresence[] | undefined;
} {
  const suffix = useHasToken() ? 'ForSession' : '';
  const ask = (name: string) => [name + suffix, enabled ? {} : null] as const;
  return {
    entries: useOwnQuery<DisplayTimeEntry[]>(...ask('timeEntries:listToday')).answer,
    presences: useOwnQuery<AttendancePresence[]>(...ask('attendancePresence:listToday')).answer,
  };
}
