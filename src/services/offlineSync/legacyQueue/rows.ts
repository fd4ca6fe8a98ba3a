import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { ensureOperationId, isValidOperationId } from '@/services/foundation/reliability/operationId';
import { attempt } from '@/utils/attempt';
import { finiteOrNull, isRecord, numberOrNull, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { isSyncProtectedTable } from '@/utils/syncConstants';

/** Some rows of earlier versions name their company and session beside the payload. */
type OwnerBesidePayload = { companyId?: unknown; sessionGeneration?: unknown };

/** An empty record for a payload that cannot be read. */
export function parseSyncQueueItemData({ data }: { data: unknown }): PlainRecord {
  const payload: unknown = typeof data === 'string' ? attempt(() => JSON.parse(data)) : data;
  return isRecord(payload) ? payload : {};
}

export function getSyncQueueItemWorkerId(item: SyncQueueItem): string | null {
  const payload = parseSyncQueueItemData(item);
  return trimmedOrNull(payload.worker_id) ?? trimmedOrNull(payload.workerId);
}

export function getSyncQueueItemCompanyId(item: SyncQueueItem & OwnerBesidePayload): string | null {
  const payload = parseSyncQueueItemData(item);
  return trimmedOrNull(payload.company_id) ?? trimmedOrNull(payload.companyId) ?? trimmedOrNull(item.companyId);
}

export function getSyncQueueItemSessionGeneration(item: SyncQueueItem & OwnerBesidePayload): number | null {
  const payload = parseSyncQueueItemData(item);
  const generations = [payload.session_generation, payload.sessionGeneration, item.sessionGeneration];
  const known = generations.map(numberOrNull).find((generation) => generation !== null);
  return known === undefined ? null : Math.trunc(known!);
}

/** Of a table whose rows are never given up: attendance, daily logs and safety. */
export function isCriticalRow({ table_name }: { table_name: unknown }): boolean {
  return typeof table_name === 'string' && isSyncProtectedTable(table_name);
}

export function getOldestSyncQueueCreatedAt(
  items: readonly (SyncQueueItem & { createdAt?: unknown })[],
): number | null {
  const times = items
    .map(({ created_at, createdAt }) => finiteOrNull(created_at ?? createdAt) ?? 0)
    .filter((time) => time > 0);
  return times.length > 0 ? Math.min(...times) : null;
}

export function getOperationTypeForQueueItem(
  operation: string,
  tableName: string,
): 'checkin' | 'checkout' | 'sync_push' {
  if (tableName === 'time_entries' && operation === 'create') return 'checkin';
  if (tableName === 'time_entries' && operation === 'update') return 'checkout';
  return 'sync_push';
}

/** A copy of the payload that names its operation, so that the server recognises it when it comes again. */
export function attachOperationMetadata(
  operation: string,
  tableName: string,
  { operationId, ...payload }: PlainRecord,
): PlainRecord & { operation_id: string } {
  const known = [payload.operation_id, operationId].find(isValidOperationId);
  return { ...payload, operation_id: ensureOperationId(known, getOperationTypeForQueueItem(operation, tableName)) };
}

export function getSyncQueueItemSignature(item: SyncQueueItem): string {
  const payload = parseSyncQueueItemData(item);
  const operationId = [payload.operation_id, payload.operationId].find((id) => trimmedOrNull(id) !== null);
  return operationId === undefined ? `legacy:${describe(item)}` : `op:${operationId}`;
}

/** A check-out carries the operation id of its check-in, so that the signature alone would take one for the other. */
export function identityOf(item: SyncQueueItem): string {
  return `${getSyncQueueItemSignature(item)} ${describe(item)}`;
}

function describe({ operation, table_name, record_id }: SyncQueueItem): string {
  const text = (value: unknown, otherwise: string) => (typeof value === 'string' ? value : otherwise);
  return [text(operation, 'create'), text(table_name, 'unknown_table'), text(record_id, 'unknown_record')].join(':');
}
