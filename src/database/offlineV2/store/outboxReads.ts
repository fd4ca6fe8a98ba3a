import type { OutboxRowV2 } from '../types';
import type { StoreContext } from './context';
import { type StoredRow, toOutboxRow } from './rows';
import { trimmedText, wholeWithin } from './values';

export interface ReadyOutboxOptions {
  /** Also lists what waits for a valid session. */
  includeBlockedAuth?: boolean;
}

function readyCondition(options: ReadyOutboxOptions | undefined): string {
  const states =
    options?.includeBlockedAuth === true ? `'pending', 'retrying', 'blocked_auth'` : `'pending', 'retrying'`;
  return `state IN (${states}) AND (next_retry_at IS NULL OR next_retry_at <= ?)`;
}

/** What may be sent now, of every owner. */
export async function listReadyOutbox(
  context: StoreContext,
  limit = 25,
  now = context.now(),
  options?: ReadyOutboxOptions,
): Promise<OutboxRowV2[]> {
  const database = await context.getDb();
  const rows = await database.all<StoredRow>(
    `SELECT * FROM outbox_v2 WHERE ${readyCondition(options)} ORDER BY created_at LIMIT ?`,
    [now, limit],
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
  options?: ReadyOutboxOptions,
): Promise<OutboxRowV2[]> {
  const worker = trimmedText(workerId);
  if (!worker) return [];
  const company = context.requireCompanyId(companyId, 'offline_v2_outbox_worker_list');
  const database = await context.getDb();
  const rows = await database.all<StoredRow>(
    `SELECT * FROM outbox_v2 WHERE company_id = ? AND worker_id = ? AND ${readyCondition(options)}
      ORDER BY created_at, outbox_id LIMIT ?`,
    [company, worker, now, wholeWithin(limit, 1, 100, 25)],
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
  const row = await database.first<StoredRow>(
    'SELECT * FROM outbox_v2 WHERE company_id = ? AND operation_id = ? ORDER BY created_at DESC LIMIT 1',
    [company, operation],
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
  const entry = await database.first<{ operationId: string }>(
    `SELECT operation_id AS operationId FROM time_entries_v2
      WHERE entry_id = ? AND company_id = ? AND worker_id = ? AND session_id = ?`,
    [entryId, company, workerId, sessionId],
  );
  const row = entry && (await getOutboxByOperationId(context, company, entry.operationId));
  const isItsCheckIn =
    row?.eventType === 'checkin_create' &&
    row.workerId === workerId &&
    row.entryId === entryId &&
    row.sessionId === sessionId;
  return isItsCheckIn ? row : null;
}
