/*
 * Gives the company two machines, one in Ion's hands and one with nobody, inserting each row under
 * its fixed id and then passing it through changeMachine with an empty change.
 */
import { changeMachine } from '../rules/equipment';
import type { Tables } from '../schema';
import type { Writer } from '../store';
import { DEMONSTRATION } from './ids';

const DAY = 86_400_000;
const { company: companyId, sites, workers, machines } = DEMONSTRATION;

type NewMachine = Pick<Tables['equipment'], 'projectId' | 'name' | 'code' | 'category' | 'deadlines' | 'holderId'>;

export function seedEquipment(db: Writer, now: number): void {
  // Deadlines move with the seeding time: 5 days gives now + 432,000,000 ms.
  const due = (kind: string, days: number) => ({ kind, dueAt: now + days * DAY });
  const add = (id: string, machine: NewMachine) => {
    // Derived from the holder so that the two cannot disagree: the excavator names Ion and is
    // held, while the mixer has no holderId and is unassigned.
    const custodyState = machine.holderId ? 'held' : 'unassigned';
    const revisions = { custodyRevision: 0, defectRevision: 0, inspectionRevision: 0 };
    changeMachine({ db, now }, db.insert('equipment', { companyId, ...machine, custodyState, ...revisions }, id), {});
  };
  add(machines.excavator, {
    projectId: sites.aviatiei,
    name: 'Miniexcavator 3,5 t',
    code: 'EX-04',
    category: 'excavator',
    holderId: workers.ion,
    deadlines: [due('service', 5), due('insurance', 140)],
  });
  add(machines.mixer, {
    projectId: sites.titan,
    name: 'Betonieră 180 l',
    code: 'BT-11',
    category: 'betoniera',
    deadlines: [due('inspection', 60)],
  });
}
