import type { NativeManualFallbackCommand } from '#platform/attendanceCore';
import { hasEndedVisit } from '@/services/attendanceCore/authoritySubmit';
import { attendanceCoreModule } from '@/services/attendanceCore/module';
import {
  resolveManualSelfCheckPolicy,
  SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE,
} from '@/services/attendanceMode/manualSelfCheckPolicy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { reportFailure } from '@/services/offlineSync/reporting';
import { consentOwner, type SessionOwner, useAuthStore } from '@/store/authStore';
import { errorText } from '@/utils/errorText';
import { finiteOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { withTimeLimit } from '@/utils/timeLimit';
import type { NativeCommandAnswer } from '../nativeAttendanceResults';
import { timeTrackingService } from '../timeTrackingService';
import { endDutyWith } from '../timeTrackingService/dutyStop';
import type { CheckInOptions } from '../timeTrackingService/types';

export type ManualAction = 'checkin' | 'checkout';

export interface ManualCommandRequest
  extends Pick<
    CheckInOptions,
    | 'decisionTimestampMs'
    | 'manualOverride'
    | 'manualPhotoUri'
    | 'gpsAccuracyAtCheckin'
    | 'missingGps'
    | 'locationUnavailableReason'
    | 'supervisorReviewRequired'
  > {
  projectId?: string;
  projectName?: string;
  reasonCode: string;
  reasonMessage: string;
  source?: string | null;
}

/** The screen on which the worker acts. */
export interface ActingView {
  /** For whom the screen was drawn. */
  readonly owner: SessionOwner;
  refreshEntries(): Promise<void>;
  refreshNativeProjection(): Promise<unknown>;
}

const STEP_LIMIT_MS = 12_000;

/**
 * One command at a time on this phone, whichever screen it comes from. Until it is known what became of one, another
 * tap could begin or end a second visit.
 */
let isInFlight = false;

/** Has the native core begin or end a visit by the worker's own hand. Never rejects. */
export async function runNativeManualCommand(
  action: ManualAction,
  request: ManualCommandRequest,
  view: ActingView,
): Promise<NativeCommandAnswer> {
  const operationId = generateOperationId(`manual_${action}`);
  const refuse = (reason: string): NativeCommandAnswer => ({ accepted: false, reason, operationId });
  if (isInFlight) return refuse('native_manual_action_in_progress');

  const session = useAuthStore.getState();
  const owner = consentOwner(session);
  if (isOther(view.owner.workerId, owner.workerId)) return refuse('stale_auth_worker_mismatch');
  if (isOther(view.owner.companyId, owner.companyId)) return refuse('stale_auth_company_mismatch');
  const policy = resolveManualSelfCheckPolicy(pontajModeService.getConfig());
  if (action === 'checkin' && policy.selfCheckBlocked) {
    return refuse(policy.blockMessage ?? SUPERVISOR_ONLY_SELF_CHECK_BLOCK_MESSAGE);
  }

  const sessionGeneration = finiteOrNull(session.sessionGeneration);
  const command: NativeManualFallbackCommand = {
    ...describe(request),
    ...owner,
    action,
    operationId,
    sessionGeneration: sessionGeneration === null ? null : Math.trunc(sessionGeneration),
    canSelfClock: policy.canSelfClock,
    requiresSupervisorApproval: policy.requiresSupervisorApproval || request.supervisorReviewRequired === true,
  };
  isInFlight = true;
  let isOutcomeOpen = false;
  try {
    const submitted = submit(command);
    const answer = await withTimeLimit(submitted, STEP_LIMIT_MS, `native_manual_${action}_timeout`);
    if (answer.accepted === true) await carryOn(action, view);
    return answer;
  } catch (error) {
    const reason = errorText(error);
    if (!reason.includes('_timeout')) {
      // It may have failed after its work.
      view.refreshNativeProjection().catch(() => undefined);
      reportFailure(error, `native_manual_${action}_failed`);
      return { ...refuse(reason), errorCode: 'native_core_failed' };
    }
    isOutcomeOpen = true;
    void learnOutcome(action, view).finally(() => {
      isInFlight = false;
    });
    return { progressState: 'progress_unknown', reason, operationId };
  } finally {
    if (!isOutcomeOpen) isInFlight = false;
  }
}

function isOther(shown: string | null, signedIn: string | null): boolean {
  return !!shown && !!signedIn && shown !== signedIn;
}

function describe(request: ManualCommandRequest): Partial<NativeManualFallbackCommand> {
  const { projectId, projectName, reasonCode, reasonMessage, source, decisionTimestampMs: pressedAt } = request;
  const isWithoutGps = source === 'manual_no_gps';
  return {
    ...(projectId && { siteId: projectId }),
    ...(projectName && { siteName: projectName, projectName }),
    ...(pressedAt !== undefined && { pressedAgoMs: Math.max(0, phoneTime.now() - pressedAt) }),
    reasonCode,
    reasonMessage,
    source: source ?? 'mobile',
    manualOverride: request.manualOverride === true || isWithoutGps,
    missingGps: request.missingGps === true || isWithoutGps,
    manualPhotoUri: request.manualPhotoUri ?? null,
    gpsAccuracyAtCheckin: request.gpsAccuracyAtCheckin ?? null,
    locationUnavailableReason: request.locationUnavailableReason ?? null,
  };
}

/** The worker's own hand ends his duty and begins it again, however late the core answers. */
async function submit(command: NativeManualFallbackCommand): Promise<NativeCommandAnswer> {
  const ask = () => attendanceCoreModule.submitManualFallback(command);
  const answer = await (command.action === 'checkout' ? endDutyWith(timeTrackingService, ask, hasEndedVisit) : ask());
  if (answer?.accepted === true && command.action === 'checkin') {
    void timeTrackingService.clearExplicitDutyStop(command.companyId, command.workerId);
  }
  return answer ?? {};
}

/**
 * The core has recorded the transition: what follows only brings it to the screen and to the backend sooner. Nobody waits
 * for its sending: it may take a minute on a bad network, and whoever has left may be at his next site, and press at once.
 */
async function carryOn(action: ManualAction, view: ActingView): Promise<void> {
  const refresh = view.refreshNativeProjection();
  await withTimeLimit(refresh, STEP_LIMIT_MS, `native_manual_${action}_projection_refresh_timeout`).catch(
    warn('Native projection refresh timed out'),
  );
  void deliver(action, view);
}

/** Never rejects. */
async function deliver(action: ManualAction, view: ActingView): Promise<void> {
  const step = `native_manual_${action}`;
  await requestBackgroundSync(`manual_${action}`, `${step}_background_sync_timeout`);
  await view.refreshEntries().catch(warn(`Native manual ${action} entries refresh failed`));
  try {
    const { success, errors } = await offlineSyncService.forceSync();
    if (!success && errors.some((error) => /already.*progress/i.test(error))) {
      const reason = `manual_${action}_retry_already_in_progress`;
      await requestBackgroundSync(reason, `${step}_background_sync_retry_timeout`);
    }
  } catch (error) {
    warn(`Native manual ${action} sync failed`)(error);
  }
  // The synchronisation may have brought the transition into the ledger just now.
  const reload = timeTrackingService.refreshActiveSessionFromStorage();
  await withTimeLimit(reload, STEP_LIMIT_MS, `${step}_reload_timeout`).catch(
    warn(`Native manual ${action} reload failed`),
  );
}

async function requestBackgroundSync(reason: string, failure: string): Promise<void> {
  const request = attendanceCoreModule.requestImmediateBackgroundSync(reason);
  await withTimeLimit(request, STEP_LIMIT_MS, failure).catch(() => undefined);
}

/** The core did not say in time what it did. Its projection and its outbox will. */
async function learnOutcome(action: ManualAction, view: ActingView): Promise<void> {
  const step = `native_manual_${action}_progress_unknown`;
  try {
    const refresh = view.refreshNativeProjection();
    await withTimeLimit(refresh, STEP_LIMIT_MS, `${step}_projection_reconciliation_timeout`);
    await withTimeLimit(offlineSyncService.forceSync(), STEP_LIMIT_MS, `${step}_sync_reconciliation_timeout`);
  } catch (error) {
    warn(`Native manual ${action} progress_unknown reconciliation failed`)(error);
  }
}

export function warn(what: string): (error: unknown) => void {
  return (error) => console.warn(`[useTimeTracking] ${what}:`, error);
}
