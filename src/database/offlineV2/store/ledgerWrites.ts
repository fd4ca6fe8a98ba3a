/*
 * Writes the rows by which the ledger records attendance: a visit as a session with its entry, and
 * an operation as an outbox row that waits to be sent. The ids come from the caller and link the
 * rows of the three tables. No transaction is opened here, so a caller who needs the rows to stand
 * or fall together has to provide one. The outbox also keeps an order for each worker, by a
 * creation time that moves past those still waiting.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { OUTBOX_STATES } from '../schema/states';
import type { AttendanceEventType, AttendanceRuntimeContext, LocalCommitResult } from '../types';
import { insertRow } from './rows';
import { runtimeContextColumns } from './runtimeContext';

/**
 * All that both rows of a new visit need. `checkInTs` is when the worker came, which may differ
 * from the time of writing that is passed separately.
 */
export interface OpenVisit {
  sessionId: string;
  entryId: string;
  companyId: string;
  workerId: string;
  projectId: string;
  projectName: string;
  checkInTs: number;
  dateKey: string;
  operationId: string;
  idempotencyKey: string;
  fallbackStep?: string | null;
  runtimeContext: AttendanceRuntimeContext;
  needsReview?: boolean;
  /** Set when the backend reported the visit itself. */
  serverEntryId?: string;
}

/** An active session with its open entry. */
export async function insertOpenVisit(database: SqliteConnection, visit: OpenVisit, now: number): Promise<void> {
  // Columns that both tables share, built once so that the session and its entry cannot disagree
  // about owner, project or arrival.
  const common = {
    session_id: visit.sessionId,
    company_id: visit.companyId,
    worker_id: visit.workerId,
    project_id: visit.projectId,
    project_name: visit.projectName,
    check_in_ts: visit.checkInTs,
    created_at: now,
    updated_at: now,
  };
  // A visit that the server already knows has nothing left to send; any other starts as pending.
  const syncState = visit.serverEntryId ? 'synced' : 'pending';
  await insertRow(database, 'sessions', {
    ...common,
    ...runtimeContextColumns(visit.runtimeContext),
    status: 'active_local',
  });
  // `status` and `sync_state` start out equal. A missing or empty `fallbackStep` becomes `A`.
  await insertRow(database, 'time_entries_v2', {
    ...common,
    entry_id: visit.entryId,
    server_entry_id: visit.serverEntryId,
    date_key: visit.dateKey,
    status: syncState,
    sync_state: syncState,
    operation_id: visit.operationId,
    idempotency_key: visit.idempotencyKey,
    fallback_step: visit.fallbackStep || 'A',
    needs_review: visit.needsReview ? 1 : 0,
  });
}

/**
 * Company and worker also decide in which queue the operation gets its place.
 */
export interface AttendanceOperation {
  operationId: string;
  idempotencyKey: string;
  companyId: string;
  workerId: string;
  projectId: string;
  sessionGeneration?: number | null;
}

/** Puts an operation into the outbox, to be sent when the network allows. */
export async function queueOperation(
  database: SqliteConnection,
  operation: AttendanceOperation,
  ids: LocalCommitResult,
  content: { eventType: AttendanceEventType; payloadJson: string; payloadHash?: string | null },
  { createdAt, updatedAt }: { createdAt: number; updatedAt: number },
): Promise<void> {
  // Has to be read before the insert, with no other operation of this worker queued in between, or
  // both would get the same place.
  const newest = await newestUndeliveredAt(database, operation);
  // With the newest waiting row at 1,000 and a clock set back to 400, the row gets 1,001; with the
  // clock at 2,000 it keeps 2,000. `updated_at` is not moved and may therefore lie before
  // `created_at`.
  await insertRow(database, 'outbox_v2', {
    outbox_id: ids.outboxId,
    operation_id: operation.operationId,
    idempotency_key: operation.idempotencyKey,
    company_id: operation.companyId,
    worker_id: operation.workerId,
    project_id: operation.projectId,
    entry_id: ids.entryId,
    session_id: ids.sessionId,
    session_generation: operation.sessionGeneration,
    event_type: content.eventType,
    payload_json: content.payloadJson,
    payload_hash: content.payloadHash,
    state: 'pending',
    retry_count: 0,
    created_at: newest === null ? createdAt : Math.max(createdAt, newest + 1),
    updated_at: updatedAt,
  });
}

/** What happened later is sent later, also when somebody has set the phone's clock back in between. */
async function newestUndeliveredAt(
  database: SqliteConnection,
  { companyId, workerId }: AttendanceOperation,
): Promise<number | null> {
  // One query for each active state, joined below, with its three values repeated in the same
  // order as the states.
  const ofOneState = 'SELECT MAX(created_at) AS at FROM outbox_v2 WHERE company_id = ? AND worker_id = ? AND state = ?';
  const newest = await database.first<{ at: number | null }>(
    `SELECT MAX(at) AS at FROM (${OUTBOX_STATES.active.map(() => ofOneState).join(' UNION ALL ')})`,
    OUTBOX_STATES.active.flatMap((state) => [companyId, workerId, state]),
  );
  // Null when nothing of this worker is waiting: MAX passes over states without rows and yields
  // null if there are none at all. The caller then keeps the time it was given.
  return newest?.at ?? null;
}
