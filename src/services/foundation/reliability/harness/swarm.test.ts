/*
 * Checks the harness from end to end: the seeded simulations, the batch plan and its shards, the
 * acceptance criteria and the triage report. Evidence is built by small helpers that produce valid
 * records, so a test spoils just the part it is about. The simulations are steered by extreme
 * rates and probabilities, which makes their counts exact.
 */
import {
  buildDefaultRunMatrix,
  buildNightlyChaosMatrix,
  buildSwarmBatchPlan,
  buildSwarmTriageReport,
  EXTENDED_SWARM_SCENARIOS,
  evaluateSwarmAcceptance,
  run72hSoakSimulation,
  runChaosScenario,
  runSyntheticSwarmBatch,
  sliceSwarmBatchPlan,
} from '.';
import { createSeededRng } from './seededRng';
import type { ExecutionEvidence } from './swarmEvidence';

/**
 * Any violation code makes the run failed, and a repro artifact is included, so the record is
 * valid unless `more` overrides something.
 */
const evidenceOf = (scenarioId: string, codes: string[] = [], more: Partial<ExecutionEvidence> = {}) => ({
  scenarioId,
  runId: `run-${scenarioId}`,
  device: 'phone',
  mode: 'manual',
  result: codes.length > 0 ? ('failed' as const) : ('passed' as const),
  violations: codes.map((code) => ({ code, message: 'seen' })),
  artifacts: [{ type: 'repro' as const, label: 'steps', content: '1' }],
  ...more,
});
/**
 * One passing record for each known scenario: the smallest batch that leaves no scenario missing.
 */
const all = (more: Partial<ExecutionEvidence> = {}) =>
  EXTENDED_SWARM_SCENARIOS.map(({ id }) => evidenceOf(id, [], more));
const failedCriteria = (evidence: ExecutionEvidence[]) =>
  evaluateSwarmAcceptance(evidence)
    .criteria.filter(({ passed }) => !passed)
    .map(({ id }) => id);

describe('chaos', () => {
  test('the same seed draws the same numbers, and 0 stands for 1', () => {
    // The first draw from state 1: the multiplier times 1 plus the increment, which stays below 2
    // ** 32 and needs no wrapping. Seeds 0 and 2 ** 32 both become 0 after the unsigned shift and
    // are replaced by 1.
    const first = (1_664_525 + 1_013_904_223) / 2 ** 32;
    expect([0, 1, 2 ** 32].map((seed) => createSeededRng(seed)())).toEqual([first, first, first]);
  });

  test('no write disappears, and every figure says that a model made it up', () => {
    for (const scenario of buildNightlyChaosMatrix(7)) {
      const result = runChaosScenario(scenario);
      // A second run of the same scenario must match in full, so the result may depend on nothing
      // but the scenario.
      expect(runChaosScenario(scenario)).toEqual(result);
      expect(result.localWrites).toBeGreaterThan(0);
      expect(result).toMatchObject({ pendingQueueEnd: 0, serverWrites: result.localWrites, synthetic: true });
    }
  });

  test('a phone that never reaches the server keeps everything in its queue, and only slow storage holds nothing up', () => {
    // All faults are off here, so each run below shows the effect of the one it turns on.
    const profile = {
      networkFlapPerHour: 0,
      gpsDriftPerHour: 0,
      appKillPerHour: 0,
      tokenInvalidationPerHour: 0,
      storageDelayPerHour: 0,
      unknownFailureProbability: 0,
    };
    // One simulated hour with a write probability above 1 is expected to give one write a minute,
    // 60 in all, whatever the random draws.
    const run = (faultProfile: Partial<typeof profile>) =>
      run72hSoakSimulation({
        durationHours: 1,
        workerCount: 0,
        criticalOpProbabilityPerMinute: 1.5,
        queueFlushPerMinute: 7,
        recoveryWindowMinutes: 2,
        faultProfile: { ...profile, ...faultProfile },
      });
    // The books must balance: 14 writes sent and 46 still queued make up the 60 local ones.
    expect(run({ networkFlapPerHour: 60 })).toMatchObject({ localWrites: 60, serverWrites: 14, pendingQueueEnd: 46 });
    expect(run({ storageDelayPerHour: 60 })).toMatchObject({ serverWrites: 60, recoveryDrainMinutes: 0 });
    expect(run({ gpsDriftPerHour: 60, unknownFailureProbability: 2 })).toMatchObject({
      unknownErrorRatePercent: 100,
      errorCodeCounts: { UNKNOWN_ERROR: 60 },
      acceptance: { passed: false },
    });
  });
});

describe('the plan', () => {
  const plan = buildSwarmBatchPlan();

  test('holds each scenario in all its conditions, the critical ones twice as often', () => {
    // Three sets of conditions for GEO mean that its 540 tasks are 180 for each set. All
    // categories together make 1620.
    expect(plan.tasksByCategory).toEqual({ GEO: 540, OFF: 540, TIME: 360, SENS: 100, STAB: 60, SEC: 20 });
    // The slash of the timezone becomes an underscore in the id, and repetitions count from 1.
    expect(plan.tasks[0]!.taskId).toBe('GEO-001__full_auto__online__single_site__steady__Europe_Bucharest__r1');
    expect(plan.tasks.at(-1)!.scenarioId).toBe('SEC-003');
    expect(new Set(plan.tasks.map(({ taskId }) => taskId)).size).toBe(plan.totalTasks);
  });

  test('puts categories without a priority first', () => {
    // OFF, SENS, STAB and TIME are not in the list, so their index is -1 and they sort before
    // index 0, by scenario id among themselves. The second SEC is dropped as a duplicate.
    const matrix = buildDefaultRunMatrix({ categoryPriority: ['SEC', 'GEO', 'SEC'] });
    const categories = buildSwarmBatchPlan(undefined, matrix).scenarios.map(({ category }) => category);
    expect([...new Set(categories)]).toEqual(['OFF', 'SENS', 'STAB', 'TIME', 'SEC', 'GEO']);
  });

  test('is shared out among runners without a gap', () => {
    // A shard count of 4.9 is rounded down to 4, and 1620 / 4 = 405.
    const shards = [0, 1, 2, 3].map((shardIndex) => sliceSwarmBatchPlan(plan, { shardCount: 4.9, shardIndex }));
    expect(shards.map(({ totalTasks }) => totalTasks)).toEqual([405, 405, 405, 405]);
    // The set compares task objects by identity: reaching the full total shows that no task is
    // left out or handed out twice.
    expect(new Set(shards.flatMap(({ tasks }) => tasks)).size).toBe(plan.totalTasks);
  });

  // The message repeats the value as it was passed in. Indexes start at 0, so 2 is already out of
  // range for two shards.
  test.each([
    [{ shardCount: Number.NaN, shardIndex: 0 }, 'Invalid shardCount=NaN. Expected integer > 0.'],
    [{ shardCount: 2, shardIndex: 2 }, 'Invalid shardIndex=2. Expected 0 <= shardIndex < 2.'],
  ])('refuses a share of %j', (spec, message) => {
    expect(() => sliceSwarmBatchPlan(plan, spec)).toThrow(message);
  });

  test('its models raise no breach that nobody looked for, and clear nothing that they did not try', () => {
    // One repetition of each variant is enough here and keeps the batch small; SEC keeps all its
    // repetitions.
    const { evidence } = runSyntheticSwarmBatch({
      ...plan,
      tasks: plan.tasks.filter(({ repetition, scenarioCategory }) => repetition === 1 || scenarioCategory === 'SEC'),
    });
    const resultsOf = (category: string) => [
      ...new Set(evidence.filter(({ metadata }) => metadata!.category === category).map(({ result }) => result)),
    ];
    expect(['TIME', 'SENS', 'SEC'].map(resultsOf)).toEqual([['blocked'], ['blocked'], ['blocked']]);
    expect(resultsOf('GEO')).toEqual(['passed']);
    expect(evidence.every(({ metadata }) => metadata!.source === 'synthetic_model')).toBe(true);
    // Blocked runs do not count as tried, so their scenarios are reported as missing.
    expect(failedCriteria(evidence)).toContain('evidence_completeness');
  });
});

describe('acceptance', () => {
  // Most rows add a bad record to a complete passing batch, so only the criterion in question
  // fails. In the last row the missing repro also makes the record itself invalid, which is why
  // two criteria fail.
  test.each<[string, ExecutionEvidence[], string[]]>([
    ['everything has passed', all(), []],
    ['nothing was put to the test', all({ result: 'blocked' }), ['evidence_completeness']],
    [
      'one firm saw another',
      [...all(), evidenceOf('SEC-001', ['INV_CROSS_TENANT_ISOLATION'])],
      ['critical_invariants'],
    ],
    ['hours are wrong', [...all(), evidenceOf('TIME-001', ['INV_PAYROLL_MISMATCH'])], ['payroll_consistency']],
    [
      'a critical scenario crashed',
      [...all(), evidenceOf('STAB-001', ['INV_UNJUSTIFIED_CRASH'])],
      ['critical_crash_free'],
    ],
    ['another scenario crashed', [...all(), evidenceOf('STAB-002', ['INV_UNJUSTIFIED_CRASH'])], []],
    [
      'a failure cannot be repeated',
      [...all(), evidenceOf('SENS-001', ['INV_TELEMETRY_ORDER'], { artifacts: [] })],
      ['evidence_completeness', 'failed_runs_have_repro'],
    ],
  ])('judges a batch in which %s', (_, evidence, criteria) => {
    expect(failedCriteria(evidence)).toEqual(criteria);
  });

  test('the triage puts the gravest and most frequent first', () => {
    const report = buildSwarmTriageReport([
      evidenceOf('SENS-001', ['INV_TELEMETRY_ORDER']),
      evidenceOf('GEO-001', ['INV_DUPLICATE_ENTRY', 'INV_DUPLICATE_ENTRY'], { artifacts: [] }),
      evidenceOf('unheard', ['INV_DATA_LOSS'], { metadata: { category: 'off' } }),
    ]);
    // GEO-001 reports the same code twice in one run, which makes one cluster with two
    // occurrences. That puts it ahead of the other P0 cluster.
    expect(report.clusters.map(({ key, occurrences }) => [key, occurrences])).toEqual([
      ['GEO-001__INV_DUPLICATE_ENTRY', 2],
      ['unheard__INV_DATA_LOSS', 1],
      ['SENS-001__INV_TELEMETRY_ORDER', 1],
    ]);
    // Severities count violations, 2 + 1 + 1 = 4, while the run lists name a run once, even with
    // two P0 violations.
    expect(report).toMatchObject({
      failedRuns: 3,
      totalViolations: 4,
      bySeverity: { P0: 3, P1: 0, P2: 1 },
      p0RunIds: ['run-GEO-001', 'run-unheard'],
      unresolvedReproRuns: ['run-GEO-001'],
    });
    // The category given in lower case in the metadata comes out in upper case.
    expect(report.clusters[1]!.category).toBe('OFF');
  });
});
