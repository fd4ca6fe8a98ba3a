/*
 * Produces evidence for a batch of planned tasks without a device: each task goes to the model of
 * its scenario's category, which returns violations, notes and perhaps a payload, and these are
 * wrapped into a record with artifacts and a result. Models that run the route or chaos simulation
 * can pass; the others end as blocked unless they find a violation. What a model works from is the
 * task id, the variant or the scenario title, while the seed and the clock of the batch only shape
 * ids and timestamps.
 */
import type { PlainRecord } from '@/utils/plainData';
import { phoneTime } from '@/utils/time';
import { buildNightlyChaosMatrix, type ChaosScenarioResult, runChaosScenario } from './chaosRuns';
import { classifyInvariantSeverity } from './failureTaxonomy';
import { roundTo } from './numbers';
import { buildSyntheticRouteReplay, runRouteSimulation } from './routeSimulation';
import type { EvidenceArtifact, EvidenceViolation, ExecutionEvidence } from './swarmEvidence';
import type { SwarmBatchPlan, SwarmTask } from './swarmPlan';
import type { SwarmCategory, SwarmScenario } from './swarmScenarios';
import { hashText } from './textHash';

const DEFAULT_SEED = 20_260_228;
/**
 * Base seed for the chaos matrix of OFF tasks. It is fixed, so options.seed has no part in which
 * chaos scenario a task gets.
 */
const OFFLINE_SEED = 20_260_220;
const STABILITY_SEED = 20_260_301;
const ROUTE_START = 1_700_000_000_000;
/** These figures come from formulas. None of them says anything about a phone. */
const SYNTHETIC = { source: 'synthetic_model' };

export interface SwarmBatchOptions {
  /** Only a label of the batch. */
  seed?: number;
  /**
   * Zero and negative values still run one task; left out, the whole plan runs.
   */
  maxTasks?: number;
  device?: string;
}

export interface SwarmBatchRun {
  runId: string;
  generatedAt: number;
  seed: number;
  executedTasks: number;
  evidence: ExecutionEvidence[];
}

interface TaskSimulation {
  /** Whether code of the application was put to the test. */
  isTried: boolean;
  violations: EvidenceViolation[];
  notes: string[];
  payload?: PlainRecord;
}

type Finding = readonly [isFound: boolean, code: string, message: string];

const violationsIn = (findings: readonly Finding[]): EvidenceViolation[] =>
  findings.filter(([isFound]) => isFound).map(([, code, message]) => ({ code, message }));

function simulateGeoTask({ taskId, scenarioId, variant }: SwarmTask): TaskSimulation {
  // The hash of the task id shifts the start, so the same task gets the same route input in each
  // batch. Only ids ending in 012 get two sites. Two minutes per site are 120 s, twice the dwell
  // of 60_000 ms asked for below.
  const route = buildSyntheticRouteReplay({
    siteCount: scenarioId.endsWith('012') ? 2 : 3,
    startTimestamp: ROUTE_START + hashText(taskId),
    tickSeconds: 15,
    stableMinutesPerSite: 2,
    transitionSeconds: 30,
  });
  // The ping-pong topology lengthens the cooldown from 90 to 120 s, and a flaky network asks for
  // four samples outside instead of three.
  const result = runRouteSimulation(route, {
    dwellMsRequired: 60_000,
    switchCooldownMs: variant.geofenceTopology === 'edge_ping_pong' ? 120_000 : 90_000,
    outsideHysteresisSamples: variant.network === 'flaky' ? 4 : 3,
  });
  const { checkInCount, switchCount, checkOutCount, deterministicHash, visitedSiteIds, finalActiveSiteId } = result;
  // Several check-ins are fine as long as sites were switched: three check-ins with two switches
  // raise nothing, two with no switch raise INV_DUPLICATE_ENTRY.
  return {
    isTried: true,
    violations: violationsIn([
      [checkInCount === 0, 'INV_GEOFENCE_TRANSITION_CORRECT', 'No check-in generated in geofence simulation.'],
      [
        checkInCount > 1 && switchCount === 0,
        'INV_DUPLICATE_ENTRY',
        'Multiple check-ins detected without site switch.',
      ],
    ]),
    notes: [
      `geo_report_hash=${deterministicHash}`,
      `checkins=${checkInCount}`,
      `switches=${switchCount}`,
      `checkouts=${checkOutCount}`,
    ],
    payload: { hash: deterministicHash, visitedSites: visitedSiteIds, finalActiveSiteId },
  };
}

function runChaosFor(seed: number, hash: number, position: number): ChaosScenarioResult {
  // The remainder keeps the shift between 0 and 999, so the seeds of OFF tasks stay within
  // 20_260_220 and 20_261_219.
  const matrix = buildNightlyChaosMatrix(seed + (hash % 1000));
  // Wraps a position of any size into the matrix. This relies on the matrix not being empty, since
  // a remainder by zero is NaN and the lookup would yield undefined.
  return runChaosScenario(matrix[position % matrix.length]!);
}

function simulateOffTask({ taskId }: SwarmTask): TaskSimulation {
  const hash = hashText(taskId);
  const result = runChaosFor(OFFLINE_SEED, hash, hash);
  const { testId, dataLossEvents, unknownErrorRatePercent, pendingQueueEnd, gateFailures } = result;
  return {
    isTried: true,
    violations: violationsIn([
      [dataLossEvents > 0, 'INV_DATA_LOSS', `Data loss events=${dataLossEvents}`],
      [pendingQueueEnd < 0, 'INV_QUEUE_INTEGRITY', 'Pending queue is negative after simulation.'],
      [
        gateFailures.includes('unknown_error_rate_exceeded'),
        'INV_IDEMPOTENCY_PRESERVED',
        'Unknown error rate exceeded threshold in offline stress run.',
      ],
    ]),
    notes: [
      `chaos_test_id=${testId}`,
      `data_loss=${dataLossEvents}`,
      `unknown_rate=${unknownErrorRatePercent}`,
      `pending_queue_end=${pendingQueueEnd}`,
    ],
    payload: { chaosResult: { testId, unknownErrorRatePercent, pendingQueueEnd } },
  };
}

/** The last that a title names holds. */
const HOURS_IN_TITLES = [
  ['9h59', 599 / 60],
  ['10h01', 601 / 60],
  ['47.9', 47.9],
  ['48.1', 48.1],
  ['23:50-00:20', 0.5],
] as const;

/**
 * toFixed puts back the zeros that a number drops: 0.1 becomes 0.10. Only texts use it; the
 * payload keeps the full value.
 */
const twoDecimals = (value: number) => roundTo(value, 2).toFixed(2);

function simulateTimeTask({ variant }: SwarmTask, scenario: SwarmScenario): TaskSimulation {
  const title = scenario.title.toLowerCase();
  // TIME-002 names 10h01, so it gets 601 / 60, about 10.02 hours, and a daily overtime of 0.02.
  // Titles without a known fragment, such as the one for night hours, get 8. The title is in lower
  // case by now, so the fragments must be too.
  const hoursWorked = HOURS_IN_TITLES.findLast(([fragment]) => title.includes(fragment))?.[1] ?? 8;
  const overtimeDaily = Math.max(0, hoursWorked - 10);
  const overtimeWeekly = Math.max(0, hoursWorked - 48);
  const says = (words: string) => title.includes(words);
  const code = 'INV_WRONG_OVERTIME';
  // Each finding needs its phrase in the title, so a scenario is judged only on what it announces:
  // 47.9 hours also give 37.9 of daily overtime, but that title speaks only of the weekly limit
  // and nothing is raised.
  return {
    isTried: false,
    violations: violationsIn([
      [
        says('fara overtime_daily') && overtimeDaily > 0,
        code,
        `Unexpected daily overtime=${twoDecimals(overtimeDaily)}`,
      ],
      [says('overtime_daily declansat') && overtimeDaily === 0, code, 'Expected daily overtime not triggered.'],
      [
        says('fara overtime_weekly') && overtimeWeekly > 0,
        code,
        `Unexpected weekly overtime=${twoDecimals(overtimeWeekly)}`,
      ],
      [says('overtime_weekly corect') && overtimeWeekly === 0, code, 'Expected weekly overtime not triggered.'],
    ]),
    notes: [
      `hoursWorked=${twoDecimals(hoursWorked)}`,
      `overtimeDaily=${twoDecimals(overtimeDaily)}`,
      `overtimeWeekly=${twoDecimals(overtimeWeekly)}`,
      `mode=${variant.pontajMode}`,
    ],
    payload: { hoursWorked, overtimeDaily, overtimeWeekly },
  };
}

function simulateSensTask({ variant }: SwarmTask): TaskSimulation {
  const sampleIntervalSec = variant.network === 'offline' ? 12 : 10;
  return {
    isTried: false,
    violations: violationsIn([
      [sampleIntervalSec > 15, 'INV_SENSOR_PIPELINE_STABLE', `Sample interval too large: ${sampleIntervalSec}s`],
    ]),
    notes: [`sample_interval_sec=${sampleIntervalSec}`, `geofence_topology=${variant.geofenceTopology}`],
    payload: { sampleIntervalSec, expectedTargetSec: 10 },
  };
}

function simulateStabTask({ taskId }: SwarmTask): TaskSimulation {
  const hash = hashText(taskId);
  // Takes the place after the one that the hash itself would give, unlike the OFF model.
  const result = runChaosFor(STABILITY_SEED, hash, hash + 1);
  const { testId, unknownErrorRatePercent, recoveryDrainMinutes, retriesEstimated } = result;
  // The limit is inclusive: a rate of exactly 1 is a violation, 0.99 is not.
  return {
    isTried: true,
    violations: violationsIn([
      [unknownErrorRatePercent >= 1, 'INV_UNJUSTIFIED_CRASH', `Unknown error rate >= 1% (${unknownErrorRatePercent})`],
    ]),
    notes: [
      `stability_test=${testId}`,
      `unknown_error_rate=${unknownErrorRatePercent}`,
      `recovery_drain_minutes=${recoveryDrainMinutes}`,
    ],
    payload: { unknownErrorRatePercent, retriesEstimated },
  };
}

/** A hash knows nothing of a breach, so it may neither raise one nor rule one out. */
function simulateSecTask({ taskId }: SwarmTask): TaskSimulation {
  const hash = hashText(taskId);
  const crossTenantAllowed = hash % 997 !== 0;
  const tokenReuseSafe = hash % 991 !== 0;
  // With no violations and isTried false, resultOf reports blocked whatever the two figures are.
  return {
    isTried: false,
    violations: [],
    notes: [`cross_tenant_allowed=${crossTenantAllowed}`, `token_reuse_safe=${tokenReuseSafe}`],
    payload: { crossTenantAllowed, tokenReuseSafe },
  };
}

/**
 * The loose string key makes a lookup possibly undefined, which the fallback to WITHOUT_MODEL
 * handles, while satisfies still refuses to compile if a category has no model.
 */
const MODELS: Readonly<Partial<Record<string, (task: SwarmTask, scenario: SwarmScenario) => TaskSimulation>>> = {
  GEO: simulateGeoTask,
  OFF: simulateOffTask,
  TIME: simulateTimeTask,
  SENS: simulateSensTask,
  STAB: simulateStabTask,
  SEC: simulateSecTask,
} satisfies Record<SwarmCategory, unknown>;

/**
 * isTried is false, so a run that ends here is reported as blocked.
 */
const WITHOUT_MODEL: TaskSimulation = {
  isTried: false,
  violations: [],
  notes: ['No simulation path for category, treated as pass.'],
};

function buildArtifacts(
  scenario: SwarmScenario,
  task: SwarmTask,
  { violations, notes, payload }: TaskSimulation,
  batchRunId: string,
): EvidenceArtifact[] {
  const reproSteps = [
    `task=${task.taskId}`,
    `scenario=${scenario.id}`,
    `variant=${task.variant.id}`,
    '1) Ruleaza task-ul cu acelasi seed',
    '2) Colecteaza loguri geofence/sync/pontaj',
    '3) Verifica invariants marcate in evidence',
  ];
  // False stands for an artifact that does not apply and is filtered out below. Summary, log and
  // trace are there each time; repro steps come only with a violation, and triage lists the failed
  // runs for which hasReproArtifact is false.
  const artifacts: (EvidenceArtifact | false)[] = [
    { type: 'summary', label: 'scenario_summary', content: `${scenario.id} ${scenario.title}` },
    { type: 'log', label: 'task_notes', content: notes.join('\n') },
    !!payload && { type: 'payload', label: 'simulation_payload', content: JSON.stringify(payload) },
    violations.length > 0 && { type: 'repro', label: 'repro_steps', content: reproSteps.join('\n') },
    { type: 'trace', label: 'run_trace', content: `${batchRunId}:${task.taskId}` },
  ];
  return artifacts.filter((artifact) => artifact !== false);
}

function resultOf({ violations, isTried }: TaskSimulation): ExecutionEvidence['result'] {
  // Tested first, so a model that tried nothing can still fail a run.
  if (violations.length > 0) return 'failed';
  return isTried ? 'passed' : 'blocked';
}

/** Runs each task of the plan through a small model of its category. */
export function runSyntheticSwarmBatch(plan: SwarmBatchPlan, options: SwarmBatchOptions = {}): SwarmBatchRun {
  const generatedAt = phoneTime.now();
  const seed = options.seed ?? DEFAULT_SEED;
  // Prefix of each run id. Two batches with the same seed and the same clock reading would share
  // their ids.
  const batchRunId = `swarm_${seed}_${generatedAt}`;
  const tasks = plan.tasks.slice(0, options.maxTasks === undefined ? undefined : Math.max(1, options.maxTasks));
  const scenarios = new Map(plan.scenarios.map((scenario) => [scenario.id, scenario]));

  const evidence = tasks.map((task, position): ExecutionEvidence => {
    const run = {
      runId: `${batchRunId}_${position + 1}`,
      device: options.device || 'android-synthetic',
      mode: task.variant.pontajMode,
    };
    const scenario = scenarios.get(task.scenarioId);
    // The task is not dropped: it is recorded as blocked with a P2 violation. Its metadata has no
    // taskId or category, and the record has no start or finish.
    if (!scenario) {
      const message = 'Scenario missing from catalog while generating evidence.';
      return {
        scenarioId: task.scenarioId,
        ...run,
        result: 'blocked',
        violations: [{ code: 'INV_ARTIFACTS_COMPLETE', message, severity: 'P2' }],
        artifacts: [{ type: 'summary', label: 'missing_scenario', content: `scenario_id=${task.scenarioId}` }],
        metadata: { ...SYNTHETIC },
      };
    }
    const simulation = MODELS[scenario.category]?.(task, scenario) ?? WITHOUT_MODEL;
    // Times are made up from the position: the third task starts at generatedAt + 2 and finishes
    // at generatedAt + 3. The model was chosen by scenario.category, while the metadata carries
    // task.scenarioCategory, which triage reads first.
    return {
      scenarioId: scenario.id,
      ...run,
      result: resultOf(simulation),
      violations: simulation.violations.map(({ code, message }) => ({
        code,
        message,
        severity: classifyInvariantSeverity(code),
      })),
      artifacts: buildArtifacts(scenario, task, simulation, batchRunId),
      startedAt: generatedAt + position,
      finishedAt: generatedAt + position + 1,
      metadata: {
        taskId: task.taskId,
        category: task.scenarioCategory,
        repetition: task.repetition,
        critical: task.critical,
        variant: task.variant,
        ...SYNTHETIC,
      },
    };
  });
  return { runId: batchRunId, generatedAt, seed, executedTasks: evidence.length, evidence };
}
