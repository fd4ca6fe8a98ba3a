/*
 * Rebuilds attendance operations from stored outbox rows, checks the server's receipts for them
 * and decides how each restored row goes on. The operations that come out of the first step are
 * what the receipts are paired with, and the evidence from that pairing has the shape that the
 * verdict takes. The first two steps throw a fixed code on a contradiction, so doubtful data goes
 * no further. The verdict does not throw for a conflict but sends the row to review with a code
 * that names it. No state is kept between calls.
 */
import type { OutboxRowV2 } from '@/database/offlineV2';
import {
  isExactAttendanceReviewResolution,
  type ReviewResolutionV1,
  resolutionForCopy,
} from '@/database/offlineV2/reviewRules';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { attempt } from '@/utils/attempt';
import { demand, importInteger, importText, utf8Bytes } from '@/utils/importValues';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { applyCaptureSkewToPayload } from '@/utils/time/captureSkew';
import {
  type AttendanceReceiptOperation,
  type AttendanceReceiptResult,
  buildAttendanceMobileReceiptOperation,
  buildOutboundAttendanceReceiptPayload,
  FINAL_STATUSES,
  isSuccessReceipt,
  resolvePayloadHash,
} from './receiptWire';
import { WORDS_THAT_ARE_NO_ID } from './serverTimeEntries';

interface Owner {
  companyId: string;
  workerId: string;
}

/**
 * One mebibyte, measured in UTF-8 bytes of the JSON and not in characters.
 */
const MAX_OPERATION_BYTES = 1_048_576;
const IDENTITY = 'recovery_restore_operation_identity';
const MISMATCH = 'recovery_restore_receipt_mismatch';

/**
 * The payload field that holds the moment of each kind of event. It is also the list of kinds that
 * can be restored: one without an entry here finds no time and is refused.
 */
const EVENT_TIMES: Record<string, string | undefined> = {
  checkin_create: 'check_in',
  checkout_update: 'check_out',
  session_interrupted: 'interruptedAt',
};
const REQUIRED_IDS = ['outbox_id', 'operation_id', 'idempotency_key', 'entry_id', 'session_id', 'project_id'];
/**
 * A receipt with any other status makes the whole answer refused.
 */
const STATUSES: unknown[] = [...FINAL_STATUSES, 'retry_later'];

/**
 * The operation that the backend was sent for a stored outbox row, built only from what was captured. Throws for a row
 * that is not the owner's or contradicts itself.
 */
export function capturedReceiptOperation(row: StoredRow, owner: Owner): AttendanceReceiptOperation {
  const { session_generation: storedGeneration, created_at: createdAt, payload_json: text, payload_hash: hash } = row;
  // Ownership is settled first, since the owner's ids are later put into the operation in place of
  // the row's.
  demand(row.company_id === owner.companyId && row.worker_id === owner.workerId, IDENTITY);
  demand(
    REQUIRED_IDS.every((column) => importText(row[column])),
    IDENTITY,
  );
  demand(
    (storedGeneration === null || importInteger(storedGeneration)) && importInteger(createdAt) && createdAt > 0,
    IDENTITY,
  );
  // Null means that no hash was stored. A blank one is refused rather than treated as missing.
  demand(typeof text === 'string' && (hash === null || (importText(hash) && hash.trim() !== '')), IDENTITY);
  const payload: unknown = JSON.parse(text);
  demand(isRecord(payload) && isPayloadOf(row, payload, owner), IDENTITY);

  // The generation may stand in the row and under two names in the payload. Those that are missing
  // are dropped, the first one left is taken and the others must equal it: null in the row and 3
  // in the payload give 3, while 4 and 3 throw. With none at all it is null.
  const generations = [storedGeneration, payload.sessionGeneration, payload.session_generation].filter(
    (generation) => (generation ?? null) !== null,
  );
  const [sessionGeneration = null] = generations;
  demand(
    generations.every((generation) => importInteger(generation) && generation === sessionGeneration),
    IDENTITY,
  );

  // Not the row's own update time: it changes with every attempt to send.
  const item = { ...toItem(row, owner), createdAt, updatedAt: createdAt };
  // The return value is not used, so the correction has to reach the payload itself, and it must
  // come before the outbound payload and its hash are built from it.
  applyCaptureSkewToPayload(payload);
  const outbound = buildOutboundAttendanceReceiptPayload(item, payload);
  // The comparison of identities leaves the project out, so a payload for another site is caught
  // only here.
  demand(outbound.projectId === row.project_id, IDENTITY);
  const effectiveOwner = { effectiveWorkerId: owner.workerId, effectiveCompanyId: owner.companyId };
  const payloadHash = resolvePayloadHash(item, effectiveOwner, outbound, sessionGeneration as number | null);
  const operation = buildAttendanceMobileReceiptOperation({
    item,
    payload: outbound.payload,
    ...effectiveOwner,
    payloadHash,
  });
  // Measured as a list of one operation, so the brackets count too.
  demand(utf8Bytes(JSON.stringify([operation])) <= MAX_OPERATION_BYTES, IDENTITY);
  return operation;
}

/** Whatever the payload says of its own identity is what the row says. */
function isPayloadOf(row: StoredRow, payload: PlainRecord, { companyId, workerId }: Owner): boolean {
  // Each line starts with the expected value, followed by the payload's own names for it. A name
  // that is missing or null agrees with anything, so a payload may say nothing of its identity,
  // but one differing value refuses the row.
  const identity = [
    [row.operation_id, payload.operationId, payload.operation_id],
    [row.idempotency_key, payload.idempotencyKey],
    [row.entry_id, payload.entryId, payload.entry_id],
    [row.session_id, payload.sessionId, payload.session_id],
    [companyId, payload.companyId, payload.company_id],
    [workerId, payload.workerId, payload.worker_id],
  ];
  const eventTime = payload[EVENT_TIMES[String(row.event_type)] ?? ''];
  return (
    identity.every(([expected, ...named]) => named.every((name) => (name ?? expected) === expected)) &&
    typeof eventTime === 'number' &&
    Number.isFinite(eventTime) &&
    eventTime > 0
  );
}

/**
 * The creation and update times are left out here and added by the caller, which is why the result
 * needs the cast.
 */
function toItem(row: StoredRow, owner: Owner): OutboxRowV2 {
  return {
    ...owner,
    outboxId: row.outbox_id,
    operationId: row.operation_id,
    idempotencyKey: row.idempotency_key,
    projectId: row.project_id,
    entryId: row.entry_id,
    sessionId: row.session_id,
    sessionGeneration: row.session_generation,
    eventType: row.event_type,
    payloadJson: row.payload_json,
    payloadHash: trimmedOrNull(row.payload_hash),
  } as OutboxRowV2;
}

/** The results of a receipt lookup in the order of the operations. An answer that does not pair up is refused whole. */
export function checkedRestoreReceipts(
  operations: AttendanceReceiptOperation[],
  answer: unknown,
): AttendanceReceiptResult[] {
  const results: unknown = isRecord(answer) ? answer.results : null;
  // Equal length and exactly one result for each operation are both needed. For operations A and
  // B, the results A and A have the right length but give A two matches, and a third result for C
  // would fail on length.
  demand(Array.isArray(results) && results.length === operations.length, MISMATCH);
  return operations.map((operation) => {
    const own = results.filter((result) => isRecord(result) && result.operationId === operation.operationId);
    demand(own.length === 1 && isReceiptOf(operation, own[0]), MISMATCH);
    return toEvidence(own[0]);
  });
}

/**
 * The key, the event type and the hash must all match, so a receipt for the same operation id with
 * other content is refused.
 */
function isReceiptOf(operation: AttendanceReceiptOperation, result: AttendanceReceiptResult): boolean {
  const { status, receiptId, serverEntryId, acceptedAt, reviewResolutionV1: resolution } = result;
  const isAbout =
    result.idempotencyKey === operation.idempotencyKey &&
    result.eventType === operation.eventType &&
    result.payloadHash === operation.payloadHash;
  if (!isAbout || !STATUSES.includes(status)) return false;
  if (isSuccessReceipt(result)) {
    // The server may put a word where the entry id belongs, such as "pending_reconciliation". An
    // acceptance with such a word names no entry.
    const hasEntry = importText(serverEntryId) && !WORDS_THAT_ARE_NO_ID.includes(serverEntryId);
    if (!importText(receiptId) || !hasEntry || !importInteger(acceptedAt) || acceptedAt === 0) return false;
  }
  // A resolution is optional, but one that is present must be exact, belong to the status
  // "needs_review" and come with a receipt id.
  if (!resolution) return true;
  const isExact = isExactAttendanceReviewResolution(resolution, result.operationFingerprint ?? '');
  return status === 'needs_review' && importText(receiptId) && isExact;
}

/**
 * Copies known fields only. Optional values of the wrong type become null instead of failing,
 * since those that a success needs have been checked before.
 */
function toEvidence(result: AttendanceReceiptResult): AttendanceReceiptResult {
  const { operationId, idempotencyKey, eventType, payloadHash, status, operationFingerprint, reviewResolutionV1 } =
    result;
  return {
    operationId,
    idempotencyKey,
    eventType,
    payloadHash,
    status,
    receiptId: importText(result.receiptId) ? result.receiptId : null,
    serverEntryId: importText(result.serverEntryId) ? result.serverEntryId : null,
    acceptedAt: importInteger(result.acceptedAt) ? result.acceptedAt : null,
    errorCode: importText(result.errorCode) ? result.errorCode : null,
    ...(operationFingerprint && { operationFingerprint }),
    ...(reviewResolutionV1 && { reviewResolutionV1 }),
  };
}

export type RestoreReceiptEvidence = AttendanceReceiptResult & { localConflict?: string };

/**
 * The evidence is what was passed in, with the local conflict added where the phone and the server
 * disagree. Only "pending" lets the row be sent again.
 */
export interface RestoredReceiptVerdict {
  outcome: 'accepted' | 'pending' | 'review' | 'resolved_by_review';
  evidence: RestoreReceiptEvidence;
}

/** What becomes of a restored outbox row, given what the server says of its operation today. */
export function restoredReceiptVerdict(
  row: StoredRow,
  isTombstoned: boolean,
  evidence: RestoreReceiptEvidence,
): RestoredReceiptVerdict {
  const conflict = (localConflict: string): RestoredReceiptVerdict => ({
    outcome: 'review',
    evidence: { ...evidence, localConflict },
  });
  const { status, reviewResolutionV1: resolution, operationFingerprint } = evidence;
  // A row without a receipt id has nothing to disagree with.
  const hasOtherReceipt = Boolean(row.server_receipt_id) && row.server_receipt_id !== evidence.receiptId;
  const isResolvedLocally = row.state === 'resolved_by_review';

  // Must come before the other cases: a review that the office has settled decides the row, unless
  // the phone holds something that contradicts it.
  if (status === 'needs_review' && isExactAttendanceReviewResolution(resolution, operationFingerprint ?? '')) {
    const textOf = (known: ReviewResolutionV1) => JSON.stringify(resolutionForCopy(known));
    // Both sides are written by the same function, so spacing in the stored text makes no
    // difference. Text that cannot be parsed matches nothing.
    const stored = attempt(() => textOf(JSON.parse(String(row.review_resolution_json))));
    const isChanged = row.state === 'done' || hasOtherReceipt || (isResolvedLocally && stored !== textOf(resolution!));
    return isChanged ? conflict('recovery_restore_resolution_changed') : { outcome: 'resolved_by_review', evidence };
  }
  // The phone holds a decision that the server does not confirm, so not even an acceptance is
  // taken over.
  if (isResolvedLocally) return conflict('recovery_restore_resolution_missing');

  const isAcceptedLocally = row.state === 'done' || isSuccessReceipt({ status: row.server_receipt_status });
  if (isSuccessReceipt(evidence)) {
    // Another receipt id matters only if the phone already held the operation as accepted. A row
    // still waiting simply takes the server's acceptance.
    const isChanged = isAcceptedLocally && hasOtherReceipt;
    return isChanged ? conflict('recovery_restore_receipt_changed') : { outcome: 'accepted', evidence };
  }
  // Sending again needs all four conditions. A row that the phone holds as accepted while the
  // server says "retry_later" goes to review, because sending it could record the attendance
  // twice.
  const mayBeSent = status === 'retry_later' && !isAcceptedLocally && !isTombstoned && row.state !== 'dead_letter';
  return { outcome: mayBeSent ? 'pending' : 'review', evidence };
}
