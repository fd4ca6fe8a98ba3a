import { CAPTURE_OFFSET_PAYLOAD_KEY } from '@/utils/time/captureSkew';
import { runAtomicTransaction, runQueuedRead } from '../../atomicTransaction';
import { prepareOfficialAttendanceTables } from '../officialAttendanceMirrorRepository/schema';
import { isNoticedDuring, NOTICED_WITHIN_MS } from '../sameVisit';
import { SCHEMA_META_KEYS } from '../schemaMeta';
import type { StoreContext } from './context';
import { KIOSK_MARKS } from './kioskRows';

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
 * The server's id of a visit that it had heard of before this ledger did, from this phone, or from a kiosk or the office,
 * where the core noticed the worker later; null when it had not. Undefined until this ledger has a whole copy of the
 * official entries.
 */
export async function findInOfficialCopy(
  context: StoreContext,
  {
    companyId,
    workerId,
    projectId,
    entryId,
    sessionId,
    arrivedAt,
  }: {
    companyId: string;
    workerId: string;
    projectId: string;
    entryId: string;
    sessionId: string | null;
    /** By the server's clock. Null where only this phone may have told of the visit. */
    arrivedAt: number | null;
  },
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
    if (entry || arrivedAt === null) return entry?.id ?? null;
    const running = await database.all<{ id: string; projectId: string; checkInTs: number }>(
      `SELECT entry_id AS id, body_json ->> 'projectId' AS projectId, body_json ->> 'checkIn' AS checkInTs
        FROM official_attendance_mirror WHERE scope_key = ?1 AND kind = 'row' AND body_json ->> 'checkIn' <= ?2 + ${NOTICED_WITHIN_MS}
          AND (body_json ->> 'source' = '${KIOSK_MARKS.source}'
            OR (body_json ->> 'source' = 'manual' AND body_json ->> 'mobileSessionId' IS NULL))
          AND ifnull(ifnull(body_json ->> 'checkOut', body_json ->> 'interruptedAt'), ?2 + 1) > ?2
        ORDER BY body_json ->> 'checkIn' DESC`,
      [copy.key, arrivedAt],
    );
    return running.find((visit) => isNoticedDuring(visit, { projectId, checkInTs: arrivedAt }))?.id ?? null;
  });
}

/**
 * Whoever takes an arrival back without a network does not know how wrong the clock was. The core tells it with the end of
 * the visit; where it never knew, both ends stay as they are. Until then the phone's clock is taken as it is now, unless it
 * was set back since he came. Answers the arrival's payload; null while only the end can tell.
 */
export async function addClockOffset(
  context: StoreContext,
  { outboxId, phoneOffsetMs }: { outboxId: string; phoneOffsetMs: number | null },
): Promise<string | null> {
  const database = await context.getDb();
  return runAtomicTransaction(database, 'offline_v2_arrival_clock', async () => {
    const arrival = await database.first<{
      payloadJson: string;
      knownMs: number | null;
      wasSetBack: number;
      later: number;
      toldMs: number | null;
    }>(
      `SELECT own.payload_json AS payloadJson, own.payload_json ->> ?1 AS knownMs,
          own.payload_json ->> '$.check_in' > own.created_at AS wasSetBack,
          count(rest.outbox_id) AS later, max(rest.payload_json ->> ?1) AS toldMs
        FROM outbox_v2 own LEFT JOIN outbox_v2 rest ON rest.entry_id = own.entry_id AND rest.outbox_id <> own.outbox_id
        WHERE own.outbox_id = ?2`,
      [`$.${CAPTURE_OFFSET_PAYLOAD_KEY}`, outboxId],
    );
    const { payloadJson, knownMs, wasSetBack, later, toldMs } = arrival!;
    if (knownMs === null && !later && wasSetBack) return null;
    const offsetMs = later ? toldMs : phoneOffsetMs;
    if (knownMs !== null || offsetMs === null) return payloadJson;
    const corrected = JSON.stringify({ ...JSON.parse(payloadJson), [CAPTURE_OFFSET_PAYLOAD_KEY]: offsetMs });
    await database.run('UPDATE outbox_v2 SET payload_json = ? WHERE outbox_id = ?', [corrected, outboxId]);
    return corrected;
  });
}
