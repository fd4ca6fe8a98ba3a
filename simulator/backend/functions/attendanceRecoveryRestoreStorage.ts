/*
 * Serves an approved restore to the phone that asked for it, in two kinds of read: a paged
 * manifest of the source point's items, then the text of one pack at a time. Both go through
 * approvedCopy first, which checks the signed grant, the restore's owner, its revision and its
 * status before any content is read. The phone takes an item's place from the manifest and sends
 * it back as the ordinal of a pack read.
 */
import { type ObjectType, v } from 'convex/values';
import { action } from '../define';
import { refuseUnless, requireSignedGrant, wrappingKey } from '../rules/recovery/grants';
import { chainOf } from '../rules/recovery/packs';
import { receiptOf, requireOwnRestore } from '../rules/recovery/restores';
import type { Reader } from '../store';

const ITEMS_PER_PAGE = 50;

const base = { grantId: v.string(), restoreId: v.string(), expectedRevision: v.number(), signature: v.string() };

/** A copy is served to the phone whose request was approved, before its transfer and after. */
function approvedCopy(
  context: { db: Reader; now: number },
  request: ObjectType<typeof base>,
  tag: string,
  terms: unknown[],
) {
  const { db } = context;
  const { restoreId, expectedRevision } = request;
  // The restore id and revision lead the signed terms, and each action's own terms follow in a
  // fixed order. The tag differs for each action, so a manifest request and a pack request are
  // never checked under the same name.
  const install = requireSignedGrant(context, request, tag, [restoreId, expectedRevision, ...terms]);
  const restore = requireOwnRestore(db, install, restoreId);
  // A transfer raises the revision by one and leaves the status approved, so a phone that reads on
  // afterwards has to send and sign the new number.
  refuseUnless(restore.revision === expectedRevision, 'recovery_restore_revision');
  refuseUnless(restore.status === 'approved', 'recovery_restore_not_approved');
  return { restore, point: db.get('recoveryPoints', restore.sourcePointId)! };
}

export const readRestoreManifestPage = action({
  args: { request: v.object({ ...base, afterOrdinal: v.number() }) },
  run: async ({ transact, now }, { request }) =>
    transact((db) => {
      const { afterOrdinal } = request;
      const tag = 'attendance_recovery_restore_manifest_v1';
      const { restore, point } = approvedCopy({ db, now }, request, tag, [afterOrdinal]);
      const { companyId, workerId, sourceCut, items } = point;
      // An ordinal equal to the number of items passes and gives an empty last page.
      refuseUnless(
        Number.isInteger(afterOrdinal) && afterOrdinal >= 0 && afterOrdinal <= items.length,
        'recovery_restore_page',
      );
      // With 120 items, 0 gives items 1 to 50 and next 50, 50 gives next 100, and 100 gives the
      // last 20 and null. Exactly 50 items end after one page.
      const end = afterOrdinal + ITEMS_PER_PAGE;
      const { _id: keyVersion, fingerprint } = wrappingKey(db);
      return {
        format: 'RecoveryRestoreManifestV1',
        receipt: receiptOf(db, restore),
        companyId,
        workerId,
        sourceInstallKeyId: db.get('recoveryInstalls', point.installId)!.keyId,
        sourceCut,
        keys: [{ keyVersion, fingerprint }],
        items: items.slice(afterOrdinal, end),
        nextAfterOrdinal: end < items.length ? end : null,
      };
    }),
});

export const readRestorePack = action({
  args: {
    request: v.object({
      ...base,
      ordinal: v.number(),
      source: v.union(v.literal('native'), v.literal('offline_v2')),
      packId: v.string(),
    }),
  },
  run: async ({ transact, now }, { request }) =>
    transact((db) => {
      const { ordinal, source, packId } = request;
      const tag = 'attendance_recovery_restore_pack_v1';
      const { restore, point } = approvedCopy({ db, now }, request, tag, [ordinal, source, packId]);
      // Ordinals count from one: 1 reads the first item, while 0 or a number past the end finds
      // none and is refused below.
      const item = point.items[ordinal - 1];
      const chain = item ? chainOf(db, source === 'native' ? item.nativeHead : item.offlineHead) : [];
      // Knowing a pack's id is not enough: the pack has to hang in the chain of this very item and
      // source.
      refuseUnless(item && chain.some((pack) => pack.packId === packId), 'recovery_restore_pack_missing');
      const { metadata, text } = db.get('recoveryPacks', packId)!;
      return {
        format: 'RecoveryRestorePackV1',
        restoreId: restore._id,
        revision: restore.revision,
        sourcePointId: point._id,
        sourceHash: point.inventoryHash,
        projectPointId: item.pointId,
        metadata,
        plaintext: text,
      };
    }),
});
