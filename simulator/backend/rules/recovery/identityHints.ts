/*
 * Looks through a worker's receipts for traces of one operation and answers whether its session
 * and segment ids can be given back. The identity must lead to one receipt that agrees with it in
 * every field; anything less certain is a conflict. On request, factsOf adds those parts of the
 * payload that depend on the event type.
 */
import { NATIVE_CHECKIN_CONTEXT_FIELDS_V1 } from '@/services/attendanceCore/payloads/checkInCommand';
import { isRecord } from '../../define';
import type { AttendanceOperation } from '../../schema';
import type { Reader } from '../../store';

export interface OperationIdentity {
  companyId: string;
  workerId: string;
  projectId: string;
  operationId: string;
  idempotencyKey: string;
  sessionGeneration: number;
  eventType: string;
}

interface Wanted {
  includeMaterializationHints?: boolean;
  includeNativeCheckInContextHints?: boolean;
}

/** What a new phone needs to build an operation again exactly as the old one sent it. Tells nothing of its fate. */
export function identityHintOf(db: Reader, workerId: string, identity: OperationIdentity, wanted: Wanted) {
  const { operationId, idempotencyKey } = identity;
  // Either id is enough to leave a trace. If one receipt has the operation id and another the
  // idempotency key, there are two traces, and the answer is needs_review although each alone
  // looks plausible.
  const traces = db
    .all('attendanceReceipts', (receipt) => receipt.workerId === workerId)
    .map(({ operation }) => operation)
    .filter((operation) => operation.operationId === operationId || operation.idempotencyKey === idempotencyKey);
  const [operation] = traces;
  if (!operation) return { ...identity, status: 'not_found' };
  const isSame = Object.entries(identity).every(([name, value]) => Reflect.get(operation, name) === value);
  if (traces.length > 1 || !isSame || !operation.mobileSegmentId) {
    return { ...identity, status: 'needs_review', errorCode: 'receipt_identity_conflict' };
  }
  return {
    ...identity,
    status: 'identity_available',
    mobileSessionId: operation.mobileSessionId,
    mobileSegmentId: operation.mobileSegmentId,
    materialization: wanted.includeMaterializationHints ? { version: 1, ...factsOf(operation, wanted) } : undefined,
  };
}

function factsOf({ eventType, payload }: AttendanceOperation, wanted: Wanted) {
  if (eventType === 'session_interrupted') return { expectedLocalRevision: payload.expectedLocalRevision };
  if (eventType === 'checkout_update') {
    return {
      completionOwner: payload.completion_owner ?? undefined,
      resolvesInterruptionOperationId: payload.resolvesInterruptionOperationId ?? undefined,
    };
  }
  // Only names of context fields are returned, not their values. A field holding false, 0 or an
  // empty text is left out like an absent one.
  return {
    nativeCheckInContextFieldsV1: wanted.includeNativeCheckInContextHints
      ? NATIVE_CHECKIN_CONTEXT_FIELDS_V1.filter((field) => payload[field])
      : undefined,
    dependsOnInterruption: isRecord(payload.dependsOnInterruption) ? payload.dependsOnInterruption : undefined,
  };
}
