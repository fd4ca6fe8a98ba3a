import type { RuntimeConfigSource } from '@/services/autoTracking/seamlessRuntimeConfig';
import { buildPontajConfigFromServerPayload, type ServerPontajConfigPayload } from './pontajConfigBuilder';
import type { PontajConfig, PontajConfigView } from './pontajModeService';

/** What screens and the automatic tracking read of the worker's attendance settings. */
export type PontajConfigSnapshot = RuntimeConfigSource & Pick<PontajConfig, 'mode' | 'runtimeAuthority'>;

/** Of the attendance mode service; none before it knows how attendance is recorded. */
export function snapshotOfConfig(config: PontajConfigView): PontajConfigSnapshot | null {
  if (!config.mode) return null;
  return {
    mode: config.mode,
    runtimeConfigHydration: config.runtimeConfigHydration,
    geofenceEnabled: config.geofenceEnabled,
    geofenceRadius: config.geofenceRadius,
    outsideScheduleBehavior: config.outsideScheduleBehavior,
    gpsRequired: config.gpsRequired ?? false,
    maxShiftHours: config.maxShiftHours ?? 12,
    strictAssignmentScopeForAutoAttendance: config.strictAssignmentScopeForAutoAttendance,
    assignmentScopeEmpty: config.assignmentScopeEmpty,
    assignmentScopeCount: config.assignmentScopeCount,
    iosAutoAttendance: config.iosAutoAttendance,
    iosManualAttendance: config.iosManualAttendance,
    siteSnapshot: config.siteSnapshot ?? [],
    automationLifecycle: config.automationLifecycle,
    privacyPolicy: config.privacyPolicy,
    privacyDutyStop: config.privacyDutyStop,
    runtimePolicyMetadata: config.runtimePolicyMetadata,
    canSelfClock: config.canSelfClock,
    requiresSupervisorApproval: config.requiresSupervisorApproval,
    runtimeAuthority: 'unified',
  };
}

/** Of the server's answer to a worker without a session token; the attendance mode service takes over the same. */
export function snapshotOfServerAnswer(answer: ServerPontajConfigPayload) {
  const settings = buildPontajConfigFromServerPayload(answer).config;
  return { settings, snapshot: { ...answer, ...settings } as PontajConfigSnapshot };
}
