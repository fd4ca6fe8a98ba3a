import { PartnerRegistry } from '@/utils/partners';

/** Services that this store leans on at the moment of use. Handed over at the start of the application. */
export interface OfflineDbPartners {
  /** Tells the worker, outside the application too, that data is held in memory only. */
  sendStorageFailureNotification(): unknown;
  activitySegmentService: ActivitySegmentService;
}

export interface ActivitySegmentService {
  getUnsyncedSegments(): Promise<object[]>;
  getUnsyncedSegmentsPage(request: ActivitySegmentPageRequest): Promise<ActivitySegmentPage>;
  isPendingSegmentPageCurrent(revision: number): boolean;
  markSegmentsSynced(ids: string[]): Promise<void>;
  markSegmentsSyncResult(ids: string[], result: ActivitySegmentSyncResult): Promise<void>;
}

export interface ActivitySegmentCursor {
  revision: number;
  offset: number;
}

export interface ActivitySegmentPageRequest {
  companyId: string;
  workerId: string;
  limit?: number;
  after?: ActivitySegmentCursor | null;
}

export interface ActivitySegmentPage {
  /** One for each examined position; null where nothing is to be sent. */
  rows: { segment: object | null; after: ActivitySegmentCursor }[];
  reset: boolean;
}

export interface ActivitySegmentSyncResult {
  state: string;
  errorCode?: string | null;
  nextRetryAt?: number | null;
}

const partners = new PartnerRegistry<OfflineDbPartners>();

export const {
  register: registerOfflineDbPartners,
  replace: replaceOfflineDbPartners,
  find: findOfflineDbPartner,
} = partners;

export const activitySegmentService = () => partners.get('activitySegmentService');
