/*
 * Counts the work that still waits on the phone and writes the totals into the engine's status. A
 * recount reads the legacy queue, the queue of expired sessions, the ledger and the native core in
 * turn, then publishes all the numbers in one step, together with a capacity budget derived from
 * them. Recounts may overlap, so they are numbered and an overtaken one is dropped. One that found
 * nothing outside the ledger also leaves a mark, by which frequent callers can tell that counting
 * again would change nothing.
 */
import { isUnfinished } from '@/database/asyncStorageDb/states';
import { countDatabaseWrites } from '@/database/atomicTransaction';
import type { OutboxCounts, OutboxHealth } from '@/database/offlineV2';
import { finiteOrNull } from '@/utils/plainData';
import {
  GPS_ARCHIVE_PENDING_POINTS_CRITICAL,
  GPS_ARCHIVE_PENDING_RESERVED_BYTES,
  SYNC_QUEUE_WARNING_RETRIES,
} from '@/utils/syncConstants';
import { phoneTime } from '@/utils/time';
import { resolveOfflineCapacityWarning } from './capacityWarning';
import { listKioskBacklog } from './kioskCustody';
import { getOldestSyncQueueCreatedAt, isCriticalRow } from './legacyQueue/rows';
import { leavesWith } from './nativeRoad/rowSettlement';
import type { OfflineSyncService } from './offlineSyncService';
import { getOutboxActiveCount } from './outboxCounts';
import { offlineSyncPartner } from './partners';
import { VERSION_TOO_OLD } from './serverAnswers';
import type { OfflineCapacityBudget, SyncStatus } from './status';

/**
 * Also the ceiling of the native depth: more rows than this are neither listed nor counted.
 */
const MAX_NATIVE_ROWS = 200;
/** What waits also grows older, and the core may have written by itself. */
const LONGEST_WITHOUT_RECOUNT_MS = 60_000;

export interface Recounts {
  /**
   * The number of the recount begun last; it grows even when that recount fails.
   */
  started: number;
  /**
   * The number of the recount whose figures stand in the status. It never exceeds started and
   * never goes back.
   */
  shown: number;
  /** Of the last one that found all waiting work in the ledger, where every write is noticed. */
  settled: { circumstances: string; at: number } | null;
}

export function getEmptyOfflineV2OutboxCounts(): OutboxCounts {
  return { pending: 0, retrying: 0, blockedAuth: 0, processing: 0, deadLetter: 0 };
}

export function getEmptyOfflineV2OutboxHealth(): OutboxHealth {
  return {
    activeCount: 0,
    oldestActiveCreatedAt: null,
    retryingCount: 0,
    avgRetryCount: 0,
    maxRetryCount: 0,
    highRetryCount: 0,
  };
}

/**
 * For those who want the change seen as well: updatePendingCounts writes the status but tells no
 * listener.
 */
export async function recount(engine: OfflineSyncService): Promise<void> {
  await engine.updatePendingCounts();
  engine.notifyListeners();
}

/**
 * A key for everything that can alter the figures of a settled ledger. The connection belongs to
 * it because the same age of backlog can be critical online and a mere warning offline.
 */
function circumstancesOf(engine: OfflineSyncService): string {
  const { isOnline } = engine.status;
  const owner = [engine.getAuthenticatedCompanyId(), engine.getAuthenticatedWorkerId()];
  return JSON.stringify([countDatabaseWrites(), ...owner, isOnline]);
}

/** For callers who come every few seconds: nothing has happened since the last recount that would change it. */
export async function areCountsCurrent(engine: OfflineSyncService): Promise<boolean> {
  const { settled } = engine.recounts;
  // Uses the monotonic clock, so a change of the phone's time neither prolongs nor ends the
  // validity. Exactly 60,000 ms is already too old.
  if (!settled || phoneTime.monotonic() - settled.at >= LONGEST_WITHOUT_RECOUNT_MS) return false;
  // The mark speaks for the ledger, so the legacy queue is looked at each time, and a single row
  // there forces a recount. The key is built after this read and so includes writes made
  // meanwhile. A failure of the read reaches the caller.
  const queue = await offlineSyncPartner('offlineDb').getSyncQueueDebug();
  return queue.length === 0 && settled.circumstances === circumstancesOf(engine);
}

/**
 * Counts anew what waits on this phone, wherever it waits. Never rejects: when the ledger cannot be read the status keeps
 * what it knew, for a part of the numbers would pass for all.
 */
export async function updatePendingCounts(engine: OfflineSyncService): Promise<void> {
  const { recounts } = engine;
  recounts.started += 1;
  const number = recounts.started;
  try {
    // Taken before the first read. A write that lands during the counting makes the stored key
    // outdated, and the next caller counts again; taken at the end, the key would hide that write.
    const circumstances = circumstancesOf(engine);
    const now = phoneTime.now();
    const owner = { companyId: engine.getAuthenticatedCompanyId(), workerId: engine.getAuthenticatedWorkerId() };
    const legacy = await countLegacy(engine, owner.workerId);
    const expired = await engine.getExpiredTokenQueueWorkerStats(owner.workerId);
    const ledger = await countLedger(engine, owner);
    const native = await countNative(engine, owner.workerId, now);
    const failedForGood = await engine.getNativeFailedTerminalReviewItem(owner.workerId);
    const orphanedPointer = await engine.getActiveSessionMirrorReviewItem(owner.workerId);
    // A failure here does not cost the whole recount. The larger of the two numbers stands in, not
    // their sum, so an entry found in both is not counted twice: 2 and 3 give 3.
    const reviews = await engine
      .getAttendanceReviewCount([failedForGood, orphanedPointer])
      .catch(() => Math.max(ledger.needsReview, ledger.deadLetters));

    // What can still go out by itself. Entries that need a review and a native row that failed for
    // good are left out here and join only criticalPendingCount.
    const retryable =
      legacy.critical + expired.replayableCritical + ledger.active + native.depth + (orphanedPointer ? 1 : 0);
    // Stands after the last await, so nothing can come between this check and the writing of the
    // status. If recount 2 has been shown when recount 1 finishes, 1 < 2 and the older figures are
    // dropped.
    if (number < recounts.shown) return;
    recounts.shown = number;
    // Work of others in the legacy queue counts here too, though it is not in pendingCount: while
    // any of it is there, the figures do not rest on the ledger alone.
    const beyondLedger = legacy.depth + legacy.foreign + expired.replayableTotal + native.depth;
    const isSettled = beyondLedger === 0 && !failedForGood && !orphanedPointer;
    recounts.settled = isSettled ? { circumstances, at: phoneTime.monotonic() } : null;
    // One assignment, so no reader sees new numbers beside old ones. The type check at its end
    // catches a misspelt name, which Object.assign would accept.
    Object.assign(engine.status, {
      pendingCount: legacy.pending + ledger.active + native.depth,
      failedCount: legacy.failed,
      expiredTokenQueueCount: expired.replayableTotal,
      criticalPendingCount: retryable + ledger.needsReview + (failedForGood ? 1 : 0),
      retryableCriticalPendingCount: retryable,
      foreignWorkerSyncQueueCount: legacy.foreign,
      foreignWorkerExpiredQueueCount: expired.foreignTotal,
      foreignWorkerOfflineV2OutboxCount: ledger.foreignActive,
      foreignWorkerPreservedRowsCount:
        legacy.foreign + expired.foreignTotal + ledger.foreignActive + ledger.foreignOpenEntries,
      offlineV2DeadLetterCount: ledger.deadLetters,
      offlineV2NeedsReviewCount: ledger.needsReview,
      waitingForUpdateCount: ledger.outdated,
      attendanceReviewCount: reviews,
      offlineCapacityBudget: measureBudget(engine, now, { legacy, expired, ledger, native }),
    } satisfies Partial<SyncStatus>);
  } catch {
    // The next recount tries again.
  }
}

async function countLegacy(engine: OfflineSyncService, workerId: string | null) {
  const queue = await offlineSyncPartner('offlineDb').getSyncQueueDebug();
  // Rows of other workers appear only as foreignCount; depth, retries and age below are those of
  // the rows this worker can send.
  const { replayableItems, foreignCount } = engine.partitionSyncQueueItemsByWorker(queue, workerId);
  const waiting = replayableItems.filter(isUnfinished);
  // A missing or negative retry count becomes 0, so that one damaged row cannot distort the sum.
  const retries = waiting.map((item) => Math.max(0, finiteOrNull(item.retries) ?? 0));
  return {
    pending: waiting.filter(({ status }) => status === 'pending').length,
    failed: waiting.filter(({ status }) => status === 'failed').length,
    foreign: foreignCount,
    depth: waiting.length,
    critical: waiting.filter(isCriticalRow).length,
    oldest: getOldestSyncQueueCreatedAt(waiting),
    retries: retries.reduce((sum, count) => sum + count, 0),
    highRetries: retries.filter((count) => count >= SYNC_QUEUE_WARNING_RETRIES).length,
  };
}

async function countLedger(
  engine: OfflineSyncService,
  { companyId, workerId }: { companyId: string | null; workerId: string | null },
) {
  const store = engine.offlineV2Store;
  const gps = { points: 0, oldest: null as number | null, isUnread: false };
  // Without a ledger or a signed-in worker there is nobody to count for. This gives zeros and not
  // an error, so the legacy and native figures are still published.
  if (!store || !companyId || !workerId) {
    const health = getEmptyOfflineV2OutboxHealth();
    const none = { active: 0, deadLetters: 0, needsReview: 0, outdated: 0, foreignActive: 0, foreignOpenEntries: 0 };
    return { ...none, gps, health };
  }
  const own = await store.getOutboxCountsForWorker(companyId, workerId);
  const foreign = await store.getForeignWorkerOutboxCounts(companyId, workerId);
  // Kiosk rows belong to other workers but leave from this phone, so they are moved from the
  // foreign count to the active one. With 2 own, 5 foreign and 3 of the kiosk, active is 5 and
  // foreign 2.
  const ofKiosk = (await listKioskBacklog(engine)).reduce((sum, { count }) => sum + count, 0);
  try {
    const { pendingPoints, oldestPendingTimestamp } = await store.getGpsArchivePendingHealthForWorker(
      companyId,
      workerId,
    );
    Object.assign(gps, { points: pendingPoints, oldest: oldestPendingTimestamp || null });
  } catch {
    // Only this read may fail by itself; it ends as a warning code in the budget. The other ledger
    // reads reject and make the recount keep the old status.
    gps.isUnread = true;
  }
  // The queries run one after another, so the kiosk figure can be newer than the foreign one; the
  // floor of 0 keeps the difference from going negative.
  return {
    active: getOutboxActiveCount(own) + ofKiosk,
    deadLetters: own.deadLetter,
    needsReview: await store.getNeedsReviewEntryCountForWorker(companyId, workerId),
    outdated: own.retrying > 0 ? await store.countRetryingForWorker(companyId, workerId, VERSION_TOO_OLD) : 0,
    foreignActive: Math.max(0, getOutboxActiveCount(foreign) - ofKiosk),
    foreignOpenEntries: await store.getForeignWorkerOpenEntryCount(companyId, workerId),
    gps,
    health: await store.getOutboxHealthForWorker(companyId, workerId),
  };
}

/** What cannot be listed may hold attendance, and so counts as one row. */
async function countNative(engine: OfflineSyncService, workerId: string | null, now: number) {
  try {
    const rows = await engine.getNativeAttendanceOutboxRows(MAX_NATIVE_ROWS);
    const ages: number[] = [];
    for (const row of rows) {
      // Only rows that would leave with this worker count. A row without a creation time is taken
      // as new, with age 0.
      if (await leavesWith(engine, workerId, row, rows)) ages.push(now - (row.createdAt ?? now));
    }
    // The leading 0 serves two cases: without it an empty list would give -Infinity, and a row
    // dated in the future a negative age.
    return { depth: ages.length, age: Math.max(0, ...ages), isUnread: false };
  } catch {
    // Also reached when a single row cannot be judged: the rows counted so far are given up and
    // the whole listing counts as 1.
    return { depth: 1, age: 0, isUnread: true };
  }
}

interface Counted {
  legacy: Awaited<ReturnType<typeof countLegacy>>;
  expired: { replayableTotal: number; oldestReplayableCreatedAt: number | null };
  ledger: Awaited<ReturnType<typeof countLedger>>;
  native: Awaited<ReturnType<typeof countNative>>;
}

function measureBudget(
  { status }: OfflineSyncService,
  now: number,
  { legacy, expired, ledger, native }: Counted,
): OfflineCapacityBudget {
  const { health, gps } = ledger;
  // Unknown, zero and future times all give age 0, so a clock that was set back does not produce
  // negative ages.
  const ageOf = (time: number | null) => (time !== null && time > 0 ? Math.max(0, now - time) : 0);
  const outboxDepth = legacy.depth + health.activeCount + expired.replayableTotal + native.depth;
  // The ledger gives only an average, so it is multiplied back into a sum. With 4 legacy retries
  // on 1 row and an average of 1.5 on 2 rows, that is 7 over 3 rows, a heat of 2.33. Native and
  // expired rows add to the depth but not to the retries, and so lower the heat.
  const retries = legacy.retries + health.avgRetryCount * health.activeCount;
  const measures = {
    outboxDepth,
    oldestPendingAgeMs: Math.max(
      native.age,
      ...[legacy.oldest, health.oldestActiveCreatedAt, expired.oldestReplayableCreatedAt, gps.oldest].map(ageOf),
    ),
    retryHeat: outboxDepth > 0 ? Math.round((retries / outboxDepth) * 100) / 100 : 0,
    highRetryCount: legacy.highRetries + health.highRetryCount,
    gpsArchivePendingPoints: gps.points,
  };
  const { warningLevel, warningCodes } = resolveOfflineCapacityWarning({ isOnline: status.isOnline, ...measures });
  // A source that could not be read raises ok to warning, since its silence proves nothing, but a
  // graver level stays as it is. The codes are added in either case.
  const unread = [
    ...(native.isUnread ? ['native_outbox_read_failed'] : []),
    ...(gps.isUnread ? ['gps_archive_health_read_failed'] : []),
  ];
  return {
    ...measures,
    sampledAt: now,
    legacyDepth: legacy.depth,
    offlineV2Depth: health.activeCount + native.depth,
    expiredAuthDepth: expired.replayableTotal,
    offlineV2DeadLetterDepth: ledger.deadLetters,
    offlineV2NeedsReviewDepth: ledger.needsReview,
    gpsArchiveOldestPendingAgeMs: ageOf(gps.oldest),
    gpsArchiveDesignCapacityPoints: GPS_ARCHIVE_PENDING_POINTS_CRITICAL,
    gpsArchiveDesignCapacityBytes: GPS_ARCHIVE_PENDING_RESERVED_BYTES,
    warningLevel: warningLevel === 'ok' && unread.length > 0 ? 'warning' : warningLevel,
    warningCodes: [...warningCodes, ...unread],
  };
}
