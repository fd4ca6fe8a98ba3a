/*
 * Lets the office create, block, release and cancel tasks, change their steps, and assign or close
 * problems. Changes to an existing task go through `decide` and those to a problem through
 * `decideIssue`: both refuse what is closed, make the change in one transaction and wake phones
 * after it. `createTask` has no row to load, so it checks the worker and the site itself. The
 * lists join each row with its photos and with its history or names.
 */
import { isOnSite } from '../rules/access';
import { changeIssue, readersOf } from '../rules/issues';
import { photoKeysOf } from '../rules/tasks/review';
import {
  type Changing,
  changeTask,
  checklistOf,
  createTask,
  isClosed,
  type NewTask,
  NOT_BLOCKED,
  type Task,
} from '../rules/tasks/task';
import type { Tables } from '../schema';
import type { Reader } from '../store';
import { wakePhoneOf } from './mobileAgent';
import type { ControlParts } from './parts';

/** One that ends in "!" is required. */
type StepLines = readonly string[];

const STEPS_NAME = 'Lista de verificare';

/**
 * The line ' Check ladder ! ' becomes the text 'Check ladder', required. Trimming comes first, so
 * that a space after the mark does not hide it, and blank lines are dropped.
 */
function checklistFrom(lines: StepLines, version: number) {
  const steps = lines
    .map((line) => line.trim())
    .filter(Boolean)
    .map((line) => ({ text: line.replace(/\s*!$/, ''), required: line.endsWith('!') }));
  // Without steps there is no checklist at all, rather than an empty one.
  return steps.length > 0 ? checklistOf(STEPS_NAME, steps, version) : undefined;
}

/**
 * An unknown worker and one from elsewhere get the same error. The worker is returned because
 * `createTask` needs the company.
 */
function workerOnSite(db: Reader, workerId: string, projectId: string) {
  const worker = db.get('workers', workerId);
  if (!worker || !isOnSite(db, worker, projectId)) throw new Error('That worker is not assigned to the site');
  return worker;
}

/** The office's side of tasks and problems. */
export function taskControls(parts: ControlParts) {
  const { store, storage, now } = parts;
  const change = <T>(run: (context: Changing) => T) => store.transact((db) => run({ db, now: now() }));

  // `changesOf` is given the task as it stands, so that new values can depend on its revision or
  // on how far the worker is. The step is written to the history in the same transaction as the
  // change.
  function decide(taskId: string, step: string, changesOf: (task: Task) => Partial<Tables['tasks']>): void {
    const { workerId } = change((context) => {
      const task = context.db.get('tasks', taskId);
      if (!task || isClosed(task)) throw new Error('There is no such open task');
      context.db.insert('taskHistory', { taskId, step });
      return changeTask(context, task, changesOf(task));
    });
    wakePhoneOf(parts, workerId);
  }

  // Unlike a task, a problem may concern several workers, and each of its readers is woken.
  function decideIssue(issueId: string, changes: Partial<Tables['issues']>): void {
    const readers = change((context) => {
      const issue = context.db.get('issues', issueId);
      if (!issue || issue.status === 'closed') throw new Error('There is no such open problem');
      // Checked only when the change names an owner: closing a problem names none, so it needs no
      // worker on the site.
      if (changes.ownerId) workerOnSite(context.db, changes.ownerId, issue.projectId);
      // `readersOf` is given the problem as changed, so who is woken follows from the new state
      // and not from the old.
      return readersOf(context.db, changeIssue(context, issue, changes));
    });
    for (const workerId of readers) wakePhoneOf(parts, workerId);
  }

  return {
    /** Newest first. */
    listTasks: ({ workerId }: { workerId: string }) =>
      store
        .read((db) =>
          db
            .all('tasks', (task) => task.workerId === workerId)
            .map((task) => ({
              ...task,
              history: db.all('taskHistory', ({ taskId }) => taskId === task._id).map(({ step }) => step),
              photoUrls: photoKeysOf(db, task).map(storage.fileUrl),
            })),
        )
        .value.reverse(),
    /** Answers its id. */
    createTask({ steps = [], ...task }: Omit<NewTask, 'companyId' | 'checklist'> & { steps?: StepLines }): string {
      // The title and the worker's place on the site are checked before the task exists. The
      // company comes from the worker, so callers do not give it, and the first checklist has
      // version 1.
      const { _id } = change((context) => {
        if (!task.title.trim()) throw new Error('Give the task a title');
        const { companyId } = workerOnSite(context.db, task.workerId, task.projectId);
        return createTask(context, { ...task, companyId, checklist: checklistFrom(steps, 1) });
      });
      // Reached only when the task was created, so a refused one wakes nobody.
      wakePhoneOf(parts, task.workerId);
      return _id;
    },
    /** The ticks begin anew. */
    setTaskSteps: ({ taskId, steps }: { taskId: string; steps: StepLines }) =>
      decide(taskId, 'steps_changed', ({ revision }) => ({ checklist: checklistFrom(steps, revision + 1) })),
    blockTask: ({ taskId, reason }: { taskId: string; reason: string }) =>
      decide(taskId, 'blocked_by_office', () => ({ status: 'blocked', blockReason: reason.trim() || undefined })),
    // The status follows the worker's progress. 'accepted', or no state at all, goes back to
    // 'pending'. 'completion_submitted' is kept and the status becomes 'in_progress'. Any other
    // state has both set to 'in_progress', so that no earlier state outlives the block.
    releaseTask: ({ taskId }: { taskId: string }) =>
      decide(taskId, 'released', ({ workerState = 'accepted' }) => ({
        ...NOT_BLOCKED,
        status: workerState === 'accepted' ? 'pending' : 'in_progress',
        ...(workerState !== 'accepted' && workerState !== 'completion_submitted' && { workerState: 'in_progress' }),
      })),
    cancelTask: ({ taskId }: { taskId: string }) => decide(taskId, 'cancelled', () => ({ status: 'cancelled' })),

    /** Newest first. */
    listIssues: () =>
      store
        .read((db) =>
          db.all('issues').map((issue) => ({
            ...issue,
            reporterName: db.get('workers', issue.workerId)?.name,
            ownerName: db.get('workers', issue.ownerId)?.name,
            photoUrls: db
              .all('issuePhotos', ({ issueId, isAttached }) => issueId === issue._id && isAttached)
              .map(({ storageId }) => storage.fileUrl(storageId!)),
          })),
        )
        .value.reverse(),
    /** One that was resolved is open again. */
    assignIssue: ({ issueId, workerId }: { issueId: string; workerId: string }) =>
      decideIssue(issueId, { ownerId: workerId, status: 'acknowledged' }),
    // Final here: `decideIssue` refuses a closed problem, so it can be neither assigned nor closed
    // again.
    closeIssue: ({ issueId }: { issueId: string }) => decideIssue(issueId, { status: 'closed' }),
  };
}
