/*
 * Sends one check-in or check-out by an ordinary server function instead of a receipt. A check-out
 * first finds the server's entry that it has to close, while a check-in learns the id of its entry
 * from the answer. Both take their common arguments from one helper, go out under the captured
 * session, and record evidence of the transition through the engine once the server has agreed. A
 * check-in that fails goes through a handler that may record evidence of the refusal and then
 * throws. What is thrown here is left to the caller to judge; this code itself does not mark the
 * row.
 */
import type { OutboxRowV2 } from '@/database/offlineV2';
import { type CapturedSession, isSignedIn } from '@/store/signedIn';
import { errorText } from '@/utils/errorText';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import type { OfflineSyncService } from '../offlineSyncService';
import { buildOfflineV2TransitionSeq, type OutboundReceiptPayload } from '../receiptWire';
import { demandSuccess, SendFailure } from '../serverAnswers';
import { callServer } from '../serverCall';
import {
  isUsableConvexTimeEntryId,
  normalizeLocationString,
  normalizeServerTimeEntrySource,
} from '../serverTimeEntries';
import { type CheckInConflictInfo, extractCheckInConflictInfo } from '../syncErrors';
import { resolveTrustedCheckoutServerEntryAnchor } from './checkoutAnchor';
import { type OfflineV2PushResult, requireOfflineV2Store } from './receiptSend';

/** A row that the application itself committed, for a backend that takes no receipts. */
export interface DirectCall {
  item: OutboxRowV2;
  /** What was captured, in the server's time. */
  corrected: PlainRecord;
  outbound: OutboundReceiptPayload;
  session: CapturedSession;
  workerId: string;
  companyId: string;
}

/**
 * An empty string and anything that is no string become undefined, so that a fallback takes over
 * or the argument is left out, and no blank is sent.
 */
function text(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined;
}

/** What a check-in and a check-out both say. */
function visitArguments({ item, outbound: { payload }, companyId }: DirectCall): PlainRecord {
  // The idempotency key and the operation id come from the row, so a repeated call carries the
  // same ones. The session and entry ids are taken from the payload only when the row has none.
  return {
    companyId: companyId || undefined,
    notes: text(payload.notes),
    idempotencyKey: item.idempotencyKey,
    operationId: item.operationId,
    mobileSessionId: item.sessionId || text(payload.sessionId),
    mobileSegmentId: item.entryId || text(payload.entryId),
    transitionSeq: buildOfflineV2TransitionSeq(item, payload),
  };
}

/**
 * The id in the result is the one found before the call. The answer is only examined for a
 * refusal.
 */
export async function checkOutDirectly(engine: OfflineSyncService, direct: DirectCall): Promise<OfflineV2PushResult> {
  const { item, corrected, outbound, session, workerId } = direct;
  const { payload } = outbound;
  const offlineV2Store = requireOfflineV2Store(engine);
  // The anchor is sought with the corrected payload, while the times sent below are those of the
  // outbound one. Without a usable id nothing is sent, because the call would not say which entry
  // to close.
  const { serverEntryId } = await resolveTrustedCheckoutServerEntryAnchor({ item, payload: corrected, offlineV2Store });
  if (!isUsableConvexTimeEntryId(serverEntryId)) throw new Error('SYNC_RETRY:empty_server_lookup_for_checkout');

  const answer = await callServer(session, 'timeEntries:checkOut', {
    ...visitArguments(direct),
    id: serverEntryId,
    location: normalizeLocationString(text(payload.location_check_out)),
    checkOutTime: payload.check_out || undefined,
  });
  // An answer that is no object, null included, passes as success. The check has to come before
  // the evidence, or a refused check-out would be recorded as one that the server has.
  if (isRecord(answer)) demandSuccess(answer);
  await engine.captureServerVisibleTransitionEvidence({
    operationId: item.operationId,
    transitionType: 'checkout',
    workerId,
    projectId: outbound.projectId ?? item.projectId,
    projectName: payload.project_name,
    metadata: { origin: 'offline_v2_sync', outboxId: item.outboxId, serverEntryId },
  });
  return { serverEntryId };
}

export async function checkInDirectly(engine: OfflineSyncService, direct: DirectCall): Promise<OfflineV2PushResult> {
  const { item, outbound, session, workerId } = direct;
  const { payload, projectId } = outbound;
  // A check-in does not fall back on the project of the row, as the evidence of a check-out does:
  // the project must stand in `outbound` before anything is sent.
  if (!projectId) throw new Error('SYNC_RETRY:missing_canonical_project_id_for_checkin');

  // The handler at the end can only throw, so the code below runs on a real answer and a failed
  // call leaves no evidence of success.
  const answer = await callServer(session, 'timeEntries:checkIn', {
    ...visitArguments(direct),
    workerId,
    projectId,
    location: normalizeLocationString(text(payload.location)),
    source: normalizeServerTimeEntrySource(payload.source),
    checkInTime: payload.check_in || undefined,
  }).catch((error) => refuseCheckIn(engine, direct, projectId, error));

  const details: PlainRecord = isRecord(answer) ? answer : {};
  // The id may be the whole answer or its `entryId`: 'abc' and { entryId: 'abc' } give the same
  // result.
  const serverEntryId = typeof answer === 'string' ? answer : details.entryId;
  // An answer without a usable id counts as a failed try even if it claims success, since the id
  // is what this call has to return.
  if (details.success === false || !isUsableConvexTimeEntryId(serverEntryId)) {
    throw new Error('SYNC_RETRY:missing_server_entry_id_for_checkin');
  }
  await passOnAlerts(engine, direct, projectId, details);
  await engine.captureServerVisibleTransitionEvidence({
    operationId: item.operationId,
    transitionType: 'checkin',
    workerId,
    projectId,
    projectName: payload.project_name,
    metadata: { origin: 'offline_v2_sync', outboxId: item.outboxId, serverEntryId },
  });
  return { serverEntryId };
}

/** Always throws: what the failure means for the row. */
async function refuseCheckIn(
  engine: OfflineSyncService,
  direct: DirectCall,
  projectId: string,
  error: unknown,
): Promise<never> {
  const conflict = extractCheckInConflictInfo(error);
  const activeProjectId = trimmedOrNull(conflict?.activeProjectId);
  // An error that tells of no conflict goes on unchanged. Only the cutover leaves evidence on the
  // way.
  if (!conflict) {
    if (errorText(error).includes('unified_cutover_active')) await noteRefusal(engine, direct, projectId, CUTOVER);
    throw error;
  }
  // An unnamed project is treated like the same one, because nothing then shows that the worker is
  // busy elsewhere. For a check-in at A, an active project of null or A ends as a duplicate, and B
  // as work on another project.
  if (activeProjectId === null || activeProjectId === projectId) {
    throw conflictWith('duplicate_checkin_without_resolvable_server_entry');
  }
  await noteRefusal(engine, direct, projectId, otherActiveProject(conflict));
  throw conflictWith('checkin_other_project_active');
}

/**
 * The code stands in the message and also in a field of its own, which the routing of failures
 * reads.
 */
const conflictWith = (code: string) => new SendFailure(`SYNC_CONFLICT:${code}`, { code });

type Refusal = Pick<
  Parameters<OfflineSyncService['captureServerVisibleTransitionEvidence']>[0],
  'outcome' | 'failureMode' | 'syncTruthState'
> & { metadata?: PlainRecord };

/** The server takes receipts only, and this phone found no way to send one. */
const CUTOVER: Refusal = {
  outcome: 'ineligible',
  failureMode: 'unified_cutover_active_without_exact_receipt',
  syncTruthState: 'local_only',
};

/**
 * Missing values become null, since undefined would vanish from the metadata once it is stored as
 * JSON.
 */
const otherActiveProject = (conflict: CheckInConflictInfo): Refusal => ({
  outcome: 'failure',
  failureMode: 'checkin_duplicate_server_foreign_open_entry',
  syncTruthState: 'server_unknown',
  metadata: {
    activeProjectId: conflict.activeProjectId ?? null,
    activeProjectName: conflict.activeProjectName ?? null,
    activeEntryId: conflict.activeEntryId ?? null,
    activeCheckInTs: conflict.activeCheckInTs ?? null,
    conflictState: 'duplicate',
    conflictAction: 'dead_letter',
  },
});

/**
 * The metadata is taken out of the refusal so that its entries join the origin and the outbox id.
 * Spread with the rest, it would be overwritten by the literal that follows.
 */
function noteRefusal(
  engine: OfflineSyncService,
  { item, outbound, workerId }: DirectCall,
  projectId: string,
  { metadata, ...refusal }: Refusal,
): Promise<void> {
  return engine.captureServerVisibleTransitionEvidence({
    operationId: item.operationId,
    transitionType: 'checkin',
    workerId,
    projectId,
    projectName: outbound.payload.project_name,
    ...refusal,
    metadata: { origin: 'offline_v2_sync', outboxId: item.outboxId, ...metadata },
  });
}

async function passOnAlerts(
  engine: OfflineSyncService,
  { item, workerId, companyId }: DirectCall,
  projectId: string,
  { complianceAlerts, complianceMode }: PlainRecord,
): Promise<void> {
  const alerts = engine.normalizeComplianceAlerts(complianceAlerts);
  if (alerts.length === 0) return;
  // The worker may have changed while the call was under way. A warning is shown only if its own
  // worker is still signed in, but it is stored below in either case.
  if (isSignedIn({ companyId, workerId })) engine.emitComplianceAlertsForUi(alerts);
  await engine.persistPolicyViolations({
    alerts,
    companyId,
    workerId,
    operationId: item.operationId,
    projectId,
    entryId: item.entryId,
    sessionId: item.sessionId,
    source: 'server_checkin_alert',
    complianceMode: text(complianceMode) ?? null,
    metadata: { origin: 'offline_v2_sync', outboxId: item.outboxId },
  });
}
