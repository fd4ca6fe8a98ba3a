/*
 * Reports once per process whether the native attendance core was there at the start: as an
 * ordinary stage in the start-up log, or as an error both there and in Sentry.
 */
import { device } from '#platform/device';
import { Sentry } from '@/config/sentry';
import { logStartupError, logStartupStage } from '@/services/foundation/startupCrashLogger';

const MISSING = 'native_attendance_core_unavailable_at_cold_start';

let isRecorded = false;

/** Records once a process whether this build can record attendance at all. */
export function recordNativeColdStartAvailability(available: boolean): void {
  if (isRecorded) return;
  // Set before anything is reported, so a second call stays silent even with another value.
  isRecorded = true;
  const details = { platform: device.os().name };
  if (available) {
    logStartupStage('native_attendance_core_available_at_cold_start', details);
    return;
  }
  const error = new Error('AttendanceCoreModule native bridge missing');
  logStartupError(MISSING, error, details);
  Sentry.captureException(error, { tags: { startup_event: MISSING }, extra: details });
}
