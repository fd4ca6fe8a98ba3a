/*
 * Checks one page of a point's manifest and compares its projects with the streams in the local
 * database. The page is first held against the request: the same scope, the expected place and
 * number of items, and the point that the pass began with. Its items can then be taken one by one
 * to see whether the copy reaches the end of the local stream. A malformed page is a failure to
 * verify, whereas a different point means that the copy has changed.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { readActiveEpoch } from '../export/epochs';
import { readStream } from '../export/streams';
import {
  agreeIn,
  importHash,
  importInteger,
  importObject,
  isName,
  isPositive,
  pick,
  type RecoveryScope,
} from '../formats';
import { PROJECTS_PER_PAGE } from '../projects/inventory';
import { SCOPE_MEMBERS } from '../scope';
import { confirm } from './findings';
import { type CoverageProgress, isPointReceipt, type RecoveryPointReceipt } from './progress';

const POINT_MEMBERS = [
  ...SCOPE_MEMBERS,
  'pointId',
  'requestId',
  'revision',
  'projectCount',
  'inventoryHash',
  'capturedAt',
  'verifiedAt',
  'sourceCut',
] as const;

interface CoverageItem {
  projectId: string;
  nativeCovered: boolean;
  /** Where the copy of the project's ledger rows stands. */
  offline: { epoch: string; throughSequence: number; baselineSequence: number; draftId: string | null } | null;
}

interface CoveragePage {
  receipt: RecoveryPointReceipt;
  nativeEpoch: string;
  manifestHash: string;
  nativeBaselineComplete: boolean;
  items: CoverageItem[];
  nextAfterOrdinal: number | null;
}

function isOfflinePosition(value: unknown): boolean {
  return (
    importObject(value) &&
    importHash(value.packId) &&
    isName(value.epoch) &&
    importInteger(value.throughSequence) &&
    isPositive(value.baselineSequence) &&
    value.baselineSequence <= value.throughSequence &&
    (value.draftId === null || isName(value.draftId))
  );
}

function isItem(item: unknown, ordinal: number): boolean {
  return (
    importObject(item) &&
    isName(item.projectId) &&
    item.ordinal === ordinal &&
    typeof item.nativeCovered === 'boolean' &&
    (item.offline === null || isOfflinePosition(item.offline))
  );
}

export function checkedCoveragePage(page: unknown, scope: RecoveryScope, held: CoverageProgress): CoveragePage {
  const { afterOrdinal } = held;
  confirm(importObject(page) && page.format === 'RecoveryLocalCoveragePageV1', 'verification_unavailable');
  const { receipt, items } = page;
  confirm(
    isPointReceipt(receipt, scope) &&
      isName(page.nativeEpoch) &&
      importHash(page.manifestHash) &&
      typeof page.nativeBaselineComplete === 'boolean' &&
      page.afterOrdinal === afterOrdinal &&
      Array.isArray(items) &&
      items.length === Math.min(PROJECTS_PER_PAGE, receipt.projectCount - afterOrdinal),
    'verification_unavailable',
  );
  // The first page of a pass may bring whichever point; later ones must bring the same.
  // `newerDataPending` is not among the compared members, so it may change in mid-pass.
  confirm(!held.receipt || agreeIn(receipt, held.receipt, POINT_MEMBERS), 'copy_changed');
  // Ordinals count from 1 over the whole manifest. Two items after ordinal 4 must carry 5 and 6,
  // and `end` is 6. Once all are read, the page must be empty and still counts as the last.
  const end = afterOrdinal + items.length;
  const isLast = end === receipt.projectCount;
  confirm(
    items.every((item, index) => isItem(item, afterOrdinal + index + 1)) &&
      new Set(items.map((item) => item.projectId)).size === items.length &&
      page.nextAfterOrdinal === (isLast ? null : end) &&
      (!isLast || page.manifestHash === receipt.inventoryHash),
    'verification_unavailable',
  );
  // The receipt is stored with the progress, so it is cut down to its known members here.
  return { ...(page as unknown as CoveragePage), receipt: pick(receipt, [...POINT_MEMBERS, 'newerDataPending']) };
}

/** Whether the copy of a project reaches the end of its local stream. */
export async function coversOffline(
  db: SqliteConnection,
  scope: RecoveryScope,
  { projectId, offline }: CoverageItem,
  databaseEpoch: string,
): Promise<boolean> {
  const project = { ...scope, projectId };
  const stream = await readStream(db, project);
  const barrier = stream?.baseline_complete_sequence;
  // Without a finished baseline the stream does not yet hold all older rows, so reaching its end
  // would prove nothing.
  if (!offline || !stream || !isPositive(barrier) || barrier > stream.next_sequence) return false;
  // A copy in the database's own epoch, without a draft, counts in the stream's own sequence, and
  // the two numbers compare directly.
  if (offline.epoch === databaseEpoch && offline.draftId === null) {
    return offline.throughSequence >= stream.next_sequence;
  }
  const active = await readActiveEpoch(db, project);
  // A copy in the active epoch counts in its own sequence, whose baseline stands for the stream up
  // to the source cut. With baseline 10, source cut 100 and a copy through 14, the stream is
  // covered to 100 + 14 - 10 = 104: enough for a `next_sequence` of 104, not for 105.
  return (
    active?.epoch === offline.epoch &&
    active.draft_id === offline.draftId &&
    active.baseline_sequence === offline.baselineSequence &&
    active.source_cut_sequence + offline.throughSequence - offline.baselineSequence >= stream.next_sequence
  );
}
