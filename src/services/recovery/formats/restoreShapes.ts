/*
 * Describes what a restore passes through, from candidate and draft to receipt and transfer, and
 * tests unknown values for some of these shapes at run time. The transfer checks share one set of
 * terms: an intent adds the restore it belongs to, a finished transfer adds the generation it
 * reached and its time. The comparisons at the end look at identifying members and leave the rest
 * aside.
 */
import { importHash, importInteger, importObject, importText } from '@/utils/importValues';
import type { PlainRecord } from '@/utils/plainData';
import type { RecoveryScope } from './pack';
import { agreeIn, isPositive } from './values';

/**
 * The greatest number of milliseconds that a JavaScript Date can hold; a Date made from more is
 * invalid.
 */
const LATEST_TIME = 8_640_000_000_000_000;

/** Signs for the signed-in worker under the grant of the moment. */
export interface RestoreAuthority extends RecoveryScope {
  installId: string;
  grantId: string;
  isCurrent(): boolean;
  sign(message: string): Promise<{ keyId: string; signature: string }>;
}

export interface RestoreCandidate {
  pointId: string;
  revision: number;
  inventoryHash: string;
  projectCount: number;
  capturedAt: number;
  verifiedAt: number;
}

interface TransferTerms {
  operationId: string;
  expectedRevision: number;
  expectedGeneration: number;
  candidateHash: string;
}

export interface RestoreTransferIntent extends TransferTerms {
  restoreId: string;
}

export interface RestoreTransfer extends TransferTerms {
  generation: number;
  transferredAt: number;
}

/** What the phone means to ask, stored before it asks: a repeat carries the same ids. */
export interface RestoreDraft {
  requestId: string;
  candidate: RestoreCandidate;
  cancellation?: { operationId: string; restoreId: string; expectedRevision: number };
  transfer?: RestoreTransferIntent;
  /** The phone has heard so. */
  isRejected?: true;
}

export interface RestoreReceipt {
  restoreId: string;
  requestId: string;
  revision: number;
  status: 'requested' | 'approved' | 'rejected' | 'cancelled';
  destinationInstallId: string;
  destinationKeyId: string;
  sourcePointId: string;
  sourceRevision: number;
  sourceHash: string;
  decision?: { outcome: 'approved' | 'rejected'; authorityGeneration?: number } | null;
  transfer?: RestoreTransfer;
}

const isOperationId = (value: unknown) => typeof value === 'string' && /^[\w-]{12,100}$/.test(value);
const isTime = (value: unknown): value is number => isPositive(value) && value <= LATEST_TIME;

/**
 * Only verifiedAt is held against LATEST_TIME. As capturedAt may not be later than verifiedAt, it
 * is bounded by the same limit.
 */
export function isRestoreCandidate(value: unknown): value is RestoreCandidate {
  return (
    importObject(value) &&
    importHash(value.pointId) &&
    importInteger(value.revision) &&
    importHash(value.inventoryHash) &&
    importInteger(value.projectCount) &&
    isPositive(value.capturedAt) &&
    isTime(value.verifiedAt) &&
    value.verifiedAt >= value.capturedAt
  );
}

/**
 * Both expected numbers stay below MAX_SAFE_INTEGER, so that one more can still be counted
 * exactly.
 */
function hasTransferTerms(value: unknown): value is PlainRecord & TransferTerms {
  return (
    importObject(value) &&
    isOperationId(value.operationId) &&
    isPositive(value.expectedRevision) &&
    value.expectedRevision < Number.MAX_SAFE_INTEGER &&
    importInteger(value.expectedGeneration) &&
    value.expectedGeneration < Number.MAX_SAFE_INTEGER &&
    importHash(value.candidateHash)
  );
}

export function isRestoreTransfer(value: unknown): value is RestoreTransfer {
  // A transfer raises the generation by exactly one: expected 4 must have led to 5, and neither 4
  // nor 6 passes.
  return hasTransferTerms(value) && value.generation === value.expectedGeneration + 1 && isTime(value.transferredAt);
}

/**
 * A draft may hold a cancellation or a transfer or neither, but not both.
 */
export function isRestoreDraft(value: unknown): value is RestoreDraft {
  if (!importObject(value) || !isOperationId(value.requestId) || !isRestoreCandidate(value.candidate)) return false;
  const { cancellation, transfer, isRejected } = value;
  // The mark is either true or missing; a stored false makes the whole draft invalid.
  if (isRejected !== undefined && isRejected !== true) return false;
  if (transfer !== undefined) {
    return cancellation === undefined && hasTransferTerms(transfer) && importText(transfer.restoreId);
  }
  return (
    cancellation === undefined ||
    (importObject(cancellation) &&
      isOperationId(cancellation.operationId) &&
      importText(cancellation.restoreId) &&
      isPositive(cancellation.expectedRevision))
  );
}

/**
 * An approved receipt is not terminal, and neither is a requested one.
 */
export const isTerminalReceipt = ({ status }: RestoreReceipt) => status === 'cancelled' || status === 'rejected';

/**
 * Project count and times may differ between two candidates of the same source.
 */
export const isSameSource = (a: RestoreCandidate, b: RestoreCandidate) =>
  agreeIn(a, b, ['pointId', 'revision', 'inventoryHash']);

/**
 * Either side may be an intent or a finished transfer, since both extend the terms. The restoreId
 * of the one and the generation and time of the other are not compared.
 */
export const isSameTransfer = (a: TransferTerms, b: TransferTerms) =>
  agreeIn(a, b, ['operationId', 'expectedRevision', 'expectedGeneration', 'candidateHash']);
