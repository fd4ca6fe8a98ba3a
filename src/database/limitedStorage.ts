import { keyValue } from '#platform/keyValue';
import { timers } from '@/utils/time';

export class StorageTimeoutError extends Error {
  constructor() {
    super('storage_timeout');
  }
}

export interface LimitedStorage {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, value: string): Promise<void>;
  multiRemove(keys: readonly string[]): Promise<void>;
}

/**
 * Lends the key-value store for a task. When the time is up, the call that waits fails, and so does every later one
 * without reaching the store: a task that was given up can no longer write over what came after it.
 */
export async function withStorage<T>(limitMs: number, task: (storage: LimitedStorage) => Promise<T>): Promise<T> {
  let isOver = false;
  let endTask: (error: Error) => void;
  const over = new Promise<never>((_, fail) => {
    endTask = fail;
  });
  over.catch(() => undefined);
  const timer = timers.setTimeout(() => {
    isOver = true;
    endTask(new StorageTimeoutError());
  }, limitMs);
  const limited = <V>(call: () => Promise<V>): Promise<V> => (isOver ? over : Promise.race([call(), over]));
  try {
    return await task({
      getItem: (key) => limited(() => keyValue.getItem(key)),
      setItem: (key, value) => limited(() => keyValue.setItem(key, value)),
      multiRemove: (keys) => limited(() => keyValue.multiRemove(keys)),
    });
  } finally {
    timers.clearTimeout(timer);
  }
}
