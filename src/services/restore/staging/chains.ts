import {
  type Digest,
  demand,
  type RestoreManifestItem,
  type RestorePackMetadata,
  type RestoreScope,
} from '@/services/recovery/formats';

/** The two chains of a project, in the order in which they are walked, each from its newest pack. */
export const PACK_SOURCES = ['native', 'offline_v2'] as const;

const hashOf = (digest: Digest, parts: unknown[]) => digest(JSON.stringify(parts));

/** Where the chain over a copy's projects begins. It ends in the copy's `sourceHash`. */
export const installPointHash = (digest: Digest, { sourcePointId }: RestoreScope) =>
  hashOf(digest, ['RecoveryInstallPointV1', sourcePointId]);

export function manifestHashAfter(digest: Digest, before: string, item: RestoreManifestItem): Promise<string> {
  const { ordinal, projectId, pointId, pointRevision, nativeHead, offlineHead, dependencyHash, verifiedAt } = item;
  const point = [ordinal, projectId, pointId, pointRevision];
  return hashOf(digest, [before, ...point, nativeHead, offlineHead, dependencyHash, verifiedAt]);
}

/** Where the chain over a project's packs begins, newest first. It ends in the project's `dependencyHash`. */
export const projectPointHash = (digest: Digest, { pointId }: RestoreManifestItem) =>
  hashOf(digest, ['RecoveryPointV1', pointId]);

export function dependencyHashAfter(
  digest: Digest,
  before: string,
  metadata: RestorePackMetadata,
  { keys }: RestoreScope,
): Promise<string> {
  const { source, packId, objectSha256, keyVersion, fromSequence, toSequence, previousPackId } = metadata;
  const fingerprint = keys.find((key) => key.keyVersion === keyVersion)?.fingerprint;
  const pack = [source, packId, objectSha256, keyVersion, fingerprint];
  return hashOf(digest, [before, ...pack, fromSequence, toSequence, previousPackId, metadata.baselineCompleteSequence]);
}

/**
 * The sequence up to which a chain holds the rows that are older than it. Its newest pack names it, and so does every
 * older one that still reaches it.
 */
export function checkedBaseline(known: number, metadata: RestorePackMetadata, code: string): number {
  const { baselineCompleteSequence: named, toSequence } = metadata;
  const baseline = known || named;
  demand(baseline, code);
  demand(named === (toSequence >= baseline ? baseline : null), code);
  return baseline;
}
