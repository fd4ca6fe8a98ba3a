/*
 * Proves that a downloaded pack is the one that a restore asked for. The checks go from the
 * outside in: the answer must name the restore and the project's point, the metadata must have the
 * right form, and the text must hash to the pack id. Only then is the text parsed and validated as
 * a pack. At the end the body is compared with the scope and the metadata, so that the two
 * descriptions of the range and the stream cannot differ.
 */
import { isDatabaseEpoch } from '@/database/offlineV2/controlRecords/databaseEpoch';
import { demand, importHash, importObject, utf8Bytes } from '@/utils/importValues';
import { MAX_PACK_BYTES, MAX_PACK_RECORDS, type RecoveryPackV1, type RecoverySource } from './pack';
import { validateRecoveryPack } from './packValidation';
import type { RestoreManifestItem } from './restoreManifest';
import { type Digest, type RestoreScope, restoreTransferBoundaryJson } from './restoreScope';
import type { RestoreTransfer } from './restoreShapes';
import { agreeIn, hasExactly, isPositive, parsedOrNothing, pick } from './values';

const INVALID = 'recovery_restore_pack_invalid';
/**
 * Bounds byteLength in the metadata, apart from the smaller limit on the plaintext.
 */
const MAX_SEALED_BYTES = 1_048_576;
const RANGE_MEMBERS = ['fromSequence', 'toSequence', 'previousPackId', 'baselineCompleteSequence'] as const;
const STREAM_MEMBERS = ['projectId', 'source', 'epoch'] as const;
/**
 * Serves both as the exact set of members that metadata must have and as the selection that
 * restoreMetadataJson writes, so a change here alters both.
 */
const METADATA_MEMBERS = [
  ...STREAM_MEMBERS,
  'packId',
  'objectSha256',
  'byteLength',
  'keyVersion',
  ...RANGE_MEMBERS,
] as const;

export interface RestorePackMetadata {
  projectId: string;
  source: RecoverySource;
  epoch: string;
  packId: string;
  objectSha256: string;
  byteLength: number;
  keyVersion: string;
  fromSequence: number;
  toSequence: number;
  previousPackId: string | null;
  baselineCompleteSequence: number | null;
}

export interface RestorePackDownload {
  format: 'RecoveryRestorePackV1';
  restoreId: string;
  revision: number;
  sourcePointId: string;
  sourceHash: string;
  projectPointId: string;
  metadata: RestorePackMetadata;
  plaintext: string;
}

export function restoreMetadataJson(metadata: RestorePackMetadata): string {
  return JSON.stringify(pick(metadata, METADATA_MEMBERS));
}

/**
 * The scope gives the key versions that are allowed. A range may hold at most MAX_PACK_RECORDS, so
 * from 1 it can reach 200 but not 201. A baseline may lie before or inside the range, but not
 * after its end.
 */
function isMetadata(value: unknown, scope: RestoreScope, projectId: string): value is RestorePackMetadata {
  if (!importObject(value) || !hasExactly(value, METADATA_MEMBERS)) return false;
  const { fromSequence, toSequence, byteLength, baselineCompleteSequence: baseline } = value;
  return (
    value.projectId === projectId &&
    (value.source === 'native' || value.source === 'offline_v2') &&
    isDatabaseEpoch(value.epoch) &&
    importHash(value.packId) &&
    importHash(value.objectSha256) &&
    isPositive(byteLength) &&
    byteLength <= MAX_SEALED_BYTES &&
    scope.keys.some(({ keyVersion }) => keyVersion === value.keyVersion) &&
    isPositive(fromSequence) &&
    isPositive(toSequence) &&
    toSequence >= fromSequence &&
    toSequence < fromSequence + MAX_PACK_RECORDS &&
    (value.previousPackId === null || importHash(value.previousPackId)) &&
    (baseline === null || (isPositive(baseline) && baseline <= toSequence))
  );
}

/** Checks a downloaded pack's envelope, its id and its body against the restore that asked for it. */
export async function verifyRestorePack(
  download: unknown,
  scope: RestoreScope,
  item: Pick<RestoreManifestItem, 'projectId' | 'pointId'>,
  digest: Digest,
  transfer?: RestoreTransfer | null,
): Promise<{ response: RestorePackDownload; body: RecoveryPackV1; bytes: number }> {
  // Run for its check of the transfer, before the transfer is used below to work out the revision.
  restoreTransferBoundaryJson(scope.revision, transfer);
  demand(importObject(download) && download.format === 'RecoveryRestorePackV1', INVALID);
  const { metadata, plaintext } = download;
  demand(agreeIn(download, scope, ['restoreId', 'sourcePointId', 'sourceHash']), INVALID);
  // The scope keeps the revision from before a transfer, so a scope at 4 expects a download at 5
  // with a transfer and at 4 without one.
  demand(
    download.revision === scope.revision + (transfer ? 1 : 0) && download.projectPointId === item.pointId,
    INVALID,
  );
  // UTF-8 needs at least one byte for each unit of a string's length, so a text that is too long
  // by length is too long in bytes as well and need not be measured.
  demand(typeof plaintext === 'string' && plaintext.length <= MAX_PACK_BYTES, INVALID);
  const bytes = utf8Bytes(plaintext);
  demand(isMetadata(metadata, scope, item.projectId) && bytes >= 1 && bytes <= MAX_PACK_BYTES, INVALID);
  // The id is the hash of the text exactly as it came; parsing and writing it again could change
  // the text and so the hash.
  demand((await digest(plaintext)) === metadata.packId, INVALID);
  const parsed = parsedOrNothing(plaintext);
  demand(parsed !== undefined, INVALID);

  const baseline = metadata.baselineCompleteSequence;
  // A baseline before the range was proved by an earlier pack and is passed on as known: from 3
  // with baseline 2 gives 2. One inside the range, such as 2 in a pack from 1 to 2, is passed as
  // null, so the pack must hold the barrier itself.
  const body = validateRecoveryPack(parsed, baseline !== null && baseline < metadata.fromSequence ? baseline : null);
  // The hash ties the text to its id but not to this restore, so the worker, the source phone's
  // key, the stream and the range are compared as well.
  demand(
    agreeIn(body, scope, ['companyId', 'workerId']) &&
      body.installKeyId === scope.sourceInstallKeyId &&
      agreeIn(body, metadata, [...STREAM_MEMBERS, ...RANGE_MEMBERS]),
    'recovery_restore_pack_scope',
  );
  return { response: download as unknown as RestorePackDownload, body, bytes };
}
