import { useRef, useState } from 'react';
import { useOneAtATime } from '@/hooks/fieldWork/useOneAtATime';
import { getMobileLocale } from '@/i18n';
import { feedback } from '@/services/feedback';
import { failureCode } from '@/services/foundation/callFailure';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { type Delivery, linesOf, listedAgain, versionOf } from '@/services/materials/deliveries/delivery';
import { takeAvizPhoto, uploadGateReceiptPhoto } from '@/services/materials/deliveries/deliveryNotePhoto';
import {
  canReceive,
  entriesAfterChange,
  entriesToStartWith,
  type ReceiptEntry,
  type ReceiptLine,
} from '@/services/materials/deliveries/receiptLines';
import {
  type GateReceiptAnswer,
  gateReceipt,
  gateReceiptAccepted,
  gateReceiptErrorText,
  isOutdated,
  isReceiptRefused,
  newReceiptIntentId,
  receiveErrorText,
  receiveOrderAtGate,
  receiveTransfer,
  type Told,
  transferReceipt,
} from '@/services/materials/deliveries/receipts';
import type { SiteDeliveries } from '@/services/materials/deliveries/siteDeliveries';

export const DELIVERY_FORM_OPERATIONS = {
  receiveTransfer,
  receiveOrderAtGate,
  takeAvizPhoto,
  uploadGateReceiptPhoto,
  phoneIsOnline,
};
export type DeliveryFormOperations = typeof DELIVERY_FORM_OPERATIONS;

interface OpenForm extends Told {
  /** Each opening has its own: whatever arrives for an earlier one is dropped. */
  opening: number;
  delivery: Delivery;
  lines: ReceiptLine[];
  /** As the worker first saw them, once the delivery has changed under his hands. */
  linesBefore: ReceiptLine[] | null;
  /** The server may have counted this receipt: it can only go out again as it was. */
  isUnderWay: boolean;
  /** Ends with the photo at the server, or with an error in the form. */
  photographing: Promise<void> | null;
  /** Confirmed, and sent as soon as the photo is there. */
  isAwaitingPhoto: boolean;
  error: string | null;
}

const NO_INTERNET = 'Nu ai internet. Pornește datele mobile sau Wi-Fi ca să confirmi primirea.';
const NO_INTERNET_FOR_PHOTO = 'Poza avizului se trimite doar cu internet. Poți confirma primirea și fără ea.';
const CAMERA_DENIED = 'Camera nu este permisă. Activează permisiunea pentru poze.';
const PHOTO_FAILED = 'Poza nu s-a trimis. Încearcă din nou sau confirmă fără ea.';

const NOTHING_TOLD = { note: '', deliveryNoteNumber: '', photoStorageId: null };

export type DeliveryForm = ReturnType<typeof useDeliveryForm>;

interface DeliveryFormOptions {
  sessionToken: string | null;
  operations: DeliveryFormOperations;
  onReceived(kind: Delivery['kind']): void;
  /** For a delivery that is no longer as it was listed. Answers null when the list cannot be read. */
  reload(): Promise<SiteDeliveries | null>;
}

/** The receipt of a transfer or of a supplier's order. Online only, and counted once. */
export function useDeliveryForm({ sessionToken, operations, onReceived, reload }: DeliveryFormOptions) {
  const [form, setForm] = useState<OpenForm | null>(null);
  /** The form as it is by now: what goes on after a wait comes before the next drawing. */
  const latest = useRef<OpenForm | null>(null);
  const openings = useRef(0);
  const sending = useOneAtATime();
  /** By what is received, in the version that was listed. What was told stays while the server may have counted it. */
  const receipts = useRef(new Map<string, { intentId: string; told: Told | null }>());

  const isOpen = ({ opening }: OpenForm) => latest.current?.opening === opening;
  function show(next: OpenForm | null): void {
    latest.current = next;
    setForm(next);
  }
  function edit(changes: Partial<OpenForm>): void {
    if (latest.current) show({ ...latest.current, ...changes });
  }
  function change(changed: OpenForm, changes: Partial<OpenForm>): void {
    if (isOpen(changed)) edit(changes);
  }

  function open(delivery: Delivery): void {
    const lines = linesOf(delivery);
    const told = receipts.current.get(versionOf(delivery))?.told;
    show({
      opening: ++openings.current,
      delivery,
      lines,
      linesBefore: null,
      isUnderWay: !!told,
      ...(told ?? { ...NOTHING_TOLD, entries: entriesToStartWith(lines, getMobileLocale()) }),
      photographing: null,
      isAwaitingPhoto: false,
      error: null,
    });
  }

  function receiptFor(delivery: Delivery, { entries, note, deliveryNoteNumber, photoStorageId }: Told) {
    const version = versionOf(delivery);
    const { kind, record } = delivery;
    const begun = receipts.current.get(version);
    const newIntentId = () =>
      kind === 'transfer'
        ? newReceiptIntentId('site-transfer-receive', record.transferId)
        : newReceiptIntentId('site-order-receive', record.orderId);
    const receipt = {
      intentId: begun?.intentId ?? newIntentId(),
      told: begun?.told ?? { entries, note, deliveryNoteNumber, photoStorageId },
    };
    receipts.current.set(version, receipt);
    return receipt;
  }

  async function submit(): Promise<void> {
    const sent = latest.current;
    if (!sessionToken || !sent || !canReceive(sent.lines, sent.entries)) return;
    const { delivery } = sent;
    const version = versionOf(delivery);
    change(sent, { error: null });
    if (!(await operations.phoneIsOnline())) return change(sent, { error: NO_INTERNET });

    const mayBeCounted = !!receipts.current.get(version)?.told;
    const { intentId, told } = receiptFor(delivery, sent);
    let answer: GateReceiptAnswer | null = null;
    try {
      if (delivery.kind === 'transfer') {
        await operations.receiveTransfer(transferReceipt(sessionToken, intentId, delivery.record, told));
      } else {
        answer = await operations.receiveOrderAtGate(gateReceipt(sessionToken, intentId, delivery.record, told));
        if (!gateReceiptAccepted(answer)) throw new Error('unconfirmed');
      }
    } catch (failure) {
      const message = failureCode(failure);
      const error = delivery.kind === 'transfer' ? receiveErrorText(message) : gateReceiptErrorText(answer, message);
      if (isOutdated(answer, message)) {
        receipts.current.delete(version);
        change(sent, { error, isUnderWay: false });
        return takeAnew(sent);
      }
      if (!isReceiptRefused(answer, failure, error, mayBeCounted)) {
        return change(sent, { ...told, error, isUnderWay: true });
      }
      receipts.current.set(version, { intentId, told: null });
      return change(sent, { error, isUnderWay: false });
    }
    receipts.current.delete(version);
    feedback('success');
    if (isOpen(sent)) show(null);
    onReceived(delivery.kind);
  }

  /** The version that the form was opened with would be refused again and again. */
  async function takeAnew(outdated: OpenForm): Promise<void> {
    const listed = await reload();
    if (!listed || !isOpen(outdated)) return;
    const delivery = listedAgain(outdated.delivery, listed);
    if (!delivery && listed.partial) return;
    const { lines: before, linesBefore, entries } = latest.current!;
    const lines = delivery ? linesOf(delivery) : before.map((line) => ({ ...line, leftMilli: 0 }));
    edit({
      ...(delivery && { delivery }),
      lines,
      linesBefore: linesBefore ?? before,
      entries: entriesAfterChange(before, lines, entries),
    });
  }

  /** The photo belongs to this receipt: a slow network must not part them. One that fails is told before. */
  async function submitWithPhoto(): Promise<void> {
    const asked = latest.current;
    if (asked?.photographing) {
      edit({ isAwaitingPhoto: true });
      await asked.photographing;
      change(asked, { isAwaitingPhoto: false });
      if (!isOpen(asked) || latest.current?.error) return;
    }
    await sending.run(submit);
  }

  function snapAviz(): void {
    const asked = latest.current;
    if (!sessionToken || asked?.delivery.kind !== 'order' || asked.photographing || asked.isUnderWay) return;
    edit({ error: null, photographing: photograph(asked, sessionToken, asked.delivery.record.orderId) });
  }

  async function photograph(asked: OpenForm, sessionToken: string, orderId: string): Promise<void> {
    try {
      if (!(await operations.phoneIsOnline())) return change(asked, { error: NO_INTERNET_FOR_PHOTO });
      const fileUri = await operations.takeAvizPhoto();
      if (!fileUri || !isOpen(asked)) return;
      change(asked, { photoStorageId: await operations.uploadGateReceiptPhoto({ sessionToken, orderId, fileUri }) });
    } catch (failure) {
      change(asked, { error: failureCode(failure).includes('camera_denied') ? CAMERA_DENIED : PHOTO_FAILED });
    } finally {
      change(asked, { photographing: null });
    }
  }

  return {
    form,
    isSending: sending.isBusy || !!form?.isAwaitingPhoto,
    canSend: form !== null && canReceive(form.lines, form.entries),
    open,
    edit,
    close: () => show(null),
    editEntry(id: string, changes: Partial<ReceiptEntry>): void {
      const { entries = {} } = latest.current ?? {};
      edit({ entries: { ...entries, [id]: { ...entries[id]!, ...changes } } });
    },
    submit: submitWithPhoto,
    snapAviz,
  };
}
