/*
 * Hands out the closed segments of a store in pages and takes back the results of sending them.
 * readPage walks the list by offset, and the store's revision tells whether an offset still means
 * the same place. acknowledge changes the listed segments in place, has the store write them, and
 * puts the old values back if that fails.
 */
import type {
  ActivitySegmentCursor,
  ActivitySegmentPageRequest,
  ActivitySegmentSyncResult,
} from '@/database/asyncStorageDb/partners';
import { canReadRawEvidence, getRawRetentionClock } from '@/database/offlineV2/rawEvidenceRetention';
import { leftUntil } from '@/utils/time';
import { type ActivitySegment, isRetired, retireIfExpired } from './segment';
import type { SegmentStore } from './store';

export interface SegmentPage {
  /** One for each place that was looked at; null where nothing is to be sent. */
  rows: { segment: ActivitySegment | null; after: ActivitySegmentCursor }[];
  /**
   * True when the cursor was of another revision and the page therefore starts from the first
   * place.
   */
  reset: boolean;
}

const PAGE_SIZE = 100;
/** No failure puts a segment off for longer. */
const LONGEST_PAUSE_MS = 30 * 60_000;

const isPlace = (value: number) => Number.isSafeInteger(value) && value >= 0;

export function isDue(segment: ActivitySegment): boolean {
  const { synced, syncState, nextRetryAt } = segment;
  const isWaiting = synced === 0 && syncState !== 'failed';
  // A segment without nextRetryAt counts as due since 0.
  return isWaiting && leftUntil(nextRetryAt ?? 0, LONGEST_PAUSE_MS) === 0 && canReadRawEvidence(segment);
}

export function readPage(store: SegmentStore, request: ActivitySegmentPageRequest): SegmentPage {
  const { companyId, workerId, after } = request;
  if (!companyId?.trim() || !workerId?.trim()) throw new Error('activity_segment_page_owner_missing');
  // 0 becomes 1 and 250 becomes 100. NaN passes through both bounds and is refused below.
  const limit = Math.min(PAGE_SIZE, Math.max(1, Math.floor(request.limit ?? PAGE_SIZE)));
  if (Number.isNaN(limit) || (after && ![after.offset, after.revision].every(isPlace))) {
    throw new Error('activity_segment_page_cursor_invalid');
  }
  const { revision, segments } = store;
  const reset = Boolean(after) && after?.revision !== revision;
  const start = reset ? 0 : (after?.offset ?? 0);
  const rows = segments.slice(start, start + limit).map((segment, index) => {
    // A segment stored without a company passes as the asking company's; the worker still has to
    // match.
    const isOwn = segment.workerId === workerId && (segment.companyId ?? companyId) === companyId;
    // The cursor moves past null rows as well, or a page full of them would be asked for again and
    // again. From start 100 the first row carries offset 101.
    return { segment: isOwn && isDue(segment) ? segment : null, after: { revision, offset: start + index + 1 } };
  });
  return { rows, reset };
}

/** All or nothing: what could not be stored does not count. */
export async function acknowledge(store: SegmentStore, ids: string[], result: ActivitySegmentSyncResult) {
  const wanted = new Set(ids);
  const listed = store.segments.filter(({ id }) => wanted.has(id));
  // Compared as sets, so an id given twice does no harm. This comes before any change, so a
  // refusal leaves nothing to undo.
  if (new Set(listed.map(({ id }) => id)).size < wanted.size) throw new Error('activity_segment_ack_scope_changed');
  const clock = getRawRetentionClock();
  // retireIfExpired answers false for a segment emptied earlier, hence the second check.
  const changed = listed.filter((segment) => !retireIfExpired(segment, clock) && !isRetired(segment));
  const undoes = changed.map((segment) => {
    const { synced, syncState, syncErrorCode, syncAttempts, nextRetryAt } = segment;
    segment.synced = result.state === 'done' ? 1 : 0;
    segment.syncState = result.state;
    segment.syncErrorCode = result.errorCode ?? undefined;
    segment.syncAttempts = (syncAttempts ?? 0) + 1;
    segment.nextRetryAt = result.state === 'retrying' ? (result.nextRetryAt ?? undefined) : undefined;
    return () => Object.assign(segment, { synced, syncState, syncErrorCode, syncAttempts, nextRetryAt });
  });
  store.noteChange(changed);
  try {
    await store.write();
  } catch (error) {
    for (const undo of undoes) undo();
    // The write may have stored the day and forgotten its key before failing, so the restored
    // values must be marked for writing again.
    store.noteChange(changed);
    throw error;
  }
}
