import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { getRawRetentionClock } from './eligibility';

/** Conditions hold the clock as it stood when they were built: build one for each statement. */
type Condition = string;

interface AgeConditions {
  isFresh: Condition;
  /** One for each witness. */
  isExpired: Condition[];
}

function columnsOf(tableAlias: string | undefined): (column: string) => string {
  return (column) => (tableAlias ? `${tableAlias}.${column}` : column);
}

function anyOf(conditions: Condition[]): Condition {
  return conditions.length > 0 ? `(${conditions.join(' OR ')})` : '0';
}

function ageConditions(tableAlias?: string): AgeConditions {
  const clock = getRawRetentionClock();
  const column = columnsOf(tableAlias);
  const witnesses: { proof: Condition; captured: string; earliest: number; now: number }[] = [];
  if (clock.trustedNowUtc !== null) {
    const proof = `${column('raw_capture_time_trust')} = 'trusted_server_anchor'`;
    witnesses.push({ proof, captured: column('raw_captured_at_utc'), earliest: 1, now: clock.trustedNowUtc });
  }
  if (clock.bootCount !== null && clock.elapsedRealtimeMs !== null) {
    const proof = `${column('raw_capture_boot_count')} = ${clock.bootCount}`;
    witnesses.push({ proof, captured: column('raw_capture_elapsed_ms'), earliest: 0, now: clock.elapsedRealtimeMs });
  }
  return {
    isFresh: anyOf(
      witnesses.map(({ proof, captured, earliest, now }) => {
        const oldest = Math.max(earliest, now - RAW_RETENTION_MS + 1);
        return `(${proof} AND ${captured} BETWEEN ${oldest} AND ${now})`;
      }),
    ),
    isExpired: witnesses.map(
      ({ proof, captured, earliest, now }) =>
        `(${proof} AND ${captured} BETWEEN ${earliest} AND ${now - RAW_RETENTION_MS})`,
    ),
  };
}

/** Of raw evidence that may still be read. */
export function readableRawSql(tableAlias?: string): Condition {
  const column = columnsOf(tableAlias);
  const version = column('raw_retention_version');
  const { isFresh, isExpired } = ageConditions(tableAlias);
  // One witness may be unknown while the other proves the age: an unknown expiry is none.
  return `(${column('raw_retired_reason')} IS NULL
    AND (${version} IS NULL OR (${version} = 1 AND ${isFresh} AND ${anyOf(isExpired)} IS NOT TRUE)))`;
}

/** Of raw evidence that has to go. */
export function expiredRawSql(): Condition {
  // Each witness has a partial index, which serves only a condition that names its rows in full.
  const isLiving = 'raw_retention_version = 1 AND raw_retired_reason IS NULL';
  return anyOf(ageConditions().isExpired.map((isExpired) => `(${isLiving} AND ${isExpired})`));
}

/** Of samples that may enter the GPS archive: readable, and captured at a time that is proven and consistent. */
export function archivableRawSampleSql(tableAlias?: string): Condition {
  const column = columnsOf(tableAlias);
  const captured = column('raw_captured_at_utc');
  return `(${readableRawSql(tableAlias)} AND (${column('raw_retention_version')} IS NULL OR (
    ${column('raw_capture_time_trust')} = 'trusted_server_anchor' AND ${captured} > 0
    AND CASE WHEN ${column('origin')} = 'activity_recognition_native'
      THEN ${column('raw_location_captured_at_utc')} BETWEEN ${captured} AND ${column('timestamp')}
      ELSE ${column('timestamp')} = ${captured} END)))`;
}

/** When the GPS fix of a sample was taken. */
export function rawSampleGpsCaptureSql(tableAlias?: string): string {
  const column = columnsOf(tableAlias);
  return `(CASE WHEN ${column('raw_retention_version')} = 1 AND ${column('origin')} = 'activity_recognition_native'
    THEN ${column('raw_location_captured_at_utc')} ELSE ${column('timestamp')} END)`;
}
