/*
 * Checks what the server answers before the restore client relies on its shape. Candidate pages
 * and receipts come in as unknown values, pass a combined demand and are then cast to their types.
 * A receipt must also agree with the phone's authority and the stored draft, and one that carries
 * a transfer is held to further terms.
 */
import {
  demand,
  importInteger,
  importObject,
  importText,
  isAbsent,
  isPositive,
  isRestoreCandidate,
  isRestoreTransfer,
  isSameTransfer,
  type RestoreAuthority,
  type RestoreCandidate,
  type RestoreDraft,
  type RestoreReceipt,
} from '../formats';

export const CANDIDATES_PER_PAGE = 25;
export const RECEIPT_MISMATCH = 'recovery_restore_receipt_mismatch';

const STATUSES: unknown[] = ['requested', 'approved', 'rejected', 'cancelled'];

export interface RestoreCandidatesPage {
  candidates: RestoreCandidate[];
  isDone: boolean;
  nextCursor: string | null;
}

export const isCursor = (value: unknown) => typeof value === 'string' && value !== '' && value.length <= 8192;

export function checkedCandidatesPage(page: unknown, askedWith: string | null): RestoreCandidatesPage {
  // The last page has a null cursor; any other must bring a cursor unlike the one sent, or a
  // caller paging through could get the same page forever.
  demand(
    importObject(page) &&
      Array.isArray(page.candidates) &&
      page.candidates.length <= CANDIDATES_PER_PAGE &&
      page.candidates.every(isRestoreCandidate) &&
      typeof page.isDone === 'boolean' &&
      (page.isDone ? page.nextCursor === null : isCursor(page.nextCursor) && page.nextCursor !== askedWith),
    'recovery_restore_response_invalid',
  );
  return page as unknown as RestoreCandidatesPage;
}

function isDecision(decision: unknown): boolean {
  return (
    importObject(decision) &&
    (decision.outcome === 'approved' || decision.outcome === 'rejected') &&
    (decision.authorityGeneration === undefined || importInteger(decision.authorityGeneration))
  );
}

/** The receipt of this phone's own request, for the copy that it asked for. */
export function checkedReceipt(answer: unknown, authority: RestoreAuthority, draft: RestoreDraft): RestoreReceipt {
  demand(
    importObject(answer) &&
      importText(answer.restoreId) &&
      answer.requestId === draft.requestId &&
      isPositive(answer.revision) &&
      STATUSES.includes(answer.status) &&
      answer.destinationInstallId === authority.installId &&
      answer.destinationKeyId === authority.installKeyId &&
      answer.sourcePointId === draft.candidate.pointId &&
      answer.sourceRevision === draft.candidate.revision &&
      answer.sourceHash === draft.candidate.inventoryHash &&
      (isAbsent(answer.decision) || isDecision(answer.decision)),
    RECEIPT_MISMATCH,
  );
  const receipt = answer as unknown as RestoreReceipt;
  const { transfer, decision } = receipt;
  if (transfer === undefined) return receipt;
  const intent = draft.transfer;
  // A transfer raises the revision by one: with expectedRevision 3 the receipt must stand at 4. A
  // decision without a generation counts as 0. The stored intent is compared only if there is one,
  // so a transfer for which this phone holds no intent passes here and is left to the caller.
  demand(
    isRestoreTransfer(transfer) &&
      receipt.status === 'approved' &&
      receipt.revision === transfer.expectedRevision + 1 &&
      decision?.outcome === 'approved' &&
      (decision.authorityGeneration ?? 0) === transfer.expectedGeneration &&
      (!intent || (intent.restoreId === receipt.restoreId && isSameTransfer(intent, transfer))),
    RECEIPT_MISMATCH,
  );
  return receipt;
}
