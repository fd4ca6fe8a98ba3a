/*
 * Translates the state described for one configuration run into the flat config that the native
 * core takes. The sites are first brought into a uniform shape, and that list then goes into the
 * fingerprint from which the config's version is made. Whether the core may act alone is decided
 * by one rule, which the initialiser also uses when it sets up the engine. Nothing is stored
 * between calls, but flags, build details and the clock are read on each call, so equal arguments
 * can still give different results.
 */
import type { NativeRuntimeConfig, WorkSite } from '#platform/attendanceCore';
import { getAutoMockLocationGateOverride } from '@/config/featureFlags';
import { isMobileNativeAttendanceAuthorityActive } from '@/services/attendanceCore/authoritySubmit';
import {
  getConfiguredUpdateChannel,
  getNativeAttendanceRuntimeVersionPolicy,
  getNativeAttendanceSchemaVersion,
} from '@/services/attendanceCore/platformPolicy';
import { resolveWorkSiteRadius } from '@/services/attendanceCore/projectWorkSites';
import {
  isBoundaryRuntimeSite,
  resolveWorkSiteProjectId,
  resolveWorkSiteProjectName,
  resolveWorkSiteRuntimeCandidateKey,
} from '@/services/attendanceCore/workSites';
import { mobileConfigService } from '@/services/attendanceMode/mobileConfigService';
import {
  type AutomationLifecycle,
  buildRuntimeLifecycleFingerprint,
} from '@/services/attendanceMode/pontajConfigBuilder';
import { scheduledAutoEligible } from '@/services/attendanceMode/scheduledAutoEligible';
import { getAppBuildFingerprint } from '@/services/foundation/buildInfo';
import { phoneTime } from '@/utils/time';
import type { SeamlessRuntimeConfig } from '../seamlessRuntimeConfig';
import { buildTrackingDiagnosticSnapshotV2 } from '../trackingDiagnosticSnapshotService';
import type { TrackingOwner } from './owner';
import { CORE_TIMING } from './timing';
import type { AssignmentScopeStatus, NativeShadow } from './types';
import type { WorkSiteScope } from './workSiteScope';

/** The modes that the native core knows; any other one leaves attendance to the worker's hand. */
export type EffectiveMode = 'full_auto' | 'scheduled_auto' | 'semi_auto' | 'manual';

/**
 * One run of the initialiser passes the same object to the core, the engine, the site handover and
 * the reported scope, so that all four go by the same mode and sites.
 */
export interface NativeRuntime {
  owner: TrackingOwner;
  runtime: SeamlessRuntimeConfig;
  lifecycle: AutomationLifecycle | null;
  mode: EffectiveMode;
  assignmentScopeStatus: AssignmentScopeStatus;
  scope: WorkSiteScope;
  /**
   * Null when the health snapshot could not be read; whatever uses it has to cope with that.
   */
  health: NativeShadow['health'];
}

function toNativeSite(site: WorkSite, assignedPriority: number): WorkSite {
  // An empty candidateId also falls back to the site's id, and the result stands in when no
  // runtime key can be resolved.
  const candidateId = site.candidateId || site.id;
  // Fields are copied one by one, so a new field of a site reaches the fingerprint only once it is
  // added here. Polygon points are cut down to lat and lng, and a polygon that is not an array
  // becomes null.
  return {
    id: site.id,
    name: site.name,
    candidateId,
    candidateName: site.candidateName || site.name,
    runtimeCandidateKey: resolveWorkSiteRuntimeCandidateKey(site) ?? candidateId,
    role: site.role || 'worksite',
    sourceType: site.sourceType || 'project',
    targetProjectId: resolveWorkSiteProjectId(site),
    targetProjectName: resolveWorkSiteProjectName(site),
    latitude: site.latitude,
    longitude: site.longitude,
    radius: resolveWorkSiteRadius(site),
    assignedPriority,
    geofenceType: site.geofenceType ?? null,
    polygon: Array.isArray(site.polygon) ? site.polygon.map(({ lat, lng }) => ({ lat, lng })) : null,
    wakeCircle: site.wakeCircle ?? null,
  };
}

/** The order of the list is the order in which the core prefers sites that overlap. */
export function buildNativeSites(sites: readonly WorkSite[]): WorkSite[] {
  // The index that map passes becomes assignedPriority: three sites get 0, 1 and 2. Reordering the
  // input therefore changes the priorities.
  return sites.map(toNativeSite);
}

/** Whether the core may check the worker in and out by itself. */
export function isAutomatic(mode: EffectiveMode, lifecycle: AutomationLifecycle | null): boolean {
  // The lifecycle matters for scheduled_auto alone. With a null lifecycle, full_auto and semi_auto
  // still give true and manual gives false.
  return mode === 'scheduled_auto'
    ? scheduledAutoEligible({ mode, automationLifecycle: lifecycle })
    : mode !== 'manual';
}

/** Everything that the native core has to know to decide attendance alone, also while the application is dead. */
export function buildNativeRuntimeConfig(native: NativeRuntime, nativeSites: WorkSite[]): NativeRuntimeConfig {
  const { owner, runtime, lifecycle, mode, assignmentScopeStatus, scope, health } = native;
  const { companyId, workerId, sessionGeneration, hasConsent } = owner;
  const { sites, scopeSource, scopeMismatch, confirmedEmptySource, projectsMissingGeometryCount } = scope;
  const { nativeSiteCacheCount, nativeArmedGeofenceCount } = scope;
  // Read once, so that the native authority and the native shift limit are switched on or off
  // together.
  const isNativeAuthority = isMobileNativeAttendanceAuthorityActive();
  const mockLocationGate = getAutoMockLocationGateOverride();
  // One reading of the clock serves both times below: at 1,000,000 with a location age of 4,000,
  // lastKnownAt is 996,000 and updatedAt 1,000,000.
  const now = phoneTime.now();
  // The larger count is reported: with 2 runtime sites and 3 in the local geofenced scope,
  // sitesCount is 3 while runtimeWorksitesCount stays 2.
  const diagnostics = buildTrackingDiagnosticSnapshotV2({
    ...scope,
    assignmentScopeStatus,
    runtimeWorksitesCount: sites.length,
    sitesCount: Math.max(sites.length, scope.localGeofencedScopeCount),
  });
  // The normalised sites are used only here; the config itself carries counts, not the list. The
  // timing values go in by the key order of CORE_TIMING, so reordering its keys changes the parts
  // even when the numbers stay the same.
  const runtimeLifecycleFingerprint = buildRuntimeLifecycleFingerprint({
    workerId,
    sessionGeneration,
    automationLifecycle: lifecycle,
    siteSnapshot: nativeSites,
    timingFingerprintParts: Object.values(CORE_TIMING),
  });
  const locationAgeMs = health?.lastLocationAgeMs;

  // An override of null leaves autoMockLocationGateEnabled out altogether, while false is passed
  // on as false. The site cache is preserved only while the scope is loading and no sites are at
  // hand; an empty list with the status 'empty' does not preserve it. Where the diagnostics give
  // no status or scope truth, the values passed in are used.
  return {
    version: `${runtimeLifecycleFingerprint}:native_authority`,
    runtimeLifecycleFingerprint,
    workerId,
    currentWorkerId: workerId,
    companyId,
    sessionGeneration,
    autoEnabled: isAutomatic(mode, lifecycle),
    consentEnabled: hasConsent,
    trackingConsent: hasConsent,
    shadowMode: false,
    nativeAuthorityEnabled: isNativeAuthority,
    maxShiftDurationMs: mobileConfigService.getOperationalConfig().maxShiftDurationMs,
    nativeMaxShiftEnabled: isNativeAuthority,
    ...(mockLocationGate !== null && { autoMockLocationGateEnabled: mockLocationGate }),
    attendanceCoreMode: 'native',
    nativeAttendanceSchemaVersion: getNativeAttendanceSchemaVersion(),
    runtimeVersionPolicy: getNativeAttendanceRuntimeVersionPolicy(),
    updateChannel: getConfiguredUpdateChannel(),
    mode,
    canSelfClock: runtime.canSelfClock,
    requiresSupervisorApproval: runtime.requiresSupervisorApproval,
    lunchReturnGraceMinutes: runtime.lunchReturnGraceMinutes,
    sameSiteBreakGraceMs: runtime.sameSiteBreakGraceMs,
    automationLifecycle: lifecycle && { ...lifecycle },
    privacyPolicy: runtime.privacyPolicy,
    privacyDutyStop: runtime.privacyDutyStop,
    automationAuthority: 'seamless',
    ...CORE_TIMING,
    buildFingerprint: getAppBuildFingerprint(),
    preserveSiteCache: assignmentScopeStatus === 'loading' && sites.length === 0,
    assignmentScopeStatus: diagnostics.assignmentScopeStatus ?? assignmentScopeStatus,
    scopeTruth: diagnostics.scopeTruth ?? scope.scopeTruth,
    scopeSource,
    scopeMismatch,
    localGeofencedScopeCount: diagnostics.localGeofencedScopeCount,
    nativeSiteCacheCount,
    nativeArmedGeofenceCount,
    runtimeSitesCount: sites.length,
    reportedScopeSitesCount: Math.max(sites.length, diagnostics.localGeofencedScopeCount),
    worksitesLoadedState: diagnostics.worksitesLoadedState,
    worksitesLoaded: diagnostics.worksitesLoaded,
    isProvisional: diagnostics.isProvisional,
    confirmedEmptySource,
    projectsMissingGeometryCount,
    boundaryCandidateCount: sites.filter(isBoundaryRuntimeSite).length,
    lastKnownLatitude: null,
    lastKnownLongitude: null,
    lastKnownAccuracy: null,
    lastKnownAt: typeof locationAgeMs === 'number' ? now - locationAgeMs : null,
    updatedAt: now,
  };
}
