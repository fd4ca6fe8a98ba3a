import { mobileAgentV1Store as store } from '@/database/mobileAgentV1';
import { failureCode } from '@/services/foundation/callFailure';
import { demand } from '@/utils/importValues';
import { getMobileAgentRelease1VerifiedEvidence } from '../bridge/fieldWork';
import type { MobileAgentSession } from '../runtime/transport';
import { requireRelease1Session } from '../session';
import type { MobileAgentWire } from '../wire/wire';
import { guardOf, isStillValid } from './answers';
import { normalizeWorkerPdfContent } from './content';
import { getWorkerDocumentPdfCache, type WorkerDocumentPdfCache } from './pdfCache';
import {
  type Confirmation,
  checkReviewed,
  checkSendable,
  deepCopy,
  signMobileAgentRelease1WorkerDocument,
} from './signRequest';
import type { SavedDocumentConfirmation, WorkerDocumentSignReceipt } from './types';

/**
 * No repetition can change these. After any other failure the signature goes on waiting, and every other document with
 * it: so one of a site that the worker has left meanwhile must not.
 */
const FINAL_REFUSAL =
  /\b(intent_expired|sign_intent_not_pending|content_hash_mismatch|evidence_time_invalid|document_preview_unavailable|document_content_changed|document_pdf_review_required|worker_not_assigned_to_submission_project)\b/;

export const readSavedConfirmation = (session: MobileAgentSession) =>
  store.getDocumentConfirmation(session) as Promise<SavedDocumentConfirmation | null>;

export async function getSavedWorkerDocumentConfirmation(): Promise<SavedDocumentConfirmation | null> {
  const session = await requireRelease1Session();
  const saved = await readSavedConfirmation(session);
  guardOf(session)();
  return saved;
}

/** Keeps the signature on the phone, with the evidence of this moment. Sends nothing. */
export async function saveWorkerDocumentConfirmation(
  input: Confirmation & { cache?: WorkerDocumentPdfCache },
): Promise<void> {
  const { signatureData, cache = getWorkerDocumentPdfCache() } = input;
  const intent = deepCopy(input.intent);
  const reviewedContent = input.reviewedContent && normalizeWorkerPdfContent(input.reviewedContent);
  const scope = await requireRelease1Session();
  const assertCurrent = guardOf(scope);
  // What can never be sent would wait for ever, and keep the worker from every other document.
  const operationId = checkSendable(input);
  demand(isStillValid(intent.expiresAt), 'document_sign_intent_expired');
  demand(intent.preview, 'document_preview_unavailable');
  checkReviewed(intent, reviewedContent);
  // Without a download this proves that the phone holds the very PDF that was read.
  if (reviewedContent) await cache.open({ scope, snapshot: { ...intent, content: reviewedContent }, assertCurrent });

  const evidence = await getMobileAgentRelease1VerifiedEvidence();
  assertCurrent();
  demand(isStillValid(intent.expiresAt), 'document_sign_intent_expired');
  await store.saveDocumentConfirmation(scope, operationId, { intent, signatureData, evidence, reviewedContent });
}

/** Every attempt carries the same id and the same hash, so the server keeps one signature. */
export async function retrySavedWorkerDocumentConfirmation(
  options: { expectedOperationId?: string; wire?: MobileAgentWire } = {},
): Promise<WorkerDocumentSignReceipt> {
  const session = await requireRelease1Session();
  const saved = await readSavedConfirmation(session);
  demand(saved, 'document_confirmation_missing');
  const { operationId, payload } = saved;
  const { expectedOperationId = operationId, wire } = options;
  demand(expectedOperationId === operationId, 'document_confirmation_mismatch');
  guardOf(session)();

  let receipt: WorkerDocumentSignReceipt;
  try {
    receipt = await signMobileAgentRelease1WorkerDocument({ ...payload, operationId, expectedSession: session, wire });
  } catch (error) {
    const reason = FINAL_REFUSAL.exec(failureCode(error))?.[0];
    if (reason) {
      // Where the refusal cannot be noted, the next attempt meets it again.
      const refusal = { status: 'rejected', reason };
      await store.completeDocumentConfirmation(session, operationId, refusal).catch(() => undefined);
    }
    throw error;
  }
  await store.completeDocumentConfirmation(session, operationId, receipt);
  guardOf(session)();
  return receipt;
}
