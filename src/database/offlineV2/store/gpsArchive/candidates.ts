import type { SqliteConnection, SqlValue } from '#platform/sqlite';
import { isFilled } from '@/utils/plainData';
import { runAtomicTransaction } from '../../../atomicTransaction';
import { archivableRawSampleSql } from '../../rawEvidenceRetention';
import type { StoreContext } from '../context';
import { anchorSamples, type LocationActivitySampleRow } from '../samples';
import { SAMPLE_SELECT, SAMPLES_TABLE, type SelectedSample, toLocationActivitySampleRow } from '../samples/sampleRow';
import { trimmedText, wholeWithin } from '../values';
import { requireCurrentStream } from './streams';

export interface GpsArchiveScanCursor {
  capturedAt: number;
  sampleId: string;
}

export interface GpsArchiveReservation {
  streamId: string;
  companyId: string;
  workerId: string;
  sampleIds: readonly string[];
}

export const MOST_POINTS_OF_A_CHUNK = 256;

/** A fix that is even older than its sample comes with a later page. */
const LONGEST_FIX_LEAD_MS = 3_600_000;

const CAPTURED_AT = 'COALESCE(raw_location_captured_at_utc, timestamp)';
const IS_IN_NO_CHUNK = "archive_state = 'unassigned' AND archive_chunk_id IS NULL";
/** The plus signs leave the choice of the index to the narrower conditions beside it. */
const IS_OWNED = '+company_id = ? AND +worker_id = ?';
const HAS_A_POSITION = 'latitude IS NOT NULL AND longitude IS NOT NULL';

async function selectArchivable(
  database: SqliteConnection,
  condition: string,
  params: readonly SqlValue[],
): Promise<LocationActivitySampleRow[]> {
  const rows = await database.all<SelectedSample>(
    `SELECT ${SAMPLE_SELECT} FROM ${SAMPLES_TABLE}
      WHERE ${archivableRawSampleSql()} AND ${condition}`,
    params,
  );
  return rows.map(toLocationActivitySampleRow);
}

/** The worker's newest position, archived or not. */
export async function getLatestGpsArchiveLiveCandidate(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<LocationActivitySampleRow | null> {
  const company = context.requireCompanyId(companyId, 'gps_archive_live_candidate');
  const worker = trimmedText(workerId);
  if (!worker) return null;
  const database = await context.getDb();
  const owned = `company_id = ? AND worker_id = ? AND ${HAS_A_POSITION}`;
  const [newest] = await selectArchivable(database, `${owned} ORDER BY timestamp DESC LIMIT 1`, [company, worker]);
  if (!newest) return null;
  // A fix is never younger than its sample, so a younger fix can only belong to a sample from this one's fix on.
  const [candidate] = await selectArchivable(
    database,
    `${owned} AND timestamp >= ? ORDER BY ${CAPTURED_AT} DESC, sample_id DESC LIMIT 1`,
    [company, worker, newest.rawLocationCapturedAtUtc ?? newest.timestamp],
  );
  return candidate ?? null;
}

/** One more than a chunk holds, so that the uploader sees whether more are waiting. */
export async function listGpsArchiveCandidateSamples(
  context: StoreContext,
  companyId: string,
  workerId: string,
  limit: number = MOST_POINTS_OF_A_CHUNK,
  streamId?: string | null,
  scan?: { after?: GpsArchiveScanCursor | null },
): Promise<LocationActivitySampleRow[]> {
  const company = context.requireCompanyId(companyId, 'gps_archive_candidate_samples');
  const worker = trimmedText(workerId);
  if (!worker) return [];
  const database = await context.getDb();
  await anchorSamples(database, company);
  const most = wholeWithin(limit, 1, MOST_POINTS_OF_A_CHUNK + 1, MOST_POINTS_OF_A_CHUNK);

  // Points that an earlier upload left reserved come first: they already have their place in the stream.
  const stream = trimmedText(streamId);
  const reserved = stream
    ? await selectArchivable(
        database,
        `${IS_OWNED} AND ${HAS_A_POSITION} AND ${IS_IN_NO_CHUNK} AND archive_stream_id = ? ORDER BY archive_ordinal LIMIT ?`,
        [company, worker, stream, most],
      )
    : [];
  if (reserved.length > 0) return reserved;

  const after = scan?.after;
  const isFree = `${IS_OWNED} AND ${HAS_A_POSITION} AND ${IS_IN_NO_CHUNK} AND archive_stream_id IS NULL
    ${after ? `AND timestamp >= ? AND (${CAPTURED_AT}, sample_id) > (?, ?)` : ''}`;
  const scope = [company, worker, ...(after ? [after.capturedAt, after.capturedAt, after.sampleId] : [])];
  // No index holds the times of the fixes. That of the samples' times tells how far a page reaches, which spares
  // sorting a whole backlog for each of its pages.
  const [last] = await selectArchivable(database, `${isFree} ORDER BY timestamp LIMIT 1 OFFSET ?`, [
    ...scope,
    most - 1,
  ]);
  return selectArchivable(database, `${isFree} AND timestamp <= ? ORDER BY ${CAPTURED_AT}, sample_id LIMIT ?`, [
    ...scope,
    last ? last.timestamp + LONGEST_FIX_LEAD_MS : Number.MAX_SAFE_INTEGER,
    most,
  ]);
}

/** Gives the samples their places in the stream. Asked again, it answers the places they already have. */
export async function reserveGpsArchiveSamples(
  context: StoreContext,
  input: GpsArchiveReservation,
): Promise<LocationActivitySampleRow[]> {
  const companyId = context.requireCompanyId(input.companyId, 'gps_archive_sample_reservation');
  const streamId = trimmedText(input.streamId);
  const workerId = trimmedText(input.workerId);
  const sampleIds = [...new Set(input.sampleIds.filter(isFilled).map((id) => id.trim()))];
  if (!streamId || !workerId) throw new Error('gps_archive_stream_scope_required');
  if (sampleIds.length === 0) return [];
  if (sampleIds.length > MOST_POINTS_OF_A_CHUNK) throw new Error('gps_archive_reservation_too_large');

  const database = await context.getDb();
  return runAtomicTransaction(database, 'gps_archive_sample_reservation', async () => {
    const stream = await requireCurrentStream(database, streamId, { companyId, workerId });
    const scope = [companyId, workerId, JSON.stringify(sampleIds), streamId];
    const isNamed = `${IS_OWNED} AND sample_id IN (SELECT value FROM json_each(?)) AND +${IS_IN_NO_CHUNK}`;
    const samples = await selectArchivable(
      database,
      `${isNamed} AND (archive_stream_id IS NULL OR archive_stream_id = ?) ORDER BY ${CAPTURED_AT}, sample_id`,
      scope,
    );
    if (samples.length !== sampleIds.length) throw new Error('gps_archive_sample_reservation_conflict');
    const free = samples.filter((sample) => sample.archiveStreamId === null);
    if (free.length > 0) {
      if (free.length < samples.length) throw new Error('gps_archive_partial_reservation_conflict');
      await takeOrdinals(database, stream, free, context.now());
    }
    const reserved = await selectArchivable(
      database,
      `${isNamed} AND +archive_stream_id = ? ORDER BY archive_ordinal`,
      scope,
    );
    if (reserved.length !== sampleIds.length) throw new Error('gps_archive_sample_reservation_failed');
    return reserved;
  });
}

async function takeOrdinals(
  database: SqliteConnection,
  stream: { streamId: string; nextOrdinal: number },
  samples: readonly LocationActivitySampleRow[],
  now: number,
): Promise<void> {
  await database.run(
    `UPDATE ${SAMPLES_TABLE} SET archive_stream_id = ?, archive_ordinal = ? + place.key, updated_at = ?
      FROM json_each(?) AS place WHERE sample_key = place.value`,
    [stream.streamId, stream.nextOrdinal, now, JSON.stringify(samples.map((sample) => sample.sampleKey))],
  );
  await database.run('UPDATE gps_archive_streams_v1 SET next_ordinal = ?, updated_at = ? WHERE stream_id = ?', [
    stream.nextOrdinal + samples.length,
    now,
    stream.streamId,
  ]);
}
