import type { AttendancePresence } from '@/services/hours/offlineTimeEntries';
import type { DisplayTimeEntry } from '@/services/hours/timeEntryDisplay';
import { useLiveQuery } from './useLiveQuery';
import { useSessionOwner } from './useSessionOwner';

/** Today's entries and presence as the server sees them; undefined while it has not answered. */
export function useServerDay(enabled: boolean): {
  entries: DisplayTimeEntry[] | undefined;
  presences: AttendancePresence[] | undefined;
} {
  const { sessionToken } = useSessionOwner();
  const ask = (name: string) =>
    [sessionToken ? `${name}ForSession` : name, enabled ? (sessionToken ? { sessionToken } : {}) : null] as const;
  return {
    entries: useLiveQuery<DisplayTimeEntry[]>(...ask('timeEntries:listToday')).answer,
    presences: useLiveQuery<AttendancePresence[]>(...ask('attendancePresence:listToday')).answer,
  };
}
