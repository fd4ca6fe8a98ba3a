import { demand, isFilledText, type RecoveryScope } from './formats';

export const SCOPE_MEMBERS = ['companyId', 'workerId', 'installKeyId'] as const;

/** Whether the worker for whom the work began is still the one who is signed in. */
export type IsCurrent = () => boolean;

export type WorkerScope = Pick<RecoveryScope, 'companyId' | 'workerId'>;

export interface ProjectOwner extends RecoveryScope {
  projectId: string;
}

/** A project's export stream, in the numbering that its epoch names. */
export interface RecoveryProjectScope extends ProjectOwner {
  source: 'offline_v2';
  epoch: string;
}

export const OF_WORKER = 'company_id = ? AND worker_id = ?';
export const OF_PROJECT = `${OF_WORKER} AND project_id = ?`;
export const OF_INSTALL = `${OF_PROJECT} AND install_key_id = ?`;

export const workerKey = ({ companyId, workerId }: WorkerScope) => [companyId, workerId];
export const projectKey = (scope: WorkerScope & { projectId: string }) => [...workerKey(scope), scope.projectId];
export const installKey = (owner: ProjectOwner) => [...projectKey(owner), owner.installKeyId];

export function assertRecoveryOwner(owner: WorkerScope): void {
  demand(workerKey(owner).every(isFilledText), 'recovery_owner_required');
}

export function assertRecoveryScope(scope: RecoveryScope): void {
  demand([...workerKey(scope), scope.installKeyId].every(isFilledText), 'recovery_owner_required');
}

export function assertProjectOwner(owner: ProjectOwner): void {
  demand(installKey(owner).every(isFilledText), 'recovery_owner_required');
}

/** Where a step keeps its progress among the ledger's own records. */
export function progressKey(prefix: string, scope: RecoveryScope): string {
  return `${prefix}:${JSON.stringify([...workerKey(scope), scope.installKeyId])}`;
}
