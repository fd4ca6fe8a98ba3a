/*
 * Decides which archive stream of a worker is current and records where its next chunk has to
 * close. An upsert first compares the backend's answer with the stored stream in a queued read and
 * writes nothing when it brings nothing new. Otherwise a single transaction checks the owner,
 * supersedes the worker's other streams, writes the row and reads it back. A close boundary is
 * taken only by the current stream, while the requests left by check-outs are in a table of their
 * own, which is only read here.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction, runQueuedRead } from '../../../atomicTransaction';
import type { StoreContext } from '../context';
import { trimmedText, wholeWithin } from '../values';
import {
  type GpsArchiveBoundaryReason,
  type GpsArchiveStreamRow,
  type SelectedRow,
  STREAM_SELECT,
  toGpsArchiveStreamRow,
} from './rows';

/**
 * The two counters are lower bounds, and null counts as 0. A null session or hash says nothing
 * about the stored one, yet the stored hash still goes when nextSequence is ahead of the phone's.
 */
export interface GpsArchiveStreamInput {
  streamId: string;
  companyId: string;
  workerId: string;
  localSessionId?: string | null;
  nextSequence?: number | null;
  nextOrdinal?: number | null;
  previousChunkHash?: string | null;
}

export interface GpsArchiveCloseBoundary {
  streamId: string;
  companyId: string;
  workerId: string;
  /** "YYYY-MM-DD", a day of Romania. */
  dayKey: string;
  reason: GpsArchiveBoundaryReason;
}

/** Written by a check-out, so that its day is archived even when the application ends before the next upload. */
export interface GpsArchiveCloseRequestRow {
  companyId: string;
  workerId: string;
  dayKey: string;
  reason: string;
  requestedAt: number;
}

/**
 * Upper bound for the limit that a caller of listPendingGpsArchiveCloseRequests may ask for.
 */
const MOST_CLOSE_REQUESTS = 31;

/**
 * Looks up by id alone and does not ask who owns the stream, so callers have to check that
 * themselves.
 */
async function readStream(database: SqliteConnection, streamId: string): Promise<GpsArchiveStreamRow | null> {
  const row = await database.first<SelectedRow>(
    `SELECT ${STREAM_SELECT} FROM gps_archive_streams_v1 WHERE stream_id = ?`,
    [streamId],
  );
  return row && toGpsArchiveStreamRow(row);
}

/** Only the current stream of its owner takes points, chunks and boundaries. */
export async function requireCurrentStream(
  database: SqliteConnection,
  streamId: string,
  owner: { companyId: string; workerId?: string },
): Promise<GpsArchiveStreamRow> {
  const stream = await readStream(database, streamId);
  // Without a workerId the company alone decides. A missing stream fails here too, as undefined
  // equals no company id.
  const isOwned =
    stream?.companyId === owner.companyId && (owner.workerId === undefined || stream.workerId === owner.workerId);
  // A missing, a foreign and a superseded stream all give the same error. Call this in the
  // transaction of the write that relies on it, as requestGpsArchiveCloseBoundary does, so that
  // the stream cannot be superseded in between.
  if (!stream || !isOwned || stream.status !== 'current') throw new Error('gps_archive_stream_not_current');
  return stream;
}

/**
 * Makes the stream that the backend answered the worker's current one. Where the backend is further, another phone has
 * continued it, and the hash of this phone's last chunk is no longer that of the one before.
 */
export async function upsertGpsArchiveStream(
  context: StoreContext,
  input: GpsArchiveStreamInput,
): Promise<GpsArchiveStreamRow> {
  const companyId = context.requireCompanyId(input.companyId, 'gps_archive_stream');
  const streamId = trimmedText(input.streamId);
  const workerId = trimmedText(input.workerId);
  if (!streamId || !workerId) throw new Error('gps_archive_stream_scope_required');
  const database = await context.getDb();
  // The trimmed ids replace the raw ones, so that the comparison sees the same text that the
  // insert would store.
  const owned = { ...input, streamId, companyId, workerId };
  const unchanged = await runQueuedRead(database, () => findUnchanged(database, owned));
  if (unchanged) return unchanged;
  return runAtomicTransaction(database, 'gps_archive_stream_upsert', async () => {
    // A stream id stays with the company and worker that first stored it. The conflict update
    // below does not touch these two columns, so without this check another worker's stream would
    // become current under its old owner.
    const existing = await database.first<{ companyId: string; workerId: string }>(
      'SELECT company_id AS companyId, worker_id AS workerId FROM gps_archive_streams_v1 WHERE stream_id = ?',
      [streamId],
    );
    if (existing && (existing.companyId !== companyId || existing.workerId !== workerId)) {
      throw new Error('gps_archive_stream_scope_conflict');
    }
    const now = context.now();
    // Goes before the insert, so that the worker does not have two current streams even within the
    // transaction.
    await supersedeOtherStreams(database, { streamId, companyId, workerId }, now);
    // In the update, plain names are the stored values and "excluded" the offered ones, and every
    // expression sees the row as it was before. The hash is thus judged by the old next_sequence.
    // Stored 5 and offered 7 without a hash: 7 <= 5 is false, the hash becomes null and the
    // sequence 7. Stored 5 and offered 4: the hash stays and so does 5.
    await database.run(
      `INSERT INTO gps_archive_streams_v1 (stream_id, company_id, worker_id, local_session_id, status, next_sequence,
          next_ordinal, previous_chunk_hash, protocol_version, created_at, updated_at)
        VALUES (?, ?, ?, ?, 'current', ?, ?, ?, 1, ?, ?)
        ON CONFLICT (stream_id) DO UPDATE SET status = 'current', closed_at = NULL, updated_at = excluded.updated_at,
          local_session_id = COALESCE(excluded.local_session_id, local_session_id),
          previous_chunk_hash = COALESCE(excluded.previous_chunk_hash,
            CASE WHEN excluded.next_sequence <= next_sequence THEN previous_chunk_hash END),
          next_sequence = MAX(next_sequence, excluded.next_sequence),
          next_ordinal = MAX(next_ordinal, excluded.next_ordinal)`,
      [
        streamId,
        companyId,
        workerId,
        input.localSessionId ?? null,
        wholeWithin(input.nextSequence, 0, Number.MAX_SAFE_INTEGER, 0),
        wholeWithin(input.nextOrdinal, 0, Number.MAX_SAFE_INTEGER, 0),
        input.previousChunkHash ?? null,
        now,
        now,
      ],
    );
    // Read back because the SQL chose between stored and offered values, so the input does not
    // tell what the row now holds.
    const stream = await readStream(database, streamId);
    if (!stream) throw new Error('gps_archive_stream_persist_failed');
    return stream;
  });
}

/** Each drain opens the stream, and mostly it is the one that the phone has. */
async function findUnchanged(
  database: SqliteConnection,
  input: GpsArchiveStreamInput,
): Promise<GpsArchiveStreamRow | null> {
  const { streamId, companyId, workerId, localSessionId, nextSequence, nextOrdinal, previousChunkHash } = input;
  const current = await database.all<SelectedRow>(
    `SELECT ${STREAM_SELECT} FROM gps_archive_streams_v1 WHERE company_id = ? AND worker_id = ? AND status = 'current'`,
    [companyId, workerId],
  );
  // With none or several current streams the answer is null, which sends the upsert into its
  // transaction to put that right.
  const known = current.length === 1 ? toGpsArchiveStreamRow(current[0]!) : null;
  // A value that the input leaves out is compared with itself and so never counts as a change. A
  // counter counts only when it is ahead: with 5 stored, 4 is unchanged and 6 is not. The first
  // test also covers a null `known`.
  const isUnchanged =
    known?.streamId === streamId &&
    (localSessionId ?? known.localSessionId) === known.localSessionId &&
    (previousChunkHash ?? known.previousChunkHash) === known.previousChunkHash &&
    (nextSequence ?? 0) <= known.nextSequence &&
    (nextOrdinal ?? 0) <= known.nextOrdinal;
  return isUnchanged ? known : null;
}

/**
 * No later chunk will take the points that wait on a superseded stream: they are set free for the new one, and their
 * ordinals with them, so that the old stream has no gap should the backend return to it.
 */
async function supersedeOtherStreams(
  database: SqliteConnection,
  { streamId, companyId, workerId }: { streamId: string; companyId: string; workerId: string },
  now: number,
): Promise<void> {
  const superseded = await database.all<{ streamId: string }>(
    `SELECT stream_id AS streamId FROM gps_archive_streams_v1
      WHERE company_id = ? AND worker_id = ? AND status = 'current' AND stream_id <> ?`,
    [companyId, workerId, streamId],
  );
  for (const { streamId: old } of superseded) {
    // Points that have an ordinal of the old stream but are in no chunk yet. The query and the
    // update share this text, so that the ordinals taken back are exactly those of the points set
    // free.
    const waiting = "archive_stream_id = ? AND archive_state = 'unassigned' AND archive_chunk_id IS NULL";
    // Has to run before the update, which erases the ordinals. With a last chunk ending at 7 and
    // points 8 to 11 waiting, it gives MAX(8, 7 + 1) = 8, so the next ordinal returns from 12 to
    // 8. The chunk part keeps it from falling back onto an ordinal that a chunk already holds.
    // With no points waiting, MIN is null and so is the whole result.
    const freed = await database.first<{ firstOrdinal: number | null }>(
      `SELECT MAX(MIN(archive_ordinal),
          IFNULL((SELECT MAX(last_ordinal) + 1 FROM gps_archive_chunks_v1 WHERE stream_id = ?), 0)) AS firstOrdinal
        FROM location_activity_samples_v2 WHERE ${waiting}`,
      [old, old],
    );
    await database.run(
      `UPDATE location_activity_samples_v2 SET archive_stream_id = NULL, archive_ordinal = NULL, updated_at = ?
        WHERE ${waiting}`,
      [now, old],
    );
    // A null ordinal, meaning that nothing was waiting, leaves next_ordinal as it is.
    await database.run(
      `UPDATE gps_archive_streams_v1 SET status = 'superseded', closed_at = COALESCE(closed_at, ?), updated_at = ?,
          next_ordinal = COALESCE(?, next_ordinal)
        WHERE stream_id = ?`,
      [now, now, freed?.firstOrdinal ?? null, old],
    );
  }
}

/**
 * A stream holds one pending close: a later day replaces an earlier one, and a check-out is never weakened to a mere
 * day boundary.
 */
export async function requestGpsArchiveCloseBoundary(
  context: StoreContext,
  { dayKey, reason, ...input }: GpsArchiveCloseBoundary,
): Promise<GpsArchiveStreamRow> {
  const companyId = context.requireCompanyId(input.companyId, 'gps_archive_close_boundary');
  const streamId = trimmedText(input.streamId);
  const workerId = trimmedText(input.workerId);
  // The fixed form of the day matters, because pending days are compared as text below.
  const isSound =
    streamId && workerId && /^\d{4}-\d{2}-\d{2}$/.test(dayKey) && (reason === 'checkout' || reason === 'day_boundary');
  if (!isSound) throw new Error('gps_archive_close_boundary_invalid');
  const database = await context.getDb();
  return runAtomicTransaction(database, 'gps_archive_close_boundary_request', async () => {
    const stream = await requireCurrentStream(database, streamId, { companyId, workerId });
    const pendingDay = stream.pendingCloseDayKey;
    // A request for an earlier day than the pending one is no error: the stream is returned
    // unchanged.
    if (pendingDay !== null && pendingDay > dayKey) return stream;
    // With a check-out pending for 2024-07-05, a day boundary for the 5th leaves 'checkout' in
    // place, but one for the 6th replaces both the day and the reason.
    const staysCheckout = pendingDay === dayKey && stream.pendingCloseReason === 'checkout';
    const changes = {
      pendingCloseReason: staysCheckout ? 'checkout' : reason,
      pendingCloseDayKey: dayKey,
      updatedAt: context.now(),
    };
    await database.run(
      `UPDATE gps_archive_streams_v1 SET pending_close_reason = ?, pending_close_day_key = ?, updated_at = ?
        WHERE stream_id = ?`,
      [changes.pendingCloseReason, dayKey, changes.updatedAt, streamId],
    );
    // The same values that were written are laid over the stream read in this transaction, which
    // saves a second read.
    return { ...stream, ...changes };
  });
}

/**
 * Lists the oldest days first, so a limit cuts off the newest. The requests stay in the table, and
 * a second call returns them again.
 */
export async function listPendingGpsArchiveCloseRequests(
  context: StoreContext,
  companyId: string,
  workerId: string,
  limit = 10,
  fromDayKey = '',
): Promise<GpsArchiveCloseRequestRow[]> {
  const company = context.requireCompanyId(companyId, 'gps_archive_close_request_list');
  const worker = trimmedText(workerId);
  // A blank worker has no requests and gets an empty list, whereas the company id goes through
  // requireCompanyId.
  if (!worker) return [];
  const database = await context.getDb();
  return database.all(
    `SELECT company_id AS companyId, worker_id AS workerId, day_key AS dayKey, reason, requested_at AS requestedAt
      FROM gps_archive_close_requests_v1 WHERE company_id = ? AND worker_id = ? AND day_key >= ?
      ORDER BY day_key, requested_at LIMIT ?`,
    [company, worker, fromDayKey, wholeWithin(limit, 1, MOST_CLOSE_REQUESTS, 10)],
  );
}
