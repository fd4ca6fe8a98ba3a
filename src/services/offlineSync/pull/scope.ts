import type { MobileSessionBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import type { CapturedSession } from '@/store/signedIn';
import type { OfflineSyncService } from '../offlineSyncService';

/** For whom one pull asks, and what the backend has answered so far. */
export interface PullScope {
  engine: OfflineSyncService;
  /** Once somebody else has signed in, nothing that was asked for the one may be kept for the other. */
  session: CapturedSession;
  /** False for a worker who is still signed in as in the first versions. */
  hasToken: boolean;
  storedCompanyId: string | null;
  bootstrap: MobileSessionBootstrap | null;
}
