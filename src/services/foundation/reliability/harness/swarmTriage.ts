/*
 * Turns the evidence of many runs into one report: each violation becomes a flat failure record,
 * the records are grouped by scenario and invariant, and both lists are sorted so that the worst
 * comes first. Scenario data is looked up by id and may be absent, in which case the run's own
 * metadata and defaults fill in. Violations are counted over all records, while failed runs are
 * counted by their result alone, so neither total follows from the other.
 */
import { phoneTime } from '@/utils/time';
import { DEFAULT_FAILURE_TAXONOMY, type FailureSeverity, type FailureTaxonomy, SEVERITIES } from './failureTaxonomy';
import { type ExecutionEvidence, hasReproArtifact, severityOf, violationsOf } from './swarmEvidence';
import { EXTENDED_SWARM_SCENARIOS, SWARM_CATEGORIES, type SwarmCategory, type SwarmScenario } from './swarmScenarios';

export interface TriageFailure {
  runId: string;
  scenarioId: string;
  category: SwarmCategory;
  criticalScenario: boolean;
  invariantCode: string;
  severity: FailureSeverity;
  message: string;
  hasReproArtifact: boolean;
}

/** Whatever is none of them comes last. */
export function severityRank(severity: string): number {
  // An unknown text gives -1 from indexOf, which would sort ahead of the gravest; the length of
  // the list puts it behind the known ones instead.
  const rank = (SEVERITIES as readonly string[]).indexOf(severity);
  return rank < 0 ? SEVERITIES.length : rank;
}

function resolveScenarioCategory({ metadata }: ExecutionEvidence, scenario: SwarmScenario | undefined): SwarmCategory {
  const named = typeof metadata?.category === 'string' ? metadata.category.toUpperCase() : '';
  // The run's own metadata wins, in any letter case: 'geo' gives GEO. A name that is no category
  // falls back to the catalogue, and without a scenario to STAB.
  return SWARM_CATEGORIES.find((category) => category === named) ?? scenario?.category ?? 'STAB';
}

const distinct = (texts: readonly string[]) => [...new Set(texts)];

export type TriageCluster = ReturnType<typeof clusterOf>;

function clusterOf(failures: readonly TriageFailure[]) {
  // Needs at least one failure. Severity, message and the scenario fields are those of the first
  // one in evidence order.
  const { scenarioId, category, criticalScenario, invariantCode, severity, message } = failures[0]!;
  // A run that breaks the same invariant twice adds two occurrences but lists its id once.
  return {
    key: `${scenarioId}__${invariantCode}`,
    scenarioId,
    category,
    criticalScenario,
    invariantCode,
    severity,
    occurrences: failures.length,
    runIds: distinct(failures.map(({ runId }) => runId)),
    sampleMessage: message,
    missingReproRuns: distinct(failures.filter((failure) => !failure.hasReproArtifact).map(({ runId }) => runId)),
  };
}

export type SwarmTriageReport = ReturnType<typeof buildSwarmTriageReport>;

/** What went wrong in all these runs, the gravest and most frequent first. */
export function buildSwarmTriageReport(
  evidence: readonly ExecutionEvidence[],
  scenarios: readonly SwarmScenario[] = EXTENDED_SWARM_SCENARIOS,
  taxonomy: FailureTaxonomy = DEFAULT_FAILURE_TAXONOMY,
) {
  const byId = new Map(scenarios.map((scenario) => [scenario.id, scenario]));
  const failures = evidence.flatMap((record) => {
    // Undefined for an id outside the given scenarios; the failure is still kept, as not critical.
    const scenario = byId.get(record.scenarioId);
    return violationsOf(record).map(
      (violation): TriageFailure => ({
        runId: record.runId,
        scenarioId: record.scenarioId,
        category: resolveScenarioCategory(record, scenario),
        criticalScenario: scenario?.critical ?? false,
        invariantCode: violation.code,
        severity: severityOf(violation, taxonomy),
        message: violation.message,
        hasReproArtifact: hasReproArtifact(record),
      }),
    );
  });

  const clusters = new Map<string, TriageFailure[]>();
  const bySeverity: Record<FailureSeverity, number> = { P0: 0, P1: 0, P2: 0 };
  for (const failure of failures) {
    bySeverity[failure.severity] += 1;
    // Has the same form as the key in clusterOf, so the grouping and the reported key agree.
    const key = `${failure.scenarioId}__${failure.invariantCode}`;
    const cluster = clusters.get(key);
    if (cluster) cluster.push(failure);
    else clusters.set(key, [failure]);
  }
  const failed = evidence.filter(({ result }) => result === 'failed');
  const nameOf = ({ scenarioId, runId, invariantCode }: TriageFailure) => `${scenarioId}:${runId}:${invariantCode}`;
  // Run ids are sorted as text, so with the same prefix _10 comes before _2. The failures are
  // sorted in place, which leaves the clusters alone, as they were built from arrays of their own.
  return {
    generatedAt: phoneTime.now(),
    totalRuns: evidence.length,
    failedRuns: failed.length,
    totalViolations: failures.length,
    bySeverity,
    clusters: [...clusters.values()]
      .map(clusterOf)
      .sort(
        (one, other) =>
          severityRank(one.severity) - severityRank(other.severity) ||
          other.occurrences - one.occurrences ||
          one.key.localeCompare(other.key),
      ),
    p0RunIds: distinct(failures.filter(({ severity }) => severity === 'P0').map(({ runId }) => runId)).sort(),
    unresolvedReproRuns: distinct(
      failed.filter((record) => !hasReproArtifact(record)).map(({ runId }) => runId),
    ).sort(),
    failures: failures.sort(
      (one, other) =>
        severityRank(one.severity) - severityRank(other.severity) ||
        Number(other.criticalScenario) - Number(one.criticalScenario) ||
        nameOf(one).localeCompare(nameOf(other)),
    ),
  };
}
