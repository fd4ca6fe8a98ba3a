/*
 * Keeps the latest crash events and haptic entries: the service half appends them, and the control
 * half hands the lists back, oldest first.
 */
import type { CrashEvent } from '@/platform/crashReporting/crashReporting.types';
import type { HapticEntry, PhoneServices } from '@/platform/simulated/protocol';
import type { Keep } from './parts';

const KEPT_ENTRIES = 200;

/** What left the phone or reached the worker's hand, to be looked at afterwards. */
export function createRecords(keep: Keep) {
  const crashReports = keep<CrashEvent[]>('crashReports', []);
  const haptics = keep<HapticEntry[]>('haptics', []);
  const service: PhoneServices['records'] = {
    async crash(event) {
      // The 201st event pushes out the first. A new array is built each time, so a list read
      // earlier doesn't grow.
      crashReports.set([...crashReports.value, event].slice(-KEPT_ENTRIES));
    },
    async haptic(entry) {
      haptics.set([...haptics.value, entry].slice(-KEPT_ENTRIES));
    },
  };
  return {
    service,
    control: {
      crashReports: () => crashReports.value,
      haptics: () => haptics.value,
    },
  };
}
