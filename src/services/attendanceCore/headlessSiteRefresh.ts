import { keyValue } from '#platform/keyValue';
import { releaseRuntimeEvidenceService } from '@/services/foundation/releaseRuntimeEvidenceService';
import { askForBootstrap } from '@/services/workerSession/mobileSessionBootstrap';
import { type CapturedSession, captureSession, readSignedInWorker } from '@/store/signedIn';
import { errorText } from '@/utils/errorText';
import { isRecord, recordsOf } from '@/utils/plainData';
import { isWaitOver, phoneTime } from '@/utils/time';
import { withTimeLimit } from '@/utils/timeLimit';
import { attendanceCoreModule } from './module';
import { attendanceCorePartner } from './partners';
import { type AttendancePrivacyPolicy, normalizeAttendancePrivacyPolicy } from './privacyPolicy';
import { buildWorkSitesFromProjects, type ProjectWithLocation } from './projectWorkSites';

export type SiteRefreshOutcome =
  'throttled' | 'skipped_no_session' | 'skipped_unavailable' | 'skipped_empty' | 'refreshed' | 'failed';

/** One for the whole phone: another worker's refresh counts too. */
const LAST_REFRESH_KEY = 'attendance_last_headless_site_refresh_at';
const PAUSE_MS = 21_600_000;
/** Without a network no answer ever comes, and the phone would stay awake for it. */
const ANSWER_LIMIT_MS = 15_000;

async function isThrottled(): Promise<boolean> {
  const stamp = await keyValue.getItem(LAST_REFRESH_KEY).catch(() => null);
  const last = Number(stamp ?? 0);
  return last > 0 && !isWaitOver({ since: last, lengthMs: PAUSE_MS });
}

/** False once the office has changed the worker's hours, as the sync that has just ended may have learnt. */
async function knowsHours(): Promise<boolean> {
  try {
    const { privacyPolicy } = attendanceCorePartner('pontajModeService').getConfig();
    const { privacySensingPermission: permission } = await attendanceCoreModule.getUiProjection();
    return !privacyPolicy || !permission || permission.policyRevision === privacyPolicy.revision;
  } catch {
    return true;
  }
}

function projectsOf(answer: unknown): ProjectWithLocation[] | null {
  const projects = isRecord(answer) && answer.status === 'ok' ? answer.projects : null;
  const rows = isRecord(projects) ? projects.rows : null;
  return Array.isArray(rows) ? (recordsOf(rows) as unknown[] as ProjectWithLocation[]) : null;
}

/** The signed-in worker's published hours, outside which the core looks for nobody. */
function hoursOf(answer: unknown): AttendancePrivacyPolicy | null {
  const settings = isRecord(answer) && isRecord(answer.config) ? answer.config : {};
  const runtimePolicy = settings.runtimePolicy ?? (isRecord(settings.config) && settings.config.runtimePolicy);
  const policy = normalizeAttendancePrivacyPolicy(isRecord(runtimePolicy) && runtimePolicy.privacyPolicy);
  const worker = readSignedInWorker();
  return policy?.companyId === worker?.companyId && policy?.workerId === worker?.workerId ? policy : null;
}

/** What the core refuses it is told again at the next occasion, not after the pause. */
function demandConfigured({ configured, reason }: Record<string, unknown>): void {
  if (configured === false) throw new Error(String(reason ?? 'attendance_core_not_configured'));
}

/** The core knows a duty that the worker has ended by its old name. With a visit open, it never heard of that end. */
async function keepDutyEnded(session: CapturedSession, privacyPolicy: AttendancePrivacyPolicy): Promise<void> {
  const { activeSession } = await attendanceCoreModule.getUiProjection();
  // Read last: he may take it back at any moment, by checking in.
  const stop = await attendanceCorePartner('pontajModeService').dutyStopUnder(privacyPolicy);
  if (stop && !activeSession && session.isCurrent()) demandConfigured(await attendanceCoreModule.putDutyStop(stop));
}

async function refresh(): Promise<SiteRefreshOutcome> {
  const session = captureSession();
  if (session.token() === null) return 'skipped_no_session';
  const call = askForBootstrap(session, { projectLimit: 50, recentEntryLimit: 1 });
  const answer = await withTimeLimit(call, ANSWER_LIMIT_MS, 'site_refresh_timeout');
  const projects = projectsOf(answer);
  if (!projects) return 'skipped_unavailable';
  const sites = buildWorkSitesFromProjects(projects, session.workerId ?? undefined);
  if (sites.length === 0) return 'skipped_empty';
  // Another worker may have signed in while the server answered: these sites are not theirs.
  if (!session.isCurrent()) return 'skipped_no_session';

  const privacyPolicy = hoursOf(answer);
  demandConfigured(
    await attendanceCoreModule.configure({ mode: 'native', ...(privacyPolicy && { privacyPolicy }) }, sites),
  );
  if (privacyPolicy) await keepDutyEnded(session, privacyPolicy);
  await keyValue.setItem(LAST_REFRESH_KEY, String(phoneTime.now())).catch(() => undefined);
  return 'refreshed';
}

/** Keeps the core's work sites and hours from going stale while the application runs without a screen. Never rejects. */
export async function refreshSiteSnapshotHeadless(options: { force?: boolean } = {}): Promise<SiteRefreshOutcome> {
  if (options.force !== true && (await isThrottled()) && (await knowsHours())) return 'throttled';
  try {
    return await refresh();
  } catch (error) {
    const event = { event: 'headless_site_refresh_failed', errorMessage: errorText(error) };
    releaseRuntimeEvidenceService.append(event).catch(() => undefined);
    return 'failed';
  }
}
