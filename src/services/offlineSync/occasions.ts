import { crypto } from '#platform/crypto';
import { isSessionError } from '@/services/foundation/callFailure';
import { isWaitOver } from '@/utils/time';
import { sleep } from '@/utils/timeLimit';
import type { OfflineSyncService } from './offlineSyncService';
import { messageOf } from './reporting';
import { SYNC_LOCK_TIMEOUT_MS } from './syncLock';
import type { SyncResult } from './syncResult';
import { withBoundedTimeout } from './timing';

const RECONNECT_SYNC_ATTEMPT_TIMEOUT_MS = 60_000;
const RECONNECT_RETRY_BASE_DELAY_MS = 5000;
const RECONNECT_RETRY_MULTIPLIER = 3;
const RECONNECT_RETRY_MAX_DELAY_MS = 60_000;
const RECONNECT_RETRY_JITTER_MS = 2000;

/** Synchronises when the network is back, which is often too weak at first. */
export async function syncWithReconnectRetry(engine: OfflineSyncService, maxAttempts = 3): Promise<void> {
  for (let attempt = 1; ; attempt += 1) {
    const errors = await syncInTime(engine);
    const isSettled = errors.length === 0 || errors.some((error) => /timeout/i.test(error) || isSessionError(error));
    if (isSettled) return;
    if (attempt >= maxAttempts) {
      const { pendingCount, activitySamplesPending } = engine.status;
      console.warn(
        `[OfflineSyncService] Reconnect sync exhausted ${maxAttempts} retries. ${pendingCount + activitySamplesPending} items still pending.`,
      );
      return;
    }
    const delay = RECONNECT_RETRY_BASE_DELAY_MS * RECONNECT_RETRY_MULTIPLIER ** (attempt - 1);
    const jitter = Math.floor(crypto.random() * RECONNECT_RETRY_JITTER_MS);
    await sleep(Math.min(delay, RECONNECT_RETRY_MAX_DELAY_MS) + jitter);
  }
}

async function syncInTime(engine: OfflineSyncService): Promise<string[]> {
  try {
    return (await withBoundedTimeout(engine.sync(), RECONNECT_SYNC_ATTEMPT_TIMEOUT_MS, 'reconnect_sync_attempt'))
      .errors;
  } catch (error) {
    return [messageOf(error)];
  }
}

/**
 * A forced sync for whoever cannot know what the engine is doing: a sign-in, or a message that has woken the process.
 * An engine that was never started takes the phone for offline, and a sync under way may be the previous worker's.
 */
export async function startAndForceSync(engine: OfflineSyncService): Promise<SyncResult> {
  await engine.initialize({ leavesFirstPass: true });
  await engine.forceSyncInFlight;
  await engine.waitForRunningPass();
  return engine.forceSync();
}

/** Waits for the pass under way, but not for one that hangs: the next takes its place. */
export async function waitForRunningPass(engine: OfflineSyncService): Promise<void> {
  if (!engine.status.isSyncing) return;
  engine.sendLateAttendance?.();
  let stop = () => {};
  const ended = new Promise<void>((resolve) => {
    stop = engine.subscribe(({ isSyncing }) => {
      if (!isSyncing) resolve();
    });
  });
  await withBoundedTimeout(ended, SYNC_LOCK_TIMEOUT_MS, 'running_sync').catch(() => undefined);
  stop();
}

/** A pass of this worker has just brought everything through, and no attendance has come since. */
export async function isUpToDate(engine: OfflineSyncService): Promise<boolean> {
  const { upToDate, status, recounts } = engine;
  if (!upToDate?.session.isCurrent() || isWaitOver(upToDate.life)) return false;
  const { started } = recounts;
  await engine.updatePendingCounts();
  const isCounted = recounts.shown > started;
  return isCounted && status.pendingCount === 0 && status.criticalPendingCount === 0;
}
