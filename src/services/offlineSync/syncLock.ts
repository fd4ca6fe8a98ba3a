import { isWaitOver, phoneTime } from '@/utils/time';
import type { OfflineSyncService } from './offlineSyncService';

export const SYNC_LOCK_TIMEOUT_MS = 120_000;

/** Takes the lock for one pass, or answers null while another pass holds it. The answer is what releases it. */
export function takeSyncLock(engine: OfflineSyncService): number | null {
  if (engine.status.isSyncing) return null;
  const now = phoneTime.now();
  engine.status.isSyncing = true;
  engine.syncStartedAt = now;
  engine.syncDeadlineAt = now + SYNC_LOCK_TIMEOUT_MS;
  engine.syncPassNumber += 1;
  return engine.syncPassNumber;
}

/** A pass that lost the lock as stale, or to a restart of the engine, must not release the lock of a later one. */
export function releaseSyncLock(engine: OfflineSyncService, pass: number): void {
  if (pass === engine.syncPassNumber) clearSyncLock(engine);
}

export function isSyncLockStale(engine: OfflineSyncService, now: number = phoneTime.now()): boolean {
  if (!engine.status.isSyncing) return false;
  if (engine.syncDeadlineAt !== null && now > engine.syncDeadlineAt) return true;
  return (
    engine.syncStartedAt !== null &&
    isWaitOver({ since: engine.syncStartedAt, lengthMs: SYNC_LOCK_TIMEOUT_MS + 1 }, now)
  );
}

export function resetStaleSyncLock(engine: OfflineSyncService, _reason: string): void {
  if (engine.status.isSyncing) clearSyncLock(engine);
}

export function clearSyncLock(engine: OfflineSyncService): void {
  engine.status.isSyncing = false;
  engine.syncStartedAt = null;
  engine.syncDeadlineAt = null;
}
