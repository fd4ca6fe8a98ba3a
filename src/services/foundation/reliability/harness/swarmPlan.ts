/*
 * Builds the list of tasks for a test batch and splits it among runners. A run matrix, made of
 * defaults and overrides, gives the repetitions, the timezone and the order of categories; a fixed
 * table gives the conditions for each category. Scenarios are sorted first and then expanded into
 * variants and repetitions, so the position of a task follows from that order. Slicing relies on
 * those positions: all runners must slice the same plan with the same shard count, or tasks get
 * lost or done twice.
 */
import { phoneTime } from '@/utils/time';
import { EXTENDED_SWARM_SCENARIOS, SWARM_CATEGORIES, type SwarmCategory, type SwarmScenario } from './swarmScenarios';

interface SwarmAxes {
  pontajMode: string[];
  network: string[];
  geofenceTopology: string[];
  lifecycle: string[];
  timezone: string[];
}

export interface SwarmRunMatrix {
  mainPlatform: string;
  /**
   * Used for the variants only when the timezone axis is empty.
   */
  timezone: string;
  defaultRepetitions: number;
  criticalRepetitions: number;
  axes: SwarmAxes;
  /**
   * Earlier categories come first in the plan; a category left out comes before all the listed
   * ones.
   */
  categoryPriority: SwarmCategory[];
}

export interface SwarmVariant {
  id: string;
  pontajMode: string;
  network: string;
  geofenceTopology: string;
  lifecycle: string;
  timezone: string;
}

export interface SwarmTask {
  /**
   * Made of scenario, variant and repetition, so it is unique as long as scenario ids are.
   */
  taskId: string;
  scenarioId: string;
  scenarioCategory: SwarmCategory;
  variant: SwarmVariant;
  repetition: number;
  critical: boolean;
}

export interface SwarmBatchPlan {
  generatedAt: number;
  totalTasks: number;
  scenarios: SwarmScenario[];
  matrix: SwarmRunMatrix;
  tasksByCategory: Record<SwarmCategory, number>;
  tasks: SwarmTask[];
}

export interface SwarmShardSpec {
  shardCount: number;
  shardIndex: number;
}

/**
 * Single axes can be replaced without repeating the others, hence the separate partial type.
 */
export type SwarmRunMatrixOverrides = Partial<Omit<SwarmRunMatrix, 'axes'>> & { axes?: Partial<SwarmAxes> };

const DEFAULT_RUN_MATRIX: SwarmRunMatrix = {
  mainPlatform: 'android',
  timezone: 'Europe/Bucharest',
  defaultRepetitions: 5,
  criticalRepetitions: 10,
  axes: {
    pontajMode: ['full_auto', 'scheduled_auto', 'semi_auto', 'manual', 'gps_required', 'supervisor_approval'],
    network: ['online', 'offline', 'flaky', 'reconnect_storm'],
    geofenceTopology: [
      'single_site',
      'overlap_sites',
      'polygon_plus_circle',
      'dense_cluster',
      'edge_ping_pong',
      'dynamic_update',
    ],
    lifecycle: ['steady', 'foreground_background', 'app_kill_relaunch', 'reboot_device', 'ota_during_queue'],
    timezone: ['Europe/Bucharest'],
  },
  categoryPriority: [...SWARM_CATEGORIES],
};

type Conditions = readonly [pontajMode: string, network: string, geofenceTopology: string, lifecycle: string];

/**
 * Hand-picked combinations, not the full product of the axes: the default axes would give 6 * 4 *
 * 6 * 5 = 720 combinations for each scenario, where this table has at most three.
 */
const VARIANTS: Readonly<Record<SwarmCategory, readonly Conditions[]>> = {
  GEO: [
    ['full_auto', 'online', 'single_site', 'steady'],
    ['full_auto', 'flaky', 'overlap_sites', 'foreground_background'],
    ['semi_auto', 'online', 'edge_ping_pong', 'steady'],
  ],
  OFF: [
    ['full_auto', 'offline', 'overlap_sites', 'app_kill_relaunch'],
    ['semi_auto', 'flaky', 'single_site', 'foreground_background'],
    ['manual', 'reconnect_storm', 'single_site', 'ota_during_queue'],
  ],
  TIME: [
    ['manual', 'online', 'single_site', 'steady'],
    ['semi_auto', 'offline', 'single_site', 'app_kill_relaunch'],
  ],
  SENS: [
    ['full_auto', 'online', 'single_site', 'foreground_background'],
    ['semi_auto', 'offline', 'dense_cluster', 'app_kill_relaunch'],
  ],
  STAB: [
    ['manual', 'flaky', 'single_site', 'app_kill_relaunch'],
    ['full_auto', 'offline', 'overlap_sites', 'reboot_device'],
  ],
  SEC: [['manual', 'online', 'single_site', 'steady']],
};

/**
 * Keeps the first occurrence of each value, so the order of the list survives.
 */
const unique = <Value>(values: readonly Value[]) => [...new Set(values)];

export function buildDefaultRunMatrix(overrides: SwarmRunMatrixOverrides = {}): SwarmRunMatrix {
  const merged = { ...DEFAULT_RUN_MATRIX, ...overrides };
  // Merged on their own, because the spread above would replace the whole axes object with a
  // partial one. A list that is given replaces the default list; the two are not joined.
  const axes = { ...DEFAULT_RUN_MATRIX.axes, ...overrides.axes };
  return {
    ...merged,
    axes: {
      pontajMode: unique(axes.pontajMode),
      network: unique(axes.network),
      geofenceTopology: unique(axes.geofenceTopology),
      lifecycle: unique(axes.lifecycle),
      timezone: unique(axes.timezone),
    },
    categoryPriority: unique(merged.categoryPriority),
  };
}

function selectVariantsForCategory(category: SwarmCategory, matrix: SwarmRunMatrix): SwarmVariant[] {
  // Only the first timezone is used, so further ones add no tasks.
  const timezone = matrix.axes.timezone[0] ?? matrix.timezone;
  // A category outside the table, possible in data that escaped the type check, gets the
  // conditions of SEC.
  return (VARIANTS[category] ?? VARIANTS.SEC).map(([pontajMode, network, geofenceTopology, lifecycle]) => ({
    id: [pontajMode, network, geofenceTopology, lifecycle, timezone.replaceAll('/', '_')].join('__'),
    pontajMode,
    network,
    geofenceTopology,
    lifecycle,
    timezone,
  }));
}

function countByCategory(tasks: readonly SwarmTask[]): Record<SwarmCategory, number> {
  // Starts from zeros, so a category without tasks still shows up with 0.
  const counts: Record<SwarmCategory, number> = { GEO: 0, OFF: 0, TIME: 0, SENS: 0, STAB: 0, SEC: 0 };
  for (const { scenarioCategory } of tasks) counts[scenarioCategory] += 1;
  return counts;
}

/**
 * Tasks are grouped by variant, then by repetition. A critical GEO scenario gives 3 variants * 10
 * repetitions = 30 tasks by default, any other GEO scenario 3 * 5 = 15.
 */
function tasksOf(scenario: SwarmScenario, matrix: SwarmRunMatrix): SwarmTask[] {
  const repetitions = scenario.critical ? matrix.criticalRepetitions : matrix.defaultRepetitions;
  return selectVariantsForCategory(scenario.category, matrix).flatMap((variant) => {
    const tasks: SwarmTask[] = [];
    // Starts at 1, so a repetition count of 0 yields no tasks for the scenario.
    for (let repetition = 1; repetition <= repetitions; repetition += 1) {
      tasks.push({
        taskId: `${scenario.id}__${variant.id}__r${repetition}`,
        scenarioId: scenario.id,
        scenarioCategory: scenario.category,
        variant,
        repetition,
        critical: scenario.critical,
      });
    }
    return tasks;
  });
}

export function buildSwarmBatchPlan(
  scenarios: readonly SwarmScenario[] = EXTENDED_SWARM_SCENARIOS,
  matrix: SwarmRunMatrix = buildDefaultRunMatrix(),
): SwarmBatchPlan {
  // The index is -1 for a category that is not listed, which sorts it ahead of index 0.
  const priorityOf = ({ category }: SwarmScenario) => matrix.categoryPriority.indexOf(category);
  // Works on a copy to leave the caller's list alone. The id settles the order within a category,
  // so the input order of scenarios with different ids does not matter.
  const sorted = [...scenarios].sort(
    (one, other) => priorityOf(one) - priorityOf(other) || one.id.localeCompare(other.id),
  );
  const tasks = sorted.flatMap((scenario) => tasksOf(scenario, matrix));
  return {
    generatedAt: phoneTime.now(),
    totalTasks: tasks.length,
    scenarios: sorted,
    matrix,
    tasksByCategory: countByCategory(tasks),
    tasks,
  };
}

/** Every so many tasks of the plan, for one of several runners. */
export function sliceSwarmBatchPlan(plan: SwarmBatchPlan, spec: SwarmShardSpec): SwarmBatchPlan {
  // Fractions are rounded down, so 4.9 means 4. NaN and infinity become values that the checks
  // below refuse.
  const shardCount = Number.isFinite(spec.shardCount) ? Math.floor(spec.shardCount) : 0;
  const shardIndex = Number.isFinite(spec.shardIndex) ? Math.floor(spec.shardIndex) : -1;
  if (shardCount <= 0) throw new Error(`Invalid shardCount=${spec.shardCount}. Expected integer > 0.`);
  if (shardIndex < 0 || shardIndex >= shardCount) {
    throw new Error(`Invalid shardIndex=${spec.shardIndex}. Expected 0 <= shardIndex < ${shardCount}.`);
  }
  // The whole plan as one share: the lists are copied, so reordering them leaves the original
  // intact, but the task objects are shared and generatedAt is kept.
  if (shardCount === 1) {
    return {
      ...plan,
      scenarios: [...plan.scenarios],
      tasksByCategory: { ...plan.tasksByCategory },
      tasks: [...plan.tasks],
    };
  }
  // Dealing tasks out in turn spreads each category over the runners and keeps the shares within
  // one task of each other. Of 10 tasks in 4 shards, shard 0 gets positions 0, 4 and 8, and shard
  // 3 gets 3 and 7.
  const tasks = plan.tasks.filter((_, position) => position % shardCount === shardIndex);
  const present = new Set(tasks.map(({ scenarioId }) => scenarioId));
  // Totals and scenarios are worked out again for this share, so it can be run like a full plan.
  // With more shards than tasks, the last shares are empty.
  return {
    ...plan,
    generatedAt: phoneTime.now(),
    totalTasks: tasks.length,
    scenarios: plan.scenarios.filter(({ id }) => present.has(id)),
    tasksByCategory: countByCategory(tasks),
    tasks,
  };
}
