/*
 * Puts together one picture of the core's state for the application, from permissions and position
 * fixes to the session, the outbox, the clock and storage. `buildHealth` first derives a few
 * conditions, such as blocked, armed and watching, and then fills the answer from them, so that
 * members which rest on the same condition agree. The reason codes are gathered apart and feed
 * both eligibility members. `captureScope` adds whom the snapshot is for, and which of its fields
 * hold for that worker alone.
 */
import type { AttendanceCoreHealthSnapshot, NativeCaptureScope } from '@/platform/attendanceCore/attendanceCore.types';
import { armedSites, mayArm } from './arming';
import { isChainStarted } from './integrity';
import type { CoreParts } from './parts';

const STALE_FIX_MS = 300_000;
const MEGABYTE = 1_048_576;
/** What the core keeps free for attendance itself. */
const RESERVE_BYTES = 16 * MEGABYTE;

/** The members that hold for the one worker whose capture runs; the rest describes the phone. */
const QUALIFIED_HEALTH_FIELDS = [
  'permissions',
  'precision',
  'backgroundLocation',
  'servicesEnabled',
  'playServicesAvailable',
  'providerRuntime',
  'providerHealthy',
  'decisionRuntime',
  'activeSessionState',
  'taskRuntime',
  'powerState',
  'restrictedState',
  'allowlistState',
  'userStopped',
  'armedGeofenceCount',
  'worksitesLoaded',
  'configVersion',
  'lastProviderEventAgeMs',
  'lastLocationAgeMs',
  'outboxDepth',
  'oldestOutboxAgeMs',
  'effectiveState',
  'reasonCodes',
  'sloEligibility',
  'sensingPermitted',
  'timeTrust',
  'storage',
  'currentModuleConditions',
  'nativeRuntimeCounterObservation',
  'foregroundServiceStartFailed',
];

const QUALIFIED_PROJECTION_FIELDS = [
  'trackingEnabled',
  'mode',
  'workerContextEpoch',
  'activeSessionState',
  'nativeMaterializationState',
  'blockingReasonCode',
  'blockingReasonMessage',
  'manualFallbackRequired',
];

export function captureScope({ configuration }: CoreParts): NativeCaptureScope | null {
  const { owner } = configuration;
  // An owner without a session generation gets no scope, just as if there were none. Both tests
  // are needed: with no owner the first one compares undefined with null and is false.
  if (owner?.sessionGeneration === null || !owner) return null;
  const { workerContextEpoch, revision } = configuration.value;
  return {
    version: 1,
    status: 'consistent',
    ...owner,
    sessionGeneration: owner.sessionGeneration,
    workerContextEpoch,
    configRevision: revision,
    qualifiedHealthFields: QUALIFIED_HEALTH_FIELDS,
    qualifiedProjectionFields: QUALIFIED_PROJECTION_FIELDS,
  };
}

/** The sites are those of before, until the application knows the present ones. */
function isScopeLoading({ value, sites }: CoreParts['configuration']): boolean {
  // Both states and at least one site are needed: with an empty list there is no earlier scope
  // that could still be in use.
  const { assignmentScopeStatus, scopeTruth } = value.config;
  return assignmentScopeStatus === 'loading' && scopeTruth === 'loading_with_local_scope' && sites.length > 0;
}

function reasonCodes(core: CoreParts, isFixStale: boolean): string[] {
  const { configuration, surroundings, time } = core;
  const permissions = surroundings.permissions();
  const battery = surroundings.battery?.();
  // The order is part of the result, because `eligibilityState` shows the first code that applies:
  // with neither consent nor foreground permission it is `consent_missing`. Where the phone tells
  // nothing about its battery, the three battery codes stay out. Imprecise location is named only
  // once the foreground permission is there.
  const reasons: [boolean, string][] = [
    [!configuration.hasConsent, 'consent_missing'],
    [!permissions.locationServices, 'location_services_disabled'],
    [!permissions.foreground, 'permission_foreground_missing'],
    [!permissions.background, 'permission_background_missing'],
    [permissions.foreground && !permissions.precise, 'permission_precise_missing'],
    [configuration.owner !== null && configuration.sites.length === 0, 'no_worksites'],
    [isScopeLoading(configuration), 'assignment_scope_loading_with_local_scope'],
    [battery?.optimized === true, 'battery_optimization_risk'],
    [battery?.backgroundRestricted === true, 'background_restricted'],
    [battery?.pausesUnusedApp === true, 'unused_app_auto_revoke_risk'],
    [configuration.owner !== null && time.now() === null, 'provider_evidence_clock_uncertain'],
    [isFixStale, 'provider_location_sample_stale'],
  ];
  return reasons.filter(([applies]) => applies).map(([, code]) => code);
}

function storageHealth(availableBytes: number) {
  // Each limit belongs to the better level: exactly 100 MB is low, exactly 500 MB healthy. The
  // reserve is judged apart from this, so 50 MB is critical although the reserve of 16 MB is
  // present.
  const pressureLevel =
    availableBytes < 100 * MEGABYTE ? 'critical' : availableBytes < 500 * MEGABYTE ? 'low' : 'healthy';
  return {
    availableBytes,
    reserveBytes: RESERVE_BYTES,
    reservePresent: availableBytes >= RESERVE_BYTES,
    pressureLevel,
  };
}

function moduleConditions({ configuration, journal }: CoreParts) {
  const chain = isChainStarted(journal) ? 'ready' : 'not_started';
  return {
    directBootStatus: 'recovered_after_unlock',
    chainMetadataStatus: configuration.owner ? chain : 'company_scope_missing',
    playIntegrityStatus: 'not_configured',
    reliabilityEligible: false,
  };
}

/** This phone never dozes, and its alarms come in time. */
const COUNTER_OBSERVATION = {
  observationScope: 'retained_local_runtime',
  dozeHeartbeatFiredCount: 0,
  dozeHeartbeatBurstCount: 0,
  dozeHeartbeatMissedWakeCount: 0,
  dozeStretchEpisodeCount: 0,
  rearmFloorAlarmFiredCount: 0,
  zeroFixBurstCount: 0,
};

export function buildHealth(core: CoreParts): AttendanceCoreHealthSnapshot {
  const { configuration, attendance, sensing, surroundings, time, outbox, lookout, reconciliation } = core;
  const permissions = surroundings.permissions();
  const battery = surroundings.battery?.();
  const { owner, sites } = configuration;
  const session = attendance.openSession(owner);
  // An arrival counts for the answer only while no session is open: one since 8:00 with a dwell of
  // ten minutes gives 8:10 as the check-in deadline. With a session, the departure decides between
  // `pending_exit` and `active_session`.
  const { arrival, departure } = attendance.presence(owner);
  const sensingPermitted = sensing.isPermitted();
  const isArmed = mayArm(core);
  const armedCount = armedSites(core).length;
  const isWatching = isArmed && sensingPermitted;
  const watch = session ? (departure ? 'native_exit_verify' : 'native_active_session') : 'active';
  const fixAge = lookout.lastFix ? time.elapsed() - lookout.lastFix.elapsedMs : null;
  // Stale begins above five minutes, while `providerHealthy` still accepts exactly five, so one
  // fix is never both. With no fix yet the provider is neither stale nor healthy, and where
  // sensing is not permitted an old fix gives no reason code.
  const reasons = reasonCodes(core, sensingPermitted && fixAge !== null && fixAge > STALE_FIX_MS);
  // A missing background permission is not among these: it shows in the reason codes, but does not
  // block.
  const isBlocked = !owner || !permissions.foreground || !permissions.locationServices || !configuration.hasConsent;
  // The first match wins, so an open session on a phone without foreground permission is shown as
  // blocked, and an open session hides whether the worker is on automatic or manual.
  const effectiveState = isBlocked
    ? 'blocked'
    : session
      ? 'active_session'
      : configuration.isAutomatic
        ? 'cold_armed'
        : 'manual_only';
  const depth = outbox.unresolved();
  // The first entry is taken as the oldest, so the age depends on the order in which the outbox
  // lists its rows.
  const oldest = depth[0];

  // The two eligibility members can differ: with `battery_optimization_risk` as the single reason,
  // `eligibilityState` is `eligible` while `sloEligibility` is not. `worker_scope_missing` steps
  // in where the owner is missing and no reason code applies. The outbox age is held at zero when
  // the wall clock stands before the row's time. Storage and the anchor age are left out, not set
  // to null, where they are not known.
  return {
    permissions: {
      foreground: permissions.foreground,
      background: permissions.background,
      precise: permissions.precise,
      consent: configuration.hasConsent,
    },
    precision: permissions.foreground ? (permissions.precise ? 'precise' : 'blocked') : 'unknown',
    backgroundLocation: permissions.background ? 'granted' : 'denied',
    servicesEnabled: permissions.locationServices,
    playServicesAvailable: true,
    providerRuntime: isWatching ? watch : 'idle',
    providerHealthy: isWatching && fixAge !== null && fixAge <= STALE_FIX_MS,
    decisionRuntime: 'native_core',
    pendingLane: session ? (departure ? 'pending_exit' : 'active_session') : arrival ? 'pending_checkin' : 'idle',
    pendingCheckInDeadlineAt: arrival && !session ? arrival.since + configuration.value.timing.checkInDwellMs : null,
    pendingExitDeadlineAt: lookout.exitDeadline(),
    activeSessionState: session ? reconciliation.stateOf(session) : null,
    taskRuntime: isBlocked ? 'blocked' : 'running',
    powerState: battery?.optimized ? 'battery_optimization_active' : 'unrestricted',
    restrictedState: battery?.backgroundRestricted ? 'background_restricted' : 'not_restricted',
    allowlistState: battery?.optimized ? 'not_allowlisted' : 'allowlisted',
    batteryOptimizationCheckedAt: battery ? surroundings.clock.wallClock() : null,
    userStopped: false,
    userForceQuitSuspected: false,
    armedGeofenceCount: armedCount,
    armedConditionCount: armedCount,
    worksitesLoaded: { count: sites.length, loaded: sites.length > 0 },
    configVersion: configuration.value.config.version ?? 'unconfigured',
    lastProviderEventAgeMs: fixAge,
    lastLocationAgeMs: fixAge,
    outboxDepth: depth.length,
    oldestOutboxAgeMs: oldest ? Math.max(0, surroundings.clock.wallClock() - oldest.createdAt) : null,
    accuracyAuthorization: permissions.precise ? 'full' : 'reduced',
    monitorState: effectiveState === 'manual_only' ? 'manual_only' : isArmed ? 'armed' : 'idle',
    eligibilityState: isBlocked ? (reasons[0] ?? 'worker_scope_missing') : 'eligible',
    minimalTrackingEnabled: false,
    automationAllowed: configuration.isAutomatic,
    launchCause: 'background',
    effectiveState,
    reasonCodes: reasons,
    sloEligibility: {
      eligible: reasons.length === 0,
      exclusionClass: reasons.length === 0 ? 'none' : 'configuration',
      exclusionReasonCodes: reasons,
    },
    sensingPermitted,
    actualFixCount: lookout.fixes,
    timeTrust: {
      status: time.retentionClock().timeTrust,
      bootCount: surroundings.bootCount(),
      ...(time.anchorAge() === null ? {} : { serverAnchorAgeMs: time.anchorAge() }),
    },
    ...(surroundings.availableBytes && { storage: storageHealth(surroundings.availableBytes()) }),
    currentModuleConditions: moduleConditions(core),
    nativeRuntimeCounterObservation: COUNTER_OBSERVATION,
    foregroundServiceStartFailed: false,
    captureScope: captureScope(core),
  };
}
