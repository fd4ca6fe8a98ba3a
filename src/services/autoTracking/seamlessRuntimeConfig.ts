import type { AttendancePrivacyDutyStop, AttendancePrivacyPolicy, NativeCaptureScope } from '#platform/attendanceCore';
import {
  normalizeAttendancePrivacyDutyStop,
  normalizeAttendancePrivacyPolicy,
} from '@/services/attendanceCore/privacyPolicy';
import type { AutomationLifecycle, RuntimePolicyMetadata } from '@/services/attendanceMode/pontajConfigBuilder';
import type {
  InvalidDutyStop,
  OutsideScheduleBehavior,
  PontajConfig,
  PontajMode,
  RuntimeConfigStatus,
} from '@/services/attendanceMode/pontajModeService';
import type { SignIn } from '@/store/signedIn';
import type { PlainRecord } from '@/utils/plainData';

/** How the worker's attendance is recorded, settled from everything that is known of it. */
export interface SeamlessRuntimeConfig {
  mode: PontajMode | null;
  outsideScheduleBehavior: OutsideScheduleBehavior;
  runtimeAuthority: 'unified';
  siteSnapshot: PontajConfig['siteSnapshot'];
  automationLifecycle: AutomationLifecycle | null;
  runtimePolicyMetadata: RuntimePolicyMetadata | null;
  privacyPolicy: AttendancePrivacyPolicy | null;
  privacyDutyStop: AttendancePrivacyDutyStop | InvalidDutyStop | null;
  iosAutoAttendance: PlainRecord | null;
  canSelfClock: boolean;
  requiresSupervisorApproval: boolean;
  lunchReturnGraceMinutes: number | null;
  sameSiteBreakGraceMs: number | null;
}

/** Any record of the worker's attendance settings; what it does not say is taken from the next one. */
export type RuntimeConfigSource = Partial<
  Omit<PontajConfig, 'runtimeAuthority'> & { runtimeConfigHydration: RuntimeConfigStatus }
>;

function isSettled(config: RuntimeConfigSource | null | undefined): config is RuntimeConfigSource {
  return Boolean(config) && !['unresolved', 'unavailable'].includes(config?.runtimeConfigHydration ?? '');
}

function settleDutyStop(stop: RuntimeConfigSource['privacyDutyStop']): SeamlessRuntimeConfig['privacyDutyStop'] {
  if (stop === undefined || stop === null) return null;
  // A stop that cannot be read still stops.
  return normalizeAttendancePrivacyDutyStop(stop) ?? { invalid: true };
}

/** The reactive source counts field by field, but only once it is settled whose and what it is. */
export function resolveSeamlessTrackingRuntimeConfig(sources: {
  reactiveConfig?: RuntimeConfigSource | null;
  fallbackConfig?: RuntimeConfigSource | null;
}): SeamlessRuntimeConfig {
  const fallback = sources.fallbackConfig ?? {};
  const reactive = isSettled(sources.reactiveConfig) ? sources.reactiveConfig : {};
  const pick = <Name extends keyof RuntimeConfigSource>(name: Name): RuntimeConfigSource[Name] =>
    reactive[name] === undefined ? fallback[name] : reactive[name];
  return {
    mode: pick('mode') ?? null,
    outsideScheduleBehavior: pick('outsideScheduleBehavior') === 'block' ? 'block' : 'flag_not_block',
    runtimeAuthority: 'unified',
    siteSnapshot: pick('siteSnapshot') ?? null,
    automationLifecycle: pick('automationLifecycle') ?? null,
    runtimePolicyMetadata: pick('runtimePolicyMetadata') ?? null,
    privacyPolicy: normalizeAttendancePrivacyPolicy(pick('privacyPolicy')),
    // The worker's own end of duty is known to the phone alone.
    privacyDutyStop: settleDutyStop(fallback.privacyDutyStop),
    iosAutoAttendance: pick('iosAutoAttendance') ?? null,
    canSelfClock: pick('canSelfClock') !== false,
    requiresSupervisorApproval: pick('requiresSupervisorApproval') === true,
    lunchReturnGraceMinutes: pick('lunchReturnGraceMinutes') ?? null,
    sameSiteBreakGraceMs: pick('sameSiteBreakGraceMs') ?? null,
  };
}

/**
 * While neither the phone nor the server can say how attendance is recorded, the native core may go on with what it
 * accepted earlier, as long as that was for this very session and nothing known since speaks against it.
 */
export function canRetainNativeRuntimeDuringHydration(state: {
  unavailableForOwner: boolean;
  owner: SignIn;
  captureScope?: Partial<NativeCaptureScope> | null;
  consentEnabled: boolean;
  confirmedEmpty: boolean;
  privacyPolicy: SeamlessRuntimeConfig['privacyPolicy'];
  privacyDutyStop: SeamlessRuntimeConfig['privacyDutyStop'];
  mode: string | null;
}): boolean {
  const { owner, captureScope: scope } = state;
  return (
    state.unavailableForOwner &&
    state.consentEnabled &&
    !state.confirmedEmpty &&
    state.privacyPolicy === null &&
    state.privacyDutyStop === null &&
    state.mode !== 'manual' &&
    scope?.version === 1 &&
    scope.status === 'consistent' &&
    owner.sessionGeneration !== null &&
    Boolean(owner.companyId && owner.workerId) &&
    scope.companyId === owner.companyId &&
    scope.workerId === owner.workerId &&
    scope.sessionGeneration === owner.sessionGeneration
  );
}
