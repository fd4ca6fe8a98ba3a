import { isUnfinished } from '@/database/asyncStorageDb/states';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import { saysOffline } from '@/services/foundation/phoneOnline';
import type { CompleteSessionOwner } from '@/store/authStore';
import { captureSession, isSameSignIn, maySend, type SignIn } from '@/store/signedIn';
import { isCriticalRow } from './legacyQueue/rows';
import { leavesWith } from './nativeRoad/rowSettlement';
import { readNetworkState } from './network';
import type { OfflineSyncService } from './offlineSyncService';
import { MAX_RETRIES } from './outboxDrain/failureRoutes';
import { offlineSyncPartner } from './partners';
import { readableLedger } from './readableLedger';

const NATIVE_ROWS = 25;

type MediaUploadScope = CompleteSessionOwner & SignIn;

/** Whether the worker's next photo or recording may be sent now: attendance goes first. Never rejects. */
export async function prepareForMediaUpload(engine: OfflineSyncService, scope: MediaUploadScope): Promise<boolean> {
  try {
    if (!isReadyFor(engine, scope)) return false;
    engine.status.isOnline = !saysOffline(await readNetworkState());
    if (!canSend(engine, scope)) return false;
    if (await engine.hasAttendanceWorkBeforeMedia(scope)) {
      if (!isReadyFor(engine, scope)) return false;
      await engine.sync();
      if (!canSend(engine, scope) || (await engine.hasAttendanceWorkBeforeMedia(scope))) return false;
    }
    return !(await waitsForRetry(engine, scope)) && canSend(engine, scope);
  } catch {
    return false;
  }
}

function canSend(engine: OfflineSyncService, scope: MediaUploadScope): boolean {
  return engine.status.isOnline && isReadyFor(engine, scope);
}

/** The engine rests, and the media is the signed-in worker's. */
function isReadyFor(engine: OfflineSyncService, scope: MediaUploadScope): boolean {
  return (
    engine.initialized &&
    !engine.status.isSyncing &&
    !engine.timeEntryMutex.isLocked &&
    engine.nativeAttendanceMaterializationPending === 0 &&
    maySend(scope) &&
    isSameSignIn(scope, captureSession())
  );
}

/** Fails when a place where attendance waits cannot be read. */
export async function hasAttendanceWorkBeforeMedia(
  engine: OfflineSyncService,
  owner: CompleteSessionOwner,
): Promise<boolean> {
  return (
    (await hasNativeWork(engine, owner)) || (await hasLedgerWork(engine, owner)) || (await hasLegacyWork(engine, owner))
  );
}

/**
 * The core lists the rows of all workers. A colleague's wait until he is back, and no photo of another may wait with
 * them; but those of the kiosk leave with the manager who is signed in.
 */
async function hasNativeWork(engine: OfflineSyncService, { workerId }: CompleteSessionOwner): Promise<boolean> {
  if (!isAttendanceCoreNativeAvailable()) return false;
  for (let asked = NATIVE_ROWS; ; asked *= 2) {
    const rows: unknown = await attendanceCoreModule.listPendingAttendanceOutbox(asked);
    if (!Array.isArray(rows)) throw new Error('native_outbox_read_invalid');
    for (const row of rows) {
      if (await leavesWith(engine, workerId, row, rows)) return true;
    }
    if (rows.length < asked) return false;
  }
}

async function hasLedgerWork(
  engine: OfflineSyncService,
  { companyId, workerId }: CompleteSessionOwner,
): Promise<boolean> {
  const store = readableLedger(engine);
  if (!store) return false;
  const { processing } = await store.getOutboxCountsForWorker(companyId, workerId);
  if (!Number.isFinite(processing)) throw new Error('offline_v2_counts_invalid');
  if (processing > 0) return true;
  const ready = await store.listReadyOutboxForWorker(companyId, workerId, 1, undefined, { includeBlockedAuth: true });
  if (!Array.isArray(ready)) throw new Error('offline_v2_read_invalid');
  return ready.length > 0;
}

/**
 * No pass is run for such a row: it would send nothing, and its end would ask here again. One that has become a matter
 * for people may wait for ever, and must not keep the worker from telling the office.
 */
async function waitsForRetry(
  engine: OfflineSyncService,
  { companyId, workerId }: CompleteSessionOwner,
): Promise<boolean> {
  const waiting = (await engine.offlineV2Store?.listWaitingOutboxForWorker(companyId, workerId)) ?? [];
  return waiting.some(({ retryCount }) => retryCount < MAX_RETRIES);
}

async function hasLegacyWork(
  engine: OfflineSyncService,
  { companyId, workerId }: CompleteSessionOwner,
): Promise<boolean> {
  const queue = await offlineSyncPartner('offlineDb').getSyncQueueDebug();
  const { replayableItems } = engine.partitionSyncQueueItemsByWorker(queue, workerId, companyId);
  return replayableItems.some((item) => isCriticalRow(item) && isUnfinished(item));
}
