import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { copyRawRetention, RAW_RETENTION_MS } from '@/utils/rawRetention';
import { fieldOf, selectAsRecord } from '../columns';
import { RAW_RETENTION_COLUMNS, type RawRetentionTable } from '../schema/rawRetention';
import { getRawRetentionClock } from './eligibility';

export const RAW_SELECT = selectAsRecord(RAW_RETENTION_COLUMNS);

const MOST_ANCHORED_AT_ONCE = 250;

/**
 * Samples taken before the phone knew a trusted time learn their capture time from the time since boot. Only this boot's:
 * an earlier one's elapsed time says nothing about today.
 */
export async function resolveRawSampleCaptureClock(connection: SqliteConnection, companyId: string): Promise<void> {
  const { trustedNowUtc, bootCount, elapsedRealtimeMs } = getRawRetentionClock();
  if (trustedNowUtc === null || bootCount === null || elapsedRealtimeMs === null) return;
  const bootedAt = trustedNowUtc - elapsedRealtimeMs;
  // The plus sign leads SQLite to the few rows without a capture time, not to all of this boot.
  await connection.run(
    `UPDATE location_activity_samples_v2
      SET raw_captured_at_utc = ${bootedAt} + raw_capture_elapsed_ms,
        raw_expires_at_utc = ${bootedAt + RAW_RETENTION_MS} + raw_capture_elapsed_ms,
        raw_capture_time_trust = 'trusted_server_anchor'
      WHERE sample_key IN (
        SELECT sample_key FROM location_activity_samples_v2
        WHERE company_id = ? AND raw_retention_version = 1 AND raw_retired_reason IS NULL
          AND raw_retired_at_utc IS NULL AND raw_captured_at_utc IS NULL AND raw_expires_at_utc IS NULL
          AND raw_capture_time_trust = 'device_wall_unanchored' AND +raw_capture_boot_count = ${bootCount}
          AND raw_capture_elapsed_ms BETWEEN ${Math.max(0, 1 - bootedAt)} AND ${elapsedRealtimeMs}
        ORDER BY raw_capture_elapsed_ms LIMIT ${MOST_ANCHORED_AT_ONCE})`,
    [companyId],
  );
}

/** Writes the envelope fields that the record carries; what it does not carry stays as stored. */
export async function persistRawEnvelope(
  connection: SqliteConnection,
  table: RawRetentionTable,
  keyColumn: string,
  keyValue: string,
  record: object,
): Promise<void> {
  const envelope = copyRawRetention(record) as Record<string, SqlValue>;
  const columns = RAW_RETENTION_COLUMNS.filter((column) => fieldOf(column) in envelope);
  if (columns.length === 0) return;
  await connection.run(
    `UPDATE ${table} SET ${columns.map((column) => `${column} = ?`).join(', ')} WHERE ${keyColumn} = ?`,
    [...columns.map((column) => envelope[fieldOf(column)] ?? null), keyValue],
  );
}
