/*
 * Prepares a safety report for the outbox and judges the backend's answer to it. Input goes
 * through `checkedInput`, which trims and tests the identities, and then `reportOf`, whose result
 * the repository puts in canonical form, hashes and stores. Later `isReceiptFor` holds an unknown
 * answer against the same identities, read back from the stored row. The functions keep no state;
 * bad input throws a `safety_…` code, while a bad receipt just gives false.
 */
import { isRecord, trimmedOrNull } from '@/utils/plainData';
import type { OfficeTime } from '@/utils/time';

export const SAFETY_INCIDENT_WIRE_VERSION = 'safety_incident_v2';
export const SAFETY_REPORT_RECEIPT_VERSION = 'safety_report_receipt_v2';
const SEMANTIC_HASH_VERSION = 'safety_report_semantics_v1';

/** What happened, as the detector tells it. */
export interface SafetyIncidentFacts {
  type: 'fall_detected' | 'manual_sos';
  localAlertId: string;
  /** By the phone's clock. */
  occurredAt: number;
  workerId: string;
  projectId?: string | null;
  location?: { lat: number; lng: number };
  accelerometerData?: { impactMagnitude: number; pattern: string; priorActivity: string };
}

export interface SafetyReportInput extends SafetyIncidentFacts {
  occurredAt: OfficeTime;
  outboxId: string;
  companyId: string;
  operationId: string;
  idempotencyKey: string;
  createdAt?: number;
}

/** The backend's answer. It is stored whole; these are the members that have a column. */
export interface SafetyIncidentReceipt {
  receiptId: string;
  canonicalIncidentId: string;
  acceptedAt: number;
}

/**
 * `occurredAt` is a plain number here, so that a stored row fits this type as well as fresh input
 * does.
 */
export type ReportIdentity = Pick<SafetyReportInput, 'operationId' | 'idempotencyKey' | 'localAlertId'> & {
  occurredAt: number;
};

/**
 * 8 to 128 characters without spaces: `seven77` has seven and is refused, and so is `the alert`
 * for its space.
 */
const DELIVERY_ID = /^[A-Za-z0-9._:-]{8,128}$/;
const isPositiveWhole = (value: unknown) => Number.isSafeInteger(value) && (value as number) > 0;

function required(value: unknown, name: string): string {
  const text = trimmedOrNull(value);
  if (text === null) throw new Error(`safety_${name}_required`);
  return text;
}

/**
 * The pattern is tested after trimming, so callers must go on with the returned id and not with
 * the one they passed.
 */
export function deliveryId(value: unknown, name: string): string {
  const id = required(value, name);
  if (!DELIVERY_ID.test(id)) throw new Error(`safety_${name}_invalid`);
  return id;
}

export function checkedInput(input: SafetyReportInput): SafetyReportInput {
  const trimmed = {
    companyId: required(input.companyId, 'company_id'),
    workerId: required(input.workerId, 'worker_id'),
    outboxId: deliveryId(input.outboxId, 'outbox_id'),
    operationId: deliveryId(input.operationId, 'operation_id'),
    idempotencyKey: deliveryId(input.idempotencyKey, 'idempotency_key'),
    localAlertId: deliveryId(input.localAlertId, 'local_alert_id'),
  };
  if (!isPositiveWhole(input.occurredAt)) throw new Error('safety_occurred_at_invalid');
  // The trimmed members come last, so that they replace the raw ones: a worker given as ` ion ` is
  // stored as `ion`.
  return { ...input, ...trimmed };
}

/** What is stored, hashed and sent. */
export function reportOf(input: SafetyReportInput) {
  const { workerId, projectId, type, location, accelerometerData } = input;
  const { operationId, idempotencyKey, localAlertId, occurredAt } = input;
  const identity = { operationId, idempotencyKey, localAlertId, occurredAt };
  const v2 = { wireVersion: SAFETY_INCIDENT_WIRE_VERSION, operationKind: 'report', ...identity };
  // An empty or null project becomes undefined, so both give the same payload. The outbox id, the
  // company and `createdAt` are left out and therefore have no effect on the hash.
  return { workerId, projectId: projectId || undefined, type, location, accelerometerData, v2 };
}

export function isReceiptFor(report: ReportIdentity, receipt: unknown): receipt is SafetyIncidentReceipt {
  if (!isRecord(receipt)) return false;
  // The disposition has to agree with the receipt's own `replayed` flag. A missing flag counts as
  // not replayed here, but the boolean check below still refuses it.
  const expected = {
    wireVersion: SAFETY_INCIDENT_WIRE_VERSION,
    receiptVersion: SAFETY_REPORT_RECEIPT_VERSION,
    semanticHashVersion: SEMANTIC_HASH_VERSION,
    operationId: report.operationId,
    idempotencyKey: report.idempotencyKey,
    localAlertId: report.localAlertId,
    reportedOccurredAt: report.occurredAt,
    disposition: receipt.replayed ? 'replayed_same_semantics' : 'applied',
  };
  const texts = [
    'receiptId',
    'canonicalIncidentId',
    'sourceRevision',
    'rootCorrelationId',
    'episodeId',
    'activationId',
  ];
  return (
    Object.entries(expected).every(([member, value]) => receipt[member] === value) &&
    texts.every((member) => trimmedOrNull(receipt[member]) !== null) &&
    typeof receipt.replayed === 'boolean' &&
    typeof receipt.semanticHash === 'string' &&
    /^sha256:[0-9a-f]{64}$/.test(receipt.semanticHash) &&
    isPositiveWhole(receipt.acceptedAt) &&
    isPositiveWhole(receipt.activationGeneration)
  );
}
