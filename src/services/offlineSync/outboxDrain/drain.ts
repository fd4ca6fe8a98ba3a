import type { OfflineV2Store, OutboxRowV2 } from '../../../database/offlineV2';
import type { OfflineSyncService } from '../../offlineSyncService';

export interface OfflineV2DrainResult {
  /** Rows that the server is known to have. */
  pushed: number;
  errors: string[];
  /** A check-out was on its way, whatever became of it. */
  checkoutObserved: boolean;
}

/** One call of the drain: whose rows it sends, and what came of them so far. */
export interface Drain {
  store: OfflineV2Store;
  companyId: string;
  workerId: string;
  result: OfflineV2DrainResult;
}

/** Once somebody else signs in, the remaining rows stay as they are until their own worker is back. */
export function isOwnerSignedIn(engine: OfflineSyncService, { companyId, workerId }: Drain): boolean {
  return engine.getAuthenticatedCompanyId() === companyId && engine.getAuthenticatedWorkerId() === workerId;
}

export function notifyReview(
  engine: OfflineSyncService,
  { entryId, outboxId, operationId }: OutboxRowV2,
  reasonCode: string,
  reasonMessage: string,
): Promise<void> {
  return engine.notifyOfflineV2NeedsReview({ recordId: entryId, outboxId, operationId, reasonCode, reasonMessage });
}
