/*
 * Drives the segment service through simulated shifts and checks what it stores, offers for
 * sending and forgets. spend feeds one reading a second while the fake clock moves on, and waiting
 * asks for what an owner still has to send. A process kill is played by replacing the service
 * while world.stored stays, so anything found afterwards came from storage. Storage faults are
 * played by making the keyValue mocks reject.
 */
import { keyValue } from '#platform/keyValue';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { HOUR, ION, onShift, pass, SECOND, SHIFT_END, SHIFT_START } from '../testing';
import { ActivitySegmentService, compressGpsPath } from './index';

const EARLIER_KEY = '@activity_segments';
const HERE = { lat: 44.48, lng: 26.1 };

const world = onShift();
let service: ActivitySegmentService;

beforeEach(async () => {
  service = new ActivitySegmentService();
  await service.start('ion', 'north', 'first');
});

/**
 * The clock moves after each reading, so 12 seconds give readings at 0 to 11 s and leave the clock
 * at 12 s.
 */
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
/**
 * A page has a null row for each place with nothing to send; flatMap drops those.
 */
const waiting = async (owner = ION) =>
  (await service.getUnsyncedSegmentsPage(owner)).rows.flatMap(({ segment }) => segment ?? []);
const storedRun = () => JSON.parse(world.stored.get('@activity_segments_run')!);
const storedDays = () => [...world.stored].filter(([key]) => key.startsWith('@activity_segments_day_'));
/**
 * The new service is not started, so the calls that follow must load the store by themselves.
 */
const restartProcess = () => {
  service = new ActivitySegmentService();
};

// The four walking readings from 3 s are broken off by the stationary one at 7 s, so they count
// for nothing and stationary has 3 + 1 = 4. Walking resumes at 8 s and its fifth reading falls at
// 12 s, which leaves 16 readings up to 27 s. Running takes over at 32 s and has lasted only 4 s at
// the stop, so it is dropped.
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
  // A later time entry must not rub off on a closed segment, which still says 'first' below.
  service.setTimeEntryId('another');
  const [segment] = await waiting();
  expect(await waiting({ ...ION, workerId: 'andrei' })).toEqual([]);
  expect(await waiting({ ...ION, companyId: 'other' })).toEqual([]);
  // Hidden while the pause lasts and offered again one second later, with the attempt counted.
  await service.markSegmentsSyncResult([segment!.id], { state: 'retrying', nextRetryAt: Date.now() + SECOND });
  expect(await waiting()).toEqual([]);
  await pass(SECOND);
  expect(await waiting()).toMatchObject([{ timeEntryId: 'first', syncAttempts: 1 }]);
  await service.markSegmentsSynced([segment!.id]);
  // Another restart shows that the acknowledgement was stored and not just remembered.
  restartProcess();
  expect(await waiting()).toEqual([]);
});

test.each([
  ['under a clock that is a day ahead', SECOND],
  ['before the clock was set back by a day', 24 * HOUR],
])('a segment that failed %s is tried again after its pause', async (_, pauseMs) => {
  await spend('walking', 12);
  await service.stop();
  const [segment] = await waiting();
  // The privacy clock now runs a day behind Date.now. By that clock the retry lies 24 h and 1 s
  // ahead in the first case and 48 h in the second, both far beyond the 30 minutes that upload.ts
  // allows, yet the segment has to come back.
  jest.mocked(attendanceCoreModule.getPrivacyClockNow).mockImplementation(() => Date.now() - 24 * HOUR);
  await service.markSegmentsSyncResult([segment!.id], { state: 'retrying', nextRetryAt: Date.now() + pauseMs });
  await pass(SECOND);
  expect(await waiting()).toHaveLength(1);
});

// The readings run from 0 to 69 s, but the last write holds those up to 59 s. The restart
// therefore finds 60 samples, and the ten after them are lost. All 60 share one position, so two
// points are enough.
test('what a killed process left open ends where it was last stored, with no more of its path than it needs', async () => {
  await spend('stationary', 70);
  expect(storedRun().currentSegment.gpsPath).toHaveLength(2);
  restartProcess();
  expect(await waiting()).toMatchObject([{ sampleCount: 60, endTime: SHIFT_START + 59 * SECOND }]);
});

test('a closed segment survives a kill, however short the ones around it were', async () => {
  await spend('walking', 12);
  await spend('running', 5);
  // The running segment began at its fifth reading and is far below 10 s, so finishSegment gives
  // null for it and only the walk remains.
  restartProcess();
  expect(await waiting()).toMatchObject([{ activityType: 'walking' }]);
});

test('a store that cannot be read is never written over, and is joined with what gathered meanwhile', async () => {
  await spend('walking', 12);
  await service.stop();
  // A copy, because world.stored itself would change along with any write and the comparison would
  // prove nothing.
  const before = new Map(world.stored);
  const read = jest.mocked(keyValue.getItem).getMockImplementation()!;
  jest.mocked(keyValue.getItem).mockRejectedValue(new Error('unreadable'));
  restartProcess();
  await service.start('ion', 'south');
  await spend('stationary', 40);
  await service.stop();
  expect(world.stored).toEqual(before);
  jest.mocked(keyValue.getItem).mockImplementation(read);
  // Once reading works again, the stored segment comes first and the one gathered in memory
  // follows.
  expect(await waiting()).toMatchObject([{ projectId: 'north' }, { projectId: 'south' }]);
});

test('an acknowledgement counts whole or not at all', async () => {
  await spend('walking', 12);
  const { id } = (await service.stop())[0]!;
  // One unknown id refuses the whole call, before the known one is touched.
  await expect(service.markSegmentsSynced([id, 'other'])).rejects.toThrow('activity_segment_ack_scope_changed');
  jest.mocked(keyValue.setItem).mockRejectedValueOnce(new Error('full'));
  await expect(service.markSegmentsSynced([id])).rejects.toThrow('full');
  // After the failed write the old values are back, even the undefined count of attempts.
  expect(await waiting()).toMatchObject([{ id, synced: 0, syncAttempts: undefined }]);
});

test('a cursor from before a start begins again, and a bad one is refused', async () => {
  await spend('walking', 12);
  await service.stop();
  // A limit of 0 is raised to 1, so there is a row to take a cursor from.
  const { after } = (await service.getUnsyncedSegmentsPage({ ...ION, limit: 0 })).rows[0]!;
  expect(await service.getUnsyncedSegmentsPage({ ...ION, after })).toEqual({ rows: [], reset: false });
  await service.start('ion', 'north');
  // Starting moved the store to a new revision, so the old offset is ignored and the page begins
  // at the first place.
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
  // The reading 5 s after the end of the shift closes the segment at SHIFT_END and is not counted
  // in it.
  expect(await waiting()).toMatchObject([{ endTime: SHIFT_END, sampleCount: 1 }]);
  jest.setSystemTime(SHIFT_START + RAW_RETENTION_MS);
  // Expired evidence is already withheld when read; the stored text is checked only after pending
  // work has had its turn.
  expect(await waiting()).toEqual([]);
  await pass(0);
  const [[, text]] = storedDays() as [[string, string]];
  expect(JSON.parse(text)).toMatchObject([{ syncState: 'retention_expired', gpsPath: [], startLocation: null }]);
  expect(text).not.toContain('stationary');
});

test('a phone of an earlier version keeps what it has not sent, and all the rest goes', async () => {
  await spend('walking', 12);
  const [segment] = await service.stop();
  // Sent rows under the old key are to vanish, while the single unsent one moves to a day key.
  const sent = Array.from({ length: 3000 }, (_, n) => ({ ...segment, id: `sent${n}`, synced: 1 }));
  world.stored.clear();
  world.stored.set(EARLIER_KEY, JSON.stringify({ closedSegments: [segment, ...sent], currentSegment: null }));
  restartProcess();
  await service.start('ion', 'north');
  expect(world.stored.has(EARLIER_KEY)).toBe(false);
  expect(storedDays()).toHaveLength(1);
  // The old key is gone by now, so the segment can only come from its day key.
  restartProcess();
  expect(await waiting()).toMatchObject([{ id: segment!.id }]);
});

test('days without a network are written each by itself, and one that Android never reads again stops no other', async () => {
  await spend('walking', 12);
  const [segment] = await service.stop();
  const [[today]] = storedDays() as [[string, string]];
  for (const daysAgo of [1, 2]) {
    // The key ends in a day number, lowered here by one or two. startTime moves by as many whole
    // days, so the store works out the same key for the segment.
    const key = today.replace(/\d+$/, (day) => `${Number(day) - daysAgo}`);
    const earlier = { ...segment, id: key, startTime: segment!.startTime - daysAgo * 24 * HOUR };
    world.stored.set(key, JSON.stringify([earlier]));
  }
  // Not JSON, so reading it fails. The store goes on without it and leaves the key where it is.
  world.stored.set(EARLIER_KEY, 'too long');
  restartProcess();
  await service.start('ion', 'north');
  jest.mocked(keyValue.setItem).mockClear();
  await spend('running', 12);
  await service.stop();
  const written = new Set(jest.mocked(keyValue.setItem).mock.calls.map(([key]) => key));
  // Today's key and the run key; the two earlier days had no change and are not written again.
  expect(written.size).toBe(2);
  restartProcess();
  expect(await waiting()).toHaveLength(4);
  expect(world.stored.get(EARLIER_KEY)).toBe('too long');
});

test.each([
  [3, 3],
  [5, 2],
])('a bump of 4 m leaves, within %d m, %d points', (epsilon, count) => {
  // The ends share a latitude and the middle lies 4 / 111,195 of a degree, about 4 m, to the
  // north. A tolerance of 3 m keeps it, one of 5 m drops it.
  const path = [HERE, { lat: HERE.lat + 4 / 111_195, lng: 26.101 }, { ...HERE, lng: 26.102 }];
  expect(compressGpsPath(path, epsilon)).toHaveLength(count);
});
