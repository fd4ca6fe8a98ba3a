import type { SqliteConnection } from '#platform/sqlite';
import { RAW_RETENTION_MS } from '@/utils/rawRetention';
import { runAtomicTransaction } from '../atomicTransaction';
import { sqlList } from '../sql';
import { getRawRetentionClock } from './rawEvidenceRetention';
import { UNFINISHED_OPERATIONS } from './retention';
import { IS_ENTRY_UNFINISHED } from './schema/largeLedger';
import { CHUNK_STATES } from './schema/states';

/** How long the row of a position, or of a chunk, outlives its content. Each opening of the ledger checks all its rows. */
const EMPTIED_RETENTION_MS = 7 * 86_400_000;
const ROWS_A_TURN = 1000;
/** A phone that has kept years of them gets rid of them over some days. */
const MOST_TURNS = 4;

/** Takes the time before which it has to have happened. Not every phone knew the time when it emptied a row. */
const WAS_EMPTIED = `raw_retired_reason = 'raw_retention_expired'
  AND COALESCE(raw_retired_at_utc, raw_expires_at_utc, created_at + ${RAW_RETENTION_MS}) <= ?`;

/** The chain of a stream goes on from its last chunk, and an unsent one names the one before it. */
const REMOVE_CHUNKS = `DELETE FROM gps_archive_chunks_v1 AS chunk
  WHERE state = 'retention_expired' AND ${WAS_EMPTIED}
    AND NOT EXISTS (SELECT 1 FROM gps_archive_streams_v1
      WHERE stream_id = chunk.stream_id AND previous_chunk_hash = chunk.object_sha256)
    AND NOT EXISTS (SELECT 1 FROM gps_archive_chunks_v1 AS later
      WHERE later.stream_id = chunk.stream_id AND later.sequence > chunk.sequence
        AND +later.state IN (${sqlList(CHUNK_STATES.unverified)}))
    AND NOT EXISTS (SELECT 1 FROM location_activity_samples_v2
      WHERE archive_stream_id = chunk.stream_id AND archive_ordinal BETWEEN chunk.first_ordinal AND chunk.last_ordinal
        AND raw_retired_reason IS NULL)`;

/** Both values of the flag are named for the sake of its index, which leads past all younger rows. */
const REMOVE_SAMPLES = `DELETE FROM location_activity_samples_v2 WHERE rowid IN (
  SELECT rowid FROM location_activity_samples_v2 AS sample
  WHERE synced_location IN (0, 1) AND timestamp <= ? AND ${WAS_EMPTIED}
    AND NOT EXISTS (SELECT 1 FROM gps_archive_chunks_v1 WHERE chunk_id = sample.archive_chunk_id)
    AND (operation_id IS NULL OR operation_id NOT IN (${UNFINISHED_OPERATIONS}))
    AND NOT EXISTS (SELECT 1 FROM time_entries_v2 AS visit
      WHERE visit.company_id = sample.company_id AND visit.worker_id = sample.worker_id AND ${IS_ENTRY_UNFINISHED}
        AND (sample.time_entry_id IN (visit.entry_id, visit.server_entry_id) OR sample.session_id = visit.session_id
          OR sample.timestamp BETWEEN visit.check_in_ts
            AND COALESCE(visit.check_out_ts, visit.interrupted_at, sample.timestamp)))
  LIMIT ${ROWS_A_TURN})`;

/**
 * Retention empties the rows of positions and of their archive; here they go, once they have been empty for a while and
 * nothing unfinished leads to them. Other writes get their turn in between.
 */
export async function removeEmptiedEvidence(connection: SqliteConnection): Promise<void> {
  for (let turn = 0; turn < MOST_TURNS; turn += 1) {
    const { trustedNowUtc } = getRawRetentionClock();
    if (trustedNowUtc === null) return;
    const emptiedBy = trustedNowUtc - EMPTIED_RETENTION_MS;
    const removed = await runAtomicTransaction(connection, 'offline_v2_emptied_evidence', async () => {
      await connection.run(REMOVE_CHUNKS, [emptiedBy]);
      return connection.run(REMOVE_SAMPLES, [emptiedBy - RAW_RETENTION_MS, emptiedBy]);
    });
    if (removed.changes < ROWS_A_TURN) return;
  }
}
