/*
 * Turns one queue row into a server call and reports the stages as telemetry. pushSingleItem
 * parses the row's JSON into a payload, picks a sender by table and operation, awaits it and
 * answers with true, false or a rejection. One ItemPush, built at the start, carries engine, row,
 * session and payload to the sender and to the telemetry alike. Marking a row as sent is left to
 * the caller.
 */
import type { SyncQueueItem } from '@/database/asyncStorageDb';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { captureSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { inferSyncTelemetryErrorCode } from '../errors';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import { safeMessageOf } from '../reporting';
import { callServer } from '../serverCall';
import { failWith, type ItemPush } from './pushContext';
import { attachOperationMetadata, getOperationTypeForQueueItem } from './rows';
import { normalizeTimeEntryData } from './timeEntryPayload';
import { pushCheckIn, pushCheckOut } from './withoutCore/attendancePush';

export interface SyncItemTelemetry {
  operationId: string;
  operationType: string;
  stage: string;
  outcome: 'info' | 'success' | 'failure';
  errorCode?: string;
  projectId?: string;
  metadata: PlainRecord;
}

const NATIVE_RECEIPT_REQUIRED = 'legacy_queue_requires_native_receipt';

/**
 * Sends one row. Answers false for a row that no version of this application can send: the caller must not take it for
 * sent. Rejects with whatever kept the row here.
 */
export async function pushSingleItem(
  engine: OfflineSyncService,
  item: SyncQueueItem,
  session = captureSession(),
): Promise<boolean> {
  // This stands before the try because every stage reads the payload. A row with corrupted data
  // therefore rejects without any telemetry from here, after readPayload has marked it as failed.
  const push: ItemPush = { engine, item, session, payload: await readPayload(item) };
  emitStage(push, 'sync_item_attempt', 'info', { retries: item.retries });
  try {
    const send = findRoad(push);
    if (!send) {
      emitStage(push, 'sync_item_unsupported', 'info');
      return false;
    }
    await send(push);
    emitStage(push, 'sync_item_success', 'success');
    return true;
  } catch (failure) {
    const errorCode = inferSyncTelemetryErrorCode(failure);
    emitStage(push, 'sync_item_failed', 'failure', { message: safeMessageOf(failure) }, errorCode);
    // The failure is passed on unchanged, since the caller decides by its class and meaning what
    // becomes of the row.
    throw failure;
  }
}

async function readPayload(item: SyncQueueItem): Promise<ItemPush['payload']> {
  const data: unknown = attempt(() => JSON.parse(item.data));
  // Valid JSON isn't enough: a row that holds just the number 5 is turned away like one that can't
  // be parsed.
  if (!isRecord(data)) {
    await offlineSyncPartner('offlineDb').markSyncItemFailed(item.id, 'JSON parse error - corrupted data');
    throw new Error('Corrupted sync item data');
  }
  const payload = item.table_name === 'time_entries' ? normalizeTimeEntryData(data) : data;
  // The metadata goes onto the payload after attendance has been normalized. Telemetry later takes
  // its operation_id from this result.
  return attachOperationMetadata(item.operation, item.table_name, payload);
}

type Road = (push: ItemPush) => Promise<void>;

/**
 * Picks the sender. No match isn't an error but undefined, which pushSingleItem turns into false:
 * a daily_logs update ends there, and so does a time_entries update without check_out.
 */
function findRoad({ engine, item, payload }: ItemPush): Road | undefined {
  const change = `${item.table_name}:${item.operation}`;
  // This check must stay first. While the native core has authority, it catches every attendance
  // row, including operations that have no sender below.
  if (item.table_name === 'time_entries' && engine.isAttendanceCoreNativeAuthorityActive()) return refuseForNativeCore;
  if (change === 'time_entries:create') return pushCheckIn;
  if (change === 'time_entries:update' && payload.check_out) return pushCheckOut;
  return change === 'daily_logs:create' ? pushDailyLog : undefined;
}

/** The native core and its receipts carry attendance on this phone: the same visit must not go a second way. */
async function refuseForNativeCore(push: ItemPush): Promise<void> {
  emitStage(push, 'legacy_queue_blocked', 'failure', {}, NATIVE_RECEIPT_REQUIRED);
  await failWith(push, `SYNC_RECEIPT_PERMANENT:${NATIVE_RECEIPT_REQUIRED}`);
}

async function pushDailyLog({ session, payload }: ItemPush): Promise<void> {
  const { project_id, date, weather, temperature, notes, work_description, issues } = payload;
  await callServer(session, 'dailyLogs:create', {
    projectId: project_id,
    date,
    weather,
    temperature,
    notes,
    workDescription: work_description,
    issues,
  });
}

function emitStage(
  { engine, item, payload }: ItemPush,
  stage: string,
  outcome: SyncItemTelemetry['outcome'],
  details: PlainRecord = {},
  errorCode?: string,
): void {
  const { id: queueItemId, table_name: tableName, operation: queueOperation } = item;
  // A missing project id becomes undefined, as the field is optional. The details are spread last,
  // so a detail with the name of a row field would replace it.
  engine.emitSyncItemTelemetry({
    operationId: payload.operation_id,
    operationType: getOperationTypeForQueueItem(queueOperation, tableName),
    stage,
    outcome,
    errorCode,
    projectId: trimmedOrNull(payload.project_id) ?? undefined,
    metadata: { queueItemId, tableName, queueOperation, ...details },
  });
}

/** Nobody waits for it. */
export function emitSyncItemTelemetry(engine: OfflineSyncService, event: SyncItemTelemetry): void {
  const { workerId, companyId } = engine.resolveCriticalTelemetryContext();
  // A rejected capture is swallowed here, so lost telemetry can't make a sent row look failed.
  // Worker and company come after the event's own fields and win over them.
  criticalOperationTelemetryService
    .captureEvent({ ...event, mutation: 'offlineSync.pushSingleItem', workerId, companyId })
    .catch(() => undefined);
}
