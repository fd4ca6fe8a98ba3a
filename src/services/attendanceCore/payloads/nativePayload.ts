/*
 * Turns whatever the native core wrote into one flat payload that the check-in builder can read
 * without checking raw values again. Small readers for text, finite numbers and whole numbers
 * share the same raw record, and each yields null instead of throwing. The action is settled first
 * because the transition semantics fall back to it. Integrity evidence is read separately and
 * stays one nested value.
 */
import type { AttendanceAction } from '#platform/attendanceCore';
import { finiteOrNull, isRecord, trimmedOrNull } from '@/utils/plainData';
import { readIntegrityProof } from './integrityProof';

/** The payload of a native transition with every field present, and null where the core wrote nothing usable. */
export type NativeAttendancePayload = ReturnType<typeof normalizeNativeAttendancePayload>;

/**
 * Null is part of the element type only so that includes accepts an action that could not be read;
 * it is not in the list, so it never matches.
 */
const ACTIONS: readonly (string | null)[] = ['checkin', 'checkout', 'session_interrupted'];

/** Reads what native code of several versions has written. Where it knows several names for a field, the first usable wins. */
export function normalizeNativeAttendancePayload(raw: unknown) {
  // Anything that is not a record is treated as an empty one, so the result still has every field.
  const payload = isRecord(raw) ? raw : {};

  // The order of the keys is their priority, and an unusable value does not block the next name.
  // For text('projectId', 'siteId'), a null projectId beside siteId 'S1' gives 'S1'.
  const text = (...keys: string[]): string | null => {
    for (const key of keys) {
      const found = trimmedOrNull(payload[key]);
      if (found !== null) return found;
    }
    return null;
  };
  const finite = (key: string) => finiteOrNull(payload[key]);
  // Cuts toward zero, so 3.9 becomes 3 and -3.9 becomes -3. The test against null keeps a real 0
  // apart from an absent number.
  const whole = (key: string) => {
    const number = finite(key);
    return number === null ? null : Math.trunc(number);
  };

  const action = toAction(payload.action);
  // One raw name can feed several fields: a lone siteId 'S1' becomes both projectId and
  // candidateId. The entry lookup id takes the first of four names, while two of those names are
  // also kept separately for callers that need to know which one was written. Semantics keep their
  // original letter case, unlike the action, and a review flag of false stays distinct from null.
  return {
    kind: typeof payload.kind === 'string' ? payload.kind : null,
    action,
    interruptionVersion: typeof payload.version === 'number' ? payload.version : null,
    interruptedAt: finite('interruptedAt'),
    interruptionReason: text('reason', 'interruptionReason'),
    originCheckInOperationId: text('originCheckInOperationId'),
    idempotencyKey: text('idempotencyKey', 'idempotency_key'),
    payloadHash: text('payloadHash', 'payload_hash'),
    namespaceKey: text('namespaceKey'),
    companyId: text('companyId'),
    workerId: text('workerId'),
    sessionGeneration: whole('sessionGeneration'),
    projectId: text('projectId', 'siteId'),
    projectName: text('projectName', 'siteName'),
    checkInTs: finite('checkInTs'),
    checkOutTs: finite('checkOutTs'),
    deviceClockOffsetMs: finite('deviceClockOffsetMs'),
    timeTrust: text('timeTrust', 'time_trust'),
    bootCount: whole('bootCount'),
    capturedElapsedRealtimeMs: finite('capturedElapsedRealtimeMs'),
    serverTimeAnchorAgeMs: finite('serverTimeAnchorAgeMs'),
    fixConfidenceClass: text('fixConfidenceClass'),
    healthCounters: isRecord(payload.healthCounters) ? payload.healthCounters : null,
    integrityProof: readIntegrityProof(payload),
    entryLookupId: text('offlineV2EntryId', 'localEntryId', 'entryId', 'serverEntryId'),
    sessionId: text('offlineV2SessionId', 'sessionId'),
    localEntryId: text('localEntryId'),
    offlineV2EntryId: text('offlineV2EntryId'),
    offlineV2SessionId: text('offlineV2SessionId'),
    nativeTransitionId: text('nativeTransitionId', 'operationId'),
    transitionSemantics: text('transitionSemantics') ?? action,
    materializationState: text('materializationState'),
    reasonCode: text('reasonCode', 'triggerReason'),
    reasonMessage: text('reasonMessage'),
    candidateId: text('candidateId', 'siteId'),
    runtimeCandidateKey: text('runtimeCandidateKey'),
    candidateRole: text('candidateRole'),
    automationLifecycleKind: text('automationLifecycleKind'),
    boundaryPhase: text('boundaryPhase'),
    locationProofState: text('locationProofState'),
    requiresReview: typeof payload.requiresReview === 'boolean' ? payload.requiresReview : null,
    reviewReason: text('reviewReason'),
  };
}

/**
 * Letter case is ignored, so 'CheckOut' becomes 'checkout'. A word outside the list, such as
 * 'pause', gives null and not an error, which leaves the decision to the caller.
 */
function toAction(value: unknown): AttendanceAction | null {
  const action = trimmedOrNull(value)?.toLowerCase() ?? null;
  return ACTIONS.includes(action) ? (action as AttendanceAction) : null;
}
