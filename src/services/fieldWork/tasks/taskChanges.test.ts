/*
 * Runs changes of tasks between the phone's bridge and a simulated backend: starts, reports,
 * ticked steps, a chief's decisions and stops of the work, with the network cut or answers dropped
 * on the way. Before each test ion signs in, and each test creates its own tasks at the office and
 * wakes the phone so that it knows them. A change then goes straight to the office or waits on the
 * phone until the sync has carried it over. The checks read both sides: the office's history of
 * the task, and what the phone holds or tells the worker.
 */
import '@/services/offlineSync/testing/backendAddress';
import { DEMONSTRATION } from '@simulator/backend';
import { startSession } from '@simulator/backend/rules/sessions';
import { changeTask } from '@simulator/backend/rules/tasks/task';
import { phone } from '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { clock } from '#platform/clock';
import { wasUnheard } from '@/services/foundation/callFailure';
import { convex } from '@/services/foundation/convex';
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { refusalReason } from '@/services/foundation/refusalReason';
import * as bridge from '@/services/mobileAgent/bridge';
import { withSyncEngine } from '@/services/offlineSync/testing';
import { describeEntry, listStoppedEntries, reopenRefused } from '@/services/refusals';
import { useAuthStore } from '@/store/authStore';
import { type CapturedSession, captureSession } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';
import { type OfficePayload, officeTime } from '@/utils/time';
import { readSiteReviewQueue, reviewTask } from './reviewQueue';
import { readSiteShifts } from './siteShifts';
import { reportTask, startTask } from './taskChanges';
import { readTaskStepsSnapshot, stepsPayload } from './taskSteps';

const { ion, vasile, mihai } = DEMONSTRATION.workers;
const { aviatiei: projectId } = DEMONSTRATION.sites;
const owner = { companyId: DEMONSTRATION.company, workerId: ion };
const { backend, time } = withSyncEngine();
const office = () => backend().controls;
const FIELD_ACTIONS = 'mobileAgentControlPlane:ingestFieldActionsForSession';
const wake = bridge.handleMobileAgentRelease1Wake;
/**
 * Searches only the tasks of ion, so it finds nothing while a task belongs to somebody else.
 */
const atOffice = (taskId: string) =>
  office()
    .listTasks({ workerId: ion })
    .find(({ _id }) => _id === taskId)!;
/**
 * Opens a session directly in the backend's data, which gives another worker a token while ion
 * stays signed in on the phone.
 */
const tokenOf = (workerId: string) =>
  backend().change((db) => startSession(db, db.get('workers', workerId)!, null, clock.now()).token);
const sessionOf = (token: string) => ({ token: () => token }) as CapturedSession;
const snapshotOf = async (taskId: string) => (await bridge.getMobileAgentRelease1FieldSubject('task', taskId))!;

/**
 * Needs ion to be signed in already, since the session is captured here. The wake brings the new
 * task to the phone; snapshotOf relies on its being there.
 */
async function newTask(task: { requiresPhoto?: boolean; steps?: string[] } = {}) {
  const taskId = office().createTask({ workerId: ion, projectId, title: 'Zid', ...task });
  await wake();
  return { session: captureSession(), taskId };
}

/**
 * Takes the list and its revision from the phone's present snapshot, so ticks saved offline stay
 * tied to the list as it was then, even if the office changes it before they arrive.
 */
async function saveTicks(taskId: string, ids: string[]): Promise<void> {
  const { subject, payload, serverRevision } = await snapshotOf(taskId);
  await bridge.recordMobileAgentRelease1FieldAction({
    actionType: 'task_event',
    subject,
    payload: stepsPayload(readTaskStepsSnapshot(payload.taskSteps)!, ids, serverRevision) as OfficePayload,
    guardPendingTask: true,
  });
}

/**
 * Waits until the phone has no pending change for the task. Each try moves the clock on by a
 * minute, so tests that compare moments take theirs after this call.
 */
const settled = (taskId: string) =>
  until(async () => {
    time.passed += 60_000;
    await wake();
    expect((await bridge.listMobileAgentPendingTaskTransitions({ ...owner, taskIds: [taskId] })).rows).toEqual([]);
  });

/** What the worker reads of it, without its day. */
const told = async () =>
  (await listStoppedEntries()).map((entry) => {
    const { title, name } = describeEntry(entry, [], 'ro');
    // Only the first match is cut. That is the day, as in " · 12 mai"; the hours in " · 7 h 30"
    // have the same shape and stay because they come later.
    return `${title} · ${name}`.replace(/ · \d+ \p{L}+\.?/u, '');
  });

/** Answers why the backend refused it, or null. */
async function queue(taskId: string, payload: PlainRecord) {
  // Chosen here and not left to the bridge, so that the very same action can be found again at the
  // office.
  const operationId = bridge.createMobileFieldOperationId();
  const subject = { subjectType: 'task' as const, subjectId: taskId, projectId };
  // The payload is spread after this revision, so a test can pass an older taskBaseRevision of its
  // own.
  const taskBaseRevision = (await snapshotOf(taskId)).serverRevision;
  await bridge.recordMobileAgentRelease1FieldAction({
    operationId,
    actionType: 'task_event',
    subject,
    payload: { taskBaseRevision, ...payload },
  });
  const received = () =>
    office()
      .readAgent({ workerId: ion })
      .fieldActions.find(({ action }) => action.operationId === operationId);
  await until(() => expect(received()).toBeDefined());
  // Null means that the office took the action, which does not yet say that the task changed by
  // it.
  return received()!.reasonCode;
}

beforeEach(async () => {
  // A test may end with the network cut, and signing in needs it.
  phone.network.connect();
  await useAuthStore.getState().loginWithToken(office().createSignInLink({ workerId: ion }));
  await bridge.ensureMobileAgentRelease1Configured().publishCapabilities();
});

test('a start and a report that come by both roads count once, and free the task', async () => {
  const task = await newTask();
  // Both changes are made offline and tried twice: the first try is kept on the phone, the second
  // refused because the first still waits. The report can follow only once the start has settled.
  for (const change of [() => startTask(task), () => reportTask(task, { workMinutes: 450, note: 'Gata' })]) {
    phone.network.disconnect();
    await expect(change()).resolves.toEqual({ status: 'saved_local' });
    await expect(change()).rejects.toThrow('task_transition_pending');
    phone.network.connect();
    await settled(task.taskId);
  }
  // One entry for each change shows that nothing was counted twice.
  expect(atOffice(task.taskId)).toMatchObject({
    history: ['started', 'completion_submitted'],
    report: { workMinutes: 450 },
  });
  // A task whose report is in takes no second one, also with a working network.
  await expect(reportTask(task, { workMinutes: 60 })).rejects.toThrow('task_state_conflict');
});

test('a report that a weak network leaves without an answer is kept on the phone, and counts once', async () => {
  const task = await newTask();
  await startTask(task);
  await settled(task.taskId);
  // The network stays up and one answer to the direct call is dropped, so the phone cannot know
  // whether the report arrived and has to keep it.
  office().addFault({ target: 'tasks:completeTaskForSession', fault: { do: 'drop' }, times: 1 });
  await expect(reportTask(task, { workMinutes: 450 })).resolves.toEqual({ status: 'saved_local' });
  await settled(task.taskId);
  expect(atOffice(task.taskId)).toMatchObject({
    history: ['started', 'completion_submitted'],
    report: { workMinutes: 450 },
  });
});

test('what the worker has told of his tasks is known on the phone by the shift, whether the office has it or not', async () => {
  const [wall, roof, yard] = [await newTask(), await newTask(), await newTask()];
  for (const task of [wall, roof, yard]) {
    await startTask(task);
    await settled(task.taskId);
  }
  const now = officeTime.now();
  const yesterday = officeTime.told(now - 86_400_000);
  // Leaves out the task whose id is given. "door" is no task here, so with it the reports of all
  // three count.
  const reported = async (taskId: string, at: number) => (await readSiteShifts(taskId, projectId)).reported(at);
  // Other tests may have told of that day, too: midnight may have passed since.
  const [before, earlier] = [await reported('door', now), await reported('door', yesterday)];
  await expect(reportTask(wall, { workMinutes: 360 })).resolves.toEqual({ status: 'canonical' });
  phone.network.disconnect();
  await expect(reportTask(roof, { actualHours: 1 })).resolves.toEqual({ status: 'saved_local' });
  // The third argument dates this report to yesterday, so its 30 minutes must not show up in
  // today's sum.
  await expect(reportTask(yard, { workMinutes: 30 }, yesterday)).resolves.toEqual({ status: 'behind_steps' });
  // Wall told 360 minutes and roof 1 hour. Seen from wall only the 60 of roof are added; seen from
  // "door" it is 360 + 60 = 420.
  expect([await reported(wall.taskId, now), await reported('door', now)]).toEqual([before + 60, before + 420]);
  // Seen from yard its own 30 minutes are left out, so yesterday's sum is what it was before.
  expect([await reported(yard.taskId, yesterday), await reported('door', yesterday)]).toEqual([earlier, earlier + 30]);
});

test.each(['by its sheet', 'by its page'])(
  'a report (%s) whose task has gone to a colleague is told of, and the task is free when it comes back',
  async (road) => {
    const task = await newTask();
    const { taskId } = task;
    // Hands the task over in the backend's data; the phone learns of it only when it next syncs.
    const give = (workerId: string) =>
      backend().change((db) => changeTask({ db, now: clock.now() }, db.get('tasks', taskId)!, { workerId }));
    await startTask(task);
    await settled(taskId);
    // The report has to be waiting on the phone before the task changes hands, or it would simply
    // be accepted.
    phone.network.disconnect();
    const report = { workMinutes: 450, note: 'Gata' };
    if (road === 'by its sheet') await reportTask(task, report);
    else {
      // This road records the event directly, without reportTask and without a base revision.
      await bridge.recordMobileAgentRelease1FieldAction({
        actionType: 'task_event',
        subject: { subjectType: 'task', subjectId: taskId, projectId },
        payload: { eventType: 'completion_submitted', ...report },
      });
    }
    give(mihai);
    phone.network.connect();
    await until(async () => {
      await wake();
      // The 450 minutes are read out as 7 h 30, together with the note, so the worker sees which
      // report did not go through.
      expect(await told()).toEqual(['Raport de lucrare · 7 h 30 · Gata']);
    });

    give(ion);
    await settled(taskId);
    await expect(reportTask(task, { workMinutes: 450 })).resolves.toEqual({ status: 'canonical' });
    // The new report takes the place of the refused one, which is then no longer told.
    expect(await told()).toEqual([]);
  },
);

test('only a chief decides, on the task as it was listed, and a late copy of the report does not undo it', async () => {
  const task = await newTask();
  await startTask(task);
  await reportTask(task, { workMinutes: 450 });
  const chiefToken = tokenOf(vasile);
  const chief = sessionOf(chiefToken);
  // The row keeps the token from this moment and is used for all the decisions below, also after
  // the task has changed.
  const row = (await readSiteReviewQueue(chief)).rows.find(({ taskId }) => taskId === task.taskId)!;
  expect((await readSiteReviewQueue(sessionOf(tokenOf(mihai)))).rows).toEqual([]);
  // Turns each result into one word, so that a lost answer, a refusal and a success can be
  // compared in the same way.
  const outcome = (...decision: Parameters<typeof reviewTask>) =>
    reviewTask(...decision).then(
      () => 'applied',
      (error: unknown) => (wasUnheard(error) ? 'unheard' : refusalReason(error)),
    );
  // The worker who did the task is refused although he holds a valid row.
  expect(await outcome(task.session, row, 'approved', 'Bun')).toBe('access');
  // He presses again after the answer was lost.
  office().addFault({ target: 'tasks:reviewTaskCompletionForSession', fault: { do: 'drop' }, times: 1 });
  expect(await outcome(chief, row, 'rework_requested', 'Strâmb')).toBe('unheard');
  // The same decision with the same row succeeds on the second press; the history checked below
  // holds it once.
  expect(await outcome(chief, row, 'rework_requested', 'Strâmb')).toBe('applied');
  // The opposite decision still carries the old token, and the task has changed since the row was
  // read.
  expect(await outcome(chief, row, 'approved', 'Bun')).toBe('changed');

  // The late copy is taken without a reason for refusal, yet the history below gains no second
  // report and the request for rework stays last.
  expect(await queue(task.taskId, { eventType: 'completion_submitted', workMinutes: 450 })).toBeNull();
  expect(atOffice(task.taskId).history).toEqual(['started', 'completion_submitted', 'rework_requested']);

  // A task of the chief himself. It is started and completed through the backend client, because
  // the phone is signed in as ion.
  const own = {
    sessionToken: chiefToken,
    taskId: office().createTask({ workerId: vasile, projectId, title: 'Al lui' }),
  };
  await convex.mutation('tasks:startTaskForSession', own);
  await convex.mutation('tasks:completeTaskForSession', own);
  expect(await outcome(chief, { ...row, taskId: own.taskId }, 'approved', 'Bun')).toBe('own');
});

test.each(['without a network', 'while nothing answers'])(
  'ticks and the report that follows them %s arrive by themselves, in their order',
  async (network) => {
    const task = await newTask({ steps: ['Unu', 'Doi'] });
    const { taskId } = task;
    await startTask(task);
    await settled(taskId);
    const snapshot = await snapshotOf(taskId);
    // Either the phone has no network at all, or it has one and a single answer to the field
    // actions is dropped.
    if (network === 'without a network') phone.network.disconnect();
    else office().addFault({ target: FIELD_ACTIONS, fault: { do: 'drop' }, times: 1 });
    await saveTicks(taskId, ['step_2']);
    const report = { workMinutes: 450, note: 'Gata' };
    // The ticks are still on their way, so the report queues behind them, and a second one is
    // refused while it waits.
    await expect(reportTask(task, report)).resolves.toEqual({ status: 'behind_steps' });
    await expect(reportTask(task, report)).rejects.toThrow('task_transition_pending');
    // Or the task would count as free as soon as the ticks have arrived.
    expect((await bridge.listMobileAgentRelease1FieldActions()).at(-1)!.payload).toMatchObject({
      taskBaseRevision: snapshot.serverRevision + 1,
    });

    phone.network.connect();
    await settled(taskId);
    // The history shows the ticks before the report, and only the second step is checked, as
    // step_2 was the one saved.
    expect(atOffice(taskId)).toMatchObject({
      history: ['started', 'steps_submitted', 'completion_submitted'],
      checklist: { items: [{ checked: false }, { checked: true }] },
      report,
    });
    expect((await snapshotOf(taskId)).payload.completionState).toBe('submitted');
  },
);

test('a report behind ticks of a list that the office has changed comes back with all that it said, and the next one takes its place', async () => {
  const task = await newTask({ steps: ['Unu'] });
  const { taskId } = task;
  await startTask(task);
  await settled(taskId);
  phone.network.disconnect();
  // He had begun to write it when he saved his ticks.
  const begunAt = officeTime.now();
  // Puts the ticks a minute after the moment the report was begun. The report is sent with that
  // earlier moment and must still go behind them.
  time.passed += 60_000;
  await saveTicks(taskId, ['step_1']);
  const report = { workMinutes: 450, note: 'Gata' };
  await expect(reportTask(task, report, begunAt)).resolves.toEqual({ status: 'behind_steps' });
  // The waiting ticks belong to the list with one step, so the office no longer accepts them, and
  // the report behind them comes back as well.
  office().setTaskSteps({ taskId, steps: ['Unu', 'Centura legată'] });
  phone.network.connect();
  await until(async () => {
    await wake();
    expect(await told()).toEqual(['Raport de lucrare · 7 h 30 · Gata']);
  });
  expect(atOffice(taskId).history).not.toContain('completion_submitted');

  const [refused] = await listStoppedEntries();
  // Reopening puts the contents of the refused report back into the drafts of its task.
  expect(await reopenRefused(refused!.operationId)).toContain(taskId);
  const entered = async (form: string) => (await enteredDrafts.load({ ...owner, form, subject: taskId })).value;
  // The hours return as the text a worker would type: 450 minutes become "7:30".
  expect([await entered('task_note'), await entered('task_hours')]).toMatchObject(['Gata', { text: '7:30' }]);
  await expect(reportTask(task, report, begunAt)).resolves.toEqual({ status: 'canonical' });
  expect(atOffice(taskId)).toMatchObject({ history: expect.arrayContaining(['completion_submitted']), report });
  // Once the next report is accepted, the refused one is gone from what the worker is told.
  expect(await told()).toEqual([]);
});

test('ticks of an older list, a missing photo and wrong types are refused', async () => {
  const { taskId } = await newTask({ requiresPhoto: true, steps: ['Unu'] });
  const { binding } = (await snapshotOf(taskId)).payload.taskSteps as PlainRecord;
  const ticks = { eventType: 'steps_submitted_v1', binding, checkedItemIds: ['step_1'], stepsSnapshot: {} };
  // The task must be started first, so that the refusals below come from their own payloads.
  expect(await queue(taskId, { eventType: 'started' })).toBeNull();
  expect(await queue(taskId, ticks)).toBeNull();
  // The same ticks with the same binding pass once and are stale the second time, so further ticks
  // need the binding of a newer snapshot.
  expect(await queue(taskId, ticks)).toBe('task_steps_binding_stale');
  await until(async () => expect(await told()).toEqual(['Pași bifați']));
  // Three refusals with their own reasons: no photo where one is required, a reference to evidence
  // that the office does not accept, and minutes given as text instead of a number.
  expect(await queue(taskId, { eventType: 'completion_submitted' })).toBe('task_photo_required');
  expect(await queue(taskId, { eventType: 'completion_submitted', evidenceRefs: ['x'] })).toBe('task_evidence_invalid');
  expect(await queue(taskId, { eventType: 'completion_submitted', workMinutes: '7:30' })).toBe('task_event_invalid');
  // Nothing that was refused has left a trace in the history.
  expect(atOffice(taskId).history).toEqual(['started', 'steps_submitted']);
});

test('a problem that stops the work blocks its task until it is settled', async () => {
  const task = await newTask();
  // The problem is recorded on the site, and only relatedTaskId ties it to the task that it
  // blocks.
  await bridge.recordMobileAgentRelease1FieldAction({
    actionType: 'issue_report',
    subject: { subjectType: 'site', subjectId: projectId, projectId },
    payload: {
      title: 'Apă',
      description: 'Curge',
      category: 'other',
      severity: 'high',
      blocksWork: true,
      relatedTaskId: task.taskId,
    },
  });
  await until(() => expect(atOffice(task.taskId).status).toBe('blocked'));
  await expect(startTask(task)).rejects.toThrow('task_state_conflict');
  // The blocked task itself names the problem that holds it, and closing that problem makes the
  // start possible again.
  office().closeIssue({ issueId: atOffice(task.taskId).blockedByIssueId! });
  await expect(startTask(task)).resolves.toEqual({ status: 'canonical' });
});

test('a start does not lift a stop that the worker had not seen, by either road', async () => {
  const task = await newTask();
  const { taskId } = task;
  phone.network.disconnect();
  // The start is kept on the phone before the office blocks the task, so it rests on a state that
  // is out of date when it arrives.
  await startTask(task);
  office().blockTask({ taskId, reason: 'Schela nu e sigură' });
  phone.network.connect();
  await settled(taskId);
  // The late start is noted in the history but changes neither the status nor the reason.
  expect(atOffice(taskId)).toMatchObject({
    status: 'blocked',
    blockReason: 'Schela nu e sigură',
    history: ['blocked_by_office', 'started_too_late'],
  });

  const { serverRevision } = await snapshotOf(taskId);
  // One revision behind stands for a worker who has not seen the stop. The office takes the
  // action, and the task stays blocked.
  expect(await queue(taskId, { eventType: 'started', taskBaseRevision: serverRevision - 1 })).toBeNull();
  await settled(taskId);
  expect(atOffice(taskId).status).toBe('blocked');
  // Without a revision of its own the action carries the present one, so the worker has seen the
  // stop, and now the start lifts it.
  expect(await queue(taskId, { eventType: 'started' })).toBeNull();
  expect(atOffice(taskId).status).toBe('in_progress');
});
