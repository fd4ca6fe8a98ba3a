import { runQueuedRead } from '../../atomicTransaction';
import { sqlList } from '../../sql';
import { OUTBOX_STATES } from '../schema/states';
import type { StoreContext } from './context';

/** How a kiosk marks what it records: by a reason through the native core, by a source on the application's own road. */
export const KIOSK_MARKS = { checkIn: 'kiosk_checkin', checkOut: 'kiosk_checkout', source: 'kiosk' } as const;

export interface KioskBacklog {
  workerId: string;
  count: number;
}

const payloadField = (table: string, name: string) =>
  `(CASE WHEN json_valid(${table}.payload_json) THEN json_extract(${table}.payload_json, '$.${name}') END)`;

/**
 * Of a row of `outbox_v2`. An interruption bears no mark, nor does a check-out on the application's own road: their
 * visit's check-in tells.
 */
export const IS_KIOSK_ROW = `(
  ${payloadField('outbox_v2', 'fallback_reason_code')} IN ('${KIOSK_MARKS.checkIn}', '${KIOSK_MARKS.checkOut}')
  OR EXISTS (SELECT 1 FROM outbox_v2 arrival
    WHERE arrival.company_id = outbox_v2.company_id AND arrival.worker_id = outbox_v2.worker_id
      AND arrival.entry_id = outbox_v2.entry_id AND arrival.event_type = 'checkin_create'
      AND (${payloadField('arrival', 'source')} = '${KIOSK_MARKS.source}'
        OR (outbox_v2.event_type = 'session_interrupted'
          AND ${payloadField('arrival', 'fallback_reason_code')} = '${KIOSK_MARKS.checkIn}'))))`;

/** What the company's kiosk has recorded for others than this worker and the backend has not taken, the oldest first. */
export async function listKioskBacklog(
  context: StoreContext,
  companyId: string,
  exceptWorkerId: string,
): Promise<KioskBacklog[]> {
  const database = await context.getDb();
  // The plus keeps SQLite from the company's index, along which it would read every finished row.
  return database.all<KioskBacklog>(
    `SELECT worker_id AS workerId, COUNT(*) AS count FROM outbox_v2
      WHERE state IN (${sqlList(OUTBOX_STATES.active)}) AND +company_id = ? AND worker_id <> ?
        AND ${IS_KIOSK_ROW}
      GROUP BY +worker_id ORDER BY MIN(created_at)`,
    [companyId, exceptWorkerId],
  );
}

export async function isKioskOperation(
  context: StoreContext,
  companyId: string,
  workerId: string,
  operationId: string,
): Promise<boolean> {
  const database = await context.getDb();
  const row = await runQueuedRead(database, () =>
    database.first(
      `SELECT 1 FROM outbox_v2 WHERE company_id = ? AND worker_id = ? AND operation_id = ? AND ${IS_KIOSK_ROW}`,
      [companyId, workerId, operationId],
    ),
  );
  return Boolean(row);
}
