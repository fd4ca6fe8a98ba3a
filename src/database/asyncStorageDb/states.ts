import type { SyncQueueItem } from './types';

const UNFINISHED: readonly SyncQueueItem['status'][] = ['pending', 'processing', 'failed'];

/** Whatever else the status of a row says, it was left by an earlier version and is finished. */
export function isUnfinished({ status }: SyncQueueItem): boolean {
  return UNFINISHED.includes(status);
}
