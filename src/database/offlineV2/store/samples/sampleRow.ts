/*
 * Defines how a stored location and activity sample looks in SQL and in code, and converts the
 * first form into the second. `SAMPLE_SELECT` joins the columns that an insert writes with the
 * archive columns, which an insert leaves alone. A row read through it goes to
 * `toLocationActivitySampleRow`, which turns loose SQL values into a complete record: absent text
 * and numbers become null, flags become 0 or 1, and a few fields get a default.
 */
import type { SqlValue } from '#platform/sqlite';
import { copyRawRetention, type RawRetentionEnvelope } from '@/utils/rawRetention';
import { selectAsRecord } from '../../columns';
import { RAW_RETENTION_COLUMNS, SAMPLE_RAW_NULLS } from '../../rawEvidenceRetention';
import { requireCompanyId } from '../context';
import { toBinaryFlag, toNumberOrNull } from '../values';

export type SampleMockState = 'mocked' | 'not_mocked' | 'unknown';

/** Where the phone was and how its worker moved, as one sample. Retention fields are absent on rows without them. */
export interface LocationActivitySampleRow extends Partial<RawRetentionEnvelope> {
  /** Of a native activity-recognition sample: when the GPS fix kept in its motion metrics was taken. */
  rawLocationCapturedAtUtc: number | null;
  /** Identity: a second sample of the same key merges into the first. */
  sampleKey: string;
  /** By which callers name a sample; several rows may share one. */
  sampleId: string;
  companyId: string;
  workerId: string;
  projectId: string | null;
  /** The backend's id of the time entry, or the local one. */
  timeEntryId: string | null;
  sessionId: string | null;
  operationId: string | null;
  timestamp: number;
  latitude: number | null;
  longitude: number | null;
  /** Metres; smaller is better. */
  accuracy: number | null;
  altitude: number | null;
  /** Metres a second. */
  speed: number | null;
  heading: number | null;
  activityType: string | null;
  activityConfidence: number | null;
  activityIntensity: string | null;
  /**
   * Null until a value is known, but a merge of two copies turns a missing count into 0; the same
   * goes for the two counts below.
   */
  stepsSinceLast: number | null;
  cumulativeSteps: number | null;
  floorsClimbed: number | null;
  pressureHpa: number | null;
  provider: string | null;
  classificationSource: string | null;
  sensorFreshMs: number | null;
  /**
   * Two values cannot tell "not mocked" from "not known"; `mockState` can.
   */
  isMocked: 0 | 1;
  mockState: SampleMockState;
  /** JSON text. */
  motionMetrics: string | null;
  origin: string;
  /**
   * Position and activity are marked as sent separately. A merge keeps the lower flag, so one
   * unsent copy makes the row unsent again.
   */
  syncedLocation: 0 | 1;
  syncedActivity: 0 | 1;
  /**
   * Set back to 0 when the sample is linked to its time entry.
   */
  pendingSqliteBackfill: 0 | 1;
  /**
   * Once this is set, clearing by age spares the row until `archiveState` is "verified".
   */
  archiveStreamId: string | null;
  archiveOrdinal: number | null;
  archiveSampleKeyV1: string | null;
  archiveChunkId: string | null;
  /** "unassigned" until the sample is in a chunk, then that chunk's state. */
  archiveState: string;
  archiveVerifiedAt: number | null;
  archiveRetryCount: number;
  archiveLastError: string | null;
  createdAt: number;
  updatedAt: number;
}

export const SAMPLES_TABLE = 'location_activity_samples_v2';

/**
 * The insert derives its column list, its placeholders and its bound values from this one array,
 * so their order always agrees. A column added here needs a field of the matching name on the
 * written row, or null is bound for it. `SAMPLE_RAW_NULLS` brings in the raw fields, latitude
 * among them.
 */
export const WRITTEN_SAMPLE_COLUMNS = [
  ...RAW_RETENTION_COLUMNS,
  'raw_location_captured_at_utc',
  'sample_key',
  'sample_id',
  'company_id',
  'worker_id',
  'project_id',
  'time_entry_id',
  'session_id',
  'operation_id',
  'timestamp',
  ...SAMPLE_RAW_NULLS,
  'is_mocked',
  'mock_state',
  'origin',
  'synced_location',
  'synced_activity',
  'pending_sqlite_backfill',
  'created_at',
  'updated_at',
] as const;

/**
 * Read with a sample but absent from the insert, so a second copy of a sample cannot reset how far
 * its archiving has come.
 */
const ARCHIVE_COLUMNS = [
  'archive_stream_id',
  'archive_ordinal',
  'archive_sample_key_v1',
  'archive_chunk_id',
  'archive_state',
  'archive_verified_at',
  'archive_retry_count',
  'archive_last_error',
] as const;

export const SAMPLE_SELECT = selectAsRecord([...WRITTEN_SAMPLE_COLUMNS, ...ARCHIVE_COLUMNS]);

/** A row as `SAMPLE_SELECT` names its columns. */
export type SelectedSample = Record<string, SqlValue>;

/**
 * Any other value, null and misspelt text included, counts as "unknown" and so never as proof
 * either way.
 */
export function toMockState(value: unknown): SampleMockState {
  return value === 'mocked' || value === 'not_mocked' ? value : 'unknown';
}

/**
 * The key, the id and the worker are cast without a check, so the row has to come from a select
 * that includes them. A missing time reads as 0, not as null. An empty `origin` becomes "runtime",
 * whereas an empty `archiveState` stays empty, because only null is replaced there.
 */
export function toLocationActivitySampleRow(row: SelectedSample): LocationActivitySampleRow {
  // A column that was not selected and one that holds NULL both give null. The cast converts
  // nothing.
  const text = (field: string) => (row[field] as string | null | undefined) ?? null;
  const number = (field: string) => toNumberOrNull(row[field]);
  return {
    rawLocationCapturedAtUtc: number('rawLocationCapturedAtUtc'),
    sampleKey: row.sampleKey as string,
    sampleId: row.sampleId as string,
    companyId: requireCompanyId(row.companyId, 'offline_v2_location_sample'),
    workerId: row.workerId as string,
    projectId: text('projectId'),
    timeEntryId: text('timeEntryId'),
    sessionId: text('sessionId'),
    operationId: text('operationId'),
    timestamp: number('timestamp') ?? 0,
    latitude: number('latitude'),
    longitude: number('longitude'),
    accuracy: number('accuracy'),
    altitude: number('altitude'),
    speed: number('speed'),
    heading: number('heading'),
    activityType: text('activityType'),
    activityConfidence: number('activityConfidence'),
    activityIntensity: text('activityIntensity'),
    stepsSinceLast: number('stepsSinceLast'),
    cumulativeSteps: number('cumulativeSteps'),
    floorsClimbed: number('floorsClimbed'),
    pressureHpa: number('pressureHpa'),
    provider: text('provider'),
    classificationSource: text('classificationSource'),
    sensorFreshMs: number('sensorFreshMs'),
    isMocked: toBinaryFlag(row.isMocked),
    mockState: toMockState(row.mockState),
    motionMetrics: text('motionMetrics'),
    origin: text('origin') || 'runtime',
    syncedLocation: toBinaryFlag(row.syncedLocation),
    syncedActivity: toBinaryFlag(row.syncedActivity),
    pendingSqliteBackfill: toBinaryFlag(row.pendingSqliteBackfill),
    archiveStreamId: text('archiveStreamId'),
    archiveOrdinal: number('archiveOrdinal'),
    archiveSampleKeyV1: text('archiveSampleKeyV1'),
    archiveChunkId: text('archiveChunkId'),
    archiveState: text('archiveState') ?? 'unassigned',
    archiveVerifiedAt: number('archiveVerifiedAt'),
    archiveRetryCount: number('archiveRetryCount') ?? 0,
    archiveLastError: text('archiveLastError'),
    createdAt: number('createdAt') ?? 0,
    updatedAt: number('updatedAt') ?? 0,
    ...copyRawRetention(row),
  };
}
