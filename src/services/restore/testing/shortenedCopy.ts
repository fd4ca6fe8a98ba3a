/*
 * Lets a test restore from a copy that stops at any chosen change of the ledger. It reads the pack
 * chain of one project from the simulated backend, and endWith then stores a shortened pack and
 * records a new point that leads to it. The packs are read once at the start, so each cut is made
 * from the full copy and not from an earlier cut.
 */
import type { Backend } from '@simulator/backend';
import { fingerprintOf } from '@simulator/backend/rules/fingerprint';
import { chainOf } from '@simulator/backend/rules/recovery/packs';
import { pointsOf, verifyPoint } from '@simulator/backend/rules/recovery/points';
import { hashOf } from '@simulator/backend/rules/sessions';
import { SITE } from '@/services/offlineSync/testing';
import type { RecoveryPackRecord, RecoveryPackV1 } from '@/services/recovery/formats';

type Heads = { projectId: string; nativeHead: string; offlineHead: string };

/** A copy of an old phone, of which the core can have been sent any beginning. */
export function copyToShorten(backend: Backend) {
  const { install, projects } = backend.change((db) => {
    const found = db.all('recoveryInstalls').findLast(({ _id }) => pointsOf(db, _id).length > 0)!;
    return { install: found, projects: pointsOf(db, found._id).at(-1)!.items as Heads[] };
  });
  const ofSite = projects.find(({ projectId }) => projectId === SITE)!;
  const packs = backend
    .change((db) => chainOf(db, ofSite.offlineHead).map(({ packId }) => db.get('recoveryPacks', packId)!))
    .map((stored) => ({ stored, pack: JSON.parse(stored.text) as RecoveryPackV1 }));

  // Packs without a complete baseline give no changes, and the sequence that completes it is
  // itself excluded: if that is 10, the first change is 11.
  return {
    /** The ledger's changes since the copy can be restored, in their order. */
    changes: packs
      .filter(({ pack }) => pack.baselineCompleteSequence !== null)
      .flatMap(({ pack }) => pack.records.filter(({ sequence }) => sequence > pack.baselineCompleteSequence!))
      .sort((one, other) => one.sequence - other.sequence),

    /** The newest copy is now one that ends with this change. */
    endWith({ sequence: toSequence }: RecoveryPackRecord): void {
      // The first match wins, which relies on the chain running from newest to oldest. With packs
      // starting at 21 and 1, a cut at 15 skips the first and shortens the second.
      const { stored, pack } = packs.find(({ pack: one }) => one.fromSequence <= toSequence)!;
      const records = pack.records.filter(({ sequence }) => sequence <= toSequence);
      const text = JSON.stringify({ ...pack, toSequence, records });
      const packId = hashOf(text);
      const sealed = { packId, toSequence, byteLength: Buffer.byteLength(text) };
      const metadata = { ...stored.metadata, ...sealed, objectSha256: fingerprintOf([packId]) };
      backend.change((db) => {
        const { _id: installId, companyId, workerId } = install;
        // The id is a hash of the text, so a cut that leaves the text unchanged yields the stored
        // pack's own id, and nothing is inserted twice.
        if (packId !== stored._id)
          db.insert('recoveryPacks', { companyId, workerId, installId, metadata, text }, packId);
        const heads = projects.map(({ projectId, nativeHead, offlineHead }) => ({
          projectId,
          nativeHead,
          offlineHead: projectId === SITE ? packId : offlineHead,
        }));
        verifyPoint(db, install, `until-${toSequence}`, heads, Date.now());
      });
    },
  };
}
