import { useEffect, useRef, useState } from 'react';
import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { files } from '#platform/files';
import { useLatest } from '@/hooks/useLatest';
import { useOneAtATime } from '@/hooks/useOneAtATime';
import { useWorkerSession } from '@/hooks/useWorkerSession';
import { getMobileLocale } from '@/i18n';
import { feedback } from '@/services/feedback';
import { failureCode } from '@/services/foundation/callFailure';
import { keepCapture, letGo, photosLeftFor, takingPhotoOf } from '@/services/foundation/captures';
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { phoneIsOnline } from '@/services/foundation/phoneOnline';
import {
  type BegunReceipt,
  dropBegunReceipt,
  keepBegunReceipt,
  readBegunReceipt,
} from '@/services/materials/deliveries/begunReceipt';
import { type Delivery, idOf, linesOf, listedAgain } from '@/services/materials/deliveries/delivery';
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
import { RECEIPT_UNREADABLE } from '@/services/materials/receipts';
import { isCompleteOwner } from '@/store/authStore';
import { Listeners } from '@/utils/listeners';

export const DELIVERY_FORM_OPERATIONS = {
  receiveTransfer,
  receiveOrderAtGate,
  takeAvizPhoto,
  uploadGateReceiptPhoto,
  phoneIsOnline,
};
export type DeliveryFormOperations = typeof DELIVERY_FORM_OPERATIONS;

interface OpenForm extends Told {
  /** Taken, and not at the server yet: its file. */
  unsentPhoto?: string;
  /** Each opening has its own: whatever arrives for an earlier one is dropped. */
  opening: number;
  delivery: Delivery;
  lines: ReceiptLine[];
  /** As the worker first saw them, once the delivery has changed under his hands. */
  linesBefore: ReceiptLine[] | null;
  /** While it has something told, the server may have counted it: it can only go out again as it was. */
  begun: BegunReceipt | null;
  /** What was begun cannot be read: a new receipt may be the second one. */
  isUnreadable: boolean;
  /** Ends with what the receipt has of it, or with nothing and an error in the form. */
  photographing: Promise<Partial<Counted> | null> | null;
  error: string | null;
}

const NO_INTERNET = 'Nu ai internet. Pornește datele mobile sau Wi-Fi ca să confirmi primirea.';
const NO_INTERNET_FOR_PHOTO = 'Poza avizului se trimite doar cu internet. Poți confirma primirea și fără ea.';
const CAMERA_DENIED = 'Camera nu este permisă. Activează permisiunea pentru poze.';
const PHOTO_FAILED = 'Poza nu s-a trimis. Încearcă din nou sau confirmă fără ea.';

/** What the worker has entered, and of which lines: they may have changed when he comes back to it. */
type Counted = Told & Pick<OpenForm, 'lines' | 'unsentPhoto'>;

const countedOf = ({ lines, entries, note, deliveryNoteNumber, photoStorageId, unsentPhoto }: OpenForm): Counted => ({
  ...{ lines, entries, note, deliveryNoteNumber, photoStorageId, unsentPhoto },
});

const NOTHING_TOLD = { note: '', deliveryNoteNumber: '', photoStorageId: null };

/** Confirmed, and sent as soon as the photo is there, by delivery: also when form and page were left. */
const awaitingPhoto = createStore<Readonly<Record<string, OpenForm | undefined>>>(() => ({}));
/** Deliveries with a photo for the receipt that is being written. One that comes when that has gone belongs to none. */
const photographed = new Set<string>();
/** Tells the page that is open by then that a receipt has gone. */
const received = new Listeners<[Delivery]>();

const isUnderWay = (form: OpenForm | null) => !!form?.begun?.told;
const canConfirm = ({ isUnreadable, lines, entries }: OpenForm) => !isUnreadable && canReceive(lines, entries);

export type DeliveryForm = ReturnType<typeof useDeliveryForm>;

interface DeliveryFormOptions {
  operations: DeliveryFormOperations;
  onReceived(delivery: Delivery): void;
  /** For a delivery that is no longer as it was listed. Answers nothing when the list cannot be read. */
  reload(): Promise<SiteDeliveries | undefined>;
}

/** The receipt of a transfer or of a supplier's order. Online only, and counted once. */
export function useDeliveryForm({ operations, onReceived, reload }: DeliveryFormOptions) {
  const [form, setForm] = useState<OpenForm | null>(null);
  /** The form as it is by now: what goes on after a wait comes before the next drawing. */
  const latest = useRef<OpenForm | null>(null);
  const openings = useRef(0);
  const sending = useOneAtATime();
  const awaited = useStore(awaitingPhoto);
  const { session } = useWorkerSession();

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
  /** What becomes of a receipt is of account for each form of its delivery, also one that was opened meanwhile. */
  function isShown(delivery: Delivery): boolean {
    return latest.current !== null && idOf(latest.current.delivery) === idOf(delivery);
  }

  const draftOf = (delivery: Delivery) => ({
    companyId: session.companyId ?? '',
    workerId: session.workerId ?? '',
    form: `delivery_${delivery.kind}`,
    subject: idOf(delivery),
  });
  const subjectOf = (delivery: Delivery) => JSON.stringify(draftOf(delivery));
  function enter(changes: Partial<Counted>): void {
    edit(changes);
    const entered = latest.current;
    if (!entered) return;
    // What he changes waits for his word again.
    if (entered.photographing) awaitingPhoto.setState({ [subjectOf(entered.delivery)]: undefined });
    enteredDrafts.save(draftOf(entered.delivery), { value: countedOf(entered) }).catch(() => undefined);
  }
  /** It is part of the receipt, also when he has closed the form meanwhile. Answers nothing when that cannot be stored. */
  async function keepPhoto(asked: OpenForm, photo: Partial<Counted>): Promise<object | null> {
    if (!photographed.has(subjectOf(asked.delivery))) return {};
    if (isShown(asked.delivery)) edit({ ...photo, error: null });
    const stored = enteredDrafts.change(draftOf(asked.delivery), ({ value }) => ({
      value: { ...countedOf(asked), ...(value as Counted | undefined), ...photo },
    }));
    return stored.catch(() => null);
  }

  async function open(listed: Delivery): Promise<void> {
    if (!isCompleteOwner(session)) return;
    const opening = ++openings.current;
    const begun = await readBegunReceipt(session, listed).catch(() => undefined);
    const draft = await enteredDrafts.load(draftOf(listed)).catch(() => null);
    if (opening !== openings.current) return;
    const counted = begun?.told ? undefined : (draft?.value as Counted | undefined);
    const delivery = begun?.told ? begun.delivery : listed;
    const lines = linesOf(delivery);
    const photographing = awaitingPhoto.getState()[subjectOf(listed)]?.photographing ?? null;
    const photoError = counted?.unsentPhoto && !photographing ? PHOTO_FAILED : null;
    const entries = counted
      ? entriesAfterChange(counted.lines, lines, counted.entries)
      : entriesToStartWith(lines, getMobileLocale());
    const opened: OpenForm = {
      ...(begun?.told ?? { ...NOTHING_TOLD, ...counted, entries }),
      opening,
      delivery,
      lines,
      linesBefore: counted?.lines ?? null,
      begun: begun ?? null,
      photographing,
      isUnreadable: begun === undefined,
      error: begun === undefined ? RECEIPT_UNREADABLE : photoError,
    };
    show(opened);
    void photographing?.then((photo) => change(opened, { ...photo, photographing: null }));
    const [left] = (await operations.phoneIsOnline()) ? (await photosLeftFor(subjectOf(delivery))).uris : [];
    if (left && opening === latest.current?.opening) addPhoto(async () => left);
  }

  function receiptOf({ begun, delivery, entries, note, deliveryNoteNumber, photoStorageId }: OpenForm) {
    const kind = delivery.kind === 'transfer' ? 'site-transfer-receive' : 'site-order-receive';
    const told = begun?.told ?? { entries, note, deliveryNoteNumber, photoStorageId };
    return { intentId: begun?.intentId ?? newReceiptIntentId(kind, idOf(delivery)), delivery, told };
  }

  async function submit(sent: OpenForm): Promise<void> {
    if (!isCompleteOwner(session) || !canConfirm(sent)) return;
    const { delivery } = sent;
    change(sent, { error: null });
    if (!(await operations.phoneIsOnline())) return change(sent, { error: NO_INTERNET });

    const mayBeCounted = !!sent.begun?.told;
    const begun = receiptOf(sent);
    const { intentId, told } = begun;
    let answer: GateReceiptAnswer | null = null;
    try {
      await keepBegunReceipt(session, begun);
      if (delivery.kind === 'transfer') {
        await operations.receiveTransfer(session, transferReceipt(intentId, delivery.record, told));
      } else {
        answer = await operations.receiveOrderAtGate(session, gateReceipt(intentId, delivery.record, told));
        if (!gateReceiptAccepted(answer)) throw new Error('unconfirmed');
      }
    } catch (failure) {
      const message = failureCode(failure);
      const error = delivery.kind === 'transfer' ? receiveErrorText(message) : gateReceiptErrorText(answer, message);
      if (isOutdated(answer, message)) {
        await dropBegunReceipt(session, delivery);
        if (isShown(delivery)) edit({ error, begun: null });
        return takeAnew(delivery);
      }
      if (!isReceiptRefused(answer, failure, error, mayBeCounted)) {
        if (isShown(delivery)) edit({ ...told, error, begun });
        return;
      }
      const refused = { ...begun, told: null };
      await keepBegunReceipt(session, refused).catch(() => undefined);
      if (isShown(delivery)) edit({ error, begun: refused });
      return;
    }
    await dropBegunReceipt(session, delivery);
    photographed.delete(subjectOf(delivery));
    await enteredDrafts.save(draftOf(delivery), {}).catch(() => undefined);
    if (sent.unsentPhoto) await letGo(sent.unsentPhoto);
    feedback('success');
    if (session.isCurrent()) received.tell(delivery);
  }
  const close = useLatest((delivery: Delivery) => {
    if (isShown(delivery)) show(null);
    onReceived(delivery);
  });
  useEffect(() => received.add((delivery) => close.current(delivery)), [close]);

  /** The version that the form was opened with would be refused again and again. */
  async function takeAnew(outdated: Delivery): Promise<void> {
    const listed = await reload();
    if (!listed || !isShown(outdated)) return;
    const delivery = listedAgain(outdated, listed);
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

  /** The photo belongs to this receipt, which goes out as it was confirmed. One that fails is told before. */
  async function confirm(): Promise<void> {
    const confirmed = latest.current;
    if (!confirmed) return;
    if (!confirmed.photographing) return sending.run(() => submit(confirmed));
    const subject = subjectOf(confirmed.delivery);
    if (awaitingPhoto.getState()[subject]) return;
    awaitingPhoto.setState({ [subject]: confirmed });
    const photo = await confirmed.photographing;
    if (awaitingPhoto.getState()[subject] !== confirmed) return;
    if (photo && session.isCurrent()) await submit({ ...confirmed, ...photo });
    awaitingPhoto.setState({ [subject]: undefined });
  }

  function addPhoto(take: () => Promise<string | null>): void {
    const asked = latest.current;
    if (asked?.delivery.kind !== 'order' || asked.photographing || isUnderWay(asked)) return;
    photographed.add(subjectOf(asked.delivery));
    edit({ error: null, photographing: photograph(asked, asked.delivery.record.orderId, take) });
  }

  async function photograph(
    asked: OpenForm,
    orderId: string,
    take: () => Promise<string | null>,
  ): Promise<Partial<Counted> | null> {
    try {
      if (!(await operations.phoneIsOnline())) {
        change(asked, { error: NO_INTERNET_FOR_PHOTO });
        return null;
      }
      const taken = await take();
      if (!taken) return {};
      const unsentPhoto = await keepCapture(taken);
      await keepPhoto(asked, { unsentPhoto });
      const photoStorageId = await operations.uploadGateReceiptPhoto({ session, orderId, fileUri: unsentPhoto });
      const photo = { photoStorageId, unsentPhoto: undefined };
      if (await keepPhoto(asked, photo)) await letGo(unsentPhoto);
      return photo;
    } catch (failure) {
      const error = failureCode(failure).includes('camera_denied') ? CAMERA_DENIED : PHOTO_FAILED;
      if (isShown(asked.delivery)) edit({ error });
      return null;
    } finally {
      change(asked, { photographing: null });
    }
  }

  /** The driver may be gone with his note: what was taken already is sent before anything is taken anew. */
  async function takeOrResend({ delivery, unsentPhoto }: OpenForm): Promise<string | null> {
    if (unsentPhoto && (await files.exists(unsentPhoto))) return unsentPhoto;
    return takingPhotoOf(subjectOf(delivery), operations.takeAvizPhoto);
  }

  return {
    form,
    isSending: sending.isBusy || (form !== null && awaited[subjectOf(form.delivery)] !== undefined),
    isUnderWay: isUnderWay(form),
    canSend: form !== null && canConfirm(form),
    open,
    edit: enter,
    close: () => show(null),
    editEntry(id: string, changes: Partial<ReceiptEntry>): void {
      const { entries = {} } = latest.current ?? {};
      enter({ entries: { ...entries, [id]: { ...entries[id]!, ...changes } } });
    },
    submit: confirm,
    snapAviz: () => form && addPhoto(() => takeOrResend(form)),
  };
}
