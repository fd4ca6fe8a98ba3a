/*
 * Decides whether the newest records of a project's ledger show a visit change whose operation the
 * copy lacks, and answers how many of them to skip. The change is named by operationOf, looked for
 * among the project's outbox_v2 records, and for an arrival also in the core's own outbox.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { CHECKIN_TOLERANCE_MS } from '@/database/offlineV2/sameVisit';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import {
  NATIVE_OUTBOX_TABLE,
  type RecoveryPackRecord,
  type RestoreScope,
  visitRowsAtEnd,
} from '@/services/recovery/formats';
import { mayLackCheckIn, mayLackCheckOut } from '../links/visitLinks';

/**
 * How many of the newest records are to be left out, as the copy ended before the operation that belongs to them. The
 * visit is then taken as it stood before: an arrival is left to the core's record of it, and without one to a person.
 */
export async function countHalfStep(
  db: SqliteConnection,
  { restoreId }: RestoreScope,
  ordinal: number,
  records: readonly RecoveryPackRecord[],
): Promise<number> {
  const rows = visitRowsAtEnd(records);
  const [row] = rows.map(({ record }) => record as StoredRow);
  if (!row) return 0;
  // All packs of the project are searched, not only the one at hand, since the operation may lie
  // in an older one.
  const operation = await db.first(
    `SELECT 1 FROM restore_packs_v1 AS pack, json_each(pack.plaintext, '$.records') AS entry
      WHERE pack.restore_id = ? AND pack.ordinal = ? AND entry.value ->> 'sourceTable' = 'outbox_v2'
        AND entry.value ->> '$.record.session_id' = ? AND entry.value ->> '$.record.event_type' = ? LIMIT 1`,
    [restoreId, ordinal, row.session_id!, operationOf(row)],
  );
  const visit = rows.find(({ sourceTable }) => sourceTable === 'time_entries_v2')?.record as StoredRow | undefined;
  // An open visit may have come without its check-in, a closed one without its check-out. Such
  // rows are complete as they stand, so nothing is left out.
  const isOfServer =
    rows.length > 1 && visit && (visit.check_out_ts === null ? mayLackCheckIn(visit) : mayLackCheckOut(visit));
  if (operation || isOfServer) return 0;
  // A check-out or interruption without its operation drops all the rows found, say 2. An arrival
  // is dropped only if the core knows it; otherwise it stays, or no trace of it would remain.
  const isArrival = operationOf(row) === 'checkin_create';
  return isArrival && !(await isKnownToCore(db, restoreId, ordinal, row)) ? 0 : rows.length;
}

async function isKnownToCore(db: SqliteConnection, restoreId: string, ordinal: number, visit: StoredRow) {
  // The payload is text inside the record, so json_valid guards the reading of its action. Times
  // match up to and including the tolerance, in either direction.
  const checkIn = await db.first(
    `SELECT 1 FROM (SELECT entry.value ->> '$.record.payload_json' AS payload
          FROM restore_packs_v1 AS pack, json_each(pack.plaintext, '$.records') AS entry
          WHERE pack.restore_id = ? AND pack.ordinal = ? AND entry.value ->> 'sourceTable' = ?)
      WHERE iif(json_valid(payload), payload ->> 'action', NULL) = 'checkin'
        AND abs((payload ->> 'checkInTs') - ?) <= ${CHECKIN_TOLERANCE_MS} LIMIT 1`,
    [restoreId, ordinal, NATIVE_OUTBOX_TABLE, visit.check_in_ts!],
  );
  return checkIn !== null;
}

function operationOf({ check_out_ts, operational_state, status }: StoredRow): string {
  // The check-out is asked first: a closed visit counts as checked out even if its status still
  // says interrupted.
  if (check_out_ts !== null) return 'checkout_update';
  const isInterrupted = operational_state === 'interrupted' || status === 'interrupted_local';
  return isInterrupted ? 'session_interrupted' : 'checkin_create';
}
