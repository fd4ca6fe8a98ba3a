import type { WorkSite } from '#platform/attendanceCore';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { type ActiveSession, timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { either } from '@/utils/either';
import { errorText } from '@/utils/errorText';
import { seamlessTracking } from '../../seamlessTimeTracking';
import {
  beginCall,
  type Call,
  type CallbackScope,
  ignoringFailure,
  isOpen,
  PERSISTED,
  refused,
  type SeamlessCallbackContext,
  type SeamlessCallbackResult,
} from './call';
import { recordAutoCheckIn } from './withoutCore/autoCheckIn';
import { leaveForgottenVisit } from './withoutCore/forgotten';

const NEEDS_CONTEXT = 'transition_requires_explicit_context';

/** Whether the caller knows that the worker has moved on from an open visit. */
function hasExplicitAutoTransitionContext(context: SeamlessCallbackContext): boolean {
  return (
    context.triggerReason === 'site_transition_detected' ||
    context.triggerReason === 'stale_active_session_reconciliation' ||
    context.reconciliationMode === 'far_contradiction'
  );
}

export interface Transition {
  triggerReason: string | null;
  reconciliationMode: string | null;
  isExplicit: boolean;
}

/** What speaks against a new visit: one that is open here, or at the server. Null where nothing does. */
async function findObstacle(
  call: Call,
  transition: Transition,
  entry: ServerTimeEntry | null | undefined,
): Promise<'transition' | SeamlessCallbackResult | null> {
  const { site, projectId, host, report } = call;
  const held = timeTrackingService.getActiveSession();
  if (held) return (await judgeHeldVisit(call, held, transition)) ?? 'transition';
  // What the ledger has not taken over from the server is over here, and the server has yet to hear of it.
  if (!isOpen(entry) || (isOfflineV2Enabled() && !isMobileNativeAttendanceAuthorityActive())) return null;

  const { isExplicit, ...reasons } = transition;
  if (entry.projectId && entry.projectId !== projectId && !isExplicit) {
    const { projectId: activeProjectId, projectName: activeProjectName, _id: activeEntryId } = entry;
    const active = { activeProjectId, activeProjectName, activeEntryId };
    const metadata = { ...attemptAt(site), ...active, ...reasons };
    report('guard_server_transition_blocked_missing_context', 'info', NEEDS_CONTEXT, metadata);
  }
  report('guard_server_entry_active', 'info', 'already_checked_in_server', { serverEntryId: entry._id });
  await showServerEntry(call, entry);
  host.refreshSeamlessState();
  return refused('already_checked_in_server');
}

const attemptAt = ({ id, name }: WorkSite) => ({ attemptedSiteId: id, attemptedSiteName: name });

/** Without the ledger nobody is moved from one site to the next. */
const judgeHeldVisit = either(isOfflineV2Enabled, judgeMove, refuseSecondVisit);

/** Null where the worker may move on. */
async function judgeMove(
  call: Call,
  { projectId: activeProjectId, projectName: activeProjectName }: ActiveSession,
  { isExplicit, ...reasons }: Transition,
): Promise<SeamlessCallbackResult | null> {
  const { site, projectId, report } = call;
  if (activeProjectId === projectId) return refuseSecondVisit(call);
  if (!isExplicit) {
    const metadata = { ...attemptAt(site), activeProjectId, activeProjectName, ...reasons };
    report('guard_transition_blocked_missing_context', 'info', NEEDS_CONTEXT, metadata);
    return refuseSecondVisit(call);
  }
  const metadata = { fromProjectId: activeProjectId, toProjectId: projectId, ...reasons };
  report('guard_local_transition_allowed', 'info', null, metadata);
  return null;
}

async function refuseSecondVisit({ report, host }: Call): Promise<SeamlessCallbackResult> {
  report('guard_local_session_active', 'info', 'already_checked_in_local');
  await seamlessTracking.clearSuppressedCheckInConflict();
  host.refreshSeamlessState();
  return refused('already_checked_in_local');
}

async function showServerEntry({ report }: Call, entry: ServerTimeEntry): Promise<void> {
  const { _id: serverEntryId, projectId } = entry;
  try {
    await timeTrackingService.reconcileWithServer(entry);
    await seamlessTracking.clearSuppressedCheckInConflict();
    report('guard_server_entry_mirrored_local', 'success', null, { serverEntryId, projectId });
  } catch (error) {
    const metadata = { message: errorText(error), serverEntryId };
    report('guard_server_entry_mirror_failed', 'failure', 'local_mirror_from_server_failed', metadata);
  }
}

/**
 * The schedule says that the worker begins now. Where the native core decides attendance, it has recorded the arrival
 * itself, or will when the worker comes: then nothing is recorded here.
 */
export async function onAutoCheckIn(
  scope: CallbackScope,
  site: WorkSite,
  context: SeamlessCallbackContext = {},
): Promise<SeamlessCallbackResult> {
  const call = beginCall(scope, 'onAutoCheckIn', site, context);
  const { host, report } = call;
  report('callback_received', 'info', null, { siteName: site.name });
  // Else the visit that he has begun by the kiosk since would not be taken over.
  if (!isMobileNativeAttendanceAuthorityActive()) await leaveForgottenVisit();
  const entry = host.todayEntry();
  if (entry) await ignoringFailure(() => timeTrackingService.reconcileWithServer(entry));

  const transition: Transition = {
    triggerReason: context.triggerReason ?? null,
    reconciliationMode: context.reconciliationMode ?? null,
    isExplicit: hasExplicitAutoTransitionContext(context),
  };
  const obstacle = await findObstacle(call, transition, entry);
  if (obstacle && obstacle !== 'transition') return obstacle;

  if (!isMobileNativeAttendanceAuthorityActive()) {
    return recordAutoCheckIn(call, context, transition, entry, obstacle === 'transition');
  }
  const { reconciliationMode } = transition;
  const metadata = { siteId: site.id, siteName: site.name, configuredMode: 'native', reconciliationMode };
  report('native_authority_skip_js_commit', 'info', null, metadata);
  host.refreshSeamlessState();
  return PERSISTED;
}
