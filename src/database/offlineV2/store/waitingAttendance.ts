import type { SqliteConnection } from '#platform/sqlite';
import { runQueuedRead } from '../../atomicTransaction';
import { sqlList } from '../../sql';
import { OUTBOX_STATES } from '../schema/states';
import { OPEN_ENTRY } from './isAttendanceOperationallyActive';
import { IS_KIOSK_ROW } from './kioskRows';
import { CLOCK_OFFSET } from './openSessions';

const OF_OWNER = 'company_id = ? AND worker_id = ?';

/**
 * A worker's newest visit that the ledger has open, and whether something of his waits to be sent. What a kiosk took down is
 * in its manager's keeping, and waits for nobody else.
 */
export function readWaitingAttendance(
  database: SqliteConnection,
  { companyId, workerId }: { companyId: string; workerId: string },
) {
  const owner = [companyId, workerId];
  return runQueuedRead(database, async () => ({
    open: await database.first<{ projectName: string; checkInTime: number; clockOffsetMs: number | null }>(
      `SELECT e.project_name AS projectName, e.check_in_ts AS checkInTime, ${CLOCK_OFFSET} AS clockOffsetMs
        FROM time_entries_v2 e
        WHERE ${OF_OWNER} AND ${OPEN_ENTRY}
          AND NOT EXISTS (SELECT 1 FROM outbox_v2 WHERE outbox_v2.company_id = e.company_id
            AND outbox_v2.worker_id = e.worker_id AND outbox_v2.entry_id = e.entry_id AND ${IS_KIOSK_ROW})
        ORDER BY e.check_in_ts DESC LIMIT 1`,
      owner,
    ),
    hasUnsent:
      (await database.first(
        `SELECT 1 FROM outbox_v2
          WHERE ${OF_OWNER} AND state IN (${sqlList(OUTBOX_STATES.active)}) AND ${IS_KIOSK_ROW} IS NOT TRUE LIMIT 1`,
        owner,
      )) !== null,
  }));
}
