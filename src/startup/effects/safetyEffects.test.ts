/*
 * Checks two rules of the safety effect: how often a repeated fault is recorded, and which changes
 * of the session start the watch anew. The first test runs the effect with a runtime that fails
 * and plays the coordinator by hand. The second compares what the effect watches and starts
 * nothing.
 */
import '@simulator/testing/phone';
import { until } from '@simulator/testing/until';
import { attendanceCoreSnapshotCoordinator } from '@/services/attendanceCore/snapshotCoordinator';
import { runtimeDiagnosticsService } from '@/services/diagnostics/runtimeDiagnosticsService';
import { safetyIncidentRuntime } from '@/services/safety/incidents';
import { useAuthStore } from '@/store/authStore';
import { runSafetyIncidents } from './safetyEffects';

test('a fault that meets every look at the core is told once, and again when it has come back', async () => {
  const subscribe = jest.spyOn(attendanceCoreSnapshotCoordinator, 'subscribe').mockReturnValue(() => undefined);
  const reconcile = jest.spyOn(safetyIncidentRuntime, 'reconcile').mockRejectedValue(new Error('database is locked'));
  const record = jest.spyOn(runtimeDiagnosticsService, 'record').mockReturnValue({} as never);
  const user = { id: 'ion', workerId: 'ion', companyId: 'firm' } as never;
  const session = { ...useAuthStore.getState(), isAuthenticated: true, sessionToken: 'token', user };
  const stop = runSafetyIncidents.start({ session } as never);
  const look = async () => {
    const earlier = reconcile.mock.calls.length;
    // The mocked coordinator reports nothing by itself, so the callback that the effect gave it is
    // called here.
    subscribe.mock.calls[0]![0].onSnapshot({} as never);
    await until(() => expect(reconcile.mock.calls.length).toBeGreaterThan(earlier));
    // The call is counted as soon as reconcile begins. One turn of the event loop lets its
    // rejection reach the journal before the count is read.
    await new Promise(setImmediate);
  };
  await look();
  await look();
  expect(record).toHaveBeenCalledTimes(1);
  // One cycle succeeds and makes the journal forget the message. The next fails with the same text
  // and is recorded again, which makes two.
  reconcile.mockResolvedValueOnce(undefined);
  await look();
  await look();
  expect(record).toHaveBeenCalledTimes(2);
  stop?.();
  jest.restoreAllMocks();
});

test('a renewed token interrupts no watch for a fall', () => {
  const session = { ...useAuthStore.getState(), isAuthenticated: true, sessionToken: 'token', sessionGeneration: 1 };
  const watched = (changes: object) => runSafetyIncidents.watches!({ session: { ...session, ...changes } } as never);
  // The watched text of the captured session changes with the generation but not with the token.
  expect(watched({ sessionToken: 'renewed' })).toEqual(watched({}));
  expect(watched({ sessionGeneration: 2 })).not.toEqual(watched({}));
});
