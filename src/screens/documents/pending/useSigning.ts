/*
 * Holds the review, tick and strokes for the selected document and carries a signature to the
 * server. Signing first saves the confirmation on the phone, then sends it by its operation id; a
 * retry repeats only the sending. Both run one at a time through the same wrapper, which reads the
 * store again after a failure. Session checks after the waits keep results of an earlier session
 * off the screen, and outcomes are reported back to the pending documents.
 */
import { useCallback } from 'react';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useStateOf } from '@/hooks/useStateOf';
import { useWorkerPrivateSessionCurrent } from '@/hooks/useWorkerSession';
import {
  createDocumentOperationId,
  getSavedWorkerDocumentConfirmation,
  retrySavedWorkerDocumentConfirmation,
  type SavedDocumentConfirmation,
  saveWorkerDocumentConfirmation,
  type WorkerDocumentSignIntent,
  type WorkerPdfContent,
} from '@/services/mobileAgent/bridge';
import { isLine, type SignatureStroke, signatureSvg } from '@/utils/fingerSignature';
import { confirmationError, resendError } from '../failureWording';
import type { PendingDocuments } from './usePendingDocuments';

export type Signing = ReturnType<typeof useSigning>;

/** Reading, tick and signature belong to one version of one document, and never pass to another. */
export function useSigning(documents: PendingDocuments) {
  const { selected, waiting, isOffline } = documents;
  const isCurrent = useWorkerPrivateSessionCurrent();
  // Includes the content hash, so a new version under the same intent id also starts with no
  // strokes, tick or review.
  const identity = selected ? `${selected.signIntentId}:${selected.frozenContentHash}` : '';
  const [strokes, setStrokes] = useStateOf<readonly SignatureStroke[]>(identity, []);
  const [isTicked, setTicked] = useStateOf(identity, false);
  const [error, setError] = useStateOf<string | null>(identity, null);
  const [reviewedContent, setReviewed] = useStateOf<WorkerPdfContent | undefined>(identity, undefined);
  const { isBusy, run } = useOneAtATime();

  // Only a PDF has to be read through in the reader; other content, or none, counts as reviewed at
  // once.
  const isReviewed = selected?.content?.kind !== 'pdf' || reviewedContent !== undefined;
  // Strokes that isLine rejects do not make a signature, however many there are.
  const maySign = Boolean(selected?.preview) && isReviewed && !isBusy && isTicked && strokes.some(isLine);

  function clear(): void {
    setStrokes([]);
    setError(null);
  }

  function startOver(): void {
    clear();
    setTicked(false);
  }

  /** After a failure only the store knows whether a signature waits. */
  const alone = (
    work: () => Promise<void>,
    word: (failure: unknown, saved: SavedDocumentConfirmation | null) => string,
  ) =>
    run(async () => {
      // The session may have changed before this work got its turn.
      if (!isCurrent()) return;
      setError(null);
      try {
        await work();
      } catch (failure) {
        // The failure may have come before or after the save, so the store decides which view
        // follows. If it can't be read either, null lets the first failure still be worded.
        const saved = await getSavedWorkerDocumentConfirmation().catch(() => null);
        if (!isCurrent()) return;
        documents.noteSaved(saved);
        setError(word(failure, saved));
      }
    });

  // The id names the saved operation, so no second signature is made. If the resend throws,
  // nothing is noted as accepted. Acceptance is noted before the reload, so the confirmation
  // stands even if the list then can't be read.
  async function send(expectedOperationId: string, intent: WorkerDocumentSignIntent, onAccepted?: () => void) {
    await retrySavedWorkerDocumentConfirmation({ expectedOperationId });
    if (!isCurrent()) return;
    documents.noteAccepted(intent);
    onAccepted?.();
    await documents.load();
  }

  async function saveAndSend(intent: WorkerDocumentSignIntent): Promise<void> {
    const operationId = createDocumentOperationId();
    await saveWorkerDocumentConfirmation({
      intent,
      operationId,
      signatureData: signatureSvg(strokes),
      reviewedContent,
    });
    if (!isCurrent()) return;
    // Noting the saved copy brings up the waiting view while the sending still runs. Offline the
    // work ends here, and the worker resends later.
    const saved = await getSavedWorkerDocumentConfirmation();
    if (!isCurrent()) return;
    documents.noteSaved(saved);
    if (!isOffline) await send(operationId, intent, startOver);
  }

  return {
    identity,
    strokes,
    isTicked,
    isReviewed,
    isBusy,
    maySign,
    error,
    draw: setStrokes,
    clear,
    startOver,
    toggleTick: () => setTicked(!isTicked),
    noteReview: useCallback(
      (content?: WorkerPdfContent) => {
        setReviewed(content);
        // A withdrawn review takes the tick with it, since the tick states that this version was
        // read. The strokes stay.
        if (!content) setTicked(false);
      },
      [setReviewed, setTicked],
    ),
    async sign() {
      // The document is taken from the render in which the button was pressed, so a later change
      // of selection can't alter what is signed.
      if (selected && maySign) await alone(() => saveAndSend(selected), confirmationError);
    },
    async retryPending() {
      if (!waiting) return;
      // The thrown error is ignored for the wording: only a stored receipt with status rejected
      // counts as a refusal.
      await alone(
        () => send(waiting.operationId, waiting.payload.intent),
        (_, saved) => resendError(saved?.receipt?.status === 'rejected'),
      );
    },
  };
}
