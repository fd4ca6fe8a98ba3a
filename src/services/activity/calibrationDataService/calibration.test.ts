/*
 * Checks when calibration samples are taken, whose they are, and what remains when storage fails.
 * Each test starts with one delivered sample in storage, and open builds a service whose
 * authorisation the test decides.
 */
import { keyValue } from '#platform/keyValue';
import { onShift, pass } from '../testing';
import { CalibrationDataService } from './index';

const KEY = '@calibration_samples';

const world = onShift();
const stored = () => JSON.parse(world.stored.get(KEY)!);

function open(isAuthorised?: () => boolean) {
  const store = new CalibrationDataService(isAuthorised);
  store.setWorkerContext('ion', 'firm');
  // 768 rising numbers make it visible how the window is cut: the second row of a stored sample
  // must be 6 to 11.
  store.setSensorWindowProvider(() => Array.from({ length: 768 }, (_, n) => n));
  return store;
}

beforeEach(() => {
  jest.spyOn(console, 'error').mockImplementation(() => undefined);
  world.stored.set(KEY, JSON.stringify([{ id: 'old', labeledActivity: 'lifting', synced: 1 }]));
});

test('nothing is recorded without the authorisation', async () => {
  const store = open();
  expect(store.startSession('walking', 'belt')).toMatchObject({
    id: expect.stringMatching(/^held_/),
    isRecording: false,
  });
  expect([await store.addCorrectionSample('walking'), store.getAllSamples()]).toEqual([false, []]);
});

test('a recording joins what was stored, and ends when another worker has the phone', async () => {
  const store = open(() => true);
  store.startSession('walking', 'belt');
  // One window is taken at the start and one at 2560 ms. The ten seconds after the phone changes
  // hands add none.
  await pass(2560);
  await world.handTo('andrei');
  await pass(10_000);
  const recorded = { workerId: 'ion', labeledActivity: 'walking', reviewStatus: 'verified', synced: 0 };
  expect(stored()).toMatchObject([{ id: 'old' }, recorded, recorded]);
  expect(stored()[1].sensorWindow[1]).toEqual([6, 7, 8, 9, 10, 11]);
  await store.addCorrectionSample('running');
  // The owner was forgotten with the handover, so the correction names no worker and asks for a
  // review.
  expect(stored().at(-1)).toMatchObject({ workerId: '', reviewRequired: true });
});

test('a change that could not be stored did not happen', async () => {
  const store = open(() => true);
  jest.mocked(keyValue.setItem).mockRejectedValue(new Error('full'));
  expect([await store.addCorrectionSample('running'), await store.clearSynced()]).toEqual([false, 0]);
  // Only the seeded sample is left, so the estimate is 1 × 3072.
  expect(store.getStats()).toMatchObject({ totalSamples: 1, syncedSamples: 1, storageSizeEstimate: 3072 });
});

test('a list that cannot be read is not written over', async () => {
  world.stored.set(KEY, '[{"id"');
  expect([await open(() => true).addCorrectionSample('running'), world.stored.get(KEY)]).toEqual([false, '[{"id"']);
});

test('a full list gives up a delivered sample before an older undelivered one', async () => {
  // Only s5 is delivered. The sample that would be number 2001 pushes it out, and s0 stays
  // although it is older.
  const full = Array.from({ length: 2000 }, (_, n) => ({ id: `s${n}`, timestamp: n, synced: n === 5 ? 1 : 0 }));
  world.stored.set(KEY, JSON.stringify(full));
  const store = open(() => true);
  await store.addCorrectionSample('running');
  expect([stored().length, stored()[0].id, store.getStats().syncedSamples]).toEqual([2000, 's0', 0]);
});
