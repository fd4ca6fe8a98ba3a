import { secureStore } from '#platform/secureStore';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { runQueuedRead } from '@/database/atomicTransaction';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { CHECKIN_TOLERANCE_MS } from '@/database/offlineV2/sameVisit';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { normalizeNativeAttendancePayload } from '@/services/attendanceCore/payloads';
import { recordsOf, trimmedOrNull } from '@/utils/plainData';
import { demand, importObject, parsedOrNothing } from '../../formats';
import { type LocalBackupPayload, POINTER_KEYS } from '../payload';

/** The open visit that one of a backup's pointers names. */
export interface PointedVisit {
  key: string;
  entryId: string;
  workerId: string | null;
  companyId: string | null;
}

/** Fails for a pointer that does not lead to exactly one open visit of its own worker in the same backup. */
export function findPointedVisits({
  asyncStorage,
  offlineV2,
}: Pick<LocalBackupPayload, 'asyncStorage' | 'offlineV2'>): PointedVisit[] {
  return POINTER_KEYS.flatMap((key) => {
    const pointer = parsedOrNothing(asyncStorage[key]);
    if (!importObject(pointer)) return [];
    const sessionId = trimmedOrNull(pointer.offlineV2SessionId);
    const entryId = trimmedOrNull(pointer.offlineV2EntryId);
    if (!sessionId && !entryId) return [];
    demand(
      isOfflineV2Enabled() && offlineV2,
      'OfflineV2 active-session mirror cannot be restored without an OfflineV2 snapshot.',
    );
    demand(
      !sessionId || recordsOf(offlineV2.sessions).some((session) => session.sessionId === sessionId),
      'Backup active-session mirror references a session missing from OfflineV2 snapshot.',
    );
    const [entry, ...others] = recordsOf(offlineV2.timeEntries).filter((one) =>
      entryId ? one.entryId === entryId : one.sessionId === sessionId,
    );
    demand(!entryId || entry, 'Backup active-session mirror references an entry missing from OfflineV2 snapshot.');
    const named = { sessionId, workerId: trimmedOrNull(pointer.workerId), companyId: trimmedOrNull(pointer.companyId) };
    demand(
      entry &&
        others.length === 0 &&
        isAttendanceOperationallyActive(entry.checkOutTs as number | null, entry.operationalState as string | null) &&
        Object.entries(named).every(([field, value]) => value === null || entry[field] === value),
      'Backup active-session mirror is ambiguous, foreign or references an inactive/interrupted visit.',
    );
    // The entry's own owner: a pointer that names nobody must not get past the comparison.
    const owner = { workerId: trimmedOrNull(entry.workerId), companyId: trimmedOrNull(entry.companyId) };
    return { key, entryId: String(entry.entryId), ...owner };
  });
}

/** Skipped only when nobody is signed in; not knowing who is signed in fails the import. */
export async function assertRestoreMatchesCurrentAuth(visits: PointedVisit[]): Promise<void> {
  const stored = visits.length > 0 ? trimmedOrNull(await secureStore.getItem('auth_user')) : null;
  if (stored === null) return;
  const user = parsedOrNothing(stored);
  demand(importObject(user), 'Current authenticated worker is unreadable; refusing to restore an active session.');
  const workerId = trimmedOrNull(user.workerId) ?? trimmedOrNull(user.id);
  const companyId = trimmedOrNull(user.companyId);
  const agree = (a: string | null, b: string | null) => a === null || b === null || a === b;
  for (const visit of visits) {
    demand(
      agree(workerId, visit.workerId),
      'Backup active-session worker does not match current authenticated worker.',
    );
    demand(
      agree(companyId, visit.companyId),
      'Backup active-session company does not match current authenticated company.',
    );
  }
}

interface StoredEntry {
  worker_id: string;
  check_in_ts: number;
  check_out_ts: number | null;
  operational_state: string | null;
}

/** An end that the native core recorded while the ledger lacked the visit is still waiting in the core's outbox. */
async function mayHaveEndedInCore(entry: StoredEntry): Promise<boolean> {
  const rows = await attendanceCoreModule.listUnresolvedAttendanceOutbox(100, entry.worker_id).catch(() => null);
  if (!rows) return true;
  return rows.some((row) => {
    const { action, checkInTs } = normalizeNativeAttendancePayload(row.payload);
    return action !== 'checkin' && Math.abs((checkInTs ?? 0) - entry.check_in_ts) <= CHECKIN_TOLERANCE_MS;
  });
}

/** The keys of the pointers whose visit is open now. It may have ended since the backup was made. */
export async function keysOfOpenVisits(visits: PointedVisit[]): Promise<string[]> {
  const keys: string[] = [];
  for (const { key, entryId } of visits) {
    const entry = await runQueuedRead(await offlineV2SqliteClient.getDb(), (db) =>
      db.first<StoredEntry>(
        'SELECT worker_id, check_in_ts, check_out_ts, operational_state FROM time_entries_v2 WHERE entry_id = ?',
        [entryId],
      ),
    );
    if (!entry || !isAttendanceOperationallyActive(entry.check_out_ts, entry.operational_state)) continue;
    if (!(await mayHaveEndedInCore(entry))) keys.push(key);
  }
  return keys;
}
