/*
 * Fetches the worker's sites from the office outside a sync pass and answers with one word for how
 * it went. The services are initialized first, then the answer is asked for within a time limit,
 * handed over to be kept, and judged. Whatever throws on the way is recorded as evidence and
 * becomes "failed".
 */
import { buildWorkSitesFromProjects } from '@/services/attendanceCore/projectWorkSites';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { ANSWER_LIMIT_MS, backendIsSilent } from '@/services/foundation/silence';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { askForBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import {
  MOBILE_BOOTSTRAP_PROJECT_LIMIT as projectLimit,
  MOBILE_BOOTSTRAP_RECENT_LIMIT as recentEntryLimit,
} from '@/services/workerSession/mobileSessionBootstrapCache';
import { takeOfficeAnswer } from '@/services/workerSession/officeAnswer';
import { captureSession } from '@/store/signedIn';
import { errorText } from '@/utils/errorText';
import { withTimeLimit } from '@/utils/timeLimit';

type SiteRefreshOutcome = 'refreshed' | 'skipped_no_session' | 'skipped_unavailable' | 'skipped_empty' | 'failed';

async function refresh(): Promise<SiteRefreshOutcome> {
  const session = captureSession();
  if (session.token() === null) return 'skipped_no_session';
  // A push may have started this process: nothing would be kept, nor the core told.
  await offlineSyncService.initialize();
  if (session.workerId) await pontajModeService.initialize(session.workerId);
  const call = askForBootstrap(session, { projectLimit, recentEntryLimit });
  // A silent backend must not hold the command up without end.
  const answer = await withTimeLimit(call, ANSWER_LIMIT_MS, backendIsSilent);
  if (answer?.status !== 'ok' || !Array.isArray(answer.projects?.rows)) return 'skipped_unavailable';
  const failing = await takeOfficeAnswer(answer, session);
  // The worker may have changed during the waits; the outcome would then speak of somebody else's
  // sites.
  if (!session.isCurrent()) return 'skipped_no_session';
  // Comes before the check for a failed write: an answer without usable sites reads
  // "skipped_empty" even if its projects could not be kept.
  if (buildWorkSitesFromProjects(answer.projects.rows, session.workerId ?? undefined).length === 0)
    return 'skipped_empty';
  // Caught below, where it turns into "failed".
  if (failing.includes('projects')) throw new Error('sites_not_kept');
  return 'refreshed';
}

/** Brings the worker's sites to whoever goes by them, the native core included, without a whole pass. Never rejects. */
export async function refreshSiteSnapshotHeadless(): Promise<SiteRefreshOutcome> {
  try {
    // The `await` is needed: without it a rejection would pass by the `catch`.
    return await refresh();
  } catch (error) {
    const event = { event: 'headless_site_refresh_failed', errorMessage: errorText(error) };
    // Not waited for, and its own failure is swallowed, so that evidence that cannot be written
    // does not change the outcome.
    releaseRuntimeEvidenceService.append(event).catch(() => undefined);
    return 'failed';
  }
}
