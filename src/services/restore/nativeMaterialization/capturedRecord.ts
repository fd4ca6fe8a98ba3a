/*
 * Writes one captured record of the native core into a candidate ledger as a check-in, an
 * interruption or a check-out. The entry function settles what the three have in common: the
 * identity, the server's hint, the ids of the visit, a hash for new ids and the commit time. It
 * passes these on as one Work object to the function for the event type. An operation that the
 * server knows must come out as it was sent, so its hint is checked against the record and the
 * ledger before the write. Conditions that another record can still change are deferred, while
 * contradictions become issues.
 */
import type { SqliteConnection } from '#platform/sqlite';
import type { LocalCommitResult } from '@/database/offlineV2';
import { commitCheckInTx, commitCheckOutTx, commitSessionInterruptionTx } from '@/database/offlineV2/store';
import {
  buildNativeCheckInCommand,
  buildNativeCheckoutPayload,
  type NativeAttendancePayload,
  normalizeNativeAttendancePayload,
} from '@/services/attendanceCore/payloads';
import {
  buildNativeSessionInterruptionProof,
  interruptionPayload,
} from '@/services/attendanceCore/sessionInterruption';
import { endByVisitClock } from '@/services/attendanceCore/visitGeneration';
import {
  type Digest,
  demand,
  importHash,
  importInteger,
  isAbsent,
  type RestoreScope,
} from '@/services/recovery/formats';
import { type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import type { CandidateRowCounts, NativeReceiptIdentity, RestoreRecord } from '../types';
import { demandOrDefer, demandOrIssue } from './issue';
import {
  capturedNativeReceiptIdentity,
  isKey,
  type NativeIdentityHint,
  type NativeMaterializationHint,
} from './receiptIdentity';
import {
  findActiveVisit,
  findOperation,
  findVisit,
  findVisitByKiosk,
  requireVisitGeneration,
  type UnfinishedVisit,
  type VisitIds,
} from './visits';

/**
 * A check-in counts one row in each of the first three places. An end counts one in the third
 * alone, because it changes a visit that is already there.
 */
export interface MaterializedNativeRecord extends LocalCommitResult {
  /** Rows that the candidate ledger has gained. */
  added: CandidateRowCounts;
}

/** One record of the core on its way into the ledger. */
interface Work {
  db: SqliteConnection;
  identity: NativeReceiptIdentity;
  /**
   * Times in here are as the old phone's clock gave them. The ends go through endOf before they
   * are compared with the visit in the ledger.
   */
  capture: NativeAttendancePayload;
  /**
   * The check-in time of the capture, already proved to be present and above zero, which the field
   * inside the capture does not promise.
   */
  checkInTs: number;
  /**
   * Id of the row on the old phone. It goes into the payload or the proof as evidence; the new
   * outbox row does not take its id from here.
   */
  nativeOutboxId: string;
  /** Present when the old phone had sent the operation: what is built here must be what was sent. */
  sent: NativeMaterializationHint | null;
  /** Of the visit, where the record or the server names them. */
  ids: VisitIds;
  /**
   * Digest of the identity. Ids built from it are the same whenever the same record is restored.
   */
  hash: string;
  /** Later than every operation before it: what happened later is sent later. */
  committedAt: number;
}

const HOUR_MS = 3_600_000;

/**
 * Keyed by event type, so the type checker rejects an event type that has no function here.
 */
const COMMITS: Record<NativeReceiptIdentity['eventType'], (work: Work) => Promise<MaterializedNativeRecord | null>> = {
  checkin_create: commitCheckIn,
  session_interrupted: commitInterruption,
  checkout_update: commitCheckOut,
};

/**
 * Makes a record of the old phone's native core a fact of the candidate ledger, by the writes with which the old phone
 * would have done it. Inside the caller's transaction. Null when the ledger has nothing to gain: the visit stands there
 * already, as it began at the kiosk.
 */
export async function materializeCapturedNativeTx(
  db: SqliteConnection,
  scope: RestoreScope,
  { row }: RestoreRecord,
  hint: NativeIdentityHint,
  digest: Digest,
  now: number,
): Promise<MaterializedNativeRecord | null> {
  const identity = capturedNativeReceiptIdentity(row, scope);
  const payload: PlainRecord = JSON.parse(row.payload_json as string);
  const capture = readCapture(payload);

  demandOrIssue(hint.status !== 'needs_review', 'native_receipt_needs_review');
  // A known operation without its materialization data is refused, because nothing would show what
  // was sent. From here on, a null in sent means that the server does not know the operation.
  const isSent = hint.status === 'identity_available';
  const sent = isSent ? (hint.materialization ?? null) : null;
  demandOrIssue(!isSent || sent, 'native_materialization_metadata_missing');
  const { checkInTs } = capture;
  demandOrIssue(capture.projectName && checkInTs !== null && checkInTs > 0, 'native_capture_invalid');

  const ids = capturedIds(payload);
  // The record may leave an id out but may not contradict the server. With no entry id of its own
  // it takes the server's; with "a" against the server's "b" it is a conflict.
  if (isSent) {
    const { mobileSegmentId: entryId, mobileSessionId: sessionId } = hint;
    demandOrIssue((ids.entryId ?? entryId) === entryId, 'native_linkage_conflict');
    demandOrIssue((ids.sessionId ?? sessionId) === sessionId, 'native_linkage_conflict');
    Object.assign(ids, { entryId, sessionId });
  }
  // Stops a record from being written twice. It looks for the operation id and the idempotency
  // key, and comes before anything is written.
  const known = await findOperation(db, identity, identity.operationId, identity.idempotencyKey);
  demandOrIssue(!known, 'native_operation_already_present');

  // The text that is hashed follows the order of the identity's fields, so a change of that order
  // changes every id made from the hash.
  const hash = await digest(JSON.stringify(['restore_native_v1', identity]));
  demand(importHash(hash), 'recovery_restore_native_materialization_hash');
  const committedAt = await commitTime(db, identity, now);
  const nativeOutboxId = String(row.outbox_id);
  return COMMITS[identity.eventType]({
    ...{ db, identity, capture, checkInTs, nativeOutboxId },
    ...{ sent, ids, hash, committedAt },
  });
}

/** The copy carries the worker's reason as a note. */
function readCapture(payload: PlainRecord): NativeAttendancePayload {
  const capture = normalizeNativeAttendancePayload(payload);
  // A reason in the capture itself goes before the note.
  return { ...capture, reasonMessage: capture.reasonMessage ?? trimmedOrNull(payload.notes) };
}

/**
 * Two fields can name the entry, and either will do. If both are present they must be equal; if
 * neither is, the id stays null and is found or made later.
 */
function capturedIds({ offlineV2EntryId, localEntryId, offlineV2SessionId }: PlainRecord): VisitIds {
  const named = [offlineV2EntryId, localEntryId, offlineV2SessionId];
  demandOrIssue(
    named.every((id) => isAbsent(id) || isKey(id)),
    'native_linkage_invalid',
  );
  const entryId = offlineV2EntryId ?? localEntryId ?? null;
  demandOrIssue((localEntryId ?? entryId) === entryId, 'native_linkage_conflict');
  return { entryId, sessionId: offlineV2SessionId ?? null } as VisitIds;
}

/**
 * With a newest row at 5000 and a present time of 4000 the result is 5001. In an empty outbox
 * max() gives null, which counts as zero. The successor must be a safe integer too, since the next
 * record may need it.
 */
async function commitTime(
  db: SqliteConnection,
  { companyId, workerId }: NativeReceiptIdentity,
  now: number,
): Promise<number> {
  const newest = await db.first<{ at: number | null }>(
    'SELECT max(created_at) AS at FROM outbox_v2 WHERE company_id = ? AND worker_id = ?',
    [companyId, workerId],
  );
  const committedAt = Math.max(now, (newest?.at ?? 0) + 1);
  const isSound = importInteger(committedAt) && Number.isSafeInteger(committedAt + 1);
  demand(isSound, 'recovery_restore_native_materialization_clock');
  return committedAt;
}

async function commitCheckIn(work: Work): Promise<MaterializedNativeRecord | null> {
  const { db, identity, capture, checkInTs, sent, hash, committedAt } = work;
  const ids = {
    entryId: work.ids.entryId ?? `restore_entry_${hash}`,
    sessionId: work.ids.sessionId ?? `restore_session_${hash}`,
    outboxId: `restore_outbox_${hash}`,
  };
  // Either id in use is a conflict, even if the other is free, because a check-in creates both
  // anew.
  const taken = await db.first('SELECT 1 FROM time_entries_v2 WHERE entry_id = ? OR session_id = ?', [
    ids.entryId,
    ids.sessionId,
  ]);
  demandOrIssue(!taken, 'native_linkage_conflict');

  const dependency = sent?.dependsOnInterruption ?? null;
  // The old phone sent this check-in as the follower of an interruption. That one has to be in the
  // ledger first, and must agree in key, entry and session as well as in operation id.
  if (dependency) {
    const interruption = await findOperation(db, identity, dependency.operationId);
    demandOrDefer(interruption, 'native_interruption_dependency_missing');
    const isSame =
      interruption.eventType === 'session_interrupted' &&
      interruption.idempotencyKey === dependency.idempotencyKey &&
      interruption.entryId === dependency.mobileSegmentId &&
      interruption.sessionId === dependency.mobileSessionId;
    demandOrIssue(isSame, 'native_interruption_dependency_conflict');
  }
  // Asked before the search for an active visit, since the kiosk's visit may itself be the active
  // one and would then defer this record. A check-in that was sent skips the question: it was an
  // operation of its own and has to be rebuilt as such.
  if (!sent && (await findVisitByKiosk(db, identity, { ...capture, ...identity, checkInTs }))) return null;
  // Deferred and not refused, because the record that ends the open visit may still be written.
  demandOrDefer(!(await findActiveVisit(db, identity)), 'native_prior_visit_unresolved');

  const contextFields = sent?.nativeCheckInContextFieldsV1;
  demand(!sent || contextFields, 'native_checkin_context_metadata_missing');
  const command = buildNativeCheckInCommand({
    ...identity,
    payload: capture,
    checkInTs,
    receiptNativeCheckInContextFieldsV1: contextFields,
  });
  await commitCheckInTx(db, command, ids, committedAt, dependency);
  return { ...ids, added: [1, 1, 1, 0] };
}

/**
 * Puts an end on the clock of the visit. Suppose the visit began at 10:00 and the end comes out at
 * 9:30: a visit from the kiosk yields null and its caller writes nothing, any other is an issue.
 * An end equal to the beginning is accepted.
 */
function endOf(visit: UnfinishedVisit, endTs: number, deviceClockOffsetMs: number | null) {
  // This phone's own clock says nothing of the old one's.
  const end = endByVisitClock({ endTs, deviceClockOffsetMs: deviceClockOffsetMs ?? visit.clockOffsetMs }, visit);
  // He had gone again before he came by the kiosk: that visit goes on.
  if (visit.isBegunAtKiosk && end.endTs < visit.checkInTs) return null;
  demandOrIssue(end.endTs >= visit.checkInTs, 'native_capture_invalid');
  return end;
}

async function commitInterruption(work: Work): Promise<MaterializedNativeRecord | null> {
  const { db, identity, capture, checkInTs, nativeOutboxId, sent, committedAt } = work;
  const visit = await findVisit(db, work);
  if (!visit) return null;
  const sessionGeneration = await requireVisitGeneration(db, identity, visit);
  const { interruptedAt, interruptionReason, originCheckInOperationId } = capture;
  // Both times are from the old phone here, so they can be compared without any correction.
  const isEnding = interruptedAt !== null && interruptedAt >= checkInTs && interruptionReason;
  demandOrIssue(isEnding, 'native_capture_invalid');
  const { localRevision } = visit;
  demandOrIssue(!sent || sent.expectedLocalRevision === localRevision, 'native_interruption_revision_conflict');

  const end = endOf(visit, interruptedAt, capture.deviceClockOffsetMs);
  if (!end) return null;
  // The proof keeps the times as they were captured, while the commit below takes the corrected
  // end and the visit's own check-in. The two must not be exchanged.
  const nativeInterruption = buildNativeSessionInterruptionProof({
    ...identity,
    ...{ checkInTs, interruptedAt, interruptionReason },
    version: 1,
    nativeOutboxId,
    nativeTransitionId: identity.operationId,
    originCheckInOperationId,
    offlineV2EntryId: capture.offlineV2EntryId ?? capture.localEntryId,
    offlineV2SessionId: capture.offlineV2SessionId,
  });
  const committed = await commitSessionInterruptionTx(
    db,
    {
      ...identity,
      interruptedAt: end.endTs,
      interruptionReason,
      checkInTs: visit.checkInTs,
      entryId: visit.entryId,
      sessionId: visit.sessionId,
      sessionGeneration,
      expectedLocalRevision: localRevision,
      clockOffsetMs: end.clockOffsetMs,
      payload: interruptionPayload(nativeInterruption, capture.healthCounters),
    },
    committedAt,
  );
  return { ...committed, added: [0, 0, 1, 0] };
}

async function commitCheckOut(work: Work): Promise<MaterializedNativeRecord | null> {
  const { db, identity, capture, checkInTs, nativeOutboxId, sent, hash, committedAt } = work;
  const { operationId } = identity;
  const visit = await findVisit(db, work);
  if (!visit) return null;
  const leftAt = capture.checkOutTs;
  demandOrIssue(leftAt !== null && leftAt >= checkInTs, 'native_capture_invalid');
  const end = endOf(visit, leftAt, capture.deviceClockOffsetMs);
  if (!end) return null;
  const { endTs: checkOutTs, clockOffsetMs } = end;

  // A check-out of an interrupted visit names the interruption that it settles. For an operation
  // that was sent, the ledger and the server must name the same one, or both none.
  const resolvesInterruptionOperationId = visit.isInterrupted ? visit.interruptionOperationId : null;
  if (sent) {
    demandOrIssue(sent.completionOwner, 'native_materialization_metadata_missing');
    const resolved = sent.resolvesInterruptionOperationId ?? null;
    demandOrIssue(resolved === resolvesInterruptionOperationId, 'native_interruption_revision_conflict');
  }
  // An interrupted visit takes its generation from the ledger; otherwise the one in the record's
  // identity holds.
  const sessionGeneration = visit.isInterrupted
    ? await requireVisitGeneration(db, identity, visit)
    : identity.sessionGeneration;

  const isNativeCommit = capture.kind === 'attendance_native_commit';
  // Shared by the payload and the commit, so both state the same end and hours. From one hour
  // before to four hours after a given moment is 18,000,000 ms, which makes 5 hours.
  const operation = {
    ...identity,
    sessionGeneration,
    checkOutTs,
    hoursWorked: (checkOutTs - visit.checkInTs) / HOUR_MS,
  };
  // The corrected offset stands after the spread of the capture and so replaces the captured one.
  // The claim owner is the one that was sent, or a fixed name for an operation that the server
  // does not know.
  const payload = buildNativeCheckoutPayload(
    {
      ...capture,
      deviceClockOffsetMs: clockOffsetMs,
      nativeOutboxId,
      sourceLabel: isNativeCommit ? 'attendance_core_native_commit' : 'attendance_core_manual_fallback',
    },
    {
      ...operation,
      checkInTs: visit.checkInTs,
      claimKey: operationId,
      claimOwner: sent?.completionOwner ?? 'restore_materialization',
    },
  );
  const committed = await commitCheckOutTx(
    db,
    {
      ...operation,
      entryId: visit.entryId,
      sessionId: visit.sessionId,
      payload,
      payloadHash: capture.payloadHash,
      expectedLocalRevision: visit.localRevision,
      resolvesInterruptionOperationId,
    },
    `restore_outbox_${hash}`,
    committedAt,
  );
  return { ...committed, added: [0, 0, 1, 0] };
}
