/*
 * Checks what TrackingStatus passes on: nothing after stop(), and an evaluation for a changed
 * picture or after a failed one. Pictures are made in a timer, so the fake timers have to be run
 * after each change.
 */
import { sessionStoreStarted, signIn, signOut } from '@/services/attendanceCore/testing';
import { trackingDiagnosticSnapshotService } from '../trackingDiagnosticSnapshotService';
import { registerIncidentEvaluation } from './publication';
import { TrackingStatus } from './status';

beforeAll(sessionStoreStarted);

test('what ends after the tracking was stopped is told to nobody', () => {
  jest.useFakeTimers();
  const save = jest.spyOn(trackingDiagnosticSnapshotService, 'saveSnapshot').mockResolvedValue(undefined as never);
  const status = new TrackingStatus('test');
  status.start();
  status.updateScope({ sitesCount: 1 });
  jest.runOnlyPendingTimers();
  expect(save).toHaveBeenCalledTimes(1);

  status.stop();
  status.updateScope({ sitesCount: 2 });
  // stop() left no timer behind and the later change set none, so the count stays at one.
  jest.runOnlyPendingTimers();
  expect(save).toHaveBeenCalledTimes(1);
  jest.useRealTimers();
});

test('the phone is judged for its worker at each new picture, and again after a judgement that failed', async () => {
  jest.useFakeTimers();
  const evaluate = jest.fn(async () => undefined);
  registerIncidentEvaluation(evaluate);
  const status = new TrackingStatus('test');
  status.start();
  const show = async (sitesCount: number) => {
    status.updateScope({ sitesCount });
    // The asynchronous form lets the rejected evaluation settle, so its failure is counted before
    // the next picture.
    await jest.runOnlyPendingTimersAsync();
  };
  await show(1);
  expect(evaluate).not.toHaveBeenCalled();

  signIn();
  evaluate.mockRejectedValueOnce(new Error('runtime_health_auth_scope_changed'));
  // The first picture is evaluated and fails, the second is evaluated because of that failure, the
  // third brings nothing new, and the fourth has another count: three calls.
  for (const sitesCount of [1, 1, 1, 2]) await show(sitesCount);
  expect(evaluate).toHaveBeenCalledTimes(3);
  expect(evaluate).toHaveBeenLastCalledWith('tracking_runtime:ana:3', expect.objectContaining({ workerId: 'ana' }));
  status.stop();
  signOut();
  jest.useRealTimers();
});
