import type { SqliteConnection } from '#platform/sqlite';
import { runQueuedRead } from '../../atomicTransaction';
import { sqlList } from '../../sql';
import { OUTBOX_STATES } from '../schema/states';
import { OPEN_ENTRY } from './isAttendanceOperationallyActive';
import { IS_KIOSK_ROW } from './kioskRows';
import { CLOCK_OFFSET } from './openSessions';

interface Owner {
  companyId: string;
  workerId: string;
}

/**
 * Whose visits are open in the ledger, the newest first, and of whom something waits to be sent. What a kiosk took down is
 * in its manager's keeping, and waits for nobody else.
 */
export function readWaitingAttendance(database: SqliteConnection) {
  return runQueuedRead(database, async () => ({
    open: await database.all<Owner & { projectName: string; checkInTime: number; clockOffsetMs: number | null }>(
      `SELECT e.company_id AS companyId, e.worker_id AS workerId, e.project_name AS projectName,
          e.check_in_ts AS checkInTime, ${CLOCK_OFFSET} AS clockOffsetMs
        FROM time_entries_v2 e
        WHERE ${OPEN_ENTRY}
          AND NOT EXISTS (SELECT 1 FROM outbox_v2 WHERE outbox_v2.company_id = e.company_id
            AND outbox_v2.worker_id = e.worker_id AND outbox_v2.entry_id = e.entry_id AND ${IS_KIOSK_ROW})
        ORDER BY e.check_in_ts DESC`,
    ),
    unsent: await database.all<Owner>(
      // The pluses keep SQLite from an index along which it would read every finished row.
      `SELECT company_id AS companyId, worker_id AS workerId FROM outbox_v2
        WHERE state IN (${sqlList(OUTBOX_STATES.active)}) AND ${IS_KIOSK_ROW} IS NOT TRUE
        GROUP BY +company_id, +worker_id ORDER BY MAX(created_at) DESC`,
    ),
  }));
}
