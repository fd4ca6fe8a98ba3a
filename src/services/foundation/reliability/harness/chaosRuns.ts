/*
 * Simulates a fleet whose writes go to a server or wait in a queue while random faults cut the
 * connection, and judges the outcome by lost writes and unnamed errors. One simulation serves two
 * callers: the nightly matrix of fixed scenarios and a long soak run with adjustable options. The
 * certification report runs both and passes only if both do. All randomness comes from a generator
 * seeded per run, so equal inputs give equal figures, and the clock is used only to stamp reports.
 */
import { phoneTime } from '@/utils/time';
import { toShare } from './numbers';
import { createSeededRng, randomIntInclusive } from './seededRng';

/**
 * Used when a caller names no seed. Changing it changes the figures of every default run, so they
 * can no longer be compared with earlier reports.
 */
const BASE_SEED = 20_260_220;
const SCENARIO_RECOVERY_MINUTES = 180;

export interface ChaosFaultProfile {
  networkFlapPerHour: number;
  gpsDriftPerHour: number;
  appKillPerHour: number;
  tokenInvalidationPerHour: number;
  storageDelayPerHour: number;
  /** That a fault ends as an error that nobody has named. */
  unknownFailureProbability: number;
}

const DEFAULT_FAULT_PROFILE: Readonly<ChaosFaultProfile> = {
  networkFlapPerHour: 0.6,
  gpsDriftPerHour: 1.4,
  appKillPerHour: 0.2,
  tokenInvalidationPerHour: 0.15,
  storageDelayPerHour: 0.1,
  unknownFailureProbability: 0.003,
};

export interface ChaosSimulationInput {
  seed: number;
  durationHours: number;
  workerCount: number;
  criticalOpProbabilityPerMinute: number;
  queueFlushPerMinute: number;
  recoveryWindowMinutes: number;
  faultProfile: ChaosFaultProfile;
}

/**
 * Taken from the simulation's return value, so a figure added there also appears in the scenario
 * and soak results, which spread it.
 */
export type ChaosSimulationResult = ReturnType<typeof runInternalSimulation>;

/** A model of the outbox made these figures up from a seed. No phone was measured, and none may be judged by them. */
interface Synthetic {
  synthetic: true;
}

interface ChaosFleet {
  seed: number;
  durationHours: number;
  workerCount: number;
  deviceClass: string;
}

export interface ChaosScenario extends ChaosFleet {
  testId: string;
  title: string;
  criticalOpProbabilityPerMinute: number;
  queueFlushPerMinute: number;
  faultProfile: ChaosFaultProfile;
}

type ChaosGate = 'data_loss_detected' | 'unknown_error_rate_exceeded';

export interface ChaosScenarioResult extends ChaosFleet, ChaosSimulationResult, Synthetic {
  testId: string;
  title: string;
  passed: boolean;
  gateFailures: ChaosGate[];
}

export interface NightlyChaosMatrixReport extends Synthetic {
  generatedAt: number;
  scenarioCount: number;
  passedScenarios: number;
  failedScenarios: number;
  results: ChaosScenarioResult[];
}

export interface SoakSimulationOptions extends Partial<Omit<ChaosSimulationInput, 'faultProfile'>> {
  startTimestamp?: number;
  deviceClass?: string;
  faultProfile?: Partial<ChaosFaultProfile>;
}

export interface SoakSimulationResult extends ChaosFleet, ChaosSimulationResult, Synthetic {
  testId: 'ST-RL-001';
  startedAt: number;
  acceptance: { zeroDataLoss: boolean; unknownErrorsUnderOnePercent: boolean; passed: boolean };
}

export interface ChaosCertificationReport extends Synthetic {
  generatedAt: number;
  nightlyMatrix: NightlyChaosMatrixReport;
  soak72h: SoakSimulationResult;
  passed: boolean;
}

/**
 * Rates that are not overridden keep their defaults. Only the probability is brought into range
 * here; the hourly rates are converted when a simulation starts.
 */
function mergeFaultProfile(overrides: Partial<ChaosFaultProfile> = {}): ChaosFaultProfile {
  const merged = { ...DEFAULT_FAULT_PROFILE, ...overrides };
  return { ...merged, unknownFailureProbability: toShare(merged.unknownFailureProbability) };
}

/**
 * The simulation draws once a minute, so 4.5 faults per hour become a chance of 4.5 / 60 = 0.075
 * each minute.
 */
const perMinuteProbability = (ratePerHour: number) => toShare(ratePerHour / 60);

/**
 * A fault that lasts for a while. Only those that disconnect send writes to the queue; the others
 * are counted as faults but let writes through.
 */
interface TimedFault {
  rate: keyof ChaosFaultProfile;
  minutes: readonly [shortest: number, longest: number];
  code: string;
  disconnects: boolean;
}

/** Their order is that of the draws, and so part of every figure. */
const TIMED_FAULTS: readonly TimedFault[] = [
  { rate: 'networkFlapPerHour', minutes: [3, 15], code: 'NETWORK_OFFLINE', disconnects: true },
  { rate: 'tokenInvalidationPerHour', minutes: [2, 20], code: 'SYNC_SESSION_EXPIRED', disconnects: true },
  { rate: 'appKillPerHour', minutes: [1, 6], code: 'MUTATION_TIMEOUT', disconnects: true },
  { rate: 'storageDelayPerHour', minutes: [1, 10], code: 'STORAGE_READONLY_MODE', disconnects: false },
];

/**
 * A fleet writes attendance minute by minute while faults strike it. The order of the draws decides every figure:
 * one more or one fewer, and the same seed no longer tells the same story.
 */
function runInternalSimulation(input: ChaosSimulationInput) {
  const { faultProfile, workerCount, criticalOpProbabilityPerMinute, queueFlushPerMinute } = input;
  const random = createSeededRng(input.seed);
  const driftProbability = perMinuteProbability(faultProfile.gpsDriftPerHour);
  // Each run gets its own copies with their own countdown, so the shared table is never changed
  // and one run cannot affect the next.
  const timers = TIMED_FAULTS.map((fault) => ({
    ...fault,
    probability: perMinuteProbability(faultProfile[fault.rate]),
    left: 0,
  }));
  const errorCodeCounts: Record<string, number> = {};
  let [localWrites, serverWrites, queued] = [0, 0, 0];
  let [knownFailures, unknownFailures, recoveryDrainMinutes] = [0, 0, 0];

  const recordFault = (code: string) => {
    // Drawn for every fault, even when the probability is 0. Skipping the draw in that case would
    // shift all later numbers.
    const isUnknown = random() < faultProfile.unknownFailureProbability;
    if (isUnknown) unknownFailures += 1;
    else knownFailures += 1;
    // Each fault is tallied under exactly one code, so the tallies add up to the total number of
    // faults.
    const counted = isUnknown ? 'UNKNOWN_ERROR' : code;
    errorCodeCounts[counted] = (errorCodeCounts[counted] ?? 0) + 1;
  };
  // Moves writes from the queue to the server, at most one minute's allowance, and returns how
  // many went. The sum of both counters does not change.
  const flush = () => {
    const sent = Math.min(queued, queueFlushPerMinute);
    queued -= sent;
    serverWrites += sent;
    return sent;
  };

  // Even a very short duration simulates one minute; 6 hours are 360 minutes.
  const minutes = Math.max(1, Math.floor(input.durationHours * 60));
  for (let minute = 0; minute < minutes; minute += 1) {
    for (const timer of timers) {
      // A fault that is still running is passed over before the draw, so it cannot overlap with
      // itself and uses up no random number. Swapping the two conditions would change the sequence
      // for every seed.
      if (timer.left > 0 || random() >= timer.probability) continue;
      // The length is drawn before recordFault makes its own draw, and that order must stay.
      timer.left = randomIntInclusive(random, ...timer.minutes);
      recordFault(timer.code);
    }
    // Drift lasts no time and does not disconnect; it only adds to the fault counts.
    if (random() < driftProbability) recordFault('GEOFENCE_OVERLAP');

    let writes = 0;
    // One draw per worker, whether or not the fleet is connected. Forty workers at 0.018 write
    // about 0.72 times a minute on average.
    for (let worker = 0; worker < workerCount; worker += 1) {
      if (random() < criticalOpProbabilityPerMinute) writes += 1;
    }
    localWrites += writes;
    // While any disconnecting fault runs, new writes wait. Otherwise they go straight to the
    // server, and the flush allowance is spent on the backlog alone.
    if (timers.some(({ disconnects, left }) => disconnects && left > 0)) {
      queued += writes;
    } else {
      serverWrites += writes;
      flush();
    }
    // Counting down after the writes makes the starting minute part of the fault: a length of 3
    // affects exactly three minutes, and the next minute may draw a new fault.
    for (const timer of timers) timer.left = Math.max(0, timer.left - 1);
  }
  // Recovery has no new writes and no faults. A backlog of 100 at 40 per minute drains in 3
  // minutes; what is left when the window closes is reported as pending, not as lost.
  for (let minute = 0; minute < input.recoveryWindowMinutes && queued > 0; minute += 1) {
    if (flush() > 0) recoveryDrainMinutes += 1;
  }

  const totalFaults = knownFailures + unknownFailures;
  // Each write is booked once, as sent or as queued, and flushing only moves it. With whole flush
  // rates the loss is therefore 0 as long as that bookkeeping holds. The error rate is a
  // percentage with two decimals: 1 unknown among 300 faults gives 0.33.
  return {
    localWrites,
    serverWrites,
    pendingQueueEnd: queued,
    totalFaults,
    knownFailures,
    unknownFailures,
    unknownErrorRatePercent: totalFaults === 0 ? 0 : Math.round((unknownFailures / totalFaults) * 10_000) / 100,
    dataLossEvents: Math.max(0, localWrites - (serverWrites + queued)),
    retriesEstimated: totalFaults,
    recoveryDrainMinutes,
    errorCodeCounts,
  };
}

/**
 * Judges the rounded percentage, and exactly 1 already fails: 1 unknown in 100 faults is 1.00 and
 * fails, 1 in 101 is 0.99 and passes. Writes still pending are not a failure.
 */
function resolveGateFailures({ dataLossEvents, unknownErrorRatePercent }: ChaosSimulationResult): ChaosGate[] {
  return [
    ...(dataLossEvents > 0 ? (['data_loss_detected'] as const) : []),
    ...(unknownErrorRatePercent >= 1 ? (['unknown_error_rate_exceeded'] as const) : []),
  ];
}

/**
 * Each scenario overrides one or two fault rates and keeps the defaults for the rest. The
 * different seed offsets give each its own random sequence, and changing one offset leaves the
 * other scenarios' figures alone.
 */
export function buildNightlyChaosMatrix(baseSeed: number = BASE_SEED): ChaosScenario[] {
  return [
    {
      testId: 'CT-RL-001',
      title: 'Network flap storm every 30-120s equivalent',
      seed: baseSeed + 11,
      durationHours: 6,
      workerCount: 40,
      deviceClass: 'mixed_fleet',
      criticalOpProbabilityPerMinute: 0.018,
      queueFlushPerMinute: 40,
      faultProfile: mergeFaultProfile({ networkFlapPerHour: 4.5, gpsDriftPerHour: 0.9 }),
    },
    {
      testId: 'CT-RL-002',
      title: 'GPS drift and jumps in dense geofence areas',
      seed: baseSeed + 29,
      durationHours: 6,
      workerCount: 40,
      deviceClass: 'android_mid_range',
      criticalOpProbabilityPerMinute: 0.02,
      queueFlushPerMinute: 35,
      faultProfile: mergeFaultProfile({ gpsDriftPerHour: 9, networkFlapPerHour: 0.8 }),
    },
    {
      testId: 'CT-RL-003',
      title: 'Forced app kill mid-sync and restart',
      seed: baseSeed + 47,
      durationHours: 6,
      workerCount: 35,
      deviceClass: 'android_low_end',
      criticalOpProbabilityPerMinute: 0.02,
      queueFlushPerMinute: 30,
      faultProfile: mergeFaultProfile({ appKillPerHour: 2.2, networkFlapPerHour: 0.9 }),
    },
    {
      testId: 'CT-RL-004',
      title: 'Token invalidation bursts and delayed re-auth',
      seed: baseSeed + 71,
      durationHours: 6,
      workerCount: 45,
      deviceClass: 'android_high_end',
      criticalOpProbabilityPerMinute: 0.019,
      queueFlushPerMinute: 45,
      faultProfile: mergeFaultProfile({ tokenInvalidationPerHour: 3.2 }),
    },
    {
      testId: 'CT-RL-005',
      title: 'Local storage delays and timeouts',
      seed: baseSeed + 101,
      durationHours: 6,
      workerCount: 35,
      deviceClass: 'android_low_end',
      criticalOpProbabilityPerMinute: 0.017,
      queueFlushPerMinute: 28,
      faultProfile: mergeFaultProfile({ storageDelayPerHour: 3, appKillPerHour: 0.4 }),
    },
  ];
}

export function runChaosScenario(scenario: ChaosScenario): ChaosScenarioResult {
  const { testId, title, seed, durationHours, workerCount, deviceClass } = scenario;
  // The scenario brings everything the simulation needs except the recovery window, which is the
  // same for all scenarios so that their drain times compare.
  const result = runInternalSimulation({ ...scenario, recoveryWindowMinutes: SCENARIO_RECOVERY_MINUTES });
  const gateFailures = resolveGateFailures(result);
  return {
    testId,
    title,
    seed,
    durationHours,
    workerCount,
    deviceClass,
    ...result,
    passed: gateFailures.length === 0,
    gateFailures,
    synthetic: true,
  };
}

export function runNightlyChaosMatrix(
  baseSeed: number = BASE_SEED,
  generatedAt: number = phoneTime.now(),
): NightlyChaosMatrixReport {
  // Scenarios run one after the other, each with its own generator, so their order affects only
  // the order of the results.
  const results = buildNightlyChaosMatrix(baseSeed).map(runChaosScenario);
  const passedScenarios = results.filter(({ passed }) => passed).length;
  return {
    generatedAt,
    scenarioCount: results.length,
    passedScenarios,
    failedScenarios: results.length - passedScenarios,
    results,
    synthetic: true,
  };
}

/**
 * Sizes and rates are raised to at least 1, so a soak run always has a worker, an hour and some
 * flushing. The defaults mean 72 × 60 = 4,320 minutes with 120 workers, which is 518,400 worker
 * draws.
 */
export function run72hSoakSimulation(options: SoakSimulationOptions = {}): SoakSimulationResult {
  const { seed = BASE_SEED, startTimestamp = phoneTime.now(), deviceClass = 'mixed_fleet' } = options;
  const durationHours = Math.max(1, options.durationHours ?? 72);
  const workerCount = Math.max(1, options.workerCount ?? 120);
  const result = runInternalSimulation({
    seed,
    durationHours,
    workerCount,
    queueFlushPerMinute: Math.max(1, options.queueFlushPerMinute ?? 60),
    criticalOpProbabilityPerMinute: toShare(options.criticalOpProbabilityPerMinute ?? 0.016),
    recoveryWindowMinutes: Math.max(1, options.recoveryWindowMinutes ?? 240),
    faultProfile: mergeFaultProfile(options.faultProfile),
  });
  // These limits match those of resolveGateFailures. A change to one has to be made in the other,
  // or the matrix and the soak run would judge by different standards.
  const zeroDataLoss = result.dataLossEvents === 0;
  const unknownErrorsUnderOnePercent = result.unknownErrorRatePercent < 1;
  return {
    testId: 'ST-RL-001',
    startedAt: startTimestamp,
    durationHours,
    workerCount,
    deviceClass,
    seed,
    ...result,
    acceptance: {
      zeroDataLoss,
      unknownErrorsUnderOnePercent,
      passed: zeroDataLoss && unknownErrorsUnderOnePercent,
    },
    synthetic: true,
  };
}

export function buildChaosCertificationReport(
  baseSeed: number = BASE_SEED,
  startTimestamp: number = phoneTime.now(),
): ChaosCertificationReport {
  // Both parts get the same timestamp, so the report carries a single time throughout.
  const nightlyMatrix = runNightlyChaosMatrix(baseSeed, startTimestamp);
  // The offset differs from those of the matrix, so the soak run does not reuse the seed of a
  // scenario.
  const soak72h = run72hSoakSimulation({ seed: baseSeed + 997, startTimestamp });
  return {
    generatedAt: startTimestamp,
    nightlyMatrix,
    soak72h,
    passed: nightlyMatrix.failedScenarios === 0 && soak72h.acceptance.passed,
    synthetic: true,
  };
}
