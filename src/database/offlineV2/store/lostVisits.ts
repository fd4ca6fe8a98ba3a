import { CAPTURE_OFFSET_PAYLOAD_KEY } from '@/utils/time/captureSkew';
import { runAtomicTransaction, runQueuedRead } from '../../atomicTransaction';
import { prepareOfficialAttendanceTables } from '../officialAttendanceMirrorRepository/schema';
import { SCHEMA_META_KEYS } from '../schemaMeta';
import type { StoreContext } from './context';

/**
 * Whether a visit that the native core knows by this ledger's ids lay in a damaged one, in whose place this has come, and
 * of which nothing more can be had. What is missing otherwise was taken back. Without a time: whether any did.
 */
export async function hasLostVisitOf(context: StoreContext, checkInTs = 0): Promise<boolean> {
  const database = await context.getDb();
  const { quarantinePath, quarantineRecoveryRequired } = SCHEMA_META_KEYS;
  const loss = await runQueuedRead(database, () =>
    database.first(
      // By a clock that was ahead, and was set right since, an arrival of before is one to come.
      `SELECT 1 FROM schema_meta WHERE key = ? AND ? NOT BETWEEN updated_at AND ?
        AND NOT EXISTS (SELECT 1 FROM schema_meta WHERE key = ? AND value = '1')`,
      [quarantinePath, checkInTs, context.now(), quarantineRecoveryRequired],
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

/**
 * Whoever takes an arrival back without a network does not know how wrong the clock was: the core tells it with the end of
 * the visit, and until then the phone's clock is taken as it is now. Answers the arrival's payload.
 */
export async function addClockOffset(
  context: StoreContext,
  { outboxId, phoneOffsetMs }: { outboxId: string; phoneOffsetMs: number | null },
): Promise<string> {
  const database = await context.getDb();
  const path = `$.${CAPTURE_OFFSET_PAYLOAD_KEY}`;
  return runAtomicTransaction(database, 'offline_v2_arrival_clock', async () => {
    await database.run(
      `UPDATE outbox_v2 AS arrival SET payload_json = json_set(payload_json, ?1, clock.ms)
        FROM (SELECT coalesce((SELECT rest.payload_json ->> ?1 FROM outbox_v2 rest
            JOIN outbox_v2 own ON own.outbox_id = ?2 AND own.entry_id = rest.entry_id
            WHERE rest.payload_json ->> ?1 IS NOT NULL LIMIT 1), ?3) AS ms) AS clock
        WHERE arrival.outbox_id = ?2 AND arrival.payload_json ->> ?1 IS NULL AND clock.ms IS NOT NULL`,
      [path, outboxId, phoneOffsetMs],
    );
    const row = await database.first<{ payload: string }>(
      'SELECT payload_json AS payload FROM outbox_v2 WHERE outbox_id = ?',
      [outboxId],
    );
    return row!.payload;
  });
}
