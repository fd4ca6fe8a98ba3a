/*
 * Records restorable states of an installation as numbered points, each listing the heads of its
 * sites. verifyPoint builds one item per site through projectPoint, which follows both pack
 * chains, and then hashes the items in order into one inventory hash. Items of unchanged sites are
 * carried over from the last point.
 */
import type { RestoreManifestItem } from '@/services/recovery/formats';
import type { Document, Reader, Writer } from '../../store';
import { fingerprintOf } from '../fingerprint';
import { type Install, refuseUnless, wrappingKey } from './grants';
import { chainOf } from './packs';

export type Point = Document<'recoveryPoints'>;
export type Heads = Pick<RestoreManifestItem, 'projectId' | 'nativeHead' | 'offlineHead'>;

/** Oldest first. */
export function pointsOf(db: Reader, installId: string): Point[] {
  return db.all('recoveryPoints', (point) => point.installId === installId);
}

/** Fixes these heads as a state of the copy that can be restored. A repeat answers the same point. */
export function verifyPoint(db: Writer, install: Install, requestId: string, projects: Heads[], now: number): Point {
  const { companyId, workerId, _id: installId } = install;
  // The id is derived from the request itself, so the same installation, request id and heads lead
  // to the same point, and the repeat returns before anything is checked or counted again.
  const pointId = fingerprintOf([installId, requestId, projects]);
  const known = db.get('recoveryPoints', pointId);
  if (known) return known;
  refuseUnless(new Set(projects.map(({ projectId }) => projectId)).size === projects.length, 'recovery_point_projects');

  const last = pointsOf(db, installId).at(-1);
  const items = projects.map((heads, index) => {
    // Only the last point is consulted, so a site missing from it starts again at revision 1.
    const before = last?.items.find(({ projectId }) => projectId === heads.projectId);
    return { ...projectPoint(db, install, heads, before, now), ordinal: index + 1 };
  });
  // Each step hashes the result of the one before, so the order of the sites counts as well as
  // their content.
  let inventoryHash = fingerprintOf(['RecoveryInstallPointV1', pointId]);
  for (const item of items) {
    const { ordinal, projectId, pointRevision, nativeHead, offlineHead, dependencyHash, verifiedAt } = item;
    const heads = [nativeHead, offlineHead, dependencyHash, verifiedAt];
    inventoryHash = fingerprintOf([inventoryHash, ordinal, projectId, item.pointId, pointRevision, ...heads]);
  }
  const revision = (last?.revision ?? 0) + 1;
  const sourceCut = db.all('recoveryPacks', (pack) => pack.installId === installId).length;
  const point = { requestId, revision, inventoryHash, capturedAt: now, verifiedAt: now, sourceCut, items };
  return db.insert('recoveryPoints', { companyId, workerId, installId, ...point }, pointId);
}

function projectPoint(
  db: Writer,
  install: Install,
  { projectId, nativeHead, offlineHead }: Heads,
  before: RestoreManifestItem | undefined,
  now: number,
): Omit<RestoreManifestItem, 'ordinal'> {
  // With both heads unchanged, the item keeps its revision and its old verifiedAt. If revision 3
  // had another offline head, the new item gets revision 4. The caller sets the ordinal anew in
  // either case.
  if (before?.nativeHead === nativeHead && before.offlineHead === offlineHead) return before;
  const pointId = fingerprintOf([install._id, projectId, nativeHead, offlineHead]);
  const { fingerprint } = wrappingKey(db);
  let dependencyHash = fingerprintOf(['RecoveryPointV1', pointId]);
  // Native is hashed before offline_v2, and each chain from its newest pack back; another order
  // would give another hash for the same packs.
  for (const [source, headId] of Object.entries({ native: nativeHead, offline_v2: offlineHead })) {
    const head = db.get('recoveryPacks', headId);
    refuseUnless(head?.installId === install._id, 'recovery_point_pack_missing');
    refuseUnless(head.metadata.projectId === projectId && head.metadata.source === source, 'recovery_point_scope');
    // A head whose baselineCompleteSequence is null or 0 is refused, so no point is stored on it.
    refuseUnless(head.metadata.baselineCompleteSequence, 'recovery_point_baseline_missing');
    for (const { packId, objectSha256, keyVersion, ...pack } of chainOf(db, headId)) {
      const range = [pack.fromSequence, pack.toSequence, pack.previousPackId, pack.baselineCompleteSequence];
      dependencyHash = fingerprintOf([dependencyHash, source, packId, objectSha256, keyVersion, fingerprint, ...range]);
    }
  }
  const pointRevision = (before?.pointRevision ?? 0) + 1;
  return { projectId, pointId, pointRevision, nativeHead, offlineHead, dependencyHash, verifiedAt: now };
}

export function asCandidate({ _id, revision, inventoryHash, items, capturedAt, verifiedAt }: Point) {
  return { pointId: _id, revision, inventoryHash, projectCount: items.length, capturedAt, verifiedAt };
}
