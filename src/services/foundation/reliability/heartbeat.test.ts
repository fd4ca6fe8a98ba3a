/*
 * Pins which reason wins when several conditions hold at once, for the heartbeat interval and for
 * the degraded state of activity tracking. Rows pair an input with its expected outcome, and some
 * differ by a small step to fix a limit.
 */
import { deriveActivityDegradedState } from './activityDegradation';
import { resolveAdaptiveHeartbeatPolicy } from './heartbeat';

const wifi = { isOnline: true, networkClass: 'wifi', batteryLevel: 0.8 } as const;
const cellular = { ...wifi, networkClass: 'cellular' } as const;

// The rows at 0.25 and 0.26 put the low battery limit between them, with 0.25 included. A pending
// count of 0.7 changes nothing. Critical items do not shorten the 300 s at level 0.15, but the
// cellular row at 0.05 with isLowBatteryMode expects 60.
test.each([
  [wifi, 60, 'steady_state_monitoring'],
  [cellular, 90, 'steady_state_monitoring'],
  [{ isOnline: true }, 120, 'steady_state_monitoring'],
  [{ ...wifi, isOnline: false }, 300, 'offline_no_transport'],
  [{ ...wifi, batteryLevel: 0.15, criticalPendingCount: 3 }, 300, 'critical_battery_protection'],
  [{ ...cellular, batteryLevel: 0.05, isLowBatteryMode: true, criticalPendingCount: 3 }, 60, 'critical_queue_recovery'],
  [{ ...wifi, batteryLevel: 0.25 }, 180, 'low_battery_mode'],
  [{ ...wifi, batteryLevel: 0.26 }, 60, 'steady_state_monitoring'],
  [{ ...wifi, criticalPendingCount: 0.7 }, 60, 'steady_state_monitoring'],
  [{ ...cellular, syncTruthCode: 'local_only_pending_sync' }, 60, 'pending_server_sync_recovery'],
  [{ ...wifi, syncTruthCode: 'external_server_conflict' }, 45, 'sync_error_recovery'],
  [{ ...wifi, syncTruthCode: 'dual_device_conflict' }, 60, 'steady_state_monitoring'],
])('heartbeat for %j: every %i s, %s', (input, intervalSeconds, reasonCode) => {
  expect(resolveAdaptiveHeartbeatPolicy(input)).toMatchObject({ intervalSeconds, reasonCode });
});

const online = { isOnline: true, lastError: null };
const allSensors = { accelerometer: true, gyroscope: true, barometer: true };

// Denied permission outranks being offline, and a missing background permission outranks a stale
// location. Five consecutive skips make GPS unreliable; four still allow full tracking when the
// sensors and fusion are there.
test.each([
  [{ syncStatus: { isOnline: false }, gpsHealth: { status: 'permission_denied' } }, 'gps_permission_denied'],
  [{ syncStatus: { isOnline: false } }, 'offline_without_sensors'],
  [{ gpsHealth: { backgroundPermissionMissing: true, staleLocation: true } }, 'background_permission_missing'],
  [{ gpsHealth: { staleLocation: true }, syncStatus: { isOnline: true, lastError: 'x' } }, 'gps_sync_error_compound'],
  [{ gpsHealth: { consecutiveSkips: 5 } }, 'gps_unreliable'],
  [{ gpsHealth: { consecutiveSkips: 4 }, sensorAvailability: allSensors, sensorFusionActive: true }, 'full_tracking'],
  [{ sensorAvailability: { ...allSensors, gyroscope: false }, sensorFusionActive: true }, 'full_tracking'],
  [{ sensorAvailability: allSensors }, 'sensor_coverage_reduced'],
])('activity tracking for %j: %s', (input, reasonCode) => {
  // The spread comes last, so a row's syncStatus replaces the online default as a whole and is not
  // merged with it.
  expect(deriveActivityDegradedState({ syncStatus: online, ...input })).toMatchObject({ reasonCode });
});

test('missing sensors are named', () => {
  // Sensors left out of the input count as missing.
  const state = deriveActivityDegradedState({ syncStatus: online, sensorAvailability: { gyroscope: true } });
  expect(state).toMatchObject({ activeSensors: 1, missingSensors: ['accelerometer', 'barometer'] });
});
