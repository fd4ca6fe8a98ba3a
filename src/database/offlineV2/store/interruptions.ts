/*
 * Records that a running visit was interrupted, in one transaction over the entry, its session,
 * the outbox and the journal. A command is validated and turned into canonical JSON, then looked
 * up in the outbox; a match returns the earlier result. Otherwise the stored visit is compared
 * with the command, marked interrupted unless it already is, and the operation is queued and
 * journalled. Checks run before the first write, and the writes that follow rely on the
 * surrounding transaction to undo them if a later one throws.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { isFilled } from '@/utils/plainData';
import { byOffice, CAPTURE_OFFSET_PAYLOAD_KEY } from '@/utils/time/captureSkew';
import { runAtomicTransaction } from '../../atomicTransaction';
import { canonicalPayloadJson } from '../canonicalJson';
import { OperationJournalRepository } from '../journal';
import type { LocalCommitResult } from '../types';
import type { StoreContext } from './context';
import { OPEN_ENTRY } from './isAttendanceOperationallyActive';
import { queueOperation } from './ledgerWrites';
import type { StoredRow } from './rows';
import { runCommitWithDiskFullRetry } from './storageFull';

export interface SessionInterruptionCommand {
  companyId: string;
  workerId: string;
  projectId: string;
  sessionId: string;
  entryId: string;
  /**
   * Must equal the stored check-in time exactly; one millisecond off is a scope mismatch.
   */
  checkInTs: number;
  /**
   * May equal checkInTs but not precede it.
   */
  interruptedAt: number;
  /** Of the arrival: the visit's times are by that clock. */
  clockOffsetMs?: number | null;
  interruptionReason: string;
  operationId: string;
  idempotencyKey: string;
  /** The revision of the entry that the caller read. */
  expectedLocalRevision: number;
  /** The generation of the visit's check-in. */
  sessionGeneration?: number | null;
  /**
   * Extra fields to send along. Fields built from the command win over the same names here, and
   * check-out keys are dropped.
   */
  payload?: Record<string, unknown>;
}

/** Stands for a check-in whose outbox row is no longer on the phone. */
export interface ArchivedCheckInIdentity {
  companyId: string;
  workerId: string;
  projectId: string;
  entryId: string;
  sessionId: string;
  checkInTs: number;
  operationId: string;
  idempotencyKey: string;
  sessionGeneration: number | null;
}

/**
 * The entry joined with its session and, where it still exists, the outbox row of its check-in.
 */
interface Visit {
  checkInTs: number;
  checkOutTs: number | null;
  operationalState: string | null;
  localRevision: number;
  operationId: string;
  idempotencyKey: string;
  sessionStatus: string;
  /**
   * Null when the outbox no longer holds the check-in, the one case in which an archived identity
   * is accepted.
   */
  checkInOutboxId: string | null;
  checkInGeneration: number | null;
}

/** An interruption says nothing about the end of the visit or its hours. */
const CHECK_OUT_KEYS = ['check_out', 'checkOut', 'checkOutTs', 'hours_worked', 'hoursWorked'];

/**
 * Errors reach the caller with the prefix that the transaction adds, such as "Atomic transaction
 * failed [offline_v2_interruption]: ", so match on the code within the message and not on the
 * whole text.
 */
export async function commitSessionInterruption(
  context: StoreContext,
  command: SessionInterruptionCommand,
): Promise<LocalCommitResult> {
  const companyId = context.requireCompanyId(command.companyId, 'offline_v2_interruption');
  const database = await context.getDb();
  // The retry encloses the whole transaction, so another attempt starts again from the lookup and
  // takes a new time.
  return runCommitWithDiskFullRetry(context, database, () =>
    runAtomicTransaction(database, 'offline_v2_interruption', () =>
      commitSessionInterruptionTx(database, { ...command, companyId }, context.now()),
    ),
  );
}

/**
 * Runs inside a transaction that the caller opened. The same command committed again answers the first result and
 * writes nothing.
 */
export async function commitSessionInterruptionTx(
  database: SqliteConnection,
  command: SessionInterruptionCommand,
  now: number,
  archivedCheckIn: ArchivedCheckInIdentity | null = null,
): Promise<LocalCommitResult> {
  requireValidCommand(command);
  const { sessionId, entryId, expectedLocalRevision } = command;
  // The payload contains expectedLocalRevision, so a repeat must send the revision of the first
  // attempt. One that read the entry again and sent 1 instead of 0 would be taken for a different
  // command and refused.
  const payloadJson = canonicalPayloadJson(interruptionPayload(command));

  // This has to come before the visit is checked: the first commit raised the revision, and a
  // check-out may have followed, so a repeat would otherwise fail as stale or not active.
  const committedOutboxId = await findCommitted(database, command, payloadJson);
  if (committedOutboxId) return { sessionId, entryId, outboxId: committedOutboxId };

  const visit = requireInterruptibleVisit(await readVisit(database, command), command, archivedCheckIn);
  const alreadyInterrupted = visit.operationalState === 'interrupted';
  // An already interrupted visit keeps the time, reason and revision of its first interruption;
  // the later one is still queued and journalled below.
  if (!alreadyInterrupted) await interruptVisit(database, command, now);

  // Derived from the operation id, so op-stop gives outbox_interruption_op-stop.
  const outboxId = `outbox_interruption_${command.operationId}`;
  const ids = { sessionId, entryId, outboxId };
  const times = { createdAt: now, updatedAt: now };
  await queueOperation(database, command, ids, { eventType: 'session_interrupted', payloadJson }, times);
  // The stage tells whether the entry changed, and localRevision is the revision after this
  // commit: expecting 0 on a running visit records 1, expecting 1 on an interrupted one records 1
  // again.
  await new OperationJournalRepository(database).append({
    operationId: command.operationId,
    aggregateType: 'time_entry',
    aggregateId: entryId,
    stage: alreadyInterrupted ? 'local_session_interruption_observed' : 'local_session_interrupted',
    outcome: 'success',
    metadata: {
      sessionId,
      outboxId,
      interruptedAt: command.interruptedAt,
      interruptionReason: command.interruptionReason,
      localRevision: expectedLocalRevision + (alreadyInterrupted ? 0 : 1),
    },
  });
  return ids;
}

function requireValidCommand(command: SessionInterruptionCommand): void {
  const { companyId, workerId, projectId, sessionId, entryId, operationId, idempotencyKey } = command;
  const texts = [companyId, workerId, projectId, sessionId, entryId, operationId, idempotencyKey];
  // The session generation is not tested here; it is held against the check-in's once the visit
  // has been read.
  const valid =
    [...texts, command.interruptionReason].every(isFilled) &&
    Number.isFinite(command.checkInTs) &&
    Number.isFinite(command.interruptedAt) &&
    command.interruptedAt >= command.checkInTs &&
    isRevision(command.expectedLocalRevision);
  if (!valid) throw new Error('offline_v2_interruption_invalid_command');
}

/**
 * Zero is a valid revision; fractions such as 1.5, negative numbers, NaN and non-numbers are not.
 * Archived session generations must pass the same test.
 */
function isRevision(value: unknown): boolean {
  return Number.isSafeInteger(value) && (value as number) >= 0;
}

function interruptionPayload(command: SessionInterruptionCommand): Record<string, unknown> {
  // Where nothing has to be corrected the payload stays as every server and copy knows it.
  const isWrongClock = byOffice(0, command.clockOffsetMs) !== 0;
  // Order matters: the caller's payload is spread first so that it cannot replace the identity,
  // times or revision taken from the command.
  const payload: Record<string, unknown> = {
    ...command.payload,
    ...(isWrongClock && { [CAPTURE_OFFSET_PAYLOAD_KEY]: command.clockOffsetMs }),
    interruptionVersion: 1,
    company_id: command.companyId,
    worker_id: command.workerId,
    project_id: command.projectId,
    entry_id: command.entryId,
    session_id: command.sessionId,
    check_in: command.checkInTs,
    interruptedAt: command.interruptedAt,
    interruptionReason: command.interruptionReason,
    expectedLocalRevision: command.expectedLocalRevision,
  };
  // Runs after the merge, since these keys can arrive through the caller's payload.
  for (const key of CHECK_OUT_KEYS) delete payload[key];
  return payload;
}

/** The outbox id of this very interruption when it was committed before. */
async function findCommitted(
  database: SqliteConnection,
  command: SessionInterruptionCommand,
  payloadJson: string,
): Promise<string | null> {
  // Either name alone finds the row, so that reusing just one of them for another operation is
  // noticed and not queued as new.
  const stored = await database.first<StoredRow>(
    `SELECT * FROM outbox_v2 WHERE company_id = ? AND worker_id = ? AND (operation_id = ? OR idempotency_key = ?) LIMIT 1`,
    [command.companyId, command.workerId, command.operationId, command.idempotencyKey],
  );
  if (!stored) return null;
  // The columns cover the identity; times, reason and expected revision are compared through the
  // payload text. A missing generation is stored as null and has to be compared as null.
  const same =
    stored.operation_id === command.operationId &&
    stored.idempotency_key === command.idempotencyKey &&
    stored.entry_id === command.entryId &&
    stored.session_id === command.sessionId &&
    stored.project_id === command.projectId &&
    stored.event_type === 'session_interrupted' &&
    stored.session_generation === (command.sessionGeneration ?? null) &&
    canonicalTextOf(stored.payload_json as string) === payloadJson;
  if (!same) throw new Error('offline_v2_interruption_identity_conflict');
  return stored.outbox_id as string;
}

/**
 * Canonicalises the stored text again, so key order and spacing cannot make equal payloads differ.
 * Unreadable JSON gives null, which equals no payload and so ends in an identity conflict.
 */
function canonicalTextOf(json: string): string | null {
  try {
    return canonicalPayloadJson(JSON.parse(json));
  } catch {
    return null;
  }
}

function readVisit(database: SqliteConnection, command: SessionInterruptionCommand): Promise<Visit | null> {
  // The session is an inner join, so an entry without its matching session reads as no visit. The
  // check-in's outbox row is a left join, so the visit is still found after that row has gone.
  return database.first<Visit>(
    `SELECT e.check_in_ts AS checkInTs, e.check_out_ts AS checkOutTs, e.operational_state AS operationalState,
        e.local_revision AS localRevision, e.operation_id AS operationId, e.idempotency_key AS idempotencyKey,
        s.status AS sessionStatus, o.outbox_id AS checkInOutboxId, o.session_generation AS checkInGeneration
      FROM time_entries_v2 e
      JOIN sessions s ON s.session_id = e.session_id
        AND s.company_id = e.company_id AND s.worker_id = e.worker_id AND s.project_id = e.project_id
      LEFT JOIN outbox_v2 o ON o.entry_id = e.entry_id AND o.session_id = e.session_id
        AND o.company_id = e.company_id AND o.worker_id = e.worker_id AND o.event_type = 'checkin_create'
      WHERE e.company_id = ? AND e.worker_id = ? AND e.project_id = ? AND e.entry_id = ? AND e.session_id = ?
      LIMIT 1`,
    [command.companyId, command.workerId, command.projectId, command.entryId, command.sessionId],
  );
}

/**
 * The order of the checks decides which error is reported: archived identity, then scope, revision
 * and state.
 */
function requireInterruptibleVisit(
  visit: Visit | null,
  command: SessionInterruptionCommand,
  archivedCheckIn: ArchivedCheckInIdentity | null,
): Visit {
  if (archivedCheckIn && !isCheckInOf(archivedCheckIn, visit, command)) {
    throw new Error('offline_v2_interruption_archived_checkin_mismatch');
  }
  // Without an archived identity, a check-in missing from the outbox counts as generation null,
  // which matches only a command that names no generation.
  const generation = archivedCheckIn ? archivedCheckIn.sessionGeneration : (visit?.checkInGeneration ?? null);
  // A visit that was not found has an undefined check-in time, which equals no valid command's, so
  // it is refused here and is not null below.
  if (visit?.checkInTs !== command.checkInTs || generation !== (command.sessionGeneration ?? null)) {
    throw new Error('offline_v2_interruption_scope_mismatch');
  }
  if (visit.localRevision !== command.expectedLocalRevision) {
    throw new Error('offline_v2_interruption_stale_revision');
  }
  // Entry and session must agree. An interrupted entry with an active session, or the reverse,
  // counts as neither and is refused. A null operational state counts as active.
  const { operationalState, sessionStatus } = visit;
  const interrupted = operationalState === 'interrupted' && sessionStatus === 'interrupted_local';
  const active = (operationalState === null || operationalState === 'active') && sessionStatus === 'active_local';
  if (visit.checkOutTs !== null || (!interrupted && !active)) throw new Error('offline_v2_interruption_not_active');
  return visit;
}

function isCheckInOf(
  archived: ArchivedCheckInIdentity,
  visit: Visit | null,
  command: SessionInterruptionCommand,
): boolean {
  // Operation id and idempotency key are compared with those on the entry, which are the
  // check-in's own, and not with the command's, which name the interruption.
  return (
    visit !== null &&
    visit.checkInOutboxId === null &&
    (archived.sessionGeneration === null || isRevision(archived.sessionGeneration)) &&
    archived.companyId === command.companyId &&
    archived.workerId === command.workerId &&
    archived.projectId === command.projectId &&
    archived.entryId === command.entryId &&
    archived.sessionId === command.sessionId &&
    archived.checkInTs === visit.checkInTs &&
    archived.operationId === visit.operationId &&
    archived.idempotencyKey === visit.idempotencyKey
  );
}

async function interruptVisit(
  database: SqliteConnection,
  command: SessionInterruptionCommand,
  now: number,
): Promise<void> {
  const { companyId, workerId } = command;
  // The statement repeats the revision and open-state conditions, so it changes nothing unless the
  // entry is still as it was read. The alias e is needed by OPEN_ENTRY. Hours become null and the
  // entry is marked for review, since the end of the visit is unknown.
  const entry = await database.run(
    `UPDATE time_entries_v2 AS e SET operational_state = 'interrupted', interrupted_at = ?, interruption_reason = ?,
        interruption_operation_id = ?, interruption_idempotency_key = ?, local_revision = local_revision + 1,
        hours_worked = NULL, needs_review = 1, sync_state = 'pending', updated_at = ?
      WHERE entry_id = ? AND company_id = ? AND worker_id = ? AND local_revision = ? AND ${OPEN_ENTRY}`,
    [
      command.interruptedAt,
      command.interruptionReason,
      command.operationId,
      command.idempotencyKey,
      now,
      command.entryId,
      companyId,
      workerId,
      command.expectedLocalRevision,
    ],
  );
  if (entry.changes !== 1) throw new Error('offline_v2_interruption_stale_revision');
  const session = await database.run(
    `UPDATE sessions SET status = 'interrupted_local', updated_at = ?
      WHERE session_id = ? AND company_id = ? AND worker_id = ? AND status = 'active_local'`,
    [now, command.sessionId, companyId, workerId],
  );
  // The entry has been updated by now; throwing lets the transaction take that back, so that entry
  // and session do not end up in different states.
  if (session.changes !== 1) throw new Error('offline_v2_interruption_session_conflict');
}
