/*
 * Judges outbox rows and check-out claims by the visit they belong to, and gives a verdict or
 * raises the first rule that is broken. An operation passes through its receipt, its visit, the
 * facts that its kind of event must share with that visit, and last the entry id on the server.
 * That last step reads restore_links_v1, so it compares with the links that already stand there.
 * The ids in the verdict are what the check of visits later looks for in the same table.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { CLAIM_STATES } from '@/database/offlineV2/schema/states';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import {
  importObject,
  importText,
  isAbsent,
  isPositive,
  parsedOrNothing,
  type RestoreScope,
} from '@/services/recovery/formats';
import type { PlainRecord } from '@/utils/plainData';
import { RESTORE_LINK_VALIDATION_VERSION } from '../staging/gates';
import type { RestoreRecord } from '../types';
import type { LinkedRecords } from './linkedRecords';
import { demandOfLink, isTime, isTimeFrom, type LinkVerdict } from './verdict';
import { isOperationOf } from './visitLinks';

/** An interruption knows neither the end of the visit nor its hours. */
const CHECK_OUT_MEMBERS = ['check_out', 'checkOut', 'checkOutTs', 'hours_worked', 'hoursWorked'];
/**
 * The name alone counts: a payload with check_out set to null does name a check-out.
 */
export const namesNoCheckOut = (payload: PlainRecord) => CHECK_OUT_MEMBERS.every((name) => !(name in payload));

/** A receipt is given only for a payload that could be read. */
export function payloadOf({ payload_json }: StoredRow): PlainRecord {
  // An unreadable payload becomes an empty object, so the comparisons that follow fail with their
  // own reason instead of a type error.
  const payload = parsedOrNothing(payload_json);
  return importObject(payload) ? payload : {};
}

/** Hours travel as texts of fifteen digits and lose the last ones on their way. */
const HOURS_TOLERANCE = 1e-9;

/** Whether a check-out tells the same end, and the same hours where it names any. */
export function endsVisit({ check_out, hours_worked: hours }: PlainRecord, visit: StoredRow): boolean {
  // The visit must have a real end, or a missing check_out would match a missing check_out_ts.
  // Hours of 8.12027777777778 and 8.120277777777777 differ by far less than the tolerance and
  // pass; 3.3 and 3.31 do not.
  const isSameTime = isTime(visit.check_out_ts) && check_out === visit.check_out_ts;
  return isSameTime && (isAbsent(hours) || Math.abs(Number(hours) - Number(visit.hours_worked)) <= HOURS_TOLERANCE);
}

export async function inspectOperation(
  db: SqliteConnection,
  scope: RestoreScope,
  records: LinkedRecords,
  operation: RestoreRecord,
): Promise<LinkVerdict> {
  const { row, deleted } = operation;
  const { outcome, evidence } = await records.checkReceipt(operation, await records.findReceipt(row.operation_id));
  // This stands before findVisit, which would raise missing_link_record. A deleted operation whose
  // visit is gone too has nothing left to agree with, while a live one goes on and fails there.
  if (deleted && (await records.isGone('time_entries_v2', row.entry_id))) return { outcome: 'tombstones' };
  const visit = await records.findVisit(operation);
  await requireFactsOfVisit(records, operation, visit.row);

  const entry_id = row.entry_id as string;
  // For an outcome other than accepted the id stays null, and the checks on server entries are
  // skipped.
  const server_entry_id = outcome === 'accepted' ? (evidence.serverEntryId ?? null) : null;
  if (server_entry_id !== null) {
    const known = visit.row.server_entry_id;
    // A visit may still hold null and learn its entry from the receipt, but an id it already has
    // must be the same.
    demandOfLink(known === null || known === server_entry_id, 'different_server_entry');
    await requireOneServerEntry(db, scope, entry_id, server_entry_id);
  }
  const event_type = row.event_type as string;
  // A deleted operation that agrees with its visit keeps its ids, so that inspectVisit can still
  // count it as the visit's check-out.
  return { outcome: deleted ? 'tombstones' : 'valid', entry_id, server_entry_id, event_type };
}

/** One entry on the server for each visit, and one visit for each entry. */
async function requireOneServerEntry(
  db: SqliteConnection,
  { restoreId }: RestoreScope,
  entryId: string,
  serverEntryId: string,
): Promise<void> {
  // Both conditions must take the entry id first and the server's id second, as the parameters are
  // bound in that order. Links without a server id match neither condition, because a comparison
  // with NULL is not true in SQL.
  const findOther = (condition: string) =>
    db.first(
      `SELECT 1 FROM restore_links_v1 WHERE restore_id = ? AND validation_version = ? AND source_table = 'outbox_v2'
        AND ${condition} LIMIT 1`,
      [restoreId, RESTORE_LINK_VALIDATION_VERSION, entryId, serverEntryId],
    );
  // If visit A already stands with s1, a further operation of A with s2 fails here, and one of
  // visit B with s1 fails in the next line.
  demandOfLink(!(await findOther('entry_id = ? AND server_entry_id <> ?')), 'different_operation_receipts');
  demandOfLink(!(await findOther('entry_id <> ? AND server_entry_id = ?')), 'shared_server_entry');
}

async function requireFactsOfVisit(records: LinkedRecords, operation: RestoreRecord, visit: StoredRow): Promise<void> {
  const { row } = operation;
  const payload = payloadOf(row);
  if (row.event_type === 'checkin_create') {
    const isOfVisit =
      row.operation_id === visit.operation_id &&
      row.idempotency_key === visit.idempotency_key &&
      payload.check_in === visit.check_in_ts;
    demandOfLink(isOfVisit, 'different_checkin_operation');
  } else if (row.event_type === 'checkout_update') {
    // A check-out is matched by its end and hours, not by an operation id as the check-in is.
    demandOfLink(endsVisit(payload, visit), 'different_checkout_time');
  } else {
    // Any other event type lands here too and has to satisfy the contract of an interruption.
    await requireInterruption(records, operation, visit);
  }
}

async function requireInterruption(records: LinkedRecords, operation: RestoreRecord, visit: StoredRow): Promise<void> {
  const { row } = operation;
  const payload = payloadOf(row);
  const { interruptionReason: reason } = payload;
  const isSound =
    payload.interruptionVersion === 1 &&
    payload.check_in === visit.check_in_ts &&
    isTimeFrom(visit.check_in_ts, payload.interruptedAt) &&
    importText(reason) &&
    reason.length <= 160 &&
    namesNoCheckOut(payload);
  demandOfLink(isSound, 'invalid_interruption');

  const saysSameAs = (told: PlainRecord) =>
    told.interruptedAt === visit.interrupted_at && told.interruptionReason === visit.interruption_reason;
  if (row.operation_id === visit.interruption_operation_id) {
    const isOfVisit = row.idempotency_key === visit.interruption_idempotency_key && saysSameAs(payload);
    demandOfLink(isOfVisit, 'different_interruption');
    return;
  }
  // Interrupted before: the visit tells of the first time, and this is an observation of the same.
  const first = await records.findOperation(operation, visit.interruption_operation_id);
  // Also reached when the visit names no interruption at all, since findOperation gives null for
  // an id that is no text.
  demandOfLink(first, 'missing_interruption_operation');
  // The first operation must carry the visit's key, time and reason. The time and reason of the
  // later one may differ and are not compared.
  const isLater =
    isOperationOf(first.row, row, 'session_interrupted', visit.interruption_idempotency_key) &&
    saysSameAs(payloadOf(first.row)) &&
    isPositive(payload.expectedLocalRevision);
  demandOfLink(isLater, 'different_interruption');
}

/** How a check-out of the native core was joined to its visit. */
export async function inspectClaim(records: LinkedRecords, claim: RestoreRecord): Promise<LinkVerdict> {
  const { row } = claim;
  const { native_transition_id: transitionId } = row;
  // Either id will do for a claim that is still unresolved. A closed claim needs the transition id
  // further down, so one that has just its outbox id passes here and ends as
  // missing_native_transition.
  demandOfLink(importText(transitionId) || importText(row.native_outbox_id), 'missing_native_claim_identity');
  if (row.claim_state === 'unresolved') return { outcome: 'nativePending', reason: 'native_claim_unresolved' };
  demandOfLink(CLAIM_STATES.closed.includes(row.claim_state as string), 'invalid_native_claim_state');
  const visit = await records.findVisit(claim);
  demandOfLink(isTime(visit.row.check_out_ts), 'native_claim_without_departure');
  demandOfLink(importText(transitionId), 'missing_native_transition');
  // Something else may have closed the visit, or the same check-out under another name: the visit answers for itself.
  const checkOut = await records.findOperation(claim, transitionId);
  // No key is passed, so the event type, the entry and the session decide.
  demandOfLink(!checkOut || isOperationOf(checkOut.row, row, 'checkout_update'), 'different_native_checkout');
  return { outcome: 'valid' };
}
