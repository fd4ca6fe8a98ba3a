/*
 * Looks for a visit still open on a phone without the ledger, in a fixed order: the snapshot
 * already saved, the active session pointer, then the open time entries. What the last two yield
 * is saved as a snapshot before it is returned, so a later start can find it there.
 */
import { offlineDb } from '@/database/asyncStorageDb';
import { activeSessionPointer } from '@/services/attendanceCore/activeSessionPointer';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { type ActiveWorkSession, fromActiveSession, isRealWorker } from '../snapshot';
import { saveSnapshot } from '../snapshotStorage';
import type { LeftSession } from '../sources';

export async function findInOlderRecords(
  workerId: string | null,
  saved: ActiveWorkSession | null,
): Promise<LeftSession> {
  if (saved) return { session: saved, disposition: 'resolved_active' };
  // A source that throws counts as one that has nothing, so a failing pointer still lets the time
  // entries be asked.
  const session =
    (await findInPointer(workerId).catch(() => null)) ?? (await findInTimeEntries(workerId).catch(() => null));
  if (!session) return { session: null, disposition: 'resolved_none' };
  await saveSnapshot(session);
  return { session, disposition: 'resolved_active' };
}

async function findInPointer(workerId: string | null): Promise<ActiveWorkSession | null> {
  const { session } = await activeSessionPointer.read();
  return session && isRealWorker(session.workerId, workerId) ? fromActiveSession(session) : null;
}

/** Only one open entry is an answer. */
async function findInTimeEntries(workerId: string | null): Promise<ActiveWorkSession | null> {
  await offlineDb.initialize();
  // Filtered by worker before counting, so another worker's open entry does not make this one's
  // ambiguous.
  const open = (await offlineDb.getOpenTimeEntries()).filter((entry) => isRealWorker(entry.worker_id, workerId));
  const [entry] = open;
  // The length is tested first because entry is undefined when the list is empty.
  if (open.length !== 1 || !Number.isFinite(entry.check_in) || entry.check_in === 0) return null;
  // A failed project lookup costs only the name, not the visit.
  const project = await offlineDb.getProjectById(entry.project_id).catch(() => null);
  const [latitude, longitude] = (entry.location ?? '').split(',').map(Number);
  return fromActiveSession({
    workerId: entry.worker_id.trim(),
    projectId: entry.project_id,
    projectName: project?.name ?? '',
    localEntryId: entry.id,
    checkInTime: entry.check_in,
    date: toRomaniaDateKey(entry.check_in),
    checkInLocation: { latitude, longitude },
  });
}
