/*
 * Picks the one entry to show as the worker's visit of today from up to three sources. A ledger
 * that has a visit, or that cannot be read, settles the matter alone. Otherwise the server's
 * presence list says whether the worker is on site, and the served entries supply the matching
 * visit. Where presence has no matching open entry, a row is made up from the presence itself.
 */
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import type { LocalAttendanceDisplaySnapshot } from '@/services/timeTracking/attendanceDisplayTruth';
import { hoursBetween } from '@/services/timeTracking/nativeAttendanceResults';
import type { DisplayTimeEntry } from '../timeEntryDisplay';

/** Who is at work, as the server sees it. */
export interface AttendancePresence {
  workerId: string;
  live: boolean;
  projectId?: string | null;
  projectName?: string | null;
  checkIn?: number | null;
  checkOut?: number | null;
  activeSegmentId?: string | null;
  sourceDutySessionId?: string | null;
  supervisorConfirmationStatus?: string | null;
}

export interface EntryOfTodaySources {
  workerId: string | null;
  entries: DisplayTimeEntry[];
  /** Undefined while the server has not answered. */
  presences: AttendancePresence[] | undefined;
  /** The ledger's account; null while it cannot be read, undefined on a phone without a ledger. */
  history: Pick<LocalAttendanceDisplaySnapshot, 'rows' | 'latestEntry' | 'activeEntry'> | null | undefined;
}

/** The ledger knows the worker's visits: nobody else is asked then. */
function isToldByLedger({ history }: EntryOfTodaySources): boolean {
  // Null counts as told, so an unreadable ledger leads to no entry instead of a server answer that
  // may contradict it. Undefined, or a ledger without visits, lets the server be asked.
  return history === null || Boolean(history?.latestEntry || history?.activeEntry);
}

export function findLivePresence(sources: EntryOfTodaySources): AttendancePresence | null {
  const { workerId, presences } = sources;
  if (!workerId || isToldByLedger(sources)) return null;
  return presences?.find((presence) => presence.workerId === workerId && presence.live) ?? null;
}

/**
 * An entry without a check-in is never open, whatever its operational state.
 */
function isOpenEntry(entry: DisplayTimeEntry | null): boolean {
  return Boolean(entry?.checkIn) && isAttendanceOperationallyActive(entry?.checkOut, entry?.operationalState);
}

/** The worker's open visit, else his newest. */
export function findEntryOfToday(sources: EntryOfTodaySources): DisplayTimeEntry | null {
  const { workerId, entries, history } = sources;
  if (!workerId) return null;
  if (isToldByLedger(sources)) {
    const { rows = [], latestEntry = null, activeEntry } = history ?? {};
    // The active entry carries the ledger's local id, so its display row is sought by localEntryId
    // and not by _id. If no row matches, latestEntry is used.
    const open = activeEntry && rows.find(({ localEntryId }) => localEntryId === activeEntry.entryId);
    return (open || latestEntry) as DisplayTimeEntry | null;
  }
  const own = entries.filter((entry) => entry.workerId === workerId);
  const presence = findLivePresence(sources);
  // own[0] is the newest only if the caller passes the entries newest first.
  if (!presence) return own.find(isOpenEntry) ?? own[0] ?? null;
  const { projectId } = presence;
  // A presence without a project accepts any open entry of the worker. With one, an open entry at
  // another site is passed over and the presence row is shown.
  const open = own.find((entry) => isOpenEntry(entry) && (!projectId || entry.projectId === projectId));
  return open ?? toEntry(presence);
}

/**
 * The id falls from segment to duty session to a name made of the worker's id, as in
 * 'presence:ana', so the row always has one. Hours stay null until both times are known.
 */
function toEntry(presence: AttendancePresence): DisplayTimeEntry {
  const { workerId, checkIn, checkOut, projectName } = presence;
  return {
    _id: String(presence.activeSegmentId ?? presence.sourceDutySessionId ?? `presence:${workerId}`),
    workerId,
    projectId: String(presence.projectId ?? ''),
    ...(projectName && { projectName }),
    checkIn,
    checkOut: checkOut ?? null,
    hoursWorked: checkIn && checkOut ? hoursBetween(checkIn, checkOut) : null,
    source: 'presence_projection',
    status: presence.supervisorConfirmationStatus ?? 'active',
  };
}
