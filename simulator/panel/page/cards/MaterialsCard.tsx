/*
 * Plays the office and the warehouse for the materials of the whole firm. One backend reading
 * feeds four lists: requests, deliveries, stock and declared uses. The quantity, reason, site and
 * material at the top are shared state, so what is typed there decides what the buttons further
 * down send and whether some of them appear. Quantities are read in thousandths and divided by
 * 1000 for display, but are sent to the backend in whole units.
 */
import { useState } from 'react';
import { backend } from '../links';
import { Card, Lines, Photos, Select, TextField } from '../pieces';
import type { CardProps } from '../readings';
import { useReading } from '../useReading';

/**
 * The row types are derived from the backend's answer, so they can't drift away from what the card
 * really receives.
 */
type Materials = Awaited<ReturnType<typeof backend.readMaterials>>;
type Request = Materials['requests'][number];
type Delivery = Materials['deliveries'][number];

/**
 * The statuses a request may be moved to from its present one. An approved request can go through
 * preparing and ready, or straight to delivered. A status without an entry gets no step buttons.
 */
const STEPS = {
  pending: ['approved', 'rejected'],
  approved: ['preparing', 'delivered'],
  preparing: ['ready'],
  ready: ['delivered'],
} as const;
/**
 * Needs a label for each target status in STEPS, because the buttons look their text up by step.
 */
const LABELS = {
  approved: 'Approve',
  rejected: 'Reject',
  preparing: 'Prepare',
  ready: 'Mark ready',
  delivered: 'Mark delivered',
};
/**
 * The keys are the states of a declared use. Only pending_reconciliation also gets a button, to
 * set the use aside.
 */
const USE_STATES = { applied: 'out of the stock', pending_reconciliation: 'waits for stock', set_aside: 'set aside' };

/**
 * Drops empty facts before joining, so callers can write conditions inline without leaving stray
 * separators.
 */
const joined = (facts: readonly (string | false | null | undefined)[]) => facts.filter(Boolean).join(' · ');

/**
 * Turns thousandths into readable text: 2500 planned and 1000 received of cement in kg gives "2.5
 * kg cement, received 1".
 */
function amountOf(line: { materialName: string; unit: string; quantityMilli: number; receivedMilli: number }): string {
  // False when nothing has been received, which is why the next line falls back to an empty string
  // instead of printing the word false.
  const received = line.receivedMilli > 0 && `, received ${line.receivedMilli / 1000}`;
  return `${line.quantityMilli / 1000} ${line.unit} ${line.materialName}${received || ''}`;
}

/** As the office last decided it. */
const plannedOf = ({ deliveredMilli, approvedMilli, quantityMilli }: Request['items'][number]) =>
  deliveredMilli ?? approvedMilli ?? quantityMilli;

/**
 * Normal urgency is left out, so urgency shows only when it stands out.
 */
const factsOf = (request: Request) =>
  joined([
    request.workerName,
    request.siteName,
    request.urgency !== 'normal' && request.urgency,
    request.notes && `“${request.notes}”`,
    request.rejectionReason && `rejected: “${request.rejectionReason}”`,
  ]);

/**
 * A delivery can have several receipts, for instance when it arrives in parts, so the text of each
 * is appended after the number and site.
 */
function ReceiptsOf({ siteName, number, receipts }: Delivery) {
  const told = receipts.map(({ workerName, deliveryNoteNumber, notes }) =>
    joined([`received by ${workerName}`, deliveryNoteNumber && `note ${deliveryNoteNumber}`, notes && `“${notes}”`]),
  );
  // The photos of all receipts are gathered into one row; a receipt without a photo adds an empty
  // array, which flatMap removes.
  return (
    <>
      {joined([number, siteName, ...told])}
      <Photos addresses={receipts.flatMap(({ photoUrl }) => photoUrl || [])} />
    </>
  );
}

export function MaterialsCard({ workerId, backendReading, act }: CardProps) {
  const materials = useReading(() => backend.readMaterials()).value;
  // One object holds both texts, so a change must copy the other one across, as the helper for the
  // inputs does.
  const [texts, setTexts] = useState({ quantity: '', reason: '' });
  // An empty id means that nothing has been chosen yet.
  const [chosen, setChosen] = useState({ projectId: '', materialId: '' });
  // The early return has to stay below the hooks, since React needs them called in the same order
  // on each render.
  if (!materials) return null;
  // Until someone chooses, the first project stands in, and likewise the first material of the
  // catalog. Working this out on each render means no effect has to fill in the defaults once the
  // readings arrive. With an empty list the id stays an empty string.
  const projectId = chosen.projectId || backendReading.projects[0]?._id || '';
  const materialId = chosen.materialId || materials.catalog[0]?._id || '';
  // Accepts a decimal comma, so "2,5" becomes 2.5. An empty field gives 0 and other text gives
  // NaN.
  const quantity = Number(texts.quantity.replace(',', '.'));

  const input = (name: keyof typeof texts, label: string) => (
    <TextField label={label} value={texts[name]} onChange={(text) => setTexts({ ...texts, [name]: text })} />
  );
  // The key is there because step buttons are rendered from an array.
  const button = (label: string, press: () => Promise<unknown>) => (
    <button key={label} type="button" onClick={() => act(press)}>
      {label}
    </button>
  );
  // Shared by requests and expected deliveries, whose ids go to the same backend call. Both 0 and
  // NaN fail the comparison, so the button appears only with a usable quantity.
  const changeButton = (id: string) =>
    quantity > 0 && button(`Change to ${quantity}`, () => backend.changeMaterialQuantity({ id, quantity }));
  // Returns a function instead of sending at once, so that send('order') can be written in the
  // markup and runs only on the press. The sender is passed only when this worker is to send the
  // goods.
  const send = (kind: 'transfer' | 'order', senderId?: string) => () =>
    backend.sendMaterial({ kind, projectId, materialId, quantity, senderId });

  // Combines the steps from STEPS with actions that depend on more than the order of statuses: an
  // approved request can also be ordered or sent, and one tied to a task can hold that task up.
  // The typed reason goes with each step, with a fixed Romanian text when the field is empty.
  const buttonsOf = ({ _id: requestId, status, taskId }: Request) => (
    <>
      {(STEPS[status as keyof typeof STEPS] ?? []).map((step) =>
        button(LABELS[step], () =>
          backend.decideMaterialRequest({ requestId, status: step, reason: texts.reason || 'Nu e în plan' }),
        ),
      )}
      {status === 'approved' && button('Order it', () => backend.sendForRequest({ requestId, kind: 'order' }))}
      {status === 'approved' &&
        button('Send from the warehouse', () => backend.sendForRequest({ requestId, kind: 'transfer' }))}
      {taskId && button('Its task waits for it', () => backend.blockTaskForMaterial({ requestId }))}
      {changeButton(requestId)}
    </>
  );
  return (
    <Card title="Materials" aside="Of the whole firm">
      {input('quantity', 'Quantity')}
      {input('reason', 'Reason for a refusal')}
      <Select
        label="Site"
        value={projectId}
        options={Object.fromEntries(backendReading.projects.map(({ _id, name }) => [_id, name]))}
        onChoose={(id) => setChosen({ ...chosen, projectId: id })}
      />
      <Select
        label="Material"
        value={materialId}
        options={Object.fromEntries(materials.catalog.map(({ _id, name, unit }) => [_id, `${name}, ${unit}`]))}
        onChoose={(id) => setChosen({ ...chosen, materialId: id })}
      />
      <div className="buttons">
        {button('Send it from the warehouse', send('transfer'))}
        {button('Let this worker send it', send('transfer', workerId))}
        {button('Order it from a supplier', send('order'))}
      </div>
      <Lines
        title="Requests"
        none="Nobody has asked for material."
        lines={materials.requests.map((request) => ({
          key: request._id,
          title: `${request.requestNumber}: ${request.items.map((item) => amountOf({ ...item, quantityMilli: plannedOf(item) })).join(', ')}`,
          detail: factsOf(request),
          state: request.status,
          isGood: request.status === 'completed',
          buttons: !['completed', 'rejected', 'cancelled'].includes(request.status) && buttonsOf(request),
        }))}
      />
      <Lines
        title="On their way"
        none="Nothing is on its way."
        lines={materials.deliveries.map((delivery) => ({
          key: delivery._id,
          title: `${delivery.fromName}: ${delivery.lines.map(amountOf).join(', ')}`,
          detail: <ReceiptsOf {...delivery} />,
          state: delivery.isExpected ? delivery.kind : 'received',
          isGood: !delivery.isExpected,
          buttons: delivery.isExpected && changeButton(delivery._id),
        }))}
      />
      <Lines
        title="Stock"
        none="No site has any stock."
        lines={materials.stock.map(({ _id, materialName, quantityMilli, unit, siteName }) => ({
          key: _id,
          title: materialName,
          detail: siteName,
          state: `${quantityMilli / 1000} ${unit}`,
          isGood: quantityMilli > 0,
        }))}
      />
      <Lines
        title="Declared as used"
        none="Nobody has declared any use."
        lines={materials.uses.map(({ _id: declarationId, state, ...use }) => ({
          key: declarationId,
          title: `${use.quantityMilli / 1000} ${use.unit} ${use.materialName}`,
          detail: joined([use.workerName, use.siteName, use.resolutionReason && `“${use.resolutionReason}”`]),
          state: USE_STATES[state],
          isGood: state === 'applied',
          buttons:
            state === 'pending_reconciliation' &&
            button('Set aside', () => backend.setMaterialUseAside({ declarationId, reason: texts.reason })),
        }))}
      />
    </Card>
  );
}
