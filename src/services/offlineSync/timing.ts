import { crypto } from '#platform/crypto';
import { toText } from '@/utils/plainData';
import { MUTATION_TIMEOUT_MS } from '@/utils/syncConstants';
import { sleep, withTimeLimit } from '@/utils/timeLimit';
import { MutationTimeoutError } from './errors';

const MAX_RETRY_DELAY_MS = 30_000;
const MAX_RETRY_JITTER_MS = 500;

/** Rejects with the label and "_timeout" when the work takes longer. The work itself goes on. */
export function withBoundedTimeout<T>(pending: Promise<T>, limitMs: number, label: string): Promise<T> {
  return withTimeLimit(pending, limitMs, `${label}_timeout`);
}

/** For calls that change something on the server, which may still do it after the limit. */
export function withTimeout<T>(call: Promise<T>, limitMs = MUTATION_TIMEOUT_MS): Promise<T> {
  return withTimeLimit(call, limitMs, () => new MutationTimeoutError());
}

export async function retryWithBackoff<T>(operation: () => Promise<T>, attempts = 5, baseDelayMs = 1000): Promise<T> {
  let lastError = new Error('Max retries exceeded');
  for (let attempt = 0; attempt < attempts; attempt += 1) {
    try {
      return await operation();
    } catch (error) {
      lastError = error instanceof Error ? error : new Error(toText(error));
    }
    if (attempt < attempts - 1) {
      const delay = Math.min(baseDelayMs * 2 ** attempt, MAX_RETRY_DELAY_MS);
      await sleep(delay + crypto.random() * MAX_RETRY_JITTER_MS);
    }
  }
  throw lastError;
}
