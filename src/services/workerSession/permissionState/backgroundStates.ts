/*
 * Turns what the native core reports into three permission states: exact alarms, battery
 * optimisation and the pausing of unused apps. The reader fetches the system status and the health
 * snapshot side by side, and the pure resolver judges them together. A refusal can be told from
 * either source, but a grant that depends on the health snapshot needs a finished examination.
 * Whatever cannot be proved stays "undetermined".
 */
import type { AttendanceCoreHealthSnapshot, NativeSystemPermissionStatus } from '#platform/attendanceCore';
import { attendanceCoreModule } from '@/services/attendanceCore';
import type { PermissionSnapshot, PermissionStatus } from './types';

export type AndroidBackgroundPermissionStates = Pick<
  PermissionSnapshot,
  'exactAlarms' | 'batteryOptimization' | 'unusedAppPause'
>;

type Health = Pick<AttendanceCoreHealthSnapshot, 'batteryOptimizationCheckedAt' | 'reasonCodes' | 'restrictedState'>;

const FIRST_ANDROID_WITH_RESTRICTIONS = 28;
const FIRST_ANDROID_THAT_PAUSES_UNUSED_APPS = 30;
const RESTRICTED_STATES: unknown[] = ['background_restricted', 'restricted_bucket', 'rare_bucket'];

/** What only the native core can tell of Android's power management; "undetermined" until it has looked. */
export function resolveAndroidBackgroundPermissions(
  system: NativeSystemPermissionStatus | null,
  health: Health | null,
): AndroidBackgroundPermissionStates {
  // Written as a negation so that a missing or NaN level is caught as well as zero.
  if (!system || !(system.sdkInt > 0)) {
    return { exactAlarms: 'undetermined', batteryOptimization: 'undetermined', unusedAppPause: 'undetermined' };
  }
  const { sdkInt } = system;
  // Both are needed: without the time or the list, an absent reason code proves nothing.
  const isExamined = !!health?.batteryOptimizationCheckedAt && Array.isArray(health.reasonCodes);
  const reasons: unknown[] = Array.isArray(health?.reasonCodes) ? health.reasonCodes : [];
  const isRestricted = reasons.includes('background_restricted') || RESTRICTED_STATES.includes(health?.restrictedState);

  const batteryOptimization = (): PermissionStatus => {
    // Signs of a restriction count even when the battery has not been examined.
    if (!system.isIgnoringBatteryOptimizations || isRestricted) return 'denied';
    if (!isExamined) return 'undetermined';
    // With level 34 and a state of "unknown" the result is "undetermined"; with level 27 the same
    // state gives "granted".
    const isFree = sdkInt < FIRST_ANDROID_WITH_RESTRICTIONS || health?.restrictedState === 'not_restricted';
    return isFree ? 'granted' : 'undetermined';
  };
  const unusedAppPause = (): PermissionStatus => {
    if (sdkInt < FIRST_ANDROID_THAT_PAUSES_UNUSED_APPS) return 'granted';
    if (!isExamined) return 'undetermined';
    return reasons.includes('unused_app_auto_revoke_risk') ? 'denied' : 'granted';
  };
  return {
    exactAlarms: system.canScheduleExactAlarms ? 'granted' : 'denied',
    batteryOptimization: batteryOptimization(),
    unusedAppPause: unusedAppPause(),
  };
}

/** A snapshot that the caller reads already is used as it is; null says that there was none. */
export async function readAndroidBackgroundPermissions(
  snapshot?: Health | null | Promise<Health | null>,
): Promise<AndroidBackgroundPermissionStates> {
  // Each of the two own readings falls back to null alone, so one failure does not lose the other.
  // Only undefined starts a health reading; a promise handed in is awaited as it is, and its
  // rejection reaches the caller.
  const [system, health] = await Promise.all([
    attendanceCoreModule.getSystemPermissionStatus().catch(() => null),
    snapshot === undefined ? attendanceCoreModule.getHealthSnapshot().catch(() => null) : snapshot,
  ]);
  return resolveAndroidBackgroundPermissions(system, health);
}
