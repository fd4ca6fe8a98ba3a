import type { WorkSite } from '#platform/attendanceCore';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { extractCheckInConflictInfo, extractSyncErrorMessage } from '@/services/offlineSync/syncErrors';
import { type CheckInOptions, timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import type { ServerTimeEntry } from '@/services/workerSession/mobileSessionBootstrap';
import { errorText } from '@/utils/errorText';
import { seamlessTracking } from '../../seamlessTimeTracking';
import {
  beginCall,
  type Call,
  type CallbackScope,
  ignoringFailure,
  noteFallback,
  PERSISTED,
  refused,
  type SeamlessCallbackContext,
  type SeamlessCallbackResult,
} from './call';
import {
  isCheckInPolicyBlockError,
  keepPolicyBlock,
  keepScheduleFlag,
  POLICY_BLOCK_PREFIX,
  readPolicyFlags,
  type ServerCheckInAnswer,
  toUserFriendlyPolicyMessage,
} from './policy';
import { getCurrentLocationString, startActivityPipeline } from './sensing';
import { isOpen, suppressTypedCheckInConflict } from './withoutLedger/conflict';
import { adoptServerCheckIn, askServerForCheckIn, recordOnPhone } from './withoutLedger/serverCheckIn';

const NEEDS_CONTEXT = 'transition_requires_explicit_context';

/** Whether the caller knows that the worker has moved on from an open visit. */
function hasExplicitAutoTransitionContext(context: SeamlessCallbackContext): boolean {
  return (
    context.triggerReason === 'site_transition_detected' ||
    context.triggerReason === 'stale_active_session_reconciliation' ||
    context.reconciliationMode === 'far_contradiction'
  );
}

interface Transition {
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
  const { isExplicit, ...reasons } = transition;
  const held = timeTrackingService.getActiveSession();
  const isElsewhere = isOfflineV2Enabled() && held !== null && held.projectId !== projectId;
  const attempted = { attemptedSiteId: site.id, attemptedSiteName: site.name };
  if (isElsewhere && !isExplicit) {
    const active = { activeProjectId: held.projectId, activeProjectName: held.projectName };
    report('guard_transition_blocked_missing_context', 'info', NEEDS_CONTEXT, { ...attempted, ...active, ...reasons });
  }
  if (held && !(isElsewhere && isExplicit)) {
    report('guard_local_session_active', 'info', 'already_checked_in_local');
    await seamlessTracking.clearSuppressedCheckInConflict();
    host.refreshSeamlessState();
    return refused('already_checked_in_local');
  }
  if (held) {
    const metadata = { fromProjectId: held.projectId, toProjectId: projectId, ...reasons };
    report('guard_local_transition_allowed', 'info', null, metadata);
  }

  if (isOpen(entry) && entry.projectId && entry.projectId !== projectId && !isExplicit) {
    const { projectId: activeProjectId, projectName: activeProjectName, _id: activeEntryId } = entry;
    const metadata = { ...attempted, activeProjectId, activeProjectName, activeEntryId, ...reasons };
    report('guard_server_transition_blocked_missing_context', 'info', NEEDS_CONTEXT, metadata);
  }
  if (held) return 'transition';
  if (!isOpen(entry)) return null;
  report('guard_server_entry_active', 'info', 'already_checked_in_server', { serverEntryId: entry._id });
  await showServerEntry(call, entry);
  host.refreshSeamlessState();
  return refused('already_checked_in_server');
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
  const entry = host.todayEntry();
  if (entry) await ignoringFailure(() => timeTrackingService.reconcileWithServer(entry));

  const transition: Transition = {
    triggerReason: context.triggerReason ?? null,
    reconciliationMode: context.reconciliationMode ?? null,
    isExplicit: hasExplicitAutoTransitionContext(context),
  };
  const obstacle = await findObstacle(call, transition, entry);
  if (obstacle && obstacle !== 'transition') return obstacle;

  if (isMobileNativeAttendanceAuthorityActive()) {
    const { reconciliationMode } = transition;
    const metadata = { siteId: site.id, siteName: site.name, configuredMode: 'native', reconciliationMode };
    report('native_authority_skip_js_commit', 'info', null, metadata);
    host.refreshSeamlessState();
    return PERSISTED;
  }
  if (!call.workerId) {
    const errorCode = 'worker_id_unavailable_for_auto_checkin';
    report('worker_identity_missing', 'failure', errorCode);
    throw new Error(errorCode);
  }

  const flags = readPolicyFlags(context);
  await keepScheduleFlag(call, flags);
  const options = { ...flags, decisionTimestampMs: context.decisionTimestampMs };
  if (isOfflineV2Enabled()) {
    await recordInLedger(call, context, options, obstacle === 'transition');
  } else if (!(await recordWithServer(call, context, { ...options, automatic: true }, transition, entry))) {
    return refused('auto_checkin_conflict_suppressed');
  }
  await startActivityPipeline(call, 'auto');
  host.refreshSeamlessState();
  return PERSISTED;
}

async function recordInLedger(
  call: Call,
  context: SeamlessCallbackContext,
  options: CheckInOptions,
  transitionAttempted: boolean,
): Promise<void> {
  const { projectId, projectName, workerId, report } = call;
  report('local_first_checkin_start', 'info', null, { strategy: 'offline_v2_local_first' });
  const result = transitionAttempted
    ? await timeTrackingService.transitionToProject(projectId, projectName, workerId!, options)
    : await timeTrackingService.checkIn(projectId, projectName, workerId!, null, { ...options, automatic: true });
  if (!result.success) {
    const { error, replicationStatus } = result;
    const metadata = { message: error || 'unknown', replicationStatus, transitionAttempted };
    report('local_first_checkin_failed', 'failure', 'local_first_checkin_failed', metadata);
    throw new Error(error || 'Local-first check-in failed');
  }
  call.host.hasLocalCheckIn = true;
  noteFallback(context, result);
  const { fallbackStep, operationId } = result;
  report('local_first_checkin_success', 'success', null, { fallbackStep, operationId, transitionAttempted });
}

/** Without the attendance ledger. False when the server already has the visit. */
async function recordWithServer(
  call: Call,
  context: SeamlessCallbackContext,
  options: CheckInOptions,
  { isExplicit, ...reasons }: Transition,
  todayEntry: ServerTimeEntry | null | undefined,
): Promise<boolean> {
  const { report, host } = call;
  const location = await getCurrentLocationString(call.projectId);
  if (!offlineSyncService.getStatus().isOnline) {
    report('offline_direct_local_checkin_start', 'info', null, { reason: 'device_offline' });
    await recordInstead(call, 'offline_direct', 'offline_direct_local_checkin_failed', context, options);
    report('offline_direct_local_checkin_success', 'success');
    return true;
  }

  report('server_mutation_start', 'info', null, { locationAvailable: location !== undefined });
  let answer: ServerCheckInAnswer;
  try {
    answer = await askServerForCheckIn(call, 'auto', location);
  } catch (error) {
    const message = extractSyncErrorMessage(error);
    report('server_mutation_failed', 'failure', 'server_checkin_failed', { message });
    const isSuppressed = await suppressTypedCheckInConflict(call, {
      ...reasons,
      conflict: extractCheckInConflictInfo(error),
      todayEntry,
      isExplicitTransition: isExplicit,
      decisionTimestampMs: context.decisionTimestampMs,
    });
    if (isSuppressed) {
      host.hasLocalCheckIn = false;
      return false;
    }
    if (isCheckInPolicyBlockError(error)) await refuseByPolicy(call, toUserFriendlyPolicyMessage(message));
    await recordInstead(call, 'server_mutation_failed', 'local_fallback_failed', context, options);
    return true;
  }
  report('server_mutation_success', 'success');
  await adoptServerCheckIn(call, answer, 'auto', context.decisionTimestampMs);
  return true;
}

async function recordInstead(
  call: Call,
  stagePrefix: 'server_mutation_failed' | 'offline_direct',
  failureStage: string,
  context: SeamlessCallbackContext,
  options: CheckInOptions,
): Promise<void> {
  try {
    await recordOnPhone(call, stagePrefix, context, options);
  } catch (error) {
    call.report(failureStage, 'failure', 'local_fallback_checkin_failed', { message: errorText(error) });
    throw error;
  }
}

async function refuseByPolicy(call: Call, message: string): Promise<never> {
  call.host.showError(message);
  await keepPolicyBlock(call, message);
  call.report('server_mutation_blocked_policy', 'info', 'checkin_blocked_policy', { message });
  throw new Error(`${POLICY_BLOCK_PREFIX}${message}`);
}
