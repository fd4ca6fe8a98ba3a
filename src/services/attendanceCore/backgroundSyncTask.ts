import { redactSecretsInString } from '@/config/redaction';
import type {
  MaterializationOptions,
  NativeMaterializationResult,
  SyncOptions,
  SyncResult,
  SyncStatus,
} from '@/services/offlineSync/offlineSyncService';
import { errorText } from '@/utils/errorText';
import { answerWithin } from '@/utils/timeLimit';
import { attendanceCoreModule } from './module';
import { attendanceCorePartner } from './partners';

/** The name under which the native core starts the task. */
export const ATTENDANCE_CORE_SYNC_HEADLESS_TASK = 'AttendanceCoreSyncTask';

const MAX_NATIVE_ROWS = 25;
const AGENT_WAKE_LIMIT_MS = 10_000;
const MEDIA_LIMIT_MS = 20_000;
const FOLLOW_UP_LIMIT_MS = 5000;

type PendingWork = Partial<Pick<SyncStatus, 'criticalPendingCount' | 'retryableCriticalPendingCount'>>;

interface SyncEngine {
  initialize(options: { leavesFirstPass: true }): Promise<unknown>;
  getStatus(): Pick<SyncStatus, 'isOnline'> & PendingWork;
  materializeAttendanceCoreOutboxToLocal(
    limit: number,
    options: Partial<MaterializationOptions>,
  ): Promise<NativeMaterializationResult>;
  sync(options: SyncOptions): Promise<Pick<SyncResult, 'success' | 'errors'>>;
  waitForRunningPass?(): Promise<void>;
  isUpToDate?(): Promise<boolean>;
  refreshNetworkStatus?(): Promise<boolean>;
  refreshPendingStatus?(): Promise<PendingWork>;
}

/** Why the core has to start another run. */
interface Obstacle {
  message: string | null;
}

const running = new Set<Promise<void>>();

/**
 * Brings what the native core has decided to the server while no screen is open, and tells the core whether anything
 * critical is left. Rejects when the run broke off.
 */
export async function runAttendanceCoreSyncHeadlessTask(input?: { workId?: unknown } | null): Promise<void> {
  const run = deliverInBackground(input);
  running.add(run);
  await run.finally(() => running.delete(run));
}

export async function backgroundSyncEnded(): Promise<void> {
  while (running.size > 0) await Promise.allSettled(running);
}

async function deliverInBackground(input?: { workId?: unknown } | null): Promise<void> {
  const workId = typeof input?.workId === 'string' ? input.workId : '';
  try {
    const engine = await startSyncEngine();
    await reconcileMobileAgentFromPeriodicWake().catch(() => undefined);
    const obstacle = await deliver(engine);
    await followUp().catch(() => undefined);
    if (obstacle) await report(workId, obstacle);
    else await reportPendingWork(workId, engine);
    await letMediaFollow().catch(() => undefined);
  } catch (error) {
    const message = redactSecretsInString(errorText(error));
    await report(workId, { message }).catch(() => undefined);
    console.error('[AttendanceCore] Headless sync failed:', message);
    throw error;
  }
}

/** Loaded only now: the task is registered before anything else of the application is there. */
async function startSyncEngine(): Promise<SyncEngine> {
  const { offlineSyncService } =
    require('@/services/offlineSync/offlineSyncService') as typeof import('@/services/offlineSync/offlineSyncService');
  const engine: SyncEngine = offlineSyncService;
  await engine.initialize({ leavesFirstPass: true });
  return engine;
}

/** The wake goes on beside the run when it is slow: an upload on a weak link must not hold back hours. */
async function reconcileMobileAgentFromPeriodicWake(): Promise<void> {
  await answerWithin(attendanceCorePartner('handleMobileAgentRelease1Wake')(), AGENT_WAKE_LIMIT_MS);
}

/** What follows from a visit that this very run has brought, or from hours that it has just heard of. */
async function followUp(): Promise<void> {
  await answerWithin(attendanceCorePartner('followUpInBackground')(), FOLLOW_UP_LIMIT_MS);
}

/** The end of a sync begins the uploads, and the end of this task may be the end of the process. */
export async function letMediaFollow(): Promise<void> {
  await answerWithin(attendanceCorePartner('finishMobileAgentRelease1Media')(), MEDIA_LIMIT_MS);
}

/** Null when nothing stood in the way; whether everything was delivered, only the pending work tells. */
async function deliver(engine: SyncEngine): Promise<Obstacle | null> {
  const { isOnline: wasOnline } = engine.getStatus();
  const native = await engine.materializeAttendanceCoreOutboxToLocal(MAX_NATIVE_ROWS, {
    attemptPhase: 'background_sync',
    claimOwner: 'sync_materialization',
    deferToStartupRecovery: true,
  });
  const { deferred, deferredReason } = native;
  const nativeObstacle = deferred ? null : findNativeObstacle(native);
  const hasCommitted = native.pushed > 0 || native.rowResults.some(({ pushed }) => pushed);
  if (!((await engine.refreshNetworkStatus?.()) ?? wasOnline)) {
    if (deferred) return { message: deferredReason };
    return nativeObstacle ?? (hasCommitted ? { message: 'offline_after_native_materialization' } : null);
  }

  // The phone may end this process as soon as the task is over, and with it the sync that the engine's start began.
  await engine.waitForRunningPass?.();
  // With the application open, its own pass has often ended a moment ago.
  if (!deferred && !nativeObstacle && !hasCommitted && (await engine.isUpToDate?.())) return null;
  const sync = await engine.sync({ forceReplay: true, continueOnNativeMaterializationDeferred: deferred });
  // The visits that are in the ledger already did not wait for the row that is not.
  if (nativeObstacle || sync.success) return nativeObstacle;
  const message = sync.errors[0] || deferredReason || 'background_sync_failed';
  // The sync that is under way may have begun before these rows were there.
  const isLeftToOther = message.toLowerCase().includes('sync already in progress') && !hasCommitted && !deferred;
  return isLeftToOther ? null : { message };
}

function findNativeObstacle({ errors, rowResults }: NativeMaterializationResult): Obstacle | null {
  if (errors.length > 0) return { message: errors[0] || 'native_materialization_failed' };
  const refused = rowResults.find((row) => !row.pushed && (row.errorCode || row.errorMessage));
  return refused ? { message: refused.errorCode || refused.errorMessage } : null;
}

async function reportPendingWork(workId: string, engine: SyncEngine): Promise<void> {
  if (!workId) return;
  try {
    const pending = (await engine.refreshPendingStatus?.()) ?? engine.getStatus();
    const count = Number(pending.retryableCriticalPendingCount ?? pending.criticalPendingCount);
    await report(workId, count > 0 ? { message: 'critical_attendance_backlog_remaining' } : null);
  } catch {
    await report(workId, { message: 'attendance_delivery_status_unavailable' });
  }
}

/** A run without a name is nobody's to answer for. */
async function report(workId: string, obstacle: Obstacle | null): Promise<void> {
  if (!workId) return;
  const status = obstacle ? 'retry' : 'success';
  await attendanceCoreModule.completeBackgroundSyncRun({ workId, status, errorMessage: obstacle?.message ?? null });
}
