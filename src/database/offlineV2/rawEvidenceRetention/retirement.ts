/*
 * Empties or deletes raw evidence whose retention has run out, one small batch per call. The table
 * list drives everything: for each entry the expired rows are listed with their size, picked while
 * they fit a row and a byte budget, and then written in one statement. Both budgets are shared
 * across the tables, so the order of the list is also the order of priority.
 */
import type { SqliteConnection } from '#platform/sqlite';
import type { RawRetentionTable } from '../schema/rawRetention';
import { expiredRawSql } from './conditions';
import { getRawRetentionClock } from './eligibility';

const MOST_ROWS = 250;
const MOST_BYTES = 4_194_304;

/** What a retired sample no longer says. */
export const SAMPLE_RAW_NULLS = [
  'latitude',
  'longitude',
  'accuracy',
  'altitude',
  'speed',
  'heading',
  'activity_type',
  'activity_confidence',
  'activity_intensity',
  'steps_since_last',
  'cumulative_steps',
  'floors_climbed',
  'pressure_hpa',
  'provider',
  'classification_source',
  'sensor_fresh_ms',
  'motion_metrics',
] as const;

const DECISION_RAW_NULLS = [
  'candidate_json',
  'geometry_result_json',
  'accuracy',
  'provider',
  'motion_state',
  'activity_type',
  'fallback_chain_json',
] as const;

/**
 * The names and SQL fragments here go into statements as they are, so they must be constants from
 * the code.
 */
interface Retirement {
  table: RawRetentionTable;
  key: string;
  rawColumns: readonly string[];
  /** Absent where the whole row is raw evidence and goes. */
  emptied?: string;
}

function setNull(columns: readonly string[]): string {
  return columns.map((column) => `${column} = NULL`).join(', ');
}

const RETIREMENTS: readonly Retirement[] = [
  {
    table: 'location_activity_samples_v2',
    key: 'sample_key',
    rawColumns: SAMPLE_RAW_NULLS,
    emptied: setNull(SAMPLE_RAW_NULLS),
  },
  {
    table: 'location_decision_evidence_v2',
    key: 'evidence_id',
    rawColumns: DECISION_RAW_NULLS,
    emptied: setNull(DECISION_RAW_NULLS),
  },
  {
    table: 'gps_archive_chunks_v1',
    key: 'chunk_id',
    rawColumns: ['compressed_bytes'],
    emptied: "compressed_bytes = x'', state = 'retention_expired'",
  },
  { table: 'gps_archive_live_pulse_v1', key: 'stream_id', rawColumns: [] },
];

/** Clears expired raw evidence, little enough at a time that a commit behind it hardly waits. */
export async function retireRawEvidenceBatch(connection: SqliteConnection): Promise<void> {
  const retiredAt = getRawRetentionClock().trustedNowUtc;
  let rowsLeft = MOST_ROWS;
  let bytesLeft = MOST_BYTES;
  // If the samples use 200 of the 250 rows, the next table is asked for 50 at most.
  for (const retirement of RETIREMENTS) {
    if (rowsLeft === 0) return;
    const chosen: string[] = [];
    for (const { key, size } of await listExpired(connection, retirement, rowsLeft)) {
      // Skips just this row: a smaller one further down may still fit into the bytes that are
      // left.
      if (size > bytesLeft) continue;
      chosen.push(key);
      rowsLeft -= 1;
      bytesLeft -= size;
    }
    if (chosen.length > 0) await retire(connection, retirement, chosen, retiredAt);
  }
}

function listExpired(
  connection: SqliteConnection,
  { table, key, rawColumns }: Retirement,
  limit: number,
): Promise<{ key: string; size: number }[]> {
  // The leading 0 keeps the sum valid for a table without raw columns, and IFNULL stops one empty
  // column from turning the whole sum into NULL. Columns of 100 bytes and NULL give 0 + 100 + 0.
  const size = ['0', ...rawColumns.map((column) => `IFNULL(octet_length(${column}), 0)`)].join(' + ');
  // The plus sign keeps SQLite from walking the whole table in key order to find the few expired rows.
  return connection.all(
    `SELECT ${key} AS key, ${size} AS size FROM ${table} WHERE ${expiredRawSql()} ORDER BY +${key} LIMIT ${limit}`,
  );
}

async function retire(
  connection: SqliteConnection,
  { table, key, emptied }: Retirement,
  keys: string[],
  retiredAt: number | null,
): Promise<void> {
  // Expiry is tested again at the write, so a row that changed since it was listed is left alone.
  // The keys travel as one JSON array, which needs a single parameter for however many there are.
  const doomed = `${key} IN (SELECT value FROM json_each(?)) AND ${expiredRawSql()}`;
  if (emptied) {
    // The retirement time is bound first because its placeholder stands in SET, ahead of the keys
    // in WHERE. It may be null when no trusted time is known.
    await connection.run(
      `UPDATE ${table} SET ${emptied}, raw_retired_at_utc = ?, raw_retired_reason = 'raw_retention_expired'
        WHERE ${doomed}`,
      [retiredAt, JSON.stringify(keys)],
    );
  } else {
    await connection.run(`DELETE FROM ${table} WHERE ${doomed}`, [JSON.stringify(keys)]);
  }
}
