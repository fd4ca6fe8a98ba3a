/*
 * Turns the measures of a phone's unsent work into one warning level and a list of codes. Each
 * measure is held against its own two bounds, and the worst finding sets the level.
 */
import { GPS_ARCHIVE_PENDING_POINTS_CRITICAL, GPS_ARCHIVE_PENDING_POINTS_WARNING } from '@/utils/syncConstants';
import type { OfflineCapacityBudget } from './status';

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;

type Measures = Pick<
  OfflineCapacityBudget,
  'outboxDepth' | 'oldestPendingAgeMs' | 'retryHeat' | 'highRetryCount' | 'gpsArchivePendingPoints'
>;
type Bounds = readonly [measure: keyof Measures, code: string, warningFrom: number, criticalFrom: number];

/** A phone without a network cannot help that its work gets old. */
const AGE_ONLINE: Bounds = ['oldestPendingAgeMs', 'capacity_age', 30 * MINUTE_MS, 2 * HOUR_MS];
/**
 * Work that is three hours old is critical on a phone with a network and no warning at all on one
 * without.
 */
const AGE_OFFLINE: Bounds = ['oldestPendingAgeMs', 'capacity_age', 24 * HOUR_MS, 72 * HOUR_MS];

export function resolveOfflineCapacityWarning({
  isOnline,
  ...measures
}: Measures & { isOnline: boolean }): Pick<OfflineCapacityBudget, 'warningLevel' | 'warningCodes'> {
  const bounds: readonly Bounds[] = [
    ['outboxDepth', 'capacity_depth', 120, 300],
    isOnline === true ? AGE_ONLINE : AGE_OFFLINE,
    ['retryHeat', 'capacity_retry_heat', 2, 5],
    ['highRetryCount', 'capacity_high_retry', 5, 15],
    [
      'gpsArchivePendingPoints',
      'gps_archive_points',
      GPS_ARCHIVE_PENDING_POINTS_WARNING,
      GPS_ARCHIVE_PENDING_POINTS_CRITICAL,
    ],
  ];
  // The bounds belong to their level, and the critical one is tried first, so a measure gives one
  // code at most: a depth of 119 gives none, 120 gives "capacity_depth_warning" and 300
  // "capacity_depth_critical".
  const found = bounds.flatMap(([measure, code, warningFrom, criticalFrom]) => {
    const level = measures[measure] >= criticalFrom ? 'critical' : measures[measure] >= warningFrom ? 'warning' : null;
    return level ? [{ level, code: `${code}_${level}` }] : [];
  });
  const warningLevel = found.some(({ level }) => level === 'critical')
    ? 'critical'
    : found.length > 0
      ? 'warning'
      : 'ok';
  return { warningLevel, warningCodes: found.map(({ code }) => code) };
}
