import type { Document, Reader } from '../store';
import { assignmentsOf } from './schedule';

type Worker = Document<'workers'>;

/** A manager sees the firm's sites, everybody else those of their own schedule. */
export function projectsOf(db: Reader, worker: Worker): Document<'projects'>[] {
  const ofCompany = db.all('projects', (one) => one.companyId === worker.companyId);
  if (worker.role === 'manager') return ofCompany;
  const assigned = new Set(assignmentsOf(db, worker._id).map((one) => one.projectId));
  return ofCompany.filter((project) => assigned.has(project._id));
}

/** Now, or at the moment of what he hands in: he may do so after he was moved, too. */
export function isOnSite(db: Reader, worker: Worker, projectId: string, at = Number.POSITIVE_INFINITY): boolean {
  return (
    projectsOf(db, worker).some(({ _id }) => _id === projectId) ||
    !!db.first(
      'formerAssignments',
      (one) => one.workerId === worker._id && one.projectId === projectId && at <= one.until,
    )
  );
}

export const leadsSite = (db: Reader, worker: Worker, projectId: string, at?: number) =>
  worker.role === 'sef_santier' && isOnSite(db, worker, projectId, at);

/** Whose attendance a worker may see: a manager the firm's, a site chief that of their sites' people, others their own. */
export function workersSeenBy(db: Reader, worker: Worker): Set<string> {
  const colleagues = db.all('workers', (one) => one.companyId === worker.companyId);
  if (worker.role === 'manager') return new Set(colleagues.map((one) => one._id));
  if (worker.role !== 'sef_santier') return new Set([worker._id]);
  const sites = new Set(projectsOf(db, worker).map((project) => project._id));
  const onSites = db.all('assignments', (one) => sites.has(one.projectId)).map((one) => one.workerId);
  return new Set([worker._id, ...onSites]);
}

/** Without what only the backend needs. */
export function asWorkerRecord({ attendanceMode: _, attendanceRules: __, _creationTime, ...worker }: Worker) {
  return worker;
}
