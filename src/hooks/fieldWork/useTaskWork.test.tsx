import { phone } from '@simulator/testing/phone';
import { act, renderHook } from '@testing-library/react-native';
import { signIn } from '@/services/attendanceCore/testing';
import { singleCalls } from '@/services/foundation/callNow';
import * as bridge from '@/services/mobileAgent/bridge';
import { useTaskWork } from './useTaskWork';

jest.mock('@/services/mobileAgent/bridge');

const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test('a task that stays open follows the day’s hours, and keeps its safety line where no network is', async () => {
  jest.mocked(bridge.subscribeMobileAgentTaskTransitions).mockReturnValue(() => undefined);
  jest.mocked(bridge.listMobileAgentPendingTaskTransitions).mockResolvedValue({ complete: true, rows: [] });
  jest.mocked(bridge.readMobileAgentTaskSteps).mockResolvedValue({ snapshot: null, action: null });
  const ssm = { hazards: ['Lucru la înălțime'], requiredEip: ['Ham'] };
  const attended = (minutes: number) => ({ ssm, hours: { pontajMinutes: minutes, proposedMinutes: minutes } });
  const query = jest.spyOn(singleCalls, 'query').mockResolvedValue(attended(11));
  phone.application.setState('active');
  signIn();
  const { result } = renderHook(() => useTaskWork('zid'));
  await pass(0);
  expect(result.current.hours).toMatchObject({ text: '0:11', day: { pontajMinutes: 11 } });

  query.mockResolvedValue(attended(251));
  await pass(5 * 60_000);
  expect(result.current.hours).toMatchObject({ text: '4:11', day: { pontajMinutes: 251 } });

  query.mockRejectedValue(new Error('offline'));
  await pass(5 * 60_000);
  expect(result.current.hours.text).toBe('4:11');
  phone.application.setState('background');
  phone.application.setState('active');
  await pass(0);
  expect(result.current).toMatchObject({ hours: { text: '', isFreeField: false }, beforeWork: { context: { ssm } } });
});
