import type { OutboxCounts } from '@/database/offlineV2';

/** The rows that are still on their way. */
export function getOutboxActiveCount(counts: OutboxCounts | null | undefined): number {
  if (!counts) return 0;
  return counts.pending + counts.retrying + counts.blockedAuth + counts.processing;
}
