/*
 * Reads back how far a worker's positions have come in the GPS archive. One query joins a sample
 * to its chunk and returns the newest fix that both mark as verified, with a reference that names
 * stream, sequence, ordinal and object hash. The other counts the worker's samples that are not
 * verified yet and finds the oldest of them. Both scope by company and worker, leave a blank
 * worker without a query, and write nothing.
 */
import { archivableRawSampleSql, rawSampleGpsCaptureSql, readableRawSql } from '../../rawEvidenceRetention';
import type { StoreContext } from '../context';
import type { SampleMockState } from '../samples';
import { SAMPLES_TABLE, toMockState } from '../samples/sampleRow';
import { toNumberOrNull, trimmedText, wholeWithin } from '../values';

/** A position that the backend holds and has verified, for a worker's signature to point at. */
export interface VerifiedGpsArchiveEvidence {
  capturedAt: number;
  /**
   * A mocked fix is 'mocked' however accurate it claims to be, and a fix without a known accuracy
   * is 'coarse'.
   */
  locationState: 'exact' | 'coarse' | 'mocked';
  mockState: SampleMockState;
  accuracyMeters?: number;
  provider?: string;
  archiveRef: { streamId: string; sequence: number; ordinal: number; objectSha256: string };
}

export interface GpsArchivePendingHealth {
  pendingPoints: number;
  /**
   * Null when nothing is pending, since MIN over no rows is NULL.
   */
  oldestPendingTimestamp: number | null;
}

const DEFAULT_WINDOW_MS = 600_000;
const DAY_MS = 86_400_000;
/** GPS time may run a little ahead of the phone's clock. */
const MOST_AHEAD_MS = 30_000;
const EXACT_WITHIN_METRES = 100;

/**
 * Zero is a valid place, because sequences and ordinals start there; null, fractions and negative
 * numbers are not.
 */
function isPlace(value: unknown): value is number {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

export async function getLatestVerifiedGpsArchiveEvidence(
  context: StoreContext,
  companyId: string,
  workerId: string,
  windowMs: number = DEFAULT_WINDOW_MS,
  now?: number,
): Promise<VerifiedGpsArchiveEvidence | null> {
  const company = context.requireCompanyId(companyId, 'gps_archive_evidence');
  const worker = trimmedText(String(workerId ?? ''));
  if (!worker) return null;
  const until = Number.isFinite(now) ? Math.trunc(now as number) : context.now();
  // With a window of 60,000 ms, a fix taken at T is still found when now is T + 60,000, but not
  // one millisecond later.
  const since = until - wholeWithin(windowMs, 1, DAY_MS, DEFAULT_WINDOW_MS);
  // The same SQL expression is selected, filtered and sorted on, so the time returned is the one
  // that was checked against the window.
  const capturedAt = rawSampleGpsCaptureSql('sample');
  const database = await context.getDb();
  // A fix is never younger than its sample: the bound on the timestamp only spares reading older rows.
  const found = await database.first<{
    capturedAt: number | null;
    mockState: string;
    isMocked: number;
    accuracy: number | null;
    provider: string | null;
    streamId: string;
    sequence: number;
    ordinal: number;
    objectSha256: string | null;
  }>(
    `SELECT ${capturedAt} AS capturedAt, sample.mock_state AS mockState, sample.is_mocked AS isMocked, sample.accuracy,
        sample.provider, sample.archive_stream_id AS streamId, sample.archive_ordinal AS ordinal, chunk.sequence,
        chunk.object_sha256 AS objectSha256
      FROM ${SAMPLES_TABLE} AS sample
      JOIN gps_archive_chunks_v1 AS chunk ON chunk.chunk_id = sample.archive_chunk_id
        AND chunk.company_id = sample.company_id AND chunk.stream_id = sample.archive_stream_id
      WHERE sample.company_id = ? AND sample.worker_id = ? AND sample.timestamp >= ?
        AND sample.archive_state = 'verified' AND sample.archive_ordinal IS NOT NULL AND chunk.state = 'verified'
        AND ${capturedAt} BETWEEN ? AND ? AND ${archivableRawSampleSql('sample')}
      ORDER BY ${capturedAt} DESC, sample.archive_ordinal DESC LIMIT 1`,
    [company, worker, since, since, until + MOST_AHEAD_MS],
  );
  if (!found) return null;
  const { streamId, sequence, ordinal } = found;
  // The hash is lower-cased because a chunk may have been stored with upper-case hex. A NULL hash
  // turns into the text 'null', which the pattern below refuses.
  const objectSha256 = String(found.objectSha256).toLowerCase();
  // The query stops at one row, so an unsound newest match gives null and does not fall back to an
  // older fix.
  const isSound = Number.isFinite(found.capturedAt) && isPlace(sequence) && isPlace(ordinal);
  if (!isSound || !/^[0-9a-f]{64}$/.test(objectSha256)) return null;

  const mockState = found.isMocked === 1 ? 'mocked' : toMockState(found.mockState);
  const accuracy = toNumberOrNull(found.accuracy);
  // The limit is inclusive: 100 metres is exact, 100.5 is coarse.
  const isExact = accuracy !== null && accuracy <= EXACT_WITHIN_METRES;
  return {
    capturedAt: found.capturedAt as number,
    locationState: mockState === 'mocked' ? 'mocked' : isExact ? 'exact' : 'coarse',
    mockState,
    ...(accuracy !== null && { accuracyMeters: accuracy }),
    ...(found.provider && { provider: found.provider }),
    archiveRef: { streamId, sequence, ordinal, objectSha256 },
  };
}

/** What the backend has not verified yet, points outside any chunk included. */
export async function getGpsArchivePendingHealthForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string,
): Promise<GpsArchivePendingHealth> {
  const company = context.requireCompanyId(companyId, 'gps_archive_pending_health');
  const worker = trimmedText(workerId);
  const none = { pendingPoints: 0, oldestPendingTimestamp: null };
  if (!worker) return none;
  const database = await context.getDb();
  // Written so that SQLite reads the unverified rows alone, which are few among all of their owner.
  const health = await database.first<GpsArchivePendingHealth>(
    `SELECT COUNT(*) AS pendingPoints, MIN(timestamp) AS oldestPendingTimestamp FROM ${SAMPLES_TABLE}
      WHERE +company_id = ? AND +worker_id = ? AND (archive_state < 'verified' OR archive_state > 'verified')
        AND ${readableRawSql()}`,
    [company, worker],
  );
  return health ?? none;
}
