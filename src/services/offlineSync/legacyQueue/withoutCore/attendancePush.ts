/*
 * Sends a queued check-in or check-out to the server and brings the phone's own entry into line
 * with the answer. Each push validates the payload, calls the server under the session captured
 * with the row, and records evidence of acceptance or refusal. A check-in also passes on
 * compliance alerts and, under the engine's update lock, stores the server's entry id, which the
 * check-out needs. A failure during the call or the steps that share its try block is classified,
 * noted and thrown again, because the sender decides what becomes of the row.
 */
import { keyValue } from '#platform/keyValue';
import type { NewTimeEntry } from '@/database/asyncStorageDb';
import type { ComplianceAlert } from '@/database/offlineV2';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import type { PolicyViolations } from '../../complianceAlerts';
import { CheckOutRetryError } from '../../errors';
import { findOfflineSyncPartner, offlineSyncPartner } from '../../partners';
import { reportFailure, safeMessageOf } from '../../reporting';
import { demandSuccess } from '../../serverAnswers';
import { callServer } from '../../serverCall';
import {
  isUsableConvexTimeEntryId,
  normalizeLocationString,
  normalizeServerTimeEntrySource,
} from '../../serverTimeEntries';
import type { ServerVisibleTransition } from '../../telemetry';
import { failWith, type ItemPush } from '../pushContext';
import { validateTimeEntryData } from '../timeEntryPayload';
import { type AttendanceOperation, resolveConflictEvidenceOutcome, resolveSyncConflict } from './conflicts';

const ORIGIN = 'legacy_sync_queue';
const ALERTS_LIFETIME_MS = 86_400_000;

export async function pushCheckIn(push: ItemPush): Promise<void> {
  // Stands outside the try: a payload that fails validation was never refused by the server and
  // must not be recorded as such. It also fills in a missing date, which entryOf may need further
  // down.
  await requireValid(push, 'create');
  const { payload, session } = push;
  try {
    const answer = await callServer(session, 'timeEntries:checkIn', {
      workerId: payload.worker_id,
      projectId: payload.project_id,
      location: normalizeLocationString(payload.location as string | null),
      notes: payload.notes || undefined,
      source: normalizeServerTimeEntrySource(payload.source),
      idempotencyKey: payload.idempotency_key || undefined,
      checkInTime: payload.check_in || undefined,
      operationId: payload.operation_id,
    });
    // The server answers with either the bare entry id or a record. For a bare id the details stay
    // empty, so no alerts are passed on.
    const details: PlainRecord = isRecord(answer) ? answer : {};
    const serverEntryId = typeof answer === 'string' ? answer : details.entryId;
    // Without a usable id the check-out could not name its entry later, so even an answer that
    // reports no failure ends as a retry.
    if (details.success === false || !isUsableConvexTimeEntryId(serverEntryId)) {
      throw new Error('SYNC_RETRY:missing_server_entry_id_for_checkin');
    }
    await passOnAlerts(push, details);
    // Can still throw after the server has accepted the check-in, for instance when the lock is
    // busy. The row then fails like a refused one, and it is the operationId sent above that lets
    // the server recognise the repetition.
    await linkServerEntry(push, serverEntryId);
    findOfflineSyncPartner('activityCollectionService')?.setTimeEntryId(serverEntryId, push.item.record_id);
    await captureEvidence(push, 'checkin', { metadata: { serverEntryId } });
  } catch (failure) {
    await noteRefusal(push, 'checkin', failure);
    throw failure;
  }
}

export async function pushCheckOut(push: ItemPush): Promise<void> {
  await requireValid(push, 'update');
  const { payload, session } = push;
  const serverEntryId = await findServerEntryId(push);
  // Thrown before the try, so no refusal is recorded: the server has not been asked yet.
  if (!serverEntryId) throw new CheckOutRetryError('missing_original_checkin_anchor');
  try {
    const answer = await callServer(session, 'timeEntries:checkOut', {
      id: serverEntryId,
      location: normalizeLocationString(payload.location_check_out as string | null),
      notes: payload.notes || undefined,
      checkOutTime: payload.check_out,
      // A row that was made from the entry carries the names of the check-in, too.
      idempotencyKey: payload.checkout_operation_id || payload.idempotency_key || undefined,
      operationId: payload.checkout_operation_id || payload.operation_id,
    });
    // Kept inside the try, so that an error thrown for the answer is noted in the same way as a
    // failed call.
    if (isRecord(answer)) demandSuccess(answer);
    await captureEvidence(push, 'checkout', { metadata: { serverEntryId } });
  } catch (failure) {
    await noteRefusal(push, 'checkout', failure, { serverEntryId });
    throw failure;
  }
  // Comes after the try because the server has already taken the check-out. Trouble with the local
  // entry is reported there and does not fail the row.
  await settleEntry(push, serverEntryId);
}

async function requireValid(push: ItemPush, operation: 'create' | 'update'): Promise<void> {
  const { payload, item } = push;
  const validation = validateTimeEntryData(payload, operation);
  if (validation.valid) return;
  const message = `Validation failed: ${validation.error}`;
  errorReportingService.captureWarning(message, { data: payload, itemId: item.id });
  await failWith(push, message);
}

/** A check-out that waited in another list when its check-in was sent does not know the server's id yet. */
async function findServerEntryId({ payload, item }: ItemPush): Promise<string | undefined> {
  // The id in the payload saves a lookup. Otherwise the local entry is asked, which has the id
  // once linkServerEntry has marked it as sent.
  if (isUsableConvexTimeEntryId(payload.convex_id)) return payload.convex_id;
  const entry = await offlineSyncPartner('offlineDb').getTimeEntryById(item.record_id);
  return isUsableConvexTimeEntryId(entry?.convex_id) ? entry.convex_id : undefined;
}

/**
 * Links the entry and its check-out to the server's. A check-out that is being recorded at this moment would miss the
 * server's id, and could never be sent.
 */
async function linkServerEntry({ engine, item, payload }: ItemPush, serverEntryId: string): Promise<void> {
  const { record_id: recordId } = item;
  const offlineDb = offlineSyncPartner('offlineDb');
  // Taken before the try, so that the finally block cannot release a lock that was not obtained.
  if (!(await engine.acquireUpdateMutex())) throw new Error('SYNC_RETRY:local_entry_busy');
  try {
    // Read under the lock, so that a check-out recorded just before is seen here. After an insert
    // this stays empty, and the check-out step below is skipped, as the new entry has none.
    const entry = await offlineDb.getTimeEntryById(recordId);
    if (!entry) await offlineDb.insertTimeEntry(entryOf(payload, recordId));
    const queue = await offlineDb.getSyncQueueDebug();
    // Looks for an update of the same record, so that a check-out already waiting is not queued a
    // second time.
    const isCheckOutQueued = queue.some(
      (row) => row.table_name === 'time_entries' && row.operation === 'update' && row.record_id === recordId,
    );
    // Before the entry counts as sent: from then on nothing else would find the check-out.
    if (entry?.check_out && !isCheckOutQueued) {
      // The server's id travels in the payload, where findServerEntryId looks first.
      await engine.queueChange('update', 'time_entries', recordId, { ...entry, convex_id: serverEntryId });
    }
    await offlineDb.markTimeEntrySynced(recordId, serverEntryId);
  } finally {
    engine.releaseUpdateMutex();
  }
}

/** A check-in that found no room for its entry stands in the queue alone, and the check-out would never be sent. */
function entryOf(payload: PlainRecord, id: string): NewTimeEntry {
  // The defaults replace undefined but not null, so a source of null would be kept as null.
  const { company_id, worker_id, project_id, date, check_in, location = null, source = 'mobile' } = payload;
  const visit = { company_id, worker_id, project_id, date, check_in, location, source, created_at: check_in };
  // Starts as unsent although the server has it; linkServerEntry marks it as sent right after the
  // insert.
  return { id, ...(visit as Omit<NewTimeEntry, 'id' | 'status' | 'synced'>), status: 'pending', synced: 0 };
}

/** The server holds the whole visit. An entry that does not learn of it is sent once more, and recognised. */
async function settleEntry({ payload, item }: ItemPush, serverEntryId: string): Promise<void> {
  const offlineDb = offlineSyncPartner('offlineDb');
  try {
    const entry = await offlineDb.getTimeEntryById(item.record_id);
    // The entry is marked only if it still has the check-out time that was sent. If it was changed
    // in the meantime, it stays unsent, so that the newer time is not taken for delivered.
    if (entry?.check_out === payload.check_out) await offlineDb.markTimeEntrySynced(item.record_id, serverEntryId);
  } catch (error) {
    reportFailure(error, 'legacy_time_entry_settle_failed');
  }
}

/** None of it keeps the check-in from being settled. */
async function passOnAlerts(push: ItemPush, { complianceAlerts, complianceMode }: PlainRecord): Promise<void> {
  const { engine, payload } = push;
  const alerts = engine.normalizeComplianceAlerts(complianceAlerts);
  if (alerts.length === 0) return;
  const safetyAlerts = alerts.filter(({ type }) => type.startsWith('ssm_'));
  // Waits for the write but drops its failure, as the callback and the stored violations below do
  // not depend on it.
  if (safetyAlerts.length > 0) await keepSafetyAlerts(String(payload.worker_id), safetyAlerts).catch(() => undefined);
  try {
    // The callback belongs to other code, so what it throws is reported and the violations are
    // still stored.
    engine.onComplianceAlertsCallback?.(alerts);
  } catch (error) {
    reportFailure(error, 'compliance_alerts_callback');
  }
  await persistViolations(push, alerts, {
    source: 'server_checkin_alert',
    complianceMode: typeof complianceMode === 'string' ? complianceMode : null,
  });
}

async function keepSafetyAlerts(workerId: string, alerts: ComplianceAlert[]): Promise<void> {
  await keyValue.setItem(`@ssm_checkin_alerts_${workerId}`, JSON.stringify(alerts));
  // The lifetime is kept as a moment under a key of its own: the phone's time plus 86,400,000 ms,
  // one day later. Both keys carry the worker's id, so workers sharing a phone do not overwrite
  // each other's alerts.
  await keyValue.setItem(`@ssm_checkin_alerts_ttl_${workerId}`, String(phoneTime.now() + ALERTS_LIFETIME_MS));
}

function persistViolations(
  { engine, item, payload }: ItemPush,
  alerts: ComplianceAlert[],
  details: Pick<PolicyViolations, 'source' | 'complianceMode'>,
): Promise<number> {
  // The operation, entry and queue row ids tie a violation to the push that caused it, whether it
  // came as an alert on an accepted check-in or as a refusal.
  return engine.persistPolicyViolations({
    alerts,
    operationId: payload.operation_id,
    workerId: payload.worker_id,
    projectId: payload.project_id,
    entryId: item.record_id,
    metadata: { origin: ORIGIN, queueItemId: item.id },
    ...details,
  });
}

/** What a refusal means for the worker and the company. What it means for the row is decided by who sent it. */
async function noteRefusal(
  push: ItemPush,
  operation: AttendanceOperation,
  failure: unknown,
  details: PlainRecord = {},
): Promise<void> {
  const { engine, item, session } = push;
  const resolution = resolveSyncConflict(operation, failure);
  const { state: conflictState, action: conflictAction, reasonCode } = resolution;
  // Both calls get the session captured with the row, not whichever is current now: someone else
  // may have signed in while the request was under way.
  if (conflictAction === 'session_error') {
    const metadata = { recordId: item.record_id, errorCode: reasonCode };
    await engine.captureAuthTransition(`session_error_${operation}_sync`, metadata, session);
    engine.notifySessionError(session);
  }
  if (reasonCode === 'checkin_policy_blocked') {
    // A refusal arrives as an error without a list of alerts, so one is built from its message. A
    // check-in refused with "Repaus obligatoriu", for example, is stored as a critical violation
    // and then recorded below with the outcome ineligible.
    const alert = {
      type: 'checkin_policy_blocked',
      severity: 'critical',
      title: 'Pontaj blocat de o regulă de conformitate',
      message: safeMessageOf(failure),
      blockCheckIn: true,
    };
    await persistViolations(push, [alert], { source: 'server_sync_conflict' });
  }
  // Runs for every kind of refusal, including those that will be retried, so one row can leave
  // several records. For a check-out the details add the server's entry id.
  await captureEvidence(push, operation, {
    outcome: resolveConflictEvidenceOutcome(resolution),
    failureMode: reasonCode,
    syncTruthState: 'server_unknown',
    metadata: { ...details, conflictState, conflictAction },
  });
}

function captureEvidence(
  { engine, item, payload }: ItemPush,
  transitionType: AttendanceOperation,
  { metadata, ...details }: Partial<ServerVisibleTransition>,
): Promise<void> {
  // The metadata is taken out of the details and merged, since spreading it with the rest would
  // replace the origin and the queue item id. The other details come last and may override the
  // fields above them.
  return engine.captureServerVisibleTransitionEvidence({
    operationId: payload.operation_id,
    transitionType,
    workerId: trimmedOrNull(payload.worker_id),
    projectId: payload.project_id,
    projectName: payload.project_name,
    metadata: { origin: ORIGIN, queueItemId: item.id, ...metadata },
    ...details,
  });
}
