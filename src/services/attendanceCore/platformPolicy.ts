/*
 * Decides whether the native attendance core may run on this phone and whether attendance is
 * handed over to it. Android needs only the offline flag; an iPhone must also have a recent enough
 * system and, for the handover, pass the server's rollout. The limits come from the configured
 * extras of the build, each with a default, and are read at each call, so nothing is cached here.
 * The rollout check returns a copy of the server's record with its own verdict written over it, or
 * that record itself when the server has already said no.
 */
import { device } from '#platform/device';
import { findConfiguredExtra, toInteger } from '@/config/buildSettings';
import { isOfflineV2Enabled } from '@/config/featureFlags';
import { getAppBuildInfo } from '@/services/foundation/buildInfo';
import { trimmedOrNull } from '@/utils/plainData';

/** The server's decision whether automatic attendance runs on an iPhone; unknown fields pass through. */
export interface IosAutoAttendanceRollout {
  enabled: boolean;
  allowlisted: boolean;
  exclusionReason: string | null;
  /**
   * Null, or an empty text, sets no minimum.
   */
  minimumBuild: string | number | null;
  /**
   * Null accepts whatever schema the app has.
   */
  expectedNativeAttendanceSchemaVersion: number | null;
  [field: string]: unknown;
}

export function getNativeAttendanceSchemaVersion(): number {
  return toInteger(findConfiguredExtra('nativeAttendanceSchemaVersion')) ?? 1;
}

export function getNativeAttendanceRuntimeVersionPolicy(): string {
  return trimmedOrNull(findConfiguredExtra('runtimeVersionPolicy')) ?? 'fingerprint';
}

export function getConfiguredUpdateChannel(): string | null {
  return trimmedOrNull(findConfiguredExtra('updateChannel'));
}

export function getIosAutoAttendancePilotChannel(): string {
  return trimmedOrNull(findConfiguredExtra('iosAutoAttendancePilotChannel')) ?? 'ios-auto-pilot';
}

export function getMinimumSupportedIosAutoAttendanceVersion(): number {
  return toInteger(findConfiguredExtra('minimumSupportedIosAutoAttendanceVersion')) ?? 17;
}

export function isIosNativeAttendanceSupportedOsVersion(): boolean {
  const { name, version } = device.os();
  // Only the whole number counts, so 17.4 meets a minimum of 17; a version that gives no number is
  // refused.
  const major = toInteger(version);
  return name === 'ios' && major !== null && major >= getMinimumSupportedIosAutoAttendanceVersion();
}

/** Whether the native attendance core may be used on this phone at all. */
export function isNativeAttendanceSupportedPlatform(): boolean {
  // Says nothing about the rollout: an iPhone outside the pilot group can be supported here and
  // still not be eligible for the handover below.
  return isOfflineV2Enabled() && (device.os().name === 'android' || isIosNativeAttendanceSupportedOsVersion());
}

/** Whether attendance is left to the native core here: always on Android, for the pilot group on iOS. */
export function isNativeAttendanceCutoverEligible(rollout: IosAutoAttendanceRollout | null | undefined): boolean {
  // On Android the rollout is not looked at, so null is fine there; on an iPhone null means no.
  return isOfflineV2Enabled() && (device.os().name === 'android' || evaluateIosAutoAttendanceRollout(rollout).enabled);
}

export function doesNativeAttendanceSchemaMatch(expected: number | null | undefined): boolean {
  return expected === null || expected === undefined || expected === getNativeAttendanceSchemaVersion();
}

export function isIosAutoAttendancePilotChannelActive(): boolean {
  // The channel in the configuration wins; the one the app was installed with counts only when the
  // first is unset or blank.
  const channel = getConfiguredUpdateChannel() ?? trimmedOrNull(getAppBuildInfo().updateChannel);
  return channel === getIosAutoAttendancePilotChannel();
}

function isMinimumBuildMet(minimumBuild: string | number | null | undefined): boolean {
  if (minimumBuild === null || minimumBuild === undefined || minimumBuild === '') return true;
  const installedBuild = trimmedOrNull(getAppBuildInfo().nativeBuildVersion);
  // Once a minimum is set, a phone that can't name its build does not meet it.
  if (!installedBuild) return false;
  const [installed, minimum] = [toInteger(installedBuild), toInteger(minimumBuild)];
  // Two whole numbers are compared by size, so build 120 meets a minimum of 118. If either is no
  // number there is no order to go by, and only the very same text will do.
  return installed !== null && minimum !== null ? installed >= minimum : installedBuild === String(minimumBuild);
}

/** Asked in this order: the first obstacle names the reason, unless the server already gave one. */
const ROLLOUT_OBSTACLES: { reason: string; stands(rollout: IosAutoAttendanceRollout): boolean }[] = [
  { reason: 'worker_not_allowlisted', stands: (rollout) => !rollout.allowlisted },
  { reason: 'minimum_build_not_met', stands: (rollout) => !isMinimumBuildMet(rollout.minimumBuild) },
  {
    reason: 'native_schema_mismatch',
    stands: (rollout) => !doesNativeAttendanceSchemaMatch(rollout.expectedNativeAttendanceSchemaVersion),
  },
  { reason: 'update_channel_mismatch', stands: () => !isIosAutoAttendancePilotChannelActive() },
];

/**
 * The order of the checks decides which reason is reported: missing rollout, platform, system
 * version, the server's own no, then the list of obstacles.
 */
export function evaluateIosAutoAttendanceRollout(
  rollout: IosAutoAttendanceRollout | null | undefined,
): IosAutoAttendanceRollout {
  if (!rollout) {
    return {
      enabled: false,
      allowlisted: false,
      exclusionReason: 'mobile_config_missing',
      minimumBuild: null,
      expectedNativeAttendanceSchemaVersion: null,
    };
  }
  // Replaces even a reason from the server, since the rollout says nothing about other platforms.
  if (device.os().name !== 'ios') return { ...rollout, enabled: false, exclusionReason: 'unsupported_platform' };

  // Keeps the other fields of the rollout and switches it off. The reason passed in is used only
  // if the server's is null or empty.
  const refused = (reason: string) => ({
    ...rollout,
    enabled: false,
    exclusionReason: rollout.exclusionReason || reason,
  });
  // Stands before the server's own no, so an old iPhone is told about its system even when the
  // rollout is off and gives no reason.
  if (!isIosNativeAttendanceSupportedOsVersion()) return refused('unsupported_ios_version');
  // The server's refusal is handed back as it came, also when it has no reason.
  if (!rollout.enabled) return rollout;
  const obstacle = ROLLOUT_OBSTACLES.find(({ stands }) => stands(rollout));
  // With no obstacle left, an empty reason is turned into null.
  return obstacle ? refused(obstacle.reason) : { ...rollout, exclusionReason: rollout.exclusionReason || null };
}
