/*
 * Runs the collection service on a simulated phone under controlled time, and checks which samples
 * it stores, when it synchronises and how a visit ends or gives way to the next. The later tests
 * take the sample writer, the summary, the classification rules and the position filter by
 * themselves. The shared world holds the stored rows, the open visit and the number of listeners,
 * while each test gets a new service.
 */
import { phone } from '@simulator/testing/phone';
import { offlineDb } from '@/database/asyncStorageDb';
import { attendanceCoreModule } from '@/services/attendanceCore';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { activitySegmentService } from '../activitySegmentService';
import { sensorFusionService } from '../sensorFusionService';
import { HOUR, ION, onShift, pass, SECOND, SHIFT_END, signIn } from '../testing';
import { GPSKalmanFilter } from './GPSKalmanFilter';
import { SampleHistory } from './history';
import { ActivityCollectionService, type ActivitySample } from './index';
import { chooseSource, classifyActivity } from './rules';
import { SampleWriter } from './sampleWriter';

const world = onShift();
let collection: ActivityCollectionService;

beforeEach(() => {
  collection = new ActivityCollectionService();
});

/**
 * The defaults name the visit that is open in the world; other ids have to be refused unless
 * world.visit is changed first.
 */
const start = (projectId = 'north', entryId = 'first') =>
  collection.startCollection('ion', projectId, entryId, { lat: 44.48, lng: 26.1, radius: 100 }, 'firm');
/**
 * The reason for taking a sample is kept inside the JSON of its motion metrics.
 */
const reasons = () => world.rows.map((row) => JSON.parse(row.motion_metrics!).reason);

test('a visit is sampled faster while the worker walks, and its stop takes the last sample and sums it up', async () => {
  const lastEvaluatedFix = { latitude: 44.48, longitude: 26.1, speedMps: 1.4, ageMs: 0 };
  jest.mocked(attendanceCoreModule.getUiProjection).mockResolvedValue({ lastEvaluatedFix } as never);
  // Two starts at the same moment have to end in one run; a second one would add rows to the list
  // of reasons below.
  await Promise.all([start(), start()]);
  phone.motion.set('walking');
  await pass(46 * SECOND);
  const summary = await collection.stopCollection();
  expect(reasons()).toEqual(['interval', 'warmup', 'interval', 'interval', 'interval', 'shutdown']);
  expect(world.rows[0]).toMatchObject({
    time_entry_id: 'first',
    activity_type: 'walking',
    latitude: 44.48,
    rawRetentionVersion: 1,
  });
  // 0.25 active minutes are 15 of the 46 seconds that passed.
  expect(summary).toMatchObject({ totalSteps: 87, activeMinutes: 0.25, zonesVisited: [expect.any(String), 'site'] });
  expect([world.listening, collection.getState().isCollecting]).toEqual([0, false]);
});

test('who stands still is sampled once a minute, though two timers ask for it', async () => {
  const fix = { lastEvaluatedFix: null } as never;
  // The answer takes a second, so the other timer can ask while a sample is still being made.
  jest
    .mocked(attendanceCoreModule.getUiProjection)
    .mockImplementation(() => new Promise((answer) => setTimeout(() => answer(fix), SECOND)));
  await start();
  // The time allows five rows, at 0 to 4 minutes after the first. An extra row from the second
  // timer would break the exact list.
  await pass(31 * SECOND + 4 * 60 * SECOND);
  expect(world.rows.map(({ timestamp }) => timestamp - world.rows[0]!.timestamp)).toEqual(
    [0, 1, 2, 3, 4].map((minutes) => minutes * 60 * SECOND),
  );
});

test('a question to the core that ran out of time costs the sample no position', async () => {
  // Only one question is refused, and the first row must have its latitude all the same.
  jest.mocked(attendanceCoreModule.getUiProjection).mockRejectedValueOnce(new Error('getUiProjection_timeout'));
  await start();
  await pass(30 * SECOND);
  expect(world.rows[0]).toMatchObject({ latitude: 44.48 });
});

test('a visit that goes on is synchronised every five minutes', async () => {
  jest.spyOn(offlineSyncService, 'isUpToDate').mockResolvedValue(true);
  await start();
  await pass(4 * 60 * SECOND);
  // Forgets the calls of the first four minutes, so that only the periodic one at the fifth minute
  // falls into the two that follow.
  jest.mocked(offlineSyncService.sync).mockClear();
  await pass(2 * 60 * SECOND);
  expect(offlineSyncService.sync).toHaveBeenCalledTimes(1);
});

test('nothing starts for a visit that is not the open one', async () => {
  // First the project is wrong, then the entry of the right project: both have to match the open
  // visit.
  await start('south');
  await start('north', 'older');
  expect([world.listening, collection.getState().workerId]).toEqual([0, null]);
  // A company id of blanks counts as missing, and is refused with an error instead of silently.
  await expect(collection.startCollection('ion', 'north', 'first', null, ' ')).rejects.toThrow(
    'company_scope_required',
  );
});

// In the first row the visit is stopped before the next one starts; in the second the new start
// has to replace it.
test.each([
  ['after a stop', true],
  ['without one', false],
])('a slow server neither delays nor wipes the next visit, %s', async (_, isStopped) => {
  await start();
  await pass(31 * SECOND);
  let answer!: (result: never) => void;
  // The synchronisation stays pending until answer is called, so the second visit begins while the
  // first still waits for the server.
  jest.mocked(offlineSyncService.sync).mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  const stopped = isStopped ? collection.stopCollection() : null;
  world.visit = { projectId: 'south', entryId: 'second' };
  await start('south', 'second');
  await pass(SECOND);
  // The first visit can finish only now, with the second already running. Its remaining work must
  // not touch the state of its successor.
  answer(undefined as never);
  expect((await stopped)?.projectId).toBe(isStopped ? 'north' : undefined);
  await pass(30 * SECOND);
  activitySegmentService.onClassification({ activity: 'stationary', confidence: 80, features: {} }, null);
  // Both the stored row and the current segment have to carry the second visit's ids; leftovers of
  // the first would show here.
  expect(world.rows.at(-1)).toMatchObject({ project_id: 'south', time_entry_id: 'second' });
  expect(activitySegmentService.getCurrentSegment()).toMatchObject({ projectId: 'south', timeEntryId: 'second' });
  // A subscription left over from the first visit would raise this number.
  expect(world.listening).toBe(2);
});

test('the server’s id binds only the visit that it is for, and does not restart it', async () => {
  await start();
  // The second argument is the local entry that the id was issued for. It is not the one being
  // collected, so the id is ignored.
  collection.setTimeEntryId('of an older visit', 'older');
  expect(collection.getState().timeEntryId).toBe('first');
  collection.setTimeEntryId('server', 'first');
  // The same local entry is started again after its id has been replaced. It has to be recognised
  // by the local id, or the visit would begin anew.
  await start();
  expect(collection.getState()).toMatchObject({ timeEntryId: 'server', localEntryId: 'first' });
});

test.each([
  ['a withdrawal', async () => signIn('ion', false)],
  ['the end of the hours', () => pass(SECOND)],
])('%s stops it without a last sample', async (_, happen) => {
  // The shift ends 32 seconds later: the run lives through the first 31, and the second row then
  // passes the one that is left.
  jest.setSystemTime(SHIFT_END - 32 * SECOND);
  await start();
  await pass(31 * SECOND);
  await happen();
  await pass(HOUR);
  // Sampling is no longer permitted at that point, so a shutdown row would be one too many. The
  // partial summary is still stored.
  expect([world.listening, reasons().includes('shutdown')]).toEqual([0, false]);
  expect(JSON.parse(world.stored.get('@activity_partial_summary')!)).toMatchObject({ workerId: 'ion' });
});

test('the step rate falls when the pedometer has gone silent', async () => {
  const told = jest.spyOn(sensorFusionService, 'updateStepRate');
  await start();
  phone.motion.set('walking');
  await pass(5 * SECOND);
  phone.motion.set('still');
  // The rate is reset 30 seconds after the last reading: at 29 it still stands, and two seconds
  // more bring the 0.
  await pass(29 * SECOND);
  expect(told.mock.lastCall![0]).toBeGreaterThan(0);
  await pass(2 * SECOND);
  expect(told.mock.lastCall).toEqual([0]);
});

test('a row has no position while the permission is gone, or the fix too old', async () => {
  collection.setGpsAvailable(false);
  await start();
  await pass(30 * SECOND);
  // The sample in memory keeps its position; it is the stored row that must go without one.
  expect(collection.getSamples()[0]!.latitude).toBe(44.48);
  await collection.stopCollection();
  // One millisecond over two minutes is already too old for a row.
  const lastEvaluatedFix = { latitude: 44.48, longitude: 26.1, ageMs: 120_001 };
  jest.mocked(attendanceCoreModule.getUiProjection).mockResolvedValue({ lastEvaluatedFix } as never);
  await start();
  await pass(30 * SECOND);
  expect(world.rows.map(({ latitude }) => latitude)).toEqual(world.rows.map(() => null));
  expect([world.rows.at(-1)!.provider, collection.getGpsHealth().consecutiveSkips]).toEqual(['unknown', 1]);
});

test('rows that the storage refused are all stored later, also those beyond the queue', async () => {
  jest.spyOn(console, 'error').mockImplementation(() => undefined);
  const writer = new SampleWriter();
  // Each round refuses one insert. Adding n gives the rows different timestamps, so the set at the
  // end counts distinct rows and duplicates cannot hide a loss.
  for (let n = 0; n < 130; n += 1) {
    jest.mocked(offlineDb.insertLocationSample).mockRejectedValueOnce(new Error('full'));
    await writer.store({ company_id: 'firm', worker_id: 'ion', project_id: 'north', timestamp: Date.now() + n });
  }
  await writer.retry();
  await writer.retry();
  expect(new Set(world.rows.map(({ timestamp }) => timestamp)).size).toBe(130);
});

describe('the summary', () => {
  function summarise(seconds: number[]) {
    const history = new SampleHistory();
    for (const second of seconds) {
      // A degree of latitude is about 111,195 m, so each second moves the position by one metre
      // and the expected distance in metres equals the seconds.
      const sample = { timestamp: second * SECOND, latitude: 44 + second / 111_195, longitude: 26, cumulativeSteps: 0 };
      history.append({ ...sample, activityType: 'walking', isStationary: false } as ActivitySample);
    }
    const context = { ...ION, projectId: 'north', timeEntryId: null, geofence: null };
    return {
      ...history.generateDailySummary(context, { startedAt: 0, floorsClimbed: 0, now: 0 }),
      kept: history.samples.length,
    };
  }

  // 2001 samples, 5 s apart, span 2000 × 5 = 10,000 s and as many metres. Only 1802 are kept, so
  // the time and distance of those dropped must have been added up before they went.
  test.each([
    [2001, 1802],
    [3001, 1807],
  ])('counts each second and metre of %d samples once', (count, kept) => {
    const seconds = (count - 1) * 5;
    expect(summarise(Array.from({ length: count }, (_, n) => n * 5))).toMatchObject({
      kept,
      activeMinutes: seconds / 60,
      totalDistanceMeters: expect.closeTo(seconds, 0),
    });
  });

  // In the first row a gap of ten minutes between two samples counts as only five active ones.
  test.each([
    [[0, 600], 5],
    [[600, 660], 10],
  ])('of samples at %j s has %d active minutes', (seconds, minutes) => {
    expect(summarise(seconds).activeMinutes).toBe(minutes);
  });
});

// At the same 5 m/s the steps decide: 1 means a vehicle, 2 walking and 3 running. With 2 steps, 3
// m/s is cycling instead.
test.each([
  [5, 1, true, 'vehicle'],
  [5, 2, true, 'walking'],
  [5, 3, true, 'running'],
  [3, 2, true, 'cycling'],
  [5, 0, false, 'stationary'],
])('%d m/s and %d steps, fresh %j, is %s', (speed, stepsSinceLast, isFresh, activity) => {
  expect(classifyActivity({ speed, stepsSinceLast }, isFresh)).toBe(activity);
});

// A confidence of 30 is not enough and 31 is. An unknown activity falls back even at 80, under a
// source name of its own.
test.each([
  ['carrying', 31, 'sensor_fusion'],
  ['carrying', 30, 'gps_fallback'],
  ['unknown', 80, 'sensor_fusion_unknown_fallback'],
])('a fresh "%s" at %d has the source %s', (activity, confidence, source) => {
  expect(chooseSource({ activity, confidence, intensity: 'low' }, true)).toBe(source);
});

// In the first row 1 m is raised to 3 m, a variance of 9. No time passes, so both fixes weigh the
// same and 4.5 is left.
test.each([
  [1, 0, Math.sqrt(4.5)],
  [10, 1000, 9.5346],
])('two fixes of %d m, %d ms apart, are smoothed', (accuracy, later, smoothed) => {
  const filter = new GPSKalmanFilter();
  filter.process(44, 26, accuracy, 0);
  expect(filter.process(44, 26, accuracy, later).accuracy).toBeCloseTo(smoothed, 3);
});
