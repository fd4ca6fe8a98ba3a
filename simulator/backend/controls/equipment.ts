/*
 * Lists machines and carries out the office's part in handing over, taking back, moving and
 * repairing them. Each change runs through one helper that loads the machine, applies the given
 * step in a transaction and then wakes the phones of those concerned. The steps check their own
 * conditions and throw before they call a machine rule.
 */
import type { MutationContext } from '../define';
import {
  changeCustody,
  confirmHandover,
  isBroken,
  type Machine,
  nameOf,
  peopleOf,
  setDefect,
  startHandover,
  usageOf,
} from '../rules/equipment';
import { peopleOfSite } from '../rules/siteSubjects';
import { wakePhoneOf } from './mobileAgent';
import type { ControlParts } from './parts';

type OfMachine = { equipmentId: string };

/** The office's side of the machines. */
export function equipmentControls(parts: ControlParts) {
  const { store, now } = parts;

  function decide(equipmentId: string, change: (context: MutationContext, machine: Machine) => Machine): void {
    const concerned = store.transact((db) => {
      const machine = db.get('equipment', equipmentId);
      if (!machine) throw new Error('There is no such machine');
      // People are gathered from the machine before and after the change. When a move leaves
      // nobody holding it, the former holder can still be found in the earlier state.
      return [machine, change({ db, now: now() }, machine)].flatMap(peopleOf);
    });
    // The set wakes a person once even if both states name him, and the loop waits until the
    // transaction has ended.
    for (const workerId of new Set(concerned)) wakePhoneOf(parts, workerId);
  }

  return {
    listMachines: () =>
      store.read((db) =>
        db.all('equipment').map((machine) => ({
          ...machine,
          holderName: nameOf(db, machine.holderId),
          recipientName: nameOf(db, machine.handover?.recipient),
          usage: usageOf(db, machine),
        })),
      ).value,
    /** It is the worker's once he, and whoever holds it now, have confirmed on their phones. */
    giveMachine: ({ equipmentId, workerId }: OfMachine & { workerId: string }) =>
      decide(equipmentId, (context, machine) => {
        // The worker must be among the people of the site where the machine is now.
        if (!peopleOfSite(context.db, machine.projectId).includes(workerId)) {
          throw new Error("That worker is not assigned to the machine's site");
        }
        return startHandover(context, machine, { recipient: workerId });
      }),
    confirmMachineReturn: ({ equipmentId }: OfMachine) =>
      decide(equipmentId, (context, machine) => {
        // A handover without a recipient is a return to the office. One that names a recipient is
        // between workers and cannot be confirmed here.
        if (!machine.handover || machine.handover.recipient) throw new Error('Nobody has returned this machine');
        return confirmHandover(context, machine, 'recipient');
      }),
    /** It arrives there in nobody's hands. */
    moveMachine: ({ equipmentId, projectId }: OfMachine & { projectId: string }) =>
      decide(equipmentId, (context, machine) => {
        if (!context.db.get('projects', projectId)) throw new Error('There is no such site');
        // The undefined values are written out on purpose: they override the old holder and return
        // request, which leaving the keys out would not do.
        const free = { custodyState: 'unassigned', holderId: undefined, returnRequest: undefined } as const;
        return changeCustody(context, machine, { projectId, ...free });
      }),
    clearMachineDefect: ({ equipmentId }: OfMachine) =>
      decide(equipmentId, (context, machine) => {
        if (!isBroken(machine)) throw new Error('The machine has no open defect');
        // The check above guarantees a defect, hence the `!`. The spread keeps its other details
        // and changes only the state.
        return setDefect(context, machine, { ...machine.defect!, state: 'cleared' });
      }),
  };
}
