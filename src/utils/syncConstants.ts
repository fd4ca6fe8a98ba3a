const DAY_MS = 24 * 60 * 60 * 1000;

export const MAX_LOCATION_SAMPLES = 3000;
export const GPS_ARCHIVE_PENDING_POINTS_WARNING = 20000;
export const GPS_ARCHIVE_PENDING_POINTS_CRITICAL = 30000;
export const GPS_ARCHIVE_PENDING_RESERVED_BYTES = 75 * 1024 * 1024;

export const SYNC_QUEUE_PENDING_TTL_MS = 3 * DAY_MS;
export const SYNC_QUEUE_FAILED_TTL_MS = 14 * DAY_MS;
/** Queued items of these tables are never dropped as stale and are retried without limit. */
export const SYNC_QUEUE_PROTECTED_TABLES: ReadonlySet<string> = new Set([
  'time_entries',
  'daily_logs',
  'safety_incidents',
  'compliance_checks',
]);
export const SYNC_QUEUE_MAX_RETRIES = 20;
export const SYNC_QUEUE_WARNING_RETRIES = 10;
export const MAX_FAILED_SAMPLES_QUEUE = 100;

export const CHECK_IN_OUT_COOLDOWN_MS = 5000;
export const MUTATION_TIMEOUT_MS = 15000;
export const MUTEX_ACQUISITION_TIMEOUT_MS = 5000;

/** For a work site that has neither a radius nor a polygon. */
export const DEFAULT_GEOFENCE_RADIUS_M = 300;

export const RAW_SAMPLE_RETENTION_DAYS = 30;
export const PRIVACY_AUDIT_CACHE_TTL_MS = 60000;
export const GDPR_DELETION_PROCESSING_DAYS = 30;
export const MAX_SYNC_HERD_JITTER_MS = 30000;

const FINISHED_STATUSES: ReadonlySet<string> = new Set(['completed', 'synced', 'receipt_applied']);

export function isSyncProtectedTable(tableName: string): boolean {
  if (typeof tableName !== 'string') {
    throw new TypeError('isSyncProtectedTable: tableName must be a non-null string');
  }
  return SYNC_QUEUE_PROTECTED_TABLES.has(tableName);
}

/** Whether a queue item may be swept away: only a finished one, and never one of a protected table. */
export function isStaleSyncItem(tableName: string, status: string, ageMs: number): boolean {
  if (typeof tableName !== 'string') throw new TypeError('isStaleSyncItem: tableName must be a non-null string');
  if (typeof status !== 'string') throw new TypeError('isStaleSyncItem: status must be a non-null string');
  if (typeof ageMs !== 'number') throw new TypeError('isStaleSyncItem: ageMs must be a non-null number');
  return (
    !isSyncProtectedTable(tableName) &&
    FINISHED_STATUSES.has(status) &&
    Number.isFinite(ageMs) &&
    ageMs > SYNC_QUEUE_PENDING_TTL_MS
  );
}
