/*
 * Tests the master tracking service against a simulated phone, with session recovery and seamless
 * tracking largely stubbed. The cases cover a teardown with a server or native core that does not
 * answer, a whole visit with a draining battery, the answer given to an automatic check-in, and
 * the limits of the power modes. Time moves only through the pass helper, so the order of the
 * awaits in the service decides what has happened at each assertion.
 */
import { phone } from '@simulator/testing/phone';
import { activityRecognitionCoreService } from '@/services/activityRecognitionCore/activityRecognitionCoreService';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { stateRecoveryService } from '@/services/sessionAuthority/stateRecoveryService';
import { activityCollectionService } from '../activityCollectionService';
import { sensorFusionService } from '../sensorFusionService';
import { ION, onShift, pass, SECOND, SHIFT_START } from '../testing';
import { powerModeOf } from '../unused/masterTracking/power';
import { smartStartService } from '../unused/smartStartService';
import { MasterTrackingService } from './index';

const world = onShift();
let master: MasterTrackingService;

beforeEach(() => {
  // A new instance for each test, because worker, visit and state live in the instance.
  master = new MasterTrackingService();
  jest.spyOn(smartStartService, 'initialize').mockResolvedValue();
  jest.spyOn(seamlessTracking, 'initialize').mockResolvedValue();
  jest.spyOn(seamlessTracking, 'disable').mockResolvedValue();
  // With no session to recover, initialize starts no visit of its own.
  jest.spyOn(stateRecoveryService, 'initialize').mockResolvedValue({ session: null } as never);
  jest.spyOn(stateRecoveryService, 'startSession').mockResolvedValue(undefined as never);
});

test('a destroy ends what others started, and has nothing left to do while the server is slow', async () => {
  // Collection, core session and fusion are started directly, not through the master, so destroy
  // must stop them without a visit of its own.
  await activityCollectionService.startCollection('ion', 'north', 'first', null, 'firm');
  await activityRecognitionCoreService.startSession({ ...ION, localEntryId: 'first' });
  await sensorFusionService.start();
  // A promise that never settles stands for a server that does not answer. The destroy is
  // therefore not awaited; it would hang.
  jest.mocked(offlineSyncService.sync).mockReturnValue(new Promise(() => undefined));
  void master.destroy();
  await pass(SECOND);
  expect(seamlessTracking.disable).toHaveBeenCalledTimes(1);
  expect([world.listening, phone.activityCore.state().live.sessionId]).toEqual([0, null]);
  // Accepted only if the destroying flag has already been lowered, although the destroy itself is
  // still waiting for the sync.
  await master.initialize('andrei', { attachSeamlessCallbacks: false });
  expect(master.getState().isInitialized).toBe(true);
});

test('a core that has fallen silent keeps no sensor running for a worker who has left', async () => {
  // The real disable is needed here, because the silence of the core is felt through it.
  jest.mocked(seamlessTracking.disable).mockRestore();
  phone.attendanceCore.misbehave('getHealthSnapshot', { silent: true });
  await activityRecognitionCoreService.startSession({ ...ION, localEntryId: 'first' });
  const destroyed = jest.fn();
  void master.destroy().then(destroyed);
  await pass(SECOND);
  // After one second the session is already closed, which shows that stopping it does not wait for
  // the silent core.
  expect(phone.activityCore.state().live.sessionId).toBeNull();
  // A further 15 seconds are enough for destroy to give up on the core and finish.
  await pass(15 * SECOND);
  expect(destroyed).toHaveBeenCalled();
  phone.attendanceCore.misbehave('getHealthSnapshot', null);
});

test('its own visit is sensed, spares a battery that is nearly empty, and is judged at its end', async () => {
  // The entry id has to match the one the service makes from the check-in time, here the start of
  // the shift.
  world.visit = { projectId: 'north', entryId: `local-${SHIFT_START}` };
  expect(await master.checkIn('north', 'Nord')).toMatchObject({ error: 'Worker not initialized' });
  await master.initialize('ion', { attachSeamlessCallbacks: false });
  expect(await master.checkIn('north', 'Nord', 44.48, 26.1)).toMatchObject({ success: true, checkInTime: SHIFT_START });
  // 0.1 is critical and must stop fusion; 0.5 is normal and must start it again. The flag and the
  // service itself are compared so that they cannot drift apart.
  for (const [level, isSensing] of [
    [0.1, false],
    [0.5, true],
  ] as const) {
    phone.battery.set({ level });
    await pass(20 * SECOND);
    expect([master.isSensorFusionActive(), sensorFusionService.isRunning]).toEqual([isSensing, isSensing]);
  }
  expect(await master.checkOut()).toMatchObject({ success: true, anomalies: { status: 'insufficient_data' } });
  // The second check-out finds no visit and is refused.
  expect([world.listening, (await master.checkOut()).error]).toEqual([0, 'Not checked in']);
});

test.each([true, false])(
  'an automatic check-in is reported as persisted: %j, as the native core says',
  async (accepted) => {
    // The stub catches the callbacks that initialize hands over, so the test can call the check-in
    // as seamless tracking would.
    const setCallbacks = jest.spyOn(seamlessTracking, 'setCallbacks').mockReturnValue();
    jest.spyOn(attendanceCoreModule, 'submitManualFallback').mockResolvedValue({ accepted } as never);
    jest.spyOn(attendanceCoreModule, 'requestImmediateBackgroundSync').mockResolvedValue(undefined as never);
    await master.initialize('ion');
    const answer = await setCallbacks.mock.lastCall![0]!.onAutoCheckIn!(
      { id: 'north', name: 'Nord' } as never,
      {} as never,
    );
    // The core's single yes or no has to appear in all three fields; a refusal must not be
    // reported as persisted.
    expect(answer).toEqual({ success: accepted, accepted, persisted: accepted });
  },
);

// Levels are fractions of 1. The rows sit on the edges: 0.15 is no longer critical and 0.2 is no
// longer low. Saving mode lifts an unknown level to low, but does not soften a critical one.
test.each([
  [0.149, false, 'critical'],
  [0.15, false, 'low'],
  [0.2, false, 'normal'],
  [null, true, 'low'],
  [0.1, true, 'critical'],
])('a battery at %j, saving %j, is %s', (batteryLevel, isLowPowerMode, mode) => {
  expect(powerModeOf({ batteryLevel, isLowPowerMode })).toBe(mode);
});
