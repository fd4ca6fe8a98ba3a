/*
 * Turns the native core's evidence of an interrupted shift into one ledger commit, and makes
 * telling it again harmless. The evidence is first validated into a proof, which is stored in the
 * outbox payload and later serves to recognise a repeat. Then the visit is looked up by its ids,
 * its check-in generation is confirmed, and the end is converted to the visit's clock before the
 * commit. Each doubt ends in an error with its own code, and those raised before the commit leave
 * the ledger as it was.
 */
import type { OfflineV2Store, ResolvedAttendanceEntry } from '@/database/offlineV2';
import type { OutboxRowV2 } from '@/database/offlineV2/types';
import { finiteOrNull, isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import {
  endByVisitClock,
  findVisitByKiosk,
  findVisitGeneration,
  isArrivalDuring,
  type NoticedArrival,
} from './visitGeneration';

/** The identity of one native interruption: a repeat is recognised by it. */
export interface NativeSessionInterruptionProof {
  version: 1;
  companyId: string;
  workerId: string;
  projectId: string;
  checkInTs: number;
  interruptedAt: number;
  interruptionReason: string;
  operationId: string;
  idempotencyKey: string;
  nativeOutboxId: string;
  /**
   * Must equal operationId, or the evidence is refused.
   */
  nativeTransitionId: string;
  /** The last four may be unknown. */
  sessionGeneration: number | null;
  originCheckInOperationId: string | null;
  offlineV2EntryId: string | null;
  offlineV2SessionId: string | null;
}

/** The same as the native core gave it, unproven. */
export type NativeSessionInterruptionEvidence = {
  /**
   * Version is kept out of the mapping and widened to number, so that an unknown version can be
   * passed in and refused. The clock offset and the health counters are not part of the proof: a
   * repeat may bring other values for them and still count as the same.
   */
  [Field in keyof Omit<NativeSessionInterruptionProof, 'version'>]?: NativeSessionInterruptionProof[Field] | null;
} & { version: number; deviceClockOffsetMs?: number | null; healthCounters?: PlainRecord | null };

export type InterruptionStore = Pick<
  OfflineV2Store,
  | 'getOutboxByOperationId'
  | 'resolveEntryLinkage'
  | 'getOpenEntryForWorker'
  | 'getEndedEntryAt'
  | 'getCheckInOutboxForEntry'
  | 'commitSessionInterruption'
>;

type VisitIds = { entryId: string | null; sessionId: string | null };

/**
 * Inclusive: 160 characters pass, 161 are refused.
 */
const LONGEST_REASON = 160;
/**
 * Checked for being blank after trimming, but copied into the proof untrimmed.
 */
const REQUIRED_TEXTS = [
  'companyId',
  'workerId',
  'projectId',
  'interruptionReason',
  'operationId',
  'idempotencyKey',
  'nativeOutboxId',
  'nativeTransitionId',
] as const satisfies readonly (keyof NativeSessionInterruptionProof)[];

/**
 * Copies field by field, so nothing beyond the identity gets into the stored proof. Missing
 * optional values become null, which survives JSON; undefined would be dropped there and a later
 * comparison with null would fail.
 */
export function buildNativeSessionInterruptionProof(
  evidence: NativeSessionInterruptionEvidence,
): NativeSessionInterruptionProof {
  if (!isProven(evidence)) throw new Error('native_interruption_invalid_evidence');
  return {
    version: 1,
    companyId: evidence.companyId,
    workerId: evidence.workerId,
    projectId: evidence.projectId,
    checkInTs: evidence.checkInTs,
    interruptedAt: evidence.interruptedAt,
    interruptionReason: evidence.interruptionReason,
    operationId: evidence.operationId,
    idempotencyKey: evidence.idempotencyKey,
    nativeOutboxId: evidence.nativeOutboxId,
    nativeTransitionId: evidence.nativeTransitionId,
    sessionGeneration: evidence.sessionGeneration ?? null,
    originCheckInOperationId: evidence.originCheckInOperationId ?? null,
    offlineV2EntryId: evidence.offlineV2EntryId ?? null,
    offlineV2SessionId: evidence.offlineV2SessionId ?? null,
  };
}

/**
 * Says nothing about the three optional ids, which may still be undefined here; the builder turns
 * that into null.
 */
function isProven(evidence: NativeSessionInterruptionEvidence): evidence is NativeSessionInterruptionProof {
  const { version, interruptionReason, operationId, nativeTransitionId, sessionGeneration } = evidence;
  const checkInTs = finiteOrNull(evidence.checkInTs);
  const interruptedAt = finiteOrNull(evidence.interruptedAt);
  // An unknown generation is allowed and 0 is valid, but 1.5 or a negative number is not.
  const generation = sessionGeneration ?? null;
  return (
    version === 1 &&
    REQUIRED_TEXTS.every((field) => trimmedOrNull(evidence[field]) !== null) &&
    (interruptionReason?.length ?? 0) <= LONGEST_REASON &&
    nativeTransitionId === operationId &&
    checkInTs !== null &&
    interruptedAt !== null &&
    interruptedAt >= checkInTs &&
    (generation === null || (Number.isSafeInteger(generation) && generation >= 0))
  );
}

/** Until when he was seen there is for the person who decides. */
export const interruptionPayload = (
  nativeInterruption: NativeSessionInterruptionProof,
  counters?: PlainRecord | null,
) => ({
  source: 'attendance_core_native_commit',
  nativeInterruption,
  ...(counters && { health_counters: counters }),
});

/**
 * Records that the native core interrupted an open visit without knowing its end. Its hours are left to people; a
 * repeat answers what was recorded the first time. Takes the visit where the core knows that by ids of a lost ledger.
 */
export async function materializeNativeSessionInterruption(
  evidence: NativeSessionInterruptionEvidence,
  store: InterruptionStore,
  visitIds: VisitIds | null = null,
): Promise<{ outboxId: string | null; entry: ResolvedAttendanceEntry }> {
  // Comes before any access to the store, so invalid evidence cannot touch the ledger.
  const proof = buildNativeSessionInterruptionProof(evidence);
  const recorded = await store.getOutboxByOperationId(proof.companyId, proof.operationId);
  if (recorded) requireSameInterruption(recorded, proof);

  // The offset travels beside the proof for comparing times, without becoming part of the stored
  // identity.
  const told = { ...proof, deviceClockOffsetMs: evidence.deviceClockOffsetMs };
  // The recorded row goes first, so a repeat returns to the visit it was written for, whatever ids
  // the caller passes. The search runs only when neither is there.
  const ids: VisitIds = recorded ?? visitIds ?? (await findVisitIds(told, store));
  // One id is enough. With none, the store could match only by worker, project and time, which
  // does not count as proof.
  if (!trimmedOrNull(ids.entryId) && !trimmedOrNull(ids.sessionId)) {
    throw new Error('native_interruption_linkage_missing');
  }
  const visit = await findVisit(told, ids, store);
  if (!visit) throw new Error('native_interruption_linkage_missing');

  if (recorded) {
    // Closed is accepted too, because somebody may have settled the hours since the first telling.
    const stillHolds = visit.operationalState === 'interrupted' || visit.operationalState === 'closed';
    if (!stillHolds) throw new Error('native_interruption_local_fact_missing');
    return { outboxId: recorded.outboxId, entry: visit };
  }
  // Its end is known: something else has closed it before the core gave it up.
  if (visit.checkOutTs !== null) return { outboxId: null, entry: visit };

  const { companyId, workerId, projectId, interruptedAt, interruptionReason } = proof;
  // A known generation must belong to a check-in of this visit; where it is null, the visit's own
  // check-in supplies it.
  const checkIn = await findVisitGeneration(store, visit, proof.sessionGeneration);
  if (!checkIn) throw new Error('native_interruption_original_operation_mismatch');
  // The row gets the end by the visit's clock, while the proof in its payload keeps the core's own
  // number. A repeat is compared with that number, so the two must not be mixed up.
  const { endTs, clockOffsetMs } = endByVisitClock({ ...told, endTs: interruptedAt }, visit);
  // The start comes from the visit, not from the proof, since the two may differ when the arrival
  // fell during the visit. The revision read above is passed along as the one expected.
  const { outboxId } = await store.commitSessionInterruption({
    companyId,
    workerId,
    projectId,
    entryId: visit.entryId,
    sessionId: visit.sessionId,
    checkInTs: visit.checkInTs,
    expectedLocalRevision: visit.localRevision ?? 0,
    interruptedAt: endTs,
    clockOffsetMs,
    interruptionReason,
    operationId: proof.operationId,
    idempotencyKey: proof.idempotencyKey,
    sessionGeneration: checkIn.sessionGeneration,
    payload: interruptionPayload(proof, evidence.healthCounters),
  });

  // Read again, so that the caller gets the entry as the commit left it and not the open one from
  // before.
  const interrupted = await findVisit(told, ids, store);
  if (interrupted?.operationalState !== 'interrupted') throw new Error('native_interruption_local_fact_missing');
  return { outboxId, entry: interrupted };
}

/**
 * Compares the row's own columns and then every field of the proof. Strict equality suffices
 * because the fields are strings, numbers or null.
 */
function requireSameInterruption(recorded: OutboxRowV2, proof: NativeSessionInterruptionProof): void {
  const payload: unknown = JSON.parse(recorded.payloadJson);
  // A payload without a stored proof becomes an empty record, which matches no field and so ends
  // as a conflict.
  const stored: PlainRecord =
    isRecord(payload) && isRecord(payload.nativeInterruption) ? payload.nativeInterruption : {};
  const isSame =
    recorded.eventType === 'session_interrupted' &&
    recorded.workerId === proof.workerId &&
    recorded.projectId === proof.projectId &&
    recorded.idempotencyKey === proof.idempotencyKey &&
    Object.entries(proof).every(([field, value]) => stored[field] === value);
  if (!isSame) throw new Error('native_interruption_identity_conflict');
}

/**
 * Looks for the visit in falling order of certainty: the check-in that the core names, then the
 * ids it was given, then the kiosk arrival. If all fail, both ids stay null and the caller
 * refuses.
 */
async function findVisitIds(
  proof: NativeSessionInterruptionProof & NoticedArrival,
  store: InterruptionStore,
): Promise<VisitIds> {
  const named = { entryId: proof.offlineV2EntryId, sessionId: proof.offlineV2SessionId };
  const { companyId, workerId, originCheckInOperationId } = proof;
  // No origin and an origin that is not in the ledger are treated alike below.
  const checkIn = originCheckInOperationId && (await store.getOutboxByOperationId(companyId, originCheckInOperationId));
  if (!checkIn) {
    // A visit that the ledger adopted before the core could hand its check-in over has a check-in of another name.
    if (named.entryId || named.sessionId) return named;
    // The core has not heard yet of which visit its own check-in was a part.
    return (await findVisitByKiosk(store, { companyId, workerId }, proof)) ?? named;
  }
  // A found origin must not contradict the evidence. Ids that are named have to agree with it: a
  // session id 'other' beside a known check-in is refused, not ignored.
  const isOrigin =
    checkIn.eventType === 'checkin_create' &&
    checkIn.workerId === proof.workerId &&
    checkIn.projectId === proof.projectId &&
    (!named.entryId || named.entryId === checkIn.entryId) &&
    (!named.sessionId || named.sessionId === checkIn.sessionId);
  if (!isOrigin) throw new Error('native_interruption_scope_mismatch');
  return checkIn;
}

/** A visit that merely fits by time is not enough to take a worker's hours away. */
async function findVisit(
  proof: NativeSessionInterruptionProof & NoticedArrival,
  { entryId, sessionId }: VisitIds,
  store: InterruptionStore,
): Promise<ResolvedAttendanceEntry | null> {
  const { companyId, workerId, projectId, checkInTs } = proof;
  // Ended visits must be found as well, for repeats and for visits closed in the meantime; hence
  // requireOpen is false.
  const query = { companyId, workerId, projectId, checkInTs, entryId, sessionId, requireOpen: false, toleranceMs: 0 };
  const { entry, matchedBy } = await store.resolveEntryLinkage(query);
  // Company, worker and project are compared once more on the entry itself, so an id that leads to
  // somebody else's visit yields null.
  const isNamed =
    matchedBy !== 'worker_project_time' &&
    entry?.companyId === companyId &&
    entry.workerId === workerId &&
    entry.projectId === projectId;
  if (!isNamed) return null;
  // The start must match exactly, or the arrival must have fallen during the visit.
  return entry.checkInTs === checkInTs || (await isArrivalDuring(store, entry, proof)) ? entry : null;
}
