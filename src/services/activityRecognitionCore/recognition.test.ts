/*
 * Runs the recognition service against the simulated phone and checks what its core ends up
 * holding. The first test follows observations from ingestion through paging to acknowledgement;
 * the next ones let starts, stops and a withdrawal overtake each other; the last loads the wrapper
 * over a missing and an older native module. Every test gets a new service, which begins without a
 * session of its own.
 */
import { phone } from '@simulator/testing/phone';
import type { NativeActivityPendingRow } from '#platform/activityRecognitionCore';
import { sensorFusionService } from '@/services/activity/sensorFusionService';
import { ION, onShift, pass, SECOND, signIn } from '@/services/activity/testing';
import { ActivityRecognitionCoreService } from './activityRecognitionCoreService';
import { activityRecognitionCoreModule as core } from './module';

onShift();
let service: ActivityRecognitionCoreService;

beforeEach(() => {
  service = new ActivityRecognitionCoreService();
});

const start = (localEntryId: string) => service.startSession({ ...ION, localEntryId, projectId: 'north' });
/**
 * Activity and confidence are fixed so that the labels can be foretold, and the belt is not among
 * the placements of the default profile, which makes the support degraded.
 */
const observe = () =>
  service.ingestShadowClassification(
    { ...sensorFusionService.classifySensorData(), activity: 'cycling', confidence: 10 },
    { placement: 'belt' },
  );
/**
 * Asks the simulated core which session it follows, not the service, so a session left running by
 * mistake shows.
 */
const running = () => phone.activityCore.state().live.sessionId;

/**
 * The wrapper keeps the core it has found in a module variable, so each native module needs a
 * wrapper loaded afresh. The mock has to be in place before the require, and doMock, unlike
 * jest.mock, is not hoisted, so it can use the argument.
 */
async function withWrapperOver(nativeModule: object | null) {
  let wrapper!: typeof core;
  jest.isolateModules(() => {
    jest.doMock('#platform/activityRecognitionCore', () => ({
      activityRecognitionCore: { module: () => nativeModule },
    }));
    wrapper = require('./module').activityRecognitionCoreModule;
  });
  return wrapper;
}

test('what the core was shown waits for its owner, in pages, until it is acknowledged', async () => {
  await start('first');
  // Seven observations, at seconds 0, 5 and so on to 30. With 15 seconds between durable snapshots
  // in the default profile, three snapshots remain: two on the first page and one behind it.
  for (let second = 0; second <= 30; second += 5) {
    await observe();
    await pass(5 * SECOND);
  }
  await service.stopSession();
  const page = { ...ION, after: null };
  const [first, second] = (await core.listPendingActivitySnapshots(2, page)) as NativeActivityPendingRow[];
  expect(first!.payload).toMatchObject({
    top2Labels: [
      { activity: 'cycling', confidence: 10 },
      { activity: 'bicycle', confidence: 0 },
    ],
    placementSupport: 'degraded',
    modelVersion: 'rules-shadow-v1',
  });
  expect(await core.listPendingActivitySnapshots(2, { ...ION, after: second! })).toHaveLength(1);
  expect(await core.listPendingActivitySegments(9, page)).toMatchObject([{ payload: { snapshotCount: 3 } }]);
  expect(await core.listPendingActivitySnapshots(9, { ...page, workerId: 'andrei' })).toEqual([]);

  await core.ackActivitySync({ outboxId: first!.outboxId, status: 'done' });
  await core.ackActivitySync({ outboxId: second!.outboxId, status: 'retrying', nextRetryAt: Date.now() + SECOND });
  const { outboxId, createdAt } = second!;
  // The first row is done and gone. The second may not be retried for another second, so it comes
  // back without its payload, with just the two keys that a cursor needs to go on behind it.
  expect(await core.listPendingActivitySnapshots(1, page)).toEqual([{ outboxId, createdAt, scanSkipOnly: true }]);
});

test('the previous visit gets no observation once the next has begun to start', async () => {
  const ingest = jest.spyOn(core, 'ingestShadowObservation');
  await start('first');
  // Not awaited, so that the next observation falls into the middle of this start.
  const started = start('second');
  await observe();
  await started;
  await observe();
  expect(ingest.mock.calls).toMatchObject([[{ sessionId: 'second' }]]);
});

test('what a process that died had the core follow can still be stopped, but never what this one has begun', async () => {
  await start('earlier');
  // A new service stands for a new process: it knows no session, while the core still follows the
  // earlier one.
  service = new ActivityRecognitionCoreService();
  await service.stopSession();
  expect(running()).toBeNull();

  // The stop is under way when the next start is called, and must not end the session that begins
  // after it.
  const stopped = service.stopSession();
  await start('next');
  await stopped;
  expect(running()).toBe('next');
});

test.each([
  ['a stop', () => service.stopSession()],
  [
    'a withdrawal',
    () => {
      signIn('ion', false);
      return service.onTrackingConsentChanged(false);
    },
  ],
])('a start that %s overtakes is stopped and never observed', async (_, overtake) => {
  const ingest = jest.spyOn(core, 'ingestShadowObservation');
  // Taken before the spy replaces it, so that the mock can still reach the real start once the
  // overtaking call has finished.
  const { startRecognitionSession } = core;
  jest.spyOn(core, 'startRecognitionSession').mockImplementation(async (session) => {
    await overtake();
    return startRecognitionSession(session);
  });
  await start('late');
  await observe();
  expect([running(), ingest.mock.calls]).toEqual([null, []]);
});

test('without the native module every call answers, and an older one is paged as far as it can', async () => {
  const absent = await withWrapperOver(null);
  expect(await absent.listPendingActivitySegments(5)).toEqual([]);
  expect(await absent.getLiveActivityState()).toMatchObject({ powerMode: 'sleep' });

  const older = await withWrapperOver({ listPendingActivitySnapshots: async () => ['row'] });
  expect(await older.setBackgroundClassifier(true)).toEqual({
    armed: false,
    reason: 'activity_recognition_core_unavailable',
  });
  expect(await older.listPendingActivitySnapshots(5, { ...ION, after: null })).toEqual(['row']);
  // With a cursor the plain listing is no substitute any more, so the same core that served the
  // first page now fails.
  const after = { createdAt: 1, outboxId: 'a' };
  await expect(older.listPendingActivitySnapshots(5, { ...ION, after })).rejects.toThrow(
    'activity_pending_page_native_unavailable',
  );
});
