import { keyValue } from '#platform/keyValue';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { runQueuedRead } from '@/database/atomicTransaction';
import { offlineV2SqliteClient } from '@/database/offlineV2';
import { selectAsRecord } from '@/database/offlineV2/columns';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { findPointedVisits } from './import/pointers';
import { buildRecoveryManifest } from './manifest';
import { CAPTURED_KEYS, type LocalBackupPayload, type OfflineV2Snapshot, POINTER_KEYS } from './payload';
import { type BackupTable, EVIDENCE_TABLES, LEDGER_TABLES } from './tables';

const MOST_NATIVE_ROWS = 250;

/** All tables in one turn of the queue: an entry that was read without its session would spoil the whole file. */
export async function exportOfflineV2Snapshot(): Promise<OfflineV2Snapshot | null> {
  if (!isOfflineV2Enabled()) return null;
  return runQueuedRead(await offlineV2SqliteClient.getDb(), async (db) => {
    const read = ({ table, orderBy, isOptional }: BackupTable, columns: string) =>
      db.all<PlainRecord>(`SELECT ${columns} FROM ${table} ORDER BY ${orderBy}`).catch((error) => {
        if (isOptional) return [];
        throw error;
      });
    const snapshot: Record<string, PlainRecord[]> = {};
    for (const [member, table] of Object.entries(LEDGER_TABLES)) {
      snapshot[member] = await read(table, selectAsRecord(table.columns));
    }
    for (const [member, table] of Object.entries<BackupTable>(EVIDENCE_TABLES)) {
      snapshot[member] = await read(table, table.columns?.join(', ') ?? '*');
    }
    return snapshot;
  });
}

/** Never fails: what the core does not tell is left empty. */
export async function exportNativeAttendanceSnapshot(): Promise<LocalBackupPayload['nativeAttendance']> {
  if (!isOfflineV2Enabled()) return null;
  const projection = await attendanceCoreModule.getUiProjection().catch(() => null);
  const outbox = await attendanceCoreModule.listUnresolvedAttendanceOutbox(MOST_NATIVE_ROWS).catch(() => null);
  return { projection: isRecord(projection) ? projection : {}, outbox: Array.isArray(outbox) ? outbox : [] };
}

/** A pointer outlives its visit for a while, and an import refuses the whole file for one that leads nowhere. */
function withoutStalePointers(stored: LocalBackupPayload['asyncStorage'], offlineV2: OfflineV2Snapshot) {
  const kept = { ...stored };
  for (const key of POINTER_KEYS) {
    if (!attempt(() => findPointedVisits({ asyncStorage: { [key]: stored[key] ?? null }, offlineV2 })))
      kept[key] = null;
  }
  return kept;
}

export async function buildPayload({ strictOfflineV2 = false } = {}): Promise<LocalBackupPayload> {
  const asyncStorage: LocalBackupPayload['asyncStorage'] = {};
  for (const key of CAPTURED_KEYS) asyncStorage[key] = await keyValue.getItem(key);
  const degradedReasons: string[] = [];
  const offlineV2 = await exportOfflineV2Snapshot().catch((error) => {
    if (strictOfflineV2) throw error;
    degradedReasons.push('offline_v2_snapshot_unavailable');
    return null;
  });
  const createdAt = phoneTime.now();
  return {
    version: 2,
    createdAt,
    asyncStorage: offlineV2 ? withoutStalePointers(asyncStorage, offlineV2) : asyncStorage,
    offlineV2,
    nativeAttendance: await exportNativeAttendanceSnapshot(),
    integrity: { degraded: degradedReasons.length > 0, degradedReasons },
    ...(offlineV2 && { recoveryManifest: await buildRecoveryManifest(offlineV2, createdAt) }),
  };
}
