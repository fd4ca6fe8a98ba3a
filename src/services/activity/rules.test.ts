/*
 * Pins down the borderline behaviour of the activity rules: which claims are believed, when the
 * model answers, how readings, shifts, anomalies and breaks are judged. Values are mostly chosen
 * in pairs on either side of a limit, so a shifted threshold fails exactly one row. Where
 * toMatchObject is used, fields left out are free, but an array must still match in length. Some
 * tests build up state in a service or in the simulated phone step by step, so the order of their
 * statements matters.
 */
import { phone } from '@simulator/testing/phone';
import { keyValue } from '#platform/keyValue';
import { deriveDeviceFamily, normalizeActivitySourceLane } from '@/utils/activityVocabulary';
import type { DailyActivitySummary } from './activityCollectionService';
import { MLActivityClassifier } from './mlActivityClassifier';
import { buildActivityClaimsFromObservation, evaluateActivityClaimReliability } from './unused/activityClaims';
import { createCircularBuffer } from './unused/activityClassificationService';
import { classifyReadings, estimateFundamentalFrequency } from './unused/activityClassificationService/classify';
import { anomalyDetectionService } from './unused/anomalyDetectionService';
import { lunchBreakDetectionService } from './unused/lunchBreakDetectionService';
import { SmartStartService } from './unused/smartStartService';
import { isWorkTime, reminderTime } from './unused/smartStartService/schedule';

/**
 * In milliseconds, like the timestamps it is combined with.
 */
const MINUTE = 60_000;
/**
 * Calls make with 0 up to count - 1, so a series can depend on its position.
 */
const times = <T>(count: number, make: (index: number) => T) => Array.from({ length: count }, (_, n) => make(n));

describe('claims', () => {
  // The observation the rows share; each row adds only its own confidence and context.
  const seen = { activity: 'running', timestamp: 1, sourceLane: 'sensor_fusion' } as const;
  const good = { placementSupport: 'supported', backgroundState: 'foreground' } as const;

  // The rows also fix which reason wins when several apply. With low battery and background both
  // set, the answer is low_battery_degraded, so the battery is judged before the background.
  // Walking turns from abstained to authoritative between 54 and 55, while carrying stays advisory
  // even at 10.
  test.each([
    ['carrying', 10, null, 'advisory', null],
    ['walking', 55, good, 'authoritative', null],
    ['walking', 54, good, 'abstained', 'low_confidence'],
    ['walking', 80, null, 'abstained', 'unsupported_placement'],
    ['walking', 80, { declaredPlacement: 'belt' }, 'abstained', 'insufficient_context'],
    ['stairs_up', 80, { ...good, placementSupport: 'degraded' }, 'abstained', 'unsupported_placement'],
    [
      'stairs_up',
      80,
      { ...good, isLowBatteryMode: true, backgroundState: 'background' },
      'abstained',
      'low_battery_degraded',
    ],
    ['stairs_up', 80, { ...good, backgroundState: 'background' }, 'abstained', 'background_coarse_only'],
    ['on_site', null, { isOnSite: true }, 'authoritative', null],
  ] as const)('%s at %j in %j is %s', (claim, confidence, context, authorityStatus, abstainReason) => {
    expect(evaluateActivityClaimReliability(claim, { ...seen, confidence, context })).toMatchObject({
      authorityStatus,
      abstainReason,
    });
  });

  // The observation itself has no context, so the claim is made but abstains. The single expected
  // element also shows that running adds no claim of its own here.
  test('being on site is derived from the option, but believed only from the context', () => {
    expect(buildActivityClaimsFromObservation(seen, { isOnSite: true })).toMatchObject([
      { claimType: 'on_site', derived: true, abstainReason: 'missing_site_freshness' },
    ]);
  });

  // Case, surrounding spaces and a trailing _ML make no difference to a lane, and an unknown lane
  // or a blank phone name gives null instead of a guess.
  test('sources and phones are named alike, however they are spelled', () => {
    expect([' sensor_fusion_ML ', 'manual', 'gps'].map(normalizeActivitySourceLane)).toEqual([
      'sensor_fusion',
      'manual_label',
      null,
    ]);
    expect(['SM-A52', 'Xiaomi Redmi 9', 'Nokia G21', ' '].map(deriveDeviceFamily)).toEqual([
      'samsung_galaxy',
      'xiaomi_redmi',
      'nokia',
      null,
    ]);
  });
});

test('a model is loaded once, and answers only a window and scores that fit it', async () => {
  // The runner reads this variable at each run, so assigning it later changes the model's output
  // without loading again.
  let scores = [0.4, 0.4, 0.2];
  const load = jest.fn(async () => ({ run: () => [scores] }));
  // The label dancing is no known activity and takes no score. The three scores therefore fall to
  // stationary, walking and running, which is why running gets 20 percent, and the tie at 0.4 goes
  // to stationary, the first.
  const labels = ['stationary', 'dancing', 'walking', 'running'];
  const model = new MLActivityClassifier({ runner: () => ({ load }), readAsset: () => ({ labels }) });
  const window = new Float32Array(768);
  // Both calls start before either has finished, so the second has to join the load under way for
  // the count to stay at one.
  await Promise.all([model.initialize(), model.initialize()]);
  expect(load).toHaveBeenCalledTimes(1);
  expect(model.classify(window)).toMatchObject({
    activity: 'stationary',
    confidence: 40,
    allProbabilities: { running: 20, vehicle: 0 },
  });
  // One value too few (767) and a window full of NaN are both refused with null, not with an
  // unknown activity.
  expect([model.classify(window.slice(1)), model.classify(window.map(() => Number.NaN))]).toEqual([null, null]);
  // One score for three usable labels cannot be assigned, so the whole answer is dropped.
  scores = [1];
  expect(model.classify(window)).toBeNull();
});

test('the accelerometer alone tells rest, and the beat of a movement', () => {
  // A constant 1 g along one axis is a phone lying still. Nineteen such readings are too few to
  // say so, a hundred give full confidence.
  const atRest = (count: number) => classifyReadings(times(count, () => ({ x: 0, y: 0, z: 1 })));
  expect([atRest(19), atRest(100)]).toMatchObject([
    { activity: 'unknown', confidence: 0 },
    { activity: 'stationary', confidence: 100 },
  ]);
  // The sine repeats every 5 samples; at 10 samples a second that is 0.5 s a beat, hence 2 Hz.
  expect(
    estimateFundamentalFrequency(
      times(100, (n) => Math.sin((n * 2 * Math.PI) / 5)),
      10,
    ),
  ).toBe(2);
  const ring = createCircularBuffer<number>(3);
  for (const value of [1, 2, 3, 4]) ring.push(value);
  expect([...ring]).toEqual([2, 3, 4]);
});

describe('smart start', () => {
  // The shift runs past midnight, so its end is a smaller time of day than its start.
  const night = { workDays: [1], startTime: '22:00', endTime: '06:00' };

  // 8 June 2026 is a Monday, the only work day. Both 23:00 and 05:00 on that date count, so the
  // hours before 06:00 are judged by the weekday they fall on. Noon lies outside the shift, and
  // the 9th is a Tuesday.
  test.each([
    [8, 23, true],
    [8, 5, true],
    [8, 12, false],
    [9, 23, false],
  ])('June %d at %d is work time: %j', (day, hour, isIt) => {
    expect(isWorkTime(night, new Date(2026, 5, day, hour))).toBe(isIt);
  });

  // The reminder comes 15 minutes ahead and counts weekdays from Sunday as 1. A start at 07:00
  // gives Monday (2) at 06:45; a start at 00:10 slips back over midnight to Sunday (1) at 23:55.
  test.each([
    ['07:00', { weekday: 2, hour: 6, minute: 45 }],
    ['00:10', { weekday: 1, hour: 23, minute: 55 }],
  ])('a Monday that starts at %s is announced in time', (startTime, at) => {
    expect(reminderTime({ ...night, startTime }, 1)).toEqual(at);
  });

  test('decides by the position where it may, else leaves it to the worker', async () => {
    const service = new SmartStartService();
    service.setWorkSites([{ id: 'north', name: 'Nord', latitude: 44.48, longitude: 26.1, radius: 50 }]);
    // This has to come before the permission is granted, as it checks the answer without a
    // position.
    expect(await service.makeCheckInDecision()).toMatchObject({ shouldCheckIn: false, method: 'manual' });
    phone.permissions.set('locationForeground', 'granted');
    // 0.0003 degrees of latitude are about 33 m, inside the radius of 50 m. The later 0.0015
    // degrees are about 167 m and lie outside it.
    phone.position.place({ latitude: 44.4803, longitude: 26.1 });
    expect(await service.makeCheckInDecision()).toMatchObject({ shouldCheckIn: true, reason: 'La 33m de Nord' });
    phone.position.place({ latitude: 44.4815, longitude: 26.1 });
    expect(await service.makeCheckInDecision()).toMatchObject({ shouldCheckIn: false, method: 'gps' });
    expect(await service.checkWorkSiteWiFi()).toMatchObject({ siteId: 'north' });
  });
});

describe('anomalies', () => {
  // Active and stationary minutes together make the 8 hours of the day. The cast allows the other
  // fields of a summary to be left out.
  const day = (activeMinutes: number, totalSteps: number) =>
    ({
      activeMinutes,
      stationaryMinutes: 480 - activeMinutes,
      breakMinutes: 0,
      hoursWorked: 8,
      totalSteps,
      totalDistanceMeters: 0,
      floorsClimbed: 0,
    }) as DailyActivitySummary;

  test('a day is judged against the worker’s own, once there are enough of them', async () => {
    const idle = day(5, 100);
    // Asked before a baseline exists; the same idle day is judged again after ten updates, so only
    // the baseline differs.
    expect(await anomalyDetectionService.analyzeActivity(idle, 'ion')).toMatchObject({
      status: 'insufficient_data',
      confidenceScore: 30,
    });
    for (let n = 0; n < 10; n += 1) await anomalyDetectionService.updateBaseline('ion', day(280 + n, 16_000));
    // 100 steps in 8 hours are 12.5 an hour, shown as 13, against 16,000 / 8 = 2000 in the
    // baseline.
    expect(await anomalyDetectionService.analyzeActivity(idle, 'ion')).toMatchObject({
      confidenceScore: 65,
      anomalies: [
        { description: 'Pași pe oră sub așteptări: 13 vs 2000 (media)' },
        { type: 'high_stationary' },
        { type: 'uniform_activity', severity: 'warning' },
      ],
    });
    const inexact = times(10, (timestamp) => ({ timestamp, activityType: 'walking', accuracy: 60 }));
    expect(await anomalyDetectionService.analyzeActivityWithFusion(day(285, 16_000), 'ion', inexact)).toMatchObject({
      status: 'normal',
      isNormal: false,
      confidenceScore: 85,
    });
  });

  test('a baseline that cannot be read is not replaced', async () => {
    // JSON cut off in the middle. The update has to resolve without writing, since a fresh
    // baseline would overwrite what is stored.
    await keyValue.setItem('@worker_baseline_andrei', '{"sample');
    await anomalyDetectionService.updateBaseline('andrei', day(280, 16_000));
    expect(await keyValue.getItem('@worker_baseline_andrei')).toBe('{"sample');
  });
});

describe('breaks', () => {
  // Three fixes, 9, 6 and 3 minutes old. The offset runs north because a degree of latitude has
  // nearly the same length everywhere, about 111,195 m, whatever the longitude.
  const resting = (metresNorth: number, speeds = [0, 0, 0]) =>
    speeds.map((speed, n) => ({
      timestamp: Date.now() - (9 - 3 * n) * MINUTE,
      latitude: 44 + metresNorth / 111_195,
      longitude: 26,
      speed,
    }));

  test('a movement in between is no break', () => {
    expect(
      [
        [0, 0, 0],
        [0, 1, 0],
      ].map((speeds) => lunchBreakDetectionService.detectSingleWorkerBreak(resting(0, speeds))),
    ).toEqual([true, false]);
  });

  // The limit for resting together lies between 49 and 51 m; beyond it only the first worker is
  // named and confidence falls from 95 to 55. The 9 minutes reach from the oldest fix until now,
  // not just to the last fix.
  test.each([
    [49, ['ion', 'andrei'], 95],
    [51, ['ion'], 55],
  ])('two who rest %d m apart give a break of %j', (metres, workersOnBreak, confidence) => {
    const suggestion = lunchBreakDetectionService.detectLunchBreak(
      new Map([
        ['ion', resting(0)],
        ['andrei', resting(metres)],
      ]),
    );
    expect(suggestion).toMatchObject({ workersOnBreak, confidence: expect.closeTo(confidence), durationMinutes: 9 });
  });

  test('a break stays under the day on which it began', async () => {
    const startTime = new Date('2026-06-10T20:50:00Z');
    // The start is given, while the end is set by endLunchBreak, which takes no time. The record
    // has to be found under the date of the start and carry both.
    await lunchBreakDetectionService.recordLunchBreak('ion', 'north', startTime, true);
    await lunchBreakDetectionService.endLunchBreak('ion');
    expect(await lunchBreakDetectionService.getBreakRecords('ion', '2026-06-10')).toMatchObject([
      { startTime, endTime: expect.any(Date) },
    ]);
  });
});
