/*
 * Exercises the manual check-in against a simulated phone with camera, permission answers and
 * key-value store, a mocked commit step and a faked clock. Before each test the history key is
 * removed and a new service is built, so neither stored records nor the wait after a check-in
 * carries over. The cases follow one check-in from photo to commit to history, then go through the
 * refusals, the thirty-second wait and the cap on the history.
 */
import { phone } from '@simulator/testing/phone';
import { files } from '#platform/files';
import { keyValue } from '#platform/keyValue';
import { ManualCheckInService } from './manualCheckInService';

const NOW = 1_800_000_000_000;
let service: ManualCheckInService;
const commit = jest.fn(async () => 'entry-1');

beforeEach(async () => {
  // The faked time starts at NOW; setImmediate and nextTick stay real, so work queued through them
  // still runs while that time stands still.
  jest.useFakeTimers({ now: NOW, doNotFake: ['setImmediate', 'nextTick'] });
  for (const level of ['log', 'warn', 'error'] as const) jest.spyOn(console, level).mockImplementation();
  commit.mockClear();
  phone.camera.setUsed(true);
  phone.permissions.answerRequestsWith('granted');
  await keyValue.removeItem('@manual_checkin_history');
  service = new ManualCheckInService();
});
afterEach(() => jest.useRealTimers());

const checkIn = (workerId = 'ana', notes?: string) => service.performManualCheckIn(workerId, 'p1', commit, 80, notes);

test('a photo stands in for the position, and the supervisor is asked', async () => {
  const result = await checkIn();
  expect(result).toEqual({ success: true, entryId: 'entry-1', photoUri: expect.stringMatching(/^file:.*\.jpeg$/) });
  const { photoUri } = result as { photoUri: string };
  expect(await files.size(photoUri)).toBeGreaterThan(0);
  expect(commit).toHaveBeenCalledWith(
    expect.objectContaining({
      worker_id: 'ana',
      check_in: NOW,
      notes: 'Check-in manual (GPS indisponibil)',
      manual_photo_uri: photoUri,
      gps_accuracy_at_checkin: 80,
      supervisor_review_required: true,
    }),
  );
  expect(await service.getHistory()).toEqual([
    expect.objectContaining({ workerId: 'ana', photoUri, timestamp: NOW, source: 'manual_no_gps' }),
  ]);
});

test.each([
  ['without a worker', () => checkIn(''), 'Missing workerId or projectId'],
  [
    'when the worker closes the camera',
    () => {
      phone.camera.setUsed(false);
      return checkIn();
    },
    'photo_required',
  ],
  [
    'when it cannot be put on record',
    () => {
      // Rejects once, so the second check-in of the same test gets 'entry-1' again.
      commit.mockRejectedValueOnce(new Error('Ești deja pontat'));
      return checkIn();
    },
    'Ești deja pontat',
  ],
])('nothing is recorded %s, and the next try need not wait', async (_name, attempt, error) => {
  expect(await attempt()).toEqual({ success: false, error });
  expect(await service.getHistory()).toEqual([]);
  phone.camera.setUsed(true);
  expect(await checkIn()).toMatchObject({ success: true });
});

test('a second check-in waits thirty seconds, whatever the phone’s clock says', async () => {
  await checkIn();
  // Two hours back on the wall clock: a wait measured by the date would grow by as much. After
  // 29,999 ms the service still refuses, and one more millisecond makes the full 30,000.
  jest.setSystemTime(NOW - 7_200_000);
  await jest.advanceTimersByTimeAsync(29_999);
  expect(await checkIn()).toEqual({ success: false, error: 'Așteptați 30 secunde înainte de un alt check-in' });
  await jest.advanceTimersByTimeAsync(1);
  expect(await checkIn()).toMatchObject({ success: true });
});

test('the last hundred are kept, and each worker sees his own', async () => {
  // Timestamps run from 0 to 99. The check-in makes 101 records, the one with timestamp 0 falls
  // out, and the new one stands at index 99.
  const earlier = Array.from({ length: 100 }, (_, index) => ({ workerId: 'ion', timestamp: index }));
  await keyValue.setItem('@manual_checkin_history', JSON.stringify(earlier));
  await checkIn('ana', 'la poartă');
  const history = await service.getHistory();
  expect([history.length, history[0]!.timestamp, history[99]!.notes]).toEqual([100, 1, 'la poartă']);
  expect(await service.getHistory('ana')).toHaveLength(1);
});
