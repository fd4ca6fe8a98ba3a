import type { SqliteConnection } from '#platform/sqlite';
import { CHECKIN_TOLERANCE_MS } from '@/database/offlineV2/sameVisit';
import { isAttendanceOperationallyActive } from '@/database/offlineV2/store/isAttendanceOperationallyActive';
import { LEDGER_TABLES } from '../tables';
import type { Insertion } from './insertions';

const { sessions, timeEntries, outbox, nativeCheckoutClaims } = LEDGER_TABLES;
const VISIT_TABLES = [sessions, timeEntries, outbox, nativeCheckoutClaims].map(({ table }) => table);

function isOpenEntry({ table, values }: Insertion): boolean {
  const { check_out_ts: checkOutTs, operational_state: state } = values;
  return (
    table === timeEntries.table && isAttendanceOperationallyActive(checkOutTs as number | null, state as string | null)
  );
}

async function isKnownUnderOtherIds(db: SqliteConnection, { values: entry }: Insertion): Promise<boolean> {
  const names = ['company_id', 'worker_id', 'entry_id', 'server_entry_id', 'project_id', 'check_in_ts'];
  const twin = await db.first(
    `SELECT 1 FROM time_entries_v2 WHERE company_id = ? AND worker_id = ? AND entry_id <> ?
       AND (server_entry_id = NULLIF(?, '') OR (project_id = ? AND abs(check_in_ts - ?) <= ?))`,
    [...names.map((name) => entry[name] ?? null), CHECKIN_TOLERANCE_MS],
  );
  return Boolean(twin);
}

/**
 * A ledger that was lost in mid-shift gets that shift back from the server or the native core, under new ids, and ends
 * it there. The backup's rows of it collide with nothing, and would open it a second time.
 */
export async function withoutKnownOpenVisits(db: SqliteConnection, insertions: Insertion[]): Promise<Insertion[]> {
  const knownSessions = new Set<unknown>();
  for (const entry of insertions.filter(isOpenEntry)) {
    if (await isKnownUnderOtherIds(db, entry)) knownSessions.add(entry.values.session_id);
  }
  return insertions.filter(
    ({ table, values }) => !VISIT_TABLES.includes(table) || !knownSessions.has(values.session_id),
  );
}
