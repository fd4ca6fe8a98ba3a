import { demand, isPositive, MAX_PACK_BYTES, MAX_PACK_RECORDS } from '../formats';

/** What a pack needs beside its records. */
const ENVELOPE_BYTES = 4096;

export interface Sized {
  record_bytes: number;
}

/** As SQL, so that a text is measured before it is loaded. */
export const bytesOf = (text: string) => `length(CAST(${text} AS BLOB)) AS record_bytes`;

/** How many of the leading rows fit into one pack. */
export function byteBoundedPrefix<Row extends Sized>(rows: readonly Row[], allowance: (row: Row) => number): number {
  let total = ENVELOPE_BYTES;
  for (const [count, row] of rows.entries()) {
    total += row.record_bytes + allowance(row);
    if (isPositive(row.record_bytes) && total <= MAX_PACK_BYTES) continue;
    demand(count > 0, 'recovery_record_too_large');
    return count;
  }
  return rows.length;
}

export function pageLimit(limit: number | undefined): number {
  return Number.isFinite(limit) ? Math.min(Math.max(Math.floor(limit!), 1), MAX_PACK_RECORDS) : MAX_PACK_RECORDS;
}
