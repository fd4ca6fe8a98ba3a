import type { Document, Reader, Writer } from '../../store';
import { changesAfter, cursorAfter, nextSequence } from './cursors';

export const SUBJECT_TYPES = ['task', 'issue', 'material_request', 'equipment', 'document', 'site'] as const;

/** Something at work that a worker can act on or write about. */
export interface Subject {
  subjectType: (typeof SUBJECT_TYPES)[number];
  subjectId: string;
  projectId?: string | null;
}

type SubjectName = { subjectType: string; subjectId: string };

declare module '../../schema' {
  interface Tables {
    /** What one worker's phone is told of a subject. */
    agentSubjects: OfWorker &
      Required<Subject> & {
        revision: number;
        payload: Record<string, unknown>;
        deletedAt: number | null;
        /** Its place among the changes that phones pull. */
        sequence: number;
      };
  }
}

const copiesOf = (db: Reader, { subjectType, subjectId }: SubjectName) =>
  db.all('agentSubjects', (one) => one.subjectType === subjectType && one.subjectId === subjectId);

/** Null when the worker does not have it, or no longer. */
export function findSubject(db: Reader, workerId: string, subject: SubjectName): Document<'agentSubjects'> | null {
  return copiesOf(db, subject).find((one) => one.workerId === workerId && one.deletedAt === null) ?? null;
}

/**
 * Says how the subject now stands, and for whom: a payload for each worker's id. Whoever had it and is not named loses
 * it. Every call raises the revision, by which a phone knows that its own change has been applied.
 */
export function publishSubject(
  db: Writer,
  subject: Subject,
  payloads: Record<string, Record<string, unknown>>,
  now: number,
): void {
  const { subjectType, subjectId, projectId = null } = subject;
  const copies = copiesOf(db, subject);
  const revision = Math.max(0, ...copies.map((one) => one.revision)) + 1;
  const change = () => ({ revision, sequence: nextSequence(db.all('agentSubjects')) });
  for (const { _id, workerId, deletedAt } of copies) {
    if (!payloads[workerId] && !deletedAt) db.patch('agentSubjects', _id, { ...change(), payload: {}, deletedAt: now });
  }
  for (const [workerId, payload] of Object.entries(payloads)) {
    const { companyId } = db.get('workers', workerId)!;
    const fields = { companyId, workerId, subjectType, subjectId, projectId, payload, deletedAt: null, ...change() };
    const known = copies.find((one) => one.workerId === workerId);
    if (known) db.patch('agentSubjects', known._id, fields);
    else db.insert('agentSubjects', fields);
  }
}

/** Also a first pull brings the deleted ones: the phone keeps its subjects from one sign-in to the next. */
export function pullSubjects(
  db: Reader,
  pull: { workerId: string; cursor?: string; limit: number; isEnabled: boolean },
) {
  const own = db.all('agentSubjects', (one) => pull.isEnabled && one.workerId === pull.workerId);
  const { page, hasMore } = changesAfter(own, pull.cursor, pull.limit);
  return {
    protocolVersion: 1,
    snapshots: page.map(({ subjectType, subjectId, projectId, revision, payload, deletedAt }) => ({
      subject: { subjectType, subjectId, projectId },
      serverRevision: revision,
      payload,
      deletedAt,
    })),
    hasMore,
    nextCursor: cursorAfter(page, pull.cursor),
  };
}
