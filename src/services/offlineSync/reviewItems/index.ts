/*
 * Gathers the attendance that needs somebody's attention and sends again what may be sent again.
 * The list joins dead letters of the older queue, dead letters and review records of the ledger,
 * and up to two unlisted items, all brought into one shape. Item ids carry a prefix for their
 * source, by which a retry finds the way back to the right queue. The engine supplies the owner,
 * the store and the partners, and its status keeps the latest count.
 */
import type { NeedsReviewRecord, OfflineV2Store, OutboxRowV2 } from '@/database/offlineV2';
import { isSupportOnlyDeadLetter, mayRequeue } from '@/database/offlineV2/reviewRules';
import { isSignedIn } from '@/store/signedIn';
import { type PlainRecord, trimmedOrNull } from '@/utils/plainData';
import { getSyncQueueItemWorkerId, parseSyncQueueItemData } from '../legacyQueue/rows';
import { type DeadLetterItem, loadSyncQueueDeadLetterItems } from '../legacyQueue/storedLists';
import type { OfflineSyncService } from '../offlineSyncService';
import { offlineSyncPartner } from '../partners';
import { recount } from '../pendingCounts';
import { reviewEventAt } from '../reviewNotice';

/**
 * The most that a caller can ask for, whatever limit it passes.
 */
const MAX_ITEMS = 100;
const SHOWN_ITEMS = 50;
const REPLAYED_ITEMS = 25;
/**
 * Both prefixes are put on when an item is made and cut off when it is sent again, so the two
 * places have to change together.
 */
const LEGACY_PREFIX = 'legacy:';
const DEAD_LETTER_PREFIX = 'offlinev2:';

/** Attendance that no repeated sending can deliver: somebody has to look at it. */
export interface AttendanceReviewItem {
  id: string;
  source: 'legacy' | 'offline_v2' | 'native';
  /** When it came to this; the newest is listed first. */
  movedAt: number | null;
  operation: string;
  /** Items about the same record count as one. */
  recordId: string | null;
  projectId: string | null;
  projectName: string | null;
  /** When the worker came, left or was interrupted, where that is known. */
  eventAt: number | null;
  reasonCode: string;
  reasonMessage: string | null;
  retryCount: number;
  /** Whether the worker may send it once more. */
  requeueSafe: boolean;
}

/**
 * The three numbers add up to the different ids that were asked for.
 */
export interface AttendanceReviewRetryResult {
  requeued: number;
  failed: number;
  skipped: number;
}

/**
 * A plainer view than the review item, with the payload itself, for both queues alike.
 */
export interface FailedSyncItem {
  id: string;
  table: string;
  operation: string;
  error: string | null;
  retries: number;
  data: PlainRecord;
}

/** What is in no list: the core's failure for good, and the pointer to a visit that is gone. */
type UnlistedItems = readonly (AttendanceReviewItem | null)[];

/**
 * Either id can be null, and each source below decides for itself what that means.
 */
interface Owner {
  companyId: string | null;
  workerId: string | null;
}

export function isReviewItemRequeueSafe(reasonCode: string, reasonMessage: string | null): boolean {
  return !isSupportOnlyDeadLetter(reasonCode, reasonMessage);
}

function within(limit: number): number {
  // Brings any number into 1 to 100: 250 becomes 100, 7.9 becomes 7, and 0, NaN or -5 become 1.
  return Math.min(MAX_ITEMS, Math.max(1, Math.trunc(limit) || 1));
}

function signedInOwner(engine: OfflineSyncService): Owner {
  return { companyId: engine.getAuthenticatedCompanyId(), workerId: engine.getAuthenticatedWorkerId() };
}

export function countRecords(items: readonly AttendanceReviewItem[]): number {
  // A check-in and a check-out of one visit that both failed share a record and count once. An
  // item without a record counts by its own id.
  return new Set(items.map(({ recordId, id }) => recordId ?? id)).size;
}

/** The newest first. A source that cannot be read is left out, unless the caller has to know. */
export async function getAttendanceReviewItems(
  engine: OfflineSyncService,
  limit = SHOWN_ITEMS,
  { failOnLedgerReadError = false, unlisted }: { failOnLedgerReadError?: boolean; unlisted?: UnlistedItems } = {},
): Promise<AttendanceReviewItem[]> {
  const count = within(limit);
  const owner = signedInOwner(engine);
  // Lets one broken source cost only its own items, except for a caller that must not take a
  // failed read for an empty list.
  const read = async <T>(source: Promise<T[]>): Promise<T[]> => {
    if (failOnLedgerReadError) return source;
    return source.catch(() => []);
  };

  const legacy = await read(listLegacyDeadLetters(owner, count));
  const store = engine.offlineV2Store;
  // A missing store is no rejected read, so the wrapper above would not notice it; the caller that
  // has to know gets an error instead.
  if (!store && failOnLedgerReadError) throw new Error('Attendance review ledger is unavailable');
  const deadLetters = store ? await read(listDeadLetters(store, owner, count)) : [];
  const records = store ? await read(listNeedsReviewRecords(store, owner)) : [];
  // A visit can have a dead letter and a review record. The dead letter is kept, since only it can
  // be sent again, and the record of the same entry is dropped.
  const alreadyListed = new Set(deadLetters.map(({ entryId }) => entryId));
  const waiting = records.filter((record) => !alreadyListed.has(record.entryId ?? record.sessionId ?? record.reviewId));
  // Given items are used even when the array is empty; only undefined starts the search. Each
  // search can answer null for nothing found.
  const others = unlisted ?? [
    await engine.getNativeFailedTerminalReviewItem(owner.workerId),
    await engine.getActiveSessionMirrorReviewItem(owner.workerId),
  ];

  const items = [
    ...legacy.map(fromLegacyDeadLetter),
    ...deadLetters.map(fromDeadLetter),
    ...waiting.map(fromNeedsReviewRecord),
    ...others.filter((item) => item !== null),
  ];
  // Counted before the list is cut to the limit, and written at every call, also when a retry
  // loads the items.
  engine.status.attendanceReviewCount = countRecords(items);
  // An item without a time counts as 0 and goes to the end.
  return items.sort((one, other) => (other.movedAt ?? 0) - (one.movedAt ?? 0)).slice(0, count);
}

/** `unlisted` spares looking for them a second time. */
export async function getAttendanceReviewCount(engine: OfflineSyncService, unlisted?: UnlistedItems): Promise<number> {
  return countRecords(await engine.getAttendanceReviewItems(SHOWN_ITEMS, { unlisted }));
}

async function listLegacyDeadLetters({ workerId }: Owner, limit: number): Promise<DeadLetterItem[]> {
  // Filtered before it is cut, so that others' items do not use up the limit. An item that names
  // no worker is shown to whoever asks, and without a signed-in worker all are shown.
  const own = (await loadSyncQueueDeadLetterItems()).filter(({ item }) => {
    const rowWorkerId = getSyncQueueItemWorkerId(item);
    return !workerId || !rowWorkerId || rowWorkerId === workerId;
  });
  return own.slice(0, limit);
}

async function listDeadLetters(store: OfflineV2Store, owner: Owner, limit: number): Promise<OutboxRowV2[]> {
  const { companyId, workerId } = owner;
  // Without both ids the answer is empty and the ledger is not asked.
  return companyId && workerId ? store.listDeadLetterOutbox(limit, { companyId, workerId }) : [];
}

function listNeedsReviewRecords(store: OfflineV2Store, { companyId, workerId }: Owner): Promise<NeedsReviewRecord[]> {
  // Reads up to 100 whatever the caller's limit, as records that already stand among the dead
  // letters are still taken out. Unlike the dead letters, it also asks when the owner is unknown,
  // then without a filter.
  return store.listNeedsReviewRecords(MAX_ITEMS, companyId && workerId ? { companyId, workerId } : undefined);
}

function fromLegacyDeadLetter({ deadLetterId, movedAt, reason, item }: DeadLetterItem): AttendanceReviewItem {
  // An empty reason counts as none.
  const reasonCode = reason || 'legacy_dead_letter';
  const reasonMessage = item.last_error ?? null;
  return {
    id: LEGACY_PREFIX + deadLetterId,
    source: 'legacy',
    movedAt,
    operation: item.operation,
    recordId: item.record_id ?? null,
    projectId: null,
    projectName: null,
    eventAt: null,
    reasonCode,
    reasonMessage,
    retryCount: item.retries,
    requeueSafe: isReviewItemRequeueSafe(reasonCode, reasonMessage),
  };
}

function fromDeadLetter(row: OutboxRowV2): AttendanceReviewItem {
  // The parser expects a queue row, so the payload text is wrapped to look like one.
  const payload = parseSyncQueueItemData({ data: row.payloadJson });
  // The server's error code says more than its bare status, so the status only fills in.
  const receipt = row.serverReceiptErrorCode || row.serverReceiptStatus;
  // The row's own error goes first, then the server's word, then a general code. A row without an
  // error of its own whose receipt says only "needs_review" gets that as both code and message.
  const reasonCode = row.lastErrorCode || receipt || 'offline_v2_dead_letter';
  const reasonMessage = row.lastErrorMessage || receipt || null;
  return {
    id: DEAD_LETTER_PREFIX + row.outboxId,
    source: 'offline_v2',
    movedAt: row.updatedAt || row.createdAt || null,
    operation: row.eventType,
    recordId: row.entryId || null,
    projectId: trimmedOrNull(payload.project_id) ?? (row.projectId || null),
    projectName: trimmedOrNull(payload.project_name),
    eventAt: reviewEventAt(row.eventType, payload),
    reasonCode,
    reasonMessage,
    retryCount: row.retryCount,
    requeueSafe: mayRequeue(row),
  };
}

/**
 * An interrupted visit gets a reason of its own in place of the stored code. Nothing here is safe
 * to send again, because the item stands for a record and not for an outbox row.
 */
function fromNeedsReviewRecord(record: NeedsReviewRecord): AttendanceReviewItem {
  return {
    id: `offlinev2-review:${record.reviewId}`,
    source: 'offline_v2',
    movedAt: record.updatedAt || record.createdAt || null,
    operation: record.sourceKind === 'session' ? 'session_needs_review' : 'time_entry_needs_review',
    recordId: record.entryId ?? record.sessionId,
    projectId: record.projectId,
    projectName: record.projectName,
    eventAt: record.checkIn,
    reasonCode: record.isInterrupted ? 'departure_unknown' : record.reasonCode,
    reasonMessage: record.reasonMessage,
    retryCount: 0,
    requeueSafe: false,
  };
}

/** Sends the chosen items once more, as far as that is safe. Never rejects. */
export async function retryAttendanceReviewItems(
  engine: OfflineSyncService,
  ids: readonly string[],
): Promise<AttendanceReviewRetryResult> {
  // Blank ids fall away and repeated ones count once, so no item is sent twice in one call.
  const asked = new Set(ids.map(trimmedOrNull).filter((id) => id !== null));
  // All begin as skipped and each attempt moves one over. Ids that are unknown or not safe simply
  // stay there.
  const result: AttendanceReviewRetryResult = { requeued: 0, failed: 0, skipped: asked.size };
  if (asked.size === 0) return result;
  // Loaded afresh, so what decides is whether an item is safe now and not what the screen showed
  // when it was chosen.
  const items = await engine.getAttendanceReviewItems(MAX_ITEMS);
  for (const { id } of items.filter((item) => item.requeueSafe && asked.has(item.id))) {
    result.skipped -= 1;
    // One that fails is counted and does not stop the others.
    const isRequeued = await requeueItem(engine, id).catch(() => false);
    result[isRequeued ? 'requeued' : 'failed'] += 1;
  }
  if (result.requeued > 0) await recount(engine);
  return result;
}

async function requeueItem(engine: OfflineSyncService, id: string): Promise<boolean> {
  if (id.startsWith(LEGACY_PREFIX)) {
    // The dead letter's id is what follows the prefix.
    return (await engine.replayDeadLetterItem(id.slice(LEGACY_PREFIX.length))).requeued;
  }
  const { companyId, workerId } = signedInOwner(engine);
  const store = engine.offlineV2Store;
  // Without a store or a complete owner nothing is sent, and the caller counts the item as failed.
  if (!store || !companyId || !workerId) return false;
  const outboxId = id.slice(DEAD_LETTER_PREFIX.length);
  return (await store.requeueDeadLetterOutbox(outboxId, { companyId, workerId })).requeued;
}

/** Answers how many dead letters of the ledger are on their way again. */
export async function replayOfflineV2DeadLetter(
  engine: OfflineSyncService,
  limit = REPLAYED_ITEMS,
  { ownerLoginOnly = false }: { ownerLoginOnly?: boolean } = {},
): Promise<number> {
  const store = engine.offlineV2Store;
  const { companyId, workerId } = signedInOwner(engine);
  if (!store || !companyId || !workerId) return 0;
  const owner = { companyId, workerId, ownerLoginOnly };
  // Asks only for rows that may be sent again; a list that cannot be read counts as empty, so the
  // answer is 0 and not an error.
  const rows = await store
    .listDeadLetterOutbox(within(limit), { ...owner, requeueSafeOnly: true })
    .catch((): OutboxRowV2[] => []);
  let requeued = 0;
  for (const row of rows) {
    // Looked at again before each row, because the worker can sign out while the one before is
    // being requeued. The remaining rows then stay dead letters.
    if (!isSignedIn(owner)) break;
    const answer = await store.requeueDeadLetterOutbox(row.outboxId, owner).catch(() => null);
    if (answer?.requeued) requeued += 1;
  }
  // The pending counts are not refreshed here; that is left to the caller.
  return requeued;
}

/** What failed of the signed-in worker's work. */
export async function getFailedItems(engine: OfflineSyncService): Promise<FailedSyncItem[]> {
  const { companyId, workerId } = signedInOwner(engine);
  const failed = await offlineSyncPartner('offlineDb').getFailedSyncItems();
  // Of the older queue's failures only those that the engine assigns to this worker and company
  // are kept.
  const legacy = engine.partitionSyncQueueItemsByWorker(failed, workerId, companyId).replayableItems;
  const store = engine.offlineV2Store;
  // A ledger that fails costs only its own part, whereas a failure of the older queue rejects the
  // whole answer.
  const deadLetters = store ? await listDeadLetters(store, { companyId, workerId }, MAX_ITEMS).catch(() => []) : [];
  // After the legacy prefix stands the id of the queue row here, while review items carry the id
  // of the dead letter there.
  return [
    ...legacy.map((item) => ({
      id: `${LEGACY_PREFIX}${item.id}`,
      table: item.table_name,
      operation: item.operation,
      error: item.last_error,
      retries: item.retries,
      data: parseSyncQueueItemData(item),
    })),
    ...deadLetters.map((row) => ({
      id: DEAD_LETTER_PREFIX + row.outboxId,
      table: 'outbox_v2',
      operation: row.eventType,
      error: row.lastErrorMessage || row.lastErrorCode || 'Dead letter',
      retries: row.retryCount,
      data: parseSyncQueueItemData({ data: row.payloadJson }),
    })),
  ];
}

/**
 * Prints the failed items to the console, numbered from 1, for somebody who looks into a phone.
 */
export async function debugFailedItems(engine: OfflineSyncService): Promise<void> {
  const items = await engine.getFailedItems();
  if (items.length === 0) console.log('[OfflineSyncService] No failed items');
  for (const [index, { table, operation, error, retries }] of items.entries()) {
    console.log(`${index + 1}. ${table} ${operation}: ${error} (${retries} retries)`);
  }
}
