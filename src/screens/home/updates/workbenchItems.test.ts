/*
 * Checks the plan of home's work through its public function: the action for a photo request, the
 * order and limits of tasks, and the dropping of finished shifts. One more test covers the preview
 * of the worker's own photo. Small builders fill in only the fields that the rules read and cast
 * the rest away, so a rule that reads another field needs it added there.
 */
import type { FieldSubjectSnapshot } from '@/database/mobileAgentV1';
import type { ConversationMessage } from '@/services/mobileAgent/conversationMessages';
import { romaniaWallTimeToInstant } from '@/utils/romaniaDay';
import { officePreview } from './updatesRules';
import { homeWorkbenchItems, type WorkbenchInput } from './workbenchItems';

const OWNER = { companyId: 'firma-1', workerId: 'bogdan' };
const NOW = romaniaWallTimeToInstant('2026-06-10', 12);
/**
 * Counted from noon, so a whole number of days lands in the middle of the wanted day, away from
 * the change of date.
 */
const inDays = (days: number) => NOW + days * 86_400_000;

/**
 * The input is spread last and overrides the defaults. No work is given by default, so shifts
 * appear only in the test that passes it.
 */
const planOf = (input: Partial<WorkbenchInput>) =>
  homeWorkbenchItems({ ...OWNER, subjects: [], messages: [], now: NOW, ...input });

const message = (fields: Partial<ConversationMessage>) =>
  ({ threadId: 't', createdAt: 0, ...fields }) as ConversationMessage;
/**
 * Its time is 0 and the photos start at 1, so each photo is later than the request it answers.
 */
const request = message({ direction: 'to_worker', intent: 'proof_request', messageId: 'm', body: 'Poză la cofraj' });
const photo = (syncState: ConversationMessage['syncState'], createdAt = 1, threadId = 't') =>
  message({ direction: 'from_worker', mediaKind: 'photo', replyToMessageId: 'm', syncState, createdAt, threadId });

// In turn: no reply; a photo in another thread, which does not count; a failed photo at 1 followed
// by a newer one at 2, which decides; a failed photo alone; and a photo that is done, which closes
// the request even though a later one failed.
test.each([
  [[], 'Trimite dovada'],
  [[photo('done', 1, 'another')], 'Trimite dovada'],
  [[photo('dead_letter'), photo('unconfirmed', 2)], 'Vezi trimiterea'],
  [[photo('dead_letter')], 'Verifică dovada'],
  [[photo('done'), photo('dead_letter', 2)], undefined],
])('a request for a photo, case %#', (replies, action) => {
  // A closed request gives no item at all, so the optional access yields undefined.
  expect(planOf({ messages: [request, ...replies] }).now[0]?.action).toBe(action);
});

test('the worker’s own photo is previewed as such', () => {
  // The state is 'loading' on purpose: a known message must be shown before any word on the state.
  expect(officePreview({ last: photo('done'), isBlocked: false, state: 'loading' })).toBe('Tu: Fotografie');
});

test('own open tasks come in the order of their urgency, three for now and two for tomorrow', () => {
  // The row fields come last, so a case can replace the owner or the deletion mark set above them.
  const task = (subjectId: string, status: string, payload: object, row: object = {}) =>
    ({
      ...OWNER,
      deletedAt: null,
      subject: { subjectType: 'task', subjectId },
      payload: { status, ...payload },
      ...row,
    }) as unknown as FieldSubjectSnapshot;
  // The tasks are given in nearly the reverse of the expected order, so a plan that kept the input
  // order would fail.
  const { now, tomorrow } = planOf({
    subjects: [
      task('foreign', 'in_progress', {}, { workerId: 'carmen' }),
      task('deleted', 'in_progress', {}, { deletedAt: 1 }),
      task('finished', 'completed', { dueDate: inDays(-9) }),
      task('undated', 'pending', {}),
      task('planned', 'pending', { plannedStartDay: romaniaWallTimeToInstant('2026-06-11') }),
      task('later', 'pending', { dueDate: inDays(3) }),
      task('blocked', 'blocked', { dueDate: inDays(1) }),
      task('overdue', 'pending', { dueDate: inDays(-1) }),
      task('rework', 'rework_requested', { dueDate: inDays(3) }),
      task('running', 'in_progress', { dueDate: inDays(9) }),
    ],
  });
  // 'undated' is open but comes fourth for now and is cut by the limit of three. 'later' and
  // 'rework' are both due in three days, yet only 'rework' stays, since its status puts it under
  // way. 'planned' has no due date and so follows 'blocked'.
  expect([...now, ...tomorrow].map(({ taskId, when }) => `${taskId} ${when}`)).toEqual([
    'running Acum',
    'rework Acum',
    'overdue De făcut',
    'blocked Mâine',
    'planned Mâine',
  ]);
});

// At 12 the shift that ends at 12:00 is already over. The one from 22:00 to 06:00 runs past
// midnight and must still be listed at 18, although its end is the smaller hour.
test.each([
  [7, ['07:30–12:00 De făcut', '13:00–16:30 De făcut', '22:00–06:00 De făcut']],
  [12, ['13:00–16:30 De făcut', '22:00–06:00 De făcut']],
  [18, ['22:00–06:00 De făcut']],
])('at %i o’clock nobody is sent to a shift that is over', (hour, expected) => {
  const dayKey = '2026-06-10';
  const shift = (startTime: string, endTime: string) => ({
    ...{ projectId: 'p', assignmentId: 'a', projectName: 'Bloc A' },
    ...{ startTime, endTime },
  });
  const shifts = [shift('07:30', '12:00'), shift('13:00', '16:30'), shift('22:00', '06:00')];
  const datedPlan = {
    ...{ version: 1, coverage: 'complete', fromDayKey: dayKey, throughDayKey: dayKey },
    days: [{ dayKey, status: 'scheduled', shifts }],
  };
  // The shifts show up only because the work is ready and the project has both the shifts' project
  // id and the owner's company.
  const work = { ready: true, projects: [{ _id: 'p', companyId: 'firma-1', name: 'Bloc A' }], schedule: { datedPlan } };
  const { now } = planOf({ work, now: romaniaWallTimeToInstant(dayKey, hour) });
  expect(now.map(({ detail, when }) => `${detail} ${when}`)).toEqual(expected);
});
