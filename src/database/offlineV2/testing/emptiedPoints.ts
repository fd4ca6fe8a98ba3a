/*
 * Fills a ledger with a worker's archived GPS history whose raw data has expired: one stream, its
 * chunks and their points. The rows are generated inside SQLite by recursive queries, so a large
 * history costs three statements. Ids are derived from the worker, the chunk number and the time,
 * which is how points refer to their chunk and stream.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { insertRow } from '../store/rows';

interface Points {
  companyId: string;
  workerId: string;
  projectId: string;
  /**
   * At least 1: the recursive queries give their first row before they test any bound.
   */
  count: number;
  firstAt: number;
  /**
   * Must not be 0, since a point's key is made of the stream and its time, and all points would
   * then share one.
   */
  everyMs: number;
}

const POINTS_OF_A_CHUNK = 256;
/**
 * The columns stand in the same order as the values of `EXPIRED`; a change to one needs the same
 * change in the other.
 */
const ENVELOPE = `raw_retention_version, raw_capture_time_trust, raw_captured_at_utc, raw_expires_at_utc,
  raw_retired_at_utc, raw_retired_reason`;
/**
 * `at` is the column of the surrounding query, so each row expires one retention period after its
 * own capture and counts as retired at that very moment.
 */
const EXPIRED = `1, 'trusted_server_anchor', at, at + ${RAW_RETENTION_MS}, at + ${RAW_RETENTION_MS}, 'raw_retention_expired'`;

/** What retention leaves of a worker's old GPS points, and of the chunks in which they were archived. */
export async function addEmptiedPoints(ledger: SqliteConnection, points: Points): Promise<void> {
  const { companyId, workerId, projectId, count, firstAt, everyMs } = points;
  // One stream for each worker: a second call for the same worker would make the same stream and
  // chunk ids again.
  const streamId = `old_${workerId}`;
  // Rounded up, so that a remainder gets a chunk, too: 600 points make 3 chunks.
  const chunks = Math.ceil(count / POINTS_OF_A_CHUNK);
  await insertRow(ledger, 'gps_archive_streams_v1', {
    ...{ stream_id: streamId, company_id: companyId, worker_id: workerId, status: 'superseded', protocol_version: 1 },
    ...{ next_sequence: chunks, next_ordinal: count, created_at: firstAt, updated_at: firstAt },
  });
  // Each chunk begins 256 intervals after the one before. With a point every 1,000 ms, chunk 2
  // begins 512,000 ms after `firstAt`. Numbered parameters let the stream id be bound once and
  // used several times.
  await ledger.run(
    `INSERT INTO gps_archive_chunks_v1 (chunk_id, stream_id, sequence, company_id, day_key, first_ordinal, last_ordinal,
        point_count, recorded_from, recorded_to, sample_merkle_root, object_sha256, byte_length, compressed_bytes, state,
        created_at, updated_at, ${ENVELOPE})
      WITH RECURSIVE chunk (n, at) AS (
        SELECT 0, ?1 UNION ALL SELECT n + 1, at + ${everyMs * POINTS_OF_A_CHUNK} FROM chunk WHERE n < ?2 - 1)
      SELECT ?3 || '_' || n, ?3, n, ?4, 'day', n * ${POINTS_OF_A_CHUNK}, (n + 1) * ${POINTS_OF_A_CHUNK} - 1,
        ${POINTS_OF_A_CHUNK}, at, at, 'root', 'hash_' || n, 1, x'', 'retention_expired', at, at, ${EXPIRED} FROM chunk`,
    [firstAt, chunks, streamId, companyId],
  );
  // Both operands are integers, so SQLite drops the remainder: point 255 belongs to chunk 0 and
  // point 256 to chunk 1. The result must match the chunk ids made above.
  await ledger.run(
    `INSERT INTO location_activity_samples_v2 (sample_key, sample_id, company_id, worker_id, project_id, timestamp,
        synced_location, synced_activity, archive_state, archive_stream_id, archive_ordinal, archive_chunk_id,
        created_at, updated_at, ${ENVELOPE})
      WITH RECURSIVE point (n, at) AS (SELECT 0, ?1 UNION ALL SELECT n + 1, at + ${everyMs} FROM point WHERE n < ?2 - 1)
      SELECT ?3 || '_' || at, ?3 || '_' || at, ?4, ?5, ?6, at, 1, 1, 'verified', ?3, n,
        ?3 || '_' || n / ${POINTS_OF_A_CHUNK}, at, at, ${EXPIRED} FROM point`,
    [firstAt, count, streamId, companyId, workerId, projectId],
  );
}
