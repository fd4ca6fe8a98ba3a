/*
 * Keeps a single live position for each stream, which a later one overwrites. Writing goes through
 * one upsert whose condition decides in SQL whether the new pulse wins, so no earlier read is
 * needed. Reading returns the row while its raw evidence may still be read, and null otherwise.
 * One column list serves both directions, so a new column has to be added there and in the objects
 * that each function builds.
 */
import { copyRawRetention, type RawRetentionEnvelope } from '@/utils/rawRetention';
import { runAtomicTransaction } from '../../../atomicTransaction';
import { fieldOf, selectAsRecord } from '../../columns';
import { canReadRawEvidence, RAW_RETENTION_COLUMNS, readableRawSql } from '../../rawEvidenceRetention';
import type { StoreContext } from '../context';
import { toNumberOrNull, trimmedText } from '../values';
import type { SelectedRow } from './rows';

/** The last position that was sent live, one a stream. */
export interface GpsArchiveLivePulseRow extends Partial<RawRetentionEnvelope> {
  streamId: string;
  companyId: string;
  lastSentAt: number;
  /** When the position was taken. */
  recordedAt: number;
  latitude: number;
  longitude: number;
  accuracy: number | null;
  provider: string | null;
  isMocked: boolean;
}

const PULSE_COLUMNS = [
  ...RAW_RETENTION_COLUMNS,
  'stream_id',
  'company_id',
  'last_sent_at',
  'recorded_at',
  'latitude',
  'longitude',
  'accuracy',
  'provider',
  'is_mocked',
] as const;

/**
 * The stream is the conflict key and the company is a condition of the update, so neither is
 * overwritten. updated_at is written but not part of what is read back.
 */
const REPLACED_COLUMNS = [...PULSE_COLUMNS, 'updated_at'].filter(
  (column) => column !== 'stream_id' && column !== 'company_id',
);

export async function getGpsArchiveLivePulseState(
  context: StoreContext,
  companyId: string,
  streamId: string,
): Promise<GpsArchiveLivePulseRow | null> {
  const company = context.requireCompanyId(companyId, 'gps_archive_live_pulse');
  const stream = trimmedText(streamId);
  // A blank stream reads as no pulse, while the write below throws for it.
  if (!stream) return null;
  const database = await context.getDb();
  const row = await database.first<SelectedRow>(
    `SELECT ${selectAsRecord(PULSE_COLUMNS)} FROM gps_archive_live_pulse_v1
      WHERE stream_id = ? AND company_id = ? AND ${readableRawSql()}`,
    [stream, company],
  );
  if (!row) return null;
  return {
    ...copyRawRetention(row),
    streamId: row.streamId as string,
    companyId: row.companyId as string,
    lastSentAt: Number(row.lastSentAt),
    recordedAt: Number(row.recordedAt),
    latitude: Number(row.latitude),
    longitude: Number(row.longitude),
    accuracy: toNumberOrNull(row.accuracy),
    provider: row.provider as string | null,
    isMocked: row.isMocked === 1,
  };
}

/** Keeps the later pulse of the two, with its own retention and nothing of the earlier one's. */
export async function recordGpsArchiveLivePulse(
  context: StoreContext,
  pulse: Omit<GpsArchiveLivePulseRow, 'accuracy' | 'provider'> & { accuracy?: number | null; provider?: string | null },
): Promise<void> {
  // A pulse beyond its retention is dropped without an error, and before its company and stream
  // are checked.
  if (!canReadRawEvidence(pulse)) return;
  const companyId = context.requireCompanyId(pulse.companyId, 'gps_archive_live_pulse');
  const streamId = trimmedText(pulse.streamId);
  if (!streamId) throw new Error('gps_archive_stream_scope_required');
  const database = await context.getDb();
  // Keys are the field names that fieldOf gives for the columns. A retention field the pulse lacks
  // is bound as null further down, which clears the old pulse's value and does not let it pass to
  // the new position.
  const row: SelectedRow = {
    ...copyRawRetention(pulse),
    streamId,
    companyId,
    lastSentAt: Math.trunc(pulse.lastSentAt),
    recordedAt: Math.trunc(pulse.recordedAt),
    latitude: pulse.latitude,
    longitude: pulse.longitude,
    accuracy: pulse.accuracy ?? null,
    provider: pulse.provider ?? null,
    isMocked: pulse.isMocked ? 1 : 0,
    updatedAt: context.now(),
  };
  const columns = [...PULSE_COLUMNS, 'updated_at'];
  // The condition on the update is strict: a pulse with the same recordedAt, after cutting to
  // whole milliseconds, leaves the stored one in place, and so does one from another company.
  // Neither case raises an error. A stream that does not exist does, through the foreign key.
  await runAtomicTransaction(database, 'raw_live_pulse_copy', () =>
    database.run(
      `INSERT INTO gps_archive_live_pulse_v1 (${columns.join(', ')}) VALUES (${columns.map(() => '?').join(', ')})
        ON CONFLICT (stream_id) DO UPDATE SET
          ${REPLACED_COLUMNS.map((column) => `${column} = excluded.${column}`).join(', ')}
        WHERE excluded.recorded_at > recorded_at AND excluded.company_id = company_id`,
      columns.map((column) => row[fieldOf(column)] ?? null),
    ),
  );
}
