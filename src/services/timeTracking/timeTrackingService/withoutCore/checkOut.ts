import { isOfflineV2Enabled } from '@/config/featureFlags';
import { offlineDb } from '@/database/asyncStorageDb';
import { findOfflineV2Store } from '@/database/findLedger';
import type { OfflineV2Store } from '@/database/offlineV2';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { messageOf, reportFailure } from '@/services/offlineSync/reporting';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { beganAhead, interruptForgottenVisit, isForgotten } from '@/services/sessionAuthority/forgottenVisit';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { attempt } from '@/utils/attempt';
import { finiteOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { serverTimeOffsetService } from '@/utils/time/serverTimeOffsetService';
import { answerWithin } from '@/utils/timeLimit';
import { hoursBetween } from '../../nativeAttendanceResults';
import { holdSession } from '../heldSession';
import type { TimeTrackingService } from '../index';
import { toLocationText } from '../location';
import { hasWorkerIdentityMismatch, resolveAuthenticatedWorkerId } from '../owner';
import { type ActivitySummary, findActivitySensing } from '../partners';
import { releaseClassifications, stopActivityRecognitionForSession } from '../sensing';
import { SIDECAR_STOP_LIMIT_MS, startSidecar } from '../sidecars';
import type { ActiveSession, CheckOutOptions, CheckOutResult, GeoPoint, TimeEntry } from '../types';
import type { QueuedResult } from '../withoutLedger/failSafeQueue';
import { findLocalEntry, findRecordedCheckOut, finishRecordedCheckOut } from '../withoutLedger/queuedCheckOut';
import { createIdempotencyKey, FOREIGN_SESSION, isStorageFull, MISSING_COMPANY, versionRefusal } from './recording';

type Refusal = Omit<CheckOutResult, 'success'> & { error: string };

const FORGOTTEN = 'max_shift_timeout';
const LEFT_TO_OFFICE = 'Tura a rămas deschisă prea mult. Biroul îi trece ora plecării. Te poți ponta din nou.';
const CLOCK_WAS_AHEAD =
  'Ora telefonului a fost schimbată în timpul turei. Biroul îi trece orele. Te poți ponta din nou.';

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

/** By the worker's own hand it also ends his duty, whatever becomes of the visit. */
export async function checkOut(
  service: TimeTrackingService,
  notes?: string | null,
  options: CheckOutOptions = {},
): Promise<CheckOutResult> {
  if (!options.automatic) await service.stopExplicitDuty();
  return service.legacyCheckOut(notes, options);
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
  service.isCheckingOut = true;
  const release = await service.acquireOperationMutex();
  try {
    const session = service.activeSession && { ...service.activeSession };
    if (!session) return refuse({ error: 'Nu ești pontat' });
    const refusal = REFUSALS.map((findRefusal) => findRefusal(session)).find((error) => error !== null);
    return refusal ? refuse({ error: refusal }) : await endVisit(service, session, notes || null, options);
  } catch (error) {
    return refuse(unexpected(error));
  } finally {
    service.isCheckingOut = false;
    release();
  }
}

function unexpected(error: unknown): Refusal {
  reportFailure(error, 'checkout_error');
  return { error: `Eroare la check-out: ${messageOf(error)}` };
}

interface Ending {
  companyId: string;
  checkOutTime: number;
  hoursWorked: number;
  location: GeoPoint | null;
  notes: string | null;
  activitySummary: ActivitySummary | null;
}

async function endVisit(
  service: TimeTrackingService,
  session: ActiveSession,
  notes: string | null,
  options: CheckOutOptions,
): Promise<CheckOutResult> {
  const { workerId, projectId, projectName, checkInTime } = session;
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
  const checkOutTime =
    (await findRecordedCheckOut(session))?.checkOutTime ??
    Math.round(finiteOrNull(options.decisionTimestampMs) ?? phoneTime.now());
  if (checkOutTime < checkInTime) {
    console.warn(
      '[TimeTracking] Negative duration detected (clock drift): checkInTime=%d, now=%d',
      checkInTime,
      checkOutTime,
    );
  }
  const hoursWorked = hoursBetween(checkInTime, checkOutTime);
  const { activitySummary, isStopped } = await stopSensing(service, session);
  const { companyId = '' } = resolveCriticalTelemetryContext();
  const ending: Ending = { companyId, checkOutTime, hoursWorked, location, notes, activitySummary };
  const recorded = await record(service, session, ending).catch(unexpected);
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
  startSidecar('post_commit_checkout_mirror_cleanup_timeout', () =>
    service.syncCanonicalSessionMirrors(null, {
      clearNativeProjectionReason: 'checkout_completed',
      clearNativeProjectionSession: session,
    }),
  );
  service.recordLocalAuthoritySource('none');
  service.notifyListeners();
  if (recorded.fallbackReason === FORGOTTEN) {
    return refuse({ error: beganAhead(checkInTime, checkOutTime) ? CLOCK_WAS_AHEAD : LEFT_TO_OFFICE, ...recorded });
  }
  const entry: TimeEntry = {
    id: entryIdOf(session),
    workerId,
    projectId,
    projectName,
    date: session.date,
    checkIn: new Date(checkInTime).toISOString(),
    checkOut: new Date(checkOutTime).toISOString(),
    hoursWorked,
    status: 'pending',
    ...(location && { location }),
    ...(notes && { notes }),
    isDirty: true,
  };
  return { success: true, hoursWorked, entry, ...recorded, activitySummary };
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
  const stopped = sensing.activityCollectionService.stopCollection().catch(() => null);
  const activitySummary = (await answerWithin(stopped, SIDECAR_STOP_LIMIT_MS)) ?? null;
  await answerWithin(stopActivityRecognitionForSession(service, session), SIDECAR_STOP_LIMIT_MS);
  const isStopped =
    wasListening || isFusionStopped === true || !keepsTrackingAfterCheckOut() || activitySummary !== null;
  return { activitySummary, isStopped };
}

function keepsTrackingAfterCheckOut(): boolean {
  const mode = attempt(() => pontajModeService.getConfig().mode);
  return mode === 'full_auto' || mode === 'scheduled_auto' || mode === 'semi_auto';
}

function entryIdOf({ localEntryId, checkInTime }: ActiveSession): string {
  return localEntryId ?? `local-${checkInTime}`;
}

async function record(
  service: TimeTrackingService,
  session: ActiveSession,
  ending: Ending,
): Promise<QueuedResult | Refusal> {
  if (!isOfflineV2Enabled()) return queue(service, session, ending);
  const store = findOfflineV2Store();
  if (!store) {
    return {
      error:
        'OfflineV2 este activ dar indisponibil local. Reporniți aplicația pentru a finaliza check-out-ul în siguranță.',
    };
  }
  const visit = await findVisit(service, store, session, ending.companyId).catch(() => null);
  if (!visit) {
    return {
      error:
        'Nu pot finaliza check-out-ul în siguranță: sesiunea locală nu are mapare OfflineV2. Reporniți aplicația și reîncercați.',
    };
  }
  const { checkInTime } = session;
  const { checkOutTime } = ending;
  const isLeftToOffice = beganAhead(checkInTime, checkOutTime) || (await isForgotten(checkInTime, checkOutTime));
  return (isLeftToOffice && (await leaveToOffice(store, visit, ending))) || commit(store, session, visit, ending);
}

interface Visit {
  sessionId: string;
  entryId: string;
}

async function findVisit(
  service: TimeTrackingService,
  store: OfflineV2Store,
  session: ActiveSession,
  companyId: string,
): Promise<Visit | null> {
  const { workerId, projectId, checkInTime, offlineV2SessionId, offlineV2EntryId } = session;
  if (offlineV2SessionId && offlineV2EntryId) return { sessionId: offlineV2SessionId, entryId: offlineV2EntryId };
  const { status, entry } = await store.resolveEntryLinkage({
    companyId,
    workerId,
    projectId,
    checkInTs: checkInTime,
    entryId: offlineV2EntryId ?? entryIdOf(session),
    sessionId: offlineV2SessionId ?? null,
    requireOpen: true,
    toleranceMs: 1000,
  });
  if (!entry || (status !== 'exact' && status !== 'single_compatible')) return null;
  const { sessionId, entryId } = entry;
  holdSession(service, { ...session, offlineV2SessionId: sessionId, offlineV2EntryId: entryId });
  await service.saveActiveSession().catch(() => undefined);
  return { sessionId, entryId };
}

/** Null when the ledger knows of a later arrival, with which the visit is an ordinary one. */
async function leaveToOffice(
  store: OfflineV2Store,
  { entryId }: Visit,
  { companyId, checkOutTime }: Ending,
): Promise<QueuedResult | null> {
  const visit = await store.getEntryForCheckout(companyId, entryId);
  const operationId = visit && (await interruptForgottenVisit(store, visit, checkOutTime));
  return operationId ? { fallbackStep: 'A', needsReview: true, fallbackReason: FORGOTTEN, operationId } : null;
}

async function commit(
  store: OfflineV2Store,
  session: ActiveSession,
  visit: Visit,
  { companyId, checkOutTime, hoursWorked, location, notes }: Ending,
): Promise<QueuedResult | Refusal> {
  const { workerId, projectId } = session;
  const operationId = generateOperationId('checkout');
  const clockOffset = serverTimeOffsetService.currentOffsetMs();
  const generation = session.sessionGeneration ?? resolveCriticalTelemetryContext().sessionGeneration ?? null;
  try {
    await store.commitCheckOut({
      ...visit,
      companyId,
      workerId,
      projectId,
      checkOutTs: checkOutTime,
      hoursWorked,
      operationId,
      idempotencyKey: createIdempotencyKey('checkout', workerId, checkOutTime),
      sessionGeneration: generation,
      fallbackStep: 'A',
      payload: {
        companyId,
        company_id: companyId,
        worker_id: workerId,
        project_id: projectId,
        check_out: checkOutTime,
        ...(clockOffset !== null && { device_clock_offset_ms: clockOffset }),
        hours_worked: hoursWorked,
        location_check_out: toLocationText(location),
        notes,
        sessionGeneration: generation,
        session_generation: generation,
      },
    });
    return { fallbackStep: 'A', needsReview: false, operationId };
  } catch (error) {
    reportFailure(error, 'offline_v2_checkout_commit_failed');
    return isStorageFull(error)
      ? {
          error: 'Check-out-ul nu a fost salvat: spațiul de stocare este plin. Eliberează spațiu și încearcă din nou.',
          errorCode: 'not_saved_storage_full',
        }
      : {
          error: 'Check-out-ul nu a fost salvat în baza locală durabilă. Încearcă din nou.',
          errorCode: 'local_storage_write_failed',
        };
  }
}

async function queue(
  service: TimeTrackingService,
  session: ActiveSession,
  { location, activitySummary, ...ending }: Ending,
): Promise<QueuedResult | Refusal> {
  const { workerId, projectId, projectName, checkInTime } = session;
  const recorded = await finishRecordedCheckOut(session);
  if (recorded) return { fallbackStep: 'B', needsReview: false, operationId: recorded.operationId };
  try {
    return await service.queueCheckOutWithFailSafe({
      ...ending,
      checkOutEntryId: (await findLocalEntry(session))?.id ?? entryIdOf(session),
      workerId,
      projectId,
      projectName,
      checkInTime,
      location: toLocationText(location),
      activitySummary: activitySummary && JSON.stringify(activitySummary),
    });
  } catch (error) {
    reportFailure(error, 'checkout_queue_failure', { fallbackStep: 'D' });
    return {
      error: 'Check-out local neconfirmat: nu s-a putut salva în coada de sincronizare. Încearcă din nou.',
      fallbackStep: 'D',
      needsReview: false,
      fallbackReason: 'all_checkout_fallback_steps_failed',
      operationId: (error as { operationId?: string }).operationId,
    };
  }
}
