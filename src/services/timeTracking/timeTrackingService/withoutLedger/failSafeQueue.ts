/*
 * Carries a check-in or a check-out through a ladder of steps A to D, which an
 * OperationOrchestrator runs under a policy of one attempt. A check-in goes to the sync queue in
 * each step, with different details; a check-out first calls the server directly, then turns to
 * the queue in B and C, and in D is kept for review. The local time entry is written ahead of the
 * sending, because later code finds the visit and its check-out there. The result names the step
 * that succeeded, and the orchestrator's events end up as breadcrumbs and telemetry.
 */
import { offlineDb } from '@/database/asyncStorageDb';
import { callAs } from '@/services/foundation/callAs';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { criticalOperationTelemetryService } from '@/services/foundation/reliability/criticalTelemetry';
import { generateOperationId } from '@/services/foundation/reliability/operationId';
import { OperationOrchestrator } from '@/services/foundation/reliability/orchestrator';
import type { FallbackStepId } from '@/services/foundation/reliability/retryPolicies';
import type { ReliabilityEvent } from '@/services/foundation/reliability/vocabulary';
import { reportFailure } from '@/services/offlineSync/reporting';
import { isUsableConvexTimeEntryId } from '@/services/offlineSync/serverTimeEntries';
import { resolveCriticalTelemetryContext } from '@/services/offlineSync/session';
import { captureSession, maySend } from '@/store/signedIn';
import { dropUndefined, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { getRomaniaDayStart } from '@/utils/romaniaDay';
import { phoneTime } from '@/utils/time';
import { sleep, withTimeLimit } from '@/utils/timeLimit';
import type { TimeTrackingService } from '../index';
import { syncEngine } from '../partners';
import type { NewCheckIn, Recorded } from '../withoutCore/recording';
import { keepForReview } from './checkOutReview';
import { persistLocalCheckOutSnapshot, type QueuedCheckOut, toCheckOutData } from './queuedCheckOut';

/**
 * With a single attempt per step, repetition comes from the ladder itself: step B of a check-in is
 * the second try of step A.
 */
const ONE_ATTEMPT = { maxAttempts: 1, baseDelayMs: 250, maxDelayMs: 250, jitterMs: 0 };
const SECOND_CHECKIN_ATTEMPT_AFTER_MS = 600;
const DIRECT_CHECKOUT_LIMIT_MS = 10_000;

/**
 * The operation id is left out because a step does not decide it; it is added once the ladder is
 * done.
 */
type StepResult = Omit<Recorded, 'operationId'>;

/** Hands a check-in to the older queue, and tries again in ever simpler ways. Rejects when none of them is taken. */
export async function queueCheckInWithFailSafe(
  service: TimeTrackingService,
  { localEntryId, companyId, workerId, projectId, checkInTs, dateKey, location, ...request }: NewCheckIn,
): Promise<Recorded> {
  // The idempotency key stays the same in each step, so a row queued by B after a failed A still
  // names the same check-in.
  const { idempotencyKey, evidence } = request;
  const queue = async (fallbackStep: FallbackStepId, details: PlainRecord = {}): Promise<StepResult> => {
    // The step's own details are spread last and so win over a field of the same name in the
    // evidence.
    await syncEngine().queueChange('create', 'time_entries', localEntryId, {
      company_id: companyId,
      worker_id: workerId,
      project_id: projectId,
      check_in: checkInTs,
      date: dateKey,
      location,
      idempotency_key: idempotencyKey,
      ...evidence,
      fallback_step: fallbackStep,
      ...details,
    });
    return { fallbackStep, needsReview: false };
  };
  // Through this entry the check-out will find the server's id of its check-in.
  await offlineDb
    .insertTimeEntry({
      id: localEntryId,
      company_id: companyId,
      worker_id: workerId,
      project_id: projectId,
      date: getRomaniaDayStart(dateKey),
      check_in: checkInTs,
      location,
      source: evidence.source,
      status: 'pending',
      synced: 0,
      created_at: checkInTs,
      idempotency_key: idempotencyKey,
    })
    .catch((error) => reportFailure(error, 'checkin_entry_not_stored'));
  // No operation id is passed in here, so the one that execute returns is used. A check-out
  // differs: it brings its own.
  const { value, operationId } = await orchestratorOf(service).execute({
    type: 'checkin',
    retryPolicy: ONE_ATTEMPT,
    metadata: {
      workerId,
      projectId,
      localEntryId,
      policyFlag: evidence.policy_flag,
      policyBehavior: evidence.policy_behavior,
      supervisorReviewRequired: evidence.supervisor_review_required,
    },
    primary: () => queue('A'),
    fallbacks: {
      // Queues the same check-in as A, but 600 ms later, which gives a passing failure of the
      // queue time to clear.
      async B() {
        await sleep(SECOND_CHECKIN_ATTEMPT_AFTER_MS);
        return queue('B', { fallback_strategy: 'delayed_recheck_hysteresis' });
      },
      C: () =>
        queue('C', {
          fallback_strategy: 'wifi_schedule_assist',
          assisted_evidence: JSON.stringify({
            source: 'offline_queue_failover',
            checkInTimestamp: checkInTs,
            hasLocation: location !== null,
          }),
        }),
      // The reason goes both into the queued row and into the result, so the two can be matched.
      // With checkInTs 1700000000000 it reads manual_supervisor_fallback_required_1700000000000.
      async D() {
        const fallbackReason = `manual_supervisor_fallback_required_${checkInTs}`;
        const queued = await queue('D', {
          needs_review: true,
          fallback_reason: fallbackReason,
          fallback_strategy: 'manual_supervisor_qr_required',
        });
        // The spread comes first, because queue returns needsReview false and this step has to
        // turn it into true.
        return { ...queued, needsReview: true, fallbackReason };
      },
    },
  });
  return { ...value, operationId };
}

/**
 * Sends a check-out at once, or else leaves it to the older queue, or else keeps it for a person to look at. It has one
 * operation id on every way, so that the server counts it once. Its entry learns of it first: a phone that forgot a
 * check-out which the server has would make a second one, and that is refused for ever.
 */
export async function queueCheckOutWithFailSafe(
  service: TimeTrackingService,
  request: QueuedCheckOut,
): Promise<Recorded> {
  const { checkOutEntryId, workerId, projectId, checkOutTime } = request;
  // Made before the ladder starts, since the steps, the local entry and the kept copy all have to
  // carry this same id.
  const operationId = generateOperationId('checkout');
  const queue = async (fallbackStep: FallbackStepId, status: string, details: PlainRecord): Promise<StepResult> => {
    // The entry is written before the queue is asked. If queueChange then rejects, the entry
    // already holds the check-out with synced 0. If the entry is busy, the snapshot throws and
    // this step queues nothing.
    await persistLocalCheckOutSnapshot(request, operationId, { status, synced: 0 });
    await syncEngine().queueChange('update', 'time_entries', checkOutEntryId, {
      ...toCheckOutData(request, operationId),
      fallback_step: fallbackStep,
      ...details,
    });
    return { fallbackStep, needsReview: false };
  };
  const { value } = await orchestratorOf(service).execute({
    type: 'checkout',
    operationId,
    retryPolicy: ONE_ATTEMPT,
    metadata: { workerId, projectId, localEntryId: checkOutEntryId },
    // Succeeds only when the server has answered and the entry is marked as synced. A failure in
    // between moves on to B, which sends the check-out again under the same operation id.
    async primary(): Promise<StepResult> {
      await checkOutDirectly(service, request, operationId);
      return { fallbackStep: 'A', needsReview: false };
    },
    fallbacks: {
      B: () => queue('B', 'pending', { fallback_strategy: 'durable_local_queue' }),
      // Repeats B with another status on the entry and a flag on the row that asks for
      // reconciliation.
      C: () =>
        queue('C', 'pending_reconciliation', {
          fallback_strategy: 'reconciliation_retry',
          reconciliation_required: true,
        }),
      // Does not touch the queue: keepForReview stores the whole request on the phone, to be
      // queued again after a later synchronisation. The worker's check-out therefore counts as
      // recorded, but with needsReview true.
      async D(): Promise<StepResult> {
        const fallbackReason = `needs_review_checkout_fallback_${checkOutTime}`;
        await keepForReview(request, fallbackReason, operationId);
        return { fallbackStep: 'D', needsReview: true, fallbackReason };
      },
    },
  });
  return { ...value, operationId };
}

/**
 * Step A of a check-out. It throws on whatever rules out a direct call, and that error is what
 * sends the ladder on to B.
 */
async function checkOutDirectly(
  service: TimeTrackingService,
  request: QueuedCheckOut,
  operationId: string,
): Promise<void> {
  const { companyId, workerId, checkOutEntryId, checkOutTime, location, notes } = request;
  // The call needs the server's id of the check-in, which the local entry holds once the check-in
  // was sent. Without an entry, or without a usable id, the check-out has to wait its turn in the
  // queue.
  const serverEntryId = (await offlineDb.getTimeEntryById(checkOutEntryId))?.convex_id;
  if (!syncEngine().getStatus().isOnline) throw new Error('NETWORK_OFFLINE');
  if (!isUsableConvexTimeEntryId(serverEntryId)) {
    throw new Error('SYNC_CONFLICT: missing convex id for direct checkout');
  }
  // Somebody else may have signed in since he tapped.
  const session = captureSession();
  // Captured and checked with no await in between, so both speak of the same moment. The call
  // below uses this captured session, even if another one begins while the snapshot is written.
  if (!maySend({ companyId, workerId }, { evenWhenEnded: true })) throw new Error('SYNC_SESSION_EXPIRED');
  // Written before the call: if the process dies during it, finishRecordedCheckOut still finds the
  // check-out time and the operation id in the entry.
  await persistLocalCheckOutSnapshot(request, operationId, { status: 'pending', synced: 0 });
  // A null or empty location or note becomes undefined and is dropped, so the server gets no such
  // field at all.
  const call = callAs(
    session,
    'timeEntries:checkOut',
    dropUndefined({
      id: serverEntryId,
      location: location || undefined,
      notes: notes || undefined,
      checkOutTime,
      operationId,
      idempotencyKey: operationId,
    }),
  );
  // The call is already under way when the limit of 10 seconds starts, so a timeout does not prove
  // that the server missed it. The fallback steps reuse the operation id for that reason.
  await withTimeLimit(call, DIRECT_CHECKOUT_LIMIT_MS, 'CHECKOUT_FAST_PATH_TIMEOUT');
  await persistLocalCheckOutSnapshot(request, operationId, { convex_id: serverEntryId, status: 'pending', synced: 1 });
  // The server has the check-out by now. A rejection here would make step A fail and queue it a
  // second time, so it is swallowed.
  await captureServerVisibleTransitionEvidence(service, request, operationId, serverEntryId).catch(() => undefined);
}

/**
 * Called only after a confirmed direct check-out, which is why online, success and step A are
 * fixed values here.
 */
async function captureServerVisibleTransitionEvidence(
  { authoritySnapshot }: TimeTrackingService,
  { companyId, workerId, projectId, projectName, checkOutEntryId, checkOutTime }: QueuedCheckOut,
  operationId: string,
  serverEntryId: string,
): Promise<void> {
  // The event and the local truth carry the time of the check-out, the server truth the phone's
  // time after the answer. A check-out at 17:00:00 confirmed at 17:00:04 shows a gap of 4 seconds.
  await criticalOperationTelemetryService.captureTransitionEvidence({
    operationId,
    transitionType: 'checkout',
    workerId,
    companyId,
    siteId: projectId,
    siteName: projectName || null,
    isOnline: true,
    pendingSync: false,
    triggerSource: 'server_confirm',
    eventTs: checkOutTime,
    localTruthTs: checkOutTime,
    serverTruthTs: phoneTime.now(),
    outcome: 'success',
    syncTruthState: 'server_visible',
    evidenceRef: `transition:${operationId}:checkout`,
    operationTimelineRef: `operation_timeline:${operationId}`,
    locationDecisionRef: `${operationId}:location_decision`,
    metadata: {
      syncSource: 'direct_mutation',
      authoritySource: authoritySnapshot.source,
      authorityConflicts: [...authoritySnapshot.conflicts],
      authorityDegradedState: authoritySnapshot.degradedState,
      authorityBootstrappedFromServer: authoritySnapshot.bootstrappedFromServer,
      authorityBootstrapDecision: authoritySnapshot.bootstrapDecision,
      fallbackStep: 'A',
      entryId: checkOutEntryId,
      serverEntryId,
    },
  });
}

/**
 * Built anew for each operation, so that its events are reported against the service that started
 * it.
 */
function orchestratorOf(service: TimeTrackingService): OperationOrchestrator {
  return new OperationOrchestrator((event) => reportReliabilityEvent(service, event));
}

/**
 * Stages not named here get an undefined level.
 */
const BREADCRUMB_LEVELS: Partial<Record<ReliabilityEvent['stage'], 'error' | 'warning'>> = {
  failed: 'error',
  fallback: 'warning',
};

/**
 * Runs for each event of the ladder. The active session's worker is preferred to the one from the
 * telemetry context, while the project comes from the operation's metadata first and from the
 * active session second.
 */
function reportReliabilityEvent({ activeSession }: TimeTrackingService, event: ReliabilityEvent): void {
  const { type, stage, operationId, attempt, fallbackStep, errorCode, metadata } = event;
  const data = { operationId, attempt, fallbackStep, errorCode, ...metadata };
  errorReportingService.addBreadcrumb('reliability', `${type}:${stage}`, data, BREADCRUMB_LEVELS[stage]);
  const { companyId, workerId } = resolveCriticalTelemetryContext();
  // Not awaited, and its rejection is swallowed, so that telemetry neither delays nor fails a
  // check-in or check-out.
  void criticalOperationTelemetryService
    .captureReliabilityEvent({
      event,
      workerId: activeSession?.workerId ?? workerId,
      companyId,
      projectId: trimmedOrNull(metadata?.projectId) ?? activeSession?.projectId,
    })
    .catch(() => undefined);
}
