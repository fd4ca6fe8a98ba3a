/*
 * Builds the identity by which the server is asked about a native record, and checks the answer
 * before anything is written from it. Both directions refuse by throwing INVALID_IDENTITY. For a
 * stored record identityOf turns that into null, so one bad record does not stop the others; a bad
 * answer ends the whole step. Accepted hints are rebuilt member by member, so what reaches the
 * planning rows has passed a check here.
 */
import type { InterruptionDependency } from '@/database/offlineV2';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { NATIVE_CHECKIN_CONTEXT_FIELDS_V1 } from '@/services/attendanceCore/payloads';
import {
  demand,
  hasExactly,
  importInteger,
  importObject,
  isAbsent,
  parsedOrNothing,
  pick,
  type RestoreScope,
  utf8Bytes,
} from '@/services/recovery/formats';
import type { PlainRecord } from '@/utils/plainData';
import type { NativeReceiptIdentity } from '../types';

type EventType = NativeReceiptIdentity['eventType'];

/** What only the server still knows of an operation that has to be built again exactly as it was sent. */
export interface NativeMaterializationHint {
  version: 1;
  nativeCheckInContextFieldsV1?: string[];
  completionOwner?: string;
  expectedLocalRevision?: number;
  resolvesInterruptionOperationId?: string;
  dependsOnInterruption?: InterruptionDependency;
}

interface AvailableIdentity {
  status: 'identity_available';
  mobileSessionId: string;
  mobileSegmentId: string;
  materialization?: NativeMaterializationHint;
}

/**
 * The status decides which members exist: session and segment ids belong to an available identity,
 * an error code to a review.
 */
export type NativeIdentityHint = NativeReceiptIdentity &
  (AvailableIdentity | { status: 'not_found' } | { status: 'needs_review'; errorCode: string });

export const INVALID_IDENTITY = 'recovery_restore_native_identity';

const MOST_REQUESTS = 50;
const MOST_ANSWER_BYTES = 1_048_576;
const LONGEST_KEY = 240;

/**
 * A Map takes the unchecked action as it is and gives undefined for an unknown one, even for a
 * name such as 'constructor'.
 */
const EVENT_TYPES = new Map<unknown, EventType>([
  ['checkin', 'checkin_create'],
  ['checkout', 'checkout_update'],
  ['session_interrupted', 'session_interrupted'],
]);
/**
 * A hint must repeat all seven exactly, so an answer for the same operation under another key or
 * generation is refused.
 */
const IDENTITY_MEMBERS = [
  'companyId',
  'workerId',
  'projectId',
  'operationId',
  'idempotencyKey',
  'sessionGeneration',
  'eventType',
] as const;
const DEPENDENCY_MEMBERS = ['operationId', 'idempotencyKey', 'mobileSessionId', 'mobileSegmentId'] as const;
/** What became of an operation is told by its receipt, never by a hint. */
const RECEIPT_MEMBERS = ['receiptId', 'serverEntryId', 'payloadSnapshot'];

/** A text that comes back from every system as it was sent. */
export function isKey(value: unknown): value is string {
  // 240 characters pass and 241 do not. A text with blanks at either end is refused, not trimmed,
  // because a trimmed id would no longer equal the stored one.
  return typeof value === 'string' && value !== '' && value.length <= LONGEST_KEY && value === value.trim();
}

function requireSound(condition: unknown): asserts condition {
  demand(condition, INVALID_IDENTITY);
}

/** Under which name the server knows a record of the native core. */
export function capturedNativeReceiptIdentity(
  row: StoredRow,
  { companyId, workerId }: Pick<RestoreScope, 'companyId' | 'workerId'>,
): NativeReceiptIdentity {
  const { project_id: projectId, operation_id: operationId } = row;
  // The row's own columns are checked before the payload is parsed, and the payload must then name
  // the same owner, project and operation.
  requireSound(row.company_id === companyId && row.worker_id === workerId);
  requireSound(isKey(projectId) && isKey(operationId));
  const payload = parsedOrNothing(row.payload_json);
  requireSound(importObject(payload));

  const { kind, idempotencyKey, sessionGeneration } = payload;
  const eventType = EVENT_TYPES.get(payload.action);
  requireSound(kind === 'attendance_native_commit' || kind === 'attendance_manual_fallback');
  requireSound(payload.companyId === companyId && payload.workerId === workerId);
  requireSound(payload.projectId === projectId && payload.nativeTransitionId === operationId);
  // The payload may leave operationId out; if it is there, it has to equal the column.
  requireSound((payload.operationId ?? operationId) === operationId);
  requireSound(eventType && isKey(idempotencyKey) && importInteger(sessionGeneration));
  // Check-ins and check-outs skip this test, so they may also come as a manual fallback.
  requireSound(eventType !== 'session_interrupted' || isInterruptionOfKnownForm(payload));
  return { companyId, workerId, projectId, operationId, idempotencyKey, sessionGeneration, eventType };
}

function isInterruptionOfKnownForm({ kind, sourceContract, version }: PlainRecord): boolean {
  return kind === 'attendance_native_commit' && sourceContract === 'attendance_core_interruption_v1' && version === 1;
}

/** The hints in the order of the requests. An answer that does not pair up with them is refused whole. */
export function checkedNativeReceiptIdentityHints(
  requests: NativeReceiptIdentity[],
  response: unknown,
): NativeIdentityHint[] {
  // A response that is no object leaves this undefined, and the array check below refuses it.
  const hints = importObject(response) ? response.identityHints : undefined;
  requireSound(requests.length <= MOST_REQUESTS);
  // Two requests for one operation would both match the same hint and leave another one unnoticed.
  requireSound(new Set(requests.map(({ operationId }) => operationId)).size === requests.length);
  requireSound(Array.isArray(hints) && hints.length === requests.length);
  requireSound(utf8Bytes(JSON.stringify(hints)) <= MOST_ANSWER_BYTES);
  return requests.map((request) => {
    // Distinct requests, equal counts and exactly one match for each leave no hint over: with 3
    // requests and 3 hints, a stray hint means that some request finds none.
    const own = hints.filter((hint) => importObject(hint) && hint.operationId === request.operationId);
    requireSound(own.length === 1);
    return checkedHint(request, own[0]);
  });
}

function checkedHint(request: NativeReceiptIdentity, hint: PlainRecord): NativeIdentityHint {
  const identity = pick(request, IDENTITY_MEMBERS);
  // From here on the members are copied from the request, not from the answer.
  requireSound(IDENTITY_MEMBERS.every((member) => hint[member] === identity[member]));
  requireSound(RECEIPT_MEMBERS.every((member) => isAbsent(hint[member])));
  const { status, mobileSessionId, mobileSegmentId, materialization, errorCode } = hint;
  if (status === 'identity_available') {
    requireSound(isKey(mobileSessionId) && isKey(mobileSegmentId));
    // Unknown members beside these are dropped silently, while an unknown fact inside
    // materialization refuses the answer.
    return {
      ...identity,
      status,
      mobileSessionId,
      mobileSegmentId,
      ...(materialization !== undefined && {
        materialization: checkedMaterialization(materialization, identity.eventType),
      }),
    };
  }
  // Ids or facts beside any other status contradict it, so they are refused rather than ignored.
  requireSound(isAbsent(mobileSessionId) && isAbsent(mobileSegmentId) && materialization === undefined);
  if (status === 'not_found') return { ...identity, status };
  // Any status besides the three known ones ends here too.
  requireSound(status === 'needs_review' && isKey(errorCode));
  return { ...identity, status, errorCode };
}

/** Each fact belongs to one kind of operation. */
const MATERIALIZATION_RULES: Record<
  Exclude<keyof NativeMaterializationHint, 'version'>,
  { of: EventType; accepts(value: unknown): boolean }
> = {
  nativeCheckInContextFieldsV1: { of: 'checkin_create', accepts: isContextFieldList },
  dependsOnInterruption: { of: 'checkin_create', accepts: isDependency },
  completionOwner: { of: 'checkout_update', accepts: isKey },
  resolvesInterruptionOperationId: { of: 'checkout_update', accepts: isKey },
  expectedLocalRevision: { of: 'session_interrupted', accepts: importInteger },
};

function isContextFieldList(value: unknown): boolean {
  // A repeated field shrinks the set: two equal names give size 1 against length 2. An empty list
  // is accepted.
  const known: readonly unknown[] = NATIVE_CHECKIN_CONTEXT_FIELDS_V1;
  return Array.isArray(value) && new Set(value).size === value.length && value.every((field) => known.includes(field));
}

function isDependency(value: unknown): boolean {
  // A fifth member is refused as well as a missing one, and all four values must be keys.
  return importObject(value) && hasExactly(value, DEPENDENCY_MEMBERS) && Object.values(value).every(isKey);
}

/** A copy in one order of members, so that equal hints are equal texts. */
function checkedMaterialization(hint: unknown, eventType: EventType): NativeMaterializationHint {
  requireSound(importObject(hint) && hint.version === 1);
  // The version is taken out first because it has no rule in the table and would be refused as an
  // unknown fact. A hint with the version alone passes, and that is enough for planning to queue
  // the record.
  const { version: _, ...facts } = hint;
  const isAllowed = ([name, value]: [string, unknown]) => {
    // Searching the table's own entries keeps a name like 'constructor' from finding an inherited
    // member. An unknown name has no rule, so the comparison with the event type fails.
    const rule = Object.entries(MATERIALIZATION_RULES).find(([known]) => known === name)?.[1];
    return rule?.of === eventType && rule.accepts(value);
  };
  requireSound(Object.entries(facts).every(isAllowed));

  // Both casts rest on the rules applied just above: by now the dependency has its four keys and
  // the list holds known fields.
  const { nativeCheckInContextFieldsV1: fields, dependsOnInterruption: dependency, ...others } = facts;
  return {
    ...others,
    version: 1,
    ...(dependency !== undefined && {
      dependsOnInterruption: pick(dependency as InterruptionDependency, DEPENDENCY_MEMBERS),
    }),
    ...(fields !== undefined && { nativeCheckInContextFieldsV1: [...(fields as string[])] }),
  };
}
