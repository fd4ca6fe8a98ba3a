/*
 * Assembles the automation section of the diagnostic bundle from settings, health reports, recent
 * decisions and the native core. Most sources are asked one after another, each with a fallback,
 * so a missing answer leaves a null or an empty value in its field. Results the caller already has
 * come in through one argument and are not collected again. The order matters where one answer
 * feeds another: the rollout gate is read before the screen is judged, and the native core before
 * the authority is resolved.
 */
import {
  getActivityIdleSampleIntervalSeconds,
  getActivitySampleGapWatchdogMs,
  getActivityStationaryUploadEveryNthSample,
  getAutoCheckinAutomationAuthority,
  getAutoCheckinCheckInDwellMs,
  getAutoCheckinOutsideConsecutiveThreshold,
  getAutoCheckinOutsideMinDurationMs,
} from '@/config/featureFlags';
import {
  evaluateIosAutoAttendanceRollout,
  getConfiguredUpdateChannel,
  getIosAutoAttendancePilotChannel,
  getNativeAttendanceSchemaVersion,
  type IosAutoAttendanceRollout,
} from '@/services/attendanceCore/platformPolicy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { getAppBuildFingerprint } from '@/services/foundation/buildInfo';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { reliabilityPolicyStateService } from '@/services/foundation/reliability/policyState';
import { reliabilityRolloutGateService } from '@/services/foundation/reliabilityRolloutGateService';
import { getStartupTraceSnapshot } from '@/services/foundation/startupCrashLogger';
import { automationSimulationService } from '@/services/qa/automation';
import type { StartupIntegrityScanResult } from '@/services/sessionAuthority/startupIntegrityScannerService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { finiteOrNull, isRecord, type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { ask } from '../truth/ask';
import { deriveAuthorityResolutionSummary } from '../truth/authorityResolution';
import { extractOperationLatencyP95Ms } from '../truth/operationLatency';
import { type PhoneHolder, recordsOfHolder } from '../truth/phoneHolder';
import { deriveReleaseSurfaceGate, deriveWhiteScreenIncident } from '../truth/releaseSurface';
import { collectAttendanceCore, WITHOUT_CORE } from './attendanceCore';
import type { collectOperations } from './telemetry';
import { collectTrackingHealth, summarizeTrackingHealth } from './trackingHealth';

/**
 * What the caller gathered beforehand. A null means that the source gave nothing usable, and the
 * section is still built.
 */
interface Collected {
  status: PlainRecord;
  sampleStoreHealth: object | null;
  pontajConfig: PlainRecord;
  hasActiveSession: boolean;
  operations: Awaited<ReturnType<typeof collectOperations>> | null;
  lastScan: StartupIntegrityScanResult | null;
}

async function describeSimulation() {
  // The run and the preset are split off so that only their ids enter the bundle. The other fields
  // are named one by one below, so a field added to the snapshot does not appear by itself.
  const { activeRun, preset, ...snapshot } = await automationSimulationService.getSnapshot();
  return {
    harnessEnabled: snapshot.harnessEnabled,
    activeRunId: activeRun?.runId ?? null,
    simulationPresetId: preset?.presetId ?? null,
    simulationCapabilities: snapshot.simulationCapabilities,
    simulationFidelity: snapshot.simulationFidelity,
    stateVariant: snapshot.stateVariant,
    networkProfile: snapshot.networkProfile,
    permissionProfile: snapshot.permissionProfile,
    powerProfile: snapshot.powerProfile,
    expectedSurface: snapshot.expectedSurface,
    expectedOutcome: snapshot.expectedOutcome,
    syntheticNow: snapshot.syntheticNow,
    locationOverrideActive: snapshot.locationOverrideActive,
  };
}

function describeIosRollout(config: PlainRecord) {
  // Only a record can be evaluated. With any other value both rollout and evaluatedRollout are
  // null, while the channels and the schema version are still reported.
  const rollout = isRecord(config.iosAutoAttendance) ? { ...config.iosAutoAttendance } : null;
  return {
    rollout,
    evaluatedRollout: rollout && evaluateIosAutoAttendanceRollout(rollout as IosAutoAttendanceRollout),
    pilotChannel: getIosAutoAttendancePilotChannel(),
    configuredUpdateChannel: getConfiguredUpdateChannel(),
    nativeAttendanceSchemaVersion: getNativeAttendanceSchemaVersion(),
  };
}

/** Whether the screen was taken from the worker, and what that means for the build. */
async function judgeSurface(holder: PhoneHolder, sampleStoreHealth: object | null, rolloutGateStatus: object | null) {
  const trace = await ask(getStartupTraceSnapshot, null);
  // Narrowed to the holder before the incident is derived, so entries that recordsOfHolder leaves
  // out cannot influence the verdict. A missing trace stays null.
  const startupTrace = trace && {
    ...trace,
    recentEntries: recordsOfHolder(trace.recentEntries, holder, ({ ts }) => ts),
  };
  // The ten are fetched first and filtered afterwards, so fewer than ten may remain even if the
  // holder has older errors.
  const errors = await ask(() => errorReportingService.getRecentErrors(10), []);
  const recentErrors = recordsOfHolder(errors, holder, ({ timestamp }) => timestamp);
  // The incident comes first because the release gate below takes it as input, along with the
  // fingerprint and the rollout status.
  const whiteScreenIncident = deriveWhiteScreenIncident({ recentErrors, startupTrace, sampleStoreHealth });
  const buildFingerprint = getAppBuildFingerprint();
  // The summary repeats three fields of the trace only; the rest of it serves the derivation and
  // is not handed on.
  return {
    whiteScreenIncident,
    releaseSurfaceGate: deriveReleaseSurfaceGate({ whiteScreenIncident, buildFingerprint, rolloutGateStatus }),
    startupTraceSummary: startupTrace && {
      latestRun: startupTrace.latestRun,
      previousUncleanRun: startupTrace.previousUncleanRun,
      recentEntries: startupTrace.recentEntries,
    },
  };
}

/** How the phone records attendance by itself: its settings, its health and what it lately did. */
export async function collectAutomation(holder: PhoneHolder, collected: Collected) {
  const { status, sampleStoreHealth, pontajConfig, operations, lastScan } = collected;
  const automationAuthority = await ask(() => pontajModeService.getAutomationAuthority(), null);
  // The fallback is a summary made from no data, not null, so this field keeps the shape of a
  // summary when collecting fails.
  const trackingHealthStateV2 = await ask(() => collectTrackingHealth(holder), summarizeTrackingHealth({}, null));
  const latency = await ask(() => seamlessTracking.getDecisionLatencySummary(), null);
  const falsePositives = await ask(() => seamlessTracking.getTrackingInactiveFalsePositiveRate(), null);
  const policy = await ask(() => reliabilityPolicyStateService.getSnapshot(), null);
  const authority = await ask(() => timeTrackingService.getAuthoritySnapshot(), null);
  // Used three times: for judging the surface, for the benchmark id and as a field of its own.
  const rolloutGateStatus = await ask(() => reliabilityRolloutGateService.getLatestSnapshot(), null);
  const surface = await judgeSurface(holder, sampleStoreHealth, rolloutGateStatus);
  // WITHOUT_CORE keeps the section's shape when the export fails, so attendanceCore.projection can
  // be read below without a check on the section itself.
  const attendanceCore = await ask(() => collectAttendanceCore(holder), WITHOUT_CORE);
  // Source of lastRecoveryAction, which prefers the first issue that was repaired automatically.
  // Issues A (not repaired) and B (repaired) give the code of B; if neither was repaired, the code
  // of A is taken, and an empty list gives null.
  const repairs = lastScan?.issues ?? [];
  // The check-in and check-out latencies are both computed from this one list, which is also shown
  // in full. Without operations it is empty.
  const timelines = operations?.recentOperationTimelines ?? [];
  // Reported below as a number: a blank text or the word unknown gives 0, anything else gives 1.
  const fingerprint = getAppBuildFingerprint();
  // The location envelope and the simulation are awaited inside this literal, so they are read
  // after everything above and one after the other. hasNativeProjection is true only if the core's
  // projection holds an activeSession that is itself a record. Of the policy only its state and
  // source are passed on, and a missing number becomes null, except the queue depth, which becomes
  // 0.
  return {
    automationAuthority,
    bgProviderState: null,
    runtimeSamplingConfig: {
      idleSampleIntervalSeconds: getActivityIdleSampleIntervalSeconds(),
      stationaryUploadEveryNthSample: getActivityStationaryUploadEveryNthSample(),
      sampleGapWatchdogMs: getActivitySampleGapWatchdogMs(),
    },
    runtimeAutoCheckinConfig: {
      automationAuthority: getAutoCheckinAutomationAuthority(),
      dwellMs: getAutoCheckinCheckInDwellMs(),
      outsideConsecutiveThreshold: getAutoCheckinOutsideConsecutiveThreshold(),
      outsideMinDurationMs: getAutoCheckinOutsideMinDurationMs(),
    },
    lastRecoveryAction: (repairs.find(({ autoRepaired }) => autoRepaired) ?? repairs[0])?.code || null,
    queueCriticalDepth: finiteOrNull(status.criticalPendingCount) ?? 0,
    sampleStoreHealth,
    whiteScreenIncident: surface.whiteScreenIncident,
    releaseSurfaceGate: surface.releaseSurfaceGate,
    startupTraceSummary: surface.startupTraceSummary,
    offlineCapacityBudget: isRecord(status.offlineCapacityBudget) ? status.offlineCapacityBudget : null,
    benchmarkRunId: trimmedOrNull(rolloutGateStatus?.benchmarkRunId),
    rolloutGateStatus,
    decisionLatencyP50: latency?.p50Ms ?? null,
    decisionLatencyP95: latency?.p95Ms ?? null,
    checkinLatencyP95Ms: extractOperationLatencyP95Ms(timelines, 'checkin'),
    checkoutLatencyP95Ms: extractOperationLatencyP95Ms(timelines, 'checkout'),
    trackingInactiveFalsePositiveRate: finiteOrNull(falsePositives?.rate),
    buildFingerprintPresent: fingerprint.trim() && fingerprint !== 'unknown' ? 1 : 0,
    trackingHealthStateV2,
    reliabilityPolicyState: policy && { policyState: policy.policyState, source: policy.source },
    authorityResolution: deriveAuthorityResolutionSummary({
      snapshot: authority,
      hasCanonicalLocalSession: collected.hasActiveSession,
      hasNativeProjection: isRecord(attendanceCore.projection?.activeSession),
    }),
    lastLocationDecisionEnvelope: await ask(() => seamlessTracking.getLastLocationDecisionEnvelope(), null),
    automationSimulation: await ask(describeSimulation, null),
    recentOperationTimelines: timelines,
    recentTransitionEvidence: operations?.recentTransitionEvidence ?? [],
    recentFallbackChains: operations?.recentFallbackChains ?? [],
    iosAutoAttendance: describeIosRollout(pontajConfig),
    attendanceCore,
  };
}
