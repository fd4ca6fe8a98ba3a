import { runQueuedRead } from '../../atomicTransaction';
import { prepareOfficialAttendanceTables } from '../officialAttendanceMirrorRepository/schema';
import { SCHEMA_META_KEYS } from '../schemaMeta';
import type { StoreContext } from './context';

/**
 * Whether a visit that the native core knows by this ledger's ids lay in a damaged one, in whose place this has come, and
 * of which nothing more can be had. What is missing otherwise was taken back.
 */
export async function hasLostVisitOf(context: StoreContext, checkInTs: number): Promise<boolean> {
  const database = await context.getDb();
  const { quarantinePath, quarantineRecoveryRequired } = SCHEMA_META_KEYS;
  const loss = await runQueuedRead(database, () =>
    database.first(
      `SELECT 1 FROM schema_meta WHERE key = ? AND updated_at > ?
        AND NOT EXISTS (SELECT 1 FROM schema_meta WHERE key = ? AND value = '1')`,
      [quarantinePath, checkInTs, quarantineRecoveryRequired],
    ),
  );
  return loss !== null;
}

/**
 * The server's id of a visit that it had heard of before this ledger did; null when it had not. Undefined until this
 * ledger has a whole copy of the official entries.
 */
export async function findInOfficialCopy(
  context: StoreContext,
  {
    companyId,
    workerId,
    entryId,
    sessionId,
  }: { companyId: string; workerId: string; entryId: string; sessionId: string },
): Promise<string | null | undefined> {
  const database = await context.getDb();
  await prepareOfficialAttendanceTables(database);
  return runQueuedRead(database, async () => {
    const copy = await database.first<{ key: string }>(
      `SELECT scope_key AS "key" FROM official_attendance_progress
        WHERE company_id = ? AND worker_id = ? AND complete = 1 ORDER BY verified_at DESC LIMIT 1`,
      [companyId, workerId],
    );
    if (!copy) return undefined;
    const entry = await database.first<{ id: string }>(
      `SELECT entry_id AS id FROM official_attendance_mirror WHERE scope_key = ? AND kind = 'row'
        AND (body_json ->> 'mobileSessionId' = ? OR body_json ->> 'mobileSegmentId' = ?) LIMIT 1`,
      [copy.key, sessionId, entryId],
    );
    return entry?.id ?? null;
  });
}
