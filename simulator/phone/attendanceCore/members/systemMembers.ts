/*
 * Gives the application the core's clocks, its permission status and the way to the phone's
 * settings. The clock readings return plain values at once, while settings, language and metadata
 * go through answer.
 */
import type { AttendanceCoreNativeModule } from '@/platform/attendanceCore/attendanceCore.types';
import type { CoreParts } from '../parts';
import { answer } from './answer';

/** Clocks, which answer at once, and what the phone allows. */
export function systemMembers(core: CoreParts) {
  const { time, sensing, surroundings, lookout } = core;
  const displayLanguage = core.journal.cell<'ro' | 'en'>('displayLanguage', 'ro');
  const openSettings = (action: string) =>
    answer(() => {
      // Where the surroundings offer no openSettings, nothing is opened and the answer is still
      // true.
      surroundings.openSettings?.(action);
      return true;
    });
  return {
    offlineV2EncryptionMigrationEpoch: 1,
    // An unknown time is reported as 0, so a caller must not read 0 as a real moment.
    getPrivacyClockNow: () => time.now() ?? 0,
    getRawRetentionClock: () => time.retentionClock(),
    getElapsedRealtimeMs: () => time.elapsed(),
    setServerTimeAnchor: (serverWallMs, elapsedRealtimeMs) => {
      // Must be read before setAnchor, or the first anchor could not be told from later ones. Only
      // the step from unknown to known time triggers a look.
      const hadTime = time.now() !== null;
      time.setAnchor(serverWallMs, elapsedRealtimeMs);
      if (!hadTime) lookout.look();
    },
    addListener: (_eventName, listener) => sensing.addListener((permission) => listener(structuredClone(permission))),

    setDisplayLanguage: (language) => answer(() => displayLanguage.set(language)),
    getRuntimeMetadata: () =>
      answer(() => ({ nativeAttendanceSchemaVersion: 1, minimumIosAutoAttendanceVersion: null, platform: 'android' })),
    // A missing exactAlarms or battery reading counts as no restriction.
    getSystemPermissionStatus: () =>
      answer(() => ({
        canScheduleExactAlarms: surroundings.exactAlarms?.() !== false,
        isIgnoringBatteryOptimizations: surroundings.battery?.().optimized !== true,
        sdkInt: surroundings.apiLevel(),
      })),
    requestExactAlarmAccess: () => openSettings('android.settings.REQUEST_SCHEDULE_EXACT_ALARM'),
    requestIgnoreBatteryOptimizations: () => openSettings('android.settings.REQUEST_IGNORE_BATTERY_OPTIMIZATIONS'),
  } satisfies Partial<AttendanceCoreNativeModule>;
}
