/*
 * Stores time entries of the offline database and looks them up. Writes hand commitRows a function
 * that prepares rows from those already stored, with findKnown to pair the two. Reads filter the
 * cache down to the current company and give nothing while there is none. They return the cached
 * objects themselves, so a caller that changes one changes the cache. Once the server has an
 * entry, its row and its waiting queue items are edited in place and both tables saved.
 */
import { trimmedOrNull } from '@/utils/plainData';
import { getRomaniaDateString, getRomaniaTodayStart } from '@/utils/romaniaDay';
import type { OfflineDatabase } from './index';
import { getCurrentCompanyId } from './scope';
import { commitRows, saveTable } from './storedTables';
import { removeRows } from './tables';
import type { OfflineTimeEntry } from './types';

const DAY_MS = 86_400_000;

export type NewTimeEntry = Omit<OfflineTimeEntry, 'id' | 'company_id'> &
  Partial<Pick<OfflineTimeEntry, 'id'>> & { company_id?: string | null };

/** An entry that came from the server takes the place of the local one that the server took in under the same id. */
function findKnown(
  rows: readonly OfflineTimeEntry[],
  { id, convex_id }: Pick<OfflineTimeEntry, 'id' | 'convex_id'>,
): OfflineTimeEntry | undefined {
  const known = rows.find((row) => row.id === id);
  // The local id wins. Only without such a row does a server id count, and one that starts with
  // "local_" is not looked up. An entry with id and convex_id "s1" thus finds the row "local_7"
  // whose convex_id is "s1".
  if (known || !convex_id || convex_id.startsWith('local_')) return known;
  return rows.find((row) => row.convex_id === convex_id);
}

export async function insertTimeEntry(db: OfflineDatabase, entry: NewTimeEntry): Promise<string> {
  // An empty id falls through like a missing one, because of the || operators.
  const id = entry.id || entry.convex_id || db.generateId();
  const signedInCompany = getCurrentCompanyId();
  // The entry's own company comes first, then that of the row already stored, and the signed-in
  // one last, so an update without a company stays where the entry was. It is a function because
  // the rows differ: the cache in read-only mode, the rows given to prepare otherwise.
  const companyIn = (rows: readonly OfflineTimeEntry[]) =>
    trimmedOrNull(entry.company_id) ?? trimmedOrNull(findKnown(rows, { ...entry, id })?.company_id) ?? signedInCompany;

  if (db.readOnlyMode) {
    // Here a missing company doesn't throw: the entry is buffered with what it has, and the caller
    // gets its id as after a normal write.
    const companyId = companyIn(db.timeEntriesCache) ?? entry.company_id;
    db.bufferInMemory(`time_entry_${id}`, { ...entry, id, company_id: companyId } as OfflineTimeEntry);
    console.error(
      `[OfflineDB] CRITICAL: Time entry ${id} buffered in memory only (readOnlyMode) — data at risk if app closes`,
    );
    return id;
  }

  const prepare = (rows: readonly OfflineTimeEntry[]) => {
    const companyId = companyIn(rows);
    if (!companyId) throw new Error('company_id_required:legacy_time_entry');
    // The server may have taken the entry in since the caller last saw it: without this id it could never be ended.
    const serverId = entry.convex_id ?? findKnown(rows, { ...entry, id })?.convex_id;
    // The server id is spread last and only when it is not empty, so a missing one can't overwrite
    // the field.
    return [{ ...entry, id, company_id: companyId, ...(serverId && { convex_id: serverId }) }];
  };
  await commitRows(db, 'time_entries', prepare, findKnown);
  return id;
}

/**
 * Stores entries that were accepted while the table was out of sight. What came from the server gives way to a change
 * that it lacks.
 */
export function commitWaitingEntries(db: OfflineDatabase, entries: readonly OfflineTimeEntry[]): Promise<void> {
  // An unsynced entry passes in any case. A synced one is dropped only if the stored row has
  // synced 0; without a stored row the comparison is undefined !== 0, and it stays.
  const prepare = (rows: readonly OfflineTimeEntry[]) =>
    entries.filter((entry) => entry.synced === 0 || findKnown(rows, entry)?.synced !== 0);
  return commitRows(db, 'time_entries', prepare, findKnown);
}

function entriesInScope(db: OfflineDatabase): OfflineTimeEntry[] {
  const companyId = getCurrentCompanyId();
  return companyId ? db.timeEntriesCache.filter((entry) => entry.company_id === companyId) : [];
}

export async function getTimeEntriesByWorker(db: OfflineDatabase, workerId: string): Promise<OfflineTimeEntry[]> {
  // The filters return new arrays, so sorting them leaves the order of the cache alone.
  return entriesInScope(db)
    .filter((entry) => entry.worker_id === workerId)
    .sort((one, other) => other.date - one.date);
}

export async function getTimeEntriesByDate(db: OfflineDatabase, time: number): Promise<OfflineTimeEntry[]> {
  const day = getRomaniaDateString(time);
  // A date that is no finite number belongs to no day, so it is left out before it would be
  // formatted.
  return entriesInScope(db).filter(({ date }) => Number.isFinite(date) && getRomaniaDateString(date) === day);
}

/** The open entry of today before any that is closed. */
export async function getTodayEntry(db: OfflineDatabase, workerId: string): Promise<OfflineTimeEntry | null> {
  const start = getRomaniaTodayStart();
  const today = entriesInScope(db).filter(
    (entry) => entry.worker_id === workerId && entry.date >= start && entry.date < start + DAY_MS,
  );
  const open = today.find((entry) => !entry.check_out);
  // Among closed entries the latest check-in wins: of 8:00 and 13:00, the second. A missing
  // check-in counts as 0 and sorts last, and an empty day gives null.
  return open ?? today.sort((one, other) => (other.check_in || 0) - (one.check_in || 0))[0] ?? null;
}

export async function getTimeEntryById(db: OfflineDatabase, id: string): Promise<OfflineTimeEntry | null> {
  return entriesInScope(db).find((entry) => entry.id === id) ?? null;
}

export async function getOpenTimeEntries(db: OfflineDatabase): Promise<OfflineTimeEntry[]> {
  return entriesInScope(db).filter((entry) => !entry.check_out);
}

export async function getUnsyncedTimeEntries(db: OfflineDatabase): Promise<OfflineTimeEntry[]> {
  return entriesInScope(db)
    .filter((entry) => entry.synced === 0)
    .sort((one, other) => one.created_at - other.created_at);
}

/**
 * Text that is no valid JSON is returned unchanged, so one broken queue item can't stop the others
 * from being updated.
 */
function withServerId(data: string, serverId: string): string {
  try {
    return JSON.stringify({ ...JSON.parse(data), convex_id: serverId });
  } catch {
    return data;
  }
}

/** The server holds the entry: nothing needs to create it any more, and what changes it names it by the server's id. */
export async function markTimeEntrySynced(db: OfflineDatabase, entryId: string, serverId: string): Promise<void> {
  // Searched in the whole cache and not by company, so an answer that arrives after the current
  // company changed still finds its entry.
  const entry = db.timeEntriesCache.find((row) => row.id === entryId);
  if (entry) {
    entry.synced = 1;
    entry.convex_id = serverId;
    await saveTable(db, 'time_entries');
  }

  const ofEntry = (operation: string) => (item: (typeof db.syncQueueCache)[number]) =>
    item.table_name === 'time_entries' && item.record_id === entryId && item.operation === operation;
  const removed = removeRows(db.syncQueueCache, ofEntry('create'));
  if (serverId && serverId !== 'unknown' && serverId !== 'duplicate') {
    for (const item of db.syncQueueCache.filter(ofEntry('update'))) item.data = withServerId(item.data, serverId);
  }
  if (removed > 0 || (serverId && serverId !== 'unknown')) await saveTable(db, 'sync_queue');
}
