/*
 * Carries out what workers report about machines: custody changes, usage, inspections and defects.
 * Each action checks its payload with `checked`, finds the machine through `ownMachine` or the
 * stricter `machineInHand`, and leaves the change itself to the equipment rules. Reports can
 * arrive late, so possession is judged at the time the action occurred as well as by the present
 * state. Custody and inspection changes also name the revision the worker saw, which is compared
 * with the machine's before anything is written.
 */
import { v } from 'convex/values';
import { refusal } from '../define';
import {
  changeCustody,
  confirmHandover,
  inspect,
  logUsage,
  type Machine,
  peopleOf,
  requireReason,
  requireRevision,
  setDefect,
  standAt,
  startHandover,
} from '../rules/equipment';
import type { FieldAction, FieldContext, FieldFeature } from './feature';
import { checked } from './payload';

const text = v.optional(v.string());
const amount = v.optional(v.number());
const INVALID = 'equipment_action_invalid';

const USAGE = { hoursUsed: amount, fuelUsed: amount, notes: text, taskId: text };
const INSPECTION = {
  verdict: v.union(v.literal('functional'), v.literal('defective')),
  note: v.string(),
  expectedRevision: v.number(),
};
const DEFECT = { action: v.literal('report'), reason: v.string() };
const CONFIRMATION = {
  mode: v.string(),
  party: v.union(v.literal('giver'), v.literal('recipient')),
  eventId: v.string(),
  expectedRevision: v.number(),
};
/**
 * The revision is optional here, unlike in a confirmation, so `requireRevision` may be handed
 * undefined when a machine is returned or reported lost.
 */
const PARTING = { mode: v.union(v.literal('return'), v.literal('lost')), expectedCustodyRevision: amount };

const notHeld = () => refusal('equipment_not_held', 'The machine is not with this worker');

const wasHeldBy = (machine: Machine, workerId: string, at: number) => standAt(machine, at).holderId === workerId;

/**
 * Finds a machine the worker has to do with, either now through `peopleOf` or as its holder when
 * the action occurred. A wrong subject type, an unknown machine and somebody else's machine all
 * get the same refusal.
 */
function ownMachine({ db, worker }: FieldContext, { subject, occurredAt }: FieldAction): Machine {
  const machine = subject.subjectType === 'equipment' ? db.get('equipment', subject.subjectId) : null;
  const isOwn = machine && (peopleOf(machine).includes(worker._id) || wasHeldBy(machine, worker._id, occurredAt));
  if (!isOwn) throw notHeld();
  return machine;
}

/** A recipient who has confirmed has it in hand, whenever the giver gets round to confirming. */
function machineInHand(context: FieldContext, action: FieldAction): Machine {
  const machine = ownMachine(context, action);
  // A machine that is lost by now fails this test even if the worker held it at the time; then
  // only a recipient's confirmation lets the action through.
  const isHolder = machine.custodyState !== 'lost' && wasHeldBy(machine, context.worker._id, action.occurredAt);
  if (!isHolder && !machine.handover?.confirmedBy.includes('recipient')) throw notHeld();
  return machine;
}

function confirm(context: FieldContext, machine: Machine, payload: unknown): Machine {
  const { party, eventId, expectedRevision } = checked(CONFIRMATION, payload, INVALID);
  requireRevision(expectedRevision, machine.custodyRevision);
  // The event id ties the confirmation to the handover the worker saw, and the named party must be
  // this worker. With no open handover the id is undefined and the action is refused.
  if (machine.handover?.eventId !== eventId || machine.handover[party] !== context.worker._id) throw notHeld();
  return confirmHandover(context, machine, party);
}

function partWith(context: FieldContext, machine: Machine, payload: unknown): Machine {
  const { mode, expectedCustodyRevision } = checked(PARTING, payload, INVALID);
  requireRevision(expectedCustodyRevision, machine.custodyRevision);
  // Parting looks at the present holder, not the one at the time of the action: `ownMachine` also
  // lets through past holders and people who are merely involved.
  if (machine.custodyState !== 'held' || machine.holderId !== context.worker._id) throw notHeld();
  if (mode === 'lost') return changeCustody(context, machine, { custodyState: 'lost' });
  // A return is a handover with the giver's side confirmed at once. The confirmation must work on
  // the machine that `startHandover` gives back, since that one carries the new handover.
  return confirmHandover(context, startHandover(context, machine, {}), 'giver');
}

export const equipmentWork: FieldFeature = {
  actions: {
    equipment_custody(context, action) {
      // Every mode but "confirm" goes to `partWith`, whose field check refuses anything other than
      // "return" or "lost".
      const take = action.payload.mode === 'confirm' ? confirm : partWith;
      return take(context, ownMachine(context, action), action.payload)._id;
    },

    equipment_usage(context, action) {
      const usage = { ...checked(USAGE, action.payload, INVALID), occurredAt: action.occurredAt };
      return logUsage(context, machineInHand(context, action), context.worker._id, usage);
    },

    equipment_inspection(context, action) {
      const { expectedRevision, ...inspection } = checked(INSPECTION, action.payload, INVALID);
      const machine = machineInHand(context, action);
      // Inspections have a revision of their own, so a custody change does not by itself make an
      // inspection stale here.
      requireRevision(expectedRevision, machine.inspectionRevision);
      return inspect(context, machine, { ...inspection, at: action.occurredAt })._id;
    },

    equipment_defect(context, action) {
      const { reason } = checked(DEFECT, action.payload, INVALID);
      requireReason(reason, 1);
      return setDefect(context, ownMachine(context, action), { state: 'reported', reason })._id;
    },
  },
};
