import type { WorkSite } from '#platform/attendanceCore';
import { normalizeAttendancePrivacyPolicy } from '@/services/attendanceCore/privacyPolicy';
import { buildWorkSiteRuntimeCandidateKey } from '@/services/attendanceCore/workSites';
import { finiteOrNull, isRecord, recordsOf } from '@/utils/plainData';
import type { PontajConfig, PontajMode } from '../pontajModeService/types';
import { compileAutomationLifecycle } from './automationLifecycle';
import { extractAttendanceRuntimePolicyMetadata } from './policyMetadata';
import type { ServerGeofence, ServerPontajConfigPayload } from './types';

export { buildWorkSiteRuntimeCandidateKey as buildRuntimeCandidateKey } from '@/services/attendanceCore/workSites';
export { buildRuntimeLifecycleFingerprint, type RuntimeLifecycle } from './lifecycleFingerprint';
export { extractAttendanceRuntimePolicyMetadata, type RuntimePolicyMetadata } from './policyMetadata';
export type * from './types';

const MODE_OF_SERVER_NAME = new Map<unknown, PontajMode>([
  ['full_auto', 'full_auto'],
  ['scheduled_auto', 'scheduled_auto'],
  ['semi_auto', 'semi_auto'],
  ['manual', 'manual'],
  ['gps_required', 'gps_required'],
  ['supervisor_only', 'supervisor_approval'],
  ['supervisor_approval', 'supervisor_approval'],
  ['supervisor_after_self_checkin', 'supervisor_approval'],
]);

export function mapServerPontajMode(name: string | null | undefined): PontajMode {
  return MODE_OF_SERVER_NAME.get(name) ?? 'full_auto';
}

function siteOfGeofence(geofence: ServerGeofence): WorkSite {
  const id = String(geofence.projectId ?? geofence.id ?? '');
  const name = String(geofence.projectName ?? geofence.name ?? id);
  return {
    id,
    name,
    candidateId: id,
    candidateName: name,
    runtimeCandidateKey: buildWorkSiteRuntimeCandidateKey(id, 'worksite'),
    role: 'worksite',
    sourceType: 'project',
    targetProjectId: id,
    targetProjectName: name,
    latitude: geofence.latitude,
    longitude: geofence.longitude,
    radius: typeof geofence.radiusMeters === 'number' ? geofence.radiusMeters : geofence.radius,
    geofenceType: geofence.geofenceType ?? null,
    polygon: Array.isArray(geofence.polygon) ? geofence.polygon : null,
    wakeCircle: isRecord(geofence.wakeCircle) ? geofence.wakeCircle : null,
    assignedPriority: 0,
  };
}

/** A list of sites counts even when it is empty; older servers send geofences in its place. */
function sitesOf({ siteSnapshot, geofences }: ServerPontajConfigPayload): WorkSite[] {
  const sites = Array.isArray(siteSnapshot)
    ? recordsOf<WorkSite>(siteSnapshot)
    : recordsOf<ServerGeofence>(geofences)
        .filter((geofence) => geofence.enabled !== false)
        .map(siteOfGeofence);
  return sites.map((site) => ({
    ...site,
    runtimeCandidateKey:
      typeof site.runtimeCandidateKey === 'string' && site.runtimeCandidateKey.trim()
        ? site.runtimeCandidateKey
        : `${site.candidateId}:${site.role}`,
  }));
}

/** Turns the server's attendance settings, of whatever age their form is, into the phone's own. */
export function buildPontajConfigFromServerPayload(payload: ServerPontajConfigPayload) {
  const siteSnapshot = sitesOf(payload);
  const metadata = extractAttendanceRuntimePolicyMetadata(payload.runtimePolicy, siteSnapshot);
  const policy = payload.runtimePolicy ?? {};
  const rules = policy.attendanceProfile?.rules;
  const scope = policy.assignmentScope;

  const serverMode = payload.mode ?? payload.pontajMode ?? policy.legacy?.pontajMode;
  const canSelfClock = rules?.approvalPolicy !== 'supervisor_only_can_create';
  const requiresSupervisorApproval =
    rules?.approvalPolicy === 'supervisor_after_self_checkin' ||
    serverMode === 'supervisor_only' ||
    serverMode === 'supervisor_approval';
  const gpsRequired =
    typeof payload.gpsRequired === 'boolean'
      ? payload.gpsRequired
      : rules?.locationPolicy === 'gps_required' || policy.legacy?.gpsRequired === true;

  const mappedMode = mapServerPontajMode(serverMode);
  const modeOfWorker = gpsRequired && mappedMode === 'manual' ? 'gps_required' : mappedMode;
  const mode = requiresSupervisorApproval ? 'supervisor_approval' : modeOfWorker;
  const automationLifecycle = payload.automationLifecycle ?? compileAutomationLifecycle(siteSnapshot, metadata, mode);
  const lunchReturnGraceMinutes = finiteOrNull(rules?.exceptionThresholds?.lunchReturnGraceMinutes);

  const config = {
    mode,
    runtimeAuthority: 'unified',
    geofenceEnabled: payload.geofenceEnabled ?? policy.geofence?.enabled ?? true,
    geofenceRadius: payload.geofenceRadius ?? policy.geofence?.radiusMeters ?? 300,
    outsideScheduleBehavior:
      payload.outsideScheduleBehavior ?? policy.schedule?.outsideScheduleBehavior ?? 'flag_not_block',
    gpsRequired,
    maxShiftHours: payload.maxShiftHours ?? rules?.exceptionThresholds?.maxSessionHours ?? 12,
    strictAssignmentScopeForAutoAttendance:
      payload.strictAssignmentScopeForAutoAttendance ?? scope?.strictAssignmentScopeForAutoAttendance ?? false,
    assignmentScopeEmpty: payload.assignmentScopeEmpty ?? scope?.assignmentScopeEmpty ?? false,
    assignmentScopeCount: payload.assignmentScopeCount ?? scope?.assignmentScopeCount ?? null,
    iosAutoAttendance: payload.iosAutoAttendance ?? null,
    iosManualAttendance: payload.iosManualAttendance ?? null,
    siteSnapshot,
    automationLifecycle,
    runtimePolicyMetadata: metadata,
    privacyPolicy: normalizeAttendancePrivacyPolicy(policy.privacyPolicy),
    canSelfClock,
    requiresSupervisorApproval,
    lunchReturnGraceMinutes,
    sameSiteBreakGraceMs: lunchReturnGraceMinutes === null ? null : Math.max(0, lunchReturnGraceMinutes * 60_000),
  } satisfies Partial<PontajConfig>;
  return { config, metadata, automationLifecycle, canSelfClock, requiresSupervisorApproval };
}
