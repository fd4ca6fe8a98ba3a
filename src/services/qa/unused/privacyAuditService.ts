/*
 * Fetches the privacy audit and the data requests of the signed-in worker from the server and
 * passes them on only while the session that asked is still current. A single audit is cached for
 * a short time, with the worker it belongs to, and the phone's own work sites are merged into it.
 * A change of session owner empties both the cache and those sites. Failed reads come back as null
 * or an empty list, whereas export and erasure reject with a code.
 */
import { callAs } from '@/services/foundation/callAs';
import { onSessionOwnerChange } from '@/store/authStore';
import { captureCompleteSession, captureSession } from '@/store/signedIn';
import { recordsOf } from '@/utils/plainData';
import { PRIVACY_AUDIT_CACHE_TTL_MS } from '@/utils/syncConstants';
import { isWaitOver, phoneTime } from '@/utils/time';
import { generateReadableReport } from './auditReport';

export interface PrivacyWorkSite {
  id: string;
  name: string;
  radius: number;
}

export interface PrivacyAudit {
  workerId: string;
  generatedAt: number;
  summary: {
    totalDataPoints: number;
    dataPointsInsideBoundary: number;
    dataPointsOutsideBoundary: number;
    /**
     * Milliseconds since the epoch, null where there is no such moment.
     */
    oldestData: number | null;
    newestData: number | null;
    privacyCompliant: boolean;
  };
  dataInventory: { workSessions: number; locationHistory: number; activitySamples: number };
  workSites: PrivacyWorkSite[];
  privacySettings: { geofenceRadius: number; trackingEnabled: boolean; dataRetentionDays: number };
}

export interface PrivacySummary {
  hasData: boolean;
  dataPointCount: number;
  oldestData: string | null;
  newestData: string | null;
  /**
   * Absent when no audit could be had, which tells that case from an audit without data.
   */
  workSitesCovered?: string[];
  privacyCompliant: boolean;
}

export interface GdprRequest {
  /**
   * Rows are taken from the server without checking their fields, so whoever shows them must
   * narrow the types first.
   */
  id: unknown;
  type: unknown;
  status: unknown;
  requestedAt: unknown;
  processedAt: unknown;
  adminNotes: unknown;
}

interface GdprRequestsPage {
  kind: string;
  rows: unknown;
}

/**
 * A null cursor asks for the first page, and no further one is requested, so at most 20 requests
 * are listed.
 */
const REQUESTS_PAGE = { numItems: 20, cursor: null };

const toIsoText = (moment: number | null) => (moment ? new Date(moment).toISOString() : null);

/** What the server holds of a worker, answered to that worker alone. A copy of the data, or its erasure, is asked for at the office. */
export class PrivacyAuditService {
  private readonly CACHE_TTL = PRIVACY_AUDIT_CACHE_TTL_MS;
  private workSites: PrivacyWorkSite[] = [];
  private cachedAudit: PrivacyAudit | null = null;
  private cachedWorkerId: string | null = null;
  private cacheTime = 0;

  constructor() {
    // Sites set before a change of owner are lost with it, so they must be set again for the next
    // worker.
    onSessionOwnerChange(() => {
      this.workSites = [];
      this.clearCache();
    });
  }

  setWorkSites(workSites: PrivacyWorkSite[]): void {
    this.workSites = workSites;
    // The cached audit has the former sites merged in, so it has to be fetched and merged anew.
    this.cachedAudit = null;
  }

  async runPrivacyAudit(workerId: string): Promise<PrivacyAudit | null> {
    // Comes before the look into the cache, so that a cached audit is not handed out without a
    // complete session.
    const session = captureCompleteSession();
    if (!session) return null;
    const isFresh = !isWaitOver({ since: this.cacheTime, lengthMs: this.CACHE_TTL });
    // Returns the same object to repeated callers; changing it would change what the next one
    // gets.
    if (this.cachedAudit && this.cachedWorkerId === workerId && isFresh) return this.cachedAudit;
    try {
      const name = 'secureTimeEntries:getPrivacyAudit';
      const audit = await callAs<PrivacyAudit | null>(session, name, { workerId }, 'query');
      // Whoever has signed in meanwhile is not told of the worker before him.
      if (!audit || !Array.isArray(audit.workSites) || !session.isCurrent()) return null;
      // Where both know a site, the server's name and radius stand. The phone's remaining sites
      // are appended to the list, but the summary's counts stay as the server sent them.
      const known = new Set(audit.workSites.map(({ id }) => id));
      const ownSites = this.workSites.filter(({ id }) => !known.has(id));
      this.cachedAudit = { ...audit, workSites: [...audit.workSites, ...ownSites] };
      this.cachedWorkerId = workerId;
      this.cacheTime = phoneTime.now();
      return this.cachedAudit;
    } catch {
      return null;
    }
  }

  async exportWorkerData(_workerId: string, _format = 'json'): Promise<never> {
    return this.rejectIncompleteGdprExport('gdpr_export_not_available');
  }

  rejectIncompleteGdprExport(code: string): never {
    // Reached through an async method, so callers of the export receive a rejected promise and not
    // a synchronous throw.
    throw new Error(code);
  }

  rejectUnavailableErasureIntake(code: string): never {
    throw new Error(code);
  }

  shareExportedData(workerId: string): Promise<never> {
    return this.exportWorkerData(workerId, 'json');
  }

  async deleteAllWorkerData(_workerId: string): Promise<never> {
    return this.rejectUnavailableErasureIntake('gdpr_erasure_intake_not_available');
  }

  async getMyGDPRRequests(): Promise<GdprRequest[]> {
    // Captured before the request, so that the check after it compares with whoever asked.
    const session = captureSession();
    try {
      const args = { paginationOpts: REQUESTS_PAGE };
      const answer = await callAs<GdprRequestsPage>(session, 'gdpr:getMyGDPRRequestsPage', args, 'query');
      // Another kind of answer, a change of worker or a failed call looks the same to the caller
      // as having no requests.
      if (answer.kind !== 'ready' || !session.isCurrent()) return [];
      return recordsOf(answer.rows).map(({ requestId, type, status, requestedAt, processedAt, adminNotes }) => ({
        id: requestId,
        type,
        status,
        requestedAt,
        processedAt,
        adminNotes,
      }));
    } catch {
      return [];
    }
  }

  async getPrivacySummary(workerId: string): Promise<PrivacySummary> {
    // Shares the audit's cache, so a summary right after an audit costs no second query.
    const audit = await this.runPrivacyAudit(workerId);
    if (!audit) {
      return { hasData: false, dataPointCount: 0, oldestData: null, newestData: null, privacyCompliant: false };
    }
    const { totalDataPoints, oldestData, newestData, privacyCompliant } = audit.summary;
    return {
      hasData: totalDataPoints > 0,
      dataPointCount: totalDataPoints,
      oldestData: toIsoText(oldestData),
      newestData: toIsoText(newestData),
      workSitesCovered: audit.workSites.map(({ name }) => name),
      privacyCompliant,
    };
  }

  generateReadableReport(audit: PrivacyAudit): string {
    return generateReadableReport(audit);
  }

  /**
   * The time goes back to 0 along with the worker, leaving the state of a newly made service.
   */
  clearCache(): void {
    this.cachedAudit = null;
    this.cachedWorkerId = null;
    this.cacheTime = 0;
  }
}

export const privacyAuditService = new PrivacyAuditService();
