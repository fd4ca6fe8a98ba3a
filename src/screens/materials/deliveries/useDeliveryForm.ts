import { useRef, useState } from 'react';
import { useOneAtATime } from '@/hooks/fieldWork/useOneAtATime';
import { getMobileLocale } from '@/i18n';
import { feedback } from '@/services/feedback';
import { failureCode } from '@/services/foundation/callFailure';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import { takeAvizPhoto, uploadGateReceiptPhoto } from '@/services/materials/deliveries/deliveryNotePhoto';
import {
  canReceive,
  entriesToStartWith,
  orderLines,
  type ReceiptEntries,
  type ReceiptEntry,
  type ReceiptLine,
  transferLines,
} from '@/services/materials/deliveries/receiptLines';
import {
  type GateReceiptAnswer,
  gateReceipt,
  gateReceiptAccepted,
  gateReceiptErrorText,
  isOutdated,
  newReceiptIntentId,
  receiveErrorText,
  receiveOrderAtGate,
  receiveTransfer,
  transferReceipt,
} from '@/services/materials/deliveries/receipts';
import type { SitePurchaseOrder, SiteTransfer } from '@/services/materials/deliveries/siteDeliveries';

export const DELIVERY_FORM_OPERATIONS = {
  receiveTransfer,
  receiveOrderAtGate,
  takeAvizPhoto,
  uploadGateReceiptPhoto,
  phoneIsOnline,
};
export type DeliveryFormOperations = typeof DELIVERY_FORM_OPERATIONS;

export type Delivery = { kind: 'transfer'; record: SiteTransfer } | { kind: 'order'; record: SitePurchaseOrder };

interface OpenForm {
  /** Each opening has its own: whatever arrives for an earlier one is dropped. */
  opening: number;
  delivery: Delivery;
  lines: ReceiptLine[];
  entries: ReceiptEntries;
  note: string;
  deliveryNoteNumber: string;
  /** Of the delivery note, once the server has it. */
  photoStorageId: string | null;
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

const versionOf = ({ kind, record }: Delivery) =>
  kind === 'transfer'
    ? `${record.transferId}:${record.revision}`
    : `${record.orderId}:${record.snapshotSemanticFingerprint}`;

export type DeliveryForm = ReturnType<typeof useDeliveryForm>;

interface DeliveryFormOptions {
  sessionToken: string | null;
  operations: DeliveryFormOperations;
  onReceived(kind: Delivery['kind']): void;
  /** The list shows a delivery as it no longer is. */
  onOutdated(): void;
}

/** The receipt of a transfer or of a supplier's order. Online only, and counted once. */
export function useDeliveryForm({ sessionToken, operations, onReceived, onOutdated }: DeliveryFormOptions) {
  const [form, setForm] = useState<OpenForm | null>(null);
  /** The form as it is by now: what goes on after a wait comes before the next drawing. */
  const latest = useRef<OpenForm | null>(null);
  const openings = useRef(0);
  const sending = useOneAtATime();
  /** By what is received, in the version that was listed: a retry after an unclear failure is the same receipt. */
  const intents = useRef(new Map<string, string>());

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
    const lines = delivery.kind === 'transfer' ? transferLines(delivery.record) : orderLines(delivery.record);
    show({
      opening: ++openings.current,
      delivery,
      lines,
      entries: entriesToStartWith(lines, getMobileLocale()),
      note: '',
      deliveryNoteNumber: '',
      photoStorageId: null,
      photographing: null,
      isAwaitingPhoto: false,
      error: null,
    });
  }

  function intentFor(delivery: Delivery): string {
    const version = versionOf(delivery);
    const { kind, record } = delivery;
    const intentId =
      intents.current.get(version) ??
      (kind === 'transfer'
        ? newReceiptIntentId('site-transfer-receive', record.transferId)
        : newReceiptIntentId('site-order-receive', record.orderId));
    intents.current.set(version, intentId);
    return intentId;
  }

  async function submit(): Promise<void> {
    const sent = latest.current;
    if (!sessionToken || !sent || !canReceive(sent.lines, sent.entries)) return;
    const { delivery } = sent;
    change(sent, { error: null });
    if (!(await operations.phoneIsOnline())) return change(sent, { error: NO_INTERNET });

    const intentId = intentFor(delivery);
    let answer: GateReceiptAnswer | null = null;
    try {
      if (delivery.kind === 'transfer') {
        await operations.receiveTransfer(transferReceipt(sessionToken, intentId, delivery.record, sent));
      } else {
        answer = await operations.receiveOrderAtGate(gateReceipt(sessionToken, intentId, delivery.record, sent));
        if (!gateReceiptAccepted(answer)) throw new Error('unconfirmed');
      }
    } catch (failure) {
      const message = failureCode(failure);
      const error = delivery.kind === 'transfer' ? receiveErrorText(message) : gateReceiptErrorText(answer, message);
      change(sent, { error });
      if (!isOutdated(answer, message)) return;
      intents.current.delete(versionOf(delivery));
      return onOutdated();
    }
    intents.current.delete(versionOf(delivery));
    feedback('success');
    if (isOpen(sent)) show(null);
    onReceived(delivery.kind);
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
    if (!sessionToken || asked?.delivery.kind !== 'order' || asked.photographing) return;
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
