export {
  compareActivityClassificationBenchmarkProfiles,
  DEFAULT_ACTIVITY_CLASSIFICATION_BENCHMARK_THRESHOLDS,
  evaluateActivityClassificationBenchmark,
} from './activityBenchmark';
export {
  buildActivityClassificationBenchmarkInputFromFieldDataset,
  buildActivityClassificationFieldRunFromReplayEvents,
} from './activityFieldRuns';
export {
  buildAutoCheckinBenchmarkInputFromFieldDataset,
  compareAutoCheckinBenchmarkProfiles,
  DEFAULT_AUTO_CHECKIN_BENCHMARK_THRESHOLDS,
  evaluateAutoCheckinBenchmark,
} from './autoCheckinBenchmark';
export {
  buildChaosCertificationReport,
  buildNightlyChaosMatrix,
  run72hSoakSimulation,
  runChaosScenario,
  runNightlyChaosMatrix,
} from './chaosRuns';
export { buildSwarmDiagnosticAuditReport, buildWorkerDiagnosticAuditReport } from './diagnosticAudits';
export { classifyInvariantSeverity, DEFAULT_FAILURE_TAXONOMY } from './failureTaxonomy';
export { buildFieldExecutionEvidenceFromDiagnosticBundle } from './fieldEvidence';
export { buildZeverorReplayReport, evaluateAutoCheckInEligibility, runZeverorReplaySuite } from './replaySuite';
export { buildSyntheticRouteReplay, runRouteSimulation } from './routeSimulation';
export { evaluateSwarmAcceptance, validateExecutionEvidence } from './swarmEvidence';
export { buildDefaultRunMatrix, buildSwarmBatchPlan, sliceSwarmBatchPlan } from './swarmPlan';
export { EXTENDED_SWARM_SCENARIOS } from './swarmScenarios';
export { buildSwarmTriageReport } from './swarmTriage';
export { runSyntheticSwarmBatch } from './syntheticSwarm';
