/*
 * Runs `useLocations` on a fake clock with a mocked session to check that the passing of time
 * alone removes a finished shift from its site.
 */
import { act, renderHook } from '@testing-library/react-native';
import { useMobileSessionBootstrap } from '@/hooks/useMobileSessionBootstrap';
import { useLocations } from './useLocations';

jest.mock('expo-router', () => ({ router: {}, useLocalSearchParams: () => ({}) }));
jest.mock('@/hooks/useMobileSessionBootstrap');

afterEach(() => jest.useRealTimers());

test('a shift that ends while its site is on the screen is not announced any longer', async () => {
  // 12:28 UTC is 15:28 in Romania in June, on a Tuesday, which is day 2 of the schedule: two
  // minutes before the shift ends.
  jest.useFakeTimers({ now: Date.parse('2026-06-16T12:28Z') });
  const schedule = { projectId: 'casa', fixedDays: [2], fixedStartTime: '07:00', fixedEndTime: '15:30' };
  const projects = [{ _id: 'casa', companyId: 'firma', name: 'Casa' }];
  jest.mocked(useMobileSessionBootstrap).mockReturnValue({ projects, schedule } as never);
  const { result } = renderHook(useLocations);
  const program = () => result.current.shown[0]?.program;
  expect(program()).toEqual({ when: 'Azi', range: '07:00–15:30' });
  // Three minutes later it is 15:31, past the end at 15:30.
  await act(() => jest.advanceTimersByTimeAsync(3 * 60_000));
  expect(program()).toBeNull();
});
