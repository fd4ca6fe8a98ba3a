import type { TimeEntryRowV2 } from '../types';

export type EntrySyncColumns = Pick<TimeEntryRowV2, 'status' | 'syncState' | 'needsReview'>;

export interface EntryWithOperations extends EntrySyncColumns {
  operationalState: TimeEntryRowV2['operationalState'];
  checkOutTs: number | null;
  /** One of its operations is parked as a dead letter. */
  dead: boolean;
  /** One of its operations has no final answer yet; a dead letter has none either. */
  open: boolean;
  /** One of its operations was settled by a review. */
  reviewed: boolean;
}

/** How an entry stands after the backend accepted one of its operations. In each column the first match wins. */
export function entryAfterDone(entry: EntryWithOperations, clearNeedsReview: boolean): EntrySyncColumns {
  const { dead, open, reviewed, status, needsReview } = entry;
  const interrupted = entry.operationalState === 'interrupted';
  const inReview = status === 'pending_review';

  function nextStatus(): EntrySyncColumns['status'] {
    if (interrupted) return status;
    if (open) return needsReview === 1 || inReview ? 'pending_review' : 'pending';
    if (clearNeedsReview && inReview) return 'pending';
    if (reviewed) return 'pending';
    return entry.checkOutTs === null ? status : 'synced';
  }

  function nextNeedsReview(): number {
    if (interrupted || dead) return 1;
    return clearNeedsReview ? 0 : needsReview;
  }

  return {
    status: nextStatus(),
    needsReview: nextNeedsReview(),
    syncState: unsettledSyncState(entry) ?? (reviewed ? 'resolved_by_review' : 'synced'),
  };
}

/** How an entry stands after a person settled one of its operations. */
export function entryAfterReview(entry: EntryWithOperations): EntrySyncColumns {
  const stillInReview = entry.dead || entry.operationalState === 'interrupted';
  const settledStatus = entry.status === 'pending_review' ? 'pending' : entry.status;
  return {
    status: stillInReview ? 'pending_review' : settledStatus,
    needsReview: stillInReview ? 1 : 0,
    syncState: unsettledSyncState(entry) ?? 'resolved_by_review',
  };
}

function unsettledSyncState({ dead, open }: EntryWithOperations): EntrySyncColumns['syncState'] | null {
  if (dead) return 'failed';
  return open ? 'pending' : null;
}
