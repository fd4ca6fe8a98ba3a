import { type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { isSyncProtectedTable } from '@/utils/syncConstants';
import type { OfflineSyncService } from '../../offlineSyncService';
import { offlineSyncPartner } from '../../partners';
import { recount } from '../../pendingCounts';
import { reportFailure } from '../../reporting';
import { attachOperationMetadata } from '../rows';

/** Deep enough to be told about; nothing is ever dropped for it. */
const SYNC_QUEUE_MAX_SIZE = 1000;

/** Attendance that is only held in memory would be lost with the process: better to say so at once. */
export async function refuseWhileReadOnly(engine: OfflineSyncService, tableName: string): Promise<void> {
  if (!isSyncProtectedTable(tableName) || !offlineSyncPartner('offlineDb').getReadOnlyMode()) return;
  const message = `Stocarea locală este în mod protejat. Nu pot salva ${tableName} pentru sincronizare.`;
  engine.status.lastError = message;
  await recount(engine);
  throw new Error(message);
}

/** Only attendance always names its worker; the rest would be sent as the work of whoever signs in next. */
function withWorker(engine: OfflineSyncService, tableName: string, record: PlainRecord): PlainRecord {
  const named = trimmedOrNull(record.worker_id) ?? trimmedOrNull(record.workerId);
  const workerId = named === null && tableName !== 'time_entries' ? engine.getAuthenticatedWorkerId() : null;
  return workerId === null ? record : { ...record, worker_id: workerId };
}

export async function queueChange(
  engine: OfflineSyncService,
  operation: string,
  tableName: string,
  recordId: string,
  record: PlainRecord,
): Promise<void> {
  await refuseWhileReadOnly(engine, tableName);
  const payload = attachOperationMetadata(operation, tableName, withWorker(engine, tableName, record));
  await offlineSyncPartner('offlineDb').queueSyncOperation(operation, tableName, recordId, payload);
  await engine.enforceQueueLimit();
  await recount(engine);
  if (!engine.status.isOnline) return;
  if (engine.status.isSyncing) return engine.sendLateAttendance?.();
  const { operation_id: operationId } = payload;
  (async () => engine.sync())().catch((error) =>
    reportFailure(error, 'queue_change_sync', { tableName, operation, operationId }),
  );
}

export async function enforceQueueLimit(): Promise<void> {
  const depth = (await offlineSyncPartner('offlineDb').getSyncQueueDebug()).length;
  if (depth <= SYNC_QUEUE_MAX_SIZE) return;
  console.warn(
    `[OfflineSyncService] HIGH-018: Queue depth ${depth} exceeds warning threshold ${SYNC_QUEUE_MAX_SIZE}; preserving every unconfirmed row`,
  );
}
