/*
 * Takes a worker's wish to check in through three stages: refusals, recording, and the steps that
 * follow a recorded visit. legacyCheckIn holds the busy flag and the operation mutex for the whole
 * of it and turns a thrown error into a refusal. Inside, the session and the NewCheckIn are built
 * from the same check-in time, so that both name the same visit, and service.recordCheckIn gets
 * the two together. The session becomes the held one after that answer, and mirrors, crash record
 * and tracking start behind it as sidecars.
 */
import { offlineDb } from '@/database/asyncStorageDb';
import { messageOf, reportFailure } from '@/services/offlineSync/reporting';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { sessionAuthorityResolver } from '@/services/sessionAuthority/sessionAuthorityResolver';
import { dropUndefined, finiteOrNull, trimmedOrNull } from '@/utils/plainData';
import { toRomaniaDateKey } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { activityPlacementService } from '../../activityPlacementService';
import { getManualSelfCheckPolicy, selfCheckRefusal } from '../checkIn';
import { holdSession } from '../heldSession';
import type { TimeTrackingService } from '../index';
import { toLocationText } from '../location';
import { startCrashRecord } from '../mirrors';
import { hasWorkerIdentityMismatch, resolveAuthenticatedWorkerId } from '../owner';
import { syncEngine } from '../partners';
import { canSenseForSession, startTrackingRuntime } from '../sensing';
import { startSidecar } from '../sidecars';
import type { ActiveSession, CheckInOptions, CheckInResult, ServerOpenEntry } from '../types';
import {
  type CheckInEvidence,
  createIdempotencyKey,
  FOREIGN_SESSION,
  MISSING_COMPANY,
  type NewCheckIn,
  type Refusal,
  toEntry,
  versionRefusal,
} from './recording';

interface Wish {
  projectId: string;
  projectName: string;
  workerId: string;
  serverEntry?: ServerOpenEntry | null;
  options: CheckInOptions;
}

const refuse = (refusal: Refusal): CheckInResult => ({ success: false, ...refusal });

/** The first that applies is what the worker is told. */
const REFUSALS: readonly ((wish: Wish) => Refusal | string | null)[] = [
  ({ workerId }) => (workerId ? null : 'Worker ID lipsă'),
  versionRefusal,
  ({ workerId }) => (hasWorkerIdentityMismatch(resolveAuthenticatedWorkerId(), workerId) ? FOREIGN_SESSION : null),
  ({ projectId }) =>
    typeof projectId === 'string' && projectId !== '' && !/^\d+$/.test(projectId)
      ? null
      : `Format ID proiect invalid: "${projectId}". Se așteaptă un ID Convex valid.`,
  ({ projectName }) => (trimmedOrNull(projectName) ? null : 'Numele proiectului lipsește'),
  () => selfCheckRefusal(getManualSelfCheckPolicy()),
  () =>
    offlineDb.getReadOnlyMode()
      ? {
          error: 'Stocarea locală este în mod protejat. Reporniți aplicația și verificați spațiul de stocare.',
          replicationStatus: 'local_saved_not_replicated',
        }
      : null,
];

/**
 * Records a check-in where no native core decides attendance. `serverEntry` is the open entry that the server reports,
 * null when it reports none, and undefined when unknown.
 */
export async function legacyCheckIn(
  service: TimeTrackingService,
  projectId: string,
  projectName: string,
  workerId: string,
  serverEntry?: ServerOpenEntry | null,
  options: CheckInOptions = {},
): Promise<CheckInResult> {
  // The flags are tested before the mutex, so a second tap is answered at once instead of waiting
  // its turn and checking in again. allowDuringTransition lifts the transition test alone; a
  // running check-in or check-out still refuses.
  const isBusy = service.isCheckingIn || service.isCheckingOut;
  if (isBusy || (service.isTransitioning && !options.allowDuringTransition)) {
    return refuse({ error: 'Check-in în curs de procesare' });
  }
  // No await lies between the test and this line, so two calls cannot both get past it.
  service.isCheckingIn = true;
  const release = await service.acquireOperationMutex();
  try {
    // The await matters: without it the finally block would release the mutex while the recording
    // still runs, and a rejection would miss the catch.
    return await record(service, { projectId, projectName, workerId, serverEntry, options });
  } catch (error) {
    reportFailure(error, 'checkin_error');
    return refuse({ error: `Eroare la pontare: ${messageOf(error)}` });
  } finally {
    service.isCheckingIn = false;
    release();
  }
}

async function record(service: TimeTrackingService, wish: Wish): Promise<CheckInResult> {
  const { projectId, projectName, workerId, serverEntry, options } = wish;
  for (const findRefusal of REFUSALS) {
    const refusal = findRefusal(wish);
    if (refusal) return refuse(typeof refusal === 'string' ? { error: refusal } : refusal);
  }
  // A held visit gives way in one case: the server reports no open entry (null) and nothing waits
  // to be sent. An undefined serverEntry means unknown and keeps the refusal, and so does null
  // with one pending row, since that row may be the very check-in the server has not heard of.
  if (service.activeSession) {
    if (serverEntry !== null || hasPendingSync()) {
      return refuse({ error: 'Ești deja pontat. Fă check-out mai întâi.', errorCode: 'already_checked_in' });
    }
    await service.forceReset(false);
  }

  // He is at work from his tap on, however long his position takes.
  const checkInTime = Math.round(finiteOrNull(options.decisionTimestampMs) ?? phoneTime.now());
  const fix = await service.getCurrentLocation({ workerId, projectId });
  // Read after the wait for the position, so the company and generation are those of the login at
  // the time of recording.
  const { companyId, sessionGeneration } = resolveCriticalTelemetryContext();
  if (!companyId) return refuse({ error: MISSING_COMPANY });
  const evidence = toEvidence(options);
  // Values that are missing leave no key behind. A null fix, or evidence that says GPS is missing,
  // both end as undefined here, so checkInLocation is then absent even if a position was found.
  const session = dropUndefined<ActiveSession>({
    workerId,
    projectId,
    projectName,
    checkInTime,
    clockOffsetMs: serverTimeOffsetService.currentOffsetMs() ?? undefined,
    checkInLocation: (!evidence.missing_gps && fix) || undefined,
    date: toRomaniaDateKey(checkInTime),
    sessionGeneration,
    localEntryId: `local-${checkInTime}`,
    declaredPlacement: await activityPlacementService.getDeclaredPlacement(),
  });
  const checkIn: NewCheckIn = {
    localEntryId: `local-${checkInTime}`,
    companyId,
    workerId,
    projectId,
    checkInTs: checkInTime,
    dateKey: session.date,
    location: toLocationText(session.checkInLocation),
    idempotencyKey: createIdempotencyKey('checkin', workerId, checkInTime),
    evidence,
  };

  // Before the pointer: that alone would show a visit of which the server never hears.
  const recorded = await service.recordCheckIn(session, checkIn);
  // A refusal that carries an entry means that the visit is kept all the same. It runs through the
  // steps below like a success and is handed back as a refusal at the end; a refusal without an
  // entry stops here, with nothing held.
  if ('error' in recorded && !recorded.entry) return refuse(recorded);
  service.transitions += 1;
  holdSession(service, session);
  // The check-in is already recorded, so a failed save is reported and does not turn the answer
  // into a refusal.
  await service
    .saveActiveSession()
    .catch((error) => reportFailure(error, 'post_commit_checkin_active_session_save_failed'));
  startSidecar('post_commit_checkin_mirror_sync_timeout', () => sessionAuthorityResolver.syncLocalMirrors(session));
  // commitCheckIn in the ledger writes offlineV2EntryId into this same session object, so its
  // presence tells which store took the check-in.
  service.recordLocalAuthoritySource(session.offlineV2EntryId ? 'offline_v2' : 'legacy');

  // A check-in by hand lifts an earlier stop of duty; an automatic one leaves it standing.
  if (!options.automatic) await service.clearExplicitDutyStop(companyId, workerId);
  startSidecar('post_save_checkin_recovery_start_timeout', () => startCrashRecord(session));
  startSidecar('post_commit_checkin_tracking_sidecar_timeout', async () => {
    if (canSenseForSession(session)) await startTrackingRuntime(service, session);
  });
  service.notifyListeners();

  return 'error' in recorded
    ? refuse(recorded)
    : { success: true, entry: toEntry(session), replicationStatus: 'queued_for_sync', ...recorded };
}

/**
 * Rows being sent count as pending too, because their outcome is not known yet.
 */
function hasPendingSync(): boolean {
  const { isSyncing, pendingCount, criticalPendingCount } = syncEngine().getStatus();
  return isSyncing || pendingCount > 0 || criticalPendingCount > 0;
}

/**
 * A check-in by hand without GPS forces several fields at once: { manualSource: 'manual_no_gps' }
 * alone gives that source, true for review, override and missing_gps, and 'gps_accuracy_too_low'
 * as the reason unless the options name another. A policyBehavior outside the two known words
 * becomes null.
 */
function toEvidence(options: CheckInOptions): CheckInEvidence {
  const isWithoutGps = options.manualSource === 'manual_no_gps';
  const { policyBehavior } = options;
  return {
    source: isWithoutGps ? 'manual_no_gps' : 'mobile',
    policy_flag: trimmedOrNull(options.policyFlag),
    policy_behavior: policyBehavior === 'block' || policyBehavior === 'flag_not_block' ? policyBehavior : null,
    supervisor_review_required: isWithoutGps || options.supervisorReviewRequired === true,
    manual_override: isWithoutGps || options.manualOverride === true,
    manual_photo_uri: trimmedOrNull(options.manualPhotoUri),
    gps_accuracy_at_checkin: finiteOrNull(options.gpsAccuracyAtCheckin),
    missing_gps: isWithoutGps || options.missingGps === true,
    location_unavailable_reason:
      trimmedOrNull(options.locationUnavailableReason) ?? (isWithoutGps ? 'gps_accuracy_too_low' : null),
  };
}
