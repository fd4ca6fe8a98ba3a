/*
 * Does the work of one step in a coverage pass. The manifest pages show, project by project, that
 * the native side and the local streams are covered; counting the projects on both sides then
 * shows that none exists beyond the manifest. A last look at the manifest's end confirms that the
 * point is still the same before it is recorded as covered. Results are handed on by changing the
 * progress object, while failures leave as errors that carry a reason.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { RECOVERY_DATABASE_EPOCH_KEY } from '@/database/offlineV2/controlRecords/databaseEpoch';
import { readSchemaMeta } from '@/database/offlineV2/schemaMeta';
import { countChanges, listStreamProjects, readBaselineCursor } from '../export/streams';
import { demand, pick, type RecoveryScope } from '../formats';
import {
  cursorAfter,
  isInventoryAnswer,
  isProjectPage,
  type NativeInventory,
  PROJECTS_PER_PAGE,
} from '../projects/inventory';
import { type IsCurrent, SCOPE_MEMBERS } from '../scope';
import { confirm } from './findings';
import { checkedCoveragePage, coversOffline } from './manifestPage';
import { type CoverageProgress, coveredPoint } from './progress';

export const OWNER_CHANGED = 'recovery_coverage_owner_changed';

export interface NativeCoverage {
  readPage(request: unknown): Promise<unknown>;
}

export interface CoverageStep {
  db: SqliteConnection;
  owner: RecoveryScope;
  native: NativeCoverage;
  inventory: NativeInventory;
  isCurrent: IsCurrent;
}

export const readDatabaseEpoch = (db: SqliteConnection) => readSchemaMeta(db, RECOVERY_DATABASE_EPOCH_KEY);

/** Changes the progress as it goes: what a step has found before it fails is kept. */
export async function takeStep(step: CoverageStep, progress: CoverageProgress): Promise<void> {
  // The order lets the last manifest page run straight into the first count within one step. The
  // other way round, counting would wait for the next step, as 'finalize' does now.
  if (progress.phase === 'manifest' || progress.phase === 'finalize') await checkManifestPage(step, progress);
  if (progress.phase === 'counts') await countProjects(step, progress);
}

async function checkManifestPage({ db, owner, native, isCurrent }: CoverageStep, progress: CoverageProgress) {
  const answer = await native.readPage({
    ...pick(owner, SCOPE_MEMBERS),
    pointId: progress.receipt?.pointId ?? null,
    afterOrdinal: progress.afterOrdinal,
    previousHash: progress.manifestHash ?? null,
  });
  const page = checkedCoveragePage(answer, owner, progress);
  const { receipt, items, nativeEpoch, manifestHash } = page;
  demand(isCurrent(), OWNER_CHANGED);
  // Failures are counted per point. This stands before the confirmations, so a new point that
  // fails at once starts at 1, even after 5 failures of the old one.
  if (receipt.pointId !== progress.attemptedPointId) {
    Object.assign(progress, { attemptedPointId: receipt.pointId, failures: 0, firstFailureAt: undefined });
  }
  confirm((progress.nativeEpoch ?? nativeEpoch) === nativeEpoch, 'copy_changed');
  confirm(!receipt.newerDataPending, 'server_data_pending');
  confirm(page.nativeBaselineComplete && items.every((item) => item.nativeCovered), 'sources_pending');
  // One transaction, so that the epoch, the baseline and the streams are read as a single state.
  await runAtomicTransaction(db, 'recovery_local_coverage_read', async () => {
    confirm((await readDatabaseEpoch(db)) === progress.databaseEpoch, 'copy_changed');
    confirm((await readBaselineCursor(db, owner))?.complete === 1, 'sources_pending');
    // Counted once a pass and then left alone: changes that arrive later raise the current count
    // above it and show that the pass is outrun.
    progress.changesSeen ??= await countChanges(db, owner);
    for (const item of items) confirm(await coversOffline(db, owner, item, progress.databaseEpoch), 'sources_pending');
  });

  // Reached only when the whole page is confirmed, so a failed page is asked for again from the
  // same position.
  Object.assign(progress, { receipt, nativeEpoch, manifestHash });
  if (progress.phase === 'finalize') {
    progress.phase = 'complete';
    progress.lastCovered = coveredPoint(receipt, progress.startedAt);
  } else {
    progress.afterOrdinal += items.length;
    if (page.nextAfterOrdinal === null) progress.phase = 'counts';
  }
}

/** Finds the project that the point does not know at all. */
async function countProjects({ db, owner, inventory, isCurrent }: CoverageStep, progress: CoverageProgress) {
  // Works on copies. If the second side fails after the first has been counted, nothing is stored,
  // and the retry does not count the first side twice.
  let { nativeAfter, offlineAfter, nativeCount, offlineCount } = progress;
  if (nativeAfter !== null) {
    const answer = await inventory.exchange({
      ...pick(owner, SCOPE_MEMBERS),
      projectIds: [],
      afterProjectId: nativeAfter,
    });
    demand(isCurrent(), OWNER_CHANGED);
    // The inventory must come from the same native database as the manifest, or the two could not
    // be compared.
    confirm(
      isInventoryAnswer(answer, owner, nativeAfter) && answer.databaseEpoch === progress.nativeEpoch,
      'copy_changed',
    );
    nativeCount += answer.projectIds.length;
    nativeAfter = answer.nextAfterProjectId;
  }
  if (offlineAfter !== null) {
    const projectIds = await listStreamProjects(db, owner, offlineAfter, PROJECTS_PER_PAGE);
    confirm(isProjectPage(projectIds, offlineAfter), 'verification_unavailable');
    offlineCount += projectIds.length;
    offlineAfter = cursorAfter(projectIds);
  }
  // Set for certain: 'counts' is reached through a manifest page that has passed.
  const { projectCount } = progress.receipt!;
  const isCounted = nativeAfter === null && offlineAfter === null;
  // With 7 projects in the point, a running count of 5 is fine while pages remain, and 8 ends the
  // pass at once. When both sides are through, only 7 will do.
  const fits = (count: number) => (isCounted ? count === projectCount : count <= projectCount);
  confirm(fits(nativeCount) && fits(offlineCount), 'inventory_pending');
  Object.assign(progress, { nativeAfter, offlineAfter, nativeCount, offlineCount });
  if (isCounted) progress.phase = 'finalize';
}
