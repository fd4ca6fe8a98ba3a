import type { SqliteConnection } from '#platform/sqlite';
import { CHECKIN_TOLERANCE_MS } from '@/database/offlineV2/sameVisit';
import type { StoredRow } from '@/database/offlineV2/store/rows';
import {
  buildNativeSessionInterruptionProof,
  type NativeSessionInterruptionEvidence,
} from '@/services/attendanceCore/sessionInterruption';
import { NATIVE_ROW_STATES } from '@/services/attendanceCore/states';
import { endByVisitClock } from '@/services/attendanceCore/visitGeneration';
import {
  agreeIn,
  importInteger,
  importObject,
  importText,
  isAbsent,
  NATIVE_OUTBOX_TABLE,
  parsedOrNothing,
  type RestoreScope,
} from '@/services/recovery/formats';
import { attempt } from '@/utils/attempt';
import { finiteOrNull, type PlainRecord } from '@/utils/plainData';
import { byOffice, CAPTURE_OFFSET_PAYLOAD_KEY } from '@/utils/time/captureSkew';
import { RESTORE_LINK_VALIDATION_VERSION } from '../staging/gates';
import type { RestoreRecord } from '../types';
import type { LinkedRecords } from './linkedRecords';
import { namesNoCheckOut, payloadOf } from './operationLinks';
import { demandOfLink, isTime, isTimeFrom, type LinkVerdict } from './verdict';
import { mayLackCheckIn } from './visitLinks';

const KINDS: unknown[] = ['attendance_native_commit', 'attendance_manual_fallback'];
/** Of a record that was settled, and that no visit tells of, the server has to say that it knows it. */
const KNOWN_STATES: unknown[] = [...NATIVE_ROW_STATES.waiting, ...NATIVE_ROW_STATES.settled];

/** How the core names an event and its time, and how the ledger does. */
const EVENTS = new Map<unknown, { eventType: string; nativeTime: string; time: string }>([
  ['checkin', { eventType: 'checkin_create', nativeTime: 'checkInTs', time: 'check_in' }],
  ['checkout', { eventType: 'checkout_update', nativeTime: 'checkOutTs', time: 'check_out' }],
  ['session_interrupted', { eventType: 'session_interrupted', nativeTime: 'interruptedAt', time: 'interruptedAt' }],
]);

/** In the order of the arrivals, and so of the texts: those of one arrival are found by their index. */
const factKey = ({ project_id }: StoredRow, checkIn: unknown, eventType: string, byRightClock?: number) =>
  JSON.stringify([project_id, checkIn, eventType, byRightClock]);

/**
 * The core keeps what it has handed over for longer than the ledger keeps what it has sent, and a check-out that was
 * recovered at the start stands in the ledger under another name. Such a record finds no operation, but the visit itself
 * still tells of it. A visit that something else has closed or interrupted stays as it is, whatever the core noticed of
 * its end: the old phone would have left it so too.
 */
export function factsOfVisit(visit: StoredRow) {
  const { check_in_ts: checkIn, check_out_ts: checkOut, operational_state: state } = visit;
  const eventTypes = ['checkin_create'];
  if (checkOut !== null) eventTypes.push('checkout_update');
  if (checkOut !== null || state === 'interrupted') eventTypes.push('session_interrupted');
  return {
    eventTypes,
    from: factKey(visit, Number(checkIn) - CHECKIN_TOLERANCE_MS, ''),
    to: factKey(visit, Number(checkIn) + CHECKIN_TOLERANCE_MS, '~'),
  };
}

/** A record of the native core is either told by a restored operation already, or has yet to become one. */
export async function inspectNativeRecord(
  db: SqliteConnection,
  { restoreId }: RestoreScope,
  records: LinkedRecords,
  record: RestoreRecord,
): Promise<LinkVerdict> {
  const { row } = record;
  const payload = parsedOrNothing(row.payload_json);
  demandOfLink(importObject(payload), 'invalid_native_payload');
  const event = EVENTS.get(payload.action);
  demandOfLink(event && KINDS.includes(payload.kind), 'unsupported_native_event');
  const operation_id = requireIdentity(record, payload);
  const { checkInTs } = payload;
  demandOfLink(isTime(checkInTs) && isTimeFrom(checkInTs, payload[event.nativeTime]), 'invalid_native_time');
  const twin = await db.first(
    `SELECT 1 FROM restore_links_v1 WHERE restore_id = ? AND validation_version = ? AND source_table = ?
      AND operation_id = ? AND record_id <> ?`,
    [restoreId, RESTORE_LINK_VALIDATION_VERSION, NATIVE_OUTBOX_TABLE, operation_id, record.ref.record_id],
  );
  demandOfLink(!twin, 'duplicate_native_operation');

  const operation = await records.findOperation(record, operation_id);
  if (!operation) {
    demandOfLink(KNOWN_STATES.includes(row.state), 'native_terminal_without_ledger');
    const corrected = byOffice(checkInTs, finiteOrNull(payload.deviceClockOffsetMs));
    const session_id = factKey(row, checkInTs, event.eventType, corrected);
    // Only what the old phone's ledger has taken in may be a part of another visit.
    const event_type = row.state === 'done' ? event.eventType : undefined;
    return {
      outcome: 'nativePending',
      reason: 'native_materialization_required',
      operation_id,
      session_id,
      event_type,
    };
  }
  // A visit that the server began has no sign-in of this phone, and so has what ends it.
  const generation = operation.row.session_generation ?? payload.sessionGeneration;
  const isSame = operation.row.idempotency_key === payload.idempotencyKey && generation === payload.sessionGeneration;
  demandOfLink(isSame, 'different_native_identity');
  const told = payloadOf(operation.row);
  if (event.eventType === 'session_interrupted') {
    await requireInterruption(records, record, payload, operation);
  } else {
    const hash = payload.payloadHash;
    demandOfLink(isAbsent(hash) || hash === operation.row.payload_hash, 'different_native_payload_hash');
  }
  const clockOffsetMs = finiteOrNull(payload.deviceClockOffsetMs);
  const isSameTime = isSameMoment(Number(payload[event.nativeTime]), clockOffsetMs, told[event.time], told);
  const isSameEvent = operation.row.event_type === event.eventType && isSameTime;
  demandOfLink(isSameEvent, 'different_native_operation');
  const { entry_id, session_id } = operation.row;
  const names = [
    ['time_entries_v2', payload.offlineV2EntryId, entry_id],
    ['time_entries_v2', payload.localEntryId, entry_id],
    ['sessions', payload.offlineV2SessionId, session_id],
  ] as const;
  for (const [table, named, id] of names) {
    // A damaged ledger, which the old phone had replaced, knew the visit by other ids.
    const isLinked = isAbsent(named) || named === id || (await records.isGone(table, named));
    demandOfLink(isLinked, 'different_native_link');
  }
  return { outcome: 'valid', operation_id };
}

/** As the core told it, and as the old phone's ledger has it where the visit's clock was another one. */
function isSameMoment(
  endTs: number,
  deviceClockOffsetMs: number | null,
  recorded: unknown,
  told: PlainRecord,
): boolean {
  // An interruption names only a clock that was wrong.
  const clockOffsetMs = finiteOrNull(told[CAPTURE_OFFSET_PAYLOAD_KEY]) ?? 0;
  // Where the core did not say how wrong the clock was, only the old phone knew.
  const isUnknown = deviceClockOffsetMs === null && clockOffsetMs !== 0;
  const { endTs: byItsClock } = endByVisitClock({ endTs, deviceClockOffsetMs }, { clockOffsetMs });
  return isUnknown || recorded === endTs || recorded === byItsClock;
}

function requireIdentity({ row }: RestoreRecord, payload: PlainRecord): string {
  const { operation_id: operationId } = row;
  const isSound =
    payload.companyId === row.company_id &&
    payload.workerId === row.worker_id &&
    payload.projectId === row.project_id &&
    importText(operationId) &&
    payload.nativeTransitionId === operationId &&
    (isAbsent(payload.operationId) || payload.operationId === operationId) &&
    importText(payload.idempotencyKey) &&
    importInteger(payload.sessionGeneration);
  demandOfLink(isSound, 'native_identity_conflict');
  return operationId as string;
}

async function requireInterruption(
  records: LinkedRecords,
  { row }: RestoreRecord,
  payload: PlainRecord,
  operation: RestoreRecord,
): Promise<void> {
  const told = payloadOf(operation.row);
  const isContract =
    payload.kind === 'attendance_native_commit' &&
    payload.sourceContract === 'attendance_core_interruption_v1' &&
    payload.version === 1 &&
    told.source === 'attendance_core_native_commit' &&
    told.interruptionVersion === 1;
  demandOfLink(isContract, 'invalid_native_interruption_contract');

  const evidence = {
    version: payload.version,
    companyId: row.company_id,
    workerId: row.worker_id,
    projectId: row.project_id,
    checkInTs: payload.checkInTs,
    interruptedAt: payload.interruptedAt,
    interruptionReason: payload.reason,
    operationId: row.operation_id,
    idempotencyKey: payload.idempotencyKey,
    nativeOutboxId: row.outbox_id,
    nativeTransitionId: payload.nativeTransitionId,
    sessionGeneration: payload.sessionGeneration,
    originCheckInOperationId: payload.originCheckInOperationId,
    offlineV2EntryId: payload.offlineV2EntryId ?? payload.localEntryId,
    offlineV2SessionId: payload.offlineV2SessionId,
  } as NativeSessionInterruptionEvidence;
  const proof = attempt(() => buildNativeSessionInterruptionProof(evidence));
  demandOfLink(proof, 'invalid_native_interruption_proof');
  const { nativeInterruption } = told;
  const isProven = importObject(nativeInterruption) && agreeIn(nativeInterruption, proof, Object.keys(proof));
  demandOfLink(isProven, 'different_native_interruption_proof');

  const visit = await records.findVisit(operation);
  const { originCheckInOperationId: origin } = payload;
  const { check_in_ts: checkIn, operation_id: checkInId } = visit.row;
  const isBegunByCore = checkIn === payload.checkInTs && (isAbsent(origin) || origin === checkInId);
  // The worker had come by the kiosk, and the core noticed him later: the old phone held the two against each other.
  const isBegunAtKiosk = mayLackCheckIn(visit.row) && !(await records.findOperation(visit, checkInId));
  const isOfVisit =
    told.check_in === checkIn &&
    (isBegunByCore || isBegunAtKiosk) &&
    told.interruptionReason === payload.reason &&
    namesNoCheckOut(payload);
  demandOfLink(isOfVisit, 'different_native_interruption');
}
