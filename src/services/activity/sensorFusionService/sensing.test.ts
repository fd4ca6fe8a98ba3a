/*
 * Drives the whole sensing service against a simulated phone and clock, from starting the sensors
 * to the final verdict, and checks two pure helpers by table. Most scenarios go through move,
 * which sets a gait, starts the service, feeds it steps and GPS fixes while time passes, and
 * returns the classification. The cases cover missing sensors, the events that must end sensing,
 * overlapping starts, background time, and a model that overrules, yields to or is merely compared
 * with the rules.
 */
import { phone } from '@simulator/testing/phone';
import { motion } from '#platform/motion';
import { TRACKING_CONFIG } from '@/config/trackingConfig';
import { offlineV2Store } from '@/database/offlineV2';
import { activityRecognitionCoreModule } from '@/services/activityRecognitionCore/module';
import { MLActivityClassifier } from '../mlActivityClassifier';
import { onShift, pass, SECOND, SHIFT_END, signIn } from '../testing';
import { samplingIntervalMs } from './capture';
import { SensorFusionService } from './index';
import { classifyRotationType } from './metrics';

const world = onShift();
/**
 * Tests switch flags on the shared TRACKING_CONFIG, so its first values are copied here and put
 * back before each test. The copy is shallow: a nested object changed in place would not be
 * restored.
 */
const settings = { ...TRACKING_CONFIG };
let fusion: SensorFusionService;

beforeEach(() => {
  Object.assign(TRACKING_CONFIG, settings);
  phone.application.setState('active');
  fusion = new SensorFusionService();
});

async function move(gait: Parameters<typeof phone.motion.set>[0], stepRate: number, speed: number) {
  phone.motion.set(gait);
  await fusion.start();
  fusion.updateStepRate(stepRate);
  // Three fixes, five seconds apart, over 15 seconds of simulated time. Latitude grows by about
  // one degree for each 111 km, so at 13 m/s the fixes span 130 m, beyond the 50 m that still
  // counts as staying in place. At 1.4 m/s they span 14 m, and the step rate has to rule out
  // standing still.
  for (let second = 0; second < 15; second += 5) {
    fusion.updateGpsData(speed, 44.48 + (speed * second) / 111_000, 26.1);
    await pass(5 * SECOND);
  }
  return fusion.classifySensorData();
}

test.each([
  ['still', 0, 0, 'stationary'],
  ['walking', 1.9, 1.4, 'walking'],
  ['running', 2.8, 3.3, 'running'],
  ['stairsUp', 1.5, 0.4, 'stairs_up'],
  ['stairsDown', 1.7, 0.5, 'stairs_down'],
  ['driving', 0, 13, 'vehicle'],
  // Who takes no steps and stays in place is stationary, whatever his arms do.
  ['working', 0, 0, 'stationary'],
] as const)('the readings of "%s" are recognised', async (gait, stepRate, speed, activity) => {
  expect(await move(gait, stepRate, speed)).toMatchObject({ activity, classificationSource: 'rules' });
});

test('a phone with nothing but an accelerometer still classifies, and one without any says unknown', async () => {
  const isAvailable = jest.spyOn(motion, 'isAvailable').mockImplementation(async (name) => name === 'accelerometer');
  // The missing gyroscope earns no points, so its share is 0 while the other parts still carry the
  // verdict.
  expect(await move('walking', 1.9, 1.4)).toMatchObject({ activity: 'walking', sensorContributions: { gyroscope: 0 } });
  fusion.stop();
  isAvailable.mockResolvedValue(false);
  expect(await move('walking', 1.9, 1.4)).toMatchObject({ activity: 'unknown', confidence: 0 });
});

test.each([
  ['a withdrawal', async () => signIn('ion', false)],
  ['another worker', () => world.handTo('andrei')],
  [
    'the end of the hours',
    async () => {
      jest.setSystemTime(SHIFT_END);
      await pass(SECOND);
    },
  ],
])('%s ends the sensing and disarms the native classifier', async (_, happen) => {
  const arm = jest.spyOn(activityRecognitionCoreModule, 'setBackgroundClassifier');
  // Two starts at once must end in one set of listeners: two, not four.
  await Promise.all([fusion.start(), fusion.start()]);
  expect(world.listening).toBe(2);
  await happen();
  expect([world.listening, fusion.isRunning, arm.mock.lastCall]).toEqual([0, false, [false]]);
});

test('a start that fails after it was overtaken leaves the newer one running', async () => {
  let fail!: (error: Error) => void;
  // Holds back the first lookup only; the second start gets the usual answer. The promise runs its
  // executor at once, so "fail" is set before anything calls it.
  jest.mocked(offlineV2Store.getOpenCanonicalSessionForWorker).mockReturnValueOnce(
    new Promise((_, reject) => {
      fail = reject;
    }),
  );
  const older = fusion.start();
  fusion.stop();
  await fusion.start();
  // The older start fails after the newer one is up, so clean-up that ignored which start it
  // belongs to would stop the wrong one.
  fail(new Error('ledger'));
  await expect(older).rejects.toThrow('ledger');
  expect([fusion.isRunning, world.listening]).toEqual([true, 2]);
});

test('nothing is classified in the background, and old readings are not classified after it', async () => {
  const heard = jest.fn();
  await move('walking', 1.9, 1.4);
  fusion.onClassification(heard);
  // The listener is added after the readings exist, and 31 seconds then pass in the background
  // without a verdict.
  phone.application.setState('background');
  await pass(31 * SECOND);
  expect(heard).not.toHaveBeenCalled();
  phone.application.setState('active');
  await pass(1600);
  // The nested arrays must match in length as well, so this demands exactly one call after the
  // return, and its verdict is unknown because the walking readings are too old.
  expect(heard.mock.calls).toMatchObject([[{ activity: 'unknown' }]]);
});

describe('with the model switched on', () => {
  function withModel(scores: Record<string, number>) {
    // The model answers every window with the same row of scores. Labels and scores come from one
    // object in the same key order, so each score meets its own label.
    const model = { run: () => [Object.values(scores)] };
    const port = { runner: () => ({ load: async () => model }), readAsset: () => ({ labels: Object.keys(scores) }) };
    fusion = new SensorFusionService(new MLActivityClassifier(port));
  }
  beforeEach(() => {
    // The outer beforeEach runs first and restores the settings, so this flag does not reach the
    // tests outside this block.
    TRACKING_CONFIG.enableMLClassification = true;
  });

  test('a build without one goes by the rules and says why', async () => {
    const model = new MLActivityClassifier();
    fusion = new SensorFusionService(model);
    expect((await move('walking', 1.9, 1.4)).classificationSource).toBe('rules');
    expect(model.loadError).toMatch(/runner is unavailable/);
  });

  test.each([
    ['overrules the rules', { carrying: 0.6, lifting: 0.4 }, 'walking', 'carrying', 'ml'],
    ['is not sure enough', { carrying: 0.39, lifting: 0.3 }, 'walking', 'walking', 'rules'],
    ['fails a gate', { vehicle: 0.9 }, 'walking', 'walking', 'rules'],
    ['cannot overrule stairs', { carrying: 0.9 }, 'stairsUp', 'stairs_up', 'rules'],
  ] as const)('a model %s', async (_, scores, gait, activity, classificationSource) => {
    // Replaces the service, so it has to run before move starts it. At the speed of 1 m/s used
    // here a vehicle fails its gate of more than 3 m/s, even with a model score of 0.9.
    withModel(scores);
    expect(await move(gait, 1.6, 1)).toMatchObject({ activity, classificationSource });
  });

  test('a model on trial is only compared, and the comparison outlives the visit', async () => {
    TRACKING_CONFIG.enableMLShadowMode = true;
    withModel({ carrying: 0.9 });
    expect((await move('walking', 1.9, 1.4)).activity).toBe('walking');
    fusion.stop();
    // Read after the stop, which shows that stopping does not clear the record. A rate of 1 means
    // that every comparison was a disagreement.
    expect(fusion.getShadowModeStats()).toMatchObject({
      disagreementRate: 1,
      lastComparison: { mlConfidence: 90, protectedReason: 'rule_authority', returnedLiveActivity: 'walking' },
      topDisagreements: [{ mlActivity: 'carrying', ruleActivity: 'walking' }],
    });
  });
});

test('tuning and overrides hold until the stop', async () => {
  fusion.setClassifierTuning({ confidenceFloor: 99, minConfidenceScore: '0' });
  expect((await move('walking', 1.9, 1.4)).activity).toBe('unknown');
  fusion.stop();
  // Lifting has no hard gate, and 1.9 steps a second lies in the new range, so steps alone earn 10
  // * 9 = 90 points. Walking can reach no more than 73 with its own pattern.
  fusion.setThresholdOverrides({ lifting: { steps: { rateRange: [1, 3], weight: 9 } } });
  expect((await move('walking', 1.9, 1.4)).activity).toBe('lifting');
});

// 10 Hz is 1000 / 10 = 100 ms. 100 Hz would be 10 ms but is held at 20, and 0.5 Hz would be 2000
// ms but is held at 1000. The text '10' gives 20 and not 100. On low battery 50 Hz is slowed to
// 100 ms, while 4 Hz is slower already and stays at 250.
test.each([
  [10, false, 100],
  [100, false, 20],
  [0.5, false, 1000],
  ['10', false, 20],
  [50, true, 100],
  [4, true, 250],
])('%j Hz with low battery %j is read every %d ms', (hertz, isLow, interval) => {
  expect(samplingIntervalMs(hertz, isLow)).toBe(interval);
});

// The middle rows have no leading axis, so their totals of 0.3 and 0.15 decide on either side of
// 0.2.
test.each([
  [0.3, 0.1, 0.1, 'wrist'],
  [0.1, 0.1, 0.1, 'arm'],
  [0.05, 0.05, 0.05, 'body'],
  [0.01, 0.01, 0.01, 'none'],
])('rotations of %d, %d and %d are of the kind "%s"', (roll, pitch, yaw, kind) => {
  expect(classifyRotationType(roll, pitch, yaw)).toBe(kind);
});
