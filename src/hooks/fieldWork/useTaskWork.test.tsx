import { phone } from '@simulator/testing/phone';
import { act, renderHook } from '@testing-library/react-native';
import { signIn } from '@/services/attendanceCore/testing';
import { singleCalls } from '@/services/foundation/callNow';
import { enteredDrafts } from '@/services/foundation/drafts/enteredDraft';
import { NOWHERE } from '@/services/foundation/drafts/meant';
import * as bridge from '@/services/mobileAgent/bridge';
import { isCompleteOwner } from '@/store/authStore';
import { captureSession } from '@/store/signedIn';
import { officeTime } from '@/utils/time';
import { useTaskWork } from './useTaskWork';

jest.mock('@/services/mobileAgent/bridge');

const pass = (ms: number) => act(() => jest.advanceTimersByTimeAsync(ms));

beforeEach(() => jest.useFakeTimers());
afterEach(() => jest.useRealTimers());

function mockStore(): void {
  jest.mocked(bridge.subscribeMobileAgentTaskTransitions).mockReturnValue(() => undefined);
  jest.mocked(bridge.listMobileAgentPendingTaskTransitions).mockResolvedValue({ complete: true, rows: [] });
  jest.mocked(bridge.readMobileAgentTaskSteps).mockResolvedValue({ snapshot: null, action: null });
}

test('a report that was begun days ago and is of today keeps its note and its hours', async () => {
  mockStore();
  jest.spyOn(singleCalls, 'query').mockRejectedValue(new Error('offline'));
  signIn();
  const { companyId, workerId } = captureSession();
  const owner = { companyId, workerId };
  if (!isCompleteOwner(owner)) throw new Error('nobody is signed in');
  const now = officeTime.now();
  const meant = { ...NOWHERE, at: officeTime.told(now - 2 * 86_400_000) };
  await enteredDrafts.save({ ...owner, form: 'task_note', subject: 'gard' }, { value: 'Lipsesc stâlpi', meant });
  const { result } = renderHook(() => useTaskWork('gard'));
  await pass(0);
  act(() => result.current.hours.type('8'));
  expect(result.current.hours.meant?.at).toBe(meant.at);
  act(() => result.current.makeTodays());
  expect(result.current).toMatchObject({ note: 'Lipsesc stâlpi', hours: { text: '8' } });
  expect(result.current.hours.meant!.at).toBeGreaterThanOrEqual(now);
});

test('a task that stays open follows the day’s hours, and keeps its safety line where no network is', async () => {
  mockStore();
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
