import { keyValue } from '#platform/keyValue';
import type { OfflineSyncService } from './offlineSyncService';
import type { SyncPhase } from './status';
import { retryWithBackoff } from './timing';

const LAST_SYNC_KEY = '@sync_last_timestamp';
const PHASE_KEY = '@sync_phase';
const PHASES: readonly string[] = ['backlog', 'transition', 'steady'] satisfies SyncPhase[];

/** What the engine of the previous process knew. */
export async function restoreStoredState(engine: OfflineSyncService): Promise<void> {
  const lastSync = await retryWithBackoff(() => keyValue.getItem(LAST_SYNC_KEY), 3, 500);
  const lastSyncAt = Number.parseInt(lastSync ?? '', 10);
  if (Number.isFinite(lastSyncAt)) engine.status.lastSyncAt = lastSyncAt;
  const phase = await keyValue.getItem(PHASE_KEY).catch(() => null);
  if (phase && PHASES.includes(phase)) engine.syncPhase = phase as SyncPhase;
}

export async function setLastSyncAt(engine: OfflineSyncService, lastSyncAt: number): Promise<void> {
  engine.status.lastSyncAt = lastSyncAt;
  await retryWithBackoff(() => keyValue.setItem(LAST_SYNC_KEY, String(lastSyncAt)), 3, 500);
}

export async function setSyncPhase(engine: OfflineSyncService, phase: SyncPhase): Promise<void> {
  engine.syncPhase = phase;
  await keyValue.setItem(PHASE_KEY, phase).catch(() => undefined);
}
