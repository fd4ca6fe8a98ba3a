import type { Backend } from '../../backend';
import { DEMONSTRATION } from '../../backend/demonstration/ids';
import type { SignIntent } from '../../backend/rules/forms/intents';
import { checklistOf, createTask } from '../../backend/rules/tasks/task';
import { takeWorkerStep } from '../../backend/rules/tasks/workerSteps';
import type { Tables } from '../../backend/schema';
import { numberIn, signatureUnder, taskOf, wordsOf } from './paperWords';
import { type Paper, WORKERS, type Worker } from './story';

/** Something that a worker has handed in; the number tells it from all others of its story. */
export interface HandedIn {
  worker: Worker;
  number: number;
  /** The office had ended what it is about before it came: then it may refuse it. */
  mayBeRefused?: boolean;
  /** A signature under another's document, or under other words than it bears. */
  wronglySigned?: string;
}

const TABLES: Record<Exclude<Paper, 'signature'>, keyof Tables> = {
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
};

/** What the office has of it, under whose name. */
export function readDesk({ change, storage }: Backend, paper: Paper): HandedIn[] {
  if (paper === 'signature') return readSignatures(change((db) => db.all('signIntents')));
  const rows = change((db) => db.all(TABLES[paper])) as Record<string, unknown>[];
  // The ticks of a report that overtook them would be none of it.
  const isOvertaken = ({ taskId, step }: Record<string, unknown>, place: number) =>
    step === 'completion_submitted' &&
    rows.slice(place).some((later) => later.taskId === taskId && later.step === 'steps_submitted');
  return rows
    .filter((row, place) => !isOvertaken(row, place))
    .flatMap((row) => {
      const { objectKey } = (row.attachment ?? {}) as { objectKey?: string };
      const number = numberIn(objectKey ? `${storage.read(objectKey)?.bytes}` : row);
      const worker = WORKERS.find((name) => DEMONSTRATION.workers[name] === (row.byWorkerId ?? row.workerId));
      return number !== null && worker ? [{ worker, number }] : [];
    });
}

function readSignatures(documents: readonly SignIntent[]): HandedIn[] {
  return documents.flatMap(({ workerId, notes, signature }) => {
    const worker = WORKERS.find((name) => DEMONSTRATION.workers[name] === workerId);
    const number = numberIn(notes);
    if (!signature || !worker || number === null) return [];
    const isRight = signature.signatureData === signatureUnder(workerId, notes);
    return [{ worker, number, ...(!isRight && { wronglySigned: signature.signatureData }) }];
  });
}

/** The office rewords what waits for a signature: what was drawn under the earlier words does not count. */
export function changeDocuments({ controls }: Backend, revision: number): void {
  for (const workerId of WORKERS.map((name) => DEMONSTRATION.workers[name])) {
    for (const { _id: signIntentId, notes, status } of controls.listDocumentsToSign({ workerId })) {
      const number = numberIn(notes);
      if (status !== 'pending' || number === null) continue;
      controls.changeDocumentToSign({ signIntentId, notes: `${wordsOf(number)}, varianta ${revision}` });
    }
  }
}

const isInThread = (paper: Paper) => paper === 'message' || paper === 'photo';

/** The hours in which he may be sensed there end with it, and the phone hands in no position without them. */
export const takesWorkerOffSite = (paper: Paper) => paper !== 'taskReport' && !isInThread(paper);

/** The thread is closed, the task cancelled, the worker no longer on the site. */
export function endSubject({ change, controls }: Backend, paper: Paper, { worker, number }: HandedIn): void {
  const workerId = DEMONSTRATION.workers[worker];
  if (paper === 'taskReport') {
    controls.cancelTask({ taskId: taskOf(workerId, number) });
    return;
  }
  change((db) => {
    if (isInThread(paper)) {
      for (const { _id } of db.all('threads', (thread) => thread.workerId === workerId))
        db.patch('threads', _id, { state: 'closed' });
      return;
    }
    const isThere = (one: { workerId: string; projectId: string }) =>
      one.workerId === workerId && one.projectId === DEMONSTRATION.sites.aviatiei;
    for (const { _id } of db.all('assignments', isThere)) db.remove('assignments', _id);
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
        const checklist = number % 2 === 0 ? checklistOf('Pași', [{ text: 'Uns', required: true }]) : undefined;
        const task = { companyId, workerId, projectId: sites.aviatiei, title: 'Cofraj', checklist };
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
