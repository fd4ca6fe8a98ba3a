import { type OfflineTimeEntry, offlineDb } from '@/database/asyncStorageDb';
import { isUsableConvexTimeEntryId } from '@/services/offlineSync/serverTimeEntries';
import { sessionsMatch } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import type { PlainRecord } from '@/utils/plainData';
import { romaniaMidnightOf } from '@/utils/romaniaDay';
import { syncEngine } from '../partners';
import type { ActiveSession } from '../types';

/** A check-out on a phone without the attendance ledger. */
export interface QueuedCheckOut {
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

/** The server's copy of an entry takes its place, under the server's id. */
export async function findLocalEntry({
  localEntryId,
  workerId,
  checkInTime,
}: ActiveSession): Promise<OfflineTimeEntry | undefined> {
  const entries = await offlineDb.getTimeEntriesByWorker(workerId);
  return entries.find(({ id }) => id === localEntryId) ?? entries.find(({ check_in }) => check_in === checkInTime);
}

interface RecordedCheckOut {
  checkOutTime: number;
  operationId: string;
}

/**
 * A visit ends once, also when the process died or storage failed before the worker was told so: does what was left
 * undone. Null for a visit that goes on.
 */
export async function finishRecordedCheckOut(session: ActiveSession): Promise<RecordedCheckOut | null> {
  await offlineDb.initialize();
  const { check_out: checkOutTime, checkout_operation_id: operationId } = (await findLocalEntry(session)) ?? {};
  if (!checkOutTime || !operationId) return null;
  // Now, so that it stands in the queue before the next check-in.
  await syncEngine().rebuildMissingLegacyTimeEntryQueueItems();
  if (sessionsMatch(stateRecoveryService.getCurrentSession(), session)) await stateRecoveryService.endSession();
  return { checkOutTime, operationId };
}

/**
 * What lists of earlier entries show of the visit from now on. The sync engine sends an entry that is not synced even
 * when no queue names it.
 */
export async function persistLocalCheckOutSnapshot(
  { checkOutEntryId: id, ...request }: QueuedCheckOut,
  operationId: string,
  { convex_id, status, synced }: { convex_id?: string; status: string; synced: 0 | 1 },
): Promise<void> {
  // The check-in may be getting its server id at this moment.
  if (!(await syncEngine().acquireUpdateMutex())) throw new Error('local_entry_busy');
  try {
    const known = await offlineDb.getTimeEntryById(id);
    await offlineDb.insertTimeEntry({
      id,
      // A visit that was taken over from the server goes by the server's id.
      convex_id: convex_id ?? known?.convex_id ?? (isUsableConvexTimeEntryId(id) ? id : null),
      worker_id: request.workerId,
      project_id: request.projectId,
      date: known?.date ?? romaniaMidnightOf(request.checkInTime),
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
      idempotency_key: known?.idempotency_key,
      checkout_operation_id: operationId,
    });
  } finally {
    syncEngine().releaseUpdateMutex();
  }
}
