/*
 * Checks one page of a restore manifest and builds from it the scope that later pack checks rely
 * on. The page must repeat the restore that the caller already holds, be approved, and name this
 * phone as its destination. A transfer shifts the revision by one, so that is settled before the
 * receipts are compared. All refusals made here share one code, and the scope is built only after
 * the last of them.
 */
import { demand, importHash, importInteger, importObject, importText } from '@/utils/importValues';
import { importScopeJson, type RestoreScope, restoreTransferBoundaryJson } from './restoreScope';
import { isRestoreTransfer, type RestoreAuthority, type RestoreReceipt, type RestoreTransfer } from './restoreShapes';
import { agreeIn, isPositive, pick } from './values';

const INVALID = 'recovery_restore_manifest_invalid';
const MAX_ITEMS = 50;
const RESTORE_MEMBERS = ['restoreId', 'requestId', 'sourcePointId', 'sourceRevision', 'sourceHash'] as const;

/** One project of a copy. The heads are the newest packs of its two streams. */
export interface RestoreManifestItem {
  ordinal: number;
  projectId: string;
  pointId: string;
  pointRevision: number;
  nativeHead: string;
  offlineHead: string;
  dependencyHash: string;
  verifiedAt: number;
}

export interface CheckedRestoreManifest {
  scope: RestoreScope;
  items: RestoreManifestItem[];
  nextAfterOrdinal: number | null;
  transfer?: RestoreTransfer;
}

/**
 * Tests the form of one item only; it does not compare ordinals or projects between items.
 */
export function isRestoreManifestItem(item: unknown): item is RestoreManifestItem {
  return (
    importObject(item) &&
    isPositive(item.ordinal) &&
    importText(item.projectId) &&
    [item.pointId, item.nativeHead, item.offlineHead, item.dependencyHash].every(importHash) &&
    importInteger(item.pointRevision) &&
    isPositive(item.verifiedAt)
  );
}

/** A manifest page counts only for the very restore that the caller holds, approved and meant for this phone. */
export function checkedRestoreManifest(
  page: unknown,
  authority: Pick<RestoreAuthority, 'companyId' | 'workerId' | 'installId' | 'installKeyId'>,
  held: RestoreReceipt,
): CheckedRestoreManifest {
  demand(importObject(page) && page.format === 'RecoveryRestoreManifestV1' && importObject(page.receipt), INVALID);
  const { receipt, items, nextAfterOrdinal } = page;
  const { transfer } = held;
  // A transfer raises the revision by one, while the scope keeps the number from before it: with
  // expectedRevision 4 the held receipt must be at 5, and the scope says 4.
  const revision = transfer ? transfer.expectedRevision : held.revision;
  demand(transfer === undefined || (isRestoreTransfer(transfer) && held.revision === revision + 1), INVALID);
  demand(receipt.transfer === undefined || isRestoreTransfer(receipt.transfer), INVALID);
  // Compares both transfers as text over the same revision, so the page must carry the same
  // transfer as the held receipt, or none where that has none.
  demand(
    restoreTransferBoundaryJson(revision, transfer) === restoreTransferBoundaryJson(revision, receipt.transfer),
    INVALID,
  );

  const { decision } = receipt;
  demand(held.status === 'approved' && receipt.status === 'approved', INVALID);
  // Strict null: a receipt that lacks one of these members is refused as well.
  demand(receipt.holdReleasedAt === null && receipt.cancellation === null, INVALID);
  demand(importObject(decision) && decision.outcome === 'approved', INVALID);
  // A decision without a generation counts as generation 0.
  demand(!transfer || (decision.authorityGeneration ?? 0) === transfer.expectedGeneration, INVALID);
  // Compares the receipt's revision with the held one, so after a transfer both carry the raised
  // number.
  demand(agreeIn(receipt, held, [...RESTORE_MEMBERS, 'revision', 'destinationInstallId', 'destinationKeyId']), INVALID);
  demand(
    held.destinationInstallId === authority.installId && held.destinationKeyId === authority.installKeyId,
    INVALID,
  );
  demand(agreeIn(page, authority, ['companyId', 'workerId']), INVALID);
  // The copy must come from another install key than the one it is restored to.
  demand(page.sourceInstallKeyId !== authority.installKeyId, INVALID);
  demand(Array.isArray(items) && items.length <= MAX_ITEMS && items.every(isRestoreManifestItem), INVALID);
  demand(nextAfterOrdinal === null || importInteger(nextAfterOrdinal), INVALID);

  // Takes the identity from what the caller holds, and from the page only what the caller can't
  // know beforehand.
  const scope = {
    ...pick(authority, ['companyId', 'workerId', 'installId', 'installKeyId']),
    ...pick(held, RESTORE_MEMBERS),
    ...pick(page, ['sourceInstallKeyId', 'sourceCut', 'keys']),
    revision,
    projectCount: receipt.projectCount,
  } as RestoreScope;
  // The cast above proves nothing about sourceCut, keys and projectCount, which no earlier line
  // has looked at. The returned text is not needed here, so the call counts only for its refusal.
  importScopeJson(scope);
  // `transfer` is left out altogether when there is none, rather than set to undefined.
  return { scope, items, nextAfterOrdinal, ...(transfer && { transfer }) };
}
