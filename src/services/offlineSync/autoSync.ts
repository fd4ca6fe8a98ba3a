/*
 * Runs the engine's sync on a repeating timer and decides at each turn whether it is due. The
 * timer's period is the interval plus a delay computed for this phone, while a phone with nothing
 * to send lets turns pass until a longer wait is over. All state lives on the engine: the timer,
 * the base interval, whether the idle pause applies and when the last run began. Starting always
 * stops first, so an engine has one such timer at a time.
 */
import { deviceIdentityService } from '@/services/foundation/deviceIdentity';
import { attempt } from '@/utils/attempt';
import { isWaitOver, phoneTime, timers } from '@/utils/time';
import type { OfflineSyncService } from './offlineSyncService';
import { offlineSyncPartner } from './partners';
import { reportFailure } from './reporting';
import type { SyncStatus } from './status';
import { deterministicSyncJitterMs } from './syncJitter';

const FALLBACK_INTERVAL_MS = 300_000;
/** How often a phone with nothing to send synchronises. */
export const IDLE_AUTO_SYNC_INTERVAL_MS = 120_000;

/**
 * Refuses zero, negative and infinite numbers and anything that is not a number, so the callers
 * fall back instead of starting a timer without a pause.
 */
function isInterval(value: unknown): value is number {
  return Number.isFinite(value) && (value as number) > 0;
}

export function resolveDefaultAutoSyncIntervalMs(): number {
  const configured = attempt(() => offlineSyncPartner('mobileConfigService').getConfigValue('syncIntervalMs'));
  return isInterval(configured) ? configured : FALLBACK_INTERVAL_MS;
}

/** What this phone's delay is computed from, so that the phones of a firm do not all call in the same second. */
export function resolveAutoSyncHerdIdentity(engine: OfflineSyncService): string | null {
  // The device id comes first because it stays the same whoever is signed in. Without it, both
  // company and worker are needed, and a missing generation counts as 0.
  const deviceId = deviceIdentityService.getCachedDeviceId()?.trim();
  if (deviceId) return `device:${deviceId}`;
  const companyId = engine.getAuthenticatedCompanyId();
  const workerId = engine.getAuthenticatedWorkerId();
  if (!companyId || !workerId) return null;
  const generation = engine.getAuthenticatedSessionGeneration() ?? 0;
  return [`company:${companyId}`, `worker:${workerId}`, `generation:${generation}`].join('|');
}

/** Without an interval the configured one counts, and a phone with nothing to send synchronises less often. */
export function startAutoSync(engine: OfflineSyncService, ...given: [intervalMs?: number]): void {
  const base = isInterval(given[0]) ? given[0] : engine.resolveDefaultAutoSyncIntervalMs();
  const period = base + deterministicSyncJitterMs(engine.resolveAutoSyncHerdIdentity(), base);
  // Stopping clears the fields set below, so it has to come before them.
  engine.stopAutoSync();
  // Counts the arguments, not their value: even an unusable interval that is passed in turns the
  // idle pause off.
  engine.autoSyncAdaptiveEnabled = given.length === 0;
  engine.autoSyncBaseIntervalMs = base;
  engine.syncInterval = timers.setInterval(() => tick(engine), period);
}

export function stopAutoSync(engine: OfflineSyncService): void {
  timers.clearInterval(engine.syncInterval);
  engine.syncInterval = null;
  engine.autoSyncAdaptiveEnabled = false;
  engine.autoSyncBaseIntervalMs = 0;
  // Zero means that nothing has run yet, so the first turn after the next start is not held back.
  engine.lastAutoSyncRunAt = 0;
}

function tick(engine: OfflineSyncService): void {
  // Before the status is read, since a pass that hangs would otherwise block every later turn.
  if (engine.isSyncLockStale()) engine.resetStaleSyncLock('auto_sync_tick');
  const { isOnline, isSyncing } = engine.status;
  // The question of whether a run is due comes last because a yes is recorded as a run. Asked
  // while offline, it would use up the turn.
  if (!isOnline || isSyncing || !engine.shouldRunAutoSyncTick()) return;
  engine.sync().catch((error) => reportFailure(error, 'auto_sync'));
}

/** Answering true counts as a run. */
export function shouldRunAutoSyncTick(engine: OfflineSyncService, now: number = phoneTime.now()): boolean {
  const { lastAutoSyncRunAt } = engine;
  const lengthMs = engine.resolveAdaptiveAutoSyncIntervalMs(engine.autoSyncBaseIntervalMs);
  if (lastAutoSyncRunAt > 0 && !isWaitOver({ since: lastAutoSyncRunAt, lengthMs }, now)) return false;
  engine.lastAutoSyncRunAt = now;
  return true;
}

export function resolveAdaptiveAutoSyncIntervalMs(engine: OfflineSyncService, baseMs: number): number {
  const base = isInterval(baseMs) ? baseMs : engine.resolveDefaultAutoSyncIntervalMs();
  const isIdle = engine.autoSyncAdaptiveEnabled && !engine.hasPendingAutoSyncWork();
  // A base of 30 seconds becomes 120 when idle, and one of 300 stays, so the idle pause never
  // shortens an interval.
  return isIdle ? Math.max(base, IDLE_AUTO_SYNC_INTERVAL_MS) : base;
}

const PENDING_COUNTS = ['pendingCount', 'activitySamplesPending', 'criticalPendingCount'] as const satisfies Array<
  keyof SyncStatus
>;

export function hasPendingAutoSyncWork({ status }: OfflineSyncService): boolean {
  return PENDING_COUNTS.some((name) => status[name] > 0);
}
