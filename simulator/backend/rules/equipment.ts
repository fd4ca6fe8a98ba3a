/*
 * Keeps the state of site machines: who holds each one and where, its defects, inspections, logged
 * usage and handovers between two sides. Updates here end in changeMachine, which patches the row,
 * adds to the trail of earlier places when holder or site changes, and publishes a payload for the
 * holder and for the recipient of a pending handover. Custody changes that phones must notice go
 * through changeCustody, which also raises the custody revision. A handover is opened by
 * startHandover and completed by confirmHandover once both parties are in its list. The require
 * functions throw a refusal and write nothing, so they belong before the update.
 */
import { type MutationContext, refusal } from '../define';
import type { Tables } from '../schema';
import { type Document, type Reader, randomId } from '../store';
import { publishSubject } from './agent/subjects';

export type Party = 'giver' | 'recipient';

/** A side without a worker is the office. */
interface Handover {
  eventId: string;
  giver?: string;
  recipient?: string;
  reason?: string;
  /**
   * Holds no party twice. The second distinct confirmation completes the handover instead of being
   * stored here.
   */
  confirmedBy: Party[];
}

declare module '../schema' {
  interface Tables {
    equipment: {
      companyId: string;
      projectId: string;
      name: string;
      code?: string;
      category: string;
      deadlines: { kind: string; dueAt: number }[];
      /** With whom and where it was before. */
      earlier?: { holderId?: string; projectId: string; until: number }[];
      custodyState: 'held' | 'unassigned' | 'lost';
      /** Of a lost machine, who held it last. */
      holderId?: string;
      /** One confirmation of a handover leaves it as it is: the other side may have signed offline. */
      custodyRevision: number;
      handover?: Handover;
      defect?: { state: 'reported' | 'cleared'; reason: string };
      defectRevision: number;
      inspection?: { verdict: string; note: string; at: number };
      inspectionRevision: number;
      returnRequest?: { requestedAt: number; byId: string; note?: string };
    };
    /**
     * The site is worked out by logUsage from where the machine stood at the time of use; it is
     * not part of what the caller reports.
     */
    equipmentUsage: Usage & { equipmentId: string; projectId: string; workerId: string };
  }
}

export type Machine = Document<'equipment'>;

interface Usage {
  occurredAt: number;
  hoursUsed?: number;
  fuelUsed?: number;
  taskId?: string;
  notes?: string;
}

export const nameOf = (db: Reader, workerId: string | undefined) => db.get('workers', workerId)?.name;
export const isBroken = ({ defect }: Machine) => defect?.state === 'reported';
/**
 * Sorts a copy, since sort works in place and would otherwise reorder the array of the document
 * passed in.
 */
export const deadlinesOf = ({ deadlines }: Machine) => [...deadlines].sort((one, other) => one.dueAt - other.dueAt);
export const usageOf = (db: Reader, { _id }: Machine) => db.all('equipmentUsage', (one) => one.equipmentId === _id);

/** Whose phones show the machine. */
export const peopleOf = ({ holderId, handover }: Machine) => [holderId, handover?.recipient].flatMap((id) => id ?? []);

/**
 * What this worker still has to confirm, or null when nothing is pending or his side has
 * confirmed. Whoever is not the recipient is taken for the giver, so it should be asked only for
 * the people peopleOf lists.
 */
function eventFor(db: Reader, { handover, custodyRevision }: Machine, workerId: string) {
  const party = handover?.recipient === workerId ? 'recipient' : 'giver';
  if (!handover || handover.confirmedBy.includes(party)) return null;
  return {
    party,
    action: handover.recipient ? 'transfer' : 'return',
    eventId: handover.eventId,
    revision: custodyRevision,
    reason: handover.reason,
    otherPartyName: nameOf(db, party === 'giver' ? handover.recipient : handover.giver),
  };
}

function payloadFor(db: Reader, machine: Machine, workerId: string) {
  const { name, code, category, custodyState, custodyRevision, inspectionRevision, inspection, defect } = machine;
  // The last row in the order the store returns them; occurredAt is not compared.
  const usage = usageOf(db, machine).at(-1);
  return {
    name,
    code,
    category,
    projectName: db.get('projects', machine.projectId)?.name,
    deadlines: deadlinesOf(machine),
    custodyState,
    custodyRevision,
    heldByYou: machine.holderId === workerId,
    holderName: nameOf(db, machine.holderId),
    custodyPending: !!machine.handover,
    pendingCustodyEvent: eventFor(db, machine, workerId),
    inspectionRevision,
    lastInspectionVerdict: inspection?.verdict,
    lastInspectedAt: inspection?.at,
    lastUsageAt: usage?.occurredAt,
    lastHoursUsed: usage?.hoursUsed,
    lastFuelUsed: usage?.fuelUsed,
    defectState: defect?.state,
    defectReason: defect?.reason,
  };
}

/** Now, or when an entry about it was written. */
export const standAt = ({ earlier = [], holderId, projectId }: Machine, at = Number.POSITIVE_INFINITY) =>
  earlier.find(({ until }) => at <= until) ?? { holderId, projectId };

/**
 * Reads holder and site afresh from the store, so the move is judged against the stored row and
 * not against the machine passed in. A holderId key set to undefined in the changes counts as a
 * move away from the holder. The old place is closed with `until: now`, which keeps the trail in
 * time order as standAt needs: with entries until 100 and 200, a moment of 150 finds the second,
 * 100 still the first, and 250 the present place.
 */
export function changeMachine({ db, now }: MutationContext, { _id }: Machine, changes: Partial<Tables['equipment']>) {
  const { earlier = [], holderId, projectId } = db.get('equipment', _id)!;
  const next = { holderId, projectId, ...changes };
  const hasMoved = next.holderId !== holderId || next.projectId !== projectId;
  const machine = db.patch('equipment', _id, {
    ...changes,
    ...(hasMoved && { earlier: [...earlier, { holderId, projectId, until: now }] }),
  });
  // Built from the patched machine, so after a completed handover the new holder gets a payload
  // and the former one does not.
  const payloads = Object.fromEntries(peopleOf(machine).map((id) => [id, payloadFor(db, machine, id)]));
  publishSubject(db, { subjectType: 'equipment', subjectId: _id, projectId: machine.projectId }, payloads, now);
  return machine;
}

/**
 * Clears a pending handover unless the changes bring one, which is why `handover: undefined`
 * stands before the spread. The revision stands last so that the changes cannot override it. It
 * counts on from the machine passed in, which must therefore be current.
 */
export function changeCustody(context: MutationContext, machine: Machine, changes: Partial<Tables['equipment']>) {
  const custodyRevision = machine.custodyRevision + 1;
  return changeMachine(context, machine, { handover: undefined, ...changes, custodyRevision });
}

/**
 * A caller that names no revision is refused too, since undefined never equals a number.
 */
export function requireRevision(expected: number | undefined, current: number): void {
  if (expected !== current) throw refusal('equipment_revision_stale', 'The machine has changed');
}

export function requireReason(reason: string, shortest = 3): void {
  if (reason.trim().length < shortest) throw refusal('equipment_reason_required', 'Say why');
}

export function logUsage(context: MutationContext, machine: Machine, workerId: string, usage: Usage): string {
  const { hoursUsed, fuelUsed, taskId } = usage;
  // An amount may be left out, but one that is given must be above zero. Hours of 0 with fuel of 5
  // pass the first test below and are still refused here.
  const fits = (amount: number | undefined, most: number) => amount === undefined || (amount > 0 && amount <= most);
  if (!(hoursUsed || fuelUsed) || !fits(hoursUsed, 24) || !fits(fuelUsed, 10_000)) {
    throw refusal('equipment_usage_invalid', 'Give hours up to 24, or fuel');
  }
  const { _id: equipmentId } = machine;
  // An entry may arrive after the machine has moved, so the task is checked against the site of
  // that time, not of today.
  const { projectId } = standAt(machine, usage.occurredAt);
  if (taskId && context.db.get('tasks', taskId)?.projectId !== projectId) {
    throw refusal('equipment_task_invalid', "That task is not of the machine's site");
  }
  const { _id } = context.db.insert('equipmentUsage', { ...usage, equipmentId, projectId, workerId });
  // Changes no field, but publishes again. It has to follow the insert, or the payload would still
  // show the previous usage.
  changeMachine(context, machine, {});
  return _id;
}

export function inspect(context: MutationContext, machine: Machine, inspection: NonNullable<Machine['inspection']>) {
  requireReason(inspection.note);
  return changeMachine(context, machine, { inspection, inspectionRevision: machine.inspectionRevision + 1 });
}

export function setDefect(context: MutationContext, machine: Machine, defect: NonNullable<Machine['defect']>) {
  return changeMachine(context, machine, { defect, defectRevision: machine.defectRevision + 1 });
}

/** From whoever holds it; to the office where no recipient is named. */
export function startHandover(
  context: MutationContext,
  machine: Machine,
  { recipient, reason }: Pick<Handover, 'recipient' | 'reason'>,
): Machine {
  const { custodyState, holderId: giver } = machine;
  // The last test also catches a return to the office of a machine that nobody holds, as both
  // sides are then undefined.
  if (custodyState === 'lost' || machine.handover || recipient === giver) {
    throw refusal('equipment_handover_invalid', 'The machine is lost, changing hands, or there already');
  }
  // The office hands over without confirming, so its side is entered at once and the recipient's
  // confirmation alone completes it. Holder and custody state stay as they are until then.
  const handover: Handover = { eventId: randomId(), giver, recipient, reason, confirmedBy: giver ? [] : ['giver'] };
  return changeCustody(context, machine, { handover });
}

/** The machine changes hands when both sides have confirmed. */
export function confirmHandover(context: MutationContext, machine: Machine, party: Party): Machine {
  const handover = machine.handover!;
  // The set makes a repeated confirmation harmless: the giver twice is still one party. Starting a
  // handover at revision 4 makes it 5, the first confirmation leaves 5, and the completing one
  // makes it 6.
  const confirmedBy = [...new Set([...handover.confirmedBy, party])];
  if (confirmedBy.length < 2) return changeMachine(context, machine, { handover: { ...handover, confirmedBy } });
  const holderId = handover.recipient;
  return changeCustody(context, machine, { holderId, custodyState: holderId ? 'held' : 'unassigned' });
}
