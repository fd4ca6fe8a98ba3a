/*
 * Keeps visits as rows in the phone's database and queues a copy of each for sending. Writes go
 * through insert, which checks for read-only mode first and hands back the stored row, from which
 * the queue item is made. When queueing fails, a check-in or check-out only reports it and still
 * succeeds, while recordVisit passes the error on. A check-out first looks up its row, then writes
 * it back whole.
 */
import type { NewTimeEntry, OfflineTimeEntry } from '@/database/asyncStorageDb';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { getRomaniaDayStart, getRomaniaTodayStart } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { refuseWhileReadOnly } from '../legacyQueue/withoutCore/queueChange';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import { reportFailure } from '../reporting';
import { type CheckIn, type CheckOut, checkOutKey, hoursBetween, type RecoveredVisit } from '../withoutCore/visit';

const DAY_MS = 86_400_000;

/**
 * Builds an open visit without check-out, hours or server id. Its day is today's and is not
 * derived from check_in, so recordVisit has to replace it for a past visit. Empty location or
 * notes become null.
 */
function newEntry(visit: CheckIn): NewTimeEntry {
  return {
    convex_id: null,
    worker_id: visit.workerId,
    project_id: visit.projectId,
    date: getRomaniaTodayStart(),
    check_in: visit.checkIn,
    check_out: null,
    hours_worked: null,
    location: visit.location || null,
    location_check_out: null,
    notes: visit.notes || null,
    source: visit.source,
    status: 'pending',
    synced: 0,
    created_at: phoneTime.now(),
    idempotency_key: visit.idempotencyKey,
    operation_id: generateOperationId('checkin'),
  };
}

/** Answers the entry as it is stored. */
async function insert(engine: OfflineSyncService, entry: NewTimeEntry): Promise<OfflineTimeEntry> {
  await refuseWhileReadOnly(engine, 'time_entries');
  const offlineDb = offlineSyncPartner('offlineDb');
  const id = await offlineDb.insertTimeEntry(entry);
  const stored = await offlineDb.getTimeEntryById(id);
  // If the row cannot be read back, the values just written are used, with the id that the insert
  // gave.
  return stored ?? ({ ...entry, id } as OfflineTimeEntry);
}

/** The entry is stored: the next pass queues it again when this fails. */
async function queueLater(
  engine: OfflineSyncService,
  operation: 'create' | 'update',
  entry: OfflineTimeEntry,
  context: string,
): Promise<void> {
  try {
    await engine.queueChange(operation, 'time_entries', entry.id, { ...entry });
  } catch (error) {
    reportFailure(error, context, { recordId: entry.id });
  }
}

export async function checkIn(engine: OfflineSyncService, visit: CheckIn): Promise<string> {
  const entry = await insert(engine, newEntry(visit));
  await queueLater(engine, 'create', entry, 'legacy_time_entry_create_queue_sidecar_failed');
  return entry.id;
}

export async function recordVisit(engine: OfflineSyncService, visit: RecoveredVisit): Promise<string> {
  const { date, checkOut: leftAt, hoursWorked, location } = visit;
  // The overrides must follow the spread, or the null check-out and the pending status of an open
  // visit would win. The one location serves both ends.
  const entry = await insert(engine, {
    ...newEntry(visit),
    date: getRomaniaDayStart(date),
    check_out: leftAt,
    hours_worked: hoursWorked,
    location_check_out: location || null,
    status: 'completed',
    recovered: 1,
  });
  await engine.queueChange('create', 'time_entries', entry.id, { ...entry });
  return entry.id;
}

async function findEntry(id: string): Promise<OfflineTimeEntry> {
  const offlineDb = offlineSyncPartner('offlineDb');
  const known = await offlineDb.getTimeEntryById(id);
  if (known) return known;
  const now = phoneTime.now();
  // Today's entries come first, then those of 24 hours earlier, so a visit begun before midnight
  // can still be found by its server id.
  for (const time of [now, now - DAY_MS]) {
    const entries = await offlineDb.getTimeEntriesByDate(time);
    const found = entries.find((entry) => entry.id === id || entry.convex_id === id);
    if (found) return found;
  }
  throw new Error('Time entry not found');
}

export async function checkOut(
  engine: OfflineSyncService,
  { entryId, checkOut: leftAt, location, notes }: CheckOut,
): Promise<void> {
  const entry = await findEntry(entryId);
  if (entry.check_out) return;
  if (leftAt < entry.check_in) throw new Error('offline_v2_checkout_invalid_timestamp');
  // The spread keeps the row's own id. From 08:00 to 16:20 is 8.333 hours, stored as 8.33. Setting
  // synced to 0 marks the row as unsent again, empty notes leave the old ones in place, and an
  // existing key is kept.
  const closed = await insert(engine, {
    ...entry,
    check_out: leftAt,
    hours_worked: hoursBetween(entry.check_in, leftAt),
    location_check_out: location || null,
    notes: notes || entry.notes,
    synced: 0,
    idempotency_key: entry.idempotency_key || checkOutKey(entry.id, leftAt),
  });
  await queueLater(engine, 'update', closed, 'legacy_time_entry_checkout_queue_sidecar_failed');
}
