/*
 * Builds a new pointer out of the open visit that the records still show. The ledger is asked
 * first, because its visit carries the session and entry ids; a legacy row gives only its own id,
 * and its project name has to be looked up.
 */
import { type OfflineTimeEntry, offlineDb } from '@/database/asyncStorageDb';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { contextOf } from '../sessionAuthorityResolver/sessions';
import type { IntegrityOpenEntryRow } from './localRecords';

export interface RebuiltPointer {
  source: 'offline_v2' | 'legacy';
  session: ActiveSession;
}

/** Only where there is one open visit that the pointer can stand for. */
export async function rebuildPointer(
  openEntries: IntegrityOpenEntryRow[],
  legacy: OfflineTimeEntry[],
): Promise<RebuiltPointer | null> {
  const [visit] = openEntries;
  // No ledger visit, or more than one, leads on to the legacy rows, where again exactly one is
  // required. Two ledger visits and one legacy row thus give a legacy pointer.
  if (visit && openEntries.length === 1) return { source: 'offline_v2', session: toSession(visit) };
  const [row] = legacy;
  if (!row || legacy.length > 1) return null;
  const project = await offlineDb.getProjectById(row.project_id);
  return { source: 'legacy', session: legacyToSession(row, project?.name ?? '') };
}

function toSession(visit: IntegrityOpenEntryRow): ActiveSession {
  const { workerId, projectId, projectName, checkInTs, entryId, sessionId } = visit;
  return {
    workerId,
    projectId,
    projectName,
    ...contextOf(visit),
    checkInTime: checkInTs,
    date: toRomaniaDateKey(checkInTs),
    localEntryId: `v2-${entryId}`,
    offlineV2SessionId: sessionId,
    offlineV2EntryId: entryId,
  };
}

function legacyToSession(
  { id, worker_id, project_id, check_in }: OfflineTimeEntry,
  projectName: string,
): ActiveSession {
  // A row without a usable check-in time counts from now, since the day key below needs a real
  // time.
  const checkInTime = Number.isFinite(check_in) ? check_in : phoneTime.now();
  return {
    workerId: worker_id,
    projectId: project_id,
    projectName,
    checkInTime,
    date: toRomaniaDateKey(checkInTime),
    localEntryId: id,
  };
}
