/*
 * Runs the confirmation of a delivery, from opening it to the server's answer. Opening looks for a
 * receipt begun earlier and proposes its quantities, or those of the delivery; typed text lies
 * over them and is kept as a draft. Confirming sends the merged amounts, then clears the draft and
 * closes the form. Reading and sending both take time, so a ref remembers the latest opening and
 * late answers are checked against it and the session.
 */
import { useRef, useState } from 'react';
import { useEntered } from '@/hooks/useEntered';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { EnteredDraft } from '@/services/foundation/drafts/enteredDraft';
import {
  canBeReceived,
  confirmReceipt,
  type EnteredQuantities,
  isStaleReceipt,
  quantitiesToStartWith,
  RECEIPT_UNREADABLE,
  readReceiptIntent,
} from '@/services/materials/receipts';
import type { MaterialRequestRecord } from '@/services/materials/requestRecord';
import { isCompleteOwner } from '@/store/authStore';

const CHANGED = 'Livrarea s-a schimbat. Reîncarcă cererea înainte de confirmare.';
const UNCONFIRMED = 'Nu am primit confirmarea exactă de la server. Reîncearcă aceeași comandă când ai conexiune.';

/**
 * Names the draft in two places, useEntered and EnteredDraft.of. They have to agree, or a counted
 * receipt would leave its draft behind.
 */
const FORM = 'material_receipt';
const NOTHING_TYPED: EnteredQuantities = {};

/** What was counted of one delivery does not fit the next. */
const subjectOf = ({ _id, snapshotSemanticFingerprint }: MaterialRequestRecord) =>
  `${_id} ${snapshotSemanticFingerprint}`;

export type ReceiptForm = ReturnType<typeof useReceiptForm>;

/** Lives under one session. `onChange` follows whatever makes the lists on the screen old. */
export function useReceiptForm(onChange: () => void) {
  const { session, isCurrent } = useWorkerSession();
  const [request, setRequest] = useState<MaterialRequestRecord | null>(null);
  const [proposed, setProposed] = useState<EnteredQuantities>({});
  const [typed, setTyped] = useEntered(FORM, request && subjectOf(request), NOTHING_TYPED);
  // Typed text wins over the proposal: proposed 15 and typed 11 for an item give 11, and untouched
  // items keep the proposal.
  const entered = { ...proposed, ...typed };
  const [isPending, setPending] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const [confirmingId, setConfirmingId] = useState<string | null>(null);
  const [counted, setCounted] = useState<MaterialRequestRecord | null>(null);
  // A ref, as running functions must see a newer opening at once and not at the next render.
  const opened = useRef({ requestId: '', isStillWanted: false });
  const confirming = useOneAtATime();
  // What was begun has to be brought to its end also where the delivery has changed, and its quantities fit no more.
  const isReady = !!request?.snapshotSemanticFingerprint && (isPending || canBeReceived(request, entered));

  async function openReceipt(asked: MaterialRequestRecord): Promise<void> {
    const opening = { requestId: asked._id, isStillWanted: true };
    opened.current = opening;
    // Compares the object and not the id, so that of two openings of one request the earlier gives
    // way.
    const isLatest = () => opening === opened.current && opening.isStillWanted && isCurrent();
    setError(null);
    setRequest(null);
    if (!isCompleteOwner(session)) return;
    try {
      const intent = await readReceiptIntent(session, asked._id);
      if (!isLatest()) return;
      setPending(intent !== null);
      setProposed(quantitiesToStartWith(asked, intent));
      // Set after the proposal and the pending flag, once the intent is known.
      setRequest(asked);
    } catch {
      if (isLatest()) setError(RECEIPT_UNREADABLE);
    }
  }

  async function confirm(): Promise<void> {
    if (!request || !isReady || !isCompleteOwner(session)) return;
    /** Meanwhile the worker may have opened the form of another request, or this one again. */
    const isShown = () => opened.current.requestId === request._id && isCurrent();
    setConfirmingId(request._id);
    setError(null);
    try {
      // The callback marks the form as pending, if it still shows this request, while the call is
      // under way.
      const outcome = await confirmReceipt({ session, request }, entered, () => isShown() && setPending(true));
      const { companyId, workerId } = session;
      if (outcome === 'counted') {
        // Done whether or not the form is still shown, because the amounts have been counted.
        EnteredDraft.of({ companyId, workerId, form: FORM, subject: subjectOf(request) }).clear();
        setCounted(request);
      }
      if (isShown()) {
        // The same request may just be opening again and still be reading its intent; this keeps
        // that opening from showing a finished form.
        opened.current.isStillWanted = false;
        setRequest(null);
        if (outcome === 'changed') setError(CHANGED);
      }
      if (isCurrent()) onChange();
    } catch (failure) {
      if (isShown()) setError(isStaleReceipt(failure) ? CHANGED : UNCONFIRMED);
    } finally {
      if (isCurrent()) setConfirmingId(null);
    }
  }

  return {
    request,
    entered,
    isPending,
    error,
    confirmingId,
    /** The last that was. */
    counted,
    canConfirm: isReady && !confirming.isBusy,
    openReceipt,
    // Leaves the ref as it is, so a confirmation on its way still counts the request as the one
    // opened and can close it after a reopening.
    close: () => setRequest(null),
    type: (itemId: string, text: string) => setTyped({ ...typed, [itemId]: text }),
    confirmDelivered: () => confirming.run(confirm),
  };
}
