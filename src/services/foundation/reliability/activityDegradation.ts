/*
 * Turns the state of sync, GPS and motion sensors into one verdict on how far activity tracking is
 * limited, with texts to show. The sensors are counted first, then a chain of checks runs from the
 * gravest limit to the mildest, and the first that fits decides. The result depends on the input
 * alone, and nothing is kept between calls. Because later checks rely on earlier ones having
 * failed, their order is part of the behaviour.
 */
import { isSyncTrouble } from './syncTruth';

const SENSORS = ['accelerometer', 'gyroscope', 'barometer'] as const;
/**
 * Reached at exactly this count: 5 skips in a row make GPS unreliable, 4 do not.
 */
const SKIPS_OF_UNRELIABLE_GPS = 5;

export type ActivitySensor = (typeof SENSORS)[number];

export interface ActivityDegradedInput {
  syncTruthCode?: string | null;
  syncStatus: { isOnline: boolean; lastError?: string | null };
  gpsHealth?: {
    status?: string | null;
    backgroundPermissionMissing?: boolean | null;
    staleLocation?: boolean | null;
    consecutiveSkips?: number | null;
  } | null;
  sensorAvailability?: Partial<Record<ActivitySensor, boolean | null>> | null;
  sensorFusionActive?: boolean | null;
}

export interface ActivityDegradedState {
  mode: 'normal' | 'sensor_limited' | 'gps_limited' | 'background_limited' | 'heartbeat_only';
  severity: 'ok' | 'warning' | 'critical';
  label: string;
  reasonCode: string;
  reason: string;
  minimalTrackingEnabled: true;
  activeSensors: number;
  missingSensors: ActivitySensor[];
}

type Verdict = Pick<ActivityDegradedState, 'mode' | 'severity' | 'label' | 'reasonCode' | 'reason'>;

/**
 * Gives only the verdict; the caller adds the sensor figures. Exactly one branch answers, and the
 * last return takes whatever no check has claimed.
 */
function judge(input: ActivityDegradedInput, activeSensors: number): Verdict {
  const { syncStatus, gpsHealth } = input;

  if (gpsHealth?.status === 'permission_denied') {
    return {
      mode: 'heartbeat_only',
      severity: 'critical',
      label: 'Fallback heartbeat-only',
      reasonCode: 'gps_permission_denied',
      reason: 'Permisiunea GPS lipseste. Aplicatia ramane in tracking minim (pontaj + heartbeat).',
    };
  }
  // Being offline is not enough by itself. With one active sensor the later checks decide, and
  // with two, sensor fusion and sound GPS the mode is still "normal".
  if (!syncStatus.isOnline && activeSensors === 0) {
    return {
      mode: 'heartbeat_only',
      severity: 'critical',
      label: 'Fallback heartbeat-only',
      reasonCode: 'offline_without_sensors',
      reason: 'Offline fara senzori activi. Se pastreaza doar tracking critic local.',
    };
  }
  // Stands before the GPS checks, so while this permission is missing, stale locations or skips do
  // not show in the verdict.
  if (gpsHealth?.backgroundPermissionMissing) {
    return {
      mode: 'background_limited',
      severity: 'warning',
      label: 'Background limitat',
      reasonCode: 'background_permission_missing',
      reason: 'Permisiunea de fundal lipseste. Trackingul ramane activ doar cat app-ul e deschis.',
    };
  }
  // Without any GPS health all three parts are false, so unknown GPS counts as reliable here.
  const isGpsUnreliable =
    gpsHealth?.status === 'failed' ||
    gpsHealth?.staleLocation ||
    (gpsHealth?.consecutiveSkips ?? 0) >= SKIPS_OF_UNRELIABLE_GPS;
  // Must precede the plain GPS check, which would otherwise catch the same input and report a
  // warning instead of a critical state. An empty lastError does not count as an error.
  if (isGpsUnreliable && (isSyncTrouble(input.syncTruthCode) || syncStatus.lastError)) {
    return {
      mode: 'gps_limited',
      severity: 'critical',
      label: 'GPS limitat',
      reasonCode: 'gps_sync_error_compound',
      reason: 'GPS instabil si erori de sync. Aplicatia ruleaza in fallback critic pana la recuperare.',
    };
  }
  if (isGpsUnreliable) {
    return {
      mode: 'gps_limited',
      severity: 'warning',
      label: 'GPS limitat',
      reasonCode: 'gps_unreliable',
      reason: 'GPS instabil. Se foloseste fallback cu semnale locale si heartbeat.',
    };
  }
  // Two of the three sensors are enough: a phone without a barometer is still "normal", though
  // missingSensors names it. With sensor fusion off, even three active sensors end in
  // "sensor_limited".
  if (input.sensorFusionActive && activeSensors >= 2) {
    return {
      mode: 'normal',
      severity: 'ok',
      label: 'Normal',
      reasonCode: 'full_tracking',
      reason: 'Colectarea activitatii ruleaza complet.',
    };
  }
  return {
    mode: 'sensor_limited',
    severity: 'warning',
    label: 'Senzori limitați',
    reasonCode: 'sensor_coverage_reduced',
    reason: 'Clasificarea activitatii ruleaza cu senzori partiali, dar pontajul critic continua.',
  };
}

/** How much of activity tracking still runs. Attendance and heartbeat go on in every mode. */
export function deriveActivityDegradedState(input: ActivityDegradedInput): ActivityDegradedState {
  // Only an explicit true counts as present; null, false and an absent entry are all missing.
  // Without sensorAvailability all three are missing and activeSensors is 0, which together with
  // being offline gives "heartbeat_only".
  const missingSensors = SENSORS.filter((sensor) => input.sensorAvailability?.[sensor] !== true);
  const activeSensors = SENSORS.length - missingSensors.length;
  return { ...judge(input, activeSensors), minimalTrackingEnabled: true, activeSensors, missingSensors };
}
