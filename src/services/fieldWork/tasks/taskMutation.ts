import { network } from '#platform/network';
import { saysOffline } from '@/services/foundation/phoneOnline';
import { attempt } from '@/utils/attempt';
import { isRecord } from '@/utils/plainData';

export type TaskEventSource = 'canonical_network_fallback' | 'canonical_confirmed';

export interface ConfirmedNetworkLossMonitor {
  /** Never fails. */
  promise: Promise<void>;
  cancel(): void;
}

export interface TaskSessionMutationInput {
  runCanonical(): Promise<unknown>;
  networkLossMonitor?(): ConfirmedNetworkLossMonitor;
  recordEvent(source: TaskEventSource): Promise<{ status: string }>;
}

export interface TaskSessionMutationResult {
  status: 'canonical' | 'saved_local';
}

const NETWORK_CODES = [
  'ERR_NETWORK',
  'NETWORK_ERROR',
  'ECONNABORTED',
  'ECONNRESET',
  'ENETDOWN',
  'ENETUNREACH',
  'ETIMEDOUT',
];
const NETWORK_MESSAGES = [
  /^(TypeError:\s*)?(Network request failed|Failed to fetch|fetch failed)$/i,
  /^Connection lost while (action|mutation) was in flight$/i,
  /^WebSocket closed with code \d/i,
  /^(socket hang up|The network connection was lost|The Internet connection appears to be offline)$/i,
];

/** Only what can be nothing else: a refusal that is taken for a lost network would be queued and sent again. */
export function isStrictTaskMutationNetworkError(error: unknown): boolean {
  if (isRecord(error)) {
    if (error.name === 'ConvexError' || (typeof error.data === 'object' && error.data !== null)) return false;
    if (typeof error.code === 'string' && NETWORK_CODES.includes(error.code.trim().toUpperCase())) return true;
  }
  const message = error instanceof Error ? error.message : error;
  return typeof message === 'string' && NETWORK_MESSAGES.some((pattern) => pattern.test(message.trim()));
}

export function createConfirmedNetworkLossMonitor(): ConfirmedNetworkLossMonitor {
  let isCancelled = false;
  let stop: (() => void) | undefined;
  const promise = new Promise<void>((lost) => {
    // A new listener hears the present state too.
    stop = attempt(() => network.subscribe((state) => !isCancelled && saysOffline(state) && lost()));
  });
  return {
    promise,
    cancel() {
      if (!isCancelled) stop?.();
      isCancelled = true;
    },
  };
}

/**
 * Online first, and on the phone only when the network is known to be gone. The mutation is not taken back then: the
 * backend gets the change by both roads and applies it once. A network error from here means that it is saved nowhere.
 */
export async function runTaskSessionMutationWithFallback({
  runCanonical,
  networkLossMonitor,
  recordEvent,
}: TaskSessionMutationInput): Promise<TaskSessionMutationResult> {
  const mutation = runCanonical();
  const monitor = networkLossMonitor?.();
  const loss = monitor?.promise.then(() => {
    throw new Error('The Internet connection appears to be offline');
  });
  try {
    await Promise.race(loss ? [mutation, loss] : [mutation]);
  } catch (error) {
    if (!isStrictTaskMutationNetworkError(error)) throw error;
    const record = await recordEvent('canonical_network_fallback').catch(() => null);
    if (record?.status !== 'recorded') throw error;
    return { status: 'saved_local' };
  } finally {
    monitor?.cancel();
  }
  await recordEvent('canonical_confirmed').catch(() => undefined);
  return { status: 'canonical' };
}
