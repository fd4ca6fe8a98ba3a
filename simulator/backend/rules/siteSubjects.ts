import type { Reader, Writer } from '../store';
import { publishSubject } from './agent/subjects';

export const peopleOfSite = (db: Reader, projectId: string) => [
  ...new Set(db.all('assignments', (one) => one.projectId === projectId).map(({ workerId }) => workerId)),
];

/** To all who are assigned to it. A refused problem report shows nowhere but at its site. */
export function publishSite(db: Writer, projectId: string, now: number): void {
  const { name, address } = db.get('projects', projectId)!;
  const payloads = Object.fromEntries(
    peopleOfSite(db, projectId).map((id) => [id, { name, address, status: 'in_progress' }]),
  );
  publishSubject(db, { subjectType: 'site', subjectId: projectId, projectId }, payloads, now);
}
