/*
 * Records problems on a site, decides who may see them and keeps the tasks they block in step.
 * reportIssue and changeIssue store the issue first, then update affected tasks, and finally
 * publish it to its readers. requireOpenIssue is the check for a worker who wants to act on an
 * issue, and readersOf serves both that check and the publishing, so access and visibility follow
 * one rule.
 */
import { refusal } from '../define';
import type { Tables } from '../schema';
import type { Document, Reader } from '../store';
import { isOnSite } from './access';
import { publishSubject } from './agent/subjects';
import { peopleOfSite } from './siteSubjects';
import { type Changing, changeTask, isClosed, mutationTokenOf } from './tasks/task';

declare module '../schema' {
  interface Tables {
    /** A problem on a site; the worker is who reported it. */
    issues: OfWorker & {
      projectId: string;
      title: string;
      description: string;
      category: string;
      severity: string;
      location?: string;
      blocksWork?: boolean;
      relatedTaskId?: string;
      reportNumber: string;
      status: 'reported' | 'acknowledged' | 'resolved' | 'closed';
      revision: number;
      /** Who is to resolve it. */
      ownerId?: string;
      resolutionNotes?: string;
      resolutionEvidenceIds?: string[];
    };
    issuePhotos: {
      issueId: string;
      workerId: string;
      mimeType: string;
      byteSize: number;
      storageId?: string;
      isAttached: boolean;
    };
  }
}

export type Issue = Document<'issues'>;

export const isSettled = ({ status }: Issue) => status === 'resolved' || status === 'closed';

/** Who reported it, who is to resolve it, and the chiefs of its site. */
export function readersOf(db: Reader, { workerId, ownerId, projectId }: Issue): string[] {
  const chiefs = peopleOfSite(db, projectId).filter((id) => db.get('workers', id)?.role === 'sef_santier');
  // The set matters because one person can have several parts, such as a chief who reported the
  // problem himself.
  return [...new Set([workerId, ...(ownerId ? [ownerId] : []), ...chiefs])];
}

export function requireOpenIssue(db: Reader, worker: Document<'workers'>, issueId: string, token?: string): Issue {
  const issue = db.get('issues', issueId);
  // An unknown issue, one the worker may not read and one on a site where he is not present by
  // isOnSite all get the same refusal.
  if (!issue || !readersOf(db, issue).includes(worker._id) || !isOnSite(db, worker, issue.projectId)) {
    throw refusal('issue_not_found', 'The worker has no such problem');
  }
  // Without a token this check is skipped. It comes before the test for settled issues, so an
  // outdated token is answered as a mismatch even if the issue has been settled meanwhile.
  if (token !== undefined && token !== mutationTokenOf(issue))
    throw refusal('issue_mutation_token_mismatch', 'The problem has changed');
  if (isSettled(issue)) throw refusal('issue_settled', 'The problem is no longer open');
  return issue;
}

function publishIssue({ db, now }: Changing, issue: Issue): Issue {
  const { title, description, category, severity, location, blocksWork, reportNumber, status, resolutionNotes } = issue;
  const told = { title, description, category, severity, location, blocksWork, reportNumber, status, resolutionNotes };
  const payload = {
    ...told,
    ownerLabel: db.get('workers', issue.ownerId)?.name,
    mutationToken: mutationTokenOf(issue),
  };
  // Readers get the same payload except for ownedByYou, which is false for everyone while no owner
  // is set.
  const payloads = readersOf(db, issue).map((id) => [id, { ...payload, ownedByYou: id === issue.ownerId }]);
  publishSubject(
    db,
    { subjectType: 'issue', subjectId: issue._id, projectId: issue.projectId },
    Object.fromEntries(payloads),
    now,
  );
  return issue;
}

/** One that stops the work on a task blocks that task until it is settled. */
export function reportIssue(
  context: Changing,
  report: Omit<Tables['issues'], 'reportNumber' | 'status' | 'revision'>,
): Issue {
  const { db } = context;
  // Counts the issues of all sites: with 41 stored, the next is PRB-0042. Past 9999 the number
  // just grows longer, as padStart never cuts.
  const reportNumber = `PRB-${String(db.all('issues').length + 1).padStart(4, '0')}`;
  const issue = db.insert('issues', { ...report, reportNumber, status: 'reported', revision: 1 });
  const task = db.get('tasks', issue.relatedTaskId);
  // A task that is closed or already submitted keeps its state, although the issue still says that
  // it blocks work.
  if (issue.blocksWork && task && !isClosed(task) && task.completionState !== 'submitted') {
    const cause = { blockReason: issue.title, blockedByIssueId: issue._id, blockedByIssueSettled: false };
    changeTask(context, task, { status: 'blocked', ...cause });
  }
  return publishIssue(context, issue);
}

export function changeIssue(context: Changing, { _id, revision }: Issue, changes: Partial<Tables['issues']>): Issue {
  // Counts on from the issue passed in, so that has to be the current one; an outdated copy would
  // repeat a revision.
  const issue = context.db.patch('issues', _id, { ...changes, revision: revision + 1 });
  for (const task of context.db.all('tasks', (one) => one.blockedByIssueId === _id)) {
    // Only tasks whose flag differs are touched, so editing a title does not change them. The flag
    // follows both ways: resolving sets it to true, and reopening sets it back to false. No task
    // status is passed along.
    if (task.blockedByIssueSettled !== isSettled(issue))
      changeTask(context, task, { blockedByIssueSettled: isSettled(issue) });
  }
  return publishIssue(context, issue);
}
