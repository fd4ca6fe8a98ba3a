/*
 * Defines the record of one test run and decides whether a batch of such records is acceptable.
 * Each record is first validated on its own; the batch is then checked against five criteria,
 * using the list of scenarios to find what was not tried and which scenarios are critical. The
 * helpers that read violations and artifacts tolerate missing lists, so an incomplete record is
 * reported as invalid instead of stopping the evaluation.
 */
import type { PlainRecord } from '@/utils/plainData';
import {
  classifyInvariantSeverity,
  DEFAULT_FAILURE_TAXONOMY,
  type FailureSeverity,
  type FailureTaxonomy,
} from './failureTaxonomy';
import { EXTENDED_SWARM_SCENARIOS, type SwarmScenario } from './swarmScenarios';

export interface EvidenceViolation {
  code: string;
  message: string;
  /**
   * Takes precedence over the taxonomy, which is asked only when this is absent.
   */
  severity?: FailureSeverity;
}

export interface EvidenceArtifact {
  type: 'summary' | 'log' | 'payload' | 'repro' | 'trace';
  label: string;
  content: string;
}

export interface ExecutionEvidence {
  scenarioId: string;
  runId: string;
  device: string;
  mode: string;
  /** Blocked where nothing was put to the test: that says neither good nor ill. */
  result: 'passed' | 'failed' | 'blocked';
  violations: EvidenceViolation[];
  artifacts: EvidenceArtifact[];
  startedAt?: number;
  finishedAt?: number;
  metadata?: PlainRecord;
}

export interface AcceptanceCriterion {
  id: string;
  passed: boolean;
  details: string;
}

// Evidence comes from files too, with lists missing.
export const violationsOf = ({ violations }: ExecutionEvidence) => violations ?? [];
/**
 * A missing artifact list counts as having no repro.
 */
export const hasReproArtifact = ({ artifacts }: ExecutionEvidence) =>
  (artifacts ?? []).some(({ type }) => type === 'repro');
export const severityOf = ({ severity, code }: EvidenceViolation, taxonomy: FailureTaxonomy): FailureSeverity =>
  severity ?? classifyInvariantSeverity(code, taxonomy);

const REQUIRED_TEXTS = ['scenarioId', 'runId', 'device', 'mode', 'result'] as const;

/**
 * Collects all the errors instead of stopping at the first. A record with both lists missing gets
 * an error for each, and the loop over violations then simply has nothing to do.
 */
export function validateExecutionEvidence(evidence: ExecutionEvidence): { valid: boolean; errors: string[] } {
  const errors: string[] = REQUIRED_TEXTS.filter((name) => !evidence[name]).map((name) => `${name} missing`);
  if (!Array.isArray(evidence.violations)) errors.push('violations must be array');
  // Holds for passed and blocked runs too: each needs at least one artifact of some type. Only a
  // failed run needs a repro among them.
  if (!evidence.artifacts?.length) errors.push('artifacts must be non-empty array');
  for (const { code, message } of violationsOf(evidence)) {
    if (!code) errors.push(`violation code missing in run ${evidence.runId}`);
    if (!message) errors.push(`violation message missing in run ${evidence.runId}`);
  }
  if (evidence.result === 'failed' && !hasReproArtifact(evidence)) errors.push('failed run missing repro artifact');
  return { valid: errors.length === 0, errors };
}

/**
 * These fail a batch by their code alone, whatever severity a violation states for itself.
 */
const CRITICAL_INVARIANTS = [
  'INV_SINGLE_ACTIVE_SESSION',
  'INV_DATA_LOSS',
  'INV_DUPLICATE_ENTRY',
  'INV_CROSS_TENANT_ISOLATION',
];
const PAYROLL_INVARIANTS = ['INV_WRONG_OVERTIME', 'INV_PAYROLL_MISMATCH'];

export type SwarmAcceptanceResult = ReturnType<typeof evaluateSwarmAcceptance>;

/**
 * The batch passes only if all criteria do. With no evidence at all, the criteria about violations
 * and repros pass, but evidence_completeness fails as long as there are scenarios to cover.
 */
export function evaluateSwarmAcceptance(
  evidence: readonly ExecutionEvidence[],
  scenarios: readonly SwarmScenario[] = EXTENDED_SWARM_SCENARIOS,
  taxonomy: FailureTaxonomy = DEFAULT_FAILURE_TAXONOMY,
) {
  // Holds one entry per invalid record, so a run id that occurs in several of them is repeated.
  const invalidEvidenceRunIds = evidence
    .filter((record) => !validateExecutionEvidence(record).valid)
    .map(({ runId }) => runId);
  const violationsBySeverity: Record<FailureSeverity, number> = { P0: 0, P1: 0, P2: 0 };
  // Counts each violation, not each run; the totals are reported but decide no criterion.
  for (const violation of evidence.flatMap(violationsOf)) violationsBySeverity[severityOf(violation, taxonomy)] += 1;

  // One run that passed or failed is enough to cover a scenario. A scenario with blocked runs only
  // stays missing, because nothing was tested.
  const tried = new Set(evidence.filter(({ result }) => result !== 'blocked').map(({ scenarioId }) => scenarioId));
  const missingScenarioIds = scenarios.filter(({ id }) => !tried.has(id)).map(({ id }) => id);
  // Taken from the scenario list, so a crash in a scenario that the list does not know cannot fail
  // critical_crash_free.
  const critical = new Set(scenarios.filter((scenario) => scenario.critical).map(({ id }) => id));
  const violates = (record: ExecutionEvidence, codes: readonly string[]) =>
    violationsOf(record).some(({ code }) => codes.includes(code));

  const criterion = (id: string, passed: boolean, whenPassed: string, whenFailed: string): AcceptanceCriterion => ({
    id,
    passed,
    details: passed ? whenPassed : whenFailed,
  });
  // One record can fail several criteria: a failed run without a repro is also invalid evidence,
  // so it fails both evidence_completeness and failed_runs_have_repro.
  const criteria = [
    criterion(
      'critical_invariants',
      !evidence.some((record) => violates(record, CRITICAL_INVARIANTS)),
      'Nu exista incalcari pentru single_active_session/no_data_loss/no_duplicate_entries.',
      'Au fost detectate incalcari pe invarianti critici.',
    ),
    criterion(
      'payroll_consistency',
      !evidence.some((record) => violates(record, PAYROLL_INVARIANTS)),
      'Nu exista mismatch ore intre mobil/backend/export.',
      'Exista mismatch pe overtime/payroll.',
    ),
    criterion(
      'critical_crash_free',
      !evidence.some((record) => critical.has(record.scenarioId) && violates(record, ['INV_UNJUSTIFIED_CRASH'])),
      'Nu exista crashuri nejustificate pe scenariile marcate critical.',
      'S-au detectat crashuri nejustificate pe scenarii critical.',
    ),
    criterion(
      'evidence_completeness',
      invalidEvidenceRunIds.length === 0 && missingScenarioIds.length === 0,
      'Toate scenariile au evidenta completa.',
      `Lipsesc scenarii (${missingScenarioIds.length}) sau exista evidenta invalida (${invalidEvidenceRunIds.length}).`,
    ),
    criterion(
      'failed_runs_have_repro',
      !evidence.some((record) => record.result === 'failed' && !hasReproArtifact(record)),
      'Toate fail-urile includ repro minim.',
      'Exista fail-uri fara artefact de reproducere.',
    ),
  ];
  return {
    passed: criteria.every(({ passed }) => passed),
    criteria,
    invalidEvidenceRunIds,
    missingScenarioIds,
    violationsBySeverity,
  };
}
