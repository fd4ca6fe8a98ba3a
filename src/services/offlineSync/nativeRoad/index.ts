import type { NativeAttendanceOutboxRow } from '#platform/attendanceCore';
import { redactSecretsInString } from '@/config/redaction';
import { attendanceFirst } from '@/database/attendanceFirst';
import type { EntryLinkageResolution } from '@/database/offlineV2';
import type { CanonicalLinkageHint } from '@/services/attendanceCore/checkoutCompletion';
import { attendanceCoreModule, isAttendanceCoreNativeAvailable } from '@/services/attendanceCore/module';
import type { NativeAttendancePayload } from '@/services/attendanceCore/payloads';
import { errorText } from '@/utils/errorText';
import { recordsOf, trimmedOrNull } from '@/utils/plainData';
import type { OfflineSyncService } from '../offlineSyncService';
import { areCountsCurrent } from '../pendingCounts';
import { logRuntimeEvent } from '../reporting';
import { isForeign, materializeRow, openLedger, workerOf } from './rowSettlement';

export interface MaterializationOptions {
  /** "background_sync", "generic_early" or "startup_canonical": when in the life of the application this happens. */
  attemptPhase: string;
  /** Names the caller, to the native core and to the ledger. */
  claimOwner: string;
  /** The local visit that a native check-out should close. */
  canonicalLinkageHint: CanonicalLinkageHint | null;
  /** Leaves the work to a convergence run of the start, while there is one. */
  deferToStartupRecovery: boolean;
  workerId: string | null;
}

export interface NativeMaterializationRowResult {
  outboxId: string;
  operationId: string;
  action: NativeAttendancePayload['action'];
  attemptPhase: string;
  /** The ledger holds what the row says, since now or since earlier. */
  pushed: boolean;
  claimKey: string | null;
  claimStateBefore: string | null;
  claimStateAfter: string | null;
  linkageStatus: EntryLinkageResolution['status'] | null;
  canonicalHintUsed: boolean;
  classification: string | null;
  errorCode: string | null;
  errorMessage: string | null;
  entryId: string | null;
  sessionId: string | null;
}

export interface NativeMaterializationResult {
  pushed: number;
  errors: string[];
  /** The pass ended before it claimed anything. */
  deferred: boolean;
  deferredReason: string | null;
  rowResults: NativeMaterializationRowResult[];
}

const MAX_ROWS = 25;

type Result = NativeMaterializationResult;

/** Brings what the native core has recorded into the ledger, and the counts of the status up to date. */
export async function materializeAttendanceCoreOutboxToLocal(
  engine: OfflineSyncService,
  limit = MAX_ROWS,
  options: Partial<MaterializationOptions> = {},
): Promise<Result> {
  const result = await engine.pushAttendanceCoreOutbox(limit, options);
  const hasFoundNothing = result.rowResults.length === 0 && result.errors.length === 0;
  if (!result.deferred) {
    try {
      // The screens' watch over the core comes by every few seconds.
      if (hasFoundNothing && (await areCountsCurrent(engine))) return result;
      // The next look at the core waits for them, and there may be his departure.
      await attendanceFirst(engine.updatePendingCounts());
      engine.notifyListeners();
    } catch {
      // The attendance is recorded; the counts follow with the next change.
    }
  }
  return result;
}

export function pushAttendanceCoreOutbox(
  engine: OfflineSyncService,
  limit = MAX_ROWS,
  options: Partial<MaterializationOptions> = {},
): Promise<Result> {
  return engine.runNativeAttendanceMaterializationExclusive(() =>
    pushAttendanceCoreOutboxLocked(engine, limit, options),
  );
}

export async function runNativeAttendanceMaterializationExclusive<T>(
  engine: OfflineSyncService,
  task: () => Promise<T>,
): Promise<T> {
  engine.nativeAttendanceMaterializationPending += 1;
  try {
    return await attendanceFirst(engine.nativeAttendanceMaterializationChain(task));
  } finally {
    engine.nativeAttendanceMaterializationPending -= 1;
  }
}

export function normalizeMaterializationOptions(
  engine: OfflineSyncService,
  options: Partial<MaterializationOptions> = {},
): MaterializationOptions {
  const { attemptPhase = 'background_sync' } = options;
  return {
    attemptPhase,
    claimOwner: trimmedOrNull(options.claimOwner) ?? 'sync_materialization',
    canonicalLinkageHint: options.canonicalLinkageHint ?? null,
    deferToStartupRecovery: options.deferToStartupRecovery ?? attemptPhase === 'background_sync',
    workerId: trimmedOrNull(options.workerId) ?? engine.getAuthenticatedWorkerId(),
  };
}

export async function getNativeAttendanceOutboxRows(limit: number): Promise<NativeAttendanceOutboxRow[]> {
  if (!isAttendanceCoreNativeAvailable()) return [];
  try {
    return recordsOf(await attendanceCoreModule.listPendingAttendanceOutbox(limit));
  } catch (error) {
    throw new Error(`native_outbox_read_failed:${redactSecretsInString(errorText(error))}`);
  }
}

async function pushAttendanceCoreOutboxLocked(
  engine: OfflineSyncService,
  limit: number,
  given: Partial<MaterializationOptions>,
): Promise<Result> {
  const asked = engine.normalizeMaterializationOptions(given);
  const options = { ...asked, workerId: await engine.deriveStartupConvergenceWorkerId(asked.workerId) };
  const { attemptPhase, claimOwner } = options;
  const result: Result = { pushed: 0, errors: [], deferred: false, deferredReason: null, rowResults: [] };
  if (options.deferToStartupRecovery && (await deferToStartupRecovery(engine, options, result))) return result;

  let rows: NativeAttendanceOutboxRow[];
  try {
    rows = await listRowsInReach(engine, limit, options.workerId);
  } catch (error) {
    const errorMessage = errorText(error);
    result.errors.push(errorMessage);
    const event = 'native_materialization_outbox_read_failed';
    await logRuntimeEvent({ event, errorMessage, limit, attemptPhase, claimOwner });
    return result;
  }
  if (rows.length === 0) return result;

  const rowCount = rows.length;
  await logRuntimeEvent({ event: 'native_materialization_started', rowCount, limit, attemptPhase, claimOwner });
  // Somebody may have signed in while the core was asked.
  options.workerId ??= engine.getAuthenticatedWorkerId();
  const workers = new Set(rows.map(workerOf).filter((id) => id !== null));
  if (!options.workerId && workers.size > 1) {
    defer(result, 'deferred_multi_worker_native_materialization_requires_auth');
    result.errors.push('multi_worker_native_materialization_requires_auth_scope');
    const event = 'native_materialization_deferred_multi_worker_without_auth';
    await logRuntimeEvent({ event, workerCount: workers.size, attemptPhase, claimOwner });
    return result;
  }

  const ledger = await openLedger(engine);
  // A claimed row has to be answered for: without a ledger the rows are left as they are.
  if (ledger) {
    for (const row of rows) await materializeRow({ engine, ledger, options, result }, row);
  } else {
    result.errors.push('offline_v2_store_unavailable');
  }
  const { pushed, errors, deferred, deferredReason } = result;
  await logRuntimeEvent({
    event: 'native_materialization_finished',
    rowCount,
    pushed,
    errorCount: errors.length,
    deferred,
    deferredReason,
    attemptPhase,
    claimOwner,
  });
  return result;
}

function defer(result: Result, reason: string): void {
  result.deferred = true;
  result.deferredReason = reason;
}

async function deferToStartupRecovery(
  engine: OfflineSyncService,
  { workerId, attemptPhase }: MaterializationOptions,
  result: Result,
): Promise<boolean> {
  const run = await engine.getBlockingStartupConvergenceRun(workerId);
  if (!run) return false;
  defer(result, 'deferred_to_startup_recovery');
  result.errors.push('deferred_to_startup_recovery');
  const { runId: activeRunId, leaseOwner } = run;
  await logRuntimeEvent({ event: 'sync_materialization_deferred', workerId, activeRunId, leaseOwner, attemptPhase });
  return true;
}

/**
 * The core lists the rows of all workers, oldest first. Neither those of others on a shared phone nor those that had to
 * wait before may take the places of what can be recorded now.
 */
async function listRowsInReach(
  engine: OfflineSyncService,
  limit: number,
  workerId: string | null,
): Promise<NativeAttendanceOutboxRow[]> {
  for (let asked = limit; ; ) {
    const rows = await engine.getNativeAttendanceOutboxRows(asked);
    const wanted = limit + rows.filter((row) => isForeign(row, workerId) || row.state === 'retrying').length;
    if (rows.length < asked || asked >= wanted) return rows;
    asked = wanted;
  }
}
