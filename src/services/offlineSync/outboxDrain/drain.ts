import type { OfflineV2Store, OutboxRowV2 } from '@/database/offlineV2';
import { type CapturedSession, maySend } from '@/store/signedIn';
import { keepsKioskOf } from '../kioskCustody';
import type { OfflineSyncService } from '../offlineSyncService';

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
  session: CapturedSession;
  companyId: string;
  workerId: string;
  /** The worker is not signed in: only what the kiosk recorded goes, under the session of its keeper. */
  kioskOnly: boolean;
  result: OfflineV2DrainResult;
  /** Rows that later visits wait for: they did not get through, or have their turn still to come. */
  unsent: Set<OutboxRowV2>;
}

/** Once somebody else signs in, the remaining rows stay as they are until their own worker is back. */
export function mayGoOn(engine: OfflineSyncService, drain: Drain): boolean {
  return drain.kioskOnly ? keepsKioskOf(engine, drain.companyId) : maySend(drain, { evenWhenEnded: true });
}
