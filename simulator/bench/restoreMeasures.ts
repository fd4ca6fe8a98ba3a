/*
 * Times a whole restore, per visit, for a copy of 300 visits against one of 30. copyOf plays the
 * backend's part: it fills a ledger, exports it as packs chained by their hashes, and derives the
 * scope and the manifest item that describe them. restore feeds these to the staging, stage by
 * stage and in a new database file each time, until the candidate ledger has been validated. The
 * hashes come from the staging's own chain functions, so a change to those reaches both sides.
 */
import { createHash } from 'node:crypto';
import { sqlite } from '#platform/sqlite';
import { OfflineV2Store } from '@/database/offlineV2';
import { openFreshLedger } from '@/database/offlineV2/testing/freshLedger';
import type { AttendanceReceiptOperation } from '@/services/offlineSync/receiptWire';
import { captureRecoveryBaselinePage } from '@/services/recovery/export/baseline';
import { readRecoveryExportPackPage } from '@/services/recovery/export/packPage';
import {
  barrierRecord,
  buildPack,
  type RecoveryExportPage,
  type RecoverySource,
  type RestoreManifestItem,
  type RestorePackMetadata,
  type RestoreScope,
  utf8Bytes,
} from '@/services/recovery/formats';
import { createRestoreStaging } from '@/services/restore/staging';
import {
  dependencyHashAfter,
  installPointHash,
  manifestHashAfter,
  projectPointHash,
} from '@/services/restore/staging/chains';
import { initializeRestoreStaging } from '@/services/restore/staging/schema';
import { compare, type Measure } from './compare';
import { OWNER } from './ledger';
import { recordVisit } from './ledgerMeasures';

const ROUNDS = 2;
const digest = async (text: string) => createHash('sha256').update(text).digest('hex');
const NO_HASH = '0'.repeat(64);

interface Pack {
  metadata: RestorePackMetadata;
  plaintext: string;
}

/** What the backend would serve of a ledger with so many visits, and what it would answer about them. */
async function copyOf(visits: number) {
  const ledger = await openFreshLedger();
  const store = new OfflineV2Store({ getDb: async () => ledger });
  // Oldest first: with 300 visits the check-ins lie 600, 598 and so on down to 2 hours back, each
  // visit an hour long with a free hour after it.
  for (let visit = visits; visit > 0; visit -= 1) await recordVisit(store, 2 * visit);
  const owner = { companyId: OWNER.companyId, workerId: OWNER.workerId, installKeyId: 'old' };
  // Each call captures one page, and the export is read only once the baseline is complete.
  while (!(await captureRecoveryBaselinePage(ledger, owner)).complete);

  const packs = new Map<string, Pack>();
  const heads: Record<string, string> = {};
  // Appends a pack to the chain of its source, whose first pack has null as its previous one. The
  // id is the digest of the text and the text is built with the previous id, so packs have to be
  // sealed in the order of their sequences.
  async function seal(source: RecoverySource, page: RecoveryExportPage): Promise<void> {
    const stream = { ...owner, projectId: OWNER.projectId, source, epoch: 'epoch' };
    const { fromSequence, toSequence, baselineCompleteSequence } = page;
    const previousPackId = heads[source] ?? null;
    const plaintext = JSON.stringify(buildPack(stream, page, previousPackId));
    const packId = await digest(plaintext);
    const metadata = {
      ...{ projectId: stream.projectId, source, epoch: stream.epoch, packId, objectSha256: NO_HASH },
      ...{ byteLength: utf8Bytes(plaintext), keyVersion: 'key', fromSequence, toSequence },
      ...{ previousPackId, baselineCompleteSequence },
    };
    packs.set(packId, { metadata, plaintext });
    heads[source] = packId;
  }
  const records = [barrierRecord({ ...owner, projectId: OWNER.projectId }, 1)];
  await seal('native', { fromSequence: 1, toSequence: 1, baselineCompleteSequence: 1, records });
  // Each page is asked for by the last sequence of the one before it, and the loop ends when there
  // is no further page.
  for (let page = await readRecoveryExportPackPage(ledger, OWNER, 0); page; ) {
    await seal('offline_v2', page);
    page = await readRecoveryExportPackPage(ledger, OWNER, page.toSequence);
  }
  await ledger.close();

  const item: RestoreManifestItem = {
    ...{ ordinal: 1, projectId: OWNER.projectId, pointId: NO_HASH, pointRevision: 1 },
    ...{ nativeHead: heads.native!, offlineHead: heads.offline_v2!, dependencyHash: '', verifiedAt: 1 },
  };
  const scope: RestoreScope = {
    ...{ companyId: owner.companyId, workerId: owner.workerId, installId: 'new', installKeyId: 'new' },
    ...{ restoreId: 'restore', requestId: 'request', revision: 1 },
    ...{ sourcePointId: NO_HASH, sourceRevision: 1, sourceHash: '', sourceInstallKeyId: 'old', sourceCut: 1 },
    ...{ projectCount: 1, keys: [{ keyVersion: 'key', fingerprint: NO_HASH }] },
  };
  // The order counts: the item's hash starts from its project point and then takes in the packs,
  // those of the native head before those of the offline one. sourceHash comes last because it is
  // made from the finished item.
  item.dependencyHash = await projectPointHash(digest, item);
  for (const head of [item.nativeHead, item.offlineHead]) {
    // Walks from the newest pack back to the first, which has no previous one, so the lookup finds
    // nothing and the walk ends.
    for (let pack = packs.get(head); pack; pack = packs.get(pack.metadata.previousPackId ?? '')) {
      item.dependencyHash = await dependencyHashAfter(digest, item.dependencyHash, pack.metadata, scope);
    }
  }
  scope.sourceHash = await manifestHashAfter(digest, await installPointHash(digest, scope), item);
  return { scope, item, packs };
}

/**
 * Answers as a backend that applies every operation, and repeats the fields that identify each.
 * Operations with the same mobileSegmentId get the same serverEntryId.
 */
const accepted = async (operations: AttendanceReceiptOperation[]) => ({
  results: operations.map(({ operationId, idempotencyKey, eventType, payloadHash, mobileSegmentId }) => ({
    ...{ operationId, idempotencyKey, eventType, payloadHash },
    ...{ status: 'applied', receiptId: `of_${operationId}`, serverEntryId: `of_${mobileSegmentId}`, acceptedAt: 1 },
  })),
});

/** From the first page to the ledger that is ready to become this phone's. */
async function restore({ scope, item, packs }: Awaited<ReturnType<typeof copyOf>>, file: string): Promise<void> {
  const db = await sqlite.open(file);
  // The key comes before the first tables are made, since an encrypted database has to have it
  // before anything is read or written.
  await db.applyKey('5a'.repeat(32));
  await initializeRestoreStaging(db);
  // SQLite then no longer waits for the disk, so the times show the work of the restore more than
  // the speed of the drive. The setting holds for this connection alone.
  await db.exec('PRAGMA synchronous = OFF');
  const now = Date.now;
  const staging = createRestoreStaging(db, {
    digest,
    isCurrent: () => true,
    // A tebibyte, so that a lack of space is not what stops the restore.
    availableBytes: () => 2 ** 40,
    openLedger: openFreshLedger,
  });
  // Repeats a stage until it reports one of the four closing phases, as one call may do only a
  // part of it. A review count other than zero ends the bench, because a copy made here should
  // leave nothing to look at.
  const finish = async (step: () => Promise<{ phase: string; review?: number }>) => {
    let progress = await step();
    while (!['indexed', 'checked', 'copied', 'materialized'].includes(progress.phase)) progress = await step();
    if (progress.review) throw new Error('The copy was not sound');
  };

  await staging.begin(scope);
  await staging.appendManifest(scope, 0, [item], null);
  // The staging names the pack it wants next and the copy looks it up by its id, until nothing
  // more is wanted.
  for (let wanted = await staging.next(scope); wanted; wanted = await staging.next(scope)) {
    const { restoreId, revision, sourcePointId, sourceHash } = scope;
    const envelope = { format: 'RecoveryRestorePackV1', restoreId, revision, sourcePointId, sourceHash };
    const download = { ...envelope, projectPointId: item.pointId, ...packs.get(wanted.packId) };
    await staging.appendPack(scope, wanted.ordinal, download);
  }
  await finish(() => staging.indexNext(scope));
  await finish(() => staging.reconcileNext(scope, accepted, now));
  await finish(() => staging.validateNext(scope));
  await finish(() => staging.importLedgerNext(scope, now));
  await finish(() => staging.identifyNativeNext(scope, async () => ({}), now));
  // The hash made here goes into transfer, which the last three stages take, so none of them can
  // come earlier. transferredAt is read once, so all three are given the same time.
  const { candidateHash } = await staging.prepareTransfer(scope);
  const transfer = {
    ...{ operationId: 'transfer-of-bench', expectedRevision: 1, expectedGeneration: 0, generation: 1 },
    ...{ candidateHash, transferredAt: now() },
  };
  await finish(() => staging.materializeNativeNext(scope, async () => ({}), now, transfer));
  await finish(() => staging.reconcileCandidateNext(scope, accepted, now, transfer));
  await finish(() => staging.validateCandidateNext(scope, transfer, now));
  await db.close();
}

export async function measureRestore(): Promise<Measure[]> {
  const [large, small] = [await copyOf(300), await copyOf(30)];
  let files = 0;
  const side = (copy: typeof large) => ({
    run() {
      // A new name for each run, or a restore would meet the database that an earlier one has
      // left.
      files += 1;
      return restore(copy, `restored_${files}.db`);
    },
  });
  // The sides differ in size, so their times are divided by 300 and by 30: 600 ms and 60 ms would
  // both be 2 ms a visit.
  const times = await compare(side(large), side(small), ROUNDS);
  return [
    {
      name: 'Restoring a visit out of 300',
      referenceName: 'out of 30',
      measured: times.measured / 300,
      reference: times.reference / 30,
      unit: 'ms',
      goal: 2,
    },
  ];
}
