/*
 * Turns a queued check-out into two records: a payload that carries its operation id, and the
 * visit's row in the local database. The row combines the request with what the database already
 * has under the same id.
 */
import { offlineDb } from '../../database/asyncStorageDb';
import type { PlainRecord } from '../../utils/plainData';
import { getRomaniaDayStart, toRomaniaDateKey } from '../../utils/romaniaDay';

/** A check-out on a phone without the attendance ledger. */
export interface QueuedCheckOut {
  /**
   * The id of the local row; the payload below does not carry it.
   */
  checkOutEntryId: string;
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  checkInTime: number;
  checkOutTime: number;
  hoursWorked: number;
  location: string | null;
  notes: string | null;
  /** JSON text. */
  activitySummary: string | null;
}

/**
 * One id fills both operation_id and idempotency_key, so a repeated try keeps its key only if the
 * caller passes the same operationId again. Empty notes become null here.
 */
export function toCheckOutData(request: QueuedCheckOut, operationId: string): PlainRecord {
  return {
    company_id: request.companyId,
    worker_id: request.workerId,
    project_id: request.projectId,
    check_out: request.checkOutTime,
    hours_worked: request.hoursWorked,
    location_check_out: request.location,
    notes: request.notes || null,
    activity_summary: request.activitySummary,
    operation_id: operationId,
    idempotency_key: operationId,
  };
}

/** What lists of earlier entries show of the visit from now on. */
export async function persistLocalCheckOutSnapshot(
  { checkOutEntryId: id, ...request }: QueuedCheckOut,
  { convex_id, status, synced }: { convex_id?: string; status: string; synced: 0 | 1 },
): Promise<void> {
  // Read first, since the row written below is a full one and the request knows no source,
  // creation time or check-in location. A known check_in of 100 stays 100 even where the request
  // says 105, while departure, hours and project come from the request. Without a known row the
  // date is the start of the Romanian day of the check-in.
  const known = await offlineDb.getTimeEntryById(id);
  await offlineDb.insertTimeEntry({
    id,
    convex_id: convex_id ?? known?.convex_id ?? null,
    worker_id: request.workerId,
    project_id: request.projectId,
    date: known?.date ?? getRomaniaDayStart(toRomaniaDateKey(request.checkInTime)),
    check_in: known?.check_in ?? request.checkInTime,
    check_out: request.checkOutTime,
    hours_worked: request.hoursWorked,
    location: known?.location ?? null,
    location_check_out: request.location,
    notes: request.notes ?? known?.notes ?? null,
    source: known?.source ?? 'mobile',
    status,
    synced,
    created_at: known?.created_at ?? request.checkInTime,
  });
}
