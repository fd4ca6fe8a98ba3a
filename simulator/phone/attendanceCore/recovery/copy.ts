import { randomUUID } from 'node:crypto';
import type { Cell, Collection, Journal } from '../journal';
import type { TrustedTime } from '../trustedTime';
import { type RecoveryPacks, sha256 } from './packs';

interface CopyOwner {
  companyId: string;
  workerId: string;
  installKeyId: string;
}

interface UploadConfiguration extends CopyOwner {
  grantId: string;
  expiresAt: number;
}

interface Point {
  receipt: CopyOwner & {
    pointId: string;
    requestId: string;
    revision: number;
    projectCount: number;
    inventoryHash: string;
    capturedAt: number;
    verifiedAt: number;
    sourceCut: number;
    newerDataPending: boolean;
  };
  items: Record<string, unknown>[];
}

const PAGE_SIZE = 50;
const NO_PROJECTS_YET = sha256('');

function isSameOwner(a: CopyOwner, b: CopyOwner): boolean {
  return a.companyId === b.companyId && a.workerId === b.workerId && a.installKeyId === b.installKeyId;
}

/** The hash after each page covers all pages before it. */
function manifestHash(items: Record<string, unknown>[]): string {
  let hash = NO_PROJECTS_YET;
  for (const item of items) hash = sha256(hash + JSON.stringify(item));
  return hash;
}

/** The recovery copy as a whole: which projects it knows, and up to where it was last verified. */
export class RecoveryCopy {
  private readonly upload: Cell<UploadConfiguration | null>;
  private readonly point: Cell<Point | null>;
  private readonly epoch: Cell<string>;
  private readonly projects: Collection<CopyOwner & { projectId: string }>;

  constructor(
    journal: Journal,
    private readonly time: TrustedTime,
    private readonly packs: RecoveryPacks,
  ) {
    this.upload = journal.cell<UploadConfiguration | null>('recoveryUpload', null);
    this.point = journal.cell<Point | null>('recoveryPoint', null);
    this.epoch = journal.cell('recoveryEpoch', '');
    this.projects = journal.collection('recoveryProjects');
    if (!this.epoch.get()) this.epoch.set(randomUUID());
  }

  configure(configuration: UploadConfiguration): void {
    this.upload.set(configuration);
  }

  clear(): void {
    this.upload.set(null);
  }

  requestSync(owner: CopyOwner): { status: 'scheduled' | 'authorization_required' } {
    const upload = this.authorized();
    if (!upload || !isSameOwner(upload, owner)) return { status: 'authorization_required' };
    this.verify(upload);
    return { status: 'scheduled' };
  }

  status(): Record<string, unknown> {
    const upload = this.authorized();
    const point = this.point.get();
    const owned = upload && point && isSameOwner(point.receipt, upload) ? point.receipt : null;
    return {
      scope: 'server_inventory',
      localCoverage: 'not_assessed',
      status: owned ? 'complete' : upload ? 'capturing' : 'authorization_required',
      projectCount: owned?.projectCount ?? 0,
      lastVerifiedAt: owned?.verifiedAt ?? null,
      newerDataPending: false,
      noProgress: false,
      reason: null,
      owner: upload && { companyId: upload.companyId, workerId: upload.workerId, installKeyId: upload.installKeyId },
      lastComplete: owned && {
        pointId: owned.pointId,
        inventoryHash: owned.inventoryHash,
        verifiedAt: owned.verifiedAt,
      },
    };
  }

  exchangeProjects(request: CopyOwner & { projectIds: string[]; afterProjectId: string }): Record<string, unknown> {
    const { companyId, workerId, installKeyId, afterProjectId } = request;
    const owner = { companyId, workerId, installKeyId };
    for (const projectId of request.projectIds) {
      const key = JSON.stringify([companyId, workerId, installKeyId, projectId]);
      if (!this.projects.get(key)) this.projects.set(key, { ...owner, projectId });
    }
    const projectIds = this.projectsOf(owner)
      .filter((projectId) => projectId > afterProjectId)
      .slice(0, PAGE_SIZE);
    const nextAfterProjectId = projectIds.length === PAGE_SIZE ? projectIds.at(-1) : null;
    return { ...owner, databaseEpoch: this.epoch.get(), afterProjectId, projectIds, nextAfterProjectId };
  }

  coveragePage(request: CopyOwner & { pointId: string | null; afterOrdinal: number }): Record<string, unknown> {
    const point = this.point.get();
    if (!point || !isSameOwner(point.receipt, request)) throw new Error('recovery_coverage_unavailable');
    if (request.pointId && request.pointId !== point.receipt.pointId) throw new Error('recovery_coverage_changed');
    const { afterOrdinal } = request;
    const items = point.items.slice(afterOrdinal, afterOrdinal + PAGE_SIZE);
    const end = afterOrdinal + items.length;
    return {
      format: 'RecoveryLocalCoveragePageV1',
      receipt: point.receipt,
      nativeEpoch: this.epoch.get(),
      manifestHash: manifestHash(point.items.slice(0, end)),
      nativeBaselineComplete: true,
      afterOrdinal,
      items,
      nextAfterOrdinal: end === point.items.length ? null : end,
    };
  }

  private authorized(): UploadConfiguration | null {
    const upload = this.upload.get();
    return upload && upload.expiresAt > this.time.moment().at ? upload : null;
  }

  private projectsOf(owner: CopyOwner): string[] {
    return this.projects
      .all()
      .filter((known) => isSameOwner(known, owner))
      .map(({ projectId }) => projectId)
      .sort((a, b) => (a < b ? -1 : 1));
  }

  /** Takes the present state of all streams as the new point, unless nothing has changed. */
  private verify({ companyId, workerId, installKeyId }: CopyOwner): void {
    const owner = { companyId, workerId, installKeyId };
    const items = this.projectsOf(owner).map((projectId, index) => {
      const stream = this.packs.latest(owner, projectId);
      return {
        ordinal: index + 1,
        projectId,
        nativeCovered: true,
        offline: stream?.baselineSequence
          ? {
              packId: stream.packId,
              epoch: stream.epoch,
              throughSequence: stream.throughSequence,
              baselineSequence: stream.baselineSequence,
              draftId: stream.draftId,
            }
          : null,
      };
    });
    const inventoryHash = manifestHash(items);
    const last = this.point.get()?.receipt;
    if (last && isSameOwner(last, owner) && last.inventoryHash === inventoryHash) return;
    const now = this.time.moment().at;
    const revision = (last?.revision ?? 0) + 1;
    this.point.set({
      receipt: {
        ...owner,
        pointId: sha256(JSON.stringify([owner, revision, inventoryHash])),
        requestId: randomUUID(),
        revision,
        projectCount: items.length,
        inventoryHash,
        capturedAt: now,
        verifiedAt: now,
        sourceCut: 0,
        newerDataPending: false,
      },
      items,
    });
  }
}
