import type { OutboxRowV2 } from '@/database/offlineV2';
import { getSessionVersionGateMessage, useAuthStore } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { phoneTime } from '@/utils/time';
import { listKioskBacklog } from '../kioskCustody';
import type { OfflineSyncService } from '../offlineSyncService';
import type { HeldRow } from '../replayOrder';
import { logRuntimeEvent, safeMessageOf } from '../reporting';
import { sendInBatches } from './batchPhase';
import { type Drain, mayGoOn, type OfflineV2DrainResult } from './drain';
import { getOfflineV2RetryDelayMs } from './failureRoutes';
import { withoutKnownArrivals } from './recoveredArrivals';
import { settleAccepted, settleFailure } from './settlement';
import { followsUnsentVisit, listRowsToWaitFor, withOverdueRow } from './visitOrder';

export { getOfflineV2RetryDelayMs };

export interface OfflineV2DrainOptions {
  /** The worker asked for it, or the background task: also tries what waits for a valid session. */
  forceReplay?: boolean;
}

const MAX_ROWS = 25;
const MAX_REPAIRED_ROWS = 100;
const DEPENDENCY_HOLD_MS = 30 * 60_000;

/** Sends what the signed-in worker's attendance ledger holds for the server, and notes on each row what became of it. */
export async function pushOfflineV2Outbox(
  engine: OfflineSyncService,
  options: OfflineV2DrainOptions = {},
): Promise<OfflineV2DrainResult> {
  const result: OfflineV2DrainResult = { pushed: 0, errors: [], checkoutObserved: false };
  const store = engine.offlineV2Store;
  if (!store) return result;

  const { upgradeRequired, minimumVersion, upgradeMessage } = useAuthStore.getState();
  if (upgradeRequired) {
    result.errors.push(getSessionVersionGateMessage({ upgradeRequired, minimumVersion, message: upgradeMessage }));
    return result;
  }
  const session = captureSession();
  const { companyId, workerId } = session;
  if (!companyId || !workerId) {
    result.errors.push('OfflineV2 company and worker scope are required for replay');
    return result;
  }

  const isForced = options.forceReplay === true;
  const drain: Drain = { store, session, companyId, workerId, kioskOnly: false, result, unsent: new Set() };
  await sendRows(engine, drain, isForced);
  await sendKioskRows(engine, drain, isForced);
  return result;
}

/** Worker by worker, so that one whom the backend refuses keeps nobody else waiting. */
async function sendKioskRows(engine: OfflineSyncService, own: Drain, isForced: boolean): Promise<void> {
  const { errors } = own.result;
  // Its own, as a check-out at the kiosk is none of the signed-in worker's.
  const result: OfflineV2DrainResult = { pushed: 0, errors, checkoutObserved: false };
  const backlog = await listKioskBacklog(engine).catch((error) => {
    errors.push(`OfflineV2 list error: ${safeMessageOf(error)}`);
    return [];
  });
  for (const { workerId } of backlog) {
    const drain: Drain = { ...own, workerId, kioskOnly: true, result, unsent: new Set() };
    if (!mayGoOn(engine, drain) || !(await sendRows(engine, drain, isForced))) break;
  }
  own.result.pushed += result.pushed;
}

/** False when it broke off. */
async function sendRows(engine: OfflineSyncService, drain: Drain, isForced: boolean): Promise<boolean> {
  let rows: OutboxRowV2[];
  try {
    rows = withOverdueRow(drain, await listRowsToSend(engine, drain, isForced));
  } catch (error) {
    drain.result.errors.push(`OfflineV2 list error: ${safeMessageOf(error)}`);
    return false;
  }
  const sentInBatch = drain.kioskOnly ? new Set() : await sendInBatches(engine, drain, rows);
  const alone = rows.filter(({ outboxId }) => !sentInBatch.has(outboxId));
  for (const item of alone) {
    if (followsUnsentVisit(drain.unsent, item)) continue;
    if (!mayGoOn(engine, drain) || !(await sendAlone(engine, drain, item))) return false;
  }
  return true;
}

async function listRowsToSend(engine: OfflineSyncService, drain: Drain, isForced: boolean): Promise<OutboxRowV2[]> {
  const { store, session, companyId, workerId, kioskOnly, result } = drain;
  const needsReLogin = useAuthStore.getState().needsReLogin === true;
  const includeBlockedAuth = session.token() !== null && (isForced || !needsReLogin);
  const listedAt = phoneTime.now();
  await repairRows(drain);

  drain.unsent = new Set(await listRowsToWaitFor(drain, listedAt));
  const listed = await store.listReadyOutboxForWorker(companyId, workerId, MAX_ROWS, listedAt, {
    includeBlockedAuth,
    kioskOnly,
  });
  const ready = await withoutKnownArrivals(drain, listed);
  const held: HeldRow[] = [];
  const ordered = engine.orderOfflineV2OutboxForReplay(ready, held);
  for (const { item, reason } of held) {
    const { outboxId, operationId, entryId } = item;
    await store.markOutboxRetry({
      outboxId,
      operationId,
      entryId,
      errorCode: reason,
      errorMessage: `Attendance replay held: ${reason}`,
      nextRetryAt: phoneTime.now() + DEPENDENCY_HOLD_MS,
    });
    result.errors.push(`OfflineV2 dependency blocked ${outboxId}: ${reason}`);
  }
  result.checkoutObserved = ordered.some(({ eventType }) => eventType === 'checkout_update');

  if (isForced) {
    const now = phoneTime.now();
    return ordered.filter((item) => !shouldDeferRateLimitedOfflineV2Replay(item, now));
  }
  if (!needsReLogin) return ordered;
  for (const { outboxId, operationId, entryId } of ordered) {
    await store.markOutboxBlockedAuth({ outboxId, operationId, entryId, errorMessage: 'local_auth_requires_relogin' });
  }
  return [];
}

async function repairRows({ store, companyId, workerId, result }: Drain): Promise<void> {
  const repairs = [
    // Rows that a killed process had in its hands would otherwise keep all later ones waiting until the next start.
    ['interrupted replay', () => store.replayInterruptedOperations(MAX_REPAIRED_ROWS, { companyId, workerId })],
    ['project identity repair', () => store.repairWorksiteRuntimeProjectIdentity(MAX_REPAIRED_ROWS)],
    ['scope backfill', () => store.backfillOutboxScopeFromPayload(MAX_REPAIRED_ROWS)],
  ] as const;
  for (const [name, repair] of repairs) {
    try {
      await repair();
    } catch (error) {
      result.errors.push(`OfflineV2 ${name} skipped: ${safeMessageOf(error)}`);
    }
  }
}

export function shouldDeferRateLimitedOfflineV2Replay(
  { state, nextRetryAt }: Pick<OutboxRowV2, 'state' | 'nextRetryAt'>,
  now: number = phoneTime.now(),
): boolean {
  return state === 'retrying' && Number.isFinite(nextRetryAt) && nextRetryAt! > now;
}

/** False when the session has ended, and the rows after this one must wait too. */
async function sendAlone(engine: OfflineSyncService, drain: Drain, item: OutboxRowV2): Promise<boolean> {
  const { store } = drain;
  const { outboxId, operationId, entryId } = item;
  drain.unsent.delete(item);
  await engine.saveOfflineV2Checkpoint(item);
  try {
    const { claimed } = await store.markOutboxProcessing(outboxId, operationId, entryId);
    if (!claimed) {
      drain.unsent.add(item);
      await logRuntimeEvent({ event: 'offline_v2_processing_claim_lost', outboxId, operationId });
      return true;
    }
    await settleAccepted(drain, item, await engine.pushOfflineV2Item(item, { isKioskRow: drain.kioskOnly }));
    return true;
  } catch (error) {
    const workerId = item.workerId.trim();
    if (workerId) engine.offlineV2AttendancePushFailedWorkerIds.add(workerId);
    return await settleFailure(engine, drain, item, error);
  } finally {
    await logRuntimeEvent({ event: 'retry_executed', outboxId, operationId });
    await engine.clearOfflineV2Checkpoint(outboxId);
  }
}
