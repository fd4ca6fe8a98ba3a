import { keyValue } from '#platform/keyValue';
import type { OutboxRowV2 } from '@/database/offlineV2';
import { isRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import type { OfflineSyncService } from './offlineSyncService';

const CHECKPOINT_KEY = '@offline_v2_sync_checkpoint';

/** The outbox row that is being sent. One that is found at start-up tells of a process that died meanwhile. */
export interface OfflineV2SyncCheckpoint {
  outboxId: string;
  operationId: string;
  entryId: string;
  workerId: string;
  retryCount: number;
  startedAt: number;
}

function isCheckpoint(value: unknown): value is OfflineV2SyncCheckpoint {
  return (
    isRecord(value) &&
    ['outboxId', 'operationId', 'entryId', 'workerId'].every((name) => typeof value[name] === 'string') &&
    ['retryCount', 'startedAt'].every((name) => Number.isFinite(value[name]))
  );
}

export async function saveOfflineV2Checkpoint(
  engine: OfflineSyncService,
  { outboxId, operationId, entryId, workerId, retryCount }: OutboxRowV2,
): Promise<void> {
  const checkpoint = { outboxId, operationId, entryId, workerId, retryCount, startedAt: phoneTime.now() };
  engine.lastOfflineV2Checkpoint = checkpoint;
  await keyValue.setItem(CHECKPOINT_KEY, JSON.stringify(checkpoint)).catch(() => undefined);
}

/** With an id, only the checkpoint of that row is forgotten. */
export async function clearOfflineV2Checkpoint(engine: OfflineSyncService, outboxId?: string): Promise<void> {
  const current = engine.lastOfflineV2Checkpoint;
  if (outboxId && current && current.outboxId !== outboxId) return;
  engine.lastOfflineV2Checkpoint = null;
  await keyValue.removeItem(CHECKPOINT_KEY).catch(() => undefined);
}

export async function restoreOfflineV2Checkpoint(engine: OfflineSyncService): Promise<void> {
  engine.lastOfflineV2Checkpoint = null;
  try {
    const stored = await keyValue.getItem(CHECKPOINT_KEY);
    if (!stored) return;
    const checkpoint: unknown = JSON.parse(stored);
    if (isCheckpoint(checkpoint)) {
      engine.lastOfflineV2Checkpoint = checkpoint;
      engine.syncPhase = 'backlog';
    } else {
      await keyValue.removeItem(CHECKPOINT_KEY);
    }
  } catch {
    // What cannot be read now stays until a row is sent again.
  }
}
