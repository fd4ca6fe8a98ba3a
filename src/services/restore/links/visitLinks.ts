/*
 * Judges the sessions and visits of a restored ledger. A session by itself gets no better than
 * review, and the session_id in a visit's verdict is what ties the two together. A visit must
 * agree with its session, its check-in and whatever ended it. The check-out is looked up in
 * restore_links_v1, so the verdicts on outbox rows have to stand there before visits are judged.
 * The helpers on missing and matching operations are shared with the checks of operations and
 * native records.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { ENTRY_SYNC_STATES } from '@/database/offlineV2/schema/states';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import { agreeIn, importText, isAbsent, type RestoreScope } from '@/services/recovery/formats';
import { RESTORE_LINK_VALIDATION_VERSION } from '../staging/gates';
import type { RestoreRecord } from '../types';
import type { LinkedRecords } from './linkedRecords';
import { demandOfLink, isTime, isTimeFrom, type LinkVerdict } from './verdict';

export const WITHOUT_VISIT = 'session_without_valid_visit';
export const WITHOUT_RUNNING_VISIT = 'session_without_running_visit';

/** The first of its visits that is found sound makes a session valid. */
export function inspectSession({ row }: RestoreRecord): LinkVerdict {
  const { check_in_ts: checkIn, check_out_ts: checkOut, status } = row;
  // A check-out may equal the check-in but not precede it. An open session must hold null there.
  demandOfLink(isTime(checkIn) && (checkOut === null || isTimeFrom(checkIn, checkOut)), 'invalid_session_time');
  // The ledger forgets no visit that still runs.
  return { outcome: 'review', reason: status === 'active_local' ? WITHOUT_RUNNING_VISIT : WITHOUT_VISIT };
}

/**
 * The phone forgets an operation a month after it was sent, and keeps the visit longer. A visit that the server began
 * never had a check-in of the phone's. Then the server's own entry stands for the operation.
 */
export const mayLackCheckIn = ({ server_entry_id }: StoredRow) => importText(server_entry_id);
/**
 * An entry on the server alone does not excuse a missing check-out: the check-in may have arrived
 * while the check-out still waits. The sync state must be a settled one as well.
 */
export const mayLackCheckOut = (visit: StoredRow) =>
  mayLackCheckIn(visit) && ENTRY_SYNC_STATES.settled.includes(visit.sync_state as string);

export async function inspectVisit(
  db: SqliteConnection,
  { restoreId }: RestoreScope,
  records: LinkedRecords,
  visit: RestoreRecord,
): Promise<LinkVerdict> {
  const { row } = visit;
  const key = [restoreId, RESTORE_LINK_VALIDATION_VERSION];
  // The visit's own entry_id leads back to itself, so this call serves to hold it against its
  // session.
  await records.findVisit(visit);
  await requireCheckIn(records, visit);
  const session_id = row.session_id as string;
  // The first visit to stand for a session keeps it, and a second one with the same session is
  // held back.
  const rival = await db.first(
    `SELECT 1 FROM restore_links_v1 WHERE restore_id = ? AND validation_version = ? AND source_table = 'time_entries_v2'
      AND session_id = ? AND record_id <> ?`,
    [...key, session_id, visit.ref.record_id],
  );
  demandOfLink(!rival, 'multiple_visits_for_session');

  const { check_in_ts: checkIn, check_out_ts: checkOut, operational_state: state, hours_worked: hours } = row;
  if (checkOut !== null) {
    const isClosed = isTimeFrom(checkIn, checkOut) && (isAbsent(state) || state === 'closed');
    // Zero hours are allowed; -1, null or a text are not.
    demandOfLink(isClosed && Number.isFinite(hours) && Number(hours) >= 0, 'invalid_closed_visit');
    // An operation held for review does not count. If the end of a visit and its session is moved
    // by 1, the check-out fails with different_checkout_time and the visit then fails here.
    const checkOutOperation = await db.first(
      `SELECT 1 FROM restore_links_v1 WHERE restore_id = ? AND validation_version = ? AND source_table = 'outbox_v2'
        AND entry_id = ? AND event_type = 'checkout_update' AND outcome IN ('valid', 'tombstones')`,
      [...key, visit.ref.record_id],
    );
    demandOfLink(checkOutOperation || mayLackCheckOut(row), 'missing_checkout_operation');
    return { outcome: 'valid', session_id };
  }

  // Without an end there can be no duration, and even 0 is refused.
  demandOfLink(hours === null, 'duration_without_departure');
  if (state !== 'interrupted') {
    demandOfLink(isAbsent(state) || state === 'active', 'invalid_open_visit');
    // An open visit is no fault: it gets an outcome of its own and still names its session.
    return { outcome: 'interruption', reason: 'historical_open_visit', session_id };
  }
  const { interruption_operation_id: operationId, interruption_idempotency_key: idempotencyKey } = row;
  const isInterrupted =
    isTimeFrom(checkIn, row.interrupted_at) &&
    [row.interruption_reason, operationId, idempotencyKey].every((value) => importText(value));
  demandOfLink(isInterrupted, 'invalid_interrupted_visit');
  // Unlike the check-in, an interruption may not be missing, even when the server has an entry for
  // the visit.
  const operation = await records.findOperation(visit, operationId);
  demandOfLink(operation, 'missing_interruption_operation');
  const isOfVisit = isOperationOf(operation.row, row, 'session_interrupted', idempotencyKey);
  demandOfLink(isOfVisit, 'different_interruption');
  return { outcome: 'valid', session_id };
}

async function requireCheckIn(records: LinkedRecords, visit: RestoreRecord): Promise<void> {
  const { row } = visit;
  const { operation_id: operationId, idempotency_key: idempotencyKey } = row;
  const isNamed = importText(operationId) && importText(idempotencyKey);
  demandOfLink(isNamed || mayLackCheckIn(row), 'missing_checkin_identity');
  const operation = await records.findOperation(visit, operationId);
  demandOfLink(operation || mayLackCheckIn(row), 'missing_checkin_operation');
  // A server entry excuses a missing check-in, not a contradicting one: an operation that is found
  // must match in type, key, entry and session.
  const isOfVisit = !operation || isOperationOf(operation.row, row, 'checkin_create', idempotencyKey);
  demandOfLink(isOfVisit, 'different_checkin_operation');
}

/**
 * Leaving the key out, or passing undefined, compares the operation's key with itself and so drops
 * that check. Null does not trigger the default and is compared as it stands.
 */
export function isOperationOf(
  operation: StoredRow,
  visit: StoredRow,
  eventType: string,
  idempotencyKey = operation.idempotency_key,
): boolean {
  return (
    operation.event_type === eventType &&
    operation.idempotency_key === idempotencyKey &&
    agreeIn(operation, visit, ['entry_id', 'session_id'])
  );
}
