import { act, renderHook } from '@testing-library/react-native';
import { scheduleTimerService } from '@/services/autoTracking/scheduleTimerService';
import { useAuthStore } from '@/store/authStore';
import { isKioskOpen, noteKioskLeft, noteKioskOpened } from '@/store/openKiosk';
import { useScheduleAutoTracking } from './useScheduleAutoTracking';

let mockConfig: object | null;
let mockBootstrap: object;
let mockAnswer: unknown;
const mockAsked = jest.fn();
jest.mock('./usePontajConfig', () => ({ usePontajConfig: () => mockConfig }));
jest.mock('./useMobileSessionBootstrap', () => ({ useMobileSessionBootstrap: () => mockBootstrap }));
jest.mock('./useLiveQuery', () => ({
  useOwnQuery: (_name: string, args: unknown) => {
    mockAsked(args);
    return { answer: args ? mockAnswer : undefined };
  },
}));

const calls: string[] = [];
const SCHEDULED = { mode: 'scheduled_auto', automationLifecycle: null };
const schedule = () => ({ scheduleType: 'fixed', fixedStartTime: '08:00', fixedEndTime: '16:00', fixedDays: null });
const known = (value: unknown) => ({ status: 'ok', isBootstrapV2: true, schedule: value });
const loading = { status: 'loading', isBootstrapV2: false, schedule: null };
const switchedOff = { status: 'disabled', isBootstrapV2: false, schedule: null };

beforeAll(isKioskOpen);
beforeEach(() => {
  calls.length = 0;
  mockAnswer = undefined;
  useAuthStore.setState({ sessionToken: 'token', workerId: 'ana', user: null });
  jest.spyOn(scheduleTimerService, 'configure').mockImplementation(async ({ fixedStartTime, toleranceMinutes }) => {
    calls.push(`configure ${fixedStartTime} ±${toleranceMinutes}`);
  });
  jest.spyOn(scheduleTimerService, 'resume').mockImplementation(async () => void calls.push('resume'));
  jest.spyOn(scheduleTimerService, 'stop').mockImplementation(async (options) => {
    calls.push(options?.forgetsSchedule ? 'stop and forget' : 'stop');
  });
});

test.each([
  ['settings that are not known yet', null, loading, []],
  ['a worker whom the schedule does not check in', { mode: 'full_auto' }, known(schedule()), ['stop']],
  ['a schedule that is not known yet', SCHEDULED, loading, ['resume']],
  ['a worker without a schedule', SCHEDULED, known(null), ['stop and forget']],
  ['a published schedule', SCHEDULED, known(schedule()), ['configure 08:00 ±5']],
  [
    'a company with its own tolerance',
    { ...SCHEDULED, scheduleTolerance: 9 },
    known(schedule()),
    ['configure 08:00 ±9'],
  ],
  ['a server that tells the schedule alone', SCHEDULED, switchedOff, ['configure 07:00 ±5']],
])('%s', async (_name, config, bootstrap, expected) => {
  mockConfig = config;
  mockBootstrap = bootstrap;
  mockAnswer = { ...schedule(), fixedStartTime: '07:00' };
  await renderHook(() => useScheduleAutoTracking());
  expect(calls).toEqual(expected);
  if (bootstrap === switchedOff) expect(mockAsked).toHaveBeenLastCalledWith({ workerId: 'ana' });
});

test('only another schedule starts it anew, and leaving ends it', async () => {
  mockConfig = SCHEDULED;
  mockBootstrap = known(schedule());
  const { rerender, unmount } = await renderHook(() => useScheduleAutoTracking());
  mockBootstrap = known(schedule());
  mockConfig = { ...SCHEDULED };
  await rerender(undefined);
  expect(calls).toEqual(['configure 08:00 ±5']);
  mockBootstrap = known({ ...schedule(), fixedStartTime: '09:00' });
  await rerender(undefined);
  await unmount();
  expect(calls.slice(1)).toEqual(['stop', 'configure 09:00 ±5', 'stop']);
});

test('at a kiosk the schedule checks nobody in: its manager does so herself, until she has left it', async () => {
  mockConfig = SCHEDULED;
  mockBootstrap = known(schedule());
  const user = { id: 'ana', workerId: 'ana', companyId: 'c1', name: 'Ana', email: '', role: 'admin' };
  useAuthStore.setState({ user, isAuthenticated: true });
  await noteKioskOpened();
  const { unmount } = await renderHook(() => useScheduleAutoTracking());
  expect(calls).toEqual(['stop']);
  await act(noteKioskLeft);
  expect(calls.at(-1)).toBe('configure 08:00 ±5');
  await unmount();
});
