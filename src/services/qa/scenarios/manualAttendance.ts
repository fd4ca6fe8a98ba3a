/*
 * Checks a worker in or out through the native core, as a QA link asks, and judges the outcome by
 * the session that is open afterwards. The core's yes is not enough: its transition must first be
 * taken over into the ledger and the active session read again from storage. Both scenarios go
 * through playScenario, which supplies the state before and stores the result. Refusals and errors
 * of the core become verdicts with a reason instead of being thrown.
 */
import type { NativeManualFallbackAnswer, NativeManualFallbackCommand } from '#platform/attendanceCore';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import {
  resolveManualSelfCheckPolicy,
  SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE,
} from '@/services/attendanceMode/manualSelfCheckPolicy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { isRuntimeSiteKey, resolveOutboundProjectId } from '@/services/foundation/outboundIdentity';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { type ActiveSession, timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { errorText } from '@/utils/errorText';
import { type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { isSameOpenVisit, playScenario, refuse, type Scene, type Verdict } from './frame';
import type { QaScenarioRequest } from './request';

const MAX_NATIVE_ROWS = 25;

/**
 * Values are unknown because they are trimmed and checked below; whatever is missing or blank
 * counts as null.
 */
type IdentityInput = Partial<
  Record<
    | 'projectId'
    | 'projectName'
    | 'siteId'
    | 'siteName'
    | 'runtimeCandidateKey'
    | 'targetProjectId'
    | 'targetProjectName',
    unknown
  >
>;

/** Which site and which project a link means, as the native core tells them apart. */
export function resolveQaManualAttendanceIdentity(input: IdentityInput) {
  // Matched by position: both lists must keep the same order, and a swap would not be caught by
  // the types.
  const [givenProjectId, givenProjectName, givenSiteId, givenSiteName, givenKey, targetProjectName] = [
    input.projectId,
    input.projectName,
    input.siteId,
    input.siteName,
    input.runtimeCandidateKey,
    input.targetProjectName,
  ].map(trimmedOrNull);
  // A project id serves as the key only if it has the form of a runtime site key. With siteId
  // "s-1" and projectId "p-a" the key and the site are both "s-1"; with an ordinary "p-a" alone
  // the key is null and the site is "p-a".
  const runtimeCandidateKey =
    givenKey || givenSiteId || (isRuntimeSiteKey(givenProjectId) ? givenProjectId! : null) || null;
  const siteId = givenSiteId || runtimeCandidateKey || givenProjectId || null;
  // Handed on as given, unlike the trimmed fields above.
  const { targetProjectId } = input;
  const outbound = resolveOutboundProjectId({ projectId: givenProjectId, siteId, targetProjectId });
  // Names stand in for each other. "Bloc" as the only name serves for site and project; with a
  // targetProjectName "Turn" beside it, the site stays "Bloc" and the project becomes "Turn".
  const siteName = givenSiteName || givenProjectName || targetProjectName || null;
  return {
    siteId,
    projectId: outbound?.projectId ?? null,
    siteName,
    projectName: targetProjectName || givenProjectName || siteName,
    runtimeCandidateKey,
  };
}

const ownerFields = () => {
  const { companyId = null, sessionGeneration = null } = resolveCriticalTelemetryContext();
  return { companyId, sessionGeneration };
};

/** The way of every native transition: into the ledger, and from there to whoever shows the open visit. */
async function takeOver(reason: string, workerId: string) {
  // Only a nudge: if it fails, the rows that are already there are still taken over.
  await attendanceCoreModule.requestImmediateBackgroundSync(reason).catch(() => undefined);
  const materializationResult = await offlineSyncService.materializeAttendanceCoreOutboxToLocal(MAX_NATIVE_ROWS, {
    claimOwner: 'qa_scenario',
    attemptPhase: 'generic_early',
    deferToStartupRecovery: false,
    workerId,
  });
  // Must follow the materialization, since callers judge by the active session right after this
  // returns.
  await timeTrackingService.refreshActiveSessionFromStorage();
  return materializationResult;
}

/**
 * Here the ids and names are required, while the resolver may give null for them; checkIn fills
 * the gaps.
 */
interface CheckInPlace {
  projectId: string;
  projectName: string;
  siteId: string;
  siteName: string;
  runtimeCandidateKey: string | null;
}

/**
 * Asks the policy before the core, so a worker who may not clock himself in causes no command at
 * all. isForbidden tells this refusal from one by the core.
 */
async function submitCheckIn(place: CheckInPlace, workerId: string) {
  const operationId = generateOperationId('qa_manual_checkin');
  const policy = resolveManualSelfCheckPolicy(pontajModeService.getConfig());
  if (policy.selfCheckBlocked) {
    const reason = policy.blockMessage ?? SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE;
    return { isForbidden: true, answer: { accepted: false, reason, operationId } };
  }
  const { canSelfClock, requiresSupervisorApproval } = policy;
  const command: NativeManualFallbackCommand = {
    action: 'checkin',
    ...place,
    workerId,
    ...ownerFields(),
    canSelfClock,
    requiresSupervisorApproval,
    operationId,
    reasonCode: 'qa_manual_checkin_native_authority',
    reasonMessage: 'QA manual check-in confirmed in native authority mode',
  };
  // A rejected call becomes an ordinary answer with accepted false, so checkIn has only one shape
  // to handle.
  const answer = await attendanceCoreModule
    .submitManualFallback(command)
    .catch((error): NativeManualFallbackAnswer & { message: string } => ({
      accepted: false,
      reason: 'native_manual_checkin_failed',
      message: errorText(error),
    }));
  return { isForbidden: false, answer };
}

async function checkIn(
  request: QaScenarioRequest,
  { before: { session }, workerId: signedInId, after }: Scene,
): Promise<Verdict> {
  const identity = resolveQaManualAttendanceIdentity(request);
  const { projectId, projectName } = identity;
  const project = { id: projectId, name: projectName };
  const early = (reason: string) => refuse(reason, { project, findings: { checkInResult: null } });
  // The worker of the open session goes first; the signed-in one counts only when nothing is open.
  const workerId = session?.workerId ?? signedInId;
  if (!workerId) return early('missing_worker_id');
  if (!projectId || !projectName) return early('missing_project_identity');

  const isRequested = (open: ActiveSession | null) => open?.projectId === projectId && open.workerId === workerId;
  // Null means that the core shows no project, which is not the same as false: it shows another
  // one.
  const isShown = (nativeProjectId: string | null) => (nativeProjectId === null ? null : nativeProjectId === projectId);
  // Asking again for the open project passes without a command. With "p-a" open, a link for "p-a"
  // gives "already_active" and one for "p-b" is refused just below.
  if (isRequested(session)) {
    const { nativeProjectId } = await after();
    return {
      isPassed: true,
      reason: 'already_active',
      localPreserved: true,
      nativeProjectionPreserved: isShown(nativeProjectId),
      project,
      findings: { checkInResult: { success: true, reason: 'already_active' } },
    };
  }
  if (session) return early('different_local_session_already_active');

  // The overrides come after the spread, so they replace the nulls of the identity: without a
  // site, the project stands in for it.
  const place = {
    ...identity,
    projectId,
    projectName,
    siteId: identity.siteId ?? projectId,
    siteName: identity.siteName ?? projectName,
  };
  const { isForbidden, answer: nativeResult } = await submitCheckIn(place, workerId);
  const mode = 'native_authority';
  let isPassed = false;
  let reason: string;
  let checkInResult: PlainRecord;
  // Anything but a plain true counts as a rejection. Even then the check-in passes only if the
  // session now open has the requested project and worker.
  if (nativeResult.accepted === true) {
    const materializationResult = await takeOver('qa_manual_checkin', workerId);
    isPassed = isRequested(timeTrackingService.getActiveSession());
    reason = isPassed ? 'checkin_committed' : 'native_materialization_timeout';
    checkInResult = { success: isPassed, mode, nativeResult, materializationResult };
  } else {
    const error = trimmedOrNull(nativeResult.reason) ?? 'native_manual_checkin_rejected';
    await timeTrackingService.refreshActiveSessionFromStorage();
    // A refusal by the policy is always "checkin_failed" here, with its message kept as error in
    // checkInResult. A refusal by the core gives its own reason.
    reason = isForbidden ? 'checkin_failed' : error;
    checkInResult = { success: false, mode, error, nativeResult };
  }
  // Taken last, so that the record shows the session after the takeover.
  const { nativeProjectId } = await after();
  return {
    isPassed,
    reason,
    nativeProjectionPreserved: isShown(nativeProjectId),
    project,
    findings: { checkInResult },
  };
}

/** Without an open visit there may still be one that has not come to rest. */
async function judgeNothingOpen({ before: { authority }, after }: Scene): Promise<Verdict> {
  // No command is sent. It passes with "no_local_session" only if the core shows no project and
  // the authority from before reports nothing stale, recoverable, unclean or in conflict; a single
  // one of these gives "local_session_unavailable".
  const { nativeProjectId } = await after();
  const isPending =
    nativeProjectId !== null ||
    authority.staleNativeProjection ||
    authority.recoverableNativeCheckout ||
    authority.nativeMaterializationState !== 'clean' ||
    authority.conflicts.length > 0;
  const reason = isPending ? 'local_session_unavailable' : 'no_local_session';
  return { isPassed: !isPending, reason, findings: { checkOutResult: { success: !isPending, reason } } };
}

async function checkOut(request: QaScenarioRequest, scene: Scene): Promise<Verdict> {
  const { session } = scene.before;
  if (!session) return judgeNothingOpen(scene);
  // The open session decides what is ended, not the link: with "p-a" open, a link for "p-b" ends
  // "p-a", although the verdict names "p-b" as the requested project.
  const { projectId, workerId } = session;
  const projectName = session.projectName || request.projectName;
  const mode = 'native_authority';
  let isAccepted = false;
  let checkOutResult: PlainRecord;
  try {
    const answer = await attendanceCoreModule.submitManualFallback({
      action: 'checkout',
      siteId: projectId,
      projectId,
      siteName: projectName,
      projectName,
      workerId,
      ...ownerFields(),
      operationId: generateOperationId('qa_manual_checkout'),
      reasonCode: 'qa_manual_checkout_native_authority',
      reasonMessage: 'QA manual check-out confirmed in native authority mode',
    });
    // Comes before isAccepted is set, so a takeover that throws is reported as
    // "manual_checkout_failed", even if the core had said yes.
    await takeOver('qa_manual_checkout', workerId);
    isAccepted = answer.accepted === true;
    checkOutResult = { ...answer, success: isAccepted, mode };
  } catch (error) {
    checkOutResult = { success: false, mode, error: errorText(error) };
  }
  const { session: sessionAfter } = await scene.after();
  // Both are needed. Accepted with a session still open gives "native_materialization_timeout",
  // and success in the findings is then set back to false.
  const isPassed = isAccepted && sessionAfter === null;
  return {
    isPassed,
    reason: isPassed
      ? 'manual_checkout_applied'
      : isAccepted
        ? 'native_materialization_timeout'
        : 'manual_checkout_failed',
    localPreserved: isSameOpenVisit(session, sessionAfter),
    project: { id: request.projectId ?? projectId, name: request.projectName ?? projectName },
    findings: { checkOutResult: { ...checkOutResult, success: isPassed } },
  };
}

/**
 * Neither scenario gives a prepare step, so playScenario first initializes time tracking and
 * refreshes the session from storage; the state before is thus the stored one.
 */
export const runAttendanceManualCheckInScenario = (request: QaScenarioRequest) =>
  playScenario(request, (scene) => checkIn(request, scene));

export const runAttendanceManualCheckOutScenario = (request: QaScenarioRequest) =>
  playScenario(request, (scene) => checkOut(request, scene));
