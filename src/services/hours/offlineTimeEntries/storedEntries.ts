/*
 * Translates entries between the shape that the server sends and the row that the phone stores,
 * and builds today's list out of both. Rows from the server are stored as synced, so that when the
 * list is made, rows with synced 0 are the phone's own unsent changes. Those either mark the
 * server's entry that they belong to or are added behind the server's entries.
 */
import type { NewTimeEntry, OfflineTimeEntry } from '@/database/asyncStorageDb';
import { romaniaMidnightOf } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import type { DisplayTimeEntry } from '../timeEntryDisplay';

type TextOrNull = string | null;

/** An entry of the server as the phone keeps it. */
export function toStoredTimeEntry(entry: DisplayTimeEntry): NewTimeEntry {
  // An interrupted visit is stored without hours, even if the server sent some.
  const isInterrupted = entry.operationalState === 'interrupted';
  return {
    convex_id: entry._id,
    worker_id: entry.workerId ?? '',
    project_id: entry.projectId ?? '',
    date: romaniaMidnightOf(entry.checkIn ?? entry.date ?? phoneTime.now()),
    check_in: entry.checkIn as number,
    check_out: entry.checkOut ?? null,
    hours_worked: isInterrupted ? null : (entry.hoursWorked ?? null),
    operational_state: entry.operationalState ?? null,
    location: (entry.location as TextOrNull) ?? null,
    location_check_out: (entry.locationCheckOut as TextOrNull) ?? null,
    notes: (entry.notes as TextOrNull) ?? null,
    source: (entry.source as TextOrNull) ?? 'app',
    status: 'active',
    synced: 1,
    created_at: (entry._creationTime as number | undefined) ?? phoneTime.now(),
  };
}

/**
 * Today's entries where the phone keeps no attendance ledger: the server's, with what the phone knows better. Without an
 * answer of the server, the phone's own.
 */
export function showStoredTimeEntries(
  stored: readonly OfflineTimeEntry[],
  served: readonly DisplayTimeEntry[],
): DisplayTimeEntry[] {
  // An empty list from the server counts as no answer. Stored rows then go under their server id
  // where they have one, so an entry keeps the same id once the server lists it.
  if (served.length === 0) return stored.map((row) => toDisplayEntry(row, row.convex_id || row.id));

  const unsent = stored.filter(({ synced }) => synced === 0);
  // Rows without a server id are left out, so the lookup by '' below for an entry without an id
  // finds nothing.
  const byServerId = new Map(unsent.flatMap((row) => (row.convex_id ? [[row.convex_id, row] as const] : [])));
  const shown = served.map((entry) => {
    const row = byServerId.get(entry._id ?? '');
    // The values shown stay the server's. The unsent row adds the local mark and says whether the
    // two disagree.
    return row ? { ...entry, _isLocal: true, hasConflict: doesDiffer(row, entry) } : entry;
  });
  const listed = new Set(shown.map(({ _id }) => _id));
  for (const row of unsent) {
    // A row may be listed under its own id or under its server id, so both are tried before it is
    // added.
    if (listed.has(row.id) || (row.convex_id && listed.has(row.convex_id))) continue;
    shown.push(toDisplayEntry(row, row.id));
    // Keeps a second row with the same id from being added again.
    listed.add(row.id);
  }
  return shown;
}

/**
 * Null and undefined are the same here: a row with check_out null agrees with an entry that has no
 * checkOut. Hours are not compared.
 */
function doesDiffer(row: OfflineTimeEntry, entry: DisplayTimeEntry): boolean {
  const pairs = [
    [row.check_out, entry.checkOut],
    [row.check_in, entry.checkIn],
    [row.notes, entry.notes],
    [row.location_check_out, entry.locationCheckOut],
  ];
  return pairs.some(([one, other]) => (one ?? null) !== (other ?? null));
}

/**
 * The caller chooses the id, since a row may stand under its server id or its own.
 */
function toDisplayEntry(row: OfflineTimeEntry, _id: string): DisplayTimeEntry {
  return {
    _id,
    workerId: row.worker_id,
    projectId: row.project_id,
    checkIn: row.check_in,
    checkOut: row.check_out,
    hoursWorked: row.hours_worked,
    operationalState: row.operational_state ?? null,
    location: row.location,
    locationCheckOut: row.location_check_out,
    notes: row.notes,
    source: row.source,
    status: row.status,
    _isLocal: row.synced === 0,
  };
}
