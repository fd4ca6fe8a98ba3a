/*
 * Walks a queue of the native core page by page for one owner, and supplies the sending helpers
 * that a page handler can use. Each page is checked for shape, checkpoint, continuity with the
 * page before and ownership of its rows before the handler sees it. The handler's ids are then
 * acknowledged together with the page's checkpoint, which moves the scan on. The owner is checked
 * around each await on the queue, and whatever goes wrong ends the scan with the count reached so
 * far. Sending falls back from a failed batch to single items, so one bad item does not hold up
 * the rest.
 */
import type {
  NativeQueueAckAnswer,
  NativeQueueCursorArguments,
  NativeQueuePage,
  NativeQueueScanCheckpoint,
} from '#platform/attendanceCore';
import type { SidecarResult } from '@/services/offlineSync/sidecars';
import { useAuthStore } from '@/store/authStore';
import type { CompleteSession } from '@/store/signedIn';
import { copyPlainRecord, isRecord, type PlainRecord } from '@/utils/plainData';
import { failureText, passResult } from './failures';
import { asRecord, isAfter, isIdentifier, isWhole, type PageKey } from './values';

const PAGE_SIZE = 200;
const MOST_PAGES = 4;
const LONGEST_ROW_ID = 240;
const LONGEST_CURSOR_ID = 256;
/**
 * Leaves room for the next page's revision, which is compared as revision + 1 and must still be an
 * exact integer.
 */
const LAST_REVISION = Number.MAX_SAFE_INTEGER - 2;

/** A cursor's place; null for none, undefined for a value that is no cursor. */
export type CursorReader = (cursor: unknown) => PageKey | null | undefined;

/**
 * A full scan and hasMore must agree: with a size of 200, a scannedCount of 200 requires hasMore
 * true and 199 requires false. The count may exceed the number of rows but not fall below it. An
 * empty scan has a null cursor; any other needs a readable one.
 */
export function isNativePage(page: unknown, size: number, readCursor: CursorReader): page is NativeQueuePage {
  if (!isRecord(page) || page.version !== 1 || !Array.isArray(page.rows)) return false;
  const { rows, scannedCount, hasMore, nextCursor } = page;
  return (
    isWhole(scannedCount, rows.length, size) &&
    hasMore === (scannedCount === size) &&
    (scannedCount === 0 ? nextCursor === null : Boolean(readCursor(nextCursor)))
  );
}

/**
 * Null and undefined count as the same place here, so callers must already have ruled out
 * unreadable cursors.
 */
const isSamePlace = (a: PageKey | null | undefined, b: PageKey | null | undefined) =>
  a?.at === b?.at && a?.id === b?.id;

/** Committing the page's checkpoint must move this owner's scan to the end of this page, and nowhere else. */
export function hasSoundCheckpoint(page: NativeQueuePage, auth: CompleteSession, readCursor: CursorReader): boolean {
  const checkpoint = page.scanCheckpoint;
  if (checkpoint?.version !== 1 || !isRecord(checkpoint.scope)) return false;
  const { companyId, workerId, workerContextEpoch, sessionGeneration } = checkpoint.scope;
  const [before, after, next] = [checkpoint.beforeCursor, checkpoint.afterCursor, page.nextCursor].map(readCursor);
  // An owner with a session generation needs the very same one in the checkpoint; an owner without
  // accepts null or any whole number. While more pages follow, the checkpoint must end at
  // nextCursor; on the last page it must end at null. A next place that does not lie after the
  // starting place is refused, since the scan would stand still or run backwards.
  return (
    companyId === auth.companyId &&
    workerId === auth.workerId &&
    isWhole(workerContextEpoch, 1) &&
    (sessionGeneration === null || isWhole(sessionGeneration)) &&
    (auth.sessionGeneration === null || sessionGeneration === auth.sessionGeneration) &&
    isWhole(checkpoint.revision, 0, LAST_REVISION) &&
    before !== undefined &&
    after !== undefined &&
    isSamePlace(after, page.hasMore ? next : null) &&
    (!next || !before || isAfter(next, before))
  );
}

/** The core's queue of decision evidence, or of diagnostics. */
export interface OwnedQueue {
  kind: 'decision_evidence' | 'diagnostics';
  /** Its error codes begin with this. */
  name: string;
  whenSilent: string;
  list(limit: number, request: NativeQueueCursorArguments): Promise<unknown>;
  acknowledge(ids: string[], request: NativeQueueCursorArguments): Promise<NativeQueueAckAnswer>;
  /**
   * Both values are unknown on purpose: checkRows accepts an id of limited length and a whole
   * number from 1, and throws for anything else.
   */
  keyOf(row: PlainRecord): { at: unknown; id: unknown };
  /** Further members that name the owner, where a row has them. */
  namesOwner?(row: PlainRecord, auth: CompleteSession): boolean;
}

export interface HandledPage {
  /**
   * Repeated ids are removed before they are acknowledged. A row left out stays unacknowledged
   * although the checkpoint still moves past it.
   */
  ackIds: string[];
  /** What counts as sent; what the core acknowledges, when left out. */
  synced?: number;
  /**
   * Errors do not hold back the page's commit. They end the scan after it, and the first one is
   * reported.
   */
  errors: string[];
}

/**
 * A pending new login counts as a lost owner too, even while the session itself is still current.
 */
export function assertQueueOwner({ name }: OwnedQueue, auth: CompleteSession): void {
  if (!auth.isCurrent() || useAuthStore.getState().needsReLogin) throw new Error(`${name}_auth_scope_changed`);
}

/** Hands over page after page, and commits each with what became of its rows. Never rejects. */
export async function scanOwnedQueue(
  queue: OwnedQueue,
  auth: CompleteSession,
  handle: (rows: PlainRecord[]) => Promise<HandledPage>,
): Promise<SidecarResult> {
  const { companyId, workerId, sessionGeneration } = auth;
  const request = { companyId, workerId, sessionGeneration, resumeScan: true };
  let synced = 0;
  let previous: NativeQueueScanCheckpoint | undefined;
  try {
    // One call covers at most 4 pages of 200, so 800 scanned entries. If more remain, it returns
    // the count without an error.
    for (let pages = 0; pages < MOST_PAGES; pages += 1) {
      assertQueueOwner(queue, auth);
      const page = copyPlainRecord(await queue.list(PAGE_SIZE, request));
      assertQueueOwner(queue, auth);
      if (!isPageOf(queue, page, auth, previous)) throw new Error(`${queue.name}_page_invalid`);
      checkRows(queue, page, auth);

      // Handling comes before acknowledging. If the handler throws, neither its ids nor the
      // checkpoint is committed, and the page's rows have not been given up.
      const handled = await handle(page.rows);
      const ids = [...new Set(handled.ackIds)];
      assertQueueOwner(queue, auth);
      const answer = await queue.acknowledge(ids, { ...request, scanCheckpoint: page.scanCheckpoint });
      assertQueueOwner(queue, auth);
      // The core may acknowledge fewer ids than asked, but must have counted the request
      // correctly: for 3 distinct ids, requested must be 3 and acked 0 to 3. The page adds to the
      // total after this check, so an unconfirmed commit leaves the sum of the earlier pages.
      if (answer?.scanCommitted !== true || answer.requested !== ids.length || !isWhole(answer.acked, 0, ids.length)) {
        throw new Error(`${queue.name}_checkpoint_not_committed`);
      }
      synced += handled.synced ?? answer.acked;
      if (handled.errors.length > 0 || !page.hasMore) return passResult(synced, handled.errors[0]);
      previous = page.scanCheckpoint;
    }
    return { synced };
  } catch (error) {
    return passResult(synced, failureText(error, queue.whenSilent));
  }
}

/**
 * Keeps "no place" apart from "not a cursor": null is a valid start or end, while a malformed
 * value gives undefined and makes the checks above fail.
 */
const readRowCursor: CursorReader = (cursor) => {
  if (cursor === null) return null;
  const { createdAt: at, rowId: id } = asRecord(cursor) ?? {};
  return Number.isSafeInteger(at) && isIdentifier(id, LONGEST_CURSOR_ID) ? { at: at as number, id } : undefined;
};

function isPageOf(
  { kind }: OwnedQueue,
  page: unknown,
  auth: CompleteSession,
  previous?: NativeQueueScanCheckpoint,
): page is NativeQueuePage {
  if (!isNativePage(page, PAGE_SIZE, readRowCursor) || !hasSoundCheckpoint(page, auth, readRowCursor)) return false;
  const { queueKind, revision, beforeCursor, scope } = page.scanCheckpoint!;
  // The first page has no predecessor to match. After revision 7 the next page must carry 8, begin
  // where the last checkpoint ended, and keep its epoch and generation; otherwise rows between the
  // two pages could have been passed over.
  const followsPrevious =
    !previous ||
    (revision === previous.revision + 1 &&
      isSamePlace(readRowCursor(beforeCursor), readRowCursor(previous.afterCursor)) &&
      scope.workerContextEpoch === previous.scope.workerContextEpoch &&
      scope.sessionGeneration === previous.scope.sessionGeneration);
  return page.queueKind === kind && queueKind === kind && followsPrevious;
}

/**
 * One bad row rejects the whole page before any of it is handled. Rows need no order among
 * themselves, but each id must be unique and each key must lie after the page's start and not
 * beyond its end; a key equal to the end is allowed.
 */
function checkRows(queue: OwnedQueue, page: NativeQueuePage, auth: CompleteSession): void {
  const [before, next] = [page.scanCheckpoint!.beforeCursor, page.nextCursor].map(readRowCursor);
  const seen = new Set<string>();
  for (const row of page.rows) {
    // A queue without namesOwner yields undefined here, which passes; an explicit false is what
    // refuses the row.
    const isOwned =
      row?.captureOwnerVersion === 1 &&
      row.companyId === auth.companyId &&
      row.workerId === auth.workerId &&
      queue.namesOwner?.(row, auth) !== false;
    if (!isOwned) throw new Error(`${queue.name}_row_owner_invalid`);
    const { at, id } = queue.keyOf(row);
    const isInPage =
      isIdentifier(id, LONGEST_ROW_ID) &&
      isWhole(at, 1) &&
      !seen.has(id) &&
      (!before || isAfter({ at, id }, before)) &&
      !(next && isAfter({ at, id }, next));
    if (!isInPage) throw new Error(`${queue.name}_row_invalid`);
    seen.add(id);
  }
}

export interface Delivery {
  acceptedIds: string[];
  errors: string[];
}

/** The ids that a receipt accepts, each once; null when it is no list of ids that were sent. */
export function readAcceptedIds(accepted: unknown, sentIds: readonly string[], most: number): string[] | null {
  // The length is measured before duplicates go. With most at 2, ["a","a"] gives ["a"], while
  // three entries are refused even if they repeat one id. A single unknown id voids the whole
  // list.
  const isSound = Array.isArray(accepted) && accepted.length <= most && accepted.every((id) => sentIds.includes(id));
  return isSound ? [...new Set<string>(accepted)] : null;
}

/** Sends a batch and, when that fails, each of its items alone. Rejects only when the owner changes. */
export async function sendWithIsolation<Item>(
  items: readonly Item[],
  sending: {
    assertOwner(): void;
    /** The accepted ids, or null for an answer that is no receipt. */
    send(items: readonly Item[]): Promise<string[] | null>;
    whenInvalid: string;
    describe(error: unknown): string;
  },
): Promise<Delivery> {
  sending.assertOwner();
  try {
    const acceptedIds = await sending.send(items);
    sending.assertOwner();
    // An answer that is no receipt is reported as it stands. The items are not sent again one by
    // one, as they are after a thrown failure.
    return acceptedIds ? { acceptedIds, errors: [] } : { acceptedIds: [], errors: [sending.whenInvalid] };
  } catch (error) {
    // The owner check above throws inside this try as well. Checking again here lets that change
    // escape as a rejection before anything is resent or described as a sending error.
    sending.assertOwner();
    if (items.length === 1) return { acceptedIds: [], errors: [sending.describe(error)] };
  }
  const singles: Delivery[] = [];
  // A batch of 3 that throws leads to three further sends, one after another. Each holds one item
  // and returns at the length check if it fails, so the recursion goes one level deep.
  for (const item of items) singles.push(await sendWithIsolation([item], sending));
  return joinDeliveries(singles);
}

export function joinDeliveries(deliveries: readonly Delivery[]): Delivery {
  return {
    acceptedIds: deliveries.flatMap(({ acceptedIds }) => acceptedIds),
    errors: deliveries.flatMap(({ errors }) => errors),
  };
}
