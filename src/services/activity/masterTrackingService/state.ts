/*
 * Describes what the master tracking service reports: its state, the results of checking in and
 * out, and the GPS warnings shown with them. The state type is derived from idleState, so a new
 * field is added there, with a cast where its starting null would otherwise narrow the type.
 * CHECKED_OUT is the part of the state that belongs to one visit; it is spread into the idle state
 * and published again at each check-out.
 */
import type { DailyActivitySummary, GpsHealth } from '../activityCollectionService';
import type { Place } from '../geometry';
import type { ActivityAnomalyResult } from '../unused/anomalyDetectionService';
import type { PowerMode } from '../unused/masterTracking/power';

export type CheckInMethod = 'manual' | 'auto';

export type MasterTrackingState = ReturnType<typeof idleState>;

/**
 * success and gpsWarning can occur together: the worker is checked in, but the activity may not be
 * recorded.
 */
export interface MasterCheckInResult {
  success: boolean;
  method: CheckInMethod;
  siteId: string;
  siteName: string;
  /** 0 when it was refused before it began. */
  checkInTime: number;
  location?: Place;
  gpsWarning?: string;
  error?: string;
}

export interface MasterCheckOutResult {
  success: boolean;
  /**
   * The time and the hours are 0 when there was no visit to end; a check-out that failed midway
   * still carries both.
   */
  checkOutTime: number;
  hoursWorked: number;
  summary: DailyActivitySummary | null;
  anomalies: ActivityAnomalyResult | null;
  error?: string;
}

export const CHECKED_OUT = {
  isTracking: false,
  isCheckedIn: false,
  currentSiteId: null as string | null,
  currentSiteName: null as string | null,
  checkInTime: null as number | null,
  checkInMethod: null as CheckInMethod | null,
  lunchBreakSuggested: false,
  sensorFusionActive: false,
};

/**
 * A function, so that each service gets an object of its own to change in place. Fields outside
 * CHECKED_OUT, such as the power mode, survive a check-out.
 */
export const idleState = () => ({
  ...CHECKED_OUT,
  isInitialized: false,
  currentSteps: 0,
  floorsClimbed: 0,
  distanceTraveled: 0,
  activeMinutes: 0,
  stationaryMinutes: 0,
  hasRecoverableSession: false,
  lastAnomalyCheck: null as ActivityAnomalyResult | null,
  gpsWarning: null as string | null,
  batteryLevel: null as number | null,
  isLowPowerMode: false,
  powerMode: 'normal' as PowerMode,
});

export const GPS_FAILURES = new Map([
  [
    'permission_denied',
    {
      warning: 'Permisiunea GPS lipsește. Activitatea nu va fi înregistrată.',
      log: '[MasterTracking] GPS permission denied at check-in',
    },
  ],
  [
    'failed',
    {
      warning: 'GPS-ul nu a pornit. Activitatea poate să nu fie înregistrată.',
      log: '[MasterTracking] GPS failed to start at check-in',
    },
  ],
]);

export function gpsWarningOf({ status, consecutiveSkips }: GpsHealth): string | null {
  // Two skipped samples in a row give no warning, three do. A failed or forbidden GPS takes
  // precedence over a weak one.
  const weak = consecutiveSkips >= 3 ? `GPS slab: ${consecutiveSkips} eșantioane consecutive fără locație.` : null;
  return GPS_FAILURES.get(status)?.warning ?? weak;
}
