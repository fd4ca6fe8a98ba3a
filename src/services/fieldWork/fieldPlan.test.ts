/*
 * Checks how subjects are grouped and ordered in the plan, and the line shown under a task. All
 * days are counted from a fixed 10 June 2026, since month 5 is June.
 */
import { fieldTaskMeta, planFieldRows } from './fieldPlan';
import type { ShownSubject } from './fieldSubjects';

const day = (date: number) => new Date(2026, 5, date, 10).getTime();
const NOW = day(10);
const task = (subjectId: string, payload: object): ShownSubject => ({
  subject: { subjectType: 'task', subjectId },
  payload: { status: 'assigned', ...payload },
});

// The week ends before the seventh day: 16 June is in it, 17 June falls to the rest. "begun" is
// due on the 30th but belongs to today by its status. The unreadable priority of "plain" ranks as
// medium, so it precedes "low" on the same day.
test('the plan puts each task on its day, the earlier and the more urgent first, whatever stands between them', () => {
  const plan = planFieldRows(
    [
      task('no day', {}),
      { subject: { subjectType: 'issue', subjectId: 'issue' }, payload: {} },
      task('in seven days', { dueDate: day(17) }),
      task('in six days', { dueDate: day(16), plannedStartDay: day(1) }),
      task('begun', { status: 'in_progress', dueDate: day(30) }),
      task('low', { dueDate: day(10), priority: 'low' }),
      task('plain', { dueDate: day(10), priority: {} }),
      task('overdue', { dueDate: day(9), priority: 'low' }),
      task('reported', { completionState: 'submitted', dueDate: day(9) }),
      task('sent back', { completionState: 'rework_requested', dueDate: 'soon' }),
    ],
    NOW,
  );
  expect(plan.map(({ key, rows }) => [key, ...rows.map(({ subject }) => subject.subjectId)])).toEqual([
    ['rework', 'sent back'],
    ['today', 'overdue', 'plain', 'low', 'begun'],
    ['week', 'in six days'],
    ['submitted', 'reported'],
    ['rest', 'in seven days', 'no day', 'issue'],
  ]);
});

// The last row has nothing to say: 1e20 is beyond what a Date can hold, and "medium" has no word.
test.each([
  [{ projectName: ' Casa ', dueDate: day(11) }, 'Casa · mâine'],
  [{ dueDate: day(20), priority: 'high' }, '20 iun. · mare'],
  [{ priority: 'medium', dueDate: 1e20 }, null],
])('the line under a task of %p', (payload, line) => {
  const words = { today: 'azi', tomorrow: 'mâine', urgent: 'urgentă', high: 'mare' };
  expect(fieldTaskMeta(task('t', payload), 'ro-RO', NOW, words)).toBe(line);
});
