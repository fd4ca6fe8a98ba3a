/*
 * Reads a chief's machines from the backend and sends a stored command to the mutation for its
 * door. Both reads go through `readAsChief`, so a caller gets either a ready answer or
 * `forbidden`, and has to look at `kind` before using the data. `callDoor` adds no such handling:
 * its failures reach the caller as they were thrown. The two small helpers at the end work on a
 * loaded machine alone and call nothing.
 */
import { SessionLeft } from '@/services/foundation/callAs';
import { callNow } from '@/services/foundation/callNow';
import type { CapturedSession } from '@/store/signedIn';
import type { Door, SiteMachineCommand } from './command';

export interface MachineDeadline {
  kind: string;
  dueAt: number;
}

type Custody = 'held' | 'unassigned' | 'lost';

export interface SiteMachineRow {
  equipmentId: string;
  name: string;
  code?: string;
  projectName: string;
  custody: Custody;
  /**
   * Independent of `custody`: a lost machine may be broken as well.
   */
  broken: boolean;
  /** Of a lost machine, who held it last. */
  holderName?: string;
  nextDeadline?: MachineDeadline;
}

export interface SiteMachine {
  equipmentId: string;
  name: string;
  code?: string;
  projectId: string;
  projectName: string;
  custody: { state: Custody; holderName?: string; holderWorkerId?: string; revision: number };
  defect: { state: string; revision: number };
  inspectionRevision: number;
  pendingHandover?: { fromName?: string; toName?: string };
  returnRequest?: { requestedAt: number; byName: string };
  deadlines: MachineDeadline[];
  siteWorkers: { workerId: string; name: string }[];
}

export type SiteMachineList = { kind: 'ready'; rows: SiteMachineRow[]; partial: boolean };
type Refused = { kind: 'forbidden' };

/**
 * Typed by `Door`, so a new door does not compile until its mutation is named here.
 */
const MUTATIONS: Record<Door, string> = {
  hours: 'logSiteMachineHoursForSession',
  inspect: 'inspectSiteMachineForSession',
  defect: 'reportSiteMachineDefectForSession',
  found: 'markSiteMachineFoundForSession',
  handover: 'startSiteMachineHandoverForSession',
  release: 'requestSiteMachineReturnForSession',
  keep: 'cancelSiteMachineReturnForSession',
};

/** Whoever has left sees no more than one who leads no site. */
const readAsChief = <Answer>(session: CapturedSession, name: string, args = {}) =>
  callNow<Answer | Refused>(session, name, args, 'query').catch((error): Refused => {
    if (error instanceof SessionLeft) return { kind: 'forbidden' };
    // Any other failure must stay an error, or a lost connection would read as lost access.
    throw error;
  });

export const loadMachines = (session: CapturedSession) =>
  readAsChief<SiteMachineList>(session, 'equipmentSiteSession:listSiteMachinesForSession');

export async function loadMachine(session: CapturedSession, equipmentId: string) {
  const name = 'equipmentSiteMachineSession:getSiteMachineForSession';
  const answer = await readAsChief<{ kind: 'ready'; machine: SiteMachine }>(session, name, { equipmentId });
  // An answer about a different machine is thrown away rather than shown under the id that was
  // asked for.
  if (answer.kind === 'ready' && answer.machine.equipmentId !== equipmentId) throw new Error('another_machine');
  return answer;
}

export function callDoor(session: CapturedSession, command: SiteMachineCommand): Promise<unknown> {
  const { door, equipmentId, payload, projectId: expectedProjectId, operationId, idempotencyKey } = command;
  // What follows the spread wins over fields of the same name in `payload`. The project and both
  // ids come from the command itself, so sending the same command again repeats them unchanged.
  const args = { equipmentId, ...payload, expectedProjectId, operationId, idempotencyKey };
  return callNow(session, `equipmentSiteMachineSession:${MUTATIONS[door]}`, args);
}

/**
 * A state not listed here counts as open, including one this code does not know.
 */
export const hasOpenDefect = ({ defect }: SiteMachine) => !['none', 'resolved', 'closed'].includes(defect.state);

/**
 * With no holder id nobody is left out, as no worker's id equals undefined.
 */
export const recipientsOf = ({ siteWorkers, custody }: SiteMachine) =>
  siteWorkers.filter(({ workerId }) => workerId !== custody.holderWorkerId);
