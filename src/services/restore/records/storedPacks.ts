/*
 * Reads projects and packs from the staging tables and checks them before their content is used.
 * Callers take the manifest item from requireProject, the row from findStoredPack, and give both
 * to verifyStoredPack, which answers the parsed metadata and body. Failures found here carry the
 * code that the caller passed in.
 */
import type { SqliteConnection } from '#platform/sqlite';
import { allEqual, findRow } from '@/database/sql';
import {
  type Digest,
  demand,
  isRestoreManifestItem,
  MAX_PACK_BYTES,
  parsedOrNothing,
  type RecoveryPackV1,
  type RecoverySource,
  type RestoreManifestItem,
  type RestorePackMetadata,
  type RestoreScope,
  verifyRestorePack,
} from '@/services/recovery/formats';

const MOST_METADATA_BYTES = 4096;

interface StoredPack {
  pack_id: string;
  ordinal: number;
  source: RecoverySource;
  from_sequence: number;
  metadata_json: string;
  plaintext: string;
}

/** A project of the copy whose packs are all there. */
export async function requireProject(
  db: SqliteConnection,
  { restoreId }: RestoreScope,
  ordinal: number,
  code: string,
): Promise<RestoreManifestItem> {
  // Only a finished project is found. The ordinal inside its JSON must also match the one asked
  // for, so an item stored under the wrong row is refused.
  const key = { restore_id: restoreId, ordinal, finished: 1 };
  const project = await findRow<{ item_json: string }>(db, 'restore_projects_v1', key);
  const item = parsedOrNothing(project?.item_json);
  demand(isRestoreManifestItem(item) && item.ordinal === ordinal, code);
  return item;
}

/** Oversized texts count as missing: they are not even read. */
export function findStoredPack(
  db: SqliteConnection,
  { restoreId }: RestoreScope,
  by: Pick<StoredPack, 'pack_id'> | Pick<StoredPack, 'ordinal' | 'source' | 'from_sequence'>,
): Promise<StoredPack | null> {
  // The conditions and the bound values both come from this object, so their order agrees. The
  // sizes are counted in bytes, not characters, and an empty text is left out too.
  const key = { restore_id: restoreId, ...by };
  return db.first<StoredPack>(
    `SELECT pack_id, ordinal, source, from_sequence, metadata_json, plaintext FROM restore_packs_v1
      WHERE ${allEqual(key)}
        AND octet_length(plaintext) BETWEEN 1 AND ${MAX_PACK_BYTES}
        AND octet_length(metadata_json) BETWEEN 1 AND ${MOST_METADATA_BYTES}`,
    Object.values(key),
  );
}

/** Trusts a pack of the staging file no more than one that has just arrived. */
export async function verifyStoredPack(
  pack: StoredPack,
  scope: RestoreScope,
  item: RestoreManifestItem,
  digest: Digest,
  code: string,
): Promise<{ metadata: RestorePackMetadata; body: RecoveryPackV1 }> {
  const { restoreId, revision, sourcePointId, sourceHash } = scope;
  const metadata = parsedOrNothing(pack.metadata_json);
  demand(metadata !== undefined, code);
  // The stored pack is put back into the form of a download, with the identity taken from scope
  // and item, so verifyRestorePack holds it against this very restore.
  const download = {
    format: 'RecoveryRestorePackV1',
    ...{ restoreId, revision, sourcePointId, sourceHash, metadata },
    projectPointId: item.pointId,
    plaintext: pack.plaintext,
  };
  const { response, body } = await verifyRestorePack(download, scope, item, digest);
  const { packId, source, fromSequence } = response.metadata;
  // The columns by which a pack is found must agree with its verified metadata. The ordinal is not
  // compared here; the index and the reader do that before they call.
  demand(packId === pack.pack_id && source === pack.source && fromSequence === pack.from_sequence, code);
  return { metadata: response.metadata, body };
}
