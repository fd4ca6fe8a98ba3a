import { type AttendanceCoreNativeModule, attendanceCore } from '#platform/attendanceCore';
import { answeringModule } from '@/utils/answeringModule';
import { isNativeAttendanceSupportedPlatform } from './platformPolicy';

export type { AttendanceCoreNativeModule };

/** They open a page of the phone, book attendance whose outcome counts however late it comes, or move many rows. */
const PATIENT: readonly (keyof AttendanceCoreNativeModule)[] = [
  'requestAlwaysAuthorization',
  'requestTemporaryFullAccuracyAuthorization',
  'requestExactAlarmAccess',
  'requestIgnoreBatteryOptimizations',
  'submitManualFallback',
  'restoreNativeAttendanceSnapshot',
  'exportForensicSnapshotToExternalFiles',
  'stageRecoveryPack',
  'exchangeRecoveryInventoryPage',
  'readRecoveryLocalCoveragePage',
  'beginRecoveryDraft',
  'beginVerifiedRecoveryDraft',
  'sealRecoveryDraft',
  'prepareRecoveryDraftActivation',
  'activateRecoveryDraft',
  'abandonRecoveryDraft',
];

let resolved: AttendanceCoreNativeModule | null = null;

/** Held for the rest of the process once found; a look-up that finds nothing is tried again by the next call. */
export function resolveAttendanceCore(): AttendanceCoreNativeModule | null {
  if (!resolved && isNativeAttendanceSupportedPlatform()) {
    try {
      const core = attendanceCore.module();
      resolved = core && answeringModule(core, PATIENT);
    } catch {
      return null;
    }
  }
  return resolved;
}

/** The core's own answer, untouched; the other one where the module or the method is missing. */
export async function askCore<T>(
  call: (core: AttendanceCoreNativeModule) => Promise<T> | undefined,
  unavailable: T,
): Promise<T> {
  const core = resolveAttendanceCore();
  return (core && call(core)) ?? unavailable;
}

/** For the members that answer on the caller's own turn: they never fail. */
export function askCoreNow<T>(call: (core: AttendanceCoreNativeModule) => T, unavailable: T): T {
  try {
    const core = resolveAttendanceCore();
    return core ? call(core) : unavailable;
  } catch {
    return unavailable;
  }
}
