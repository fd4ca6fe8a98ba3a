/*
 * Mounts the form twice for the same worker to show that a blocked task, its site and its chosen
 * task outlive the first form through the stored draft. The second form then adds a title, and
 * discarding brings back the default site with no task.
 */
import { act, renderHook, waitFor } from '@testing-library/react-native';
import * as agent from '@/services/mobileAgent/bridge';
import { BOGDAN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { useProblemForm } from './useProblemForm';

jest.mock('./useLeaveGuard', () => ({ useLeaveGuard: () => () => undefined }));
// The form takes the first project as today's site, so 'bloc' is the default and 'școala' can come
// only from a choice.
jest.mock('@/hooks/sites/useAssignedProjects', () => {
  const projects = ['bloc', 'școala'].map((id) => ({ id, name: id }));
  return {
    useAssignedProjects: () => ({ kind: 'ready', projects, partial: false, offline: false, isConclusive: true }),
  };
});
jest.mock('@/services/mobileAgent/bridge', () => ({
  ...jest.requireActual('@/services/mobileAgent/bridge'),
  listMobileAgentRelease1FieldSubjects: jest.fn(),
}));

/**
 * An edit is ignored while the draft is still null, so each mount waits for it first.
 */
const comeBack = async () => {
  const form = renderHook(() => useProblemForm({ entryProjectId: null, entryCategory: 'other' }));
  await waitFor(() => expect(form.result.current.draft.value).not.toBeNull());
  return form;
};

test('work that stands still does so on the site that was chosen with it, when its worker comes back to write why', async () => {
  // Signing in waits until the store has finished loading, so that a late load cannot replace the
  // worker.
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  signInAs(BOGDAN);
  const subject = { subjectType: 'task', subjectId: 'zid', projectId: 'școala' };
  const task = { subject, payload: { title: 'Zid', status: 'assigned' } } as never;
  jest.mocked(agent.listMobileAgentRelease1FieldSubjects).mockResolvedValue([task]);

  const { result, unmount } = await comeBack();
  act(() => result.current.chooseSite('școala'));
  act(() => result.current.chooseTask('zid'));
  await act(async () => result.current.edit({ blocksWork: true }));
  unmount();

  const { result: again } = await comeBack();
  await waitFor(() => expect(again.current).toMatchObject({ siteId: 'școala', taskId: 'zid', hasContent: true }));
  // Only the title is patched here; the site, the task and the blocking flag must come from the
  // stored draft.
  await act(async () => again.current.edit({ title: 'Gol în placă' }));
  expect(again.current.draft.value).toMatchObject({ blocksWork: true, projectId: 'școala', relatedTaskId: 'zid' });
  await act(async () => again.current.discard());
  expect(again.current).toMatchObject({ siteId: 'bloc', taskId: null, hasContent: false });
});
