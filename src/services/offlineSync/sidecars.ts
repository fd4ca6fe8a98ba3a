import { extractSampleRejectVerdict } from '@/services/attendanceCore/payloads';
import { useAuthStore } from '@/store/authStore';
import { hasUsableSession } from '@/store/signedIn';
import { attempt } from '@/utils/attempt';
import { answerWithin } from '@/utils/timeLimit';
import type { OfflineSyncService } from './offlineSyncService';
import { safeMessageOf } from './reporting';
import { extractSyncErrorMessage } from './syncErrors';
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

export type SessionRecoveryDecision = 'retry' | 'suppress' | 'propagate';

type Task<Answer> = () => Promise<Answer> | Answer;

const SESSION_ERROR_PATTERNS = [
  /session_superseded|session_not_found|worker session is invalid|invalid_worker_session|unauthorized/,
  /invalid[_\s-]?session/,
  /http[_\s-]?401/,
  /\b401\b/,
  // The server hides why a function failed, and an invalid session is the likeliest reason.
  /\[convex m\(.+\)\].*server error/s,
];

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

export function isSidecarSyncAuthBlocked(): boolean {
  return attempt(() => !hasUsableSession()) ?? false;
}

export function isPotentialSidecarSessionError(error: unknown): boolean {
  const { code, sessionCode } = extractSampleRejectVerdict(error);
  if (code === 'invalid_session' || sessionCode !== null) return true;
  const text = extractSyncErrorMessage(error).toLowerCase();
  return SESSION_ERROR_PATTERNS.some((pattern) => pattern.test(text));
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

/** Sends one kind of evidence, a second time when only the session was too old. Never rejects. */
export async function runSyncSidecar(
  engine: OfflineSyncService,
  channel: string,
  task: Task<SidecarResult>,
): Promise<SidecarResult> {
  if (engine.isSidecarSyncAuthBlocked()) return { synced: 0 };
  const runOnce = () => runAlone(engine, channel, task);
  const runAgain = async () => {
    const second = await runOnce();
    return second.error ? { ...second, error: safeMessageOf(second.error) } : second;
  };
  const failed = (error: unknown) => ({ synced: 0, error: safeMessageOf(error) });
  try {
    const first = await runOnce();
    if (!first.error) return first;
    const decision = await engine.recoverSidecarSessionAfterError(channel, first.error);
    if (decision === 'retry') return await runAgain();
    return { synced: first.synced, ...(decision === 'propagate' && { error: safeMessageOf(first.error) }) };
  } catch (error) {
    const decision = await engine.recoverSidecarSessionAfterError(channel, error);
    if (decision === 'retry') return runAgain().catch(failed);
    return decision === 'suppress' ? { synced: 0 } : failed(error);
  }
}

export async function recoverSidecarSessionAfterError(
  engine: OfflineSyncService,
  channel: string,
  error: unknown,
): Promise<SessionRecoveryDecision> {
  if (!isPotentialSidecarSessionError(error)) return 'propagate';
  try {
    const { sessionToken: usedToken, refreshSession } = useAuthStore.getState();
    const refreshed = await refreshSession();
    const { sessionToken, needsReLogin } = useAuthStore.getState();
    const tokenChanged = sessionToken !== usedToken;
    if (sessionToken && (tokenChanged || refreshed)) {
      await engine.captureAuthTransition('sidecar_session_refresh_retry', { channel, refreshed, tokenChanged });
      return 'retry';
    }
    if (needsReLogin) {
      await engine.captureAuthTransition('sidecar_session_blocked', { channel, reason: 'needs_relogin' });
      return 'suppress';
    }
  } catch (failure) {
    const errorMessage = safeMessageOf(failure);
    await engine.captureAuthTransition('sidecar_session_refresh_failed', { channel, errorMessage });
  }
  return 'propagate';
}
