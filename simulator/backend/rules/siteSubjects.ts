import type { Document, Reader, Writer } from '../store';
import { projectsOf } from './access';
import { publishSubject } from './agent/subjects';

export const peopleOfSite = (db: Reader, projectId: string) => [
  ...new Set(db.all('assignments', (one) => one.projectId === projectId).map(({ workerId }) => workerId)),
];

export const isOnSite = (db: Reader, worker: Document<'workers'>, projectId: string) =>
  projectsOf(db, worker).some(({ _id }) => _id === projectId);

/** To all who are assigned to it. A refused problem report shows nowhere but at its site. */
export function publishSite(db: Writer, projectId: string, now: number): void {
  const { name, address } = db.get('projects', projectId)!;
  const payloads = Object.fromEntries(
    peopleOfSite(db, projectId).map((id) => [id, { name, address, status: 'in_progress' }]),
  );
  publishSubject(db, { subjectType: 'site', subjectId: projectId, projectId }, payloads, now);
}

export const leadsSite = (db: Reader, worker: Document<'workers'>, projectId: string) =>
  worker.role === 'sef_santier' && isOnSite(db, worker, projectId);
