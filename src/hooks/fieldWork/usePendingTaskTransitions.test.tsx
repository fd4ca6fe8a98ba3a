/*
 * Counts how often the hook wakes the agent for an action that stays confirmed while its task does
 * not come. The mocked store answers the same unsettled rows at every read, so each recheck leaves
 * the action as it was and the next delay begins. Fake timers make the delays exact.
 */
import { act, renderHook } from '@testing-library/react-native';
import type { PendingTaskTransition } from '@/database/mobileAgentV1';
import { signIn } from '@/services/attendanceCore/testing';
import * as bridge from '@/services/mobileAgent/bridge';
import { usePendingTaskTransitions } from './usePendingTaskTransitions';

jest.mock('@/services/mobileAgent/bridge');

const agent = jest.mocked(bridge);
const wake = agent.handleMobileAgentRelease1Wake;
const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));
const start = {
  taskId: 'zid',
  operationId: 'a',
  eventType: 'started',
  channel: 'field_action',
  occurredAt: 1,
} as const;

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

test('a confirmed action whose task has not come is asked after three times, and nothing is sent again', async () => {
  const unsettled: PendingTaskTransition[] = [
    { ...start, state: 'done' },
    { ...start, taskId: 'tavan', operationId: 'b', state: 'dead_letter' },
  ];
  let rows = unsettled;
  agent.subscribeMobileAgentTaskTransitions.mockReturnValue(() => undefined);
  agent.listMobileAgentPendingTaskTransitions.mockImplementation(async () => ({ complete: true, rows }));
  wake.mockResolvedValue({ status: 'disabled' });
  signIn();
  const { result } = renderHook(() => usePendingTaskTransitions(['zid', 'tavan']));
  await pass(0);

  // entries() pairs each delay with the wakes counted so far: one millisecond before the first
  // 3000 there are 0, at 3000 there is 1, and the 8000 run from there.
  for (const [before, delay] of [3000, 8000, 20_000].entries()) {
    await pass(delay - 1);
    expect(wake).toHaveBeenCalledTimes(before);
    await pass(1);
    expect(wake).toHaveBeenCalledTimes(before + 1);
  }
  await pass(600_000);
  expect(wake).toHaveBeenCalledTimes(3);
  expect(agent.retryMobileAgentRelease1FieldAction).not.toHaveBeenCalled();

  // The loop assigns rows itself: the empty list resets the count of rechecks, and the returning
  // action starts again at 3000.
  for (rows of [[], unsettled]) await act(() => result.current.refresh());
  await pass(3000);
  expect(wake).toHaveBeenCalledTimes(4);
});
