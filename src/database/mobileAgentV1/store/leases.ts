import type { SqliteConnection } from '#platform/sqlite';
import { demand } from '@/utils/importValues';
import { type Columns, findRow, sqlList, WRITTEN_AHEAD } from '../../sql';
import { AGENT_STATES } from '../states';

const MIN_LEASE_MS = 1000;

export const DEFAULT_LEASE_MS = 60_000;

export const IS_ACTIVE = `state IN (${sqlList(AGENT_STATES.active)})`;

/** Takes the present time three times. */
export const IS_CLAIMABLE = `${IS_ACTIVE} AND (${WRITTEN_AHEAD}
  OR (state <> 'processing' OR COALESCE(lease_expires_at, 0) <= ?) AND (next_attempt_at IS NULL OR next_attempt_at <= ?))`;

export const NO_LEASE = { claimed_by: null, lease_expires_at: null };
export const NO_ERROR = { last_error_code: null, last_error_message: null };

export interface LeasedTable {
  table: string;
  /** What error messages call a row. */
  noun: string;
  idColumn: string;
}

export function leaseEnd(now: number, leaseMs: number): number {
  return now + Math.max(leaseMs, MIN_LEASE_MS);
}

/** The clock is not asked: a holder whose time ran out may still settle its row while nobody else has claimed it. */
export async function requireLeased(
  db: SqliteConnection,
  { table, noun, idColumn }: LeasedTable,
  id: string,
  owner: string,
  within: Columns = {},
): Promise<Columns> {
  const row = await findRow(db, table, { [idColumn]: id, ...within });
  demand(row, `${noun} not found: ${id}`);
  demand(row.state === 'processing' && row.claimed_by === owner, `${noun} ${id} is not leased by ${owner}`);
  return row;
}
