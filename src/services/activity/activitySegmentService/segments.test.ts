import { keyValue } from '#platform/keyValue';
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { ION, onShift, pass, SECOND, SHIFT_END, SHIFT_START } from '../testing';
import { ActivitySegmentService, compressGpsPath } from './index';

const KEY = '@activity_segments';
const HERE = { lat: 44.48, lng: 26.1 };

const world = onShift();
let service: ActivitySegmentService;

beforeEach(async () => {
  service = new ActivitySegmentService();
  await service.start('ion', 'north', 'first');
});

async function spend(activity: string, seconds: number) {
  for (let second = 0; second < seconds; second += 1) {
    service.onClassification(
      { activity, confidence: 80, features: { meanLinearAccelMag: 1, rotationMag: 0 } },
      HERE,
      1,
    );
    await pass(SECOND);
  }
}
const waiting = async (owner = ION) =>
  (await service.getUnsyncedSegmentsPage(owner)).rows.flatMap(({ segment }) => segment ?? []);
const stored = () => JSON.parse(world.stored.get(KEY)!);
const restartProcess = () => {
  service = new ActivitySegmentService();
};

test('an activity changes at its fifth reading, and a short movement is no segment', async () => {
  await spend('stationary', 3);
  await spend('walking', 4);
  await spend('stationary', 1);
  await spend('walking', 20);
  await spend('running', 8);
  expect(await service.stop()).toMatchObject([
    { ...ION, activityType: 'stationary', sampleCount: 4, totalSteps: 4, timeEntryId: 'first' },
    { activityType: 'walking', sampleCount: 16, startTime: SHIFT_START + 12 * SECOND, avgConfidence: 80 },
  ]);
});

test('the last segment is offered after the stop and after a restart, to its owner only, until it is acknowledged', async () => {
  await spend('walking', 12);
  await service.stop();
  restartProcess();
  service.setTimeEntryId('another');
  const [segment] = await waiting();
  expect(await waiting({ ...ION, workerId: 'andrei' })).toEqual([]);
  expect(await waiting({ ...ION, companyId: 'other' })).toEqual([]);
  await service.markSegmentsSyncResult([segment!.id], { state: 'retrying', nextRetryAt: Date.now() + SECOND });
  expect(await waiting()).toEqual([]);
  await pass(SECOND);
  expect(await waiting()).toMatchObject([{ timeEntryId: 'first', syncAttempts: 1 }]);
  await service.markSegmentsSynced([segment!.id]);
  restartProcess();
  expect(await waiting()).toEqual([]);
});

test('what a killed process left open ends where it was last stored, with no more of its path than it needs', async () => {
  await spend('stationary', 70);
  expect(stored().currentSegment.gpsPath).toHaveLength(2);
  restartProcess();
  expect(await waiting()).toMatchObject([{ sampleCount: 60, endTime: SHIFT_START + 59 * SECOND }]);
});

test('a closed segment survives a kill, however short the ones around it were', async () => {
  await spend('walking', 12);
  await spend('running', 5);
  restartProcess();
  expect(await waiting()).toMatchObject([{ activityType: 'walking' }]);
});

test('a store that cannot be read is never written over, and is joined with what gathered meanwhile', async () => {
  await spend('walking', 12);
  await service.stop();
  const before = world.stored.get(KEY);
  const read = jest.mocked(keyValue.getItem).getMockImplementation()!;
  jest.mocked(keyValue.getItem).mockRejectedValue(new Error('unreadable'));
  restartProcess();
  await service.start('ion', 'south');
  await spend('stationary', 40);
  await service.stop();
  expect(world.stored.get(KEY)).toBe(before);
  jest.mocked(keyValue.getItem).mockImplementation(read);
  expect(await waiting()).toMatchObject([{ projectId: 'north' }, { projectId: 'south' }]);
});

test('an acknowledgement counts whole or not at all', async () => {
  await spend('walking', 12);
  const { id } = (await service.stop())[0]!;
  await expect(service.markSegmentsSynced([id, 'other'])).rejects.toThrow('activity_segment_ack_scope_changed');
  jest.mocked(keyValue.setItem).mockRejectedValueOnce(new Error('full'));
  await expect(service.markSegmentsSynced([id])).rejects.toThrow('full');
  expect(await waiting()).toMatchObject([{ id, synced: 0, syncAttempts: undefined }]);
});

test('a cursor from before a start begins again, and a bad one is refused', async () => {
  await spend('walking', 12);
  await service.stop();
  const { after } = (await service.getUnsyncedSegmentsPage({ ...ION, limit: 0 })).rows[0]!;
  expect(await service.getUnsyncedSegmentsPage({ ...ION, after })).toEqual({ rows: [], reset: false });
  await service.start('ion', 'north');
  expect(await service.getUnsyncedSegmentsPage({ ...ION, after })).toMatchObject({ rows: [{}], reset: true });
  await expect(service.getUnsyncedSegmentsPage({ ...ION, after: { ...after, offset: -1 } })).rejects.toThrow(
    'cursor_invalid',
  );
  await expect(waiting({ ...ION, workerId: ' ' })).rejects.toThrow('owner_missing');
});

test('a segment ends with the hours, and is emptied when its retention runs out', async () => {
  await spend('stationary', 1);
  jest.setSystemTime(SHIFT_END + 5 * SECOND);
  await spend('stationary', 1);
  expect(await waiting()).toMatchObject([{ endTime: SHIFT_END, sampleCount: 1 }]);
  jest.setSystemTime(SHIFT_START + RAW_RETENTION_MS);
  expect(await waiting()).toEqual([]);
  await pass(0);
  expect(stored().closedSegments).toMatchObject([{ syncState: 'retention_expired', gpsPath: [], startLocation: null }]);
  expect(world.stored.get(KEY)).not.toContain('stationary');
});

test('before the store outgrows what Android can read, sent segments go and unsent ones stay', async () => {
  await spend('walking', 12);
  const [segment] = await service.stop();
  const sent = Array.from({ length: 3000 }, (_, n) => ({ ...segment, id: `sent${n}`, synced: 1 }));
  world.stored.set(KEY, JSON.stringify({ closedSegments: [segment, ...sent] }));
  restartProcess();
  await service.start('ion', 'north');
  expect(world.stored.get(KEY)!.length).toBeLessThan(1_500_000);
  expect(await waiting()).toMatchObject([{ id: segment!.id }]);
});

test.each([
  [3, 3],
  [5, 2],
])('a bump of 4 m leaves, within %d m, %d points', (epsilon, count) => {
  const path = [HERE, { lat: HERE.lat + 4 / 111_195, lng: 26.101 }, { ...HERE, lng: 26.102 }];
  expect(compressGpsPath(path, epsilon)).toHaveLength(count);
});
