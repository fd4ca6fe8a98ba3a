import { clock } from '#platform/clock';
import { keyValue } from '#platform/keyValue';
import { findConfiguredExtra } from '@/config/buildSettings';
import {
  getActivityIdleSampleIntervalSeconds,
  getActivitySampleGapWatchdogMs,
  getActivityStationaryUploadEveryNthSample,
  getAutoCheckinAutomationAuthority,
  getAutoCheckinCheckInDwellMs,
  getAutoCheckinOutsideConsecutiveThreshold,
  getAutoCheckinOutsideMinDurationMs,
} from '@/config/featureFlags';
import { sensorFusionService } from '@/services/activity/sensorFusionService';
import {
  evaluateIosAutoAttendanceRollout,
  getConfiguredUpdateChannel,
  getIosAutoAttendancePilotChannel,
  getNativeAttendanceSchemaVersion,
  type IosAutoAttendanceRollout,
} from '@/services/attendanceCore/platformPolicy';
import { pontajModeService } from '@/services/attendanceMode/pontajModeService';
import { seamlessTracking } from '@/services/autoTracking/seamlessTimeTracking';
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import { errorReportingService } from '@/services/foundation/errorReportingService';
import { reliabilityPolicyStateService } from '@/services/foundation/reliability/policyState';
import { reliabilityRolloutGateService } from '@/services/foundation/reliabilityRolloutGateService';
import { getStartupTraceSnapshot } from '@/services/foundation/startupCrashLogger';
import { offlineSyncService } from '@/services/offlineSync/offlineSyncService';
import { automationSimulationService } from '@/services/qa/automation';
import { startupIntegrityScannerService } from '@/services/sessionAuthority/startupIntegrityScannerService';
import { timeTrackingService } from '@/services/timeTracking/timeTrackingService';
import { useAuthStore } from '@/store/authStore';
import { finiteOrNull, isRecord, type PlainRecord, textOrNull, trimmedOrNull } from '@/utils/plainData';
import { collectActiveSessionMirrorConsistency } from '../truth/activeSessionMirror';
import { ask } from '../truth/ask';
import { deriveAuthorityResolutionSummary } from '../truth/authorityResolution';
import { extractOperationLatencyP95Ms } from '../truth/operationLatency';
import { holdSignedInOwner, withoutForeignRecords } from '../truth/owner';
import { readPhoneHolder, recordsOfHolder } from '../truth/phoneHolder';
import { deriveReleaseSurfaceGate, deriveWhiteScreenIncident } from '../truth/releaseSurface';
import { collectAttendanceCore, WITHOUT_CORE } from './attendanceCore';
import { collectSamples, SAMPLE_LIMIT } from './samples';
import { collectAuthTransitions, collectOperations } from './telemetry';
import { collectTrackingHealth, summarizeTrackingHealth } from './trackingHealth';
import { collectTruth } from './truth';

export type DiagnosticBundle = Awaited<ReturnType<typeof collectBundle>>;

function describeAuth() {
  const { isAuthenticated, workerId, sessionToken, user, ...consent } = useAuthStore.getState();
  const known = (value: unknown) => (typeof value === 'boolean' ? value : null);
  return {
    isAuthenticated,
    workerId: workerId || null,
    sessionToken: Boolean(sessionToken),
    userRole: user?.role ?? null,
    hasTrackingConsent: known(consent.hasTrackingConsent),
    trackingConsentAccepted: known(consent.trackingConsentAccepted),
  };
}

async function describeSimulation() {
  const snapshot = await automationSimulationService.getSnapshot();
  return {
    harnessEnabled: snapshot.harnessEnabled,
    activeRunId: snapshot.activeRun?.runId ?? null,
    simulationPresetId: snapshot.preset?.presetId ?? null,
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

function describeActiveSession() {
  const session = timeTrackingService.getActiveSession();
  if (!session) return null;
  const { workerId, projectId, projectName, checkInTime, date, localEntryId = null } = session;
  return { workerId, projectId, projectName, checkInTime, date, localEntryId };
}

function describeIosRollout(config: PlainRecord) {
  const rollout = isRecord(config.iosAutoAttendance) ? { ...config.iosAutoAttendance } : null;
  return {
    rollout,
    evaluatedRollout: rollout && evaluateIosAutoAttendanceRollout(rollout as IosAutoAttendanceRollout),
    pilotChannel: getIosAutoAttendancePilotChannel(),
    configuredUpdateChannel: getConfiguredUpdateChannel(),
    nativeAttendanceSchemaVersion: getNativeAttendanceSchemaVersion(),
  };
}

/**
 * What the phone knows of its attendance machinery, for whoever has to explain a fault. Rows of others who used this
 * phone are counted, never shown. Changes no attendance. Rejects when another worker signs in meanwhile.
 */
export async function collectBundle(testRunId?: string | null) {
  const assertSameOwner = holdSignedInOwner();
  const owner = await readPhoneHolder();

  const status = await ask(() => offlineSyncService.getStatus(), null);
  const queue = await ask(() => offlineSyncService.debugGetQueue(), []);
  const ownQueue = await ask(
    () => offlineSyncService.partitionSyncQueueItemsByWorker(queue, owner.workerId, owner.companyId).replayableItems,
    [],
  );
  const samples = await ask(() => collectSamples(owner), {
    sampleStoreHealth: null,
    recentWorkerSamples: [],
    unsyncedLocation: [],
    unsyncedActivity: [],
  });
  const startupTrace = await ask(getStartupTraceSnapshot, null);
  const allErrors = await ask(() => errorReportingService.getRecentErrors(10), []);
  const recentErrors = recordsOfHolder(allErrors, owner, ({ timestamp }) => timestamp);
  const activeSession = await ask(describeActiveSession, null);
  const activeSessionMirrorConsistency = await collectActiveSessionMirrorConsistency();
  const pontajConfig: PlainRecord = await ask(() => ({ ...pontajModeService.getConfig() }), {});
  const automationAuthority = await ask(() => pontajModeService.getAutomationAuthority(), null);
  const trackingHealthStateV2 = await ask(() => collectTrackingHealth(owner), summarizeTrackingHealth({}, null));
  const latency = await ask(() => seamlessTracking.getDecisionLatencySummary(), null);
  const falsePositives = await ask(() => seamlessTracking.getTrackingInactiveFalsePositiveRate(), null);
  const policy = await ask(() => reliabilityPolicyStateService.getSnapshot(), null);
  const authority = await ask(() => timeTrackingService.getAuthoritySnapshot(), null);
  const rolloutGateStatus = await ask(() => reliabilityRolloutGateService.getLatestSnapshot(), null);
  const attendanceCore = await ask(() => collectAttendanceCore(owner), WITHOUT_CORE);
  const automationSimulation = await ask(describeSimulation, null);
  const operations = await ask(() => collectOperations(owner), null);
  const authTransitionTimeline = await ask(() => collectAuthTransitions(owner), null);
  const scan = await ask(() => startupIntegrityScannerService.getLastScanResult(), undefined);
  const lastScan = scan && scan.scannedAt < owner.heldSince ? null : scan;
  const repairs = lastScan?.issues ?? [];
  const keys = await ask(() => keyValue.getAllKeys(), []);
  const build = getAppBuildInfo();
  const truth = await collectTruth(owner);

  const whiteScreenIncident = deriveWhiteScreenIncident({
    recentErrors,
    startupTrace,
    sampleStoreHealth: samples.sampleStoreHealth,
  });
  const timelines = operations?.recentOperationTimelines ?? [];
  const now = clock.now();
  const bundle = {
    samplePreview: {
      generatedAt: now,
      workerId: owner.workerId,
      limit: SAMPLE_LIMIT,
      recentWorkerSamples: samples.recentWorkerSamples,
      unsyncedLocation: samples.unsyncedLocation,
      unsyncedActivity: samples.unsyncedActivity,
    },
    meta: {
      testRunId: testRunId || null,
      timestamp: now,
      timestampISO: new Date(now).toISOString(),
      appVersion: build.appVersion,
      buildFingerprint: build.fingerprint,
      nativeBuildVersion: build.nativeBuildVersion,
      runtimeVersion: build.runtimeVersion,
      updateId: build.updateId,
      updateChannel: build.updateChannel,
      runtimeVersionPolicy: textOrNull(findConfiguredExtra('runtimeVersionPolicy')),
      currentAndroidVersionCode: build.currentAndroidVersionCode,
      minimumSupportedAndroidVersionCode: build.minimumSupportedAndroidVersionCode,
      runtimeCompatibility: build.runtimeCompatibility,
      platform: build.platform,
    },
    auth: describeAuth(),
    sync: { status: status ?? {}, queue: { items: ownQueue, totalCount: queue.length } },
    activeSession,
    activeSessionMirrorConsistency,
    pontajConfig,
    storageSnapshot: { keys: [...keys], keyCount: keys.length },
    automation: {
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
      queueCriticalDepth: finiteOrNull(status?.criticalPendingCount) ?? 0,
      sampleStoreHealth: samples.sampleStoreHealth,
      whiteScreenIncident,
      releaseSurfaceGate: deriveReleaseSurfaceGate({
        whiteScreenIncident,
        buildFingerprint: build.fingerprint,
        rolloutGateStatus,
      }),
      startupTraceSummary: startupTrace && {
        latestRun: startupTrace.latestRun,
        previousUncleanRun: startupTrace.previousUncleanRun,
        recentEntries: recordsOfHolder(startupTrace.recentEntries, owner, ({ ts }) => ts),
      },
      offlineCapacityBudget: status?.offlineCapacityBudget ?? null,
      benchmarkRunId: trimmedOrNull(rolloutGateStatus?.benchmarkRunId),
      rolloutGateStatus,
      decisionLatencyP50: latency?.p50Ms ?? null,
      decisionLatencyP95: latency?.p95Ms ?? null,
      checkinLatencyP95Ms: extractOperationLatencyP95Ms(timelines, 'checkin'),
      checkoutLatencyP95Ms: extractOperationLatencyP95Ms(timelines, 'checkout'),
      trackingInactiveFalsePositiveRate: finiteOrNull(falsePositives?.rate),
      buildFingerprintPresent: build.fingerprint.trim() && build.fingerprint !== 'unknown' ? 1 : 0,
      trackingHealthStateV2,
      reliabilityPolicyState: policy && { policyState: policy.policyState, source: policy.source },
      authorityResolution: deriveAuthorityResolutionSummary({
        snapshot: authority,
        hasCanonicalLocalSession: activeSession !== null,
        hasNativeProjection: isRecord(attendanceCore.projection?.activeSession),
      }),
      lastLocationDecisionEnvelope: await ask(() => seamlessTracking.getLastLocationDecisionEnvelope(), null),
      automationSimulation,
      recentOperationTimelines: timelines,
      recentTransitionEvidence: operations?.recentTransitionEvidence ?? [],
      recentFallbackChains: operations?.recentFallbackChains ?? [],
      iosAutoAttendance: describeIosRollout(pontajConfig),
      attendanceCore,
    },
    diagnosticData: {
      sensorFusion: {
        activeSensors: sensorFusionService.getActiveSensors(),
        powerState: sensorFusionService.getPowerState(),
        lastClassificationTime: sensorFusionService.getLastClassificationTime(),
      },
      criticalOperationTelemetry: operations?.criticalOperationTelemetry ?? null,
      authTransitionTimeline,
      startupIntegrity: lastScan === undefined ? null : { lastScan },
      ...truth,
    },
  };
  assertSameOwner();
  // Once more over all of it: a source that learns to name people tomorrow must not give them away.
  return withoutForeignRecords(bundle, owner);
}
