/*
 * Packs reserved GPS samples into chunks that form a hash chain per stream, and follows those
 * chunks through upload and verification. Samples need their ordinals from
 * reserveGpsArchiveSamples before a chunk can be persisted; after that the chunk is listed as
 * pending, moved from state to state together with its samples, or released so that its points can
 * be packed anew. The stream row holds what the next chunk must match, its sequence and the hash
 * before it. Chunk, samples and stream therefore change within one transaction, or the chain and
 * the ordinals would drift apart.
 */
import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import type { RawRetentionEnvelope } from '@/utils/rawRetention';
import { runAtomicTransaction, runQueuedWrite } from '../../../atomicTransaction';
import { sqlList } from '../../../sql';
import {
  archivableRawSampleSql,
  canReadRawEvidence,
  persistRawEnvelope,
  rawSampleGpsCaptureSql,
  readableRawSql,
} from '../../rawEvidenceRetention';
import { CHUNK_STATES } from '../../schema/states';
import type { StoreContext } from '../context';
import { SAMPLES_TABLE } from '../samples/sampleRow';
import { trimmedText, wholeWithin } from '../values';
import { MOST_POINTS_OF_A_CHUNK } from './candidates';
import {
  CHUNK_SELECT,
  type GpsArchiveChunkRow,
  type GpsArchiveChunkState,
  type GpsArchiveStreamRow,
  type SelectedRow,
  toGpsArchiveChunkRow,
} from './rows';
import { requireCurrentStream } from './streams';

export interface GpsArchiveChunkInput extends Partial<RawRetentionEnvelope> {
  chunkId: string;
  companyId: string;
  streamId: string;
  sequence: number;
  dayKey: string;
  /**
   * Both ends are inclusive: three points from ordinal 40 on give a lastOrdinal of 42.
   */
  firstOrdinal: number;
  lastOrdinal: number;
  pointCount: number;
  recordedFrom: number;
  recordedTo: number;
  /**
   * Must equal the hash that the stream remembers. Null fits only a stream that remembers none, as
   * after a release.
   */
  previousChunkHash: string | null;
  closeReason?: string | null;
  sampleMerkleRoot: string;
  objectSha256: string;
  compressedBytes: Uint8Array;
  sampleIds: readonly string[];
  /** The archive's own key of each sample, by sample id. */
  sampleKeysById: Readonly<Record<string, string>>;
}

export interface GpsArchiveChunkTransition {
  companyId: string;
  chunkId: string;
  toState: GpsArchiveChunkState;
  /** A state on the way, which needs no write of its own. */
  through?: GpsArchiveChunkState;
  uploadId?: string | null;
  uploadedAt?: number | null;
  verifiedAt?: number | null;
}

const MOST_CHUNKS_OF_A_LIST = 100;
const REFUSED_PAUSE_MS = 24 * 3_600_000;
/** Named one by one, so that the index finds these few without reading the verified ones. */
const IS_UNFINISHED = `state IN (${sqlList(CHUNK_STATES.unverified)})`;

/** Where a chunk may go. Asking for the state it is in refreshes its times and its upload id. */
const ALLOWED_TRANSITIONS: Record<GpsArchiveChunkState, readonly GpsArchiveChunkState[]> = {
  chunk_ready: ['chunk_ready', 'uploading', 'pending_verification'],
  uploading: ['uploading', 'uploaded', 'pending_verification'],
  uploaded: ['uploaded', 'pending_verification'],
  pending_verification: ['pending_verification', 'verified'],
  verified: ['verified'],
  retention_expired: ['retention_expired'],
  tenant_quarantined: [],
};

async function readChunk(
  database: SqliteConnection,
  condition: string,
  params: readonly SqlValue[],
): Promise<GpsArchiveChunkRow | null> {
  const row = await database.first<SelectedRow>(
    `SELECT ${CHUNK_SELECT} FROM gps_archive_chunks_v1 WHERE ${condition}`,
    params,
  );
  return row && toGpsArchiveChunkRow(row);
}

/** Appends a chunk to its stream. A chunk that is already there is answered as stored. */
export async function persistGpsArchiveChunk(
  context: StoreContext,
  input: GpsArchiveChunkInput,
): Promise<GpsArchiveChunkRow> {
  const companyId = context.requireCompanyId(input.companyId, 'gps_archive_chunk');
  const chunk = { ...input, companyId, chunkId: trimmedText(input.chunkId), streamId: trimmedText(input.streamId) };
  const { pointCount, sampleIds } = chunk;
  const isCounted = sampleIds.length === pointCount && pointCount >= 1 && pointCount <= MOST_POINTS_OF_A_CHUNK;
  demand(isCounted, 'gps_archive_chunk_point_count_mismatch');
  demand(chunk.compressedBytes.length > 0, 'gps_archive_chunk_empty');

  const database = await context.getDb();
  return runAtomicTransaction(database, 'gps_archive_chunk_persist', async () => {
    // The place is looked up before anything else is checked, so that a repeated call succeeds.
    // Once sequence 5 is stored the stream expects 6, and the same chunk would fail the sequence
    // check below. Only the object hash decides whether it is the same chunk.
    const earlier = await readChunk(database, 'company_id = ? AND stream_id = ? AND sequence = ?', [
      companyId,
      chunk.streamId,
      chunk.sequence,
    ]);
    if (earlier) {
      demand(earlier.objectSha256 === chunk.objectSha256, 'gps_archive_sequence_hash_conflict');
      return earlier;
    }
    demand(canReadRawEvidence(chunk), 'raw_retention_hold');
    const stream = await requireCurrentStream(database, chunk.streamId, { companyId });
    demand(stream.nextSequence === chunk.sequence, 'gps_archive_sequence_mismatch');
    demand(stream.previousChunkHash === (chunk.previousChunkHash ?? null), 'gps_archive_previous_hash_mismatch');
    // Has to run before placePoints, since it accepts only samples that are in no chunk yet.
    const points = await requirePoints(database, chunk);

    const now = context.now();
    await insertChunk(database, chunk, now);
    await placePoints(database, chunk, points, now);
    await advanceStream(database, stream, chunk, now);
    // The INSERT leaves the retention envelope out, so it is added once the row exists, and the
    // chunk is read back only after that.
    await persistRawEnvelope(database, 'gps_archive_chunks_v1', 'chunk_id', chunk.chunkId, chunk);
    const stored = await readChunk(database, 'company_id = ? AND chunk_id = ?', [companyId, chunk.chunkId]);
    demand(stored, 'gps_archive_chunk_persist_failed');
    return stored;
  });
}

interface ReservedPoint {
  sampleKey: string;
  sampleId: string;
  ordinal: number;
  capturedAt: number;
}

/** The chunk must hold exactly the reserved samples that it names, in their order and over their time. */
async function requirePoints(database: SqliteConnection, chunk: GpsArchiveChunkInput): Promise<ReservedPoint[]> {
  const { sampleIds, pointCount, firstOrdinal } = chunk;
  // The query below finds a sample once however often it is named, so a repeated id would
  // otherwise surface as a sample conflict.
  demand(new Set(sampleIds).size === pointCount, 'gps_archive_chunk_duplicate_sample');
  // The plus signs lead SQLite to the named samples, not through all that wait.
  const points = await database.all<ReservedPoint>(
    `SELECT sample_key AS sampleKey, sample_id AS sampleId, archive_ordinal AS ordinal,
        ${rawSampleGpsCaptureSql()} AS capturedAt
      FROM ${SAMPLES_TABLE}
      WHERE +archive_stream_id = ? AND +company_id = ? AND sample_id IN (SELECT value FROM json_each(?))
        AND +archive_state = 'unassigned' AND archive_chunk_id IS NULL AND ${archivableRawSampleSql()}
      ORDER BY archive_ordinal`,
    [chunk.streamId, chunk.companyId, JSON.stringify(sampleIds)],
  );
  // Rows are missing when a sample belongs to another stream or company, is in a chunk already or
  // may not be archived. One such sample refuses the whole chunk.
  demand(points.length === pointCount, 'gps_archive_chunk_sample_conflict');
  // The rows come sorted by ordinal, so with firstOrdinal 40 they must read 40, 41, 42; a gap or
  // another start fails.
  const areConsecutive = points.every((point, index) => point.ordinal === firstOrdinal + index);
  demand(areConsecutive, 'gps_archive_chunk_ordinal_mismatch');
  // The recorded times are those of the first and last point by ordinal, compared exactly.
  const spansItsPoints =
    chunk.lastOrdinal === firstOrdinal + pointCount - 1 &&
    chunk.recordedFrom === points[0]?.capturedAt &&
    chunk.recordedTo === points.at(-1)?.capturedAt;
  demand(spansItsPoints, 'gps_archive_chunk_interval_mismatch');
  return points;
}

async function insertChunk(database: SqliteConnection, chunk: GpsArchiveChunkInput, now: number): Promise<void> {
  await database.run(
    `INSERT INTO gps_archive_chunks_v1 (chunk_id, company_id, stream_id, sequence, day_key, first_ordinal, last_ordinal,
        point_count, recorded_from, recorded_to, previous_chunk_hash, close_reason, sample_merkle_root, object_sha256,
        byte_length, compressed_bytes, state, created_at, updated_at)
      VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, 'chunk_ready', ?, ?)`,
    [
      chunk.chunkId,
      chunk.companyId,
      chunk.streamId,
      chunk.sequence,
      chunk.dayKey,
      chunk.firstOrdinal,
      chunk.lastOrdinal,
      chunk.pointCount,
      chunk.recordedFrom,
      chunk.recordedTo,
      chunk.previousChunkHash ?? null,
      chunk.closeReason ?? null,
      chunk.sampleMerkleRoot,
      chunk.objectSha256,
      chunk.compressedBytes.length,
      chunk.compressedBytes,
      now,
      now,
    ],
  );
}

async function placePoints(
  database: SqliteConnection,
  chunk: GpsArchiveChunkInput,
  points: readonly ReservedPoint[],
  now: number,
): Promise<void> {
  // Pairs of sample key and archive key, such as [["k1","a1"],["k2",null]], let one UPDATE place
  // all the points. In the SQL ->> 0 finds the sample and ->> 1 gives its archive key; a null
  // there keeps the key that is already stored.
  const archiveKeys = points.map((point) => [point.sampleKey, chunk.sampleKeysById[point.sampleId] ?? null]);
  await database.run(
    `UPDATE ${SAMPLES_TABLE} SET archive_chunk_id = ?, archive_state = 'chunk_ready', updated_at = ?,
        archive_sample_key_v1 = COALESCE(point.value ->> 1, archive_sample_key_v1)
      FROM json_each(?) AS point WHERE sample_key = point.value ->> 0`,
    [chunk.chunkId, now, JSON.stringify(archiveKeys)],
  );
}

async function advanceStream(
  database: SqliteConnection,
  stream: GpsArchiveStreamRow,
  chunk: GpsArchiveChunkInput,
  now: number,
): Promise<void> {
  const { closeReason, dayKey } = chunk;
  // A pending close ends only when both reason and day agree, so one for another day waits for its
  // own chunk. A chunk without a close reason ends none.
  const endsPendingClose =
    closeReason && stream.pendingCloseReason === closeReason && stream.pendingCloseDayKey === dayKey;
  await database.run(
    `UPDATE gps_archive_streams_v1 SET next_sequence = ?, previous_chunk_hash = ?, updated_at = ?
        ${endsPendingClose ? ', pending_close_reason = NULL, pending_close_day_key = NULL' : ''}
      WHERE stream_id = ?`,
    [chunk.sequence + 1, chunk.objectSha256, now, chunk.streamId],
  );
  // The requests for these two reasons are answered by the chunk that carries the reason. The
  // worker comes from the stream because the chunk names none.
  if (closeReason === 'checkout' || closeReason === 'day_boundary') {
    await database.run(
      `DELETE FROM gps_archive_close_requests_v1
        WHERE company_id = ? AND worker_id = ? AND day_key = ? AND reason = ?`,
      [chunk.companyId, stream.workerId, dayKey, closeReason],
    );
  }
}

export async function listPendingGpsArchiveChunks(
  context: StoreContext,
  companyId: string,
  limit = 10,
  streamId?: string | null,
  after?: Pick<GpsArchiveChunkRow, 'createdAt' | 'sequence'>,
): Promise<GpsArchiveChunkRow[]> {
  const company = context.requireCompanyId(companyId, 'gps_archive_chunk_list');
  const stream = trimmedText(streamId);
  const database = await context.getDb();
  // Pages continue behind the pair of creation time and sequence: after (1000, 4) come (1000, 5)
  // and (1001, 0). Without a cursor, (-1, -1) lies before any real pair. A postponed chunk returns
  // as soon as its retry time is reached. The optional stream adds a placeholder, so its parameter
  // must stay between the company and the time.
  const rows = await database.all<SelectedRow>(
    `SELECT ${CHUNK_SELECT} FROM gps_archive_chunks_v1
      WHERE +company_id = ? ${stream ? 'AND +stream_id = ?' : ''} AND ${IS_UNFINISHED}
        AND (next_retry_at IS NULL OR next_retry_at <= ?) AND ${readableRawSql()}
        AND (created_at, sequence) > (?, ?)
      ORDER BY created_at, sequence LIMIT ?`,
    [
      ...[company, ...(stream ? [stream] : []), context.now()],
      ...[after?.createdAt ?? -1, after?.sequence ?? -1],
      wholeWithin(limit, 1, MOST_CHUNKS_OF_A_LIST, 10),
    ],
  );
  return rows.map(toGpsArchiveChunkRow);
}

/**
 * Leaves a chunk that the backend has refused for good out of the list for a day, or newer ones would never have their
 * turn. Not one that has come further meanwhile.
 */
export async function postponeGpsArchiveChunk(
  context: StoreContext,
  { companyId, chunkId, state }: Pick<GpsArchiveChunkRow, 'companyId' | 'chunkId' | 'state'>,
): Promise<void> {
  const database = await context.getDb();
  // The state is the one the caller saw. If the chunk has moved on since, no row matches and
  // nothing is reported. A later transition clears next_retry_at and so ends the pause early.
  await runQueuedWrite(database, () =>
    database.run(
      'UPDATE gps_archive_chunks_v1 SET next_retry_at = ? WHERE company_id = ? AND chunk_id = ? AND state = ?',
      [context.now() + REFUSED_PAUSE_MS, companyId, chunkId, state],
    ),
  );
}

/** The worker's earlier streams that still have chunks to send, oldest first. */
export async function listSupersededGpsArchiveStreamIds(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<string[]> {
  const company = context.requireCompanyId(companyId, 'gps_archive_superseded_streams');
  const database = await context.getDb();
  // EXISTS names a stream once however many unfinished chunks it has. Retry times play no part
  // here, so a stream whose chunks are all postponed is still listed.
  const rows = await database.all<{ streamId: string }>(
    `SELECT stream_id AS streamId FROM gps_archive_streams_v1 AS stream
      WHERE company_id = ? AND worker_id = ? AND status = 'superseded' AND EXISTS (
        SELECT 1 FROM gps_archive_chunks_v1 WHERE +stream_id = stream.stream_id AND ${IS_UNFINISHED})
      ORDER BY created_at`,
    [company, trimmedText(workerId)],
  );
  return rows.map((row) => row.streamId);
}

export async function listGpsArchiveChunkSampleIds(
  context: StoreContext,
  companyId: string,
  chunkId: string,
): Promise<string[]> {
  const company = context.requireCompanyId(companyId, 'gps_archive_chunk_samples');
  const id = trimmedText(chunkId);
  if (!id) return [];
  const database = await context.getDb();
  // CROSS JOIN makes SQLite read the chunk first and then only the samples in its range of
  // ordinals. Samples whose raw data may no longer be read drop out, so there can be fewer ids
  // than the chunk's pointCount.
  const rows = await database.all<{ sampleId: string }>(
    `SELECT sample.sample_id AS sampleId FROM gps_archive_chunks_v1 AS chunk
      CROSS JOIN ${SAMPLES_TABLE} AS sample ON sample.archive_stream_id = chunk.stream_id
        AND sample.archive_ordinal >= chunk.first_ordinal AND sample.archive_ordinal <= chunk.last_ordinal
        AND sample.archive_chunk_id = chunk.chunk_id AND sample.company_id = chunk.company_id
      WHERE chunk.chunk_id = ? AND chunk.company_id = ? AND ${readableRawSql('sample')}
      ORDER BY sample.archive_ordinal, sample.sample_id`,
    [id, company],
  );
  return rows.map((row) => row.sampleId);
}

/** Moves a chunk and its samples. What retention took away stays as it is, whatever is asked. */
export async function transitionGpsArchiveChunk(
  context: StoreContext,
  input: GpsArchiveChunkTransition,
): Promise<GpsArchiveChunkRow> {
  const companyId = context.requireCompanyId(input.companyId, 'gps_archive_chunk_transition');
  // Without a state on the way, through equals toState, and the second half of the check below
  // asks whether that state may follow itself.
  const { toState, through = toState } = input;
  const scope = [companyId, trimmedText(input.chunkId)];
  const database = await context.getDb();
  return runAtomicTransaction(database, 'gps_archive_chunk_transition', async () => {
    const chunk = await readChunk(database, 'company_id = ? AND chunk_id = ?', scope);
    demand(chunk, 'gps_archive_chunk_not_found');
    // Comes before the hold and the transition check, so that a late answer about an expired chunk
    // gets the stored row instead of an error.
    if (chunk.rawRetiredReason === 'raw_retention_expired') return chunk;
    demand(canReadRawEvidence(chunk), 'raw_retention_hold');
    // Both steps must be allowed: uploading may pass through uploaded to pending_verification, but
    // chunk_ready may not, as uploaded does not follow it directly. A quarantined chunk can
    // neither leave its state nor be asked for again.
    const isAllowed =
      ALLOWED_TRANSITIONS[chunk.state]?.includes(through) && ALLOWED_TRANSITIONS[through].includes(toState);
    demand(isAllowed, 'gps_archive_invalid_state_transition');

    const now = context.now();
    const isUploaded = CHUNK_STATES.sent.includes(through);
    // The state on the way counts here, so a chunk that merely passes through a sent state still
    // gets its upload time. Null leaves the stored time alone, thanks to COALESCE.
    const uploadedAt = input.uploadedAt ?? (isUploaded ? now : null);
    const verifiedAt = input.verifiedAt ?? (toState === 'verified' ? now : null);
    // Any move wipes the last error and the retry time, which makes a postponed chunk due again.
    await database.run(
      `UPDATE gps_archive_chunks_v1 SET state = ?, upload_id = COALESCE(?, upload_id),
          uploaded_at = COALESCE(?, uploaded_at), verified_at = COALESCE(?, verified_at),
          last_error = NULL, next_retry_at = NULL, updated_at = ?
        WHERE company_id = ? AND chunk_id = ?`,
      [toState, input.uploadId ?? null, uploadedAt, verifiedAt, now, ...scope],
    );
    // Used with MAX, 1 marks the samples' location as synced and 0 leaves the mark as it was, so
    // no transition takes it back. The verification time reaches the samples only together with
    // the verified state.
    const isVerified = toState === 'verified' ? 1 : 0;
    // Its samples are found by their places in the stream, for which there is an index.
    await database.run(
      `UPDATE ${SAMPLES_TABLE} SET archive_state = ?, archive_last_error = NULL, updated_at = ?,
          archive_verified_at = COALESCE(?, archive_verified_at), synced_location = MAX(synced_location, ?)
        WHERE archive_stream_id = ? AND archive_ordinal >= ? AND archive_ordinal <= ?
          AND archive_chunk_id = ? AND company_id = ? AND ${readableRawSql()}`,
      [
        toState,
        now,
        isVerified ? verifiedAt : null,
        isVerified,
        chunk.streamId,
        chunk.firstOrdinal,
        chunk.lastOrdinal,
        chunk.chunkId,
        chunk.companyId,
      ],
    );
    const moved = await readChunk(database, 'company_id = ? AND chunk_id = ?', scope);
    demand(moved, 'gps_archive_chunk_transition_failed');
    return moved;
  });
}

/**
 * Takes a chunk apart whose place another phone's has, and with it those behind it that name its hash and never left:
 * their points, and the check-outs that closed them, wait for later chunks. Answers the ids of all of them.
 */
export async function releaseGpsArchiveChunk(
  context: StoreContext,
  companyId: string,
  chunkId: string,
): Promise<string[]> {
  const scope = [context.requireCompanyId(companyId, 'gps_archive_chunk_release'), trimmedText(chunkId)];
  const database = await context.getDb();
  return runAtomicTransaction(database, 'gps_archive_chunk_release', async () => {
    const chunk = await readChunk(database, 'company_id = ? AND chunk_id = ?', scope);
    demand(chunk, 'gps_archive_chunk_not_found');
    // Only chunk_ready and uploading lead to uploading, so a chunk that has been uploaded cannot
    // be taken apart.
    demand(ALLOWED_TRANSITIONS[chunk.state]?.includes('uploading'), 'gps_archive_invalid_state_transition');
    const { streamId, sequence } = chunk;
    const now = context.now();
    // Takes the named chunk and the unbroken row of chunk_ready ones behind it. With 5 uploading,
    // 6 and 7 chunk_ready, 8 uploaded and 9 chunk_ready, releasing 5 takes 5, 6 and 7; the
    // uploaded 8 stops the row, and 9 stays with it.
    const released = await database.all<{ id: string }>(
      `SELECT chunk_id AS id FROM gps_archive_chunks_v1 AS chunk
        WHERE stream_id = ? AND sequence >= ? AND NOT EXISTS (SELECT 1 FROM gps_archive_chunks_v1
          WHERE stream_id = chunk.stream_id AND sequence > ? AND sequence <= chunk.sequence AND state <> 'chunk_ready')`,
      [streamId, sequence, sequence],
    );
    // The chunks must be gone before the stream is updated, because that update looks for any left
    // behind the released place. If 5, 6 and 7 were the last, the next sequence becomes 6 and
    // place 5 stays skipped; if 8 remains, the stream keeps its sequence and hash.
    for (const { id } of released) await takeApart(database, id, now);
    // The hash of the other phone's chunk is not known here.
    await database.run(
      `UPDATE gps_archive_streams_v1 SET next_sequence = ?, previous_chunk_hash = NULL, updated_at = ?
        WHERE stream_id = ? AND NOT EXISTS (SELECT 1 FROM gps_archive_chunks_v1 WHERE stream_id = ? AND sequence > ?)`,
      [sequence + 1, now, streamId, streamId, sequence],
    );
    return released.map(({ id }) => id);
  });
}

/**
 * Frees the samples completely, stream and ordinal included, so that
 * listGpsArchiveCandidateSamples offers them again as unreserved. The chunk row goes last, since
 * both statements before the DELETE read its range, stream and close reason.
 */
async function takeApart(database: SqliteConnection, chunkId: string, now: number): Promise<void> {
  await database.run(
    `UPDATE ${SAMPLES_TABLE} SET archive_stream_id = NULL, archive_ordinal = NULL, archive_chunk_id = NULL,
        archive_sample_key_v1 = NULL, archive_state = 'unassigned', updated_at = ?
      FROM gps_archive_chunks_v1 AS chunk
      WHERE chunk.chunk_id = ? AND archive_stream_id = chunk.stream_id AND archive_ordinal >= chunk.first_ordinal
        AND archive_ordinal <= chunk.last_ordinal AND archive_chunk_id = chunk.chunk_id`,
    [now, chunkId],
  );
  // Restores the request that advanceStream deleted when the chunk was stored, but only for a
  // check-out; a day boundary gets none back. OR IGNORE lets a request that is there already
  // stand.
  await database.run(
    `INSERT OR IGNORE INTO gps_archive_close_requests_v1 (company_id, worker_id, day_key, reason, requested_at)
      SELECT chunk.company_id, worker_id, day_key, close_reason, ?
        FROM gps_archive_chunks_v1 AS chunk JOIN gps_archive_streams_v1 USING (stream_id)
        WHERE chunk_id = ? AND close_reason = 'checkout'`,
    [now, chunkId],
  );
  await database.run('DELETE FROM gps_archive_chunks_v1 WHERE chunk_id = ?', [chunkId]);
}
