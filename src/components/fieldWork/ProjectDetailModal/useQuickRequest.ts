/*
 * Holds the form of a quick material request and sends it. The trimmed material and the parsed
 * quantity are worked out on each render, and both the send button and send itself go by them. A
 * success empties and hides the form; a failure leaves it in place for another try.
 */
import { useState } from 'react';
import { haptics } from '#platform/haptics';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { alertService } from '@/services/feedback/alertService';
import { callNow } from '@/services/foundation/callNow';
import { useAuthStore } from '@/store/authStore';
import { parsePositiveQuantity } from '@/utils/quantity';

/**
 * Unit and urgency are filled in from the start, so only the material and the quantity keep a new
 * form from being sent.
 */
const EMPTY = { materialName: '', quantity: '', unit: 'buc', urgency: 'normal', notes: '' };

export type QuickRequest = ReturnType<typeof useQuickRequest>;

/** A material request of a worker without a session token. It is sent now or not at all: nothing of it is queued. */
export function useQuickRequest() {
  const [form, setForm] = useState(EMPTY);
  const [isShown, setShown] = useState(false);
  const { isBusy: isSending, run } = useOneAtATime();
  const materialName = form.materialName.trim();
  // Null means that the text is no usable quantity. "1.2345" therefore bars sending and raises the
  // warning, while a blank field bars it without one.
  const quantity = parsePositiveQuantity(form.quantity);

  async function send(projectId: string): Promise<void> {
    // Read from the store at the moment of sending, since a token may have arrived after the last
    // render.
    const { sessionToken, user } = useAuthStore.getState();
    if (sessionToken || !materialName || quantity === null) return;
    const { unit, urgency } = form;
    const notes = form.notes.trim();
    try {
      const request = { projectId, requestedByName: user?.name || 'Muncitor', materialName, quantity, unit, urgency };
      // Blank notes are left out of the call: spreading an empty string adds no entry.
      await callNow(null, 'materialRequests:createQuickRequest', { ...request, ...(notes && { notes }) });
      haptics.notification('success');
      void alertService.show({ title: 'Trimis!', message: 'Cererea de materiale a fost trimisă.' });
      setShown(false);
      setForm(EMPTY);
    } catch {
      void alertService.show({ title: 'Eroare', message: 'Nu s-a putut trimite cererea' });
    }
  }

  return {
    form,
    // Builds on the present form and not on the rendered one, so two edits in one batch are both
    // kept.
    change: (field: keyof typeof EMPTY, value: string) => setForm((present) => ({ ...present, [field]: value })),
    isQuantityWrong: form.quantity.trim() !== '' && quantity === null,
    canSend: !isSending && materialName !== '' && quantity !== null,
    isShown,
    setShown,
    isSending,
    // Going through run sets isSending, which turns canSend off until the call is over.
    send: (projectId: string) => run(() => send(projectId)),
  };
}
