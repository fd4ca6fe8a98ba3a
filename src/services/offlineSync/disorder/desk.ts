import type { Backend } from '@simulator/backend';
import { DEMONSTRATION } from '@simulator/backend/demonstration/ids';
import { createTask } from '@simulator/backend/rules/tasks/task';
import { takeWorkerStep } from '@simulator/backend/rules/tasks/workerSteps';
import type { Tables } from '@simulator/backend/schema';
import { numberIn, taskOf, wordsOf } from './paperWords';
import { type Paper, WORKERS, type Worker } from './story';

/** Something that a worker has handed in; the number tells it from all others of its story. */
export interface HandedIn {
  worker: Worker;
  number: number;
}

const TABLES: Record<Paper, keyof Tables> = {
  message: 'messages',
  photo: 'messages',
  taskReport: 'taskHistory',
  problem: 'issues',
  incident: 'safetyIncidents',
  materialRequest: 'materialRequests',
  materialUse: 'materialUse',
  quantity: 'siteQuantities',
  journalNote: 'dailyLogs',
  leave: 'absences',
  dispute: 'disputes',
  signature: 'signIntents',
};

/** What the office has of it, under whose name. */
export function readDesk({ change, storage }: Backend, paper: Paper): HandedIn[] {
  const rows = change((db) => db.all(TABLES[paper])) as Record<string, unknown>[];
  return rows.flatMap((row) => {
    if (paper === 'signature' && row.status !== 'signed') return [];
    const { objectKey } = (row.attachment ?? {}) as { objectKey?: string };
    const number = numberIn(objectKey ? `${storage.read(objectKey)?.bytes}` : row);
    const worker = WORKERS.find((name) => DEMONSTRATION.workers[name] === (row.byWorkerId ?? row.workerId));
    return number !== null && worker ? [{ worker, number }] : [];
  });
}

/** Some things a worker hands in only when the office has asked for them. */
export function askFor({ change, controls }: Backend, paper: Paper, numbers: readonly number[], now: number): void {
  const { company: companyId, sites, workers } = DEMONSTRATION;
  for (const workerId of WORKERS.map((name) => workers[name])) {
    // Nobody else hands in quantities.
    if (paper === 'quantity') change((db) => db.patch('workers', workerId, { role: 'sef_santier' }));
    for (const number of numbers) {
      if (paper === 'taskReport') {
        const task = { companyId, workerId, projectId: sites.aviatiei, title: 'Cofraj' };
        change((db) => {
          const { _id: taskId } = createTask({ db, now }, task, taskOf(workerId, number));
          takeWorkerStep({ db, now, worker: db.get('workers', workerId)! }, { taskId, step: 'started' }, 'online');
        });
      }
      if (paper === 'signature') {
        const signIntentId = controls.sendDocumentToSign({ workerId, kind: 'form' });
        controls.changeDocumentToSign({ signIntentId, notes: wordsOf(number) });
      }
    }
  }
}

/** When the worker was where the office has a position of him, oldest first. */
export function readTrack({ controls }: Backend, worker: Worker) {
  const points = controls.listArchivedPoints({ workerId: DEMONSTRATION.workers[worker] });
  return { worker, times: points.map(({ recordedAt }) => recordedAt).sort((one, other) => one - other) };
}
