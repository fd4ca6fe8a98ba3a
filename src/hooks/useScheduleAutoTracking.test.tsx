/*
 * Checks which calls the hook makes on scheduleTimerService for given settings and kiosk states.
 * The service's methods are replaced by ones that write their names into calls, so a test compares
 * both which calls came and in what order.
 */
import { act, renderHook } from '@testing-library/react-native';
import { scheduleTimerService } from '@/services/autoTracking/scheduleTimerService';
import { useAuthStore } from '@/store/authStore';
import { isKioskOpen, noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { useScheduleAutoTracking } from './useScheduleAutoTracking';

/**
 * The prefix "mock" is needed: Jest lifts jest.mock above the declarations and lets its factory
 * refer only to outer variables named so.
 */
let mockConfig: object | null;
jest.mock('./usePontajConfig', () => ({ usePontajConfig: () => mockConfig }));

const calls: string[] = [];
const SCHEDULED = { mode: 'scheduled_auto', automationLifecycle: null };

beforeAll(isKioskOpen);
beforeEach(() => {
  calls.length = 0;
  jest.spyOn(scheduleTimerService, 'follow').mockImplementation(async () => void calls.push('follow'));
  // push returns the new length, so this resolves to true, as a boolean is expected.
  jest
    .spyOn(scheduleTimerService, 'scheduleBackgroundNotifications')
    .mockImplementation(async () => calls.push('remind') > 0);
  jest.spyOn(scheduleTimerService, 'leave').mockImplementation(() => void calls.push('leave'));
});

test.each([
  ['settings that are not known yet', null, []],
  ['a worker whom the schedule does not check in', { mode: 'full_auto' }, ['remind']],
  ['a worker whom it does', SCHEDULED, ['follow']],
])('%s', async (_name, config, expected) => {
  mockConfig = config;
  const { rerender, unmount } = await renderHook(() => useScheduleAutoTracking());
  // An equal config in a new object must not run the effect again, or calls would hold a "leave"
  // and a second entry before the unmount.
  mockConfig = config && { ...config };
  await rerender(undefined);
  expect(calls).toEqual(expected);
  await unmount();
  expect(calls).toEqual([...expected, 'leave']);
});

test('at a kiosk the schedule checks nobody in: its manager does so herself, until she has left it', async () => {
  mockConfig = SCHEDULED;
  const user = { id: 'ana', workerId: 'ana', companyId: 'c1', name: 'Ana', email: '', role: 'admin' };
  useAuthStore.setState({ user, isAuthenticated: true });
  await noteKioskOpened();
  const { unmount } = await renderHook(() => useScheduleAutoTracking());
  expect(calls).toEqual(['remind']);
  await act(noteKioskLeft);
  // The change of eligibility runs the effect's cleanup first, so "leave" comes before "follow"
  // and only the last entry is compared.
  expect(calls.at(-1)).toBe('follow');
  await unmount();
});
