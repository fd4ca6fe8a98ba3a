/*
 * Clears finished rows of one fixed worker id out of the ledger in a single transaction. Outbox
 * rows go first, then entries, then sessions, because each later delete spares whatever the
 * remaining rows still refer to.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runOpeningTransaction } from '../../openingTransaction';
import { sqlList } from '../../sql';
import { OUTBOX_STATES } from '../schema/states';

const OF_SYNTHETIC_WORKER = "worker_id = 'native_attendance_core'";

/** Earlier builds filed some native records under the core's own name. Those that are finished are of no use to anybody. */
export async function removeFinishedSyntheticRows(db: SqliteConnection): Promise<void> {
  const found = await db.first<{ rows: number }>(
    `SELECT count(*) AS rows FROM time_entries_v2 WHERE ${OF_SYNTHETIC_WORKER}`,
  );
  // Spares the ledger a write transaction at starts where no such entry exists.
  if (!found?.rows) return;
  await runOpeningTransaction(db, async () => {
    await db.exec(`DELETE FROM outbox_v2 WHERE ${OF_SYNTHETIC_WORKER} AND state = 'done'`);
    // An entry stays while it awaits review or an unsettled outbox row still names it, even if it
    // is marked synced.
    await db.exec(`DELETE FROM time_entries_v2
      WHERE ${OF_SYNTHETIC_WORKER} AND sync_state = 'synced' AND coalesce(needs_review, 0) = 0
        AND entry_id NOT IN (SELECT entry_id FROM outbox_v2
          WHERE state IN (${sqlList(OUTBOX_STATES.unsettled)}))`);
    await db.exec(`DELETE FROM sessions
      WHERE ${OF_SYNTHETIC_WORKER} AND status = 'closed_local'
        AND session_id NOT IN (SELECT session_id FROM time_entries_v2)
        AND session_id NOT IN (SELECT session_id FROM outbox_v2)`);
  });
}
