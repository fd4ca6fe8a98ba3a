import { useAuthStore } from '@/store/authStore';
import { answerWithin } from '@/utils/timeLimit';
import type { OfflineSyncService } from './offlineSyncService';
import { safeMessageOf } from './reporting';
import { withBoundedTimeout } from './timing';

const STARTUP_SIDECAR_TIMEOUT_MS = 5000;
const BACKUP_SIDECAR_TIMEOUT_MS = 5000;
const SYNC_SIDECAR_TIMEOUT_MS = 10_000;
/** What is silent for longer is given up: it must not keep its kind of evidence on the phone for good. */
const LONGEST_RUN_MS = 300_000;

/** One kind of evidence beside the attendance itself: what a pass sent of it. */
export interface SidecarResult {
  synced: number;
  error?: string;
}

type Task<Answer> = () => Promise<Answer> | Answer;

function run<Answer>(task: Task<Answer>, limitMs: number, label: string): Promise<Answer> {
  return withBoundedTimeout((async () => task())(), limitMs, label);
}

/** Starts the task. Nobody waits for it, and nobody hears of its failure. */
export function runStartupSidecar(label: string, task: Task<unknown>): void {
  run(task, STARTUP_SIDECAR_TIMEOUT_MS, `${label}_startup_sidecar`).catch(() => undefined);
}

/** Like a start-up sidecar, for the copies that every tenth pass makes. */
export function runBackupSidecar(label: string, task: Task<unknown>): void {
  run(task, BACKUP_SIDECAR_TIMEOUT_MS, `${label}_backup_sidecar`).catch(() => undefined);
}

/** Of each engine, by their channels. */
const underWay = new WeakMap<OfflineSyncService, Map<string, Promise<void>>>();

/**
 * The limit ends the waiting and not the work. Begun again at every pass, dozens of the same stood side by side in the
 * ledger's queue, and a worker's arrival behind them all.
 */
async function runAlone(
  engine: OfflineSyncService,
  channel: string,
  task: Task<SidecarResult>,
): Promise<SidecarResult> {
  const channels = underWay.get(engine) ?? new Map<string, Promise<void>>();
  underWay.set(engine, channels);
  let isAwaited = true;
  const work = async (): Promise<SidecarResult> => {
    while (channels.has(channel)) await channels.get(channel);
    if (!isAwaited) return { synced: 0 };
    const answer = (async () => task())();
    const end = () => void channels.delete(channel);
    channels.set(channel, answerWithin(answer, LONGEST_RUN_MS).then(end, end));
    return answer;
  };
  try {
    return await run(work, SYNC_SIDECAR_TIMEOUT_MS, `${channel}_sidecar`);
  } finally {
    isAwaited = false;
  }
}

/** Sends one kind of evidence. Never rejects, and without a usable session nothing has failed. */
export async function runSyncSidecar(
  engine: OfflineSyncService,
  channel: string,
  task: Task<SidecarResult>,
): Promise<SidecarResult> {
  if (!engine.hasUsableServerSession()) return { synced: 0 };
  const { synced, error } = await runAlone(engine, channel, task).catch((error) => ({ synced: 0, error }));
  if (!error) return { synced };
  if (engine.hasUsableServerSession()) return { synced, error: safeMessageOf(error) };
  if (useAuthStore.getState().needsReLogin) {
    await engine.captureAuthTransition('sidecar_session_blocked', { channel, reason: 'needs_relogin' });
  }
  return { synced };
}
