import { offlineDb } from '@/database/asyncStorageDb';
import { mayBeSameVisit } from '@/database/offlineV2/sameVisit';
import type { ActiveSession } from '@/services/attendanceCore/activeSessionPointer';
import { visitOfLegacy, visitOfPointer } from '../matching';

/**
 * The pointer stands on its own there. A visit whose entry found no room is only in the queue, or at the office already,
 * and its worker has still to leave.
 */
export async function isEnded(pointer: ActiveSession): Promise<boolean> {
  const entries = await offlineDb.getTimeEntriesByWorker(pointer.workerId);
  return entries.some((entry) => entry.check_out && mayBeSameVisit(visitOfLegacy(entry), visitOfPointer(pointer)));
}
