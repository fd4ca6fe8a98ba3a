/*
 * Ends the held visit and tells the worker how it ended. checkOut decides whether the worker's
 * duty ends as well, and runs service.legacyCheckOut either way. That path takes the busy flag and
 * the mutex, refuses where it must, then finds a place, stops sensing and has
 * service.recordCheckOut write the departure. The held session is cleared once that answer is no
 * error; until then a refusal leaves the visit open. A forgotten visit is the odd case: it is
 * closed on the phone, yet the worker gets a refusal that explains why.
 */
import { offlineDb } from '@/database/asyncStorageDb';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { messageOf, reportFailure } from '@/services/offlineSync/reporting';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { beganAhead } from '@/services/sessionAuthority/forgottenVisit';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { attempt } from '@/utils/attempt';
import { finiteOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { answerWithin } from '@/utils/timeLimit';
import { hoursBetween } from '../../nativeAttendanceResults';
import { endDutyWith } from '../dutyStop';
import { holdSession } from '../heldSession';
import type { TimeTrackingService } from '../index';
import { hasWorkerIdentityMismatch, resolveAuthenticatedWorkerId } from '../owner';
import { findActivitySensing } from '../partners';
import { releaseClassifications, stopActivityRecognitionForSession } from '../sensing';
import { SIDECAR_STOP_LIMIT_MS, startSidecar } from '../sidecars';
import type { ActiveSession, CheckOutOptions, CheckOutResult } from '../types';
import { FORGOTTEN } from './ledger';
import { type Ending, FOREIGN_SESSION, MISSING_COMPANY, type Refusal, toEntry, versionRefusal } from './recording';

/**
 * This text and the next go out with success false although the session is already cleared, which
 * is why both tell the worker that he may check in again.
 */
const LEFT_TO_OFFICE =
  'Tura a rămas deschisă prea mult. Firma completează ora la care ai plecat. Te poți ponta din nou.';
const CLOCK_WAS_AHEAD =
  'Ora telefonului a fost schimbată în timpul turei. Firma completează orele turei. Te poți ponta din nou.';

const refuse = (refusal: Refusal): CheckOutResult => ({ success: false, ...refusal });

/** The first that applies is what the worker is told. */
const REFUSALS: readonly ((session: ActiveSession) => string | null)[] = [
  versionRefusal,
  () => (resolveCriticalTelemetryContext().companyId ? null : MISSING_COMPANY),
  () =>
    offlineDb.getReadOnlyMode()
      ? 'Stocarea locală este în mod protejat. Nu pot salva check-out-ul pentru sincronizare.'
      : null,
  ({ workerId }) => (hasWorkerIdentityMismatch(resolveAuthenticatedWorkerId(), workerId) ? FOREIGN_SESSION : null),
];

/** Where the worker has finished it also ends his duty, unless the visit goes on. */
export async function checkOut(
  service: TimeTrackingService,
  notes?: string | null,
  options: CheckOutOptions = {},
): Promise<CheckOutResult> {
  // Without an explicit endsDuty, a check-out by hand ends the duty and an automatic one does not.
  // The predicate passes on success, so endDutyWith can tell a recorded end from a refusal.
  const { endsDuty = !options.automatic } = options;
  const endVisit = () => service.legacyCheckOut(notes, options);
  return endsDuty ? endDutyWith(service, endVisit, ({ success }) => success) : endVisit();
}

/** Records a check-out where no native core decides attendance. Until it is recorded the visit goes on. */
export async function legacyCheckOut(
  service: TimeTrackingService,
  notes?: string | null,
  options: CheckOutOptions = {},
): Promise<CheckOutResult> {
  const isBusy = service.isCheckingIn || service.isCheckingOut;
  if (isBusy || (service.isTransitioning && !options.allowDuringTransition)) {
    return refuse({ error: 'Checkout în curs...' });
  }
  // Set in the same turn as the test above, before the wait for the mutex, so that a second tap
  // meets the flag.
  service.isCheckingOut = true;
  const release = await service.acquireOperationMutex();
  try {
    // The copy keeps what is recorded below steady if fields of the held session are assigned
    // during the awaits.
    const session = service.activeSession && { ...service.activeSession };
    if (!session) return refuse({ error: 'Nu ești pontat' });
    // All the checks run here, and the first that is not null wins, so their order decides the
    // message and not which of them are called.
    const refusal = REFUSALS.map((findRefusal) => findRefusal(session)).find((error) => error !== null);
    return refusal ? refuse({ error: refusal }) : await endVisit(service, session, notes || null, options);
  } catch (error) {
    return refuse(unexpected(error));
  } finally {
    service.isCheckingOut = false;
    release();
  }
}

/**
 * Serves two places: the outer catch, and a rejected recordCheckOut, which becomes an ordinary
 * refusal so that endVisit can still resume tracking.
 */
function unexpected(error: unknown): Refusal {
  reportFailure(error, 'checkout_error');
  return { error: `Eroare la check-out: ${messageOf(error)}` };
}

async function endVisit(
  service: TimeTrackingService,
  session: ActiveSession,
  notes: string | null,
  options: CheckOutOptions,
): Promise<CheckOutResult> {
  const { workerId, projectId, checkInTime } = session;
  const place = {
    workerId,
    projectId,
    sessionId: session.offlineV2SessionId,
    entryId: session.offlineV2EntryId ?? session.localEntryId,
  };
  // The duty of a worker who leaves by hand is over: only what was noted before may be used.
  const location = await (options.automatic
    ? service.getCurrentLocation(place)
    : service.getLocationFallback(place, true));
  // Without a decision time from the caller, the clock is read after the wait for a place.
  const decidedAt = Math.round(finiteOrNull(options.decisionTimestampMs) ?? phoneTime.now());
  // Such a departure is logged and not refused, so a phone clock that was set back does not keep
  // the worker checked in.
  if (decidedAt < checkInTime) {
    console.warn(
      '[TimeTracking] Negative duration detected (clock drift): checkInTime=%d, now=%d',
      checkInTime,
      decidedAt,
    );
  }
  // The summary of activities comes out of stopping the collection and belongs to the ending, so
  // this has to precede it.
  const { activitySummary, isStopped } = await stopSensing(service, session);
  const { companyId = '' } = resolveCriticalTelemetryContext();
  const hoursWorked = hoursBetween(checkInTime, decidedAt);
  const { leavesEndToOffice } = options;
  const departure = { checkOutTime: decidedAt, hoursWorked, location, notes };
  const ending: Ending = { companyId, ...departure, activitySummary, leavesEndToOffice };
  const recorded = await service.recordCheckOut(session, ending).catch(unexpected);
  // The visit goes on. Sensing is resumed for an automatic check-out alone, and then only if
  // stopSensing had really stopped it; after a refused check-out by hand it stays off.
  if ('error' in recorded) {
    if (options.automatic && isStopped) await service.resumeTrackingAfterCheckoutFailure(session);
    return refuse({ hoursWorked, activitySummary, ...recorded });
  }

  service.transitions += 1;
  startSidecar('post_commit_checkout_recovery_cleanup_timeout', () => stateRecoveryService.endSession());
  holdSession(service, null);
  await service
    .saveActiveSession()
    .catch((error) => reportFailure(error, 'post_commit_checkout_active_session_clear_failed'));
  // The session is passed along because the service no longer holds it by now.
  startSidecar('post_commit_checkout_mirror_cleanup_timeout', () =>
    service.syncCanonicalSessionMirrors(null, {
      clearNativeProjectionReason: 'checkout_completed',
      clearNativeProjectionSession: session,
    }),
  );
  service.recordLocalAuthoritySource('none');
  service.notifyListeners();
  // The recorded time wins over the one decided here. With a check-in at 08:00 and a tap at 17:00,
  // an earlier attempt recorded at 16:00 gives 8 hours, not 9.
  const { checkOutTime = decidedAt, ...answer } = recorded;
  // Checked after the session is cleared, so the refusal does not leave the visit held.
  if (answer.fallbackReason === FORGOTTEN) {
    return refuse({ error: beganAhead(checkInTime, checkOutTime) ? CLOCK_WAS_AHEAD : LEFT_TO_OFFICE, ...answer });
  }
  const ended = { ...ending, checkOutTime, hoursWorked: hoursBetween(checkInTime, checkOutTime) };
  const entry = toEntry(session, ended);
  return { success: true, hoursWorked: ended.hoursWorked, entry, ...answer, activitySummary };
}

/** Before the check-out is recorded, so that nothing is sensed after it. */
async function stopSensing(service: TimeTrackingService, session: ActiveSession) {
  const sensing = findActivitySensing();
  if (!sensing) return { activitySummary: null, isStopped: false };
  const wasListening = releaseClassifications(service);
  const isFusionStopped = attempt(() => {
    sensing.sensorFusionService.stop();
    return true;
  });
  // A failed stop counts as no summary, and both waits are limited so that slow sensors cannot
  // hold up the check-out.
  const stopped = sensing.activityCollectionService.stopCollection().catch(() => null);
  const activitySummary = (await answerWithin(stopped, SIDECAR_STOP_LIMIT_MS)) ?? null;
  await answerWithin(stopActivityRecognitionForSession(service, session), SIDECAR_STOP_LIMIT_MS);
  // One sign is enough. False needs all of these: nothing was listening, the fusion stop threw, no
  // summary came, and the mode keeps tracking between visits. The caller then resumes nothing.
  const isStopped =
    wasListening || isFusionStopped === true || !keepsTrackingAfterCheckOut() || activitySummary !== null;
  return { activitySummary, isStopped };
}

/**
 * A mode that cannot be read counts as none of the three.
 */
function keepsTrackingAfterCheckOut(): boolean {
  const mode = attempt(() => pontajModeService.getConfig().mode);
  return mode === 'full_auto' || mode === 'scheduled_auto' || mode === 'semi_auto';
}
