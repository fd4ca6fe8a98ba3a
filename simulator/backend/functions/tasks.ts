/*
 * Lets a worker read and carry out his own tasks, and lets a reviewer judge the reports that
 * follow. A photo takes three moves: a row and an upload address are made, the file is uploaded,
 * and the stored file is then tied to the row, whose id can go along when completion is submitted.
 * The review queue gives out a mutation token with each report, and the review call takes one
 * back. Calls that change something resolve the session first and leave the steps themselves to
 * the rules modules.
 */
import { v } from 'convex/values';
import { mutation, query, refusal } from '../define';
import { answerOnce } from '../rules/givenAnswers';
import { requireSession, signedInOrNull } from '../rules/sessions';
import { fieldContextOf } from '../rules/tasks/fieldContext';
import { photoKeysOf, reportsFor, reviewReport } from '../rules/tasks/review';
import { asTaskRecord, isClosed, mutationTokenOf, requireOwnTask } from '../rules/tasks/task';
import { takeWorkerStep } from '../rules/tasks/workerSteps';

const REPORTS_LISTED = 20;
const OF_TASK = { sessionToken: v.string(), taskId: v.string() };
/**
 * The literal turns away callers of another workflow version before run is entered; run itself
 * does not read it.
 */
const OF_PHOTO = { ...OF_TASK, workflowVersion: v.literal(2) };

export const getTasksByWorkerIdForSession = query({
  args: { sessionToken: v.string(), projectId: v.optional(v.string()) },
  run: (context, { sessionToken, projectId }) => {
    // A dead session leaves this undefined, which matches no task that has a worker, so the list
    // comes back empty and nothing is refused.
    const me = signedInOrNull(context, sessionToken)?.worker._id;
    return context.db
      .all('tasks', (task) => task.workerId === me && (!projectId || task.projectId === projectId))
      .map((task) => asTaskRecord(context.db, task));
  },
});

/** A worker id alone proves nothing. */
export const getTasksByWorkerId = query({
  args: { workerId: v.string(), projectId: v.optional(v.string()) },
  run: () => [],
});

export const getTaskFieldContextForSession = query({
  args: OF_TASK,
  run: (context, { sessionToken, taskId }) => {
    const { worker } = requireSession(context, sessionToken);
    const task = context.db.get('tasks', taskId);
    // A missing task and another worker's task both give null, so the caller cannot tell them
    // apart.
    return task?.workerId === worker._id ? fieldContextOf(context.db, task, context.now) : null;
  },
});

export const startTaskForSession = mutation({
  args: OF_TASK,
  run: (context, { sessionToken, taskId }) => {
    const { worker } = requireSession(context, sessionToken);
    takeWorkerStep({ ...context, worker }, { taskId, step: 'started' }, 'online');
    return null;
  },
});

export const completeTaskForSession = mutation({
  args: {
    ...OF_TASK,
    completionNotes: v.optional(v.string()),
    actualHours: v.optional(v.number()),
    workMinutes: v.optional(v.number()),
    completionEvidenceIds: v.optional(v.array(v.string())),
  },
  // The token is taken out by name so that the rest, passed on with the step, holds only the task
  // id, the hours and the minutes.
  run: (context, { sessionToken, completionNotes: note, completionEvidenceIds: evidenceIds = [], ...report }) => {
    const { worker } = requireSession(context, sessionToken);
    takeWorkerStep({ ...context, worker }, { ...report, step: 'completion_submitted', note, evidenceIds }, 'online');
    return null;
  },
});

export const generateCompletionEvidenceUploadUrlForSession = mutation({
  args: OF_PHOTO,
  run: (context, { sessionToken, taskId }) => {
    const workerId = requireSession(context, sessionToken).worker._id;
    // Ownership and closure are settled before the insert, so a refused call leaves no evidence
    // row behind.
    if (isClosed(requireOwnTask(context.db, workerId, taskId)))
      throw refusal('task_state_conflict', 'The task is closed');
    // The row comes first because its id goes into the purpose of the upload: evidence e7 gives
    // 'task:e7', which attaching compares. Until then the row has no storageId.
    const evidenceId = context.db.insert('taskEvidence', { taskId, workerId })._id;
    return { evidenceId, uploadUrl: context.storage.uploadUrl({ workerId, purpose: `task:${evidenceId}` }) };
  },
});

export const attachCompletionEvidenceForSession = mutation({
  args: { ...OF_PHOTO, evidenceId: v.string(), storageId: v.string() },
  run: (context, { sessionToken, taskId, evidenceId, storageId }) => {
    const { db } = context;
    const workerId = requireSession(context, sessionToken).worker._id;
    const [evidence, file] = [db.get('taskEvidence', evidenceId), db.get('storedFiles', storageId)];
    const isOwn = evidence?.taskId === taskId && evidence.workerId === workerId;
    // The purpose ties the file to this one evidence row, so a photo uploaded for another row
    // fails. A missing file fails there too, before its contentType is read.
    if (!isOwn || file?.purpose !== `task:${evidenceId}` || !file.contentType.startsWith('image/')) {
      throw refusal('task_evidence_invalid', 'That is no photo of this task');
    }
    db.patch('taskEvidence', evidenceId, { storageId });
    return null;
  },
});

export const listSiteReviewQueueForSession = query({
  args: { sessionToken: v.string() },
  run: (context, { sessionToken }) => {
    const { db, storage } = context;
    const reports = reportsFor(db, requireSession(context, sessionToken).worker);
    // Cut before mapping, so names and photos are looked up for 20 reports at most; with 23
    // waiting, 20 rows go out as 'partial'.
    const rows = reports.slice(0, REPORTS_LISTED).map((task) => ({
      taskId: task._id,
      title: task.title,
      siteName: db.get('projects', task.projectId)?.name,
      doerName: db.get('workers', task.workerId)?.name,
      submittedAt: task.report?.submittedAt,
      note: task.report?.note,
      photoUrls: photoKeysOf(db, task).map(storage.fileUrl),
      requiresPhoto: task.requiresPhoto === true,
      mutationToken: mutationTokenOf(task),
    }));
    return { rows, coverage: reports.length > rows.length ? 'partial' : 'complete' };
  },
});

export const reviewTaskCompletionForSession = mutation({
  args: {
    ...OF_TASK,
    decision: v.union(v.literal('approved'), v.literal('rework_requested')),
    reviewNote: v.string(),
    expectedTaskMutationToken: v.string(),
    intentId: v.string(),
    idempotencyKey: v.string(),
  },
  run: (context, args) => {
    const { worker } = requireSession(context, args.sessionToken);
    // The session is resolved outside answerOnce, so a repeat needs a valid one too. The worker is
    // part of what identifies the answer, which keeps equal keys of two workers apart.
    return answerOnce(
      context.db,
      { functionName: 'reviewTaskCompletion', key: args.idempotencyKey, workerId: worker._id },
      () => {
        reviewReport(context, worker, args);
        return null;
      },
    );
  },
});
