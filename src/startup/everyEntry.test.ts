/*
 * Follows one worker through four rounds of writing and sending, and checks that each entry
 * reaches the office with the day, site and task of its writing. The whole story runs once, before
 * the tests: the scenario plays the phone from one folder, while this side moves the worker
 * between sites and makes the office refuse. It leaves its days, tasks and refusals in shared
 * variables, which the tests only read, once for each kind. The rounds depend on their order,
 * since later ones correct what an earlier one had refused.
 */
import { DEMONSTRATION } from '@simulator/backend';
import { changeTask } from '@simulator/backend/rules/tasks/task';
import { phoneProcesses } from '@simulator/testing/phoneProcess';
import { clock } from '#platform/clock';
import { REPORT_EVENT } from '@/database/mobileAgentV1/states';
import { newTemporaryPhoneFolder } from '@/platform/node/phoneFolder';
import { KINDS } from '@/services/refusals/kinds';
import { withBackend } from '@/store/testing';
import { toRomaniaDateKey } from '@/utils/romaniaDay';

const { workers, sites } = DEMONSTRATION;
const { aviatiei, titan } = sites;
const workerId = workers.ion;
const backend = withBackend();
const office = () => backend().controls;
const scenario = phoneProcesses<typeof import('./everyEntry.scenario')>(require.resolve('./everyEntry.scenario'));

/** What comes back from the office has a form: each of these is played. */
const kinds = Object.keys(KINDS).filter((kind) => KINDS[kind]!.reopen);
/**
 * These take over the task of the place where they are typed. Apart from the task report, whose
 * subject is a task, the other kinds must arrive without one.
 */
const WITH_TASK = ['issue_report', 'material_request', 'material_consumption', 'equipment_usage'];
/** They say their days themselves, and are about no site. */
const SUBMISSIONS = ['dispute', 'leave_request'];

function moveTo(projectId: string): void {
  for (const { _id, projectId: site } of office().listShifts({ workerId })) {
    if (site === projectId) continue;
    // One withdrawal may take only the hours and leave the shift listed without them. The shift is
    // therefore looked up again on each turn, and withdrawn a second time if it is still there.
    for (const _ of ['its hours', 'the site']) {
      if (
        office()
          .listShifts({ workerId })
          .some((shift) => shift._id === _id)
      ) {
        office().withdrawShift({ shiftId: _id });
      }
    }
  }
  const hours = { weekdays: [1, 2, 3, 4, 5], startTime: '07:00', endTime: '16:00' };
  office().publishShift({ workerId, projectId, ...hours });
}

/** The office no longer knows where he was before. */
const forgetFormerSites = () =>
  backend().change((db) => {
    for (const { _id } of db.all('formerAssignments')) db.remove('formerAssignments', _id);
  });

/**
 * The task is set to in progress directly in the office's database, so the phone has no part in
 * starting it.
 */
function beginTask(projectId: string): string {
  const taskId = office().createTask({ workerId, projectId, title: 'Zid' });
  backend().change((db) =>
    changeTask({ db, now: clock.now() }, db.get('tasks', taskId)!, {
      status: 'in_progress',
      workerState: 'in_progress',
    }),
  );
  return taskId;
}

/** What the office has of a kind, oldest first. */
function atOffice(kind: string) {
  const day = toRomaniaDateKey;
  // The office lists disputes and leave newest first, hence the reversal in both.
  if (kind === 'dispute')
    return office()
      .listDisputes({ workerId })
      .map(({ date }) => ({ day: day(date) }))
      .reverse();
  if (kind === 'leave_request') {
    return office()
      .listLeave({ workerId })
      .map(({ startDate }) => ({ day: day(startDate) }))
      .reverse();
  }
  return office()
    .readAgent({ workerId })
    .fieldActions.filter(({ action, status }) => {
      // Refused actions stay out. A task report is found by its event type, as its action type is
      // the broader 'task_event'.
      return status === 'accepted' && [action.actionType, action.payload.eventType].includes(kind);
    })
    .map(({ action: { occurredAt, subject, payload } }) => {
      // A report has its task as the subject; the other kinds name theirs in the payload, under
      // one of two names, or not at all.
      const task = kind === REPORT_EVENT ? subject.subjectId : (payload.taskId ?? payload.relatedTaskId);
      return { day: day(occurredAt), site: subject.projectId, task };
    });
}

const days: Record<'evening' | 'monday' | 'today', string> = { evening: '', monday: '', today: '' };
const tasks = { ...days };
/**
 * What the office had before the worker wrote anything. The tests expect it ahead of the new
 * entries.
 */
const before: Record<string, unknown[]> = {};
/**
 * One list of names for each sending, in the order of the rounds.
 */
const refusals: string[][] = [];

beforeAll(async () => {
  moveTo(aviatiei);
  Object.assign(tasks, { evening: beginTask(aviatiei), monday: beginTask(aviatiei) });
  for (const kind of kinds) before[kind] = atOffice(kind);
  const folder = newTemporaryPhoneFolder();
  await scenario.run(folder, 'signIn', office().createSignInLink({ workerId }));

  // Begun in the evening, and sent in the morning from another site.
  const evening = {
    words: 'Turnat seara',
    reported: tasks.evening,
    here: { projectId: aviatiei, taskId: tasks.evening },
  };
  days.evening = await scenario.run(folder, 'write', evening, 1);
  // Moved between writing and sending: the entries still have to arrive for Aviatiei.
  moveTo(titan);
  refusals.push(await scenario.run(folder, 'send', evening));

  // Without a trace of his time at Aviatiei, the office refuses Monday's entries for that site.
  // Disputes and leave name no site, so the faults below refuse them instead.
  forgetFormerSites();
  const monday = { words: 'Turnat luni', reported: tasks.monday, here: { projectId: aviatiei, taskId: tasks.monday } };
  for (const target of ['disputes:createDisputeForSession', 'absences:createForWorkerSession']) {
    const fault = { do: 'fail', data: { code: 'month_locked' } } as const;
    // The quotes belong to the text that is looked for. "Turnat luni" matches, while the later
    // "Turnat luni, la scara B" has a comma where the closing quote would be, and passes.
    office().addFault({ target, fault, mentioning: JSON.stringify(monday.words) });
  }
  days.monday = await scenario.run(folder, 'write', monday, 2);
  refusals.push(await scenario.run(folder, 'send', monday));

  // Opened, emptied and left: what is written next is another entry.
  await scenario.run(folder, 'reopen');
  // Marked as a correction so that the dispute emptied is the reopened one, which lies under its
  // own id.
  await scenario.run(folder, 'write', { words: '', reported: tasks.monday, isCorrection: true });
  tasks.today = beginTask(titan);
  const today = { words: 'Turnat la Titan', reported: tasks.today, here: { projectId: titan, taskId: null } };
  days.today = await scenario.run(folder, 'write', today);
  // Today's entries pass, but Monday's are still listed as refused, so each kind counts one here
  // as well.
  refusals.push(await scenario.run(folder, 'send', today));

  // Corrected two days later.
  await scenario.run(folder, 'reopen');
  // Typed today and at Titan, yet expected for Monday, at Aviatiei and of Monday's task: a
  // correction changes the words and keeps the rest.
  const corrected = { ...monday, words: 'Turnat luni, la scara B', here: today.here, isCorrection: true };
  await scenario.run(folder, 'write', corrected);
  // He has a shift at Aviatiei again, so the office now accepts what it refused for that site.
  moveTo(aviatiei);
  refusals.push(await scenario.run(folder, 'send', corrected));
});

test.each(kinds)('the office has each %s for the day, the site and the task that its worker meant, once', (kind) => {
  const ofTask = (task: string) => (kind === REPORT_EVENT || WITH_TASK.includes(kind) ? task : undefined);
  // In the order of arrival: Monday is the earliest day but comes last, as it was accepted only
  // once corrected.
  const entries = [
    { day: days.evening, site: aviatiei, task: ofTask(tasks.evening) },
    { day: days.today, site: titan, task: kind === REPORT_EVENT ? tasks.today : undefined },
    { day: days.monday, site: aviatiei, task: ofTask(tasks.monday) },
  ];
  const meant = SUBMISSIONS.includes(kind) ? entries.map(({ day }) => ({ day })) : entries;
  expect(atOffice(kind)).toEqual([...before[kind]!, ...meant]);
  const { name } = KINDS[kind]!;
  // For each kind: nothing refused in the evening's round, Monday's entry in the next two, and
  // nothing after its correction.
  expect(refusals.map((refused) => refused.filter((one) => one === name).length)).toEqual([0, 1, 1, 0]);
});
