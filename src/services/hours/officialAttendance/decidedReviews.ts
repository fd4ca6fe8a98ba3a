import type { SqliteConnection } from '#platform/sqlite';
import { runQueuedRead, runQueuedWrite } from '@/database/atomicTransaction';
import type { OfficialTimeEntry } from '@/database/offlineV2/officialAttendanceMirrorRepository';
import { IS_ENTRY_UNFINISHED } from '@/database/offlineV2/schema/largeLedger';
import { OUTBOX_STATES } from '@/database/offlineV2/schema/states';
import { sqlList } from '@/database/sql';
import type { OfficeMoment } from '@/utils/time';

interface Owner {
  companyId: string;
  workerId: string;
}

/**
 * Visits that were left to the office no longer wait once it has an end for them and asks nobody about it: a person has
 * decided, or the kiosk has told the same. The ledger itself keeps them in review, as it has no end for an interrupted one,
 * and the worker would read of open attendance for ever.
 */
export async function endDecidedReviews(
  db: SqliteConnection,
  { companyId, workerId }: Owner,
  copyKey: string,
  now: OfficeMoment,
): Promise<void> {
  // The last condition only leads to the index of the few unfinished entries.
  const waiting = await runQueuedRead(db, () =>
    db.all<{ entryId: string; official: string | null }>(
      `SELECT e.entryId, o.body_json AS official FROM (
          SELECT entry_id AS entryId, server_entry_id AS serverEntryId FROM time_entries_v2
            WHERE company_id = ? AND worker_id = ? AND needs_review = 1 AND server_entry_id <> ''
              AND ${IS_ENTRY_UNFINISHED}) e
        JOIN official_attendance_mirror o ON o.scope_key = ? AND o.entry_id = e.serverEntryId
        WHERE NOT EXISTS (SELECT 1 FROM outbox_v2 sent WHERE sent.company_id = ? AND sent.worker_id = ?
          AND sent.entry_id = e.entryId AND sent.state NOT IN (${sqlList(OUTBOX_STATES.settled)}))`,
      [companyId, workerId, copyKey, companyId, workerId],
    ),
  );
  const decided = waiting.filter(({ official }) => {
    const entry: OfficialTimeEntry | null = official === null ? null : JSON.parse(official);
    // The office may also have taken the visit back.
    return entry === null || (Boolean(entry.checkOut) && entry.payrollStatus !== 'blocked_review');
  });
  if (decided.length === 0) return;
  await runQueuedWrite(db, () =>
    db.run(
      `UPDATE time_entries_v2 SET needs_review = 0, status = CASE status WHEN 'pending_review' THEN 'pending' ELSE status END,
          updated_at = ?
        WHERE company_id = ? AND worker_id = ? AND entry_id IN (SELECT value FROM json_each(?))`,
      [now, companyId, workerId, JSON.stringify(decided.map(({ entryId }) => entryId))],
    ),
  );
}
