import { act, renderHook } from '@testing-library/react-native';
import { router } from 'expo-router';
import { clock } from '#platform/clock';
import { announceTabGroup, openScreen } from '@/components/openScreen';
import { takingPhotoOf } from '@/services/foundation/captures';
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { BOGDAN, CARMEN, signInAs } from '@/services/notifications/testing';
import { useAuthStore } from '@/store/authStore';
import { useLeftForm } from './useLeftForm';

jest.mock('expo-router', () => ({ router: { push: jest.fn() }, usePathname: () => '/' }));

const MINUTE = 60_000;
const PAGE = '/teren-problema?subjectId=balustrada';
const TASK = '/teren-detaliu?subjectType=task&subjectId=balustrada';

let onTop: string | null = PAGE;

/** The tabs of a process, until they have looked for a form that was left. */
async function openTabs(worker = BOGDAN) {
  signInAs(worker);
  const { unmount } = renderHook(useLeftForm);
  await act(async () => {
    await enteredDrafts.load({ ...worker, form: 'left_form', subject: '' });
    await new Promise(setImmediate);
  });
  return unmount;
}

beforeAll(async () => {
  while (useAuthStore.getState().isLoading) await new Promise(setImmediate);
  announceTabGroup({ routes: [], isOnTop: () => false, formOnTop: () => onTop });
});

/** The application ends behind its camera. Answers where he is led by the next start, before which he may tap a notice. */
async function comeBack({ minutes = 1, worker = BOGDAN, notice = '' } = {}) {
  const end = await openTabs();
  void takingPhotoOf('balustrada', () => new Promise(() => undefined), undefined, TASK);
  await act(() => new Promise(setImmediate));
  end();
  jest.mocked(router.push).mockClear();
  const now = clock.now() + minutes * MINUTE;
  const time = jest.spyOn(clock, 'now').mockReturnValue(now);
  if (notice) openScreen(notice);
  (await openTabs(worker))();
  time.mockRestore();
  return jest.mocked(router.push).mock.calls.flat();
}

test('whoever comes back to an application that was ended behind its camera is led to his form', async () => {
  expect(await comeBack({ minutes: 29 })).toEqual([PAGE]);
  expect(await comeBack({ minutes: 31 })).toEqual([]);
  expect(await comeBack({ worker: CARMEN })).toEqual([]);
  // From a site's sheet, to which nothing leads.
  onTop = null;
  expect(await comeBack()).toEqual([TASK]);
  onTop = PAGE;
});

test('a camera that has answered leads nobody back: what he has sent since would be empty there', async () => {
  const end = await openTabs();
  await takingPhotoOf('balustrada', async () => null);
  end();
  jest.mocked(router.push).mockClear();
  (await openTabs())();
  expect(router.push).not.toHaveBeenCalled();
});

// The last one: no process forgets that it has opened a screen.
test('a notice that he has tapped meanwhile leads where it leads', async () => {
  expect(await comeBack({ notice: '/concedii' })).toEqual(['/concedii']);
});
