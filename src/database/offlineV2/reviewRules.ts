import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { importHash, importText } from '@/utils/importValues';

/** How a person at the company settled an operation that the backend could not take by itself. */
export interface ReviewResolutionV1 {
  schemaVersion: number;
  status: string;
  revision: number;
  resolvedAt: number;
  originalOperationFingerprint: string;
  operationApplied: boolean;
  commandReceiptId: string;
  actorId: string;
  targetFingerprint: string;
  reason: string;
  decision: string;
  officialResultRef?: string;
}

const MOST_OF_REASON = 2000;
const MOST_OF_ID = 256;

/** Each decision, with whether it lets the phone's operation stand. */
const DECISION_APPLIES_OPERATION = new Map([
  ['keep_official', false],
  ['adopt_phone', true],
  ['explicit_correction', false],
  ['integrity_review', true],
]);

/** Errors that sending again cannot mend: a person has to look at the operation. */
export const SUPPORT_ONLY_DEAD_LETTER_WORDS: readonly string[] = [
  'needs_review',
  'open_entry_conflict',
  'checkin_other_project_active',
  'other_project',
  'checkin_too_old',
  'too old',
  'payload_hash_mismatch',
  'invalid_project',
  'unsupported_receipt_event_type',
  'capture_identity_review',
];

/** Whether a resolution is complete, consistent in itself and made for exactly this operation. */
export function isExactAttendanceReviewResolution(
  resolution: ReviewResolutionV1 | null | undefined,
  operationFingerprint: string,
): boolean {
  if (!resolution) return false;
  const { commandReceiptId, actorId, targetFingerprint, reason } = resolution;
  return (
    resolution.schemaVersion === 1 &&
    resolution.status === 'resolved_by_review' &&
    Number.isSafeInteger(resolution.revision) &&
    resolution.revision > 0 &&
    Number.isFinite(resolution.resolvedAt) &&
    resolution.resolvedAt > 0 &&
    typeof operationFingerprint === 'string' &&
    /^[0-9a-f]{64}$/.test(operationFingerprint) &&
    resolution.originalOperationFingerprint === operationFingerprint &&
    [commandReceiptId, actorId, targetFingerprint, reason].every(
      (text: unknown) => typeof text === 'string' && text.trim() !== '',
    ) &&
    typeof resolution.operationApplied === 'boolean' &&
    DECISION_APPLIES_OPERATION.get(resolution.decision) === resolution.operationApplied
  );
}

/**
 * What a copy of the ledger carries of a resolution. The server refuses a whole copy for one that says more, and people
 * at the office explain themselves at length: the phone takes such a decision, and its copy must go on.
 */
export function resolutionForCopy(resolution: ReviewResolutionV1): ReviewResolutionV1 {
  const { schemaVersion, revision, status, decision, operationApplied, resolvedAt, reason, officialResultRef } =
    resolution;
  const { originalOperationFingerprint, targetFingerprint, commandReceiptId, actorId } = resolution;
  const copied = {
    schemaVersion,
    revision,
    status,
    decision,
    operationApplied,
    commandReceiptId: commandReceiptId.slice(0, MOST_OF_ID),
    originalOperationFingerprint,
    resolvedAt: Math.ceil(resolvedAt),
    actorId: actorId.slice(0, MOST_OF_ID),
    targetFingerprint: importHash(targetFingerprint)
      ? targetFingerprint
      : bytesToHex(sha256(utf8ToBytes(targetFingerprint))),
    reason: reason.slice(0, MOST_OF_REASON),
  };
  const hasReference = importText(officialResultRef) && officialResultRef.trim() !== '';
  return hasReference ? { ...copied, officialResultRef } : copied;
}

/** Whether the error texts of a dead letter name a reason that only support can settle. */
export function isSupportOnlyDeadLetter(
  codes: string | null | undefined,
  message: string | null | undefined,
  exceptInvalidProject = false,
): boolean {
  const text = `${codes ?? ''} ${message ?? ''}`.toLowerCase();
  return SUPPORT_ONLY_DEAD_LETTER_WORDS.some(
    (word) => text.includes(word) && !(exceptInvalidProject && word === 'invalid_project'),
  );
}

/** Whether sending a dead letter once more can help: nobody at the office has to decide on it, and none has refused it. */
export function mayRequeue({
  serverReceiptStatus,
  serverReceiptErrorCode,
  lastErrorCode,
  lastErrorMessage,
}: Record<
  'serverReceiptStatus' | 'serverReceiptErrorCode' | 'lastErrorCode' | 'lastErrorMessage',
  string | null | undefined
>): boolean {
  if (serverReceiptStatus === 'needs_review' || serverReceiptStatus === 'rejected_permanent') return false;
  return !isSupportOnlyDeadLetter(`${lastErrorCode ?? ''} ${serverReceiptErrorCode ?? ''}`, lastErrorMessage);
}
