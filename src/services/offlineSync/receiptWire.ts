import type { OutboxRowV2 } from '@/database/offlineV2';
import type { ReviewResolutionV1 } from '@/database/offlineV2/reviewRules';
import { resolveOutboundProjectId } from '@/services/foundation/outboundIdentity';
import { fnv1a32 } from '@/utils/fnv1a';
import { isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';

export interface AttendanceReceiptOperation {
  operationId: string;
  idempotencyKey: string;
  companyId: string;
  workerId: string;
  projectId?: string;
  eventType: string;
  mobileSessionId: string;
  mobileSegmentId?: string;
  sessionGeneration?: number;
  transitionSeq: number;
  payloadHash: string;
  payload: PlainRecord;
  /** The entry that a check-out or an interruption ends, as far as this phone can prove that it is the visit's own. */
  serverEntryId?: string;
}

/** The backend's answer to one operation. It comes from outside: any of it can be missing. */
export interface AttendanceReceiptResult {
  operationId?: string;
  idempotencyKey?: string;
  eventType?: string;
  /** By which older backends name the event. */
  action?: string;
  status?: string;
  receiptId?: string | null;
  acceptedAt?: number | null;
  payloadHash?: string | null;
  serverEntryId?: string | null;
  errorCode?: string | null;
  errorMessage?: string | null;
  operationFingerprint?: string | null;
  reviewResolutionV1?: ReviewResolutionV1 | null;
}

export interface EffectiveOwner {
  effectiveWorkerId: string;
  effectiveCompanyId: string;
}

export interface OutboundReceiptPayload {
  projectId: string | null;
  payload: PlainRecord;
}

const RECEIPT_EVENT_TYPES = new Map([
  ['checkin', 'checkin_create'],
  ['check_in', 'checkin_create'],
  ['checkin_create', 'checkin_create'],
  ['checkout', 'checkout_update'],
  ['check_out', 'checkout_update'],
  ['checkout_update', 'checkout_update'],
  ['session_interrupted', 'session_interrupted'],
]);

const EVENT_TIMES: Record<string, string | undefined> = {
  checkout_update: 'check_out',
  session_interrupted: 'interruptedAt',
};

/** Whose operation it is: what was captured with the attendance counts before the row. */
export function resolveEffectiveOwner(row: OutboxRowV2, payload: PlainRecord): EffectiveOwner {
  return {
    effectiveWorkerId: trimmedOrNull(payload.worker_id) ?? row.workerId,
    effectiveCompanyId: trimmedOrNull(payload.company_id) ?? trimmedOrNull(payload.companyId) ?? row.companyId,
  };
}

/** The payload with the project as the server knows it. Applied to its own answer it changes nothing. */
export function buildOutboundAttendanceReceiptPayload(row: OutboxRowV2, payload: PlainRecord): OutboundReceiptPayload {
  const outbound = { ...payload };
  const resolution = resolveOutboundProjectId({
    projectId: payload.project_id ?? payload.projectId ?? row.projectId,
    targetProjectId: payload.targetProjectId ?? payload.target_project_id,
    runtimeCandidateKey: payload.runtimeCandidateKey ?? payload.runtime_candidate_key,
    siteId: payload.siteId ?? payload.site_id,
    payload,
  });
  if (!resolution) return { projectId: null, payload: outbound };

  const { projectId, source, rawProjectId, rawRuntimeCandidateKey } = resolution;
  outbound.project_id = projectId;
  if (typeof outbound.projectId === 'string') outbound.projectId = projectId;
  const siteKey = rawRuntimeCandidateKey ?? (source === 'legacyWorksiteRuntimeKey' ? rawProjectId : null);
  if (siteKey && !outbound.runtimeCandidateKey) outbound.runtimeCandidateKey = siteKey;
  return { projectId, payload: outbound };
}

function toNumber(value: unknown): number {
  return typeof value === 'number' || (typeof value === 'string' && value.trim()) ? Number(value) : Number.NaN;
}

function isPositive(value: number): boolean {
  return Number.isFinite(value) && value > 0;
}

/** The first generation that counts: one above 0 in the payload, else whatever the row has. */
export function resolveReceiptSessionGeneration(row: OutboxRowV2, payload: PlainRecord): number | null {
  const captured = [payload.session_generation, payload.sessionGeneration].map(toNumber).find(isPositive);
  const generation = captured ?? row.sessionGeneration;
  return Number.isFinite(generation) ? Math.trunc(generation!) : null;
}

/** By which the server orders the transitions of a visit. */
export function buildOfflineV2TransitionSeq(row: OutboxRowV2, payload: PlainRecord): number {
  const eventTime = payload[EVENT_TIMES[row.eventType] ?? 'check_in'];
  const time = [eventTime, row.updatedAt, row.createdAt].map(toNumber).find(isPositive);
  return time === undefined ? fnv1a32(`${row.operationId}:${row.outboxId}:${row.entryId}`) : Math.trunc(time);
}

/** Equal contents become equal texts; a member that holds nothing stays, as null. */
function canonical(value: unknown): unknown {
  if (value === undefined) return null;
  if (Array.isArray(value)) return value.map(canonical);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.keys(value)
      .sort()
      .map((key) => [key, canonical(value[key])]),
  );
}

export function buildReceiptPayloadHash(value: unknown): string {
  const hash = fnv1a32(JSON.stringify(canonical(value)));
  return `fnv1a32:${hash.toString(16).padStart(8, '0')}`;
}

/** The hash that the row was committed or sent with before, else that of its contents. */
export function resolvePayloadHash(
  row: OutboxRowV2,
  owner: EffectiveOwner,
  outbound: OutboundReceiptPayload,
  sessionGeneration: number | null,
): string {
  return (
    trimmedOrNull(row.payloadHash) ??
    buildReceiptPayloadHash({
      operationId: row.operationId,
      idempotencyKey: row.idempotencyKey,
      eventType: row.eventType,
      companyId: owner.effectiveCompanyId,
      workerId: owner.effectiveWorkerId,
      projectId: outbound.projectId,
      sessionId: row.sessionId,
      entryId: row.entryId,
      sessionGeneration,
      payload: outbound.payload,
    })
  );
}

export function buildAttendanceMobileReceiptOperation({
  item,
  payload: given,
  effectiveWorkerId,
  effectiveCompanyId,
  payloadHash,
}: EffectiveOwner & { item: OutboxRowV2; payload: PlainRecord; payloadHash: string }): AttendanceReceiptOperation {
  const { projectId, payload } = buildOutboundAttendanceReceiptPayload(item, given);
  const mobileSegmentId = trimmedOrNull(item.entryId) ?? trimmedOrNull(payload.entryId);
  const sessionGeneration = resolveReceiptSessionGeneration(item, payload);
  return {
    operationId: item.operationId,
    idempotencyKey: item.idempotencyKey,
    companyId: effectiveCompanyId,
    workerId: effectiveWorkerId,
    ...(projectId !== null && { projectId }),
    eventType: item.eventType,
    mobileSessionId: trimmedOrNull(item.sessionId) ?? trimmedOrNull(payload.sessionId) ?? item.operationId,
    ...(mobileSegmentId !== null && { mobileSegmentId }),
    ...(sessionGeneration !== null && { sessionGeneration }),
    transitionSeq: buildOfflineV2TransitionSeq(item, payload),
    payloadHash,
    payload,
  };
}

export function normalizeReceiptEventType({ eventType, action }: AttendanceReceiptResult): string | null {
  const name = trimmedOrNull(eventType) ?? trimmedOrNull(action);
  return RECEIPT_EVENT_TYPES.get(name?.toLowerCase() ?? '') ?? null;
}

const SUCCESS_STATUSES: readonly unknown[] = ['applied', 'duplicate'];
/** By which the server has decided. The one other, "retry_later", puts off. */
export const FINAL_STATUSES: readonly unknown[] = [...SUCCESS_STATUSES, 'needs_review', 'rejected_permanent'];

export function isSuccessReceipt({ status }: { status?: unknown }): boolean {
  return SUCCESS_STATUSES.includes(status);
}

/** Whether a receipt speaks of exactly this row. A receipt that says "done" has to prove more than one that does not. */
export function doesReceiptMatchOutboxIdentity(
  receipt: AttendanceReceiptResult | null | undefined,
  row: OutboxRowV2,
  expectedHash: string,
): boolean {
  if (receipt?.operationId !== row.operationId || receipt.idempotencyKey !== row.idempotencyKey) return false;
  const eventType = normalizeReceiptEventType(receipt);
  if (!isSuccessReceipt(receipt)) return eventType === null || eventType === row.eventType;
  return (
    eventType === row.eventType &&
    trimmedOrNull(receipt.receiptId) !== null &&
    receipt.payloadHash === expectedHash &&
    isPositive(toNumber(receipt.acceptedAt))
  );
}
