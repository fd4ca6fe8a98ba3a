import { runQueuedRead } from '../../atomicTransaction';
import { OUTBOX_STATES } from '../schema/states';
import type { OutboxRowV2, OutboxState } from '../types';
import type { StoreContext } from './context';
import { IS_KIOSK_ROW } from './kioskRows';
import { type StoredRow, toOutboxRow } from './rows';
import { trimmedText, wholeWithin } from './values';

export interface ReadyOutboxOptions {
  /** Also lists what waits for a valid session. */
  includeBlockedAuth?: boolean;
}

export interface WorkerOutboxOptions {
  /** Only what a kiosk recorded for the worker. */
  kioskOnly?: boolean;
}

function ofWorker(options: WorkerOutboxOptions | undefined): string {
  return `company_id = ? AND worker_id = ?${options?.kioskOnly ? ` AND ${IS_KIOSK_ROW}` : ''}`;
}

function readyStates(options: ReadyOutboxOptions | undefined): readonly OutboxState[] {
  return options?.includeBlockedAuth === true ? OUTBOX_STATES.claimable : OUTBOX_STATES.ready;
}

const IS_DUE = '(next_retry_at IS NULL OR next_retry_at <= ?)';

/** What may be sent now, of every owner. */
export async function listReadyOutbox(
  context: StoreContext,
  limit = 25,
  now = context.now(),
  options?: ReadyOutboxOptions,
): Promise<OutboxRowV2[]> {
  const database = await context.getDb();
  const rows = await database.all<StoredRow>(
    `SELECT * FROM outbox_v2 WHERE state IN (SELECT value FROM json_each(?)) AND ${IS_DUE} ORDER BY created_at LIMIT ?`,
    [JSON.stringify(readyStates(options)), now, limit],
  );
  return rows.map(toOutboxRow);
}

/** What one worker may send now, in the order in which it happened. */
export async function listReadyOutboxForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string,
  limit = 25,
  now = context.now(),
  options?: ReadyOutboxOptions & WorkerOutboxOptions,
): Promise<OutboxRowV2[]> {
  const worker = trimmedText(workerId);
  if (!worker) return [];
  const company = context.requireCompanyId(companyId, 'offline_v2_outbox_worker_list');
  const database = await context.getDb();
  const states = readyStates(options);
  // One query a state: each reads its index in order, and SQLite merges them only as far as the limit. Asked for all
  // states at once, it would read every finished row, or sort every waiting one.
  const ofOneState = `SELECT * FROM outbox_v2 WHERE ${ofWorker(options)} AND state = ? AND ${IS_DUE}`;
  const rows = await database.all<StoredRow>(
    `${states.map(() => ofOneState).join(' UNION ALL ')} ORDER BY created_at, outbox_id LIMIT ?`,
    [...states.flatMap((state) => [company, worker, state, now]), wholeWithin(limit, 1, 100, 25)],
  );
  return rows.map(toOutboxRow);
}

/** What one worker has not delivered and may not send now: it waits for its next try, or a sync pass holds it. */
export async function listWaitingOutboxForWorker(
  context: StoreContext,
  companyId: string,
  workerId: string,
  now = context.now(),
  options?: WorkerOutboxOptions,
): Promise<OutboxRowV2[]> {
  const database = await context.getDb();
  const ofOneState = `SELECT * FROM outbox_v2 WHERE ${ofWorker(options)} AND state = `;
  const rows = await database.all<StoredRow>(
    `${ofOneState} 'processing' UNION ALL ${ofOneState} 'retrying' AND next_retry_at > ?
      ORDER BY created_at, outbox_id LIMIT 100`,
    [companyId, workerId, companyId, workerId, now],
  );
  return rows.map(toOutboxRow);
}

export async function getOutboxByOperationId(
  context: StoreContext,
  companyId: string,
  operationId: string,
): Promise<OutboxRowV2 | null> {
  const company = context.requireCompanyId(companyId, 'offline_v2_outbox_operation_read');
  const operation = trimmedText(operationId);
  if (!operation) return null;
  const database = await context.getDb();
  const row = await runQueuedRead(database, () =>
    database.first<StoredRow>(
      'SELECT * FROM outbox_v2 WHERE company_id = ? AND operation_id = ? ORDER BY created_at DESC LIMIT 1',
      [company, operation],
    ),
  );
  return row ? toOutboxRow(row) : null;
}

/** The check-in that created an entry: the entry keeps that operation's id through check-out and interruption. */
export async function getCheckInOutboxForEntry(
  context: StoreContext,
  companyId: string,
  workerId: string,
  entryId: string,
  sessionId: string,
): Promise<OutboxRowV2 | null> {
  const company = context.requireCompanyId(companyId, 'offline_v2_original_checkin_read');
  const database = await context.getDb();
  const row = await runQueuedRead(database, () =>
    database.first<StoredRow>(
      `SELECT o.* FROM time_entries_v2 e
      JOIN outbox_v2 o ON o.company_id = e.company_id AND o.worker_id = e.worker_id AND o.operation_id = e.operation_id
        AND o.entry_id = e.entry_id AND o.session_id = e.session_id AND o.event_type = 'checkin_create'
      WHERE e.entry_id = ? AND e.company_id = ? AND e.worker_id = ? AND e.session_id = ?`,
      [entryId, company, workerId, sessionId],
    ),
  );
  return row ? toOutboxRow(row) : null;
}
