/*
 * Follows a form's draft through closing and opening again. Choices alone are kept as `tapped`,
 * and the form becomes an entry with a `value` and a `meant` site once its own test says that
 * something was written: a note for the inspection, hours for the usage form. Each `renderHook`
 * after an unmount stands for the worker coming back.
 */
import { act, renderHook, waitFor } from '@testing-library/react-native';
import { EMPTY_MACHINE_FORMS } from '@/services/fieldWork/machines/forms';
import { enteredDrafts, enterUnlessBegun } from '@/services/foundation/drafts/enteredDraft';
import { NOWHERE } from '@/services/foundation/drafts/meant';
import * as agent from '@/services/mobileAgent/bridge';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { officeTime } from '@/utils/time';
import { useEnteredForm } from './useEntered';

// Only the list of tasks is replaced. It is empty unless a test queues an answer.
jest.mock('@/services/mobileAgent/bridge', () => ({
  ...jest.requireActual('@/services/mobileAgent/bridge'),
  listMobileAgentRelease1FieldSubjects: jest.fn(async () => []),
}));

const scope = { ...BOGDAN, form: 'equipment_inspection', subject: 'excavator' };
const empty = EMPTY_MACHINE_FORMS.equipment_inspection;

const useInspection = () => useEnteredForm(scope.form, scope.subject, empty, ({ note }) => note !== '', 'bloc');

beforeEach(async () => {
  // The worker is signed in only after the store has finished loading.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
  // Empties the draft that an earlier test may have left under the same scope.
  await enteredDrafts.save(scope, {});
});

test('a verdict that was only chosen is chosen when its worker comes back, and gives way to a refused one', async () => {
  const first = renderHook(useInspection);
  await act(async () => first.result.current.edit({ verdict: 'defective' }));
  first.unmount();
  const { result, unmount } = renderHook(useInspection);
  await waitFor(() => expect(result.current.value).toEqual({ verdict: 'defective', note: '' }));
  // A verdict without a note is not yet an entry, so it is tied to no site.
  expect(result.current.meant).toBeUndefined();
  await act(async () => result.current.edit({ note: 'Furtun' }));
  expect(result.current).toMatchObject({
    value: { verdict: 'defective', note: 'Furtun' },
    meant: { projectId: 'bloc' },
  });
  // Without its note the entry is a mere choice again, which leaves room for the refused one to be
  // put in its place below.
  await act(async () => result.current.edit({ note: '' }));
  unmount();

  const refused = { verdict: 'functional', note: 'Șenile' };
  await enterUnlessBegun(scope, refused, { ...NOWHERE, at: officeTime.told(5), corrects: 'refused' });
  const corrected = renderHook(useInspection);
  await waitFor(() => expect(corrected.result.current.value).toEqual(refused));
});

test('hours are for no task that was over before they were written', async () => {
  const usage = EMPTY_MACHINE_FORMS.equipment_usage;
  const open = () =>
    renderHook(() => useEnteredForm('equipment_usage', 'excavator', usage, ({ hours }) => hours !== '', 'bloc'));
  const subject = { subjectType: 'task', subjectId: 'zid', projectId: 'bloc' };
  const task = { subject, payload: { title: 'Zid', status: 'assigned' } } as never;
  // Answers one call only: the first opening finds the task, the second gets the empty list.
  jest.mocked(agent.listMobileAgentRelease1FieldSubjects).mockResolvedValueOnce([task]);
  const first = open();
  await act(async () => first.result.current.edit({ taskId: 'zid' }));
  expect(first.result.current.value.taskId).toBe('zid');
  first.unmount();
  const { result } = open();
  // Lets the empty list arrive first. The task then counts as over, the form shows `taskId` null,
  // and the edit below saves that null together with the hours.
  await act(async () => void (await new Promise(setImmediate)));
  await act(async () => result.current.edit({ hours: '8' }));
  expect(result.current.value).toMatchObject({ hours: '8', taskId: null });
});
