/*
 * Tells how complete a worker's recovery copy is and whether the last verified point still
 * describes it. The heads of both chains of each project are gathered from the packs and drafts,
 * and are kept beside the backend's answer once its hash has been checked. Later the present heads
 * are compared with the kept ones, which also decide whether an old numbering may be pruned and
 * what a coverage page lists. Projects count if they were told to the copy or have rows in the
 * outbox.
 */
import type { RecoveryScope, RecoveryStream, RestoreManifestItem } from '@/services/recovery/formats';
import type { Collection, Journal } from '../journal';
import type { RecoveryDrafts } from './drafts';
import type { OwnRows } from './ownRows';
import { type Chain, isSameScope, keyOf, ownerOf, type RecoveryPacks, sha256 } from './packs';

/**
 * Both the project exchange and the coverage pages use this size. In the latter it also fixes at
 * which items the running manifest hash is read.
 */
const PAGE_SIZE = 50;
const PRUNE_ORDER_LASTS_MS = 20_000;

export interface ProjectHeads {
  projectId: string;
  nativeHead: string;
  offline: Chain;
}

/** As the backend answers it. */
export interface VerifiedPoint {
  receipt: { pointId: string; inventoryHash: string; projectCount: number; verifiedAt: number };
  items: RestoreManifestItem[];
}

/**
 * Coverage pages cut heads and items at the same ordinals, so both must list the projects in the
 * same order.
 */
type KeptPoint = VerifiedPoint & { heads: ProjectHeads[] };

/** The hash after each page covers all pages before it. */
function manifestHash(pointId: string, items: RestoreManifestItem[]): string {
  let hash = sha256(JSON.stringify(['RecoveryInstallPointV1', pointId]));
  // Each step hashes the previous result together with one item. For items A and B the results are
  // h0 from the point id, h1 from h0 and A, and h2 from h1 and B. The order of items and of fields
  // is therefore part of the hash.
  for (const item of items) {
    const point = [item.ordinal, item.projectId, item.pointId, item.pointRevision];
    hash = sha256(
      JSON.stringify([hash, ...point, item.nativeHead, item.offlineHead, item.dependencyHash, item.verifiedAt]),
    );
  }
  return hash;
}

/** A worker's recovery copy as a whole: which projects it has, and the last point that the backend verified. */
export class RecoveryCopy {
  private readonly points: Collection<KeptPoint>;
  private readonly projects: Collection<RecoveryScope & { projectId: string }>;

  constructor(
    journal: Journal,
    private readonly packs: RecoveryPacks,
    private readonly drafts: RecoveryDrafts,
    private readonly ownRows: OwnRows,
  ) {
    this.points = journal.collection('recoveryPoints');
    this.projects = journal.collection('recoveryProjects');
  }

  addProject(owner: RecoveryScope, projectId: string): void {
    const key = keyOf(owner, projectId);
    if (!this.projects.get(key)) this.projects.set(key, { ...ownerOf(owner), projectId });
  }

  projectsOf(owner: RecoveryScope): string[] {
    const told = this.projects.all().filter((known) => isSameScope(known, owner));
    // The outbox gives one id per row, so repeats are dropped. The sorting matters twice: heads
    // are compared as text, and the exchange pages with a greater-than test on the ids.
    return [...new Set([...told.map(({ projectId }) => projectId), ...this.ownRows.projectsOf(owner)])].sort();
  }

  /** Null while a project lacks a chain or its barrier: half a copy must not be offered for a restore. */
  headsOf(owner: RecoveryScope): ProjectHeads[] | null {
    // A worker without projects gets an empty list, not null, so his status is not 'partial'.
    const heads: ProjectHeads[] = [];
    for (const projectId of this.projectsOf(owner)) {
      const native = this.packs.chain(this.ownRows.streamOf(owner, projectId));
      const offline = this.drafts.presentChain(owner, projectId);
      if (!native || !offline?.baselineSequence) return null;
      heads.push({ projectId, nativeHead: native.packId, offline });
    }
    return heads;
  }

  isVerifiedAsItStands(owner: RecoveryScope): boolean {
    // Any new head in either chain makes the texts differ. Without a kept point the left side is
    // undefined, which equals neither a list nor the text of null.
    return JSON.stringify(this.points.get(keyOf(owner))?.heads) === JSON.stringify(this.headsOf(owner));
  }

  keepPoint(owner: RecoveryScope, point: VerifiedPoint, heads: ProjectHeads[]): void {
    const { pointId, inventoryHash } = point.receipt;
    // A mismatch throws before the write, so the earlier point stays in place.
    if (manifestHash(pointId, point.items) !== inventoryHash) throw new Error('recovery_point_invalid');
    this.points.set(keyOf(owner), { ...point, heads });
  }

  status(owner: RecoveryScope) {
    const receipt = this.points.get(keyOf(owner))?.receipt;
    const projects = this.projectsOf(owner);
    // A missing chain or barrier outweighs this value: the status is then 'partial' even if a
    // receipt exists, while lastComplete still shows that receipt.
    const whenWhole = receipt ? 'complete' : projects.length > 0 ? 'capturing' : 'not_started';
    const hasUncopied = projects.some((projectId) => this.ownRows.hasUncopied(owner, projectId));
    return {
      status: this.headsOf(owner) ? whenWhole : 'partial',
      projectCount: receipt?.projectCount ?? 0,
      lastVerifiedAt: receipt?.verifiedAt ?? null,
      newerDataPending: projects.length > 0 && (hasUncopied || !this.isVerifiedAsItStands(owner)),
      owner: ownerOf(owner),
      lastComplete: receipt
        ? { pointId: receipt.pointId, inventoryHash: receipt.inventoryHash, verifiedAt: receipt.verifiedAt }
        : null,
    };
  }

  /** The old numbering may go once a verified point stands on the new one. */
  pruneOrder(stream: RecoveryStream, now: number) {
    const { draftId, replaces, promise } = this.drafts.draftOf(stream) ?? {};
    // Looks for the draft's own epoch in the kept heads. While the point still names the old
    // chain, no order is given.
    const isVerified = this.points.get(keyOf(stream))?.heads.some(({ offline }) => offline.epoch === stream.epoch);
    if (!replaces || !promise || !isVerified) return undefined;
    return {
      version: 1,
      ...stream,
      draftId,
      oldEpoch: replaces.epoch,
      throughSequence: replaces.throughSequence,
      baselineSequence: promise.baselineSequence,
      baselinePackId: promise.packId,
      expiresAt: now + PRUNE_ORDER_LASTS_MS,
    };
  }

  exchangeProjects(request: RecoveryScope & { projectIds: string[]; afterProjectId: string }) {
    const { afterProjectId } = request;
    for (const projectId of request.projectIds) this.addProject(request, projectId);
    // The start id is exclusive. A full page always names a next start: with exactly 50 projects
    // the first page gives the 50th id, and the second is empty and ends with null.
    const projectIds = this.projectsOf(request)
      .filter((projectId) => projectId > afterProjectId)
      .slice(0, PAGE_SIZE);
    const nextAfterProjectId = projectIds.length === PAGE_SIZE ? projectIds.at(-1) : null;
    return { ...ownerOf(request), databaseEpoch: this.ownRows.epoch, afterProjectId, projectIds, nextAfterProjectId };
  }

  coveragePage(request: RecoveryScope & { pointId: string | null; afterOrdinal: number }) {
    const point = this.points.get(keyOf(request));
    if (!point) throw new Error('recovery_coverage_unavailable');
    const { pointId } = point.receipt;
    // Null accepts the kept point. A different id throws, so that a reader cannot join pages of
    // two points.
    if ((request.pointId ?? pointId) !== pointId) throw new Error('recovery_coverage_changed');
    const { afterOrdinal } = request;
    const items = point.heads.slice(afterOrdinal, afterOrdinal + PAGE_SIZE).map(({ projectId, offline }, index) => {
      const { packId, epoch, throughSequence, baselineSequence } = offline;
      const draftId = this.drafts.draftOf(offline)?.draftId ?? null;
      return {
        ordinal: afterOrdinal + index + 1,
        projectId,
        nativeCovered: !this.ownRows.hasUncopied(request, projectId),
        offline: { packId, epoch, throughSequence, baselineSequence, draftId },
      };
    });
    // Ordinals count from 1, while afterOrdinal is how many were already read. With 70 items and
    // afterOrdinal 50, the page holds 51 to 70, end is 70, the hash covers all 70 items and no
    // further page is named.
    const end = afterOrdinal + items.length;
    return {
      format: 'RecoveryLocalCoveragePageV1',
      receipt: { ...ownerOf(request), ...point.receipt, newerDataPending: !this.isVerifiedAsItStands(request) },
      nativeEpoch: this.ownRows.epoch,
      manifestHash: manifestHash(pointId, point.items.slice(0, end)),
      nativeBaselineComplete: true,
      afterOrdinal,
      items,
      nextAfterOrdinal: end === point.items.length ? null : end,
    };
  }
}
