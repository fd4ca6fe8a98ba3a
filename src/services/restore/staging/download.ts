/*
 * Stores a copy in the staging database, from its list of projects to the last pack. A caller
 * begins, appends the manifest pages in order, and then takes turns between asking for the next
 * pack and appending it until none is named. The job row moves from manifest over packs to
 * downloaded, while each project row remembers which pack must follow. Each write stands in one
 * transaction together with its hash, room and owner checks, so a refusal leaves the earlier
 * state.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { runAtomicTransaction } from '@/database/atomicTransaction';
import { findRow, insertRow, updateRow } from '@/database/sql';
import {
  demand,
  importInteger,
  importScopeJson,
  isRestoreManifestItem,
  pick,
  type RestoreManifestItem,
  type RestoreScope,
  type RestoreTransfer,
  restoreMetadataJson,
  utf8Bytes,
  verifyRestorePack,
} from '@/services/recovery/formats';
import { emptyStaging, isRestoreCommitted } from './abandoned';
import {
  checkedBaseline,
  dependencyHashAfter,
  installPointHash,
  manifestHashAfter,
  PACK_SOURCES,
  projectPointHash,
} from './chains';
import { FIRST_CHARGE, type RestoreJob, type StagingJobs, toProgress } from './jobs';
import { AT_CHAIN_HEAD, cursorAfter, isNextPack, type ProjectRow } from './packCursor';

/**
 * A page that is not the last must hold exactly this many items.
 */
const ITEMS_PER_PAGE = 50;
/**
 * Charged for an item whatever its length: a full page of 50 costs 102,400 bytes.
 */
const ITEM_CHARGE = 2048;
const PACK_CHARGE = 8192;
const PAGE_SIZE = 4096;
/**
 * Pages are reduced to these members before they are hashed and stored. A repeated page is
 * compared as JSON text, so another choice or order here would make items that are stored already
 * look changed.
 */
const ITEM_MEMBERS = [
  'ordinal',
  'projectId',
  'pointId',
  'pointRevision',
  'nativeHead',
  'offlineHead',
  'dependencyHash',
  'verifiedAt',
] as const;

/** Brings the copy into the staging file. What is stored already is taken again, and changes nothing. */
export function createDownload(jobs: StagingJobs, openLedger: () => Promise<SqliteConnection>) {
  const { db, digest, current } = jobs;

  const findProject = ({ restoreId }: RestoreScope, ordinal: number) =>
    findRow<ProjectRow>(db, 'restore_projects_v1', { restore_id: restoreId, ordinal });
  const updateJob = ({ restoreId }: RestoreScope, job: Partial<RestoreJob>) =>
    updateRow(db, 'restore_jobs_v1', { restore_id: restoreId }, job);
  // Reads the job back instead of computing the progress. Inside a transaction this also puts the
  // new row through the soundness check, and an impossible state is rolled back.
  const progressOf = async (scope: RestoreScope) => toProgress(await jobs.require(scope));

  return {
    async begin(scope: RestoreScope) {
      const identity_json = importScopeJson(scope);
      const manifest_hash = await installPointHash(digest, scope);
      // Opening it takes turns of the queue in which the transaction below stands.
      const ledger = await openLedger();
      return runAtomicTransaction(db, 'restore_staging_begin', async () => {
        const job = await jobs.find(scope);
        // Must come before the emptying below, or resuming a restore would throw away its own
        // progress.
        if (job) return toProgress(job);
        if (!(await isRestoreCommitted(ledger))) await emptyStaging(db);
        // Asked after the emptying, so that what a discarded restore had charged no longer counts.
        await jobs.capacity(FIRST_CHARGE);
        current();
        await insertRow(db, 'restore_jobs_v1', {
          restore_id: scope.restoreId,
          identity_json,
          phase: 'manifest',
          manifest_after: 0,
          manifest_hash,
          completed_projects: 0,
          pack_count: 0,
          charged_bytes: FIRST_CHARGE,
        });
        // The owner may have changed during the insert. Failing here still undoes it.
        current();
        return progressOf(scope);
      });
    },

    async appendManifest(
      scope: RestoreScope,
      afterOrdinal: number,
      page: RestoreManifestItem[],
      nextAfterOrdinal: number | null,
    ) {
      demand(isPage(scope, afterOrdinal, page, nextAfterOrdinal), 'recovery_restore_manifest_invalid');
      const items = page.map((item) => pick(item, ITEM_MEMBERS));
      return runAtomicTransaction(db, 'restore_staging_manifest', async () => {
        const job = await jobs.require(scope);
        // A page behind the cursor is accepted only as an exact repeat. With 50 items listed, the
        // page after 0 with 50 items ends at 50 and is compared; one that would reach beyond the
        // cursor is a conflict. Once the phase has moved on, this holds for all pages.
        if (job.manifest_after > afterOrdinal || job.phase !== 'manifest') {
          const isRepeat = afterOrdinal + items.length <= job.manifest_after;
          demand(isRepeat && (await areStored(scope, items)), 'recovery_restore_manifest_conflict');
          return toProgress(job);
        }
        // Only a gap can fail here, such as a page after 100 while 50 items are listed.
        demand(job.manifest_after === afterOrdinal, 'recovery_restore_manifest_cursor');
        const charge = ITEM_CHARGE * items.length;
        await jobs.capacity(charge);
        let hash = job.manifest_hash;
        for (const item of items) {
          // Each hash takes in the one before, so the final value depends on all items and their
          // order, across pages.
          hash = await manifestHashAfter(digest, hash, item);
          // A project starts at the head of its native chain. Its dependency hash starts from the
          // item itself and then takes in one pack after another.
          await insertRow(db, 'restore_projects_v1', {
            restore_id: scope.restoreId,
            ordinal: item.ordinal,
            project_id: item.projectId,
            item_json: JSON.stringify(item),
            ...AT_CHAIN_HEAD,
            source_index: 0,
            next_pack_id: item.nativeHead,
            dependency_hash: await projectPointHash(digest, item),
            finished: 0,
          });
        }
        const isLast = nextAfterOrdinal === null;
        // Only the last page can be compared with the hash of the scope. A mismatch undoes this
        // page, while the pages before it stay listed.
        demand(!isLast || hash === scope.sourceHash, 'recovery_restore_inventory_hash');
        // Without projects no pack would ever arrive to end the download, so the list alone
        // completes it.
        const phaseWhenListed = scope.projectCount === 0 ? 'downloaded' : 'packs';
        await updateJob(scope, {
          phase: isLast ? phaseWhenListed : 'manifest',
          manifest_after: afterOrdinal + items.length,
          manifest_hash: hash,
          charged_bytes: job.charged_bytes + charge,
        });
        current();
        return progressOf(scope);
      });
    },

    async next(scope: RestoreScope) {
      const { phase } = await jobs.require(scope);
      // Null has two meanings: the list is not complete yet, or all packs are there. The phase
      // tells which.
      if (phase !== 'packs') return null;
      // Projects are fetched one after another, the lowest unfinished ordinal first. In this phase
      // one must exist, so a missing row is refused as a damaged state.
      const project = await db.first<ProjectRow>(
        'SELECT * FROM restore_projects_v1 WHERE restore_id = ? AND finished = 0 ORDER BY ordinal LIMIT 1',
        [scope.restoreId],
      );
      current();
      const source = project && PACK_SOURCES[project.source_index];
      demand(source, 'recovery_restore_staging_invalid');
      return { ordinal: project.ordinal, source, packId: project.next_pack_id };
    },

    async appendPack(scope: RestoreScope, ordinal: number, download: unknown, transfer?: RestoreTransfer) {
      await jobs.require(scope);
      const before = await findProject(scope, ordinal);
      demand(before, 'recovery_restore_staging_invalid');
      const item = JSON.parse(before.item_json) as RestoreManifestItem;
      const { response, bytes } = await verifyRestorePack(download, scope, item, digest, transfer);
      current();
      const { metadata, plaintext } = response;
      const metadata_json = restoreMetadataJson(metadata);

      return runAtomicTransaction(db, 'restore_staging_pack', async () => {
        const job = await jobs.require(scope);
        const stored = await db.first<{ ordinal: number; metadata_json: string; plaintext: string }>(
          'SELECT ordinal, metadata_json, plaintext FROM restore_packs_v1 WHERE restore_id = ? AND pack_id = ?',
          [scope.restoreId, metadata.packId],
        );
        // Has to precede the cursor check, because the cursor has already moved past a stored
        // pack.
        if (stored) {
          const isSame =
            stored.ordinal === ordinal && stored.metadata_json === metadata_json && stored.plaintext === plaintext;
          demand(isSame, 'recovery_restore_pack_conflict');
          return toProgress(job);
        }
        const project = await findProject(scope, ordinal);
        // The pack was verified before the transaction began. Comparing the item again ensures
        // that it is appended to the very project it was verified against.
        const isExpected = job.phase === 'packs' && project?.item_json === before.item_json;
        demand(isExpected && isNextPack(project, metadata), 'recovery_restore_pack_cursor');
        const baseline = checkedBaseline(project.baseline_sequence, metadata, 'recovery_restore_baseline');
        const dependency_hash = await dependencyHashAfter(digest, project.dependency_hash, metadata, scope);
        // The end of the native chain only leads on to the offline one. A project is finished when
        // that second chain has reached its oldest pack.
        const isFinished = metadata.previousPackId === null && metadata.source === 'offline_v2';
        // By now the hash has taken in the packs of both chains, so one that is missing or
        // exchanged shows here.
        demand(!isFinished || dependency_hash === item.dependencyHash, 'recovery_restore_dependency_hash');

        // Rounded up to whole pages, plus a fixed part. With 5,000 bytes and 600 of metadata,
        // 5,600 becomes 8,192, and the charge is 16,384.
        const charge = Math.ceil((bytes + utf8Bytes(metadata_json)) / PAGE_SIZE) * PAGE_SIZE + PACK_CHARGE;
        await jobs.capacity(charge);
        current();
        await insertRow(db, 'restore_packs_v1', {
          restore_id: scope.restoreId,
          pack_id: metadata.packId,
          ordinal,
          source: metadata.source,
          from_sequence: metadata.fromSequence,
          metadata_json,
          plaintext,
        });
        const cursor = cursorAfter(project, item, metadata, baseline);
        const key = { restore_id: scope.restoreId, ordinal };
        await updateRow(db, 'restore_projects_v1', key, { ...cursor, dependency_hash, finished: Number(isFinished) });
        const completed_projects = job.completed_projects + Number(isFinished);
        // The pack that finishes the last project also ends the download, in the same transaction.
        await updateJob(scope, {
          phase: completed_projects === scope.projectCount ? 'downloaded' : 'packs',
          completed_projects,
          pack_count: job.pack_count + 1,
          charged_bytes: job.charged_bytes + charge,
        });
        current();
        return progressOf(scope);
      });
    },

    // Null for a restore that was never begun, where the other methods fail.
    async read(scope: RestoreScope) {
      const job = await jobs.find(scope);
      return job && toProgress(job);
    },
  };

  // A missing row counts as different. An empty page has nothing to differ in and is taken as
  // stored.
  async function areStored(scope: RestoreScope, items: RestoreManifestItem[]): Promise<boolean> {
    for (const item of items) {
      if ((await findProject(scope, item.ordinal))?.item_json !== JSON.stringify(item)) return false;
    }
    return true;
  }
}

/**
 * Ordinals must run on without a gap from the one after the cursor. Of 120 projects the pages are
 * 50 with next 50, 50 with next 100, and 20 with next null. Of 100 projects the second page must
 * already say null, since a next ordinal has to leave something to fetch.
 */
function isPage(scope: RestoreScope, after: number, items: RestoreManifestItem[], next: number | null): boolean {
  if (!importInteger(after) || !Array.isArray(items) || items.length > ITEMS_PER_PAGE) return false;
  const end = after + items.length;
  const isOrdered = items.every((item, index) => isRestoreManifestItem(item) && item.ordinal === after + index + 1);
  if (!isOrdered || end > scope.projectCount) return false;
  return next === null
    ? end === scope.projectCount
    : next === end && items.length === ITEMS_PER_PAGE && next < scope.projectCount;
}
