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

const MUTATIONS: Record<Door, string> = {
  hours: 'logSiteMachineHoursForSession',
  inspect: 'inspectSiteMachineForSession',
  defect: 'reportSiteMachineDefectForSession',
  found: 'markSiteMachineFoundForSession',
  handover: 'startSiteMachineHandoverForSession',
  release: 'requestSiteMachineReturnForSession',
  keep: 'cancelSiteMachineReturnForSession',
};

export const loadMachines = (session: CapturedSession) =>
  callNow<SiteMachineList | Refused>(session, 'equipmentSiteSession:listSiteMachinesForSession', {}, 'query');

export const loadMachine = (session: CapturedSession, equipmentId: string) =>
  callNow<{ kind: 'ready'; machine: SiteMachine } | Refused>(
    session,
    'equipmentSiteMachineSession:getSiteMachineForSession',
    { equipmentId },
    'query',
  );

export function callDoor(session: CapturedSession, command: SiteMachineCommand): Promise<unknown> {
  const { door, equipmentId, payload, projectId: expectedProjectId, operationId, idempotencyKey } = command;
  const args = { equipmentId, ...payload, expectedProjectId, operationId, idempotencyKey };
  return callNow(session, `equipmentSiteMachineSession:${MUTATIONS[door]}`, args);
}

export const hasOpenDefect = ({ defect }: SiteMachine) => !['none', 'resolved', 'closed'].includes(defect.state);

export const recipientsOf = ({ siteWorkers, custody }: SiteMachine) =>
  siteWorkers.filter(({ workerId }) => workerId !== custody.holderWorkerId);
