/*
 * Turns rows of the stream and chunk tables of the GPS archive into typed objects. Each column
 * list is made into a select list once, and each converter reads the result of the matching list
 * under camelCase keys. A new field therefore needs a column in the list, a property in the
 * interface and a line in the converter. The converters require a company id, pass numbers through
 * toNumberOrNull and fill in defaults, while the remaining values are cast without a check.
 */
import type { SqlValue } from '#platform/sqlite';
import { copyRawRetention, type RawRetentionEnvelope } from '@/utils/rawRetention';
import { selectAsRecord } from '../../columns';
import { RAW_RETENTION_COLUMNS } from '../../rawEvidenceRetention';
import { requireCompanyId } from '../context';
import { toNumberOrNull } from '../values';

/**
 * For one and the same day 'checkout' outranks 'day_boundary': requestGpsArchiveCloseBoundary
 * keeps it when both are asked for.
 */
export type GpsArchiveBoundaryReason = 'checkout' | 'day_boundary';

/** One archive stream of a worker, as the backend opened it. */
export interface GpsArchiveStreamRow {
  streamId: string;
  companyId: string;
  workerId: string;
  /**
   * An upsert that brings no session keeps the stored one.
   */
  localSessionId: string | null;
  /** "current" takes new chunks; a worker has at most one such stream. */
  status: string;
  /**
   * An upsert never lowers it: the larger of the stored and the given number stays.
   */
  nextSequence: number;
  /**
   * An upsert never lowers it either, but superseding the stream can, when points that had
   * ordinals are set free.
   */
  nextOrdinal: number;
  /** Of the last chunk: the next one carries it, which makes the chunks a hash chain. */
  previousChunkHash: string | null;
  /** The next chunk of the pending day is closed for this reason. */
  pendingCloseReason: GpsArchiveBoundaryReason | null;
  /**
   * Written together with the reason. It is compared as text, which for "YYYY-MM-DD" is the order
   * of the days.
   */
  pendingCloseDayKey: string | null;
  protocolVersion: 1;
  createdAt: number;
  updatedAt: number;
  /**
   * Set when the stream is superseded and cleared when an upsert makes it current again.
   */
  closedAt: number | null;
}

export type GpsArchiveChunkState =
  | 'chunk_ready'
  | 'uploading'
  | 'uploaded'
  | 'pending_verification'
  | 'verified'
  | 'retention_expired'
  | 'tenant_quarantined';

/** One compressed chunk of points. The retention fields are those of its earliest point. */
export interface GpsArchiveChunkRow extends Partial<RawRetentionEnvelope> {
  chunkId: string;
  companyId: string;
  streamId: string;
  sequence: number;
  /** Romania day of its points. */
  dayKey: string;
  firstOrdinal: number;
  /**
   * Itself part of the chunk: a stream whose last chunk ends at 7 may give out 8 next.
   */
  lastOrdinal: number;
  pointCount: number;
  recordedFrom: number;
  recordedTo: number;
  previousChunkHash: string | null;
  closeReason: string | null;
  sampleMerkleRoot: string;
  objectSha256: string;
  byteLength: number;
  /** Empty once its retention is over. */
  compressedBytes: Uint8Array;
  uploadId: string | null;
  state: GpsArchiveChunkState;
  retryCount: number;
  lastError: string | null;
  nextRetryAt: number | null;
  uploadedAt: number | null;
  verifiedAt: number | null;
  createdAt: number;
  updatedAt: number;
}

const STREAM_COLUMNS = [
  'stream_id',
  'company_id',
  'worker_id',
  'local_session_id',
  'status',
  'next_sequence',
  'next_ordinal',
  'previous_chunk_hash',
  'pending_close_reason',
  'pending_close_day_key',
  'protocol_version',
  'created_at',
  'updated_at',
  'closed_at',
] as const;

/**
 * The retention columns come from a shared list, and copyRawRetention picks them out of the same
 * selected row.
 */
const CHUNK_COLUMNS = [
  ...RAW_RETENTION_COLUMNS,
  'chunk_id',
  'company_id',
  'stream_id',
  'sequence',
  'day_key',
  'first_ordinal',
  'last_ordinal',
  'point_count',
  'recorded_from',
  'recorded_to',
  'previous_chunk_hash',
  'close_reason',
  'sample_merkle_root',
  'object_sha256',
  'byte_length',
  'compressed_bytes',
  'upload_id',
  'state',
  'retry_count',
  'last_error',
  'next_retry_at',
  'uploaded_at',
  'verified_at',
  'created_at',
  'updated_at',
] as const;

export const STREAM_SELECT = selectAsRecord(STREAM_COLUMNS);
export const CHUNK_SELECT = selectAsRecord(CHUNK_COLUMNS);

/** A row as the select lists name its columns. */
export type SelectedRow = Record<string, SqlValue>;

/**
 * A missing counter or creation time becomes 0, but closedAt stays null, because null there means
 * that the stream was not closed.
 */
export function toGpsArchiveStreamRow(row: SelectedRow): GpsArchiveStreamRow {
  return {
    streamId: row.streamId as string,
    companyId: requireCompanyId(row.companyId, 'gps_archive_stream'),
    workerId: row.workerId as string,
    localSessionId: (row.localSessionId as string | null) ?? null,
    status: row.status as string,
    nextSequence: toNumberOrNull(row.nextSequence) ?? 0,
    nextOrdinal: toNumberOrNull(row.nextOrdinal) ?? 0,
    previousChunkHash: (row.previousChunkHash as string | null) ?? null,
    pendingCloseReason: (row.pendingCloseReason as GpsArchiveBoundaryReason | null) ?? null,
    pendingCloseDayKey: (row.pendingCloseDayKey as string | null) ?? null,
    protocolVersion: 1,
    createdAt: toNumberOrNull(row.createdAt) ?? 0,
    updatedAt: toNumberOrNull(row.updatedAt) ?? 0,
    closedAt: toNumberOrNull(row.closedAt),
  };
}

export function toGpsArchiveChunkRow(row: SelectedRow): GpsArchiveChunkRow {
  // For numbers that the row type does not allow to be null. A null retryCount becomes 0 this way,
  // while nextRetryAt calls toNumberOrNull itself, since "no retry planned" must not turn into the
  // time 0.
  const number = (field: string) => toNumberOrNull(row[field]) ?? 0;
  return {
    chunkId: row.chunkId as string,
    companyId: requireCompanyId(row.companyId, 'gps_archive_chunk'),
    streamId: row.streamId as string,
    sequence: number('sequence'),
    dayKey: row.dayKey as string,
    firstOrdinal: number('firstOrdinal'),
    lastOrdinal: number('lastOrdinal'),
    pointCount: number('pointCount'),
    recordedFrom: number('recordedFrom'),
    recordedTo: number('recordedTo'),
    previousChunkHash: (row.previousChunkHash as string | null) ?? null,
    closeReason: (row.closeReason as string | null) ?? null,
    sampleMerkleRoot: row.sampleMerkleRoot as string,
    objectSha256: row.objectSha256 as string,
    byteLength: number('byteLength'),
    // An engine may answer an empty blob as null.
    compressedBytes: (row.compressedBytes as Uint8Array | null) ?? new Uint8Array(),
    uploadId: (row.uploadId as string | null) ?? null,
    state: row.state as GpsArchiveChunkState,
    retryCount: number('retryCount'),
    lastError: (row.lastError as string | null) ?? null,
    nextRetryAt: toNumberOrNull(row.nextRetryAt),
    uploadedAt: toNumberOrNull(row.uploadedAt),
    verifiedAt: toNumberOrNull(row.verifiedAt),
    createdAt: number('createdAt'),
    updatedAt: number('updatedAt'),
    ...copyRawRetention(row),
  };
}
